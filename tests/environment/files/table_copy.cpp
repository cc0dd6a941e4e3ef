#include <sys/resource.h>

#include "platform/desktop/desktop.h"
#include "platform/threads.h"
#include "tests/environment/files/file_fixture.h"
#include "tests/environment/files/memory_file.h"
#include "tests/support/database.h"
#include "tests/support/database_witness.h"
#include "zqkrnl/filedata.h"
#include "zqkrnl/filepart.h"

namespace {

using namespace std::string_literals;
using siblings::DbOperation;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char16_t* kQuery = u"SELECT ID, NAME FROM T ORDER BY ID";
constexpr const char16_t* kInsert = u"INSERT INTO U VALUES (:1, :2)";

struct Columns : _ListHeaderS {
  explicit Columns(const char16_t* specification) { FileCnvSpecStrToListV(specification, this); }
  ~Columns() { ListEmptyListF(this, MemFreeF); }
};

// The callbacks of a copy, which note their calls and return the planned results.
struct Watcher {
  std::string calls;
  std::map<std::string, ResultCode> answers;

  static ResultCode Note(void* user, const std::string& call) {
    auto& self = *static_cast<Watcher*>(user);
    self.calls += call + ' ';
    return self.answers[call];
  }
  static ResultCode Prepare(void* user, _FVSqlS*, const char16_t*) { return Note(user, "prepare"); }
  static ResultCode Row(void* user, uint32_t row, _ListHeaderS*) {
    return Note(user, "row" + std::to_string(row));
  }
  static ResultCode Progress(void* user, uint32_t rows, uint32_t phase) {
    return Note(user, (phase == kRowsDone ? "done" : "at") + std::to_string(rows));
  }
  static ResultCode Error(ResultCode, void* user, _FVSqlS*, _ListHeaderS* values, const char16_t*) {
    return Note(user, values ? "error" : "array-error");
  }
};

class TableCopy : public WithDatabase {
 protected:
  struct Options {
    const char16_t* sql = kInsert;
    bool go_on = false, as_array = false;
    FileErrorFunc error = nullptr;
    uint32_t interval = 0;
  };

  void SetUp() override {
    Start(R"(CREATE TABLE T (ID INTEGER UNIQUE, NAME VARCHAR(5));
             CREATE TABLE U (ID INTEGER UNIQUE, NAME VARCHAR(5));
             INSERT INTO T VALUES (1, 'one'), (2, NULL), (3, 'three');
             CREATE TABLE EVERY (I INTEGER, B BIGINT, N NUMERIC(12,4), R REAL, C VARCHAR(6), M TEXT, D DATE,
                                 T TIME, S DATETIME, X BLOB(8), Y BLOB);
             CREATE TABLE TWIN AS SELECT * FROM EVERY;
             INSERT INTO EVERY VALUES
               (-5, 9223372036854775807, -1234.5678, 0.1, 'é,𝄞''', printf('%.3000c', 'm'), '2024-02-29',
                '23:59:58', '1999-12-31 01:02:03', x'00FF20002041', x'20'),
               (NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL),
               (0, 0, 0, 1e10, 'sixsix', ' m', '0001-01-01', '00:00:00',
                '9999-12-31 23:59:59', x'0102030405060708', zeroblob(32767));)");
    blocks_at_start_ = MemGetHeapInfoP()->blocks;
  }
  void TearDown() override {
    EXPECT_THAT(boxes_.TakeTexts(), IsEmpty());
    EXPECT_THAT(ShownPlaces(), IsEmpty());
    EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks_at_start_);
  }

