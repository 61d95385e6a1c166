#pragma once

#include <cstdio>
#include <list>
#include <string>
#include <string_view>
#include <vector>

namespace lowlux {

// An INI file in memory. Sections and keys keep the order in which they were added; names are cut
// to 63 characters, values to 1023.
class MyINIParser {
 public:
  enum class Access { kWritable, kReadOnly };

  struct Key {
    std::string name;
    std::string value;
  };
  struct Section {
    std::string name;
    std::vector<Key> keys;
  };

  explicit MyINIParser(Access access = Access::kWritable) : access_(access) {}

  // Reads the file; a writable object creates a missing one. False when it cannot be opened or
  // Parse fails. A file of no bytes counts as loaded.
  [[nodiscard]] bool Load(const std::string& path);

  // Skips blank lines and those that start with '#'. One malformed line discards everything.
  // Ending up without a section is a failure for a read-only object only.
  [[nodiscard]] bool Parse(std::FILE* file);

  // The first section of that name, appended when there is none. The reference stays valid when
  // others are added.
  Section& GetSection(std::string_view name);

  // Replaces the key's value in place, or appends the key.
  static void SetValue(Section& section, std::string_view key, std::string_view value);

  // Writes the loaded path anew, with CR LF line ends. False unless all of it was written.
  bool Save() const;

 private:
  bool parseLine(std::string_view line);

  Access access_;
  std::string path_;
  std::list<Section> sections_;
};

}  // namespace lowlux
