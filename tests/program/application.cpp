#include "tests/program/application.h"

#include <algorithm>
#include <cmath>

namespace made_up {
namespace {

using office::Quoted;
using std::to_string;

string OrNull(const string& text) { return text.empty() ? "NULL" : Quoted(text); }

// Returns the digits of a moment in the order of the form, such as "D/M/Y h:m:s". A time alone has no day.
string Arranged(string digits, std::string_view form) {
  if (digits.size() == 6) digits.insert(0, "19800101");
  digits.resize(14, '0');
  constexpr std::string_view kParts = "YMDhms";
  constexpr size_t kPlaces[] = {0, 4, 6, 8, 10, 12};
  string text;
  for (char c : form) {
    const size_t part = kParts.find(c);
    text += part == kParts.npos ? string(1, c) : digits.substr(kPlaces[part], part ? 2 : 4);
  }
  return text;
}

// Returns a name as statements write it. Names in small letters are words of SQL or the database's own, and
// get quotes.
string InSql(const string& name) { return std::islower(name[0]) ? '"' + name + '"' : name; }

string SqlType(const Column& column) {
  switch (column.type) {
    case kFldNumber:
    case kFldPercentage:
    case kFldNumericChoice:
    case kFldNumericMultipleChoice:
      return "INTEGER";
    case kFldLogical:
      return "BOOLEAN";
    case kFldDecimal:
    case kFldCurrency:
      return "DECIMAL(" + to_string(column.size) + "," + to_string(column.decimals) + ")";
    case kFldDate:
      return "DATE";
    case kFldTime:
      return "TIME";
    case kFldDateTime:
      return "TIMESTAMP";
    case kFldRaw:
      return "BLOB";
    default:
      return "VARCHAR(" + to_string(column.size) + ")";
  }
}

struct NamedValue {
  const char* column;
  string literal;
};
string Insertion(const char* table, std::initializer_list<NamedValue> values) {
  string columns, literals;
  for (const NamedValue& value : values) {
    columns += (columns.empty() ? "" : ",") + string(value.column);
    literals += (literals.empty() ? "" : ",") + value.literal;
  }
  return "INSERT INTO " + string(table) + "(" + columns + ") VALUES(" + literals + ");\n";
}

}  // namespace

string Column::SqlName() const { return InSql(column.empty() ? name : column); }
string Group::SqlName() const { return InSql(table); }
bool Group::HoldsKeyOf(const Texts& master_row, const Texts& row) const {
  return std::equal(row.begin(), row.begin() + master_keys, master_row.begin() + first_master_key);
}

// ---- Values

std::vector<Column::Choice> Column::Choices() const {
  std::vector<Choice> all;  // value=code:description,...
  string rest = choices.empty() ? "" : choices + ",";
  for (size_t end; (end = rest.find(',')) != rest.npos; rest.erase(0, end + 1)) {
    const size_t sign = rest.find('=');
    all.push_back({rest.substr(0, sign), rest.substr(sign + 1, std::min(rest.find(':'), end) - sign - 1)});
  }
  return all;
}

string Column::CodeOf(const string& plain) const {
  string codes;
  for (const Choice& choice : Choices()) {
    const bool is_chosen = type == kFldMultipleChoice          ? plain.find(choice.value) != plain.npos
                           : type == kFldNumericMultipleChoice ? std::stoi(plain) & std::stoi(choice.value)
                                                               : plain == choice.value;
    if (is_chosen) codes += (codes.empty() ? "" : ",") + choice.code;
  }
  return codes.empty() ? plain : codes;
}

string Column::AnyValue(const Dice& dice) const {
  const auto number = [&](uint32_t digits) {
    if (!maximum.empty()) return dice(std::stoi(maximum));
    if (db_limit) return dice(db_limit);
    return dice(static_cast<uint32_t>(std::pow(10, std::min(digits, 6u))));
  };
  const auto letter = [&](char first) { return static_cast<char>(first + dice(26)); };
  switch (type) {
    case kFldNumber:
    case kFldPercentage: {
      const string value = to_string(number(size - 1 - !output_mask.empty()));
      const bool may_be_negative = minimum.empty() && size > 3 && !Is(kAttrKey) && value != "0";
      return may_be_negative && dice(6) == 0 ? "-" + value : value;
    }
    case kFldDecimal:
    case kFldCurrency: {
      const string whole = to_string(number(size - decimals - 3)),
                   unit = to_string(std::llround(std::pow(10, decimals)));
      return whole + "." + to_string(std::stoi(unit) + dice(std::stoi(unit))).substr(1);
    }
    case kFldDate:
    case kFldTime:
    case kFldDateTime: {
      const string day = to_string((1990 + dice(60)) * 10000 + (1 + dice(12)) * 100 + 1 + dice(28));
      const string time = to_string(1000000 + dice(24) * 10000 + dice(60) * 100 + dice(60)).substr(1);
      return type == kFldDate ? day : type == kFldTime ? time : day + time;
    }
    case kFldNumericChoice:
    case kFldAlphanumericChoice:
    case kFldLogical: {
      const std::vector<Choice> all = Choices();
      return all[dice(list_sql.empty() ? static_cast<uint32_t>(all.size()) : Application::kPeople)].value;
    }
    case kFldMultipleChoice:
    case kFldNumericMultipleChoice: {
      const uint32_t chosen = 1 + dice(7);  // one to seven: a bit for each of three choices
      if (type == kFldNumericMultipleChoice) return to_string(chosen);
      string values;
      for (uint32_t i = 0; i < 3; ++i)
        if (chosen >> i & 1) values += (values.empty() ? "" : ",") + Choices()[i].value;
      return values;
    }
    case kFldFormattedString:
      return {letter('A'), static_cast<char>('0' + dice(10)), letter('A')};
    case kFldRaw: {
      string digits;
      while (digits.size() < 2 * size) digits += "123456789ABCDEF"[dice(15)];
      return digits;
    }
    default: {
      string text;
      const uint32_t length = 1 + dice(std::min(size, 12u));
      for (uint32_t i = 0; i < length; ++i) {
        const bool is_blank = i > 0 && i + 1 < length && text.back() != ' ' && dice(6) == 0;
        text += is_blank ? ' ' : letter(type == kFldUpperAlphanumeric ? 'A' : 'a');
      }
      return text;
    }
  }
}

string Column::Plain(string text) const {
  text.erase(text.find_last_not_of(' ') + 1);
  if (text.empty()) return text;
  if (IsNumber()) {
    const double value = std::stod(text), unit = std::pow(10, decimals);
    // More digits than it has decimals are a fault, too.
    const bool has_more = std::abs(value * unit - std::round(value * unit)) > 1e-6;
    char number[80];
    std::snprintf(number, sizeof number, "%.*f", decimals + 3 * has_more, value);
    return string(number) == "-0" ? "0" : number;
  }
  if (IsDay()) {
    std::erase_if(text, [](char c) { return c < '0' || c > '9'; });
    if (type == kFldDate) return text.substr(0, 8);
    return type == kFldTime && text.size() > 6 ? text.substr(text.size() - 6) : text;
  }
  if (type == kFldRaw) std::ranges::transform(text, text.begin(), ::toupper);
  if (type == kFldLogical && (text == "true" || text == "false")) return text == "true" ? "1" : "0";
  if (type == kFldMemo) {
    for (size_t end; (end = text.find("\r\n")) != text.npos;) text.erase(end, 1);
    std::ranges::replace(text, '\r', '\n');
  }
  return text;
}

string Column::Typed(const string& plain, bool has_comma) const {
  if (plain.empty()) return {};
  const string day = has_comma ? "D/M/Y" : "M/D/Y";
  string text = CodeOf(plain);
  if (type == kFldDate) return Arranged(plain, day);
  if (type == kFldTime) return Arranged(plain, "h:m:s");
  if (type == kFldDateTime) return Arranged(plain, day + " h:m:s");
  if (IsNumber() && has_comma) std::ranges::replace(text, '.', ',');
  return text;
}

string Column::ProgramForm(const string& plain) const {
  if (plain.empty()) return {};
  if (type == kFldDate) return Arranged(plain, "Y/M/D");
  if (type == kFldTime) return Arranged(plain, "h:m:s");
  if (type == kFldDateTime) return Arranged(plain, "Y/M/D h:m:s");
  return CodeOf(plain);
}

string Column::Literal(const string& plain) const {
  if (plain.empty()) return "NULL";
  if (type == kFldRaw) return "X" + Quoted(plain);
  if (type == kFldDate) return Quoted(Arranged(plain, "Y-M-D"));
  if (type == kFldTime) return Quoted(Arranged(plain, "h:m:s"));
  if (type == kFldDateTime) return Quoted(Arranged(plain, "Y-M-D h:m:s"));
  return IsNumber() || type == kFldNumericChoice || type == kFldNumericMultipleChoice ? plain : Quoted(plain);
}

// ---- Choices

uint32_t Application::Pick(const string& label, uint32_t limit) const {
  uint64_t hash = 1469598103934665603u + seed_ * 7919u;
  for (char c : label) hash = (hash ^ static_cast<unsigned char>(c)) * 1099511628211u;
  hash ^= hash >> 29;
  hash *= 0xBF58476D1CE4E5B9u;
  hash ^= hash >> 32;
  return static_cast<uint32_t>(hash % limit);
}

bool Application::Has(const string& label, uint32_t percent) {
  if (Pick(label, 100) >= percent) return false;
  string kind = label;
  std::erase_if(kind, [](char c) { return c >= '0' && c <= '9'; });
  if (without_.contains(label) || without_.contains(kind)) return false;
  features.push_back(label);
  return true;
}

Dice Application::DiceOf(const string& label) const {
  return
      [this, label, throws = 0](uint32_t limit) mutable { return Pick(label + to_string(throws++), limit); };
}

Column Application::MakeColumn(const string& name) {
  constexpr uint32_t kTypes[] = {
      kFldAlphanumeric,       kFldNumber,  kFldCurrency,        kFldDate,
      kFldAlphanumericChoice, kFldDecimal, kFldPercentage,      kFldNumericChoice,
      kFldUpperAlphanumeric,  kFldLogical, kFldFormattedString, kFldMemo,
      kFldDateTime,           kFldTime,    kFldMultipleChoice,  kFldNumericMultipleChoice};
  Column column = {.name = name, .type = kTypes[Pick(name + ".type", std::size(kTypes))]};
  const uint32_t size = Pick(name + ".size", 30);
  switch (column.type) {
    case kFldNumber:
      column.size = 3 + size % 6;
      if (Has(name + ".mask", 30)) column.output_mask = string(column.size - 1, '#');
      break;
    case kFldPercentage:
      column.size = 4;
      break;
    case kFldCurrency:
      column.size = 9 + size % 4;
      column.decimals = 2;
      if (Has(name + ".mask", 60)) column.output_mask = string(column.size - 3, '#') + ",.##";
      break;
    case kFldDecimal:
      column.size = 8 + size % 5;
      column.decimals = 1 + Pick(name + ".decimals", 3);
      break;
    case kFldTime:
      column.size = 8;
      break;
    case kFldDateTime:
      column.size = 19;
      break;
    case kFldNumericChoice:
      column.size = 8;
      column.choices = "1=SMALL:A small one,2=MEDIUM,5=LARGE:A large one";
      break;
    case kFldAlphanumericChoice:
    case kFldMultipleChoice:
      column.size = column.TakesSeveral() ? 20 : 8;
      column.choices = "N=NEW:Just come,P=PACKED,S=SENT:Gone";
      break;
    case kFldNumericMultipleChoice:
      column.size = 20;
      column.choices = "1=RED,2=GREEN,4=BLUE";
      break;
    case kFldLogical:
      column.size = 3;
      column.choices = "1=YES,0=NO";
      break;
    case kFldFormattedString:
      column.size = 3;
      column.input_mask = ">L#>L";
      break;
    case kFldMemo:
      column.size = 200;
      break;
    case kFldAlphanumeric:
    case kFldUpperAlphanumeric:
      column.size = 1 + size;
  }
  if ((column.type == kFldNumber || column.type == kFldCurrency) && Has(name + ".bounds", 20)) {
    column.minimum = "0";
    column.maximum = column.size > 4 ? "500" : "50";
  }
  if (column.type == kFldNumber && column.maximum.empty() && Has(name + ".check", 30)) column.db_limit = 50;
  const bool is_memo = column.type == kFldMemo;
  if (!is_memo && Has(name + ".required", 20))
    column.attributes |= kAttrRequired;
  else if (Has(name + ".hidden", 8))
    column.attributes |= kAttrHidden;
  else if (Has(name + ".read_only", 8))
    column.attributes |= kAttrNotSelectable;

  column.is_today = column.type == kFldDate && Has(name + ".today", 30);
  const bool has_sql = !is_memo && !column.is_today && Has(name + ".default_by_sql", 12);
  if (column.is_today)
    column.default_value = kToday;
  else if (has_sql || (!is_memo && Has(name + ".default", 30)))
    column.default_value = column.AnyValue(DiceOf(name + ".default_value"));
  else
    column.is_stepped = (column.type == kFldNumber || column.type == kFldAlphanumeric) &&
                        column.db_limit == 0 && Has(name + ".stepped", 20);
  if (has_sql) {
    column.attributes |= kAttrDefaultBySql;
    column.sql = "SELECT " + column.Literal(column.default_value);
  }
  return column;
}

// Adds a column that refers to a thing by its number, with the columns that its join fills: its name, perhaps
// a price, and perhaps a sort with a name and a rate.
void Application::AddReference(Group& group, const string& name) {
  const string prefix = ":" + group.name + "." + name;
  string columns = "NAME", targets = prefix + "N";
  Column number = {.name = name, .type = kFldNumber, .size = 7};
  number.attributes = Has(name + ".late", 40) ? kAttrJoinAfterValidation : kAttrJoin;
  if (Has(name + ".must_be_found", 60)) number.attributes |= kAttrJoinRequired;
  if (!Has(name + ".optional", 70)) number.attributes |= kAttrRequired;
  if (Has(name + ".list", 40)) {
    number.attributes |= kAttrChoicesEachTime;
    number.list_sql = "SELECT THING_ID,NAME INTO $CODE,$DESC FROM THINGS ORDER BY NAME";
  }
  if (Has(name + ".default", 20))
    number.default_value = to_string(1 + Pick(name + ".default_value", kThings));

  const int source = static_cast<int>(group.columns.size());
  std::vector<Column> joined = {{.name = name + "N",
                                 .size = 20,
                                 .attributes = kAttrNotInMainTable | kAttrNotSelectable,
                                 .joined_by = source,
                                 .joined_column = "NAME"}};
  if (Has(name + ".price", 50)) {
    columns += ",PRICE";
    targets += "," + prefix + "P";
    joined.push_back({.name = name + "P",
                      .type = kFldCurrency,
                      .decimals = 2,
                      .joined_by = source,
                      .joined_column = "PRICE"});
  }
  if (Has(name + ".behind", 40)) {
    const int middle = source + 1 + static_cast<int>(joined.size());
    columns += ",SORT_ID";
    targets += "," + prefix + "G";
    Column sort = {.name = name + "G",
                   .type = kFldNumber,
                   .size = 5,
                   .attributes = kAttrJoin,
                   .joined_by = source,
                   .joined_column = "SORT_ID"};
    if (!Has(name + ".behind_stored", 40)) sort.attributes |= kAttrNotInMainTable | kAttrNotSelectable;
    const bool has_rate = Has(name + ".rate", 50);
    sort.sql = "SELECT SORT" + string(has_rate ? ",RATE" : "") + " INTO " + prefix + "H" +
               (has_rate ? "," + prefix + "R" : "") + " FROM SORTS WHERE SORT_ID=" + prefix + "G";
    joined.push_back(sort);
    joined.push_back({.name = name + "H",
                      .size = 12,
                      .attributes = kAttrNotInMainTable | kAttrNotSelectable,
                      .joined_by = middle,
                      .joined_column = "SORT"});
    if (has_rate)
      joined.push_back({.name = name + "R",
                        .type = kFldDecimal,
                        .size = 6,
                        .decimals = 1,
                        .joined_by = middle,
                        .joined_column = "RATE"});
  }
  number.sql = "SELECT " + columns + " INTO " + targets + " FROM THINGS WHERE THING_ID=" + prefix;
  group.columns.push_back(number);
  group.columns.insert(group.columns.end(), joined.begin(), joined.end());
}

string Application::Joined(std::string_view column, uint32_t number) {
  const string text = to_string(number);
  return column == "NAME"      ? "thing " + text
         : column == "PRICE"   ? text + "0.25"
         : column == "SORT_ID" ? to_string(1 + number % kSorts)
         : column == "SORT"    ? "sort " + text
                               : text + ".5";
}

void Application::Fill(Group& group, const string& label, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    const string name = label + to_string(i);
    if (!Has(name, 90)) continue;
    // One field of the dictionary may serve both tables.
    const auto is_plain = [&](const Column& column) {
      return !column.Is(kAttrKey | kAttrNotInMainTable) && column.sql.empty() && column.joined_by < 0 &&
             std::ranges::find(group.columns, column.name, &Column::name) == group.columns.end();
    };
    const auto shared = std::ranges::find_if(record.columns, is_plain);
    if (&group == &lines && shared != record.columns.end() && Has(name + ".shared", 15))
      group.columns.push_back(*shared);
    else if (Has(name + ".reference", 20))
      AddReference(group, name);
    else if (Has(name + ".person", 15))  // the column shows a person, whose number nobody can read
      group.columns.push_back({.name = name,
                               .type = kFldAlphanumericChoice,
                               .size = 8,
                               .attributes = kAttrChoicesOnce,
                               .choices = "U1=P1,U2=P2,U3=P3,U4=P4,U5=P5,U6=P6,U7=P7,U8=P8,U9=P9",
                               .list_sql = "SELECT ID,CODE INTO $VAL,$CODE FROM PEOPLE ORDER BY CODE"});
    else
      group.columns.push_back(MakeColumn(name));
    if (has_card && group.columns.back().type == kFldNumber && !group.columns.back().Joins() &&
        Has(name + ".computed", 40)) {
      Column computed = {.name = name + "C", .type = kFldNumber, .size = 10};
      computed.attributes = kAttrNotInMainTable | kAttrNotSelectable;
      computed.computed_from = static_cast<int>(group.columns.size()) - 1;
      group.columns.push_back(computed);
    }
  }
  if (has_card && Has(label + ".given", 30))
    group.columns.push_back({.name = label + "D",
                             .size = 8,
                             .attributes = kAttrNotInMainTable | kAttrNotSelectable,
                             .given = "open"});
}

