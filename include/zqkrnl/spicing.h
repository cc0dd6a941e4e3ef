// SQL spicing: what a field group adds to the statements that are made for it. The group owns all of it
// (KXGrp::GetSqlSpicingInfoPt). Each record is one kernel block with its texts after it; lists are singly
// linked and keep the order of the definition.
//
// Developers write it as XML. The root has any name; the statements (SelectCmd, InsertCmd, UpdateCmd,
// DeleteCmd, OrderBy, GroupBy) stand before all else and bring their own keywords. Types: Inner, Left Outer,
// Right Outer, Full Outer, Cross. Aliases are optional.
//
//   <Sql>
//     <OrderBy>ORDER BY NAME</OrderBy>
//     <Join SourceTableName="ORDERS" JoinTableName="CUSTOMERS" JoinTableAlias="C" Type="Inner"
//           DestField="NAME,CITY">
//       <JoinCol SourceTableCol="CUSTOMER_ID" JoinTableCol="ID"/>
//     </Join>
//     <ComputedField DestField="TOTAL" ExprAlias="T">PRICE*QUANTITY</ComputedField>
//   </Sql>
#pragma once

#include "zqkrnl/list.h"

enum _JoinTypeE : uint32_t { kJoinInner, kJoinLeftOuter, kJoinRightOuter, kJoinFullOuter, kJoinCross };

struct _JoinColS {
  _JoinColS* next;
  const char16_t *source_column, *join_column;
};

struct _DestFldS {
  _DestFldS* next;
  char16_t name[31];
};

struct _JoinDefS {
  _JoinDefS* next;
  const char16_t *source_table, *join_table;
  const char16_t* alias;  // may be empty
  _JoinTypeE type;
  _ListHeaderS columns;       // _JoinColS: the condition
  _ListHeaderS destinations;  // _DestFldS: the fields that get the joined values
};

struct _ComputedFldS {
  _ComputedFldS* next;
  char16_t destination[31];
  const char16_t* expression;
  const char16_t* alias;  // may be empty
};

enum _SpicingTextE : uint32_t {
  kSpicingSelect,
  kSpicingInsert,
  kSpicingUpdate,
  kSpicingDelete,
  kSpicingOrderBy,
  kSpicingGroupBy,
  kSpicingTexts,
};

struct _GrpSqlSpicingInfoS {
  const char16_t* texts[kSpicingTexts];  // null where there is none
  _ListHeaderS joins;                    // _JoinDefS
  _ListHeaderS computed_fields;          // _ComputedFldS
};
