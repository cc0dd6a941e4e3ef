// Cards: trees of field groups in master and detail order, which are read and written together. This header
// describes them: a card definition and the nodes of its tree, the card groups. Loaded copies: cardinst.h.
//
// The definitions belong to the data instance. Their names are unique over all its modules: they are cut to
// 30 characters, lose their trailing blanks and are compared without regard to case. A bad handle returns
// kBadHandle, null or false; where a number is asked for, kNoCardValue. Texts and lists that are handed out
// stay the record's unless it says otherwise.
//
// While a card has instances its tree is frozen: what would change the shape of its group instances returns
// kInUse.
#pragma once

#include "zqkrnl/list.h"
#include "zqkrnl/spicing.h"
#include "zqkrnl/wrp.h"

struct _BufFileS;
struct _CardDefS;
struct _CardGrpS;
struct _CardInstS;
struct _DbConnectS;
struct _ModuleS;
class KXGrp;

inline constexpr uint32_t kNoCardValue = 0xFFFFFFFF;

// How the rows below a deleted line are deleted.
enum _DeleteOptimizationE : uint32_t {
  kDeleteLineByLine,
  kDeleteLeavesByStatement,  // card groups with children of their own still go line by line
  kDeleteByStatement,
};

// What an INSERT does with the columns that the database numbers.
enum _AutoIncrementModeE : uint32_t {
  kAutoIncrementLeftOut,
  kAutoIncrementDefault,  // written as DEFAULT, where the database knows both ways
  kAutoIncrementBound,    // written like any other column
};

// ==== Card definitions

// ---- Making and deleting

// Makes a card definition without card groups. Returns kAlreadyExists when any module has that name,
// kBadParameter for an unknown optimisation, kOutOfMemory.
ZQ_API ResultCode CardDefCreateCardF(_ModuleS* module, const char16_t* name, uint32_t delete_optimization,
                                     _CardDefS** card);
// Makes a copy in the same module, without class name and statements. Returns null when it cannot be made.
ZQ_API _CardDefS* CardDefCloneCardF(_CardDefS* card, const char16_t* name, bool with_card_groups);
// Deletes a card, unless it has instances. Returns kSuccess in any case.
ZQ_API ResultCode CardDefDelCardF(_CardDefS* card);
// Binds the card groups to their field groups by name, once all modules are loaded. A card that names a
// missing group is shown to the user and deleted; the result is then kNotFound.
ZQ_API ResultCode CardDefDelUnresolvedCardF();
ZQ_API bool CardDefIsHndValidB(const void* card);

// ---- Finding, in the order of their making

ZQ_API uint32_t CardDefGetCountU();
ZQ_API _CardDefS* CardDefGetNextH(_CardDefS* card);  // null gives the first
ZQ_API _CardDefS* CardDefFindCardH(const char16_t* name);
ZQ_API _CardDefS* CardDefFindCardByClassNameH(const char16_t* class_name);
ZQ_API uint32_t CardDefModGetCountU(_ModuleS* module);
ZQ_API _CardDefS* CardDefModGetFirstH(_ModuleS* module);
ZQ_API _CardDefS* CardDefModGetNextH(_CardDefS* card);  // of the same module
ZQ_API _CardDefS* CardDefModFindCardH(_ModuleS* module, const char16_t* name);

// ---- Properties

ZQ_API const char16_t* CardDefGetNamePsz(_CardDefS* card);
ZQ_API const char16_t* CardDefGetClassNamePsz(_CardDefS* card);  // its name when it has none
ZQ_API ResultCode CardDefSetClassNameF(_CardDefS* card, const char16_t* class_name);  // cut to 80 characters
ZQ_API _ListHeaderS* CardDefGetAttrListP(_CardDefS* card);
ZQ_API _ModuleS* CardDefGetModuleH(_CardDefS* card);