  ResultCode Save(const char16_t* query = kQuery, const char16_t* specification = u"BA005") {
    const Columns columns(specification);
    file_.bytes.clear();
    watcher_.calls.clear();
    return FileSaveDataF(nullptr, MemoryFile::Write, &file_, query, &columns, Watcher::Prepare, Watcher::Row,
                         Watcher::Progress, &watcher_, &rows_);
  }
  ResultCode Restore(const Options& options, const char16_t* specification = u"BA005") {
    const Columns columns(specification);
    file_.position = 0;
    watcher_.calls.clear();
    return FileRestoreDataF(nullptr, MemoryFile::Read, &file_, options.sql, &columns, options.go_on,
                            options.as_array, Watcher::Prepare, Watcher::Row, Watcher::Progress,
                            options.error, &watcher_, &rows_, options.interval);
  }
  // Returns the keys of the restored rows, and rolls these back.
  std::string TakeRestored() {
    const std::u16string keys = Ask(u"SELECT group_concat(ID, '') FROM U");
    DbConnRollbackF(connection_);
    return platform::Utf8(keys);
  }
  void ExpectTwinIsEqual() {
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM TWIN"), u"3");
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM (SELECT * FROM EVERY EXCEPT SELECT * FROM TWIN)"), u"0");
    DbConnRollbackF(connection_);
  }
  // Returns the places of the database errors that were shown.
  std::vector<int32_t> ShownPlaces() {
    std::vector<int32_t> places;
    for (const auto& shown : std::exchange(siblings::DbTest().shown, {}))
      places.push_back(shown.report & 0xFFFF);
    if (!places.empty()) boxes_.Take();
    return places;
  }
  static void Plan(DbOperation operation, uint32_t pass = 0) {
    siblings::DbTest().failures.push_back({operation, pass, {kSqlExecuteError, 1, u"planned"}});
  }

  static constexpr const char16_t* kIntoTwin =
      u"INSERT INTO TWIN VALUES (:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11)";
  ShownBoxes boxes_;
  MemoryFile file_;
  Watcher watcher_;
  uint32_t rows_ = 99, blocks_at_start_ = 0;
};

TEST_F(TableCopy, AValueThatIsLongerThanItsColumnFailsTheSaveInsteadOfBeingCut) {
  EXPECT_EQ(Save(u"SELECT 1, 'three'"), kSuccess);
  EXPECT_EQ(Save(u"SELECT 1, 'thirty'"), kOverflow);
  Columns columns(u"");
  ASSERT_EQ(FileBuildColListFromTableDescF(nullptr, u"SELECT X FROM EVERY", &columns), kSuccess);
  EXPECT_EQ(FileSaveDataF(nullptr, MemoryFile::Write, &file_, u"SELECT zeroblob(9)", &columns, nullptr,
                          nullptr, nullptr, nullptr, &rows_),
            kOverflow);
}

TEST_F(TableCopy, AValueThatWouldComeBackAsAnotherFailsTheSave) {
  const struct {
    const char16_t *value, *specification;
    ResultCode result;
  } cases[] = {
      {u"255", u"B", kSuccess},
      {u"256", u"B", kOverflow},
      {u"-1", u"B", kOverflow},
      {u"-32768", u"W", kSuccess},
      {u"32768", u"W", kOverflow},
      {u"-2147483648", u"L", kSuccess},
      {u"2147483648", u"L", kOverflow},
      {u"1.5", u"L", kOverflow},
      {u"'one'", u"L", kOverflow},
      {u"9007199254740993", u"L", kAlreadyShown},
      {u"-1.25", u"N005", kSuccess},
      {u"0.1 + 0.2", u"N005", kSuccess},  // 0.3, as every fetch reads it
      {u"-1.255", u"N005", kAlreadyShown},
      {u"1234", u"N003", kAlreadyShown},
      {u"1e-70", u"X", kAlreadyShown},
      {u"9e999", u"N003", kAlreadyShown},
      {u"'no number'", u"N005", kOverflow},
      {u"1709214331", u"D", kOverflow},
      {u"2460370.07", u"S", kOverflow},
      {u"'0000-00-00'", u"D", kOverflow},
      {u"'n/a'", u"T", kOverflow},
      {u"'2024-02-29T13:45:31.000+00:00'", u"S", kSuccess},
      {u"'2024-02-29 13:45:31.5'", u"S", kOverflow},
      {u"'2024-02-29 13:45:31+02'", u"S", kOverflow},
      {u"'13:45:31'", u"S", kSuccess},
      {u"'13:45:31.5'", u"T", kOverflow},
      {u"'01:45:00 PM'", u"T", kOverflow},
      {u"'02/03/04'", u"D", kOverflow},
      {u"'2024-02-29 13:45:31'", u"D", kOverflow},
      {u"'2024-02-29 13:45:31'", u"T", kOverflow},
      {u"''", u"D", kOverflow},
      {u"' '", u"X", kOverflow},
      {u"x''", u"R005", kOverflow},
      {u"CAST(x'00' AS TEXT)", u"A005", kOverflow},  // in the file this is the empty text
      {u"CAST(x'41E9' AS TEXT)", u"A005", kOverflow},
      {u"x'FF'", u"A005", kOverflow},
      {u"x'FF'", u"R005", kSuccess},
      {u"1.23456", u"A005", kAlreadyShown},
      {u"'ééé𝄞'", u"A005", kSuccess},
      {u"'three𝄞'", u"A005", kOverflow},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(platform::Utf8(given.value));
    EXPECT_EQ(Save((u"SELECT "s + given.value).c_str(), given.specification), given.result);
    EXPECT_EQ(ShownPlaces().size(), given.result == kAlreadyShown ? 1u : 0u);
  }
}

