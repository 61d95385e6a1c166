/*
 * Checks the parser by writing a text to a file, loading it, saving it and comparing the bytes.
 * Saving goes back to the path given to Load, and normalises the text: comments, blank lines and
 * outer spaces go, and lines end in CR LF.
 */
#include "api/ini_parser.h"

#include "api/temp_folder.h"

namespace lowlux::test {
namespace {

class Ini : public testing::Test {
 protected:
  std::string saved(const MyINIParser& ini) {
    EXPECT_TRUE(ini.Save());
    return folder_.files()["file"];
  }

  TempFolder folder_;
  const std::string path_ = folder_.path() + "/file";
};

// One bad line, such as a key before the first section or an unclosed bracket, discards the sound
// lines too.
TEST_F(Ini, KeepsWhatIsWellFormedAndNothingOfAFileThatIsNot) {
  const std::pair<const char*, std::string> kCases[] = {
      {"# note\n\n [a]b] \r\n\tk = v=w \n[a]\nempty=", "[a]b]\r\nk=v=w\r\n[a]\r\nempty=\r\n"},
      {"k=v\n[a]\n", ""},
      {"[a]\nk=v\n[b\n", ""},
      {"[a]\nword\n[b]\n", ""},
      {"# note\n", ""},
  };
  for (const auto& [text, kept] : kCases) {
    SCOPED_TRACE(text);
    // The temporary stream closes at the end of this statement, so the text is on disk before Load
    // reads it.
    std::ofstream(path_) << text;
    // Read-only access reports a file that yields nothing, while the default access starts empty
    // and succeeds.
    EXPECT_EQ(MyINIParser(MyINIParser::Access::kReadOnly).Load(path_), !kept.empty());
    MyINIParser ini;
    EXPECT_TRUE(ini.Load(path_));
    EXPECT_EQ(saved(ini), kept);
  }
}

TEST_F(Ini, ReplacesValuesInPlace) {
  std::ofstream(path_) << "[a]\nx=1\ny=2\n[b]\n";
  MyINIParser ini;
  ASSERT_TRUE(ini.Load(path_));
  ini.SetValue(ini.GetSection("a"), "x", "3");
  ini.SetValue(ini.GetSection("c"), "x", "4");
  EXPECT_EQ(saved(ini), "[a]\r\nx=3\r\ny=2\r\n[b]\r\n[c]\r\nx=4\r\n");
}

TEST_F(Ini, LongestLinesStayWholeAndLoadAgain) {
  const std::string text(2000, 'x');
  const std::string name = text.substr(0, 63);
  // The second pass sets nothing: it must read back a line of 63 + 1 + 1023 characters uncut.
  for (int pass = 0; pass < 2; ++pass) {
    MyINIParser ini;
    ASSERT_TRUE(ini.Load(path_));
    if (pass == 0) ini.SetValue(ini.GetSection(text), text, text);
    EXPECT_EQ(saved(ini), "[" + name + "]\r\n" + name + "=" + text.substr(0, 1023) + "\r\n");
  }
}

TEST_F(Ini, ReportsAMissingFileAndAFullDisk) {
  EXPECT_FALSE(MyINIParser(MyINIParser::Access::kReadOnly).Load(path_));
  MyINIParser ini;
  EXPECT_FALSE(ini.Load(path_ + "/missing/file"));
  EXPECT_FALSE(ini.Save());

  // This device can be opened, but writes to it fail for lack of space.
  ASSERT_TRUE(ini.Load("/dev/full"));
  ini.GetSection("a");
  EXPECT_FALSE(ini.Save());
}

}  // namespace
}  // namespace lowlux::test