// Adds columns that a table often has beside what people enter.
void Application::AddTraits(Group& group, const string& label) {
  if (Has(label + ".stamps", 40)) {
    const auto add = [&](const char* name, uint32_t stamps) {
      group.columns.push_back({.name = label + name,
                               .type = kFldDateTime,
                               .size = 19,
                               .attributes = kAttrNotSelectable | stamps});
    };
    add("I", kAttrStampOnInsert);
    add("U", kAttrStampOnInsert | kAttrStampOnUpdate);
  }
  if (Has(label + ".raw", 20))
    group.columns.push_back({.name = label + "B", .type = kFldRaw, .size = 5, .attributes = kAttrHidden});
  if (noting_event)
    group.columns.push_back({.name = label + "E", .size = 20, .attributes = kAttrHidden, .is_noted = true});
}

Application::Application(uint32_t seed, std::set<string> without)
    : seed_(seed), without_(std::move(without)) {
  has_card = Has("card", 85);
  has_comma = Has("comma", 50);
  has_undo = Has("undo", 50);
  has_odd_searches = Has("odd_searches", 70);
  has_colleague = Has("colleague", 40);
  may_lose_things = Has("lost_things", 30);
  has_other_program = Has("other_program", 30);
  has_own_keys = may_pass_numbers_on = false;
  MakeGroups();
  if (has_card && lines.IsThere() && Has("notes", 30))
    noting_event = kRowEvents[Pick("noting_event", std::size(kRowEvents))];
  AddTraits(record, "R");
  if (lines.IsThere()) AddTraits(lines, "L");
  if (has_card && Has("paper", 30)) MakeRecordBelow(paper, "PAPER", record);
  if (has_card && lines.IsThere() && Has("tag", 30)) MakeRecordBelow(tag, "TAG", lines);
  has_scripts = has_card && lines.IsThere() && Has("scripts", 40);
  if (has_scripts) lines.columns.push_back({.name = "SW", .size = 20, .attributes = kAttrHidden});
  if (Has("controls", 40)) {
    for (Column& column : record.columns)
      column.has_control = column.IsStored() && !column.Is(kAttrHidden) && !column.TakesSeveral();
  }
  if (Has("web_names", 30)) TakeNamesOfWeb();
}

