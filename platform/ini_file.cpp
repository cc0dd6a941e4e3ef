// Settings files.
//
// A file is decoded and indexed once and kept until it changes. Writing splices the new value into the text
// read afresh, so every other character stays; the result replaces the file in one step.
#include "platform/ini_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/code_page.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/runtime_files.h"
#include "platform/sharing.h"
#include "platform/text.h"

namespace platform {
namespace {

constexpr std::u16string_view kBlanks = u" \t";

std::u16string_view Trim(std::u16string_view text) {
  // For a text of blanks, start is the size and the length wraps to a huge number, which substr
  // cuts to nothing. For "  a " start is 2 and the length 1.
  const size_t start = std::min(text.find_first_not_of(kBlanks), text.size());
  return text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

// ---- The index of a file

struct Section {
  std::u16string_view name;
  size_t end;  // of its last filled line, after which a new key goes
};

// Places count characters in Settings::text, so WithValue can splice there directly. In a line
// without "=", value and end are both the end of the line.
struct Setting {
  size_t section;
  std::u16string_view key;
  size_t value, end;  // the value's place in the text, with the blanks after it
  bool has_equals;
};

// The index of one text, not changed after construction, so that threads can share it through a
// pointer to const.
struct Settings {
  explicit Settings(std::u16string content);
  Settings(const Settings&) = delete;  // names point into the text

  const Section* FindSection(std::u16string_view name) const {
    // The first section of a name wins. Keys under a second one of the same name are indexed but
    // not found by name.
    const auto found = std::find_if(sections.begin(), sections.end(),
                                    [&](const Section& section) { return EqualNoCase(section.name, name); });
    return found == sections.end() ? nullptr : &*found;
  }
  const Setting* Find(std::u16string_view section_name, std::u16string_view key) const {
    const Section* section = FindSection(section_name);
    if (!section) return nullptr;
    const auto index = static_cast<size_t>(section - sections.data());
    const auto found = std::find_if(settings.begin(), settings.end(), [&](const Setting& setting) {
      return setting.section == index && EqualNoCase(setting.key, key);
    });
    return found == settings.end() ? nullptr : &*found;
  }

  // Returns a value without the blanks and one pair of quotes around it.
  std::u16string_view ValueOf(const Setting& setting) const {
    // Blanks go first, then the quotes, so blanks inside quotes stay: "' a '" in single quotes
    // yields " a ". A lone quote or an unequal pair is kept as text.
    const std::u16string_view value =
        Trim(std::u16string_view(text).substr(setting.value, setting.end - setting.value));
    const bool is_quoted =
        value.size() >= 2 && value.front() == value.back() && (value[0] == u'"' || value[0] == u'\'');
    return is_quoted ? value.substr(1, value.size() - 2) : value;
  }

  const std::u16string text;
  std::vector<Section> sections;
  std::vector<Setting> settings;
};

// Goes through the text line by line. In "[a]\r\nk= 1\r\n" the key's line starts at 5 and ends at
// 9, "=" is at 6 and the value at 8; the section's end moves from 3 to 9.
Settings::Settings(std::u16string content) : text(std::move(content)) {
  const std::u16string_view all = text;
  for (size_t start = 0; start < all.size();) {
    // The last line may lack a line feed; it then ends with the text.
    const size_t line_feed = std::min(all.find(u'\n', start), all.size());
    size_t end = line_feed;
    while (end > start && all[end - 1] == u'\r') --end;
    const std::u16string_view line = Trim(all.substr(start, end - start));
    if (line.starts_with(u'[')) {
      // The length leaves out the opening bracket. Without a closing one, npos - 1 takes the rest
      // of the line.
      sections.push_back({Trim(line.substr(1, line.find(u']') - 1)), end});
    } else if (!line.empty() && !sections.empty()) {
      // Comments move the end along, empty lines do not, so a new key lands before the blank lines
      // that set off the next section. Lines ahead of the first section are not indexed.
      sections.back().end = end;
      if (!line.starts_with(u';')) {
        // Searched in the whole text up to the line's end, not in the trimmed line, because the
        // result must be a place in the text.
        const size_t equals = all.substr(0, end).find(u'=', start);
        const bool has_equals = equals != all.npos;
        // After "k=" with nothing but blanks the search runs past the line, so it is held at the
        // end and the value is empty.
        const size_t value = has_equals ? std::min(all.find_first_not_of(kBlanks, equals + 1), end) : end;
        settings.push_back(
            {sections.size() - 1, Trim(line.substr(0, line.find(u'='))), value, end, has_equals});
      }
    }
    start = line_feed + 1;
  }
}

// ---- Bytes and characters

struct Content {
  // The bytes include the mark. The defaults describe a file that does not exist yet: empty,
  // UTF-8, without a mark.
  std::string bytes;
  TextEncoding encoding = TextEncoding::kUtf8;
  size_t mark_size = 0;
};

bool IsUtf8(std::string_view bytes) {
  // The empty text needs its own answer, since the conversion returns 0 both for it and for a
  // failure. The length must fit an int.
  return bytes.empty() ||
         (bytes.size() <= INT32_MAX && MultiByteToWideChar(kUtf8, MB_ERR_INVALID_CHARS, bytes.data(),
                                                           static_cast<int>(bytes.size()), nullptr, 0) > 0);
}

// Reads without sharing marks: a reader neither waits for a writer nor holds one up.
bool ReadContent(const std::string& host_path, Content& content) {
  // O_NONBLOCK keeps the open from waiting when the path is a pipe without a writer.
  const Descriptor file(open(host_path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (file.value < 0) return Fail(ErrorFromErrno(errno));
  size_t moved = 1;
  bool succeeded = true;
  while (succeeded && moved > 0) {
    const size_t size = content.bytes.size();
    // Makes room for 16 KiB, then cuts back to what came. A read of 0 bytes is the end of the
    // file; moved starts at 1 to enter the loop.
    content.bytes.resize(size + 16 * 1024);
    succeeded = ReadDescriptor(file.value, &content.bytes[size], 16 * 1024, moved);
    content.bytes.resize(size + moved);
  }
  content.encoding = EncodingByMark(content.bytes);
  content.mark_size = MarkOf(content.encoding).size();
  // A mark decides. Without one, bytes that form valid UTF-8 count as UTF-8.
  if (content.mark_size == 0 && IsUtf8(content.bytes)) content.encoding = TextEncoding::kUtf8;
  return succeeded;
}

std::u16string Decode(const Content& content) {
  std::u16string text;
  std::string_view rest = std::string_view(content.bytes).substr(content.mark_size);
  // The quick way for valid UTF-8. Other encodings, and UTF-8 with broken bytes, go character by
  // character below.
  if (content.encoding == TextEncoding::kUtf8 && IsUtf8(rest)) return Utf16(rest);
  while (!rest.empty()) {
    const DecodedCharacter next = DecodeCharacter(rest, content.encoding);
    text += next.units[0];
    // The second unit is zero unless the character needs a surrogate pair.
    if (next.units[1]) text += next.units[1];
    rest.remove_prefix(next.size);
  }
  return text;
}

// Encodes a text like the old content, or in UTF-8 when that encoding cannot hold it or would be taken for
// another.
std::string Encode(std::u16string_view text, const Content& old_content) {
  const std::string mark = old_content.bytes.substr(0, old_content.mark_size);
  const bool is_ansi = old_content.encoding == TextEncoding::kAnsi;
  std::string bytes = mark;
  // ANSI bytes that also form UTF-8 would be read as UTF-8 next time: "Ã¤" in Windows-1252 is C3
  // A4, which is "ä" in UTF-8. For plain ASCII both ways give the same bytes.
  if (EncodeText(text, old_content.encoding, bytes) && !(is_ansi && IsUtf8(bytes))) return bytes;
  return mark + Utf8(text);
}

// ---- Kept files

struct Stamp {
  // Device and inode notice a file that was replaced. The change time is used because, unlike the
  // modification time, programs cannot simply set it back.
  uint64_t device, inode, size;
  int64_t seconds, nanoseconds;
  bool operator==(const Stamp&) const = default;
};

struct KeptFile {
  Stamp stamp;
  // Shared, so a reader keeps its index while a newer one takes this place.
  std::shared_ptr<const Settings> settings;
};

struct KeptFiles {
  std::mutex mutex;
  std::map<std::string, KeptFile> by_path;
};

KeptFiles& Kept() {
  static KeptFiles& kept = *new KeptFiles;
  return kept;
}

bool GetStamp(const std::string& host_path, Stamp& stamp) {
  struct stat status;
  if (stat(host_path.c_str(), &status) != 0) return false;
  stamp = {status.st_dev, status.st_ino, static_cast<uint64_t>(status.st_size), status.st_ctim.tv_sec,
           status.st_ctim.tv_nsec};
  return true;
}

// Returns whether a file's stamp can be trusted. The host's change times advance in steps, so a file that has
// just changed may change again unseen.
bool IsSettled(const Stamp& stamp) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  // A change at 10.95 s seen at 11.02 s gives 1000 - 930 = 70 ms, which is not settled yet. A time
  // in the future gives a negative number and is not settled either.
  return (now.tv_sec - stamp.seconds) * 1000 + (now.tv_nsec - stamp.nanoseconds) / 1'000'000 > 100;
}

std::shared_ptr<const Settings> Load(const std::string& host_path) {
  Stamp stamp;
  // The stamp is taken before the reading. If the file changes in between, the kept stamp is the
  // older one, the next comparison fails and the file is read again.
  if (!GetStamp(host_path, stamp)) return nullptr;
  // Held during the reading too, so that threads asking for the same file do not each decode it.
  std::lock_guard lock(Kept().mutex);
  const auto found = Kept().by_path.find(host_path);
  if (found != Kept().by_path.end() && found->second.stamp == stamp) return found->second.settings;
  const bool was_settled = IsSettled(stamp);  // asked before the reading, which may take long
  Content content;
  if (!ReadContent(host_path, content)) return nullptr;
  auto settings = std::make_shared<const Settings>(Decode(content));
  if (was_settled) {
    Kept().by_path[host_path] = {stamp, settings};
  } else {
    // A stamp that is too fresh could hide a second change, so nothing is kept and the next call
    // reads again.
    Kept().by_path.erase(host_path);
  }
  return settings;
}

// ---- Writing

std::u16string_view FirstLine(std::u16string_view text) {
  return text.substr(0, text.find_first_of(u"\r\n"));
}

std::u16string WithValue(const Settings& settings, std::u16string_view section_name, std::u16string_view key,
                         std::u16string_view value) {
  std::u16string text = settings.text;
  const size_t line_feed = text.find(u'\n');
  // The first line feed decides for the whole file. A text without one gets "\r\n".
  const bool has_plain_ends = line_feed != text.npos && (line_feed == 0 || text[line_feed - 1] != u'\r');
  const std::u16string line_end = has_plain_ends ? u"\n" : u"\r\n";

  if (const Setting* setting = settings.Find(section_name, key)) {
    const std::u16string equals = setting->has_equals ? u"" : u"=";
    // Blanks before the value stay, those behind it go: "k= 1  " becomes "k= 22". A line without
    // "=" gets one in front of the value.
    text.replace(setting->value, setting->end - setting->value, equals + std::u16string(value));
    return text;
  }
  std::u16string line(key);
  line.append(u"=").append(value);
  // The section's end lies before its line end, so the new line brings its own in front and the
  // old one closes it.
  if (const Section* section = settings.FindSection(section_name))
    return text.insert(section->end, line_end + line);
  // Keeps the new section's bracket from joining an unfinished last line.
  if (!text.empty() && !text.ends_with(u'\n')) text += line_end;
  return text.append(u"[").append(section_name).append(u"]").append(line_end).append(line).append(line_end);
}

bool WriteNewFile(const std::u16string& path, std::string_view bytes, uint32_t mode) {
  const int descriptor = OpenShared(
      {.path = path, .access = kReading | kWriting, .making = Making::kAlwaysNew, .new_file_mode = mode});
  if (descriptor < 0) return false;
  size_t moved;
  // Fewer bytes than asked for without an error count as a full disk.
  const bool written = WriteDescriptor(descriptor, bytes.data(), bytes.size(), moved) &&
                       (moved == bytes.size() || Fail(kErrorDiskFull));
  // The close stands first so that it also happens after a failed write; its own failure makes the
  // file count as unwritten.
  return CloseDescriptor(descriptor) && written;
}

}  // namespace

uint32_t GetPrivateProfileStringW(const char16_t* section, const char16_t* key, const char16_t* default_text,
                                  char16_t* buffer, uint32_t size, const char16_t* file) {
  const HostPath host = ToHostPath(file, PathUse::kExisting);
  const auto settings = host ? Load(host.path) : nullptr;
  const Setting* setting = settings ? settings->Find(Trim(section), Trim(key)) : nullptr;
  // A missing file, section or key all give the default. A key with an empty value gives the empty
  // value.
  if (!setting) {
    return CopyCut(buffer, size, TrimRight(TextOrEmpty(default_text)));
  }
  return CopyCut(buffer, size, settings->ValueOf(*setting));
}

ProfileSection::ProfileSection(const char16_t* file, std::u16string_view name) {
  const HostPath host = ToHostPath(file, PathUse::kExisting);
  const auto settings = host ? Load(host.path) : nullptr;
  const Section* section = settings ? settings->FindSection(name) : nullptr;
  if (!section) return;
  // Takes a share of the index, which stays whole even when Load keeps a newer one later.
  file_ = settings;
  for (const Setting& setting : settings->settings) {
    // Compares places, not names, so keys under a second section of the same name are left out, as
    // in Settings::Find.
    if (&settings->sections[setting.section] == section)
      values_.emplace_back(setting.key, settings->ValueOf(setting));
  }
}

std::optional<std::u16string_view> ProfileSection::Find(std::u16string_view key) const {
  for (const auto& [name, value] : values_) {
    // The first of equal keys wins. A missing key gives nullopt, which differs from an empty
    // value.
    if (EqualNoCase(name, key)) return value;
  }
  return std::nullopt;
}

std::vector<std::u16string> ListProfileSections(const std::string& host_path) {
  std::vector<std::u16string> names;
  if (const auto settings = Load(host_path))
    for (const Section& section : settings->sections) names.emplace_back(section.name);
  return names;
}

std::u16string ReadProfile(const std::string& host_path, std::u16string_view section,
                           std::u16string_view key) {
  const auto settings = Load(host_path);
  const Setting* setting = settings ? settings->Find(section, key) : nullptr;
  // A missing setting and an empty one look the same to the caller.
  return setting ? std::u16string(settings->ValueOf(*setting)) : std::u16string();
}

bool WritePrivateProfileStringW(const char16_t* section, const char16_t* key, const char16_t* value,
                                const char16_t* file) {
  const std::u16string_view section_name = Trim(section), key_name = Trim(key);
  // A line end in a name would write lines of its own.
  if (FirstLine(section_name) != section_name || FirstLine(key_name) != key_name)
    return Fail(kErrorInvalidParameter);
  HostPath host = ToHostPath(file, PathUse::kNew);
  if (!host) return Fail(host.error);

  // Only one writer at a time works in a folder. The file itself cannot be the lock, since it is replaced.
  const std::string host_folder = HostFolderOf(FollowLinks(host.path));
  const Descriptor folder(open(host_folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!LockOutOthers(folder.value, std::chrono::seconds(10))) return Fail(kErrorSharingViolation);
  host = ToHostPath(file, PathUse::kExisting);  // the writer before may have made it, under another case
  if (!host && host.error != kErrorFileNotFound) return Fail(host.error);
  Content content;
  // Read directly, not through Load, so that the new value is spliced into what the file holds
  // under the lock.
  const bool exists = host && ReadContent(host.path, content);
  // A file that has vanished meanwhile is made anew. After any other failure, going on would
  // replace the old file with a single setting.
  if (host && !exists && GetLastError() != kErrorFileNotFound) return false;
  // The value ends at its first line end, so "1\r\n[x]" writes "1" and cannot add lines.
  const std::u16string text = WithValue(Settings(Decode(content)), section_name, key_name, FirstLine(value));

  // Written under a name of its own first, so a half-written text does not appear under the real
  // one.
  const std::u16string new_file = FullPath(file) + Utf16(NewFileSuffix());
  // Secrets stay private until the new file takes over the rights of the old one.
  if (WriteNewFile(new_file, Encode(text, content), exists ? 0600 : 0666) &&
      ReplaceFileW(file, new_file.c_str()))
    return true;
  // Kept before the clean-up, whose own calls may change the last error.
  const uint32_t error = GetLastError();
  DeleteFileW(new_file.c_str());
  return Fail(error);
}

}  // namespace platform
