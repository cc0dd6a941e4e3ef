// Somebody who works in a program by keys and standard actions. This says what he has in mind, what his hands
// do, and how he leaves a record. The office and the made-up applications have such users, each with tables
// of its own.
#pragma once

#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <functional>
#include <random>
#include <set>

#include "siblings/forms.h"
#include "tests/program/office_tables.h"
#include "tests/program/with_shop.h"
#include "zqkrnl/fldprop.h"
#include "zqkrnl/macro.h"

class Worker : public WithShop {
 protected:
  using Texts = office::Texts;

  // A row as it was read, and as he wants it. `read` is empty for a new one, and `now` for one that he
  // deletes.
  struct Row {
    Texts read, now;
    std::set<size_t> typed = {};  // the columns that he has typed into; only some users note them
    std::vector<Row> below = {};  // rows of tables of which he sees no list
    uint32_t table = 0;           // the number of that table, for such a row
    bool HasChanged() const { return read != now; }
    bool HasAnyChange() const { return HasChanged() || std::ranges::any_of(below, &Row::HasAnyChange); }
  };
  struct Record {
    Row head;
    std::vector<Row> lines = {};
    bool is_new = false;      // `read` is what was proposed
    bool is_touched = false;  // a line was added and removed again: the record may count as changed
    bool HasChanged() const { return head.HasAnyChange() || std::ranges::any_of(lines, &Row::HasAnyChange); }
    bool IsShown() const { return !head.now.empty(); }
  };

  virtual void Note(const std::string& deed) = 0;
  virtual void Expect(bool is_so, const std::string& what) = 0;  // does not return when it isn't
  // Takes in what has come of saving the record; `boxes` may say that it was refused. Returns whether it is
  // saved.
  virtual bool TakeSaved(const Texts& boxes, const Record& record) = 0;

  // ---- Chance

  uint32_t Below(size_t limit) { return static_cast<uint32_t>(random_() % std::max<size_t>(limit, 1)); }
  template <class T>
  T OneOf(std::initializer_list<T> all) {
    return all.begin()[Below(all.size())];
  }

  // Something that he may do. It returns whether there was something to do.
  template <class Who>
  struct Deed {
    uint32_t weight;
    bool (Who::*act)();
  };
  template <class Who>
  static void Act(Who& who, const std::vector<Deed<Who>>& deeds) {
    uint32_t sum = 0;
    for (const Deed<Who>& deed : deeds) sum += deed.weight;
    for (;;) {
      uint32_t dice = who.Below(sum);
      const auto chosen = std::ranges::find_if(deeds, [&](const Deed<Who>& deed) {
        if (dice < deed.weight) return true;
        dice -= deed.weight;
        return false;
      });
      if ((who.*chosen->act)()) return;
    }
  }

  // ---- His hands

  static void Press(uint32_t key, std::initializer_list<uint32_t> with = {}) {
    platform::driver::PressKey(key, with);
    PrgMsgLoopB(false, false);
  }
  static void GoTo(siblings::Form* form, _FldS* field) {
    siblings::FormSetFocusF(form);
    siblings::FormMakeFldCurF(form, field, 0, siblings::kFormSelectAll, siblings::kFormCheckLeftField);
  }
  static void GoToLine(uint32_t line) {
    siblings::Form* list = Program().list_form;
    siblings::FormSetFocusF(list);
    if (line == siblings::FormGetCurLineU(list)) return;
    siblings::FormBeforeRowChgF(list, line);
    siblings::FormMakeRowCurF(list, line);
    siblings::FormAfterClickV(list);
  }
  // Types in place of what the field holds.
  static void TypeInto(siblings::Form* form, _FldS* field, const std::string& text) {
    platform::MoveClock(1100);  // else a letter in a choice would go on from his last one
    GoTo(form, field);
    if (FldGetTypeU(field) == kFldMemo) {  // a memo selects nothing by itself
      Press(platform::VK_HOME, {platform::VK_CONTROL});
      Press(platform::VK_END, {platform::VK_CONTROL, platform::VK_SHIFT});
    }
    if (text.empty()) platform::driver::PressKey(platform::VK_DELETE);
    platform::driver::TypeText(platform::Utf16(text));
    PrgMsgLoopB(false, false);
  }