// These tell and set what may be done with lines in those card groups that say nothing themselves. All is
// allowed at first.
ZQ_API bool CardDefAllowInsertLineB(_CardDefS* card);
ZQ_API bool CardDefAllowDeleteLineB(_CardDefS* card);
ZQ_API bool CardDefAllowChangeLineB(_CardDefS* card);
ZQ_API ResultCode CardDefSetAllowInsertLineF(_CardDefS* card, bool allowed);
ZQ_API ResultCode CardDefSetAllowDeleteLineF(_CardDefS* card, bool allowed);
ZQ_API ResultCode CardDefSetAllowChangeLineF(_CardDefS* card, bool allowed);

// These tell and set how the rows below a deleted line are deleted. While a key of the tree is broken,
// kDeleteByStatement reads as kDeleteLeavesByStatement and cannot be set (kBadMode). Returns kBadParameter
// for an unknown value, kInUse while the card has instances.
ZQ_API uint32_t CardDefGetDeleteOptimizationU(_CardDefS* card);
ZQ_API ResultCode CardDefSetDeleteOptimizationF(_CardDefS* card, uint32_t delete_optimization);
ZQ_API ResultCode CardDefSetAutoIncrementModeF(_CardDefS* card, uint32_t mode);  // of all its card groups

// ---- The tree. Walks take a card group first, then each of its children with all below it.

ZQ_API _CardGrpS* CardDefGetRootCardGrpH(_CardDefS* card);
// Finds the first card group that is bound to the field group of that name. Without a card the name is
// "CARD.GROUP".
ZQ_API _CardGrpS* CardDefFindCardGrpH(_CardDefS* card, const char16_t* group_name);
// Returns the number of all card groups, or 0 for a bad handle. `card_groups` receives them, unless it is
// null.
ZQ_API uint32_t CardDefGetChildListU(_CardDefS* card, _CardGrpS** card_groups);
ZQ_API bool CardDefIsAnyDelayCardGrpB(_CardDefS* card);  // one was ever made with delayed reading

// A card's instances can read and write only after one of the first two functions was called. The first
// builds all statements, the second empties them and leaves them to CardGrpSetSqlCmdF. Both return
// kBadParameter for a card without root; building returns the builders' first failure (cardsql.h).
ZQ_API ResultCode CardDefBuildSqlCmdF(_CardDefS* card, bool qualify_columns);
ZQ_API ResultCode CardDefEmptySqlCmdF(_CardDefS* card);
ZQ_API bool CardDefIsSqlCmdBuiltB(_CardDefS* card);
ZQ_API ResultCode CardDefRefreshChoiceListF(_CardDefS* card);  // those that are read by SQL
// Shows all fields of the tree anew. Returns kBadHandle for a card without root.
ZQ_API ResultCode CardDefRefreshFldF(_CardDefS* card);

// ---- The instances of a card. They enter and leave the list by themselves.

ZQ_API uint32_t CardDefGetInstCountU(_CardDefS* card);
ZQ_API _CardInstS* CardDefGetFirstCardInstH(_CardDefS* card);
ZQ_API ResultCode CardDefAddCardInstF(_CardDefS* card, _CardInstS* instance);
ZQ_API ResultCode CardDefRemoveCardInstF(_CardDefS* card, _CardInstS* instance);  // kNotFound
// These count the bulk loads that are under way. An end without a start returns kBadParameter.
ZQ_API ResultCode CardDefBulkStartLoadingF(_CardDefS* card);
ZQ_API ResultCode CardDefBulkEndLoadingF(_CardDefS* card);

// ==== Card groups

// ---- Making and deleting