TEST_F(TableCopy, NumbersOfADescribedTableKeepEveryDigit) {
  for (const char16_t* sql :
       {u"CREATE TABLE A (I INTEGER, F NUMERIC(4,4), P NUMERIC(8,2), R REAL)",
        u"CREATE TABLE B AS SELECT * FROM A",
        u"INSERT INTO A VALUES (-9223372036854775808, -0.1234, 10 / 3.0, 0.1 + 0.2), (0, 0, 0, -1e-30)",
        u"WITH RECURSIVE N(K) AS (SELECT 1 UNION ALL SELECT K + 1 FROM N WHERE K < 1000) INSERT INTO A "
        u"SELECT 9007199254740993 + K, -K / 1e4, K * 1e25 / 7, -1e-9 / K FROM N"}) {
    siblings::DbCursor cursor;
    ASSERT_EQ(cursor.Open(connection_, sql, 0, 0, 0), kSuccess);
    ASSERT_EQ(DbExecF(cursor), kSuccess);
  }
  Columns columns(u"");
  ASSERT_EQ(FileBuildColListFromTableDescF(nullptr, u"SELECT * FROM A", &columns), kSuccess);
  ASSERT_EQ(FileSaveDataF(nullptr, MemoryFile::Write, &file_, u"SELECT * FROM A", &columns, nullptr, nullptr,
                          nullptr, nullptr, nullptr),
            kSuccess);
  ASSERT_EQ(FileRestoreDataF(nullptr, MemoryFile::Read, &file_, u"INSERT INTO B VALUES (:1, :2, :3, :4)",
                             &columns, false, false, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0),
            kSuccess);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM (SELECT * FROM A INTERSECT SELECT * FROM B)"), u"1002");
}

TEST_F(TableCopy, ARowHasItsBytesInBothForms) {
  constexpr const char16_t* kRow = u"SELECT 7, 'é', -2, -1.5, '2024-02-29', x'AB'";
  constexpr const char16_t* kSpecification = u"BA005LXDR002";
  const std::string text = "\1\0\xE9\0"s, integer = "\1\xFE\xFF\xFF\xFF",
                    number = "\4\0"s + Utf16Bytes(u"-1.5"), date = "\1\xE8\7\2\0\x1D\0\0\0\0\0\0\0"s;
  ASSERT_EQ(Save(kRow, kSpecification), kSuccess);
  EXPECT_EQ(file_.bytes, "S\1\7" + text + integer + number + date + "\1\0\xAB\0\0"s);

  MemoryFile file;
  auto writer = file.Serializer(kSerializeAlignedUtf16);
  const Columns columns(kSpecification);
  ASSERT_EQ(FileSaveDataExF(nullptr, &writer, kRow, &columns, nullptr, nullptr, nullptr, nullptr, nullptr),
            0u);
  EXPECT_EQ(file.bytes, "S\1\7\0"s + text + integer + '\0' + number + date + "\0\1\0\xAB\0"s);
}

