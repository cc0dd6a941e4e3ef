// Loads fields from the repository. One query gives the module's rows; for each, a second one gives the entry
// of the system's dictionary, which supplies all that the row leaves open.
#include "fields/loading/repository_query.h"
#include "foundation/errors/messages.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/bcd.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fldload.h"
#include "zqkrnl/mod.h"

namespace {

using siblings::DbText;

// Each place number marks one step of the load, so a report tells whether binding, defining,
// executing, fetching or closing failed, and for which of the two queries.
constexpr uint32_t kEntryNotBound = Place(Module::FLDDB, 26), kEntryNotDefined = Place(Module::FLDDB, 27),
                   kEntryNotFetched = Place(Module::FLDDB, 28), kFieldNotMade = Place(Module::FLDDB, 29),
                   kBadAttributes = Place(Module::FLDDB, 30), kDictionaryNotClosed = Place(Module::FLDDB, 31),
                   kRowsNotBound = Place(Module::FLDDB, 33), kRowsNotDefined = Place(Module::FLDDB, 34),
                   kRowNotLoaded = Place(Module::FLDDB, 35), kRowNotFetched = Place(Module::FLDDB, 36),
                   kRowsNotClosed = Place(Module::FLDDB, 37), kEntryNotExecuted = Place(Module::FLDDB, 114),
                   kRowsNotExecuted = Place(Module::FLDDB, 115);
// Used when neither the module's row nor the caller gives a colour. The dictionary query has no
// colour columns, so nothing else could supply one.
constexpr uint32_t kStandardPromptColour = 1, kStandardValueColour = 256;
constexpr int32_t kDictionaryOption = -22;

// The columns must stay in the order of ModuleRow::DefineIn, which assigns variables by position.
// There is no ORDER BY, so the rows come in whatever order the database gives.
constexpr char16_t kModuleQuery[] =
    u"SELECT  X.GRPNAME,X.QUNAME,QUINDEX,TABLENAME,QUSTATE,QUDESC,SQLNAME,LISTSQLNAME,INPMASK,OUTMASK,CDNCMD,"
    u"QUPOSX,QUPOSY,ANSPOSX,ANSPOSY,ANSMAXDISPCHR,QUATTR,ANSATTR,DISPFLG,ANSDEFAULT,X.ATTRSVAL,PROPNAME,"
    u"QUHELP "
    u"FROM APPQUEST X,APPQUESTTXT Y WHERE X.APPSYSTNAME = Y.APPSYSTNAME AND X.MODNAME = Y.MODNAME AND "
    u"X.GRPNAME = Y.GRPNAME AND X.QUNAME = Y.QUNAME AND X.APPSYSTNAME=:1 AND X.MODNAME=:2 AND LANGUE=:3";
// The columns must stay in the order of DictionaryEntry::DefineIn. A change to one of the two
// lists needs the same change in the other.
constexpr char16_t kDictionaryQuery[] =
    u"SELECT COLNAME,QUTYPE,ANSMINCHR,ANSMAXCHR,ANSMINVALUE,ANSMAXVALUE,ANSNUMDEC,ANSCHOICE,DISPFLG,INPMASK,"
    u"OUTMASK,CDNCMD,QUDESC,COLDESC1,COLDESC2,CTLTYPE,ANSDEFAULT,ATTRSVAL,QUNAMECASE,LISTSQLNAME,PROPNAME,"
    u"QUHELP FROM SYSTQUEST X,SYSTQUESTTXT Y WHERE X.APPSYSTNAME = Y.APPSYSTNAME AND X.QUNAME = Y.QUNAME AND "
    u"X.APPSYSTNAME = :1 AND X.QUNAME = :2 AND LANGUE = :3";

// Hands the result back unchanged, so that a caller can report a failure and return it in one
// statement. Success passes without a report.
ResultCode Reported(ResultCode result, uint32_t place, const char16_t* format) {
  if (result != kSuccess) ReportAndBreak(result, place, format);
  return result;
}

// The inputs of both queries: a system, a name in it and a language.
template <uint32_t kMostName>
struct Key {
  Key(const char16_t* a_system, uint32_t a_language) {
    system.Set(a_system);
    // The language is bound as decimal digits. The largest uint32_t, 4294967295, has 10 of them,
    // which with the terminator fill the 11 places of the array.
    CopyCut(language, platform::DoubleToText(a_language, 0));
  }
  // The single | makes all three binds run and gives a nonzero result if one of them fails.
  // Dictionary binds once and then only changes the name, so the key must stay at its address
  // while the query is in use.
  ResultCode BindTo(RepositoryQuery& query) const {
    return query.Bind(u":1", system.text) | query.Bind(u":2", name.text) |
           query.Bind(u":3", language, kFldNumber);
  }

