// A private PostgreSQL cluster for tests and benchmarks, and a plain connection to it through libpq.
#pragma once

#include <postgresql/libpq-fe.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/code_page.h"
#include "platform/host_library.h"
#include "platform/text.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/db.h"

class Cluster {
 public:
  // Stands for the cluster in the folder, which somebody else has started. Without a folder it starts a new
  // one, which ends with this object.
  explicit Cluster(const char* folder = nullptr) : is_own_(!folder) {
    folder_ = folder ? folder : Script("start " + std::to_string(getpid()));
    if (!std::getline(std::ifstream(folder_ + "/pw"), password_))
      throw std::runtime_error("no database server in '" + folder_ + "'");
    folder_ = std::filesystem::canonical(folder_);
    setenv("ODBCSYSINI", folder_.c_str(), 1);
    // libpq would fill gaps from the settings of whoever runs the tests.
    setenv("PGPORT", "5432", 1);
    unsetenv("PGPASSWORD");
  }
  Cluster(const Cluster&) = delete;
  ~Cluster() {
    if (is_own_) Script("stop " + folder_);
  }

  void Kill() const { Script("kill " + folder_); }
  void Resume() const { Script("resume " + folder_); }
  const std::string& Folder() const { return folder_; }
  const std::string& Password() const { return password_; }

  // Makes the catalog entry name a database of the cluster.
  void PointAt(const std::string& database, _CatEntryS& entry) const {
    DbParSetF(&entry, u"$DrvId", kDbmsKinds[kDbmsOdbc].driver_id);
    DbParSetF(&entry, u"DRIVER", u"PostgreSQL Unicode");
    DbParSetF(&entry, u"SERVER", platform::Utf16(folder_).c_str());
    DbParSetF(&entry, u"DATABASE", platform::Utf16(database).c_str());
    DbParSetF(&entry, u"UID", u"zq");
    entry.password_type = kDatabasePassword;
    platform::CopyWhole(entry.password, std::size(entry.password), platform::Utf16(password_));
  }

 private:
  // Runs the script "server" with these arguments and returns the first line that it prints.
  static std::string Script(const std::string& arguments) {
    // __FILE__ may be relative to the folder in which the compiler ran. The program lies there.
    const auto header = std::filesystem::canonical("/proc/self/exe").parent_path() / __FILE__;
    const std::string script = header.parent_path() / "server";
    FILE* output = popen(("'" + script + "' " + arguments).c_str(), "r");
    if (!output) return {};
    std::string line;
    for (int c; (c = fgetc(output)) != EOF && c != '\n';) line += static_cast<char>(c);
    pclose(output);
    return line;
  }

  const bool is_own_;
  std::string folder_, password_;
};

class PlainConnection {
 public:
  struct Library : platform::HostLibrary {
    Library() : HostLibrary("libpq.so.5") {}
    ZQ_HOST_FUNCTION(PQclear);
    ZQ_HOST_FUNCTION(PQerrorMessage);
    ZQ_HOST_FUNCTION(PQexec);
    ZQ_HOST_FUNCTION(PQexecPrepared);
    ZQ_HOST_FUNCTION(PQfinish);
    ZQ_HOST_FUNCTION(PQgetvalue);
    ZQ_HOST_FUNCTION(PQnfields);
    ZQ_HOST_FUNCTION(PQntuples);
    ZQ_HOST_FUNCTION(PQsetdbLogin);
    ZQ_HOST_FUNCTION(PQstatus);
    ZQ_HOST_FUNCTION(PQtransactionStatus);
  };
  const Library pq;
  PGconn* const handle;

  PlainConnection(const Cluster& cluster, const std::string& database)
      : handle(pq.PQsetdbLogin(cluster.Folder().c_str(), nullptr, "-c client_min_messages=error", nullptr,
                               database.c_str(), "zq", cluster.Password().c_str())) {}
  ~PlainConnection() { pq.PQfinish(handle); }
  bool IsLost() const { return pq.PQstatus(handle) != CONNECTION_OK; }
  // Returns whether the connection runs nothing and has no transaction open.
  bool IsIdle() const { return pq.PQtransactionStatus(handle) == PQTRANS_IDLE; }

  // Runs the script and returns the rows of its last statement, "a|b" each; or the server's complaint.
  std::vector<std::string> Run(const std::string& script) const {
    const std::unique_ptr<PGresult, void (*)(PGresult*)> result(pq.PQexec(handle, script.c_str()),
                                                                pq.PQclear);
    if (const char* complaint = pq.PQerrorMessage(handle); *complaint) return {complaint};
    std::vector<std::string> rows(pq.PQntuples(result.get()));
    for (int row = 0; row < std::ssize(rows); ++row) {
      for (int column = 0; column < pq.PQnfields(result.get()); ++column)
        rows[row].append(column ? "|" : "").append(pq.PQgetvalue(result.get(), row, column));
    }
    return rows;
  }
};
