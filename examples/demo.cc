// Uses the library as a camera process does, on a burst from a simulated camera.
//
//   demo [--mode 0|1|2] [--iso N] [--out FOLDER] [PICTURE]
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include "lowlux.h"
#include "simulation/camera.h"
#include "simulation/picture_files.h"

namespace {

using simulation::Frame;

constexpr int kWidth = 4000;
constexpr int kHeight = 3000;
constexpr int kNormalExposure = 3;  // the frame with EV 0

// An empty picture name selects the drawn street scene.
struct Options {
  int mode = 1;
  int iso = 1600;
  std::string folder = "demo-output";
  std::string picture;
};

// All there is to integrating the library. A camera keeps its handle for many captures.
int32_t capture(const Options& options, std::vector<Frame>& burst, Frame& picture) {
  InputFrameList frames{};
  frames.mInputFrameNum = static_cast<int32_t>(burst.size());
  for (size_t i = 0; i < burst.size(); ++i) {
    // The records point into the burst and the output picture, so both must outlive the call to
    // CRV_LX_Process.
    frames.frames[i] = burst[i].record();
    // The same list in the same order was given to shootBurst, so each value describes the frame
    // beside it.
    frames.fEvCompVal[i] = simulation::kUsualEvs[i];
  }
  ImageRecord output = picture.record();
  int reserved = 0;

  ApiHandle* handle = nullptr;
  int32_t result = CRV_LX_Init(options.mode, &handle);
  if (result != CRV_LX_OK) return result;
  result = CRV_LX_Process(handle, options.iso, &frames, &output, &reserved);
  // Runs whether or not processing succeeded, so the handle is released before the result goes
  // back.
  CRV_LX_Uninit(&handle);
  return result;
}

simulation::Scene sceneOf(const Options& options) {
  if (!options.picture.empty())
    return simulation::sceneFromPicture(options.picture, kWidth, kHeight);
  simulation::Scene street = simulation::nightScene(kWidth, kHeight);
  simulation::addPerson(street, simulation::passerBy(kWidth, kHeight));
  return street;
}

// The library writes diagnostics to standard output. Sends that to a file, and gives the terminal.
std::FILE* divertDiagnostics(const std::string& path) {
  // The duplicate keeps leading to the terminal after freopen has pointed stdout elsewhere. If dup
  // fails, fdopen gets -1 and returns null, which the next check catches.
  std::FILE* terminal = fdopen(dup(STDOUT_FILENO), "w");
  if (!terminal || !std::freopen(path.c_str(), "w", stdout))
    throw std::runtime_error("cannot write " + path);
  return terminal;
}

void show(std::FILE* terminal, Frame& frame, const std::string& path) {
  simulation::writePng(frame, path);
  const auto [brightness, noise] = simulation::judge(frame);
  // Noise is also given relative to the brightness, so that pictures of different brightness can
  // be compared: 2 levels at a brightness of 80 are 2.5 %.
  std::fprintf(terminal, "%s: brightness %.1f, noise %.2f levels (%.1f %% of the brightness)\n",
               path.c_str(), brightness, noise, 100 * noise / brightness);
}

// Later words override earlier ones, so the last picture named wins. A number that stoi cannot
// read throws, and main reports it.
Options parse(const std::vector<std::string>& words) {
  Options options;
  for (size_t i = 0; i < words.size(); ++i) {
    // An option at the very end has no value. It then matches none of the named cases, starts with
    // a dash, and ends in the usage message.
    const bool hasValue = i + 1 < words.size();
    if (words[i] == "--mode" && hasValue) {
      options.mode = std::stoi(words[++i]);
    } else if (words[i] == "--iso" && hasValue) {
      options.iso = std::stoi(words[++i]);
    } else if (words[i] == "--out" && hasValue) {
      options.folder = words[++i];
    } else if (!words[i].starts_with("-")) {
      options.picture = words[i];
    } else {
      throw std::runtime_error("options are [--mode 0|1|2] [--iso N] [--out FOLDER] [PICTURE]");
    }
  }
  // The simulated sensor takes its gain from the ISO, and zero would mean a picture without noise.
  if (options.iso < 1) throw std::runtime_error("the ISO must be positive");
  return options;
}

}  // namespace

int main(int argc, char** argv) try {
  const Options options = parse({argv + 1, argv + argc});
  // Must come before the diversion, which opens a file in this folder.
  std::filesystem::create_directories(options.folder);
  std::FILE* const terminal = divertDiagnostics(options.folder + "/diagnostics.txt");
  std::fprintf(terminal, "%s, mode %d, ISO %d\n", CRV_LX_GetVersion()->version, options.mode,
               options.iso);

  std::vector<Frame> burst =
      simulation::shootBurst(sceneOf(options), simulation::kUsualEvs, options.iso);
  Frame input = burst[kNormalExposure];  // a copy: the capture overwrites the burst
  Frame picture(kWidth, kHeight);

  // The clock covers creating and releasing the handle as well as the processing, but not the
  // simulation of the burst.
  const auto start = std::chrono::steady_clock::now();
  const int32_t result = capture(options, burst, picture);
  const std::chrono::duration<double, std::milli> wait = std::chrono::steady_clock::now() - start;
  if (result != CRV_LX_OK) throw std::runtime_error("no picture: result " + std::to_string(result));

  std::fprintf(terminal, "%zu frames of %d x %d took %.0f ms\n", burst.size(), kWidth, kHeight,
               wait.count());
  show(terminal, input, options.folder + "/input.png");
  show(terminal, picture, options.folder + "/result.png");
} catch (const std::exception& failure) {
  std::fprintf(stderr, "demo: %s\n", failure.what());
  return 1;
}