  KeyText<kMostModuleName> system;
  KeyText<kMostName> name;
  char16_t language[11];
};

// A text with as many characters as local files hold. One more place tells whether it is longer.
struct BoundedText : DbText<241> {
  static constexpr uint32_t kMost = 240;
  // With 241 places, a column of 300 characters still shows a length above 240, while one of
  // exactly 240 is not taken for a cut one.
  bool IsTooLong() const { return length > kMost; }
  // Hides the function of the base, so that Complete gets at most 240 characters, without the one
  // that only serves the test above.
  std::u16string_view Stored() const { return DbText::Stored().substr(0, kMost); }
};

// What the module's row and the dictionary's entry may both say.
struct SharedColumns {
  // Covers only the columns declared as BoundedText. Another column of that type must be added
  // here, or its text would be cut without a message.
  bool HasTooLongText() const {
    return input_mask.IsTooLong() || check_digit_formula.IsTooLong() || default_text.IsTooLong();
  }

  // The widths of the texts here equal the limits in kStoredTexts, so that a text loaded from the
  // repository is not shortened again when the field is written to a local file.
  DbText<80> prompt, choice_atom, display_mask, property_name;
  BoundedText input_mask, check_digit_formula, default_text;
  DbText<255> attribute_list;
  DbText<8191> help;
  DbNumber<12> display_flags;
};

// One object receives all rows in turn: each fetch overwrites the one before, so whatever a field
// needs must be taken from it before the next fetch.
struct ModuleRow : SharedColumns {
  ResultCode DefineIn(RepositoryQuery& query) {
    return query.DefineAll(group, name, position, table, attributes, prompt, join_atom, choice_atom,
                           input_mask, display_mask, check_digit_formula, prompt_x, prompt_y, value_x,
                           value_y, display_size, prompt_colour, value_colour, display_flags, default_text,
                           attribute_list, property_name, help);
  }

  DbText<30> group, name, table;
  DbText<80> join_atom;
  DbNumber<12> position, attributes, prompt_colour, value_colour;
  DbNumber<3> prompt_x, prompt_y, value_x, value_y, display_size;
};

using BoundText = DbNumber<64>;  // room for the digits of the largest amounts

// Refilled by each fetch of the dictionary. Besides the shared columns it holds what a module
// cannot change, such as type, sizes, decimals, bounds and choices.
struct DictionaryEntry : SharedColumns {
  ResultCode DefineIn(RepositoryQuery& query) {
    return query.DefineAll(column, type, least_size, size, minimum, maximum, decimals, choices, display_flags,
                           input_mask, display_mask, check_digit_formula, prompt, title_1, title_2,
                           control_type, default_text, attribute_list, name_as_written, choice_atom,
                           property_name, help);
  }