// Appends a child to `father`, or makes the root. Without `group` it stays unbound until
// CardDefDelUnresolvedCardF. `type` and `options` are those of its group instances (ginst.h), and so are the
// cache sizes and `keep_values`. `delayed`: its instances are made and read when they are first needed; never
// below a record. `key_broken`: the tables below it do not hold the keys of the masters above it. A null
// connection stands for the current data connection, `most_lines` 0 for no limit.
//
// Returns kBadHandle also for a second root; kBadParameter for a father of another card and an SQL cache
// option above 4; kInUse; kOutOfMemory.
ZQ_API ResultCode CardGrpExCreateCardGrpF(
    _CardDefS* card, _CardGrpS* father, KXGrp* group, const char16_t* group_name, const char16_t* class_name,
    uint32_t type, uint32_t options, uint32_t delayed, uint32_t key_broken, uint32_t keep_values,
    uint32_t cache_size, uint32_t deleted_cache_size, _DbConnectS* connection, uint32_t sql_cache_option,
    uint32_t auto_increment_mode, const char16_t* sequence_name, uint32_t most_lines, _CardGrpS** card_group);
ZQ_API ResultCode CardGrpCreateCardGrpF(_CardDefS* card, _CardGrpS* father, KXGrp* group, uint32_t type,
                                        uint32_t options, uint32_t delayed, uint32_t key_broken,
                                        uint32_t keep_values, uint32_t cache_size,
                                        uint32_t deleted_cache_size, _DbConnectS* connection,
                                        uint32_t sql_cache_option, _CardGrpS** card_group);
// Makes a copy without the statements, bound to `group` unless that is null. Returns null when it cannot be
// made.
ZQ_API _CardGrpS* CardGrpCloneCardGrpH(_CardGrpS* source, _CardDefS* card, _CardGrpS* father, KXGrp* group,
                                       bool with_descendants);
// Deletes the card group with its descendants; the later siblings get new ids. Returns kInUse while the card
// has instances.
ZQ_API ResultCode CardGrpDelF(_CardGrpS* card_group);
ZQ_API bool CardGrpIsHndValidB(const void* card_group);
// Unbinds all card groups of a field group, which calls this when it is deleted.
ZQ_API void CardGrpForgetGrpV(KXGrp* group);

// ---- The place of a card group in the tree

ZQ_API _CardDefS* CardGrpGetCardDefH(_CardGrpS* card_group);
ZQ_API KXGrp* CardGrpGetGrpH(_CardGrpS* card_group);  // null while it is unbound
ZQ_API _CardGrpS* CardGrpGetFatherH(_CardGrpS* card_group);
ZQ_API _CardGrpS* CardGrpGetFirstChildH(_CardGrpS* card_group);
ZQ_API _CardGrpS* CardGrpGetNextChildH(_CardGrpS* card_group);  // its next sibling
ZQ_API uint32_t CardGrpGetNbOfChildU(_CardGrpS* card_group);
ZQ_API uint32_t CardGrpGetIdU(_CardGrpS* card_group);  // its position among its siblings, from 0
// These look among the direct children.
ZQ_API _CardGrpS* CardGrpFindChildH(_CardGrpS* card_group, KXGrp* group);
ZQ_API _CardGrpS* CardGrpFindChildByIdH(_CardGrpS* card_group, uint32_t id);
ZQ_API _CardGrpS* CardGrpFindChildByClassNameH(_CardGrpS* card_group, const char16_t* class_name);
ZQ_API _CardGrpS* CardGrpFindByGrpH(KXGrp* group);  // the first of any card that is bound to it
// Writes the names of the field groups from the root down to this one, as in "ORD,LINE,TAX". Returns the size
// that `path` needs, which may be null, or 0 for a bad handle.
ZQ_API uint32_t CardGrpGetHierarchyU(_CardGrpS* card_group, char16_t* path);

// ---- Properties. Each out argument may be null.

ZQ_API ResultCode CardGrpGetInfoF(_CardGrpS* card_group, uint32_t* type, uint32_t* options,
                                  uint32_t* cache_size, uint32_t* deleted_cache_size, uint32_t* keep_values,
                                  uint32_t* delayed, uint32_t* most_lines);