TEST_F(TableCopy, EveryKindOfColumnComesBackEqualThroughEveryMedium) {
  constexpr const char16_t* kAll = u"SELECT * FROM EVERY";
  Columns columns(u"");
  ASSERT_EQ(FileBuildColListFromTableDescF(nullptr, kAll, &columns), kSuccess);
  ASSERT_EQ(columns.count, 11u);
  EXPECT_EQ(static_cast<_FileColS*>(columns.tail)->name, u"Y"s);
  for (auto mode : {kSerializeDefault, kSerializeUtf8, kSerializeAlignedUtf16}) {
    MemoryFile file;
    auto writer = file.Serializer(mode), reader = file.Serializer(mode);
    EXPECT_EQ(FileSaveDataExF(nullptr, &writer, kAll, &columns, nullptr, nullptr, nullptr, nullptr, nullptr),
              0u);
    EXPECT_EQ(FileRestoreDataExF(nullptr, &reader, kIntoTwin, &columns, false, false, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, 0),
              kSuccess);
    ExpectTwinIsEqual();
  }

  constexpr const char16_t* kSpecification = u"WXN014XA006A999DTSR008R999";
  _BufFileS* file = nullptr;
  ASSERT_EQ(FileCreateOutFileF(u"D:\\rows", "ROWS0001", true, &file), kSuccess);
  EXPECT_EQ(FileFetchDataF(nullptr, file, kAll, kSpecification, nullptr, nullptr, nullptr, nullptr, &rows_),
            0u);
  EXPECT_EQ(FileCloseFileF(file), kSuccess);
  ASSERT_EQ(FileOpenF(u"D:\\rows", "ROWS0001", true, &file), kSuccess);
  EXPECT_EQ(FileInsertDataF(nullptr, file, kIntoTwin, kSpecification, false, true, nullptr, nullptr, nullptr,
                            nullptr, nullptr, &rows_),
            kSuccess);
  FileCloseFileF(file);
  ExpectTwinIsEqual();

  file = FileOpenPartitionFileH(u"D:\\parts", kFileCreate);
  _PartitionS* part = FileCreatePartitionH(file, u"EVERY", false);
  EXPECT_EQ(FileFetchDataFromPartitionF(nullptr, part, kAll, kSpecification, nullptr, nullptr, nullptr,
                                        nullptr, &rows_),
            kSuccess);
  FileClosePartitionF(part);
  FileClosePartitionFileF(file);
  file = FileOpenPartitionFileH(u"D:\\parts", kFileRead);
  part = FileOpenPartitionH(file, u"EVERY", 0);
  EXPECT_EQ(FileInsertDataFromPartitionF(nullptr, part, kIntoTwin, kSpecification, false, false, nullptr,
                                         nullptr, nullptr, nullptr, nullptr, &rows_),
            kSuccess);
  FileClosePartitionF(part);
  FileClosePartitionFileF(file);
  ExpectTwinIsEqual();
}

TEST_F(TableCopy, CallbacksComeInOrderAndSkippedRowsCount) {
  watcher_.answers = {{"row2", kRecordSkipped}};
  EXPECT_EQ(Save(), kSuccess);
  EXPECT_EQ(watcher_.calls, "prepare at0 row1 at1 row2 at2 row3 at3 done3 ");
  EXPECT_EQ(file_.bytes, "S\1\1\3\0"s + Utf16Bytes(u"one") + "S\1\3\5\0"s + Utf16Bytes(u"three") + '\0');
  EXPECT_EQ(rows_, 3u);

  watcher_.answers = {{"row0", kRecordSkipped}};
  EXPECT_EQ(Restore({}), kSuccess);
  EXPECT_EQ(watcher_.calls, "at0 prepare row0 at1 prepare row1 at2 done2 ");
  EXPECT_EQ(TakeRestored(), "3");
  EXPECT_EQ(Restore({.sql = nullptr, .as_array = true, .interval = 1}), kSuccess);
  EXPECT_EQ(watcher_.calls, "at0 row0 at1 row1 at2 done2 ");

  EXPECT_EQ(Save(u"SELECT * FROM U"), kSuccess);
  EXPECT_EQ(file_.bytes, "\0"s);
  EXPECT_EQ(Restore({}), kSuccess);
  EXPECT_EQ(watcher_.calls, "at0 done0 ");
}

TEST_F(TableCopy, ASaveThatIsStoppedIsKnownAsIncomplete) {
  for (auto [call, restored] : {std::pair("prepare", ""), {"at2", "12"}, {"row3", "12"}, {"done3", "123"}}) {
    watcher_.answers = {{call, kOperationCanceled}};
    EXPECT_EQ(Save(), kOperationCanceled);
    watcher_.answers = {};
    EXPECT_EQ(Restore({}), kNotFound);
    EXPECT_EQ(TakeRestored(), restored);
  }
  file_.room = 18;
  EXPECT_EQ(Save(), kDestinationFull);
  EXPECT_EQ(Restore({}), kUnexpectedEndOfFile);
  EXPECT_EQ(TakeRestored(), "12");
}