  DbText<30> column, name_as_written;
  DbText<80> title_1, title_2;
  DbText<kChoiceBufferSize - 1> choices;
  DbNumber<12> type, least_size, size, control_type;
  DbNumber<3> decimals;
  BoundText minimum, maximum;
};

// Makes a minimum or a maximum. Returns null for a number with more integer digits than the field has, since
// no value could go beyond it.
Bcd* NewBound(const BoundText& bound, uint32_t size, uint32_t decimals) {
  // A blank column means that there is no bound. This test also ensures that the text below has a
  // first character.
  if (bound.IsBlank() || size > INT32_MAX) return nullptr;
  std::u16string text(bound.Trimmed());
  const size_t first_digit = text[0] == u'-';
  // When size equals decimals, the field has no integer digits. "0.5" becomes ".5" and "-0.5"
  // becomes "-.5", as first_digit is 1 after a minus sign. A plain "0" becomes empty, and the next
  // step turns it into ".0".
  if (size == decimals && text[first_digit] == u'0')
    text.erase(first_digit, 1);  // this 0 would count as an integer digit
  if (text.empty()) text = u".0";
  Bcd* decimal = BcdCreateBcdH(nullptr, size, decimals);
  // Returns null when no decimal could be created, and the decimal when the conversion succeeded.
  // A number that does not convert is deleted below without a message, and the field is then made
  // without that bound.
  if (!decimal || BcdCnvStrToBcdF(text.c_str(), decimal) == kSuccess) return decimal;
  BcdDeleteBcdF(decimal);
  return nullptr;
}

void TellOfCutText(const char16_t* field) {
  constexpr TwoLanguages kText = {
      u"Un masque, une formule ou une réponse par défaut du champ %s a plus de 240 caractères. Le reste est "
      u"ignoré.",
      u"A mask, a formula or a default answer of the field %s has more than 240 characters. The rest is "
      u"ignored."};
  ShowText(kText.Now(), nullptr, kIconExclamation, {field});
}

// Fills in what the definition leaves open.
void Complete(FieldDefinition& field, const SharedColumns& row) {
  // A text of nothing but blanks counts as open, so a module's row with a blank prompt gets that
  // of the dictionary.
  const auto unless_given = [&](FieldText which, std::u16string_view text) {
    if (TrimRight(field.texts[which]).empty()) field.texts[which] = text;
  };
  unless_given(kPromptText, row.prompt.Stored());
  unless_given(kInputMaskText, row.input_mask.Stored());
  unless_given(kDisplayMaskText, row.display_mask.Stored());
  unless_given(kCheckDigitText, row.check_digit_formula.Stored());
  // In these two, blanks count.
  if (field.texts[kDefaultText].empty()) field.texts[kDefaultText] = row.default_text.Stored();
  if (field.texts[kHelpText].empty()) field.texts[kHelpText] = row.help.Stored();
  // An empty first character marks a name as not given. As with the texts, the first source to
  // supply one wins.
  if (!field.choice_atom[0]) CopyCut(field.choice_atom, row.choice_atom.Trimmed());
  if (!field.property_name[0]) CopyCut(field.property_name, row.property_name.Trimmed());
  // If the row has no flags either, the mark kNotGiven stays, so that a later source can still
  // fill them in.
  if (field.display_flags == kNotGiven) field.display_flags = row.display_flags.ValueOr(kNotGiven);
}

// Runs after the module's row or the caller's values have been entered. Shared columns fill only
// the gaps: a prompt "Name" from the module stays, whatever the entry says. What only the
// dictionary knows is assigned without a test.
void Complete(FieldDefinition& field, const DictionaryEntry& entry) {
  // The cast selects the other overload. Without it this function would call itself without end.
  Complete(field, static_cast<const SharedColumns&>(entry));
  // Reached with kNotGiven only when the entry has no flags either. The mark must not remain in
  // the finished field.
  if (field.display_flags == kNotGiven) field.display_flags = entry.display_flags.Value();
  if (field.prompt_colour == kNotGiven) field.prompt_colour = kStandardPromptColour;
  if (field.value_colour == kNotGiven) field.value_colour = kStandardValueColour;
  // Replaces the name that AddField copied from the key. When the column is blank, that name
  // stays.
  if (!entry.name_as_written.IsBlank()) CopyCut(field.name, entry.name_as_written.Trimmed());
  CopyCut(field.column, entry.column.Trimmed());
  field.type = entry.type.Value(), field.control_type = entry.control_type.Value();
  field.least_size = entry.least_size.Value(), field.size = entry.size.Value();
  field.decimals = entry.decimals.Value();
  // Needs size and decimals, which must therefore be set before the bounds are made.
  field.minimum = NewBound(entry.minimum, field.size, field.decimals);
  field.maximum = NewBound(entry.maximum, field.size, field.decimals);
  field.texts[kChoicesText] = entry.choices.Stored();
  field.texts[kTitle1Text] = entry.title_1.Stored(), field.texts[kTitle2Text] = entry.title_2.Stored();
}

// Returns all that only a module says about a field.
FieldDefinition DefinitionOf(const ModuleRow& row) {
  FieldDefinition field;
  CopyCut(field.table, row.table.Trimmed());
  CopyCut(field.join_atom, row.join_atom.Trimmed());
  field.position = row.position.Value(), field.attributes = row.attributes.Value();
  field.prompt_x = row.prompt_x.Value(), field.prompt_y = row.prompt_y.Value();
  field.value_x = row.value_x.Value(), field.value_y = row.value_y.Value();
  field.display_size = row.display_size.Value();
  // An empty colour column becomes kNotGiven instead of a number, which lets the dictionary step
  // put in the standard colour.
  field.prompt_colour = row.prompt_colour.ValueOr(kNotGiven);
  field.value_colour = row.value_colour.ValueOr(kNotGiven);
  // Complete takes the row's flags only where it finds this mark, so the mark must be set before
  // that call.
  field.display_flags = kNotGiven;
  return field;
}

// The dictionary of a system in one language. Its cursor is opened for the first field and serves all.
class Dictionary {
 public:
  // Only stores the key. The cursor is opened by the first Fetch, so a module without rows never
  // opens one for the dictionary.
  Dictionary(const char16_t* system, uint32_t language) : key_(system, language) {}

