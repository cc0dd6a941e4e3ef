// Catalogs of older kinds become current ones as a whole, or not at all.
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/wait.h>

#include "tests/environment/connections/catalog_fixture.h"
#include "tests/support/desktop_driver.h"

namespace {

using namespace platform;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kQuestion[] =
    "Confirmation: The connection catalog file 'D:\\QRVLREG.DAU' is an older version.\rDo you wish to "
    "convert it now?";
constexpr char kNotConverted[] =
    "Conversion: The connection catalog file 'D:\\QRVLREG.DAU' has not been converted.";

class CatalogConversion : public CatalogTest {
 protected:
  void SetUp() override {
    CatalogTest::SetUp();
    Agree();
  }
  static void Agree() { AnswerNextBoxes({kAnswerYes, kAnswerOk, kAnswerOk}); }

  void ExpectAllConnectionsOpen() {
    Agree();
    ASSERT_EQ(Open(), 0u);
    EXPECT_THAT(NamesInFile(), ElementsAre("A", "B", "C"));
    Close();
    for (const char16_t* name : {u"A", u"B", u"C"})
      EXPECT_EQ(Member(name, u"DATABASE", u"sésame"), "D:\\shop.db");
  }
  void StartWith(const std::string& catalog) {
    Close();
    for (const std::string& name : FilesInFolder()) std::filesystem::remove(folder_ / name);
    Write(kFile, catalog);
    Agree();
  }

