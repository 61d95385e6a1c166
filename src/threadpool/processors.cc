/*
 * Counts processors through sysconf and switches them through one-digit files. ProcessorSwitch
 * first takes a snapshot of every state, then switches on what is missing, and restore() writes
 * the snapshot back.
 */
#include "threadpool/processors.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <utility>

namespace lowlux {
namespace {

// sysconf gives -1 on failure, which becomes 0.
int processorCount(int query) { return static_cast<int>(std::max(sysconf(query), 0L)); }

std::FILE* openOnlineFile(const std::string& root, int processor, const char* mode) {
  return std::fopen((root + "/cpu" + std::to_string(processor) + "/online").c_str(), mode);
}

std::optional<bool> readOnline(const std::string& root, int processor) {
  std::FILE* file = openOnlineFile(root, processor, "rt");
  if (!file) return std::nullopt;
  const int digit = std::fgetc(file);
  std::fclose(file);
  if (digit == EOF) return std::nullopt;
  return '1' <= digit && digit <= '9';
}

bool writeOnline(const std::string& root, int processor, bool online) {
  std::FILE* file = openOnlineFile(root, processor, "wt");
  if (!file) return false;
  const bool buffered = std::fputc(online ? '1' : '0', file) != EOF;
  // The digit may leave the buffer only on closing, so a refusal by the kernel can first show
  // here. Closing comes first in the condition so that it happens even after a failed fputc.
  return std::fclose(file) == 0 && buffered;
}

}  // namespace

Processors Processors::ofThisMachine() {
  return {processorCount(_SC_NPROCESSORS_CONF), processorCount(_SC_NPROCESSORS_ONLN),
          "/sys/devices/system/cpu"};
}

void ProcessorSwitch::bringOnline(const Processors& processors) {
  const int count = std::min(processors.configured, kMaxProcessors);
  std::bitset<kMaxProcessors> online;
  for (int n = 0; n < count; ++n) {
    const std::optional<bool> state = readOnline(processors.root, n);
    // Leaves before any member is touched.
    if (!state) return;
    online[n] = *state;
  }
  root_ = processors.root;
  count_ = count;
  wasOnline_ = online;

  int missing = processors.configured - processors.online;
  // Set before the first write, so that restore() also undoes a run that broke off half way.
  if (missing > 0) changed_ = true;
  for (int n = 0; n < count && missing > 0; ++n) {
    if (online[n]) continue;
    if (!writeOnline(root_, n, true)) return;
    --missing;
  }
}

void ProcessorSwitch::restore() {
  if (!std::exchange(changed_, false)) return;
  for (int n = 0; n < count_; ++n) {
    if (!writeOnline(root_, n, wasOnline_[n])) return;
  }
}

}  // namespace lowlux