// Returns whether an UPDATE sets only the columns that changed.
ZQ_API bool CardGrpIsSelectiveUpdateB(_CardGrpS* card_group);
ZQ_API ResultCode CardGrpSetSelectiveUpdateF(_CardGrpS* card_group, bool with_descendants, bool on);
ZQ_API ResultCode CardGrpGetSqlCacheInfoF(_CardGrpS* card_group, uint32_t* option);
ZQ_API ResultCode CardGrpSetSqlCacheInfoF(_CardGrpS* card_group, uint32_t option);  // kInUse
// Sets the connection; null is the data connection. The main card's groups may lie in other databases, each
// with all that is below it: what the user saves is committed, or taken back, in all of them. Where one has
// committed and the next one can't, the user is told what is stored, and saves the rest. But what lay in that
// other database below a line which he has deleted, or given another key, stays there, and a later line with
// the old key would get it.
ZQ_API ResultCode CardGrpSetDbConnectF(_CardGrpS* card_group, _DbConnectS* connection);
ZQ_API ResultCode CardGrpSetDelayCreationF(_CardGrpS* card_group, bool delayed);  // kBadMode below a record
ZQ_API bool CardGrpIsPrimKeyBrokenB(_CardGrpS* card_group);
// Sets whether the tables below lack the keys of the masters above (`key_broken`). Breaking the key lowers
// the card's kDeleteByStatement for good. Returns kInUse while the card has instances.
ZQ_API ResultCode CardGrpSetPrimKeyBrokenF(_CardGrpS* card_group, uint32_t broken);
ZQ_API uint32_t CardGrpGetAutoIncrementModeE(_CardGrpS* card_group);
ZQ_API ResultCode CardGrpSetAutoIncrementModeF(_CardGrpS* card_group, uint32_t mode);
ZQ_API const char16_t* CardGrpGetAutoIncrementSeqNamePsz(_CardGrpS* card_group);
ZQ_API ResultCode CardGrpSetAutoIncrementSeqNameF(_CardGrpS* card_group, const char16_t* name);
ZQ_API uint32_t CardGrpGetMaxLinesToReadU(_CardGrpS* card_group);
ZQ_API ResultCode CardGrpSetMaxLinesToReadF(_CardGrpS* card_group, uint32_t most_lines);
ZQ_API const char16_t* CardGrpGetClassNamePsz(_CardGrpS* card_group);  // its field group's when it has none
ZQ_API ResultCode CardGrpSetClassNameF(_CardGrpS* card_group, const char16_t* class_name);  // cut to 1024
ZQ_API _ListHeaderS* CardGrpGetAttrListP(_CardGrpS* card_group);
ZQ_API ResultCode CardGrpRefreshFldF(_CardGrpS* card_group, bool with_descendants);  // shows its fields anew
// Makes the instances of a tree keep their deleted lines from now on, unless the card deletes by statement.
ZQ_API void CardGrpApplyDeleteOptimizationV(_CardGrpS* root);

// ---- What may be done with the lines of a card group

// Each operation has a pair of bits; with neither of them the card decides. Group instances have the same.
enum _RestrictionE : uint8_t {
  kRestrictionAllowChange = 1,
  kRestrictionRefuseChange = 2,
  kRestrictionAllowDelete = 4,
  kRestrictionRefuseDelete = 8,
  kRestrictionAllowInsert = 16,
  kRestrictionRefuseInsert = 32,
};
ZQ_API uint8_t CardGrpGetRestrictionE(_CardGrpS* card_group);  // 0 for a bad handle
ZQ_API ResultCode CardGrpSetRestrictionF(_CardGrpS* card_group, uint8_t restriction);
ZQ_API bool CardGrpAllowChangeLineB(_CardGrpS* card_group);
ZQ_API bool CardGrpAllowDeleteLineB(_CardGrpS* card_group);
ZQ_API bool CardGrpAllowInsertLineB(_CardGrpS* card_group);
// Sets what is allowed; null leaves it to the card again.
ZQ_API ResultCode CardGrpSetAllowChangeLineF(_CardGrpS* card_group, const uint32_t* allowed);
ZQ_API ResultCode CardGrpSetAllowDeleteLineF(_CardGrpS* card_group, const uint32_t* allowed);
ZQ_API ResultCode CardGrpSetAllowInsertLineF(_CardGrpS* card_group, const uint32_t* allowed);
// These are other names of CardGrpAllow...LineB.
ZQ_API bool CardGrpIsChangeLineAllowedB(_CardGrpS* card_group);
ZQ_API bool CardGrpIsDeleteLineAllowedB(_CardGrpS* card_group);
ZQ_API bool CardGrpIsInsertLineAllowedB(_CardGrpS* card_group);