  // Makes a field from the definition and its entry. Returns kNotFound when the dictionary has no such entry.
  ResultCode AddField(const char16_t* name, FieldDefinition& definition, const char16_t* attribute_list) {
    if (ResultCode result = Fetch(name)) return result;
    if (entry_.HasTooLongText()) TellOfCutText(name);
    // Must come before Complete, which may replace this name by the spelling in the entry.
    CopyCut(definition.name, key_.name.text);
    Complete(definition, entry_);
    _FldS* made;
    if (ResultCode result = Reported(MakeField(definition, &made), kFieldNotMade, u"Val=%i")) return result;
    // The reference is tested anew before each list, because the field may be gone after the first
    // one has been parsed. The module's list comes first, then the dictionary's. A list that
    // cannot be parsed is reported, but the field still counts as made.
    const FieldRef field(made);
    for (const char16_t* text : {attribute_list, entry_.attribute_list.Cut()}) {
      if (text && *text && field) Expect(AttrParseListF(&made->attribute_list, text), kBadAttributes);
    }
    return kSuccess;
  }

 private:
  ResultCode Open() {
    if (query_.Open(kDictionaryQuery, kDictionaryOption) != kSuccess) return kAlreadyShown;
    if (ResultCode result = Reported(key_.BindTo(query_), kEntryNotBound, u"Val=%i")) return result;
    return Reported(entry_.DefineIn(query_), kEntryNotDefined, u"Val=%i");
  }

  ResultCode Fetch(const char16_t* name) {
    // Must precede Execute, which reads the name from the buffer bound in Open. Later calls only
    // change this buffer and execute again, without preparing the query anew.
    key_.name.Set(name);
    if (ResultCode result = query_ ? kSuccess : Open()) return result;
    if (ResultCode result = query_.Execute(kEntryNotExecuted)) return result;
    const ResultCode result = DbFetchF(query_);
    // A missing entry is handed back without a report, since the caller decides what it means.
    // Other failures are reported here.
    return result == kNotFound ? result : Reported(result, kEntryNotFetched, u"Val=%i");
  }

  Key<kMostFieldName> key_;
  DictionaryEntry entry_;
  // Declared last and so destroyed first: the cursor is closed while the key and the entry, whose
  // buffers it uses, still exist.
  RepositoryQuery query_{kDictionaryNotClosed};
};

ResultCode AddField(_ModuleS* module, ModuleRow& row, Dictionary& dictionary) {
  KXGrp* group = KXGrp::FindGrpPo(row.group.Cut());
  if (!group) group = KXGrp::AddGrpPo(module, row.group.text);
  if (!group) return kOutOfMemory;
  // The search by name does not ask for a module, so it may find a group of another one. Such a
  // row is skipped, and the load goes on.
  if (group->GetModH() != module) return kSuccess;

  FieldDefinition definition = DefinitionOf(row);
  definition.module = module, definition.group = group;
  if (row.HasTooLongText()) TellOfCutText(row.name.Cut());
  // The row is entered before the dictionary is asked, which gives the module's own texts
  // precedence over the general ones.
  Complete(definition, row);
  const ResultCode result = dictionary.AddField(row.name.Cut(), definition, row.attribute_list.Cut());
  // A row whose name has no entry in the dictionary makes no field, but does not stop the load.
  // Any other failure ends it.
  if (result == kSuccess || result == kNotFound) return kSuccess;
  ReportAndBreak(result, kRowNotLoaded, u"Val=%i   Field='%s'", {result, +row.name.text});
  return result;
}

}  // namespace

// Makes a field from each row as it is fetched, with both cursors open side by side. When a row
// fails, the load stops there, and the fields made before it are not removed here.
ResultCode FldReadAllFldOfModFromDbF(_ModuleS* module, uint32_t language) {
  if (!ModGetNamePsz(module)) return kBadHandle;
  Key<kMostModuleName> key(ModGetSysNamePsz(module), language);
  key.name.Set(ModGetNamePsz(module));
  // Declared before the query, so that it outlives the cursor that writes into it.
  ModuleRow row;
  RepositoryQuery query(kRowsNotClosed);
  if (query.Open(kModuleQuery) != kSuccess) return kAlreadyShown;
  if (ResultCode result = Reported(key.BindTo(query), kRowsNotBound, u"Code=%i")) return result;
  if (ResultCode result = Reported(row.DefineIn(query), kRowsNotDefined, u"Code=%i")) return result;
  if (ResultCode result = query.Execute(kRowsNotExecuted)) return result;

  // Stays in force until the function returns, and so covers every field made in the loop.
  const OriginScope origin(Origin::kRepository);
  // The parameter selects the language of the module's texts, whereas those of the dictionary come
  // in the current language of the environment.
  Dictionary dictionary(key.system.text, EnvGetCurLangU());
  ResultCode result;
  while ((result = DbFetchF(query)) == kSuccess) {
    if ((result = AddField(module, row, dictionary))) return result;
  }
  // kNotFound is the regular end of the rows. A module without any rows ends the same way and
  // succeeds.
  if (result != kNotFound) return Reported(result, kRowNotFetched, u"Code=%i");
  // Fields that share a position now stand in the reverse order of their rows. Placed once more in the order
  // of the module, as from a local file, they stand in that of the rows.
  for (_FldS* field = FldModFindFirstFldH(module); field; field = FldModFindNextFldH(field))
    FldChgFldLogPosF(field, field->position);
  return kSuccess;
}

