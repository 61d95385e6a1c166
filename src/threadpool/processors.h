// The machine's processors, and switching on those that the kernel has put to sleep.
#pragma once

#include <bitset>
#include <string>

namespace lowlux {

// Processors beyond these are neither used nor switched.
inline constexpr int kMaxProcessors = 16;

struct Processors {
  int configured = 0;
  int online = 0;
  std::string root;  // processor n is switched by the file <root>/cpu<n>/online

  static Processors ofThisMachine();
};

// Brings offline processors online and remembers how to put them back. Few processes are allowed
// to, so the first file that cannot be read or written quietly ends either operation.
class ProcessorSwitch {
 public:
  // Writes nothing unless the state of every processor could be read.
  void bringOnline(const Processors& processors);
  // Does nothing unless bringOnline found processors missing.
  void restore();

 private:
  std::string root_;
  int count_ = 0;
  std::bitset<kMaxProcessors> wasOnline_;
  bool changed_ = false;
};

}  // namespace lowlux
