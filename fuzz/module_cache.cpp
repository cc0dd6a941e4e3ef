// Fuzzes the local copies of an application's modules.
#include "fuzz/fixture.h"
#include "modules/loading/sections.h"
#include "tests/support/modules.h"
#include "tests/support/program.h"

namespace {

// Seeds are the bodies of the module files that a started program leaves in its cache. Each input
// is then loaded as one module and emptied again.
class ModuleCache : public ReaderOn<WithProgram> {
  static constexpr const char16_t* kPath = u"D:\\module";

  std::vector<std::string> Seeds() override {
    PrgSetBatchModeV(kBatchNoInterface);
    StartProgram(u"ORDERS");
    std::vector<std::string> seeds;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder_ / "cache" / "ZQWIN64")) {
      const std::string name = file.path().filename();
      // The program's own file and the rights are no modules; the rights also bear another
      // signature, for which GetBody would return an empty body.
      if (!file.is_regular_file() || name == "ORDERS.P02u" || name.ends_with(".DAU")) continue;
      std::filesystem::copy_file(file.path(), folder_ / "module",
                                 std::filesystem::copy_options::overwrite_existing);
      seeds.push_back(GetBody(kPath, kMVltSignature));
    }
    NewInstance();
    LeaveDisk();
    return seeds;
  }

  void Read(const std::string& bytes) override {
    PutBody(kPath, kMVltSignature, bytes);
    _ModuleS* module = ModuleOf(u"SHOP", u"FUZZED");
    // Cleared before the load, so that the date an earlier input may have left here has no
    // influence.
    module->changed = {};
    if (ModLoadFromMVltF(module, kPath) == kSuccess) {
      const std::span<const ModuleSection> sections = ModuleSections();
      // Sections are emptied from last to first, the reverse of their listed order, and only after
      // a load that succeeded.
      for (auto section = sections.rbegin(); section != sections.rend(); ++section) section->empty(module);
    }
    Boxes();
  }
};

}  // namespace

std::unique_ptr<Reader> MakeReader() { return std::make_unique<ModuleCache>(); }