// Names tables and columns as many web frameworks do: a key is "id", and the tables below have such a key of
// their own, too.
void Application::TakeNamesOfWeb() {
  record.table = "order";
  lines.table = "line";
  details.table = "group";
  std::map<string, string> below;
  for (Group* group : {&record, &lines, &details, &paper, &tag}) {
    for (size_t i = 0; i < group->keys; ++i) {
      Column& column = group->columns[i];
      if (i < group->master_keys) {
        column.column = below[column.name];
        continue;
      }
      const bool is_last = i + 1 == group->keys;
      if (is_last) column.column = "id";
      below[column.name] = group->table + (is_last ? "_id" : "_no");
    }
  }
  record.columns[record.keys].column = "user";
}

namespace {

void AddKey(Group& group, Column column, const string& name, uint32_t attributes) {
  column.name = name;
  column.attributes = attributes;
  group.columns.push_back(column);
  group.keys = group.columns.size();
}
void Begin(Group& group, const char* name, const Group* master) {
  group.name = group.table = name;
  group.master = master;
  if (!master) return;
  while (!master->columns[group.first_master_key].Is(kAttrKey)) ++group.first_master_key;
  for (size_t i = group.first_master_key; i < master->keys; ++i)
    AddKey(group, master->columns[i], master->columns[i].name, kAttrKey | kAttrHidden);
  group.master_keys = group.keys;
}

}  // namespace

