/*
 * Gives a test its own folder on disk, and reads the files in it back into memory so that they can
 * be compared as strings.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>

namespace lowlux::test {

// A fresh folder that goes with all its files.
class TempFolder {
 public:
  // mkdtemp replaces the X's in path_ itself, so path() gives the real name from here on.
  TempFolder() { EXPECT_NE(mkdtemp(path_.data()), nullptr); }
  // A copy would remove the folder while the other object still uses it.
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;
  ~TempFolder() { std::filesystem::remove_all(path_); }

  const std::string& path() const { return path_; }

  // Contents by name.
  std::map<std::string, std::string> files() const {
    std::map<std::string, std::string> all;
    for (const auto& entry : std::filesystem::directory_iterator(path_)) {
      std::ifstream file(entry.path(), std::ios::binary);
      all[entry.path().filename()] = {std::istreambuf_iterator(file), {}};
    }
    return all;
  }

 private:
  std::string path_ = testing::TempDir() + "lowlux-XXXXXX";
};

}  // namespace lowlux::test
