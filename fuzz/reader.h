// A reader of files that others can write, for libFuzzer. Each source of this folder but main.cpp is a fuzzer
// of its own, and defines MakeReader.
#pragma once

#include <memory>
#include <string>
#include <vector>

class Reader {
 public:
  virtual ~Reader() = default;
  virtual std::vector<std::string> Seeds() = 0;  // written by the kernel itself; called once, before all else
  // Reads a file of these bytes, and leaves no state that would change what the next call does.
  virtual void Read(const std::string& bytes) = 0;
};

std::unique_ptr<Reader> MakeReader();
