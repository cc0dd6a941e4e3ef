// A host in plain C: it declares what it calls.
#include <stdbool.h>
#include <stdint.h>
#include <stdio.h>
#include <string.h>
#include <uchar.h>

void* MisInitTaskH(void* supervisor, const char16_t* settings, void* context);
void MisCleanUpTaskV(uint32_t dying);
uint32_t MemFreeF(void* block);
uint32_t WutMakeDirF(const char16_t* folder);
char16_t* WutDumpStackTraceV(uint32_t skip, uint32_t end);
uint32_t FileCreateOutFileF(const char16_t* path, const void* signature, bool compressed, void** file);
uint32_t FileOpenF(const char16_t* path, const void* signature, bool compressed, void** file);
uint32_t FileCloseFileF(void* file);
uint32_t FileReadNByteF(void* file, void* buffer, uint32_t size);
uint32_t FileWriteNByteF(void* file, const void* data, uint32_t size);
uint32_t FilePutObjectF(uint32_t (*write)(void*, const void*, uint32_t), void* user, const void* value,
                        uint32_t type, uint32_t length);
uint32_t FileGetObjectF(uint32_t (*read)(void*, void*, uint32_t), void* user, void* value, uint32_t type,
                        uint32_t* length, uint32_t maximum);

#define CHECK(condition) \
  if (!(condition)) return printf("failed: %s\n", #condition), false

static bool ValueComesBack(void) {
  enum { kText = 7 };
  void* file;
  char16_t text[13];
  uint32_t length;
  CHECK(WutMakeDirF(u"values") == 0);
  CHECK(FileCreateOutFileF(u"values\\one", "VALUES01", true, &file) == 0);
  CHECK(FilePutObjectF(FileWriteNByteF, file, u"été", kText, 3) == 0);
  CHECK(FileCloseFileF(file) == 0);
  CHECK(FileOpenF(u"values\\one", "VALUES01", true, &file) == 0);
  CHECK(FileGetObjectF(FileReadNByteF, file, text, kText, &length, 12) == 0);
  CHECK(length == 3 && memcmp(text, u"été ", 8) == 0);
  return FileCloseFileF(file) == 0;
}

static bool StackNamesThisLine(void) {
  char16_t* stack = WutDumpStackTraceV(1, 2);
  char place[64], line[256] = "";
  snprintf(place, sizeof place, "() Line #%d of host.c\n", __LINE__ - 2);
  for (size_t i = 0; stack[i] && i < sizeof line - 1; ++i) line[i] = (char)stack[i];
  MemFreeF(stack);
  fputs(line, stdout);
#if __has_include(<backtrace.h>)  // else the library has no reader of debug information
  CHECK(strstr(line, "!StackNamesThisLine +0x"));
  CHECK(strstr(line, place));
#endif
  return true;
}

int main(void) {
  MisInitTaskH(NULL, u"shop.ini", NULL);
  const bool is_good = ValueComesBack() && StackNamesThisLine();
  MisCleanUpTaskV(0);
  return !is_good;
}
