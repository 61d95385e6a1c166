// The whole capture, stage by stage, beside copying all its frames once.
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

#include "api/tuning.h"
#include "base/memory/arena.h"
#include "base/memory/memory_pool.h"
#include "base/parallel.h"
#include "harness.h"
#include "pipelines/stages.h"
#include "placement.h"
#include "simulation/camera.h"

namespace lowlux::bench {
namespace {

constexpr std::size_t kPoolSize = 300 << 20;

struct Setting {
  const char* name;
  const PipelineTraits& traits;
  u32 mode;
  int iso;
  int blockDenoiseSigma;
};

// No tuning row of pipeline B turns the block denoiser on, so the last setting does.
constexpr Setting kSettings[] = {
    {"capture A", kPipelineA, 1, 800, 0},
    {"capture A, block denoiser on", kPipelineA, 1, 1600, 1},
    {"capture B", kPipelineB, 0, 800, 0},
    {"capture B, block denoiser on", kPipelineB, 0, 1600, 1},
};

std::vector<simulation::Frame> shootStreet(const std::vector<float>& evs, bool withPerson) {
  const auto [width, height] = kFullSize;
  simulation::Scene street = simulation::nightScene(width, height);
  if (withPerson) addPerson(street, simulation::passerBy(width, height));
  return shootBurst(street, evs, 800);
}

// A capture overwrites its frames, so each run gets copies.
class Session {
 public:
  Session(std::vector<float> evs, bool withPerson)
      : withPerson_(withPerson),
        evs_(std::move(evs)),
        shots_(shootStreet(evs_, withPerson)),
        frames_(shots_),
        picture_(kFullSize.width, kFullSize.height),
        pool_(std::in_place, nullptr, kPoolSize) {}

  void copyFrames() { std::ranges::copy(shots_, frames_.begin()); }
  // Its pages are new to the process, like those of a new handle.
  void renewPool() { pool_.emplace(nullptr, kPoolSize); }
  double peakMegabytes() const {
    return static_cast<const Arena*>(pool_->manager())->peakBytes() / double(1 << 20);
  }

  // Lowers each stage's timing to what it took in this run.
  void capture(const Setting& setting, std::vector<Timing>& best) {
    FrameList list;
    for (simulation::Frame& frame : frames_) {
      list.evComp[list.count] = evs_[list.count];
      list.frames[list.count++] = frame.record();
    }
    CoreParams params = GetDefaultTuning(setting.iso, setting.mode, 2, 0).params;
    params.lBlockDenoiseSigma = setting.blockDenoiseSigma;
    const std::optional face{OrientationCode::k0};
    Capture capture(pool_->manager(), setting.traits, list, picture_.record(), params,
                    withPerson_ ? face : std::nullopt);

    std::size_t index = 0;
    auto start = std::chrono::steady_clock::now();
    const auto noteTime = [&](const Stage& stage) {
      const auto now = std::chrono::steady_clock::now();
      const std::chrono::duration<double, std::milli> took = now - std::exchange(start, now);
      if (index == best.size()) best.push_back({std::string("  ") + stage.name, INFINITY});
      best[index].milliseconds = std::min(best[index].milliseconds, took.count());
      ++index;
    };
    if (runStages(capture, noteTime) != kOk || capture.hasPerson() != withPerson_) std::abort();
  }

 private:
  bool withPerson_;
  std::vector<float> evs_;
  std::vector<simulation::Frame> shots_;
  std::vector<simulation::Frame> frames_;
  simulation::Frame picture_;
  std::optional<MemoryPool> pool_;
};

void timeCaptures(bool withPerson, double goal) {
  Session session(simulation::kUsualEvs, withPerson);
  const Timing copy = measure("copying the 8 frames", [&] { session.copyFrames(); });
  for (const Setting& setting : kSettings) {
    std::vector<Timing> stages;
    const Timing whole = measure(
        setting.name + std::string(withPerson ? ", a face" : ""),
        [&] { session.capture(setting, stages); }, [&] { session.copyFrames(); });
    report(whole, copy, goal);
    std::vector<Timing> firstStages;
    const Timing first = measure(
        "  the first of a handle", [&] { session.capture(setting, firstStages); },
        [&] {
          session.copyFrames();
          session.renewPool();
        });
    report(first, whole, 1.2);
    for (const Timing& stage : stages) report(stage, copy);
  }
  std::fprintf(table(), "pool's peak with 8 frames: %.0f of 300 MB\n", session.peakMegabytes());
}

BENCHMARK(capture) { timeCaptures(false, 40); }
BENCHMARK(captureWithFace) { timeCaptures(true, 60); }

// Phones have slow processors beside fast ones. Here a real-time thread takes most of the time of
// one processor, and each of the capture's threads is tied to one: otherwise the system would move
// it away from the slow one.
BENCHMARK(captureBesideASlowProcessor) {
  Session session(simulation::kUsualEvs, false);
  const auto timeOn = [&](const char* name, int processors, const Setting& setting) {
    const WorkerBudget budget(processors);
    const OneThreadPerProcessor placement(processors);
    std::vector<Timing> stages;
    return measure(
        std::string(setting.name) + name, [&] { session.capture(setting, stages); },
        [&] { session.copyFrames(); });
  };
  for (const Setting& setting : {kSettings[0], kSettings[2]}) {
    const Timing three = timeOn(" on three", 3, setting);
    const SlowProcessor slow(3);
    report(timeOn(" on three and a slow one", 4, setting), three, 1);
  }
}

// The frames of the highest EV are merged into one, and each of the others goes through the later
// stages. So both the fewest and the most merged frames are measured.
BENCHMARK(memoryOf20Frames) {
  for (const int merged : {2, 12}) {
    std::vector<float> evs;
    for (int i = 0; i < kMaxFrames; ++i)
      evs.push_back(6 - 1.5f * std::max(kMaxFrames - merged - i, 0));
    Session session(evs, true);
    std::vector<Timing> stages;
    const std::size_t heap = heapPeakOf([&] {
      for (const Setting& setting : kSettings) {
        session.copyFrames();
        session.capture(setting, stages);
      }
    });
    std::fprintf(table(),
                 "20 frames, %d merged, a face: %.0f MB of pool and %zu of heap; goal 300\n",
                 merged, session.peakMegabytes(), heap >> 20);
  }
}

}  // namespace
}  // namespace lowlux::bench
