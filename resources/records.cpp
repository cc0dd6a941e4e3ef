// Messages about the groups of the standard forms.
#include "resources/messages.h"
#include "resources/strings.h"

namespace {

constexpr auto kTexts = InFiveSlots({
    {kMessageNoRecordKey, u"DLe !group! principal n'existe pas ou ne contient aucune clé primaire.",
     u"DThe main !group! does not exist or no primary key is defined in it."},
    {kMessageNoPrintKey, u"DAucune clé primaire n'est définie dans le !group! $IMP.",
     u"DNo primary keys are defined in the $IMP !group!."},
    {kMessageNoRecordColumn, u"DAucun champ n'est relié à une table dans le !group! $QV.",
     u"DNo fields are related to a table in the $QV !group!."},
    {kMessageNoListColumn, u"DAucun champ n'est relié à une table dans le !group! $QH1.",
     u"DNo fields are related to a table in the $QH1 !group!."},
    {kMessageNoPrintColumn, u"DAucun champ n'est relié à une table dans le !group! $IMP.",
     u"DNo fields are related to a table in the $IMP !group!."},
    {kMessageNoRecordSize, u"DLa taille de tous les champs de $QV est nulle.",
     u"DThe size of all the $QV fields is zero."},
    {kMessageNoListSize, u"DLa taille de tous les champs de $QH1 est nulle.",
     u"DThe size of all the $QH1 fields is zero."},
    {kMessageNoPrintSize, u"DLa taille de tous les champs de $IMP est nulle.",
     u"DThe size of all the $IMP fields is zero."},
    {kMessageKeyMissing,
     u"DLe champ '%S' est une clé primaire dans le !group! '%S' mais pas dans le !group! '%S'.",
     u"DThe field '%S' is specified as primary key in the '%S' !group! but not in the '%S' !group!."},
    {kMessageKeySize,
     u"DLa taille du champ '%S' dans le !group! '%S' diffère de sa taille dans le !group! '%S'.",
     u"DThe size of the field '%S' in the '%S' !group! is different from the size of the field in the '%S' "
     u"!group!."},
});
const KernelStrings registered(kTexts);

}  // namespace
