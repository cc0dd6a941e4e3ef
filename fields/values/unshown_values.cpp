#include "fields/values/unshown_values.h"

#include "foundation/errors/messages.h"
#include "foundation/memory/lack_of_memory.h"

thread_local UnshownValues* UnshownValues::current_ = nullptr;

UnshownValues::~UnshownValues() {
  if (current_ != this) return;
  current_ = nullptr;
  if (count_ == 0) return;
  constexpr TwoLanguages kMany = {
      u"%u valeurs de la base de données ne peuvent pas être affichées. Elles y restent tant que vous n'en "
      u"tapez pas d'autres. La première :\n\n%s",
      u"%u values of the database can't be shown. They stay there until you type others. The first:\n\n%s"};
  AsFarAsMemoryGoes([&] {
    if (count_ == 1) ShowText(u"%s", nullptr, kIconExclamation, {first_.c_str()});
    if (count_ > 1) ShowText(kMany.Now(), nullptr, kIconExclamation, {count_, first_.c_str()});
  });
}

void UnshownValues::Tell(std::u16string message) {
  const UnshownValues at_once;
  if (current_->count_++ == 0) current_->first_ = std::move(message);
}
