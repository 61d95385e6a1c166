#pragma once

namespace lowlux::test {

// This program replaces operator new and delete, for the library and all threads too. While a
// RefusingHeap lives (one at a time), one request fails. GoogleTest allocates as well: make the
// calls, read the answers below, and check them after the scope.
class RefusingHeap {
 public:
  static constexpr long kNever = -1;

  // Requests are counted from 0.
  explicit RefusingHeap(long refusedRequest = kNever);
  RefusingHeap(const RefusingHeap&) = delete;
  RefusingHeap& operator=(const RefusingHeap&) = delete;
  ~RefusingHeap();

  long requests() const;
  bool hasRefused() const;

  // Blocks taken minus blocks returned since the scope began.
  long liveBlocks() const;

 private:
  const long blocksBefore_;
};

}  // namespace lowlux::test