  // Leaves the record by `go`, which must ask once about what he has changed, and about nothing else. Returns
  // whether he has left.
  bool Leave(const std::function<void()>& go) {
    const int32_t answer = answer_ = OneOf<int32_t>({kAnswerYes, kAnswerYes, kAnswerNo, kAnswerCancel});
    boxes_->Answer({answer});
    go();
    Texts boxes = Boxes();
    const bool is_asked = !boxes.empty() && boxes[0].ends_with("Save the changes?");
    if (is_asked)
      Note(answer == kAnswerYes ? "saves the changes" : answer == kAnswerNo ? "drops the changes" : "stays");
    Expect(is_asked == record_.HasChanged() || record_.is_touched,
           is_asked ? "He is asked without having changed anything."
                    : "He isn't asked to save. " + testing::PrintToString(boxes));
    if (!is_asked) answer_ = kAnswerNo;
    if (!is_asked) return true;
    boxes.erase(boxes.begin());
    return answer == kAnswerNo || (answer == kAnswerYes && TakeSaved(boxes, record_));
  }
  void KeepAsRead() {
    record_.is_new = record_.is_touched = false;
    KeepAsRead(record_.head);
    KeepAsRead(record_.lines);
  }
  static void KeepAsRead(Row& row) {
    row.read = row.now;
    row.typed.clear();
    KeepAsRead(row.below);
  }
  static void KeepAsRead(std::vector<Row>& rows) {
    std::erase_if(rows, [](const Row& row) { return row.now.empty(); });
    for (Row& row : rows) KeepAsRead(row);
  }

  // Closes the program, and returns whether it has ended.
  bool Close() {
    return Close([&] { ::PostMessageW(main_window_, WM_CLOSE, 0, 0); });
  }
  bool Close(const std::function<void()>& begin) {
    const uint32_t closed = closes_;
    const bool has_left = Leave([&] {
      begin();
      PrgMsgLoopB(false, false);
    });
    Expect(has_left == (closes_ != closed), "Closing does not do what he has answered.");
    return has_left;
  }

  // Makes a macro-command, runs it, and takes it out of the menu again.
  static void WithMacro(uint32_t type, const std::string& sql, const std::function<void(uint32_t id)>& run) {
    uint32_t id = 0;
    MacroCreateMacroF(u"OFFICE", u"OFFICE", type, kMacroUnsaved, u"", platform::Utf16(sql).c_str(), u"", 0,
                      u"", kMacroNew, &id);
    run(id);
    MacroDelMacroF(id);
  }
  // Runs a macro-command, to which he agrees, and returns the boxes that were shown.
  Texts RunMacro(uint32_t type, const std::string& sql) {
    Texts boxes;
    WithMacro(type, sql, [&](uint32_t id) {
      boxes_->Answer({kAnswerYes});
      PrgProcessActionL(id, 0);
      boxes = Boxes();
    });
    return boxes;
  }

  // ---- Others at work, each in a process of his own, which is there before the first connection

  struct User {
    pid_t process = 0;
    int line = -1;
  };
  static User Hire(const std::function<void(int line)>& work) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const pid_t process = Fork();
    if (process == 0) {
      close(ends[0]);
      work(ends[1]);
      std::_Exit(0);
    }
    close(ends[1]);
    return {process, ends[0]};
  }
  static pid_t Fork() {
    const pid_t process = fork();
    if (process == 0) prctl(PR_SET_PDEATHSIG, SIGKILL);
    return process;
  }
  static void Tell(const User& user, const std::string& what) {
    send(user.line, what.data(), what.size(), MSG_NOSIGNAL);
  }
  static char Hear(const User& user) {  // returns 0 when he is gone
    char answer = 0;
    return read(user.line, &answer, 1) == 1 ? answer : 0;
  }
  static void Answer(int line, char answer) {
    if (write(line, &answer, 1) != 1) std::_Exit(1);
  }
  static int Dismiss(const User& user) {  // returns how his process has ended
    close(user.line);
    int status = 0;
    waitpid(user.process, &status, 0);
    return status;
  }

  std::mt19937 random_;
  int32_t answer_ = 0;
  Record record_;
};