// ---- The statements of a card group
//
// A statement that the application gives, here or as spicing, runs as it is. When the kernel deletes a line
// whose key is broken, it asks first whether the line still belongs to its master; if somebody has given it
// to another one, all rows below it stay. Before a DELETE of the application's it asks nothing, and these
// rows go in any case: a handler of kEventBeforeRowDelete can ask, and refuse. Where lines go one by one with
// such a DELETE, those that others have added since the list was read stay.

// Gives the statements, which stay the card group's and are null where there is none. Each out argument may
// be null.
ZQ_API ResultCode CardGrpGetSqlCmdF(_CardGrpS* card_group, _DbConnectS** connection, uint32_t* cache_option,
                                    const char16_t** select, const char16_t** insert, const char16_t** update,
                                    const char16_t** remove);
enum : uint32_t { kSqlCmdSelect = 1, kSqlCmdInsert = 2, kSqlCmdUpdate = 4, kSqlCmdDelete = 8 };
// Stores copies of the texts that `mask` names; null leaves none. With kOutOfMemory one statement is gone and
// the later ones are as before.
ZQ_API ResultCode CardGrpSetSqlCmdF(_CardGrpS* card_group, uint32_t mask, const char16_t* select,
                                    const char16_t* insert, const char16_t* update, const char16_t* remove);

// These copy the clauses of the card group's SELECT, with their keywords (strsql.h). The caller frees the
// copy, which is null for a clause that is absent. They return kBadMode when there is no SELECT.
ZQ_API ResultCode CardGrpGetSelSelectF(_CardGrpS* card_group, char16_t** clause);
ZQ_API ResultCode CardGrpGetSelIntoF(_CardGrpS* card_group, char16_t** clause);
ZQ_API ResultCode CardGrpGetSelWhereF(_CardGrpS* card_group, char16_t** clause);
ZQ_API ResultCode CardGrpGetSelOrderByF(_CardGrpS* card_group, char16_t** clause);
// These replace a clause. After a failure the SELECT is as before. The first two return kBadMode when it has
// no place for the clause.
ZQ_API ResultCode CardGrpSetSelSelectF(_CardGrpS* card_group, const char16_t* clause);
ZQ_API ResultCode CardGrpSetSelIntoF(_CardGrpS* card_group, const char16_t* clause);
ZQ_API ResultCode CardGrpSetSelWhereF(_CardGrpS* card_group, const char16_t* clause);
ZQ_API ResultCode CardGrpSetSelOrderByF(_CardGrpS* card_group, const char16_t* clause);

// The SQL spicing of a card group: statements and clauses of the application's own, which go before those of
// the field group (spicing.h):
//
//   <Sql>
//     <OrderBy>ORDER BY NAME</OrderBy>
//     <Where Replace="False"> AND STATUS='open'</Where>
//   </Sql>
inline constexpr uint32_t kSpicingWhere = kSpicingGroupBy;  // a card group has a WHERE and no GROUP BY
struct _CardGrpSqlSpicingS {
  const char16_t* texts[kSpicingTexts];  // null where there is none
  bool replaces_where;                   // no condition is generated
};
// Replaces the spicing. An empty text leaves none, and so does a failure (kBadParameter, kOutOfMemory).
ZQ_API ResultCode CardGrpParseSqlSpicingXmlF(_CardGrpS* card_group, const char16_t* xml);
ZQ_API _CardGrpSqlSpicingS* CardGrpGetSqlSpicingInfoPt(_CardGrpS* card_group);  // or null

