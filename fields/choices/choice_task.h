// The choice module's block of a data instance.
#pragma once

#include <optional>

#include "zqkrnl/base.h"

class KXChoiceLst;

struct _ChoiceTaskS {
  static _ChoiceTaskS* Current();  // null without a data instance

  _ChoiceTaskS() = default;
  _ChoiceTaskS(const _ChoiceTaskS&) = delete;
  ~_ChoiceTaskS() { OrphanObjects(); }

  void Register(KXChoiceLst* object);
  void Unregister(KXChoiceLst* object);
  // Tells each object that the instance ends, and cuts it off from everything that goes with the instance.
  void OrphanObjects();

  KXChoiceLst* first_object = nullptr;  // linked in the order of their making; the hosts own them
  // The most entries of a list from SQL; read when the first one is built.
  std::optional<uint32_t> most_choices;
};