TEST_F(TableCopy, FailuresOfTheDatabaseAreShownOnceWithTheirPlace) {
  EXPECT_EQ(Save(u"SELECT NOTHING FROM NOWHERE"), kAlreadyShown);
  EXPECT_EQ(Save(kQuery, u"BA005B"), kAlreadyShown);
  Plan(DbOperation::kExecute);
  EXPECT_EQ(Save(), kAlreadyShown);
  Plan(DbOperation::kFetch, 1);
  EXPECT_EQ(Save(), kAlreadyShown);
  EXPECT_EQ(Restore({.sql = u"INSERT INTO NOWHERE VALUES (:1)"}), kAlreadyShown);
  Plan(DbOperation::kBind);
  EXPECT_EQ(Restore({.go_on = true}), kAlreadyShown);
  Columns columns(u"");
  EXPECT_EQ(FileBuildColListFromTableDescF(nullptr, u"SELECT NOTHING", &columns), kAlreadyShown);
  EXPECT_THAT(ShownPlaces(), ElementsAre(23, 14, 18, 19, 22, 15, 21));
}

TEST_F(TableCopy, ARefusedRowStopsUnlessTheCallerGoesOn) {
  ASSERT_EQ(Save(u"SELECT 1, 'a' UNION ALL SELECT 1, 'b' UNION ALL SELECT 2, 'c'"), kSuccess);
  const struct {
    Options options;
    ResultCode callback, result;
    uint32_t rows;
    std::vector<int32_t> shown;
  } cases[] = {
      {{}, 0, kAlreadyShown, 1, {17}},
      {{.go_on = true}, 0, kSuccess, 3, {17}},
      {{.error = Watcher::Error}, 0, kSuccess, 3, {}},
      {{.go_on = true, .error = Watcher::Error}, 56, 56, 1, {}},
      {{.as_array = true}, 0, kAlreadyShown, 1, {17}},
      {{.go_on = true, .as_array = true}, 0, kSuccess, 3, {17}},
      {{.as_array = true, .error = Watcher::Error, .interval = 2}, 56, 56, 1, {}},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(&given - cases);
    watcher_.answers = {{given.options.as_array ? "array-error" : "error", given.callback}};
    EXPECT_EQ(Restore(given.options), given.result);
    EXPECT_EQ(rows_, given.rows);
    EXPECT_EQ(ShownPlaces(), given.shown);
    EXPECT_EQ(TakeRestored(), given.rows == 3 ? "12" : "1");
    EXPECT_EQ(TakeRestored(), "") << "committed";
  }
}

TEST_F(TableCopy, CommitsFallOnTheIntervalAndAFailedOneStops) {
  ASSERT_EQ(Save(), kSuccess);
  Plan(DbOperation::kCommit);
  EXPECT_EQ(Restore({.interval = 2}), kAlreadyShown);
  EXPECT_EQ(TakeRestored(), "12");
  Plan(DbOperation::kCommit);
  EXPECT_EQ(Restore({.go_on = true, .interval = 2}), kSuccess);
  EXPECT_EQ(TakeRestored(), "123");
  EXPECT_THAT(boxes_.TakeTexts(), ElementsAre(HasSubstr("could not answer"), HasSubstr("could not answer")));

  EXPECT_EQ(Restore({.interval = 2}), kSuccess);
  EXPECT_THAT(siblings::DbLookFromOutside(kPath, "SELECT ID FROM U"), ElementsAre("1", "2"));
  EXPECT_EQ(TakeRestored(), "123");
}

TEST_F(TableCopy, OnlyRealPlaceholdersAreBoundAndUntypedColumnsHaveNoNumber) {
  ASSERT_EQ(Save(u"SELECT 1, 2, 3, 4, 5, 6, 7, 8, 9, 10", u"BbBBBBBBBBB"), kSuccess);
  EXPECT_EQ(file_.bytes.substr(0, 6), "S\1\1\0\1\2"s);
  EXPECT_EQ(Restore({.sql = u"INSERT INTO U /* :4 */ VALUES (:10, ':2' || :3)"}, u"BbBBBBBBBBB"), kSuccess);
  EXPECT_EQ(Ask(u"SELECT ID || NAME FROM U"), u"10:23");
}