// ==== The cards of a module in the repository and in its local file

// These read the cards of a module: first their definitions, then their card groups. Null names stand for the
// module's own. A name that is taken is shown and passed over, and `duplicate` (or null) tells of it; the
// second function always clears it. Returns kSqlParseError without a cursor, else the failure of the database
// or of a creation.
ZQ_API ResultCode CardDefReadFromVltF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                                      bool* duplicate);
ZQ_API ResultCode CardGrpReadFromVltF(_ModuleS* module, const char16_t* system, const char16_t* module_name,
                                      bool* duplicate);
ZQ_API ResultCode CardDefSaveToUVltF(_ModuleS* module, _BufFileS* file);  // kDestinationFull
// Makes the module's cards from its local file. Returns kAlreadyShown for a card that cannot be made, as when
// its name is taken, and for a tree that is too deep; kNotFound for a file that ends early. The cards that a
// failed load has made stay.
ZQ_API ResultCode CardDefLoadFromUVltF(_ModuleS* module, _BufFileS* file);

// ==== XML names and schema
//
// The subject is the card; without one the card group with all below it, `group` (unless null) taking the
// place of its own field group; else the field group alone. Elements are named by the names, or by the class
// and property names, after a prefix for each kind. The sequence of a card group's lines is "seq" and the
// name of its line element.

enum _XMLPrefixE : uint32_t {
  kCardPrefixBit = 1,
  kCardGroupPrefixBit = 2,
  kFieldPrefixBit = 4,
  kNoPrefixesHelp = 255,
};

// Returns whether two kinds of element share a name in spite of these prefixes. Returns true also for a bad
// or empty card.
ZQ_API bool CardDefCheckForXMLNameClashB(_CardDefS* card, _CardGrpS* card_group, KXGrp* group,
                                         bool class_names, const char16_t* card_prefix,
                                         const char16_t* card_group_prefix, const char16_t* field_prefix);
// Returns the fewest of the prefixes that keep the names apart. Returns kNoPrefixesHelp when none do, when
// one is blank, or when that of the card groups equals another.
ZQ_API uint32_t CardDefFindXMLMinPrefixE(_CardDefS* card, _CardGrpS* card_group, KXGrp* group,
                                         bool class_names, const char16_t* card_prefix,
                                         const char16_t* card_group_prefix, const char16_t* field_prefix);
// Writes the XML Schema of the documents that are saved with the same options and prefixes; without a card,
// that of the lines of one field group. Returns kNotFound for a card without root, kBadParameter when names
// clash or there is no subject, kOutOfMemory when writing fails. The caller frees the document; `size` counts
// bytes.
ZQ_API ResultCode CardDefCreateXMLSchemaToBufF(_CardDefS* card, _CardGrpS* card_group, KXGrp* group,
                                               const char16_t* target_namespace, uint32_t options,
                                               const char16_t* card_prefix, const char16_t* card_group_prefix,
                                               const char16_t* field_prefix, void** document, uint32_t* size);
ZQ_API ResultCode CardDefCreateXMLSchemaToFileF(const char16_t* path, _CardDefS* card, _CardGrpS* card_group,
                                                KXGrp* group, const char16_t* target_namespace,
                                                uint32_t options, const char16_t* card_prefix,
                                                const char16_t* card_group_prefix,
                                                const char16_t* field_prefix);

// ==== The objects of a script or automation world that stand for cards and card groups (wrp.h)

ZQ_API void CardDefRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                    WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* CardDefGetWrapperObjP(_CardDefS* card, uint32_t kind);
ZQ_API void CardGrpRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                    WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* CardGrpGetWrapperObjP(_CardGrpS* card_group, uint32_t kind);