void Application::MakeRecordBelow(Group& group, const char* name, const Group& master) {
  Begin(group, name, &master);
  group.is_record = true;
  const string prefix = string(1, name[0]);
  group.columns.push_back({.name = prefix + "N"});
  if (Has(string(name) + ".default", 40))
    group.columns.push_back({.name = prefix + "D", .default_value = "usual"});
  if (Has(string(name) + ".required", 40))
    group.columns.push_back({.name = prefix + "R", .attributes = kAttrRequired});
}

void Application::MakeGroups() {
  const Column number = {.type = kFldNumber, .size = 7}, text = {.size = 6}, day = {.type = kFldDate},
               capitals = {.type = kFldUpperAlphanumeric, .size = 4};
  may_lack_key = Has("may_lack_key", 30);  // users forget to type the key, then
  const uint32_t typed = may_lack_key ? 0u : kAttrRequired;
  Begin(record, "REC", nullptr);
  switch (const uint32_t kind = Pick("record.key", 5)) {
    case 0:
    case 1:
      AddKey(record, number, "RK", kAttrKey | kAttrAutoIncrement);
      break;
    default:
      AddKey(record, kind == 3 ? capitals : text, "RK", kAttrKey | typed);
      if (kind > 2) AddKey(record, kind == 3 ? number : day, "RK2", kAttrKey | typed);
  }
  record.columns.push_back({.name = "RN"});
  Fill(record, "R", 1 + Pick("record.columns", 6));
  if (!Has("lines", 75)) return;

  Begin(lines, "LIN", &record);
  switch (const uint32_t kind = Pick("lines.key", 5)) {
    case 0:
    case 1:
      AddKey(lines, number, "LK", kAttrKey | kAttrAutoIncrement | (kind ? 0u : kAttrHidden));
      break;
    default:
      AddKey(lines, kind == 2 ? number : kind == 3 ? text : day, "LK", kAttrKey | kAttrRequired);
  }
  // With keys of their own, the tables below hold none of the record's.
  has_own_keys = has_card && Has("own_keys", 30);
  for (size_t i = 0; i < lines.master_keys && has_own_keys; ++i) lines.columns[i].attributes = kAttrHidden;
  if (has_card && Has("lines.ordered", 30)) {
    lines.columns.push_back(
        {.name = "LO", .type = kFldNumber, .size = 3, .attributes = kAttrRequired, .is_number_below = true});
    // A line may get the number of one that is deleted in the same save.
    may_pass_numbers_on = Has("lines.passed_on", 30);
  }
  Fill(lines, "L", 1 + Pick("lines.columns", 5));
  if (!has_card || !Has("details", 40)) return;

  Begin(details, "SUB", &lines);
  AddKey(details, number, "SK", kAttrKey | (Has("details.numbered", 50) ? kAttrAutoIncrement : 0u));
  details.columns.push_back({.name = "SN"});
}