TEST_F(TableCopy, DataThatACallbackShortensLeavesNothingBehindInTheFile) {
  const Columns columns(u"R008");
  auto shorten = [](void*, uint32_t, _ListHeaderS* values) -> ResultCode {
    static_cast<_FileColBufS*>(values->head)->length = 2;
    return kSuccess;
  };
  EXPECT_EQ(FileSaveDataF(nullptr, MemoryFile::Write, &file_, u"SELECT 'secret'", &columns, nullptr, shorten,
                          nullptr, nullptr, nullptr),
            kSuccess);
  EXPECT_EQ(file_.bytes, "S\2\0se\0\0\0"s);
}

TEST_F(TableCopy, NeitherTheRepositoryNorAnInvalidSpecificationIsTaken) {
  _BufFileS* file = FileOpenFileExH(u"D:\\rows", kFileCreate, nullptr);
  EXPECT_EQ(FileFetchDataF(nullptr, file, kQuery, u"BA5", nullptr, nullptr, nullptr, nullptr, &rows_),
            kBadParameter);
  FileCloseFileF(file);
  DbSetDataConnV(nullptr);
  EXPECT_EQ(Save(), kBadHandle);
}

TEST_F(TableCopy, AConditionWithAQueryOfItsOwnIsNotDescribed) {
  Columns columns(u"");
  EXPECT_EQ(FileBuildColListFromTableDescF(nullptr, u"SELECT * FROM T WHERE ID IN (SELECT X FROM NOWHERE)",
                                           &columns),
            kSuccess);
  EXPECT_EQ(columns.count, 2u);
}

TEST_F(TableCopy, MessagesAreHandledBetweenRowsAndQuickRowsAreNotHeldBack) {
  using namespace platform;
  PrgMsgLoopB(0, 1);  // gives the thread its queue
  ASSERT_TRUE(PostThreadMessageW(GetCurrentThreadId(), WM_USER, 0, 0));
  ASSERT_EQ(Save(), kSuccess);
  Message message;
  EXPECT_FALSE(PeekMessageW(message, nullptr, 0, 0, PM_NOREMOVE));

  auto count_sleeps = [] {
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    return usage.ru_nvcsw;
  };
  MemoryFile empty_rows{std::string(5000, 'S') + '\0'};
  const Columns none(u"");
  const long before = count_sleeps();
  EXPECT_EQ(FileRestoreDataF(nullptr, MemoryFile::Read, &empty_rows, nullptr, &none, false, false, nullptr,
                             nullptr, nullptr, nullptr, nullptr, nullptr, 0),
            kSuccess);
  EXPECT_LT(count_sleeps() - before, 100);
}

TEST_F(TableCopy, DamagedRowsEndWithAResultCode) {
  const Columns columns(u"WXN014XA006A004DTSR008R002");
  for (auto mode : {kSerializeAnsi, kSerializeUtf8, kSerializeAlignedUtf16, kSerializeDefault}) {
    const bool serializes = mode != kSerializeDefault;
    MemoryFile sound;
    auto writer = sound.Serializer(mode);
    const char16_t* all = mode == kSerializeAnsi  // this encoding lacks one character of column C
                              ? u"SELECT I,B,N,R,substr(C,1,2),substr(M,1,4),D,T,S,X,substr(Y,1,2) FROM EVERY"
                              : u"SELECT I,B,N,R,C,substr(M,1,4),D,T,S,X,substr(Y,1,2) FROM EVERY";
    ASSERT_EQ(serializes ? FileSaveDataExF(nullptr, &writer, all, &columns, nullptr, nullptr, nullptr,
                                           nullptr, nullptr)
                         : FileSaveDataF(nullptr, MemoryFile::Write, &sound, all, &columns, nullptr, nullptr,
                                         nullptr, nullptr, nullptr),
              kSuccess);
    ForEachDamage(sound.bytes, [&](const std::string& damaged) {
      MemoryFile file{damaged};
      auto reader = file.Serializer(mode);
      const ResultCode result =
          serializes ? FileRestoreDataExF(nullptr, &reader, kIntoTwin, &columns, false, false, nullptr,
                                          nullptr, nullptr, Watcher::Error, &watcher_, nullptr, 0)
                     : FileRestoreDataF(nullptr, MemoryFile::Read, &file, kIntoTwin, &columns, false, false,
                                        nullptr, nullptr, nullptr, Watcher::Error, &watcher_, nullptr, 0);
      EXPECT_THAT(result, testing::AnyOf(kSuccess, kNotFound, kUnexpectedEndOfFile, kOverflow));
      EXPECT_TRUE(result || damaged.size() >= sound.bytes.size()) << "a cut file passed for a whole one";
    });
  }
}

