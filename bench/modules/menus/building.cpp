// Actions with their menu items in 30 modules. Names arrive unsorted, and a tenth is defined twice.
//
//   defining, realizing and building the bar   2,000 at most 12 times 200
//   disabling and enabling a category          beside the desktop greying the same entries
#include <benchmark/benchmark.h>

#include <optional>

#include "platform/desktop/desktop.h"
#include "tests/support/data_instance.h"
#include "tests/support/new_action.h"
#include "zqkrnl/menu.h"

namespace {

using namespace platform;

constexpr uint32_t kModules = 30, kPerPopup = 20;

// Scatters the numbers without repeating a name, since 100003 is prime and the numbers stay below
// it: 0, 1 and 13 give N0, N7919 and N2944. The product fits 32 bits up to about 542,000.
std::u16string NameOfNumber(uint32_t number) {
  return u'N' + std::u16string(NumberText(number * 7919 % 100003).text);
}

void Define(_ModuleS* module, const std::u16string& name, uint32_t kind, const std::u16string& father,
            uint32_t position) {
  // The name serves as action, item and text alike. Only text entries get the category that
  // GreyCategory switches; popups get 0.
  if (!DefineAction(module, name.c_str(), kActAutomaticId, u"", kind == kMenuText ? kActCategoryForm : 0u) ||
      MenuCreateItemF(module, name.c_str(), kind, 0, father.c_str(), name.c_str(), position, name.c_str(), 0,
                      false, true))
    std::abort();
}

void DefineAndBuild(uint32_t count) {
  std::vector<_ModuleS*> modules;
  for (uint32_t number = 0; number < kModules; ++number)
    modules.push_back(NewModule(NameOfNumber(number).c_str()));
  // The bar is an item without a father, and the popups name it as theirs.
  Define(modules[0], kBarMenuName, kMenuPopup, u"", 0);
  for (uint32_t number = 0; number < count; ++number) {
    // The first of each 20 numbers is a popup and the next 19 are its entries. Number 47 has place
    // 7, so its father is number 40, N16751, and it goes into module 17.
    const uint32_t place = number % kPerPopup;
    const uint32_t kind = place == 0 ? kMenuPopup : kMenuText;
    const std::u16string father = place == 0 ? kBarMenuName : NameOfNumber(number - place);
    Define(modules[number % kModules], NameOfNumber(number), kind, father, number);
    // Defines a tenth again in the next module: 41 goes into modules 11 and 12. Popups are
    // multiples of 20, so only text entries are doubled.
    if (number % 10 == 1)
      Define(modules[(number + 1) % kModules], NameOfNumber(number), kind, father, number);
  }
  if (MenuRealizeF() || MenuCreateBarMenuF(kBarMenuName)) std::abort();
}

void BuildMenuBar(benchmark::State& state) {
  std::optional<DataInstance> instance;
  for (auto _ : state) {
    state.PauseTiming();
    // The old bar goes first, while the instance that knows it still lives; emplace() then
    // replaces that instance.
    DestroyMenu(MenuGetBarMenuH());
    instance.emplace();
    state.ResumeTiming();
    DefineAndBuild(static_cast<uint32_t>(state.range(0)));
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BuildMenuBar)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);

constexpr uint32_t kFollowing = 200;

void GreyCategory(benchmark::State& state) {
  const DataInstance instance;
  DefineAndBuild(kFollowing);
  for (auto _ : state) {
    // Disabling and enabling together leave the entries as they were, so the rounds are alike.
    ActCatDisableAllActionV(kActCategoryForm);
    ActCatEnableAllActionV(kActCategoryForm);
  }
}
BENCHMARK(GreyCategory)->Unit(benchmark::kMicrosecond);

void GreyCategory_Yardstick_Desktop(benchmark::State& state) {
  const DataInstance instance;
  DefineAndBuild(kFollowing);
  for (auto _ : state) {
    for (uint32_t flags : {MF_GRAYED, MF_ENABLED}) {
      // Walks 10 popups with 19 entries, as the popup itself uses up one of its 20 numbers. With
      // both flags that makes 380 calls a round.
      for (uint32_t popup = 0; popup < kFollowing / kPerPopup; ++popup) {
        const Handle menu = GetSubMenu(MenuGetBarMenuH(), popup);
        for (uint32_t place = 0; place < kPerPopup - 1; ++place)
          EnableMenuItem(menu, place, MF_BYPOSITION | flags);
      }
    }
  }
}
BENCHMARK(GreyCategory_Yardstick_Desktop)->Unit(benchmark::kMicrosecond);

}  // namespace