// ---- Scripts

// Returns the statements for a group's rows below one master, each with those below it.
string Application::Rows(const Group& group, const string& label, const Texts& master,
                         std::map<const Group*, uint32_t>& numbers) const {
  const uint32_t count = !group.master      ? 6
                         : group.is_record  ? Pick(label + "count", 2)
                         : &group == &lines ? Pick(label + "count", 4)
                                            : Pick(label + "count", 3);
  string script;
  for (uint32_t row = 0; row < count; ++row) {
    const string one = label + to_string(row) + ".";
    const uint32_t number = ++numbers[&group];
    Texts key = master;
    string literals;
    for (size_t i = 0; i < group.columns.size(); ++i) {
      const Column& column = group.columns[i];
      if (!column.IsStored()) continue;
      string value;
      if (i < master.size())
        value = master[i];
      else if (column.Is(kAttrKey) && column.type == kFldDate)
        value = to_string(20200100 + number);
      else if (column.Is(kAttrKey))
        value = (column.IsNumber() ? "" : "K") + to_string(number);
      else if (column.is_number_below)
        value = to_string(row + 1);
      else if (column.is_noted || (!column.Is(kAttrRequired) && Pick(one + column.name + "?", 4) == 0))
        value = "";
      else if (column.Joins())
        value = to_string(1 + Pick(one + column.name, column.joined_by < 0 ? kThings : kSorts));
      else
        value = column.AnyValue(DiceOf(one + column.name));
      if (i >= master.size() && i < group.keys) key.push_back(value);
      if (column.type == kFldRaw) value = value.substr(0, 6);  // shorter than the field
      literals += (literals.empty() ? "" : ",") + column.Literal(value);
    }
    script += "INSERT INTO " + group.SqlName() + " VALUES(" + literals + ");\n";
    for (const Group* below : Groups())
      if (below->master == &group)
        script += Rows(*below, one + (below->is_record ? below->name : ""),
                       {key.begin() + below->first_master_key, key.end()}, numbers);
  }
  return script;
}