  enum class End { kKilled, kFinished, kNotTraceable };
  // Runs `work` in a process of its own, which is killed when it is about to make one more system call than
  // allowed. Since only system calls change a file, this shows every state in which a crash can leave it.
  static End RunAndKill(int allowed_calls, auto work) {
    const pid_t child = fork();
    if (child == 0) {
      if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(1);
      raise(SIGSTOP);
      work();
      _exit(0);
    }
    int status;
    waitpid(child, &status, 0);
    if (!WIFSTOPPED(status)) return End::kNotTraceable;
    for (int stops = 0; stops <= 2 * allowed_calls; ++stops) {
      ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
      waitpid(child, &status, 0);
      if (!WIFSTOPPED(status)) return End::kFinished;
    }
    kill(child, SIGKILL);
    waitpid(child, &status, 0);
    return End::kKilled;
  }
};

constexpr struct Opening {
  char kind;
  uint32_t mode;
} kOpenings[] = {{'C', kCatalogConvert}, {'D', kCatalogConvert}, {'C', 0}, {'O', kCatalogConvert}};

class KilledCatalogConversion : public CatalogConversion, public testing::WithParamInterface<size_t> {};
INSTANTIATE_TEST_SUITE_P(, KilledCatalogConversion, testing::Range<size_t>(0, std::size(kOpenings)));

TEST_P(KilledCatalogConversion, LeavesTheOldOrTheNewCatalog) {
  const Opening& opening = kOpenings[GetParam()];
  const std::string before = Abc(opening.kind);
  StartWith(before);
  Open(opening.mode);
  const std::string after = Read(kFile);
  ASSERT_NE(after, before);
  int calls = 0, found_old = 0;
  for (End end = End::kKilled; end == End::kKilled; ++calls) {
    SCOPED_TRACE(testing::Message() << opening.kind << opening.mode << " after " << calls << " calls");
    StartWith(before);
    end = RunAndKill(calls, [&] { Open(opening.mode); });
    if (end == End::kNotTraceable) GTEST_SKIP() << "this host lets no process follow another one";
    ASSERT_THAT(Read(kFile), AnyOf(before, after));
    found_old += Read(kFile) == before;
    ExpectAllConnectionsOpen();
    if (opening.kind == 'O') {
      EXPECT_EQ(Read("QRVLREG.V21"), before);
    }
  }
  EXPECT_GT(found_old, 20);
  EXPECT_GT(calls - found_old, 1);
  std::printf("%c, mode %u: killed at %d moments\n", opening.kind, opening.mode, calls - 1);
}

TEST_F(CatalogConversion, AKilledMoveLeavesTheOldOrTheNewCatalog) {
  const std::string before = Abc('U'), after = Catalog('U', {{"B"}, {"C"}, {"A"}});
  int calls = 0;
  for (End end = End::kKilled; end == End::kKilled; ++calls) {
    SCOPED_TRACE(testing::Message() << "after " << calls << " calls");
    StartWith(before);
    end = RunAndKill(calls, [&] {
      Open();
      EnvMoveCatEntryF(file_, 0, 2);
    });
    if (end == End::kNotTraceable) GTEST_SKIP() << "this host lets no process follow another one";
    ASSERT_THAT(Read(kFile), AnyOf(before, after));
  }
  EXPECT_EQ(Read(kFile), after);
}

TEST_F(CatalogConversion, LosesNothingWhicheverCallFails) {
  for (const Opening& opening : kOpenings) {
    const std::string before = Abc(opening.kind);
    for (Operation operation :
         {Operation::kOpen, Operation::kRead, Operation::kWrite, Operation::kClose, Operation::kRename}) {
      for (uint32_t pass = 0; pass < 12; ++pass) {
        SCOPED_TRACE(testing::Message()
                     << opening.kind << opening.mode << " " << static_cast<int>(operation) << " " << pass);
        StartWith(before);
        PlanFailure({.operation = operation, .pass = pass, .fail = 1});
        const ResultCode result = Open(opening.mode);
        ClearFailurePlan();
        if (Read(kFile) == before) {
          EXPECT_THAT(result, AnyOf(30, 76));
          EXPECT_THAT(FilesInFolder(),
                      testing::IsSubsetOf({kFile, opening.kind == 'O' ? "CONVERT.WRK" : ""}));
        }
        Shown();
        ExpectAllConnectionsOpen();
      }
    }
  }
}

TEST_F(CatalogConversion, NamesEveryRefusedConnectionAndChangesNothing) {
  const std::vector<Stored> connections = {
      {.name = "A", .block = "foreign"}, {"B"}, {.name = "C", .block = "too"}};
  const std::string box = "...: The following entry cannot be converted\nA\nC";
  for (char kind : {'C', 'D'}) {
    StartWith(Catalog(kind, connections));
    EXPECT_EQ(Open(), 67u);
    EXPECT_THAT(PlainBoxes(), ElementsAre(box));
    EXPECT_EQ(Read(kFile), Catalog(kind, connections));
    EXPECT_THAT(FilesInFolder(), ElementsAre(kFile));
  }
  StartWith(Catalog('C', connections));
  EXPECT_EQ(Open(0), 10u);  // kind D takes the parameters as they are
  EXPECT_EQ(Read(kFile), Catalog('D', connections));

  StartWith(Catalog('O', connections));
  EXPECT_EQ(CnvCatConvertFileF(kPath), 254u);
  EXPECT_THAT(PlainBoxes(), ElementsAre(kQuestion, box, kNotConverted));
  EXPECT_EQ(Read(kFile), Catalog('O', connections));
}

TEST_F(CatalogConversion, RefusesWhatAnotherInstallationHasScrambled) {
  setenv("ZQ_SCRAMBLER_TABLE", "11", 1);
  for (const Opening& opening : {kOpenings[0], kOpenings[2], kOpenings[3]}) {
    StartWith(Abc(opening.kind));
    EXPECT_EQ(Open(opening.mode), opening.kind == 'O' ? 30u : 67u);
    EXPECT_EQ(Read(kFile), Abc(opening.kind));
  }
}

TEST_F(CatalogConversion, KeepsTheRightsOfTheFile) {
  const auto rights = static_cast<std::filesystem::perms>(0640);
  for (const Opening& opening : kOpenings) {
    StartWith(Abc(opening.kind));
    std::filesystem::permissions(folder_ / kFile, rights);
    Open(opening.mode);
    for (const std::string& name : FilesInFolder())
      EXPECT_EQ(std::filesystem::status(folder_ / name).permissions(), rights) << name;
  }
}

TEST_F(CatalogConversion, OfAnOldCatalogAsksTellsAndKeepsABackup) {
  UseLanguage(1);
  const std::string old =
      Catalog('O', {{"A"}, {.name = "B", .old_driver = "vjodb"}, {"CUT"}}).substr(0, 1000);
  Write(kFile, old);
  Write("QRVLREG.V21", "an older backup");
  EXPECT_EQ(EnvCnvCatToUnicodeF(nullptr), 8u);
  EXPECT_THAT(
      PlainBoxes(),
      ElementsAre("Confirmation: Le catalogue de connexions 'D:\\QRVLREG.DAU' est d'une version "
                  "précédente.\rDésirez-vous le convertir maintenant?",
                  "Conversion: Le catalogue de connexions 'D:\\QRVLREG.DAU' a été converti avec succès."));
  EXPECT_EQ(Read("QRVLREG.V21"), old);
  EXPECT_THAT(FilesInFolder(), ElementsAre(kFile, "QRVLREG.V21"));
  EXPECT_EQ(Read(kFile).size(), 12u + 2 * 1280);
  const std::pair<const char16_t*, const char*> kMembers[] = {
      {u"$DrvId", "ZQWAT"},     {u"$UserCode", "ANNE"},         {u"$ConnectionType", "Repository"},
      {u"$Language", "French"}, {u"$MicroVltPath", "MICROVLT"}, {u"$PasswordType", "EntryPassword"}};
  for (const auto& [member, value] : kMembers) EXPECT_EQ(Member(u"A", member, u"sésame"), value);
  EXPECT_EQ(Member(u"B", u"$DrvId", u"sésame"), "");
  EXPECT_THAT(PlainBoxes(), IsEmpty());
}

TEST_F(CatalogConversion, OfAnOldCatalogGivesEveryDriverItsPresentId) {
  const std::pair<const char*, const char*> kDrivers[] = {{"VJDBM", "ZQDB2"}, {"VJDEC", "ZQDEC"},
                                                          {"VJORA", "ZQORA"}, {"VJOR7", "ZQOR7"},
                                                          {"VJSR2", "ZQSRV"}, {"VJODB", "ZQWAT"}};
  for (const auto& [old_id, id] : kDrivers) {
    StartWith(Catalog('O', {{.name = "A", .old_driver = old_id}}));
    EXPECT_EQ(Member(u"A", u"$DrvId", u"sésame"), id);
  }
}

TEST_F(CatalogConversion, OfAnOldCatalogDoesNotBeginWithoutConsentOrReason) {
  Write(kFile, Abc('O'));
  AnswerNextBoxes({kAnswerNo});
  EXPECT_EQ(CnvCatConvertFileF(kPath), 89u);
  EXPECT_THAT(PlainBoxes(), ElementsAre(kQuestion));
  EXPECT_THAT(FilesInFolder(), ElementsAre(kFile));

  Write(kFile, "This is no catalog at all.");
  EXPECT_EQ(Open(), 30u);
  EXPECT_THAT(PlainBoxes(), ElementsAre(kNotConverted));
  EXPECT_EQ(Read(kFile), "This is no catalog at all.");

  const std::string long_name(62, 'x');
  Write(long_name, Abc('O'));
  EXPECT_EQ(CnvCatConvertFileF(Utf16(long_name).c_str()), 254u);
  EXPECT_THAT(PlainBoxes(), ElementsAre(HasSubstr("has not been converted")));
}

TEST_F(CatalogConversion, OfAnOldCatalogTellsWhichFileWasInTheWay) {
  const struct {
    Operation operation;
    const char16_t* file;
    const char* message;
    bool is_followed_by_result;
  } kCases[] = {
      {Operation::kOpen, u"WRK", "Unable to open temporary work file 'D:\\CONVERT.WRK'", false},
      {Operation::kOpen, u"V21", "Unable to rename original file 'D:\\QRVLREG.DAU' to 'D:\\QRVLREG.V21'",
       true},
      {Operation::kRename, u"WRK",
       "Unable to rename temporary work file 'D:\\CONVERT.WRK' to 'D:\\QRVLREG.DAU'", true},
  };
  for (const auto& row : kCases) {
    StartWith(Abc('O'));
    PlanFailure({.operation = row.operation, .name_part = row.file});
    EXPECT_EQ(CnvCatConvertFileF(kPath), 254u);
    ClearFailurePlan();
    EXPECT_THAT(Shown(), ElementsAre(row.message));
    EXPECT_EQ(PlainBoxes().back(), row.is_followed_by_result ? kNotConverted : kQuestion);
    EXPECT_EQ(Read(kFile), Abc('O'));
    EXPECT_FALSE(Exists("QRVLREG.V21"));
  }
}

TEST_F(CatalogConversion, OfAnOldCatalogMayBeAskedAboutInSeveralProgramsAtOnce) {
  Write(kFile, Abc('O'));
  auto convert_in_another_program = [](const driver::ModalInfo&) {
    AnswerNextBoxes({kAnswerYes, kAnswerOk});
    EXPECT_EQ(CnvCatConvertFileF(kPath), kSuccess);
  };
  AnswerNextBoxes({});
  driver::QueueSteps({convert_in_another_program, driver::step::Press(IDYES), driver::step::Press(IDOK)});
  EXPECT_EQ(CnvCatConvertFileF(kPath), kSuccess);
  EXPECT_THAT(FilesInFolder(), ElementsAre(kFile, "QRVLREG.V21"));
  EXPECT_EQ(Read("QRVLREG.V21"), Abc('O'));
  PlainBoxes();
  ExpectAllConnectionsOpen();
}

TEST_F(CatalogConversion, OfAReadOnlyCatalogSucceedsOnceItMayBeWritten) {
  StartWith(Abc('O'));
  std::filesystem::permissions(folder_ / kFile, std::filesystem::perms(0444));
  EXPECT_EQ(CnvCatConvertFileF(kPath), 254u);
  EXPECT_EQ(Shown().size(), 1u);
  EXPECT_FALSE(Exists("QRVLREG.V21"));
  std::filesystem::permissions(folder_ / kFile, std::filesystem::perms(0644));
  Agree();
  EXPECT_EQ(CnvCatConvertFileF(kPath), kSuccess);
  EXPECT_EQ(Read("QRVLREG.V21"), Abc('O'));
}

TEST_F(CatalogConversion, SparesAnOldCatalogThatHasTheNameOfItsBackupOrWorkFile) {
  for (const char* name : {"OLD.V21", "CONVERT.WRK"}) {
    StartWith("");
    Write(name, Abc('O'));
    EXPECT_EQ(CnvCatConvertFileF(Utf16(name).c_str()), 254u);
    EXPECT_EQ(Shown().size(), 1u);
    EXPECT_EQ(Read(name), Abc('O'));
  }
}

}  // namespace
