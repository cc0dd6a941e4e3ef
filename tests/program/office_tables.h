// The shop's tables as its users in these tests know them. For the office (office.cpp) their values stand in
// plain form: a whole number, cents, YYYYMMDD, a text.
#pragma once

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <vector>

namespace office {

using std::string;
using Texts = std::vector<string>;

// Describes the shop's programs as tables of columns and turns these descriptions into SQL and
// comparable texts. A program has a record table and may have a table of lines. Plain converts a
// value taken from a form, and PlainExpression has the database give the same text, so that both
// sides can be compared. The SQL builders go by position: the keys come first, and the values of a
// key or row must follow the order of the columns.
enum Kind {
  kText,
  kMemo,
  kNumber,
  kMoney,
  kDate,
  kChoice,
  kReference,  // the number of a record in another table
  kCode,
  kRadio,
  kTick,
  kSum,  // a sum, which nobody types
};
// Filled by position, so the order of the members matters. An entry of two names alone is a text
// without a limit.
struct Column {
  const char16_t* field;  // null for the record's key in its lines
  const char* name;
  Kind kind = kText;
  uint32_t limit = 0;  // the limit of numbers that are typed
  std::string_view choices = {};

  // Compares the characters, as `name` is a plain pointer. The database name counts: PRODUCT_NAME
  // is stored as NAME and so is not optional.
  bool IsOptional() const { return (kind == kText && string("NAME") != name) || kind == kMemo; }
  // Money is left out because Plain counts it in cents, not in whole units.
  bool IsNumber() const { return kind == kNumber || kind == kReference; }
  // Returns whether users type into the column. Other numbers come from the program or the database.
  bool IsTyped() const { return field && (limit > 0 || (kind != kNumber && kind != kMoney)); }
};
struct Table {
  const char16_t* group;
  const char* name;
  size_t keys;                               // so many columns in front are keys
  std::vector<Column> columns, others = {};  // the office leaves `others` alone