string Application::NewPerson(uint32_t number) {
  const string text = to_string(number);
  return "INSERT INTO PEOPLE VALUES('U" + text + "','P" + text + "')";
}

string Application::Data() const {
  string script =
      "CREATE TABLE THINGS(THING_ID INTEGER PRIMARY KEY,NAME VARCHAR(20),PRICE DECIMAL(8,2),SORT_ID "
      "INTEGER);\n"
      "CREATE TABLE SORTS(SORT_ID INTEGER PRIMARY KEY,SORT VARCHAR(12),RATE DECIMAL(4,1));\n";
  for (uint32_t i = 1; i <= kThings; ++i)
    script += "INSERT INTO THINGS VALUES(" + to_string(i) + "," + Quoted(Joined("NAME", i)) + "," +
              Joined("PRICE", i) + "," + Joined("SORT_ID", i) + ");\n";
  for (uint32_t i = 1; i <= kSorts; ++i)
    script += "INSERT INTO SORTS VALUES(" + to_string(i) + "," + Quoted(Joined("SORT", i)) + "," +
              Joined("RATE", i) + ");\n";

  script += "CREATE TABLE PEOPLE(ID VARCHAR(8) PRIMARY KEY,CODE VARCHAR(8));\n";
  for (uint32_t i = 1; i <= kPeople; ++i) script += NewPerson(i) + ";\n";

  for (const Group* group : Groups()) {
    string columns, key, unique;
    bool is_numbered = false;
    for (size_t i = 0; i < group->columns.size(); ++i) {
      const Column& column = group->columns[i];
      if (!column.IsStored()) continue;
      columns += column.SqlName() + " " + SqlType(column);
      // Only the row's own number counts here, not its master's.
      const bool counts = column.Is(kAttrAutoIncrement);
      is_numbered |= counts;
      const bool may_lack = may_lack_key && group == &record && column.Is(kAttrKey);
      const bool must_be_there = i < group->master_keys || column.Is(kAttrRequired | kAttrKey);
      columns += counts ? " PRIMARY KEY" : must_be_there && !may_lack ? " NOT NULL" : "";
      if (i < group->master_keys) unique += column.SqlName() + ",";
      if (!column.given.empty()) columns += " DEFAULT " + Quoted(column.given);
      if (column.db_limit) columns += " CHECK(" + column.SqlName() + "<" + to_string(column.db_limit) + ")";
      columns += ",";
      if (column.Is(kAttrKey)) key += (key.empty() ? "" : ",") + column.SqlName();
    }
    if (is_numbered)
      columns.pop_back();
    else
      columns += "PRIMARY KEY(" + key + ")";
    if (std::ranges::any_of(group->columns, &Column::is_number_below)) columns += ",UNIQUE(" + unique + "LO)";
    if (group->IsThere()) script += "CREATE TABLE " + group->SqlName() + "(" + columns + ");\n";
  }
  std::map<const Group*, uint32_t> numbers;
  return script + Rows(record, "row", {}, numbers);
}