TEST_F(TableCopy, BlanksAtTheEndAndTheTimeOfADateComeBack) {
  ASSERT_EQ(Run(u"CREATE TABLE A (C VARCHAR(5) NOT NULL UNIQUE, D DATE)"), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO A VALUES ('ab', '2024-02-29 13:45:31'), ('ab ', '2024-02-28'), (' ', NULL)"),
            kSuccess);
  Columns columns(u"");
  ASSERT_EQ(FileBuildColListFromTableDescF(nullptr, u"SELECT * FROM A", &columns), kSuccess);
  ASSERT_EQ(FileSaveDataF(nullptr, MemoryFile::Write, &file_, u"SELECT * FROM A", &columns, nullptr, nullptr,
                          nullptr, nullptr, nullptr),
            kSuccess);
  const FileRowFunc change_second = [](void*, uint32_t row, _ListHeaderS* values) -> ResultCode {
    if (row == 1) static_cast<_FileColBufS*>(values->head)->value[0] = u'x';
    return kSuccess;
  };
  for (FileRowFunc row : {FileRowFunc(), change_second}) {
    Run(u"DELETE FROM A");
    file_.position = 0;
    EXPECT_EQ(FileRestoreDataF(nullptr, MemoryFile::Read, &file_, u"INSERT INTO A VALUES (:1, :2)", &columns,
                               false, false, nullptr, row, nullptr, nullptr, nullptr, nullptr, 0),
              kSuccess);
    EXPECT_EQ(Ask(u"SELECT group_concat(C, '|') || '|' || group_concat(D, '|') FROM (SELECT * FROM A ORDER "
                  u"BY ROWID)"),
              row ? u"ab|xb| |2024-02-29 13:45:31|2024-02-28" : u"ab|ab | |2024-02-29 13:45:31|2024-02-28");
  }
}

TEST_F(TableCopy, EmptyTextsAndZeroCharactersComeBackThroughEveryMedium) {
  ASSERT_EQ(Run(u"CREATE TABLE A (C VARCHAR(5))"), kSuccess);
  ASSERT_EQ(Run(u"INSERT INTO A VALUES (''), (NULL), ('a' || char(0) || 'b '), (char(0, 0))"), kSuccess);
  const Columns columns(u"A005");
  for (auto mode : {kSerializeDefault, kSerializeAnsi, kSerializeUtf8, kSerializeAlignedUtf16}) {
    SCOPED_TRACE(mode);
    Run(u"DELETE FROM U");
    MemoryFile file;
    auto writer = file.Serializer(mode), reader = file.Serializer(mode);
    constexpr const char16_t *kFrom = u"SELECT C FROM A ORDER BY ROWID",
                             *kInto = u"INSERT INTO U(NAME) VALUES (:1)";
    const bool serializes = mode != kSerializeDefault;
    ASSERT_EQ(serializes ? FileSaveDataExF(nullptr, &writer, kFrom, &columns, nullptr, nullptr, nullptr,
                                           nullptr, nullptr)
                         : FileSaveDataF(nullptr, MemoryFile::Write, &file, kFrom, &columns, nullptr, nullptr,
                                         nullptr, nullptr, nullptr),
              kSuccess);
    ASSERT_EQ(serializes ? FileRestoreDataExF(nullptr, &reader, kInto, &columns, false, false, nullptr,
                                              nullptr, nullptr, nullptr, nullptr, nullptr, 0)
                         : FileRestoreDataF(nullptr, MemoryFile::Read, &file, kInto, &columns, false, false,
                                            nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0),
              kSuccess);
    EXPECT_EQ(
        Ask(u"SELECT group_concat(quote(CAST(NAME AS BLOB)), ' ') FROM (SELECT NAME FROM U ORDER BY ROWID)"),
        u"X'' NULL X'61006220' X'0000'");
  }
}