  // Leaves out keys without a field: of the five columns of ORDER_LINES, four remain. An empty
  // table gives an empty list.
  std::vector<Column> ColumnsOnScreen() const {
    std::vector<Column> all = columns;
    all.insert(all.end(), others.begin(), others.end());
    std::erase_if(all, [](const Column& column) { return !column.field; });
    return all;
  }
};
struct ShopProgram {
  const char16_t* name;
  Table record, lines;
};

// The key of the lines bears the same name as that of the record, so one condition on ORDER_ID
// fits both tables.
inline const ShopProgram kOrders = {u"ORDERS",
                                    {u"ORDER",
                                     "ORDERS",
                                     1,
                                     {{u"ORDER_ID", "ORDER_ID", kNumber},
                                      {u"CUSTOMER_ID", "CUSTOMER_ID", kReference},
                                      {u"ORDERED", "ORDERED", kDate},
                                      {u"STATUS", "STATUS", kChoice, 0, "NPS"},
                                      {u"SHIPPING", "SHIPPING", kChoice, 0, "PEC"},
                                      {u"NOTE", "NOTE", kMemo}},
                                     {{u"DELIVERY", "DELIVERY", kDate}, {u"TOTAL", "TOTAL", kSum}}},
                                    {u"ORDERLINE",
                                     "ORDER_LINES",
                                     2,
                                     {{nullptr, "ORDER_ID", kNumber},
                                      {u"LINE_NO", "LINE_NO", kNumber},
                                      {u"PRODUCT_ID", "PRODUCT_ID", kReference},
                                      {u"QUANTITY", "QUANTITY", kNumber, 100},
                                      {u"PRICE", "PRICE", kMoney, 10000}}}};
// The empty braces at the end mean that there are no lines; that table has neither group nor name.
inline const ShopProgram kCustomers = {u"CUSTOMERS",
                                       {u"CUSTOMER",
                                        "CUSTOMERS",
                                        1,
                                        {{u"CUSTOMER_ID", "CUSTOMER_ID", kNumber},
                                         {u"CUSTOMER_NAME", "NAME"},
                                         {u"STREET", "STREET"},
                                         {u"POSTCODE", "POSTCODE"},
                                         {u"CITY", "CITY"},
                                         {u"PHONE", "PHONE"},
                                         {u"EMAIL", "EMAIL"},
                                         {u"SINCE", "SINCE", kDate},
                                         {u"NOTE", "NOTE", kMemo}},
                                        {{u"COUNTRY", "COUNTRY", kChoice},
                                         {u"LANGUAGE", "LANGUAGE", kRadio},
                                         {u"NEWSLETTER", "NEWSLETTER", kTick}}},
                                       {}};
// STOCK is typed because it has a limit; TAX, also a number, has none and is not.
inline const ShopProgram kProducts = {
    u"PRODUCTS",
    {u"PRODUCT",
     "PRODUCTS",
     1,
     {{u"PRODUCT_ID", "PRODUCT_ID", kNumber},
      {u"PRODUCT_NAME", "NAME"},
      {u"CATEGORY", "CATEGORY", kChoice, 0, "NWIPD"},
      {u"SUPPLIER_ID", "SUPPLIER_ID", kReference},
      {u"PRICE", "PRICE", kMoney, 10000},
      {u"STOCK", "STOCK", kNumber, 200},
      {u"NOTE", "NOTE", kMemo}},
     {{u"BARCODE", "BARCODE", kCode}, {u"TAX", "TAX", kNumber}, {u"UNIT", "UNIT"}}},
    {}};
// Here the second key of the lines is a text, the contact's name, where order lines have a number.
inline const ShopProgram kSuppliers = {u"SUPPLIERS",
                                       {u"SUPPLIER",
                                        "SUPPLIERS",
                                        1,
                                        {{u"SUPPLIER_ID", "SUPPLIER_ID", kNumber},
                                         {u"SUPPLIER_NAME", "NAME"},
                                         {u"STREET", "STREET"},
                                         {u"POSTCODE", "POSTCODE"},
                                         {u"CITY", "CITY"}},
                                        {{u"COUNTRY", "COUNTRY", kChoice}}},
                                       {u"CONTACT",
                                        "CONTACTS",
                                        2,
                                        {{nullptr, "SUPPLIER_ID", kNumber},
                                         {u"CONTACT_NAME", "NAME"},
                                         {u"PHONE", "PHONE"},
                                         {u"EMAIL", "EMAIL"}}}};
// Orders stand here twice, which gives them two chances in five in an even draw. A search for the
// first match is not affected.
inline const ShopProgram* const kPrograms[] = {&kOrders, &kOrders, &kCustomers, &kProducts, &kSuppliers};
// Customers and products have no lines, so their empty tables must stay out: SQL cannot be built
// without a name.
inline const Table* const kTables[] = {&kOrders.record,   &kOrders.lines,     &kCustomers.record,
                                       &kProducts.record, &kSuppliers.record, &kSuppliers.lines};

// Returns the table of the records that a column names.
inline const Table& ReferredTable(const Column& column) {
  // The string_view makes this compare texts instead of addresses.
  const auto is_key = [&](const ShopProgram* program) {
    return program->record.columns[0].name == std::string_view(column.name);
  };
  // The column must bear the name of some record's key, as PRODUCT_ID does, since the result is
  // used without a check for no match.
  return (*std::ranges::find_if(kPrograms, is_key))->record;
}

// These return the plain form of a value that a form shows (in program form) and, as an expression, that of a
// column.
inline string Plain(const Column& column, string value) {
  // Empty values stay empty here and below, as std::stod throws when it finds no number.
  if (column.IsNumber() && !value.empty()) return std::to_string(std::llround(std::stod(value)));
  // Rounding matters: 100 * 0.29 is slightly below 29 in binary and would lose a cent if cut off.
  if (column.kind == kMoney && !value.empty()) return std::to_string(std::llround(100 * std::stod(value)));
  // The year must come first: 2024-02-29 00:00:00 becomes 20240229000000, and the cut below leaves
  // 20240229.
  if (column.kind == kDate) std::erase_if(value, [](char c) { return !isdigit(c); });
  return column.kind == kDate ? value.substr(0, 8) : value;
}
// NULL becomes an empty text in each branch, to equal an empty field.
inline string PlainExpression(const Column& column) {
  const string name = column.name;
  // Cuts off the time first, then drops the hyphens, so 2024-02-29 gives 20240229 as in Plain.
  if (column.kind == kDate)
    return "COALESCE(REPLACE(SUBSTR(CAST(" + name + " AS VARCHAR(30)),1,10),'-',''),'')";
  // Rounds before the cast to a whole number, so that 12.5 gives 1250 and no fraction depends on
  // how the cast treats it.
  if (column.kind == kMoney)
    return "COALESCE(CAST(CAST(ROUND(100*" + name + ") AS BIGINT) AS VARCHAR(20)),'')";
  return "COALESCE(CAST(" + name + " AS VARCHAR(2000)),'')";
}
// Selects `columns` alone, in their order and including keys without a field. A KeyCondition can
// be appended directly, as it begins with a space; without one, all rows are read.
inline string SelectionOf(const Table& table) {
  string columns;
  for (const Column& column : table.columns)
    columns += (columns.empty() ? "SELECT " : ",") + PlainExpression(column);
  return columns + " FROM " + table.name;
}

// Doubles each quote inside the value, so O'Neil becomes 'O''Neil'. Numbers are quoted too.
inline string Quoted(const string& value) {
  string quoted = "'";
  for (char c : value) quoted.append(c == '\'' ? 2 : 1, c);
  return quoted + "'";
}
inline string KeyCondition(const Table& table, const Texts& key) {
  string condition;
  for (size_t i = 0; i < key.size(); ++i)
    condition += (i ? " AND " : " WHERE ") + string(table.columns[i].name) + "=" + Quoted(key[i]);
  return condition;
}

// Names no columns, so the row needs a value for each column of the database table, in its order.
// An empty value goes in as '', not as NULL.
inline string Insertion(const Table& table, const Texts& row) {
  string values;
  // Even an empty value adds two quotes, so `values` is empty only before the first one and no
  // comma is lost.
  for (const string& value : row) values += (values.empty() ? "" : ",") + Quoted(value);
  return "INSERT INTO " + string(table.name) + " VALUES(" + values + ");";
}
// Keeps empty values: "a||b" gives three texts, an empty row gives one, and a final bar adds an
// empty text. A value must not contain a bar itself.
inline Texts Split(const string& row) {
  Texts values = {""};
  for (char c : row) c == '|' ? values.emplace_back() : values.back() += c;
  return values;
}

}  // namespace office