// Returns the repository's rows for the fields of a group. `known` holds the fields that the dictionary has.
string Application::Fields(const Group& group, std::set<string>& known) const {
  string computed;
  for (const Column& column : group.columns) {
    const bool is_given = !column.given.empty();
    if (!is_given && column.computed_from < 0) continue;
    const Column& source = is_given ? column : group.columns[column.computed_from];
    computed += "<ComputedField DestField=\"" + column.name + "\">" + (is_given ? "" : "2*") +
                group.SqlName() + "." + source.SqlName() + "</ComputedField>";
  }
  string script =
      Insertion("MODGRP", {{"APPSYSTNAME", "'SHOP'"},
                           {"MODNAME", "'WORK'"},
                           {"GRPNAME", Quoted(group.name)},
                           {"TABLENAME", Quoted(group.table)},
                           {"DMLCMD", computed.empty() ? "NULL" : Quoted("<Sql>" + computed + "</Sql>")}});
  const auto add_atom = [&](const string& name, const string& sql) {
    if (sql.empty()) return string("NULL");
    script += Insertion("APPSTR", {{"APPSYSTNAME", "'SHOP'"},
                                   {"MODNAME", "'WORK'"},
                                   {"LANGUE", "2"},
                                   {"STRTYPE", "1"},
                                   {"STRNAME", Quoted(name)},
                                   {"STRDESC", Quoted(sql)}});
    return Quoted(name);
  };
  for (size_t i = 0; i < group.columns.size(); ++i) {
    const Column& column = group.columns[i];
    const string name = Quoted(column.name), position = to_string(i + 1), line = to_string(2 * (i + 1));
    if (!column.column.empty() && group.name != "FOUND")
      script += Insertion("SYSTTABLECOL", {{"APPSYSTNAME", "'SHOP'"},
                                           {"TABLENAME", Quoted(group.table)},
                                           {"COLPOS", position},
                                           {"COLNAME", name},
                                           {"COLPHYSNAME", Quoted(column.column)}});
    if (known.insert(column.name).second) {
      script += Insertion("SYSTQUEST", {{"APPSYSTNAME", "'SHOP'"},
                                        {"QUNAME", name},
                                        {"COLNAME", column.IsStored() || column.joined_column.empty()
                                                        ? name
                                                        : Quoted(column.joined_column)},
                                        {"QUTYPE", to_string(column.type)},
                                        {"ANSMAXCHR", to_string(column.size)},
                                        {"ANSNUMDEC", to_string(column.decimals)},
                                        {"OUTMASK", OrNull(column.output_mask)},
                                        {"INPMASK", OrNull(column.input_mask)},
                                        {"ANSMINVALUE", OrNull(column.minimum)},
                                        {"ANSMAXVALUE", OrNull(column.maximum)},
                                        {"LISTSQLNAME", add_atom("LIST_" + column.name, column.list_sql)}});
      script +=
          Insertion("SYSTQUESTTXT", {{"APPSYSTNAME", "'SHOP'"},
                                     {"LANGUE", "2"},
                                     {"QUNAME", name},
                                     {"QUDESC", name},
                                     {"COLDESC1", name},
                                     {"ANSCHOICE", OrNull(column.list_sql.empty() ? column.choices : "")}});
    }
    const bool is_on_form = !group.master && group.name != "FOUND";
    const size_t width = std::max<size_t>(std::min(column.size, 40u), column.output_mask.size() + 1);
    script += Insertion("APPQUEST",
                        {{"APPSYSTNAME", "'SHOP'"},
                         {"MODNAME", "'WORK'"},
                         {"GRPNAME", Quoted(group.name)},
                         {"TABLENAME", Quoted(group.table)},
                         {"QUNAME", name},
                         {"QUINDEX", position},
                         {"QUSTATE", to_string(column.attributes)},
                         {"ANSMAXDISPCHR", to_string(width)},
                         {"SQLNAME", add_atom("SQL_" + column.name, column.sql)},
                         {"ANSDEFAULT", column.Is(kAttrDefaultBySql) ? "NULL"
                                        : column.is_today            ? "'@'"
                                                          : OrNull(column.ProgramForm(column.default_value))},
                         {"QUPOSX", is_on_form ? "3" : "NULL"},
                         {"QUPOSY", is_on_form ? line : "NULL"},
                         {"ANSPOSX", is_on_form ? "12" : "NULL"},
                         {"ANSPOSY", is_on_form ? line : "NULL"}});
  }
  return script;
}

string Application::Controls() const {
  struct Kind {
    uint32_t type;
    const char* window_class;
    uint32_t style;
  };
  const auto kind_of = [](const Column& column) -> Kind {
    if (!column.choices.empty()) return {7, "COMBOBOX", 0x210003};
    if (column.type == kFldDate) return {16, "FMTDATE", 0x810000};
    if (column.type == kFldFormattedString) return {15, "FMTCTL", 0x810000};
    if (column.type == kFldMemo) return {13, "EDIT", 0xA11044};
    return {10, "EDIT", column.IsNumber() ? 0x810082u : 0x810080u};
  };
  string script;
  for (size_t i = 0; i < record.columns.size(); ++i) {
    const Column& column = record.columns[i];
    if (!column.has_control) continue;
    const auto [type, window_class, style] = kind_of(column);
    script += Insertion("APPCTL", {{"APPSYSTNAME", "'SHOP'"},
                                   {"MODNAME", "'WORK'"},
                                   {"LANGUE", "2"},
                                   {"GRPNAME", "'REC'"},
                                   {"QUNAME", Quoted(column.name)},
                                   {"CTLID", "10"},
                                   {"CTLTYPE", to_string(type)},
                                   {"CTLCLASS", to_string(style)},
                                   {"CTLCLASSNAME", Quoted(window_class)},
                                   {"CTLREPLACEFLD", "1"},
                                   {"CTLPOSX", "60"},
                                   {"CTLPOSY", to_string(14 * i)},
                                   {"CTLEXTX", "160"},
                                   {"CTLEXTY", column.choices.empty() ? "12" : "80"},
                                   {"CTLUNIQUEID", to_string(i + 1)}});
  }
  return script;
}

