/*
 * Checks that a pool switches on missing processors and puts them back, using a temporary folder
 * instead of the real system. Each case writes a string of states as small files, lets the pool
 * work on them, and reads the folder back as a string.
 */
#include "threadpool/processors.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "threadpool/thread_pool.h"

namespace lowlux {
namespace {

namespace fs = std::filesystem;

// A folder like the kernel's, written as one character per processor; '-' has no file.
class ProcessorFiles : public testing::Test {
 protected:
  ~ProcessorFiles() override { fs::remove_all(root_); }

  void write(const std::string& states) const {
    // Removes the previous case first, or leftovers of a longer one would be read as well.
    fs::remove_all(root_);
    for (std::size_t n = 0; n < states.size(); ++n) {
      // The folder exists even for '-', so that read can tell a missing file from the end.
      fs::create_directories(fileOf(n).parent_path());
      if (states[n] != '-') std::ofstream(fileOf(n)) << states[n] << '\n';
    }
  }

  std::string read() const {
    std::string states;
    while (fs::exists(fileOf(states.size()).parent_path())) {
      // Stays '-' if the file cannot be opened.
      char state = '-';
      std::ifstream(fileOf(states.size())) >> state;
      states += state;
    }
    return states;
  }

  fs::path fileOf(std::size_t n) const { return root_ / ("cpu" + std::to_string(n)) / "online"; }

  // The process id keeps test processes that run side by side apart.
  const fs::path root_ = testing::TempDir() + "processors" + std::to_string(getpid());
};

TEST_F(ProcessorFiles, MissingProcessorsAreSwitchedOnAndPutBack) {
  // In the second case 8 - 6 = 2 are missing, so the first two that are off come on. In the last,
  // processors 16 and 17 stay off although three are missing.
  const struct {
    std::string before;
    int online;
    std::string during;
    bool restores;
  } cases[] = {
      {"11011011", 6, "11111111", true},
      {"10001111", 6, "11101111", true},  // no more than are said to be missing
      {"1111", 4, "1111", false},
      {"10-0", 2, "10-0", false},
      {"011111111111111100", 15, "111111111111111100", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.before);
    const int count = static_cast<int>(c.before.size());
    const OwnedThreadPool pool = ThreadPool_Create(1);
    write(c.before);
    ThreadPool_BringCpusOnline(*pool, {count, c.online, root_});
    EXPECT_EQ(read(), c.during);

    const std::string allOff(count, '0');
    if (c.restores) {
      ThreadPool_RestoreCpus(*pool);
      EXPECT_EQ(read(), c.before);
    }
    write(allOff);
    ThreadPool_RestoreCpus(*pool);
    EXPECT_EQ(read(), allOff) << "there was nothing left to restore";
  }
}

}  // namespace
}  // namespace lowlux
