// Every exported function that takes a field or a group refuses one that has been deleted.
#include "tests/fields/with_tables.h"

namespace {

// Keeps one field and one group past their deletion and passes them to functions of any signature.
// The arguments are made from the parameter types alone, so a function can be added to the test by
// its name.
class DeletedHandles : public WithTables {
 protected:
  // `group_` is read from the field while that still exists, which relies on `field_` being
  // declared first. The group outlives its field and is deleted separately. Taking the events here
  // leaves none that a later check could mistake for its own.
  DeletedHandles() : field_(AddField({})), group_(field_->group) {
    FldDelFldF(field_);
    KXGrp::DelGrpF(group_);
    TakeEvents();
  }

  // Returns a deleted handle for a field or a group, and for all other arguments something that would do.
  template <class Type>
  Type Argument() {
    using Target = std::remove_cv_t<std::remove_pointer_t<Type>>;
    // Pointer and const are stripped, so `_FldS*` and `const _FldS*` both get the deleted field. A
    // `_FldS**` does not match, since its target is itself a pointer; it gets room for a result
    // further down.
    if constexpr (std::is_same_v<Target, _FldS>) {
      return field_;
    } else if constexpr (std::is_same_v<Target, KXGrp>) {
      return group_;
    } else if constexpr (std::is_same_v<Target, _ModuleS>) {
      return ModuleNamed();
    } else if constexpr (std::is_same_v<Type, const char16_t*> || std::is_same_v<Type, const void*>) {
      // Must come before the test for scalars, which would otherwise claim constant texts too and
      // pass the zeroed room, an empty text, instead of a name.
      return u"CUST";
    } else if constexpr (!std::is_pointer_v<Type>) {
      // Numbers, enumerations and flags alike are made from 2, which as a bool is true.
      return Type(2);
    } else if constexpr (std::is_scalar_v<Target>) {
      // Out parameters for numbers, characters or pointers share this room, so a function that
      // does write finds valid memory.
      return reinterpret_cast<Type>(room_);
    } else {
      // What remains are pointers to structures, to void or to functions.
      return nullptr;
    }
  }

  // Expects that the function refuses deleted handles: it returns kBadHandle if it returns a result code, and
  // else null, 0 or false.
  template <class Answer, class... Arguments>
  void ExpectRefusal(std::string_view name, Answer (*function)(Arguments...)) {
    // A function without a result can only be judged by the events and boxes that it leaves
    // behind.
    if constexpr (std::is_void_v<Answer>) {
      function(Argument<Arguments>()...);
    } else {
      // The last letter decides: names ending in F return a result code. The cast brings pointers,
      // flags and numbers to one type, so that a single comparison serves them all.
      EXPECT_EQ(uint64_t(function(Argument<Arguments>()...)), name.ends_with('F') ? uint64_t{kBadHandle} : 0)
          << name;
    }
    EXPECT_THAT(TakeEvents(), testing::IsEmpty()) << name;
    // Adds the name once for each box shown, so the list tells which functions reported the
    // refusal as an internal error, and how often. The views stay valid because they point into
    // string literals.
    internal_errors_.insert(internal_errors_.end(), boxes_.TakeTexts().size(), name);
  }

  // Expects that each of the functions refuses deleted handles. `names` holds their names as they stand in
  // the source, with commas between them.
  template <class... Functions>
  void ExpectRefusals(std::string_view names, Functions... functions) {
    // Cuts off the first name and keeps the rest: "A, B" gives "A" and leaves "B", then "B" and
    // leaves nothing. The two minimums cover the last name, after which no comma is found. The
    // fold over the comma operator runs from left to right, so names and functions stay in step.
    const auto next_name = [&] {
      const size_t end = std::min(names.find(", "), names.size());
      return std::exchange(names, names.substr(std::min(end + 2, names.size()))).substr(0, end);
    };
    (ExpectRefusal(next_name(), functions), ...);
  }