string Application::Definitions() const {
  string script = R"(
INSERT INTO SYSTSYST(APPSYSTNAME) VALUES('SHOP');
INSERT INTO SYSTAPP(APPSYSTNAME,APPNAME,SECTFULLPATH,APPSUBSYSTNAME,APPFUNCTION,APPDEFQV,APPDEFQH,APPDEFIMP,APPDEFLST)
VALUES('SHOP','WORK','\','MENU',0xFFFDF,'REC',)" +
                  string(lines.IsThere() ? "'LIN'" : "NULL") + R"(,NULL,'FOUND');
INSERT INTO SYSTAPP(APPSYSTNAME,APPNAME,SECTFULLPATH,APPSUBSYSTNAME,APPFUNCTION,APPDEFQV)
VALUES('SHOP','THINGS','\','MENU',0xFFFDF,'THING');
INSERT INTO SYSTAPPTXT(APPSYSTNAME,APPNAME,LANGUE,APPFULLNAME) VALUES('SHOP','WORK',2,'Work'),('SHOP','THINGS',2,'Things');
INSERT INTO SYSTMODULE(APPSYSTNAME,SECTFULLPATH,MODNAME,MODTYPE) VALUES('SHOP','\','WORK',3),('SHOP','\','THINGS',3);
INSERT INTO PROTUSR(USRID) VALUES('ANNA');
INSERT INTO PROTASSIGN(ENTRYSYSTID,ENTRYID,ASSIGNVAL,ASSIGNENTRYTYPE,ASSIGNUSRTYPE,USRID,ASSIGNPRGTYPE,SYSTID,PRGID,
  USERCONTEXT,COMPID,STATIONID,DATESTART,DATEEND,TIMESTART,TIMEEND,WEEKDAYSTART,WEEKDAYEND,LANGUAGE,DBENGINEID)
SELECT '$SYSTEM',ENTRYID,'T',1,1,'ANNA',1,'SHOP','$ALL','$DEFAULT','$ALL','$ALL','1980-01-01 00:00:00',
  '2499-12-31 00:00:00','1980-01-01 00:00:00','1980-01-01 23:59:59',-1,-1,-1,-1 FROM PROTENTRY WHERE DATATYPE=1;
)";
  Group found = {.name = "FOUND", .table = record.table};
  found.columns.assign(record.columns.begin(), record.columns.begin() + record.keys);
  for (Column& column : found.columns) column.attributes = kAttrKey;
  std::set<string> known;
  for (const Group* group : Groups())
    if (group->IsThere()) script += Fields(*group, known);
  // The group of the other program, in a module of its own.
  Group thing = {.name = "THING", .table = "THINGS"};
  thing.columns = {{.name = "THING_ID", .type = kFldNumber, .size = 7, .attributes = kAttrKey},
                   {.name = "NAME", .size = 20}};
  string things = Fields(thing, known);
  for (size_t at; (at = things.find("'WORK'")) != things.npos;) things.replace(at, 6, "'THINGS'");
  script += things + Fields(found, known) +
            "INSERT INTO APPQUESTTXT(APPSYSTNAME,MODNAME,GRPNAME,QUNAME,LANGUE) "
            "SELECT APPSYSTNAME,MODNAME,GRPNAME,QUNAME,2 FROM APPQUEST WHERE APPSYSTNAME='SHOP';\n";
  script += Controls();
  const auto add_script = [&](const string& event, const string& function) {
    script += Insertion("APPSTR", {{"APPSYSTNAME", "'SHOP'"},
                                   {"MODNAME", "'WORK'"},
                                   {"LANGUE", "2"},
                                   {"STRTYPE", "4"},
                                   {"STRNAME", Quoted("$EVENT" + event)},
                                   {"STRDESC", Quoted("native " + function)}});
  };
  for (uint32_t event : kRowEvents)
    if (event == noting_event || (has_scripts && (event == 1132 || event == 1136)))
      add_script(to_string(event) + ".LIN", "ROW" + to_string(event));
  if (has_scripts) {
    for (const char* event : {"1137.REC", "1133.REC", "1135.REC", "1131.REC"}) add_script(event, "REFUSE");
  }
  if (!has_card) return script;

  script += Insertion("MODCARD", {{"APPSYSTNAME", "'SHOP'"},
                                  {"MODNAME", "'WORK'"},
                                  {"CARDNAME", "'REC'"},
                                  {"CARDOPT", to_string(Pick("card_option", 3))}});
  const auto groups = Groups();
  const auto id_of = [&](const Group* group) {
    return std::ranges::find(groups, group) - groups.begin() + 1;
  };
  for (const Group* group : groups) {
    if (!group->IsThere()) continue;
    script +=
        Insertion("MODCARDGRP", {{"APPSYSTNAME", "'SHOP'"},
                                 {"MODNAME", "'WORK'"},
                                 {"CARDNAME", "'REC'"},
                                 {"CARDGRPID", to_string(id_of(group))},
                                 {"FATHERCARDGRPID", to_string(group->master ? id_of(group->master) : 0)},
                                 {"GRPNAME", Quoted(group->name)},
                                 {"GRPTYPE", group->master && !group->is_record ? "2" : "1"},
                                 {"GRPINSTOPT", "3"},
                                 {"ISPKBROKEN", has_own_keys && group == &lines ? "1" : "0"}});
  }
  return script;
}

}  // namespace made_up
