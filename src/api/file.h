#pragma once

#include <cstdio>
#include <memory>
#include <string>

namespace lowlux {

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// Null when the file cannot be opened.
inline File openFile(const std::string& path, const char* mode) {
  return File(std::fopen(path.c_str(), mode));
}

// Closes the file and tells whether every write arrived: a full disk may only show now.
[[nodiscard]] inline bool finishWriting(File file) {
  const bool written = !std::ferror(file.get());
  return std::fclose(file.release()) == 0 && written;
}

}  // namespace lowlux