TEST_F(TableCopy, ATextThatTheCodePageLacksFailsTheSaveInsteadOfLosingCharacters) {
  const Columns columns(u"A005");
  for (auto [mode, text, result] : {std::tuple(kSerializeAnsi, u"SELECT 'é€'", kSuccess),
                                    {kSerializeAnsi, u"SELECT 'aΩ'", kOverflow},
                                    {kSerializeAlignedAnsi, u"SELECT 'a𝄞'", kOverflow},
                                    {kSerializeUtf8, u"SELECT 'aΩ'", kSuccess}}) {
    MemoryFile file;
    auto writer = file.Serializer(mode);
    EXPECT_EQ(FileSaveDataExF(nullptr, &writer, text, &columns, nullptr, nullptr, nullptr, nullptr, nullptr),
              result);
  }
}

TEST_F(TableCopy, NobodyGoesOnOverLostRows) {
  ASSERT_EQ(Save(), kSuccess);
  const auto lose_work = [](DbOperation operation, uint32_t pass) {
    Plan(operation, pass);
    siblings::DbTest().failures.back().loses_transaction = true;
  };
  lose_work(DbOperation::kExecute, 1);
  EXPECT_EQ(Restore({.go_on = true}), kAlreadyShown);
  EXPECT_EQ(ShownPlaces().size(), 1u);
  DbConnRollbackF(connection_);
  lose_work(DbOperation::kExecute, 1);
  EXPECT_EQ(Restore({.error = Watcher::Error}), kSqlExecuteError);
  DbConnRollbackF(connection_);
  lose_work(DbOperation::kCommit, 0);
  EXPECT_EQ(Restore({.go_on = true, .interval = 2}), kAlreadyShown);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  EXPECT_EQ(TakeRestored(), "");
}

class TableCopyOnServer : public WithDatabase {
 protected:
  MemoryFile file_;
};

TEST_F(TableCopyOnServer, EveryKindOfColumnComesBackEqualAndPartsOfASecondAreRefused) {
  Start("");
  for (const char16_t* sql :
       {u"CREATE TABLE A (I integer, B bigint, N numeric(30,10), F double precision, C varchar(5), M text, "
        u"D date, T time(0), S timestamp, Z timestamptz, L boolean, X bytea)",
        u"CREATE TABLE B AS SELECT * FROM A",
        u"INSERT INTO A VALUES (-5, 9223372036854775807, 12345678901234567890.0123456789, 0.1, 'é𝄞 ', "
        u"repeat('m', 3000), '2024-02-29', '23:59:58', '1999-12-31 01:02:03', '2024-07-01 12:00:00+02', "
        u"true, "
        u"'\\x00FF20'), (0, 0, 0, 1e-30, '', ' ', '0001-01-01', '00:00:00', '9999-12-31 23:59:59', "
        u"'2024-01-01 00:00:00Z', false, '\\x20')",
        u"INSERT INTO A (I, C) VALUES (NULL, '𝄞𝄞𝄞𝄞𝄞')"})
    ASSERT_EQ(Run(sql), kSuccess);
  Columns columns(u"");
  ASSERT_EQ(FileBuildColListFromTableDescF(nullptr, u"SELECT * FROM A", &columns), kSuccess);
  const auto save = [&] {
    file_ = {};
    return FileSaveDataF(nullptr, MemoryFile::Write, &file_, u"SELECT * FROM A", &columns, nullptr, nullptr,
                         nullptr, nullptr, nullptr);
  };
  ASSERT_EQ(save(), kSuccess);
  EXPECT_EQ(FileRestoreDataF(nullptr, MemoryFile::Read, &file_,
                             u"INSERT INTO B VALUES (:1,:2,:3,:4,:5,:6,:7,:8,:9,:10,:11,:12)", &columns,
                             false, false, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0),
            kSuccess);
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM (SELECT * FROM A INTERSECT SELECT * FROM B) AS SAME"), u"3");
  ASSERT_EQ(Run(u"UPDATE A SET S = '1999-12-31 01:02:03.5' WHERE I = -5"), kSuccess);
  EXPECT_EQ(save(), kOverflow);
}

}  // namespace