// Makes a single field, with the caller's values in place of a module's row. Texts that are null
// or blank, and colours or flags equal to kNotGiven, are left to the dictionary or the standard
// colours.
ResultCode FldExReadFldFromVltF(_ModuleS* module, const char16_t* system, uint32_t language, KXGrp* group,
                                const char16_t* name, uint32_t position, const char16_t* table,
                                uint32_t attributes, const char16_t* prompt, const char16_t* join_atom,
                                const char16_t* choice_atom, const char16_t* input_mask,
                                const char16_t* display_mask, const char16_t* check_digit_formula,
                                uint32_t display_size, uint32_t prompt_colour, uint32_t value_colour,
                                uint32_t display_flags, uint32_t prompt_x, uint32_t prompt_y,
                                uint32_t value_x, uint32_t value_y, const char16_t* default_text,
                                const char16_t* property_name, const char16_t* attribute_list,
                                const char16_t* help) {
  if (!ModGetNamePsz(module) || !KXGrp::IsGrpValidB(group)) return kBadHandle;
  // The name is the key into the dictionary, so it is the one text that cannot be left out.
  if (!name) return kBadParameter;
  FieldDefinition definition;
  definition.module = module, definition.group = group;
  CopyCut(definition.table, NameOf(table));
  CopyCut(definition.join_atom, NameOf(join_atom, kMostAtomName));
  CopyCut(definition.choice_atom, NameOf(choice_atom, kMostAtomName));
  CopyCut(definition.property_name, NameOf(property_name, kMostAtomName));
  definition.position = position, definition.attributes = attributes;
  definition.prompt_x = prompt_x, definition.prompt_y = prompt_y, definition.prompt_colour = prompt_colour;
  definition.value_x = value_x, definition.value_y = value_y, definition.value_colour = value_colour;
  definition.display_size = display_size, definition.display_flags = display_flags;
  definition.texts[kPromptText] = TextOrEmpty(prompt);
  definition.texts[kInputMaskText] = TextOrEmpty(input_mask);
  definition.texts[kDisplayMaskText] = TextOrEmpty(display_mask);
  definition.texts[kCheckDigitText] = TextOrEmpty(check_digit_formula);
  definition.texts[kDefaultText] = TextOrEmpty(default_text);
  definition.texts[kHelpText] = TextOrEmpty(help);
  // The dictionary lives for this statement only, so each call opens and closes a cursor of its
  // own. A null system stands for that of the module. Unlike the load of a whole module, this
  // returns kNotFound to the caller when there is no entry.
  return Dictionary(system ? system : ModGetSysNamePsz(module), language)
      .AddField(name, definition, attribute_list);
}

ResultCode FldReadFldFromVltF(_ModuleS* module, const char16_t* system, uint32_t language, KXGrp* group,
                              const char16_t* name, uint32_t position, const char16_t* table,
                              uint32_t attributes, const char16_t* prompt, const char16_t* join_atom,
                              const char16_t* choice_atom, const char16_t* input_mask,
                              const char16_t* display_mask, const char16_t* check_digit_formula,
                              uint32_t display_size, uint32_t prompt_colour, uint32_t value_colour,
                              uint32_t display_flags, uint32_t prompt_x, uint32_t prompt_y, uint32_t value_x,
                              uint32_t value_y) {
  // The four nulls are the default text, the property name, the attribute list and the help, all
  // of which then come from the dictionary's entry alone.
  return FldExReadFldFromVltF(module, system, language, group, name, position, table, attributes, prompt,
                              join_atom, choice_atom, input_mask, display_mask, check_digit_formula,
                              display_size, prompt_colour, value_colour, display_flags, prompt_x, prompt_y,
                              value_x, value_y, nullptr, nullptr, nullptr, nullptr);
}