  // The order of these two members matters, as the constructor reads the group through the field.
  _FldS* const field_;
  KXGrp* const group_;
  uint64_t room_[64] = {};
  std::vector<std::string_view> internal_errors_;
};

// Turning the arguments into text reduces the line breaks and indentation between them to one
// blank, so the separator is ", " even where a list runs over several lines.
#define EXPECT_REFUSALS(...) ExpectRefusals(#__VA_ARGS__, __VA_ARGS__)

TEST_F(DeletedHandles, AreRefusedEverywhere) {
  // fld.h
  EXPECT_REFUSALS(FldAllocFldF, FldExAddFldF, FldAddFldF, FldCloneFldF, FldCopyFldToGrpF, FldDelFldF,
                  FldGetUniqueIdU, FldChgFldLogPosF, FldGetGrpH, FldGrpGetFirstFldH, FldGrpGetNextFldH,
                  FldGrpGetNextPrimKeyFldH, FldModFindNextFldH, FldGetNextH, FldBuildVarNameF, FldTriggerErrV,
                  FldTriggerDispChgV, FldTriggerPropChgV, FldGetWrapperObjP);
  // fldcnv.h
  EXPECT_REFUSALS(FldExCnvValToDbValF, FldCnvValToDbValF, FldCnvValToDbDestF, FldCnvValToDatePacketF,
                  FldSetDbValFetchedV, FldExCnvDbValToValF, FldCnvDbValToValF, FldCnvDbSourceToValF,
                  FldCnvValFromProgToExtWithFldF, FldCnvValFromExtToProgWithFldF, FldCnvTxtToPrgValF,
                  FldCopyFldToFldF);
  // flddefault.h
  EXPECT_REFUSALS(FldCreateDefValMethodF, FldChgDefValMethodF, FldDelDefValMethodF, FldGetDefValMethodF,
                  FldSetDefValF, FldComputeDefValF, FldGetDefValTxtF, FldGetDefValF, FldApplyDefValF,
                  FldChgValToDefValF, FldOpenDefValDlgV);
  // fldinst.h
  EXPECT_REFUSALS(FldInstFindFldInstH, FldInstFillStructV);
  // fldload.h
  EXPECT_REFUSALS(FldExReadFldFromVltF, FldReadFldFromVltF, FldWriteFldToFileF, FldReadFldFromFileF);
  // fldprop.h
  EXPECT_REFUSALS(
      FldGetNameF, FldGetGrpNameF, FldGetModF, FldGetPropNameF, FldSetPropNameF, FldGetAttachedTblNameF,
      FldGetAttachedColNameF, FldGetAttachedColPhysNameF, FldGetJoinAtomNameF, FldChgJoinAtomNameF,
      FldGetChoiceListAtomNameF, FldChgChoiceListAtomNameF, FldIsThisFldHandleB, FldGetTypeU,
      FldGetMaxValSizeU, FldGetMinValSizeU, FldGetDbValSizeU, FldGetValDispSizeU, FldSetValDispSizeF,
      FldGetValMaxNbOfDecU, FldSetValMaxNbOfDecF, FldGetMinValH, FldGetMaxValH, FldIsChoiceTypeB,
      FldIsChoiceAvailableB, FldIsMemoTypeB, FldIsNumTypeB, FldIsDbNumTypeB, FldGetLogPosF, FldGrpIsFirstFldB,
      FldGrpIsLastFldB, FldGetPromptVsPosF, FldSetPromptPosInVsF, FldGetValPosInVsF, FldSetValPosInVsF,
      FldGetPromptColorF, FldSetPromptColorF, FldGetValColorF, FldSetValColorF, FldGetDispFlagF,
      FldSetDispFlagF, FldGetPromptTxtF, FldChgPromptF, FldGetReportColTitle1F, FldChgReportColTitle1F,
      FldGetReportColTitle2F, FldChgReportColTitle2F, FldGetHelpF, FldSetHelpF, FldGetChoiceListF,
      FldGetAttrListP, FldGetCdnCmdF, FldSetCdnCmdF, FldGetStrMaskF, FldChgStrMaskF, FldGetNumMaskF,
      FldChgNumMaskF, FldMatchInputMaskB, FldGetFldAttrUl, FldSetFldAttrF, FldSetPrimKeyAttrF,
      FldSetAutoIncrementF, FldSetUserFlagF, FldSetValRequiredF, FldSetSelStateF, FldGetVisibleStateF,
      FldChgAllVisibleFlagF, FldChgPrgVisibleFlagF, FldChgUserVisibleFlagF, FldIsVisibleB, FldIsSelectableB,
      FldIsValRequiredB, FldIsPartOfPrimKeyB, FldIsPartOfMainTblB, FldIsValUpdatableInDbB,
      FldIsAutoIncrementB, FldIsUserFlagB, FldIsEchoOffB, FldIsDefValChangeableB, FldIsAutoSkipB,
      FldIsSearchableB, FldGetValStateU, FldSetValStateF, FldIsValSetB, FldIsValValidB, FldIsValChgB,
      FldIsFlagSetB, FldIsValNullB, FldIsFmtValNullB, FldIsDbValNullB, FldGrpIsAnyValChgExceptB,
      FldGetDefCtlTypeE, FldSetDefCtlTypeF, FldGetCtlPropF, FldChgCtlPropF, FldFindFirstAttachedCtlH,
      FldSetFirstAttachedCtlF, FldFindFirstAttachedCtlInstH, FldSetFirstAttachedCtlInstF,
      FldSetCtlBoundStateF, FldIsClassicFldB, FldGetPropInfoF, FldDecodePropValV);
  // fldspt.h
  EXPECT_REFUSALS(FldSptGetFldContextV, FldSptGetLineValP, FldSptGetPrgValueF, FldSptSetPrgValueF,
                  FldSptGrpCopyFldF, FldSptGrpResetAnsF, FldSptGrpValidAnsF, FldSptValidateFldF,
                  FldSptSelFldF, FldSptPopupChoiceListF, FldSptAddFldF, FldSptDelFldF, FldSptGrpDelGrpF);
  // fldsql.h
  EXPECT_REFUSALS(FldSqlGetDefValF, FldFVSqlExExecJoinF, FldFVSqlExecJoinF, FldSqlExecJoinF, FldExExecJoinF,
                  FldExecJoinF, FldGetGrpConnectionH, FldGetChoiceListSqlCmdExPsz, FldGetChoiceListSqlCmdPsz,
                  FldGetJoinSqlCmdExPsz, FldGetJoinSqlCmdPsz, FldSetChoiceListSqlCmdF, FldSetJoinSqlCmdF,
                  FldReadChoiceListF, FldRefreshChoiceListF, FldBuildInitialChoiceListF, FldChgChoiceListExF,
                  FldChgChoiceListF, FldNotifyChoiceListChgV, FldTriggerChoiceListChgF, FldCheckChoiceSizeF,
                  FldResolveFldAtChoiceListV, FldGetAutoRefreshChoiceListModeE,
                  FldSetAutoRefreshChoiceListModeF, FldIsUnknownChoiceInvalidateValueB,
                  FldSetIsUnknownChoiceInvalidateValueF, FldIsIntValueCopiedIfUnknownChoiceB,
                  FldSetIsIntValueCopiedIfUnknownChoiceF);
  // fldval.h
  EXPECT_REFUSALS(FldGetValF, FldGetDbValF, FldCnvValToLongL, FldCnvValToDoubleD, FldCnvValToChoiceIndexU,
                  FldCnvValToChoiceValF, FldCnvValToChoiceValU, FldCnvValToChoiceValL, FldChgValByTypeF,
                  FldChgValF, FldChgRawValF, FldChgValExF, FldAfterValChgV, FldChgDbValF, FldClearValF,
                  FldOpenChoiceListDlgWithTitleF, FldOpenChoiceListDlgF, FldSetValChgStateF, FldSetValidFlagF,
                  FldSetDbValValidStateF, FldSetFlagF);
  // fldvalid.h
  EXPECT_REFUSALS(FldCheckChrByTypeF, FldValidChrF, FldCheckValF, FldCheckCurValF, FldIsThisValValidF,
                  FldValidAndFormatValF, FldValidValF, FldExValidValF, FldFormatValF);
  // kxgrp.h
  EXPECT_REFUSALS(KXGrp::DelGrpF, KXGrp::GetNextGrpPo, KXGrp::ModGetNextGrpPo);

  // Members called on a live group do not fit the macro, which takes plain functions, so they are
  // called directly.
  EXPECT_FALSE(FldValidHndH(field_) || FldGrpGetNextFldExP(field_) || customers_->FindObjH(field_) ||
               customers_->AddObjH(field_, nullptr, 1));
  EXPECT_FALSE(KXGrp::IsGrpValidB(group_) || KXGrp::GetNextGrpExP(group_));
  // This one returns a size and not 0, so a deleted group has to count like no group at all.
  EXPECT_EQ(FldInstComputeArraySizeU(group_), FldInstComputeArraySizeU(nullptr)) << "as without fields";
  // Above, all handles of a call were deleted at once, so checking one of them was enough to
  // refuse. Here each position in turn holds the only deleted one, beside the live field `id_`.
  EXPECT_EQ(FldCopyFldToFldF(nullptr, id_, field_, 0), kBadHandle);
  EXPECT_EQ(FldCopyFldToFldF(nullptr, field_, id_, 0), kBadHandle);
  EXPECT_EQ(FldCloneFldF(id_, group_, u"NEW", u"", u"", 0, 0, nullptr), kBadHandle);
  // Only these two show a box, once each and in the order of the calls above. All the others
  // refuse silently.
  EXPECT_THAT(internal_errors_, testing::ElementsAre("FldOpenDefValDlgV", "FldAfterValChgV"));
}

}  // namespace
