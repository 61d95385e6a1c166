/*
 * Reads an INI file into a list of sections, lets callers change keys and writes everything back.
 * Load stores the path that Save later writes to, so it has to come first. Parse hands trimmed
 * lines to parseLine, which adds keys to the section opened last. Names are cut the same way for
 * storing and for searching, so an overlong name is found again. Blank lines and comments are not
 * stored, so saving drops them.
 */
#include "api/ini_parser.h"

#include <algorithm>
#include <utility>

#include "api/file.h"

namespace lowlux {
namespace {

constexpr std::size_t kLongestName = 63;
constexpr std::size_t kLongestValue = 1023;
constexpr std::string_view kBlanks = " \t\r\n";

std::string asName(std::string_view text) { return std::string(text.substr(0, kLongestName)); }
std::string asValue(std::string_view text) { return std::string(text.substr(0, kLongestValue)); }

std::string_view trimmed(std::string_view text) {
  const std::size_t first = text.find_first_not_of(kBlanks);
  if (first == text.npos) return {};
  // The text "  a=1" with its line end starts at 2 and ends at 4, which gives 4 + 1 - 2 = 3
  // characters.
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

// With its line end, so empty only at the end of the file.
std::string readLine(std::FILE* file) {
  std::string line;
  while (!line.ends_with('\n')) {
    // Kept as an int so that EOF stays distinct from a byte of 0xFF. A last line without a line
    // end is returned as it is.
    const int next = std::fgetc(file);
    if (next == EOF) break;
    line += static_cast<char>(next);
  }
  return line;
}

bool isEmpty(std::FILE* file) {
  std::fseek(file, 0, SEEK_END);
  const bool empty = std::ftell(file) == 0;
  // Parse must start at the beginning, and where reading starts in "a+" mode differs between C
  // libraries.
  std::rewind(file);
  return empty;
}

}  // namespace

bool MyINIParser::Load(const std::string& path) {
  path_ = path;
  sections_.clear();
  // "a+" creates a missing file but, unlike "w+", keeps what an existing one holds.
  const File file = openFile(path, access_ == Access::kReadOnly ? "r" : "a+");
  return file && (isEmpty(file.get()) || Parse(file.get()));
}

bool MyINIParser::Parse(std::FILE* file) {
  for (std::string line = readLine(file); !line.empty(); line = readLine(file)) {
    if (!parseLine(trimmed(line))) {
      sections_.clear();
      break;
    }
  }
  return !sections_.empty() || access_ == Access::kWritable;
}

bool MyINIParser::parseLine(std::string_view line) {
  if (line.empty() || line.starts_with('#')) return true;
  if (line.starts_with('[')) {
    // The last bracket ends the name, so "[a]b]" is named "a]b"; whatever follows it is ignored.
    const std::size_t end = line.rfind(']');
    if (end == line.npos) return false;
    // A repeated header adds a second section of the same name, and GetSection then finds the
    // first.
    sections_.push_back({asName(line.substr(1, end - 1)), {}});
    return true;
  }
  // Splits at the first equals sign: "a=b=c" gives the key a with the value "b=c". A key before
  // any section is malformed.
  const std::size_t equals = line.find('=');
  if (equals == line.npos || sections_.empty()) return false;
  sections_.back().keys.push_back(
      {asName(trimmed(line.substr(0, equals))), asValue(trimmed(line.substr(equals + 1)))});
  return true;
}

MyINIParser::Section& MyINIParser::GetSection(std::string_view name) {
  const auto found = std::ranges::find(sections_, asName(name), &Section::name);
  // References survive later additions because a std::list does not move its elements.
  return found != sections_.end() ? *found : sections_.emplace_back(Section{asName(name), {}});
}

void MyINIParser::SetValue(Section& section, std::string_view key, std::string_view value) {
  const auto found = std::ranges::find(section.keys, asName(key), &Key::name);
  if (found != section.keys.end()) {
    found->value = asValue(value);
  } else {
    section.keys.push_back({asName(key), asValue(value)});
  }
}

bool MyINIParser::Save() const {
  // Empties the old file at once; binary mode keeps the CR LF pairs exactly as written.
  File file = openFile(path_, "wb");
  if (!file) return false;
  for (const Section& section : sections_) {
    std::fprintf(file.get(), "[%s]\r\n", section.name.c_str());
    for (const Key& key : section.keys) {
      std::fprintf(file.get(), "%s=%s\r\n", key.name.c_str(), key.value.c_str());
    }
  }
  // The single writes go unchecked because the stream remembers an error until finishWriting asks
  // for it.
  return finishWriting(std::move(file));
}

}  // namespace lowlux
