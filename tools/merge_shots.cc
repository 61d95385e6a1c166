// merge_shots PICTURE SIDE ISO
//
// Shoots four noisy frames of a picture, scaled to a square of that side, and merges them as a
// capture does. Writes two planes of luma to standard output: the first frame without any noise,
// and the merged one.
#include <cstdio>
#include <stdexcept>
#include <string>

#include "gloaming/control/engine.h"
#include "simulation/picture_files.h"

namespace {

using namespace lowlux;
using namespace gloaming;

constexpr float kBrightestEv = 6;

void write(ConstPlane<u8> plane) {
  for (int y = 0; y < plane.height; ++y) std::fwrite(plane.row(y), 1, plane.width, stdout);
}

// Into the first frame.
void merge(std::vector<simulation::Frame>& frames) {
  std::vector<ImageRecord> records;
  for (simulation::Frame& frame : frames) records.push_back(frame.record());
  GloamingParams params = GloamingGetDefaultParam();
  GloamingSetRefIndex(params, 0);
  GloamingSetDenoiseLevel(params, 10);
  GloamingSetRefineEnable(params, 0);
  GloamingSetPrefilterKind(params, 0);
  GloamingHandle engine;
  if (GloamingCreate(nullptr, engine) || GloamingProcess(*engine, params, records, &records[0])) {
    throw std::runtime_error("cannot merge");
  }
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 4) throw std::runtime_error("usage: merge_shots PICTURE SIDE ISO");
  const int side = std::stoi(arguments[2]);
  const simulation::Scene scene = simulation::sceneFromPicture(arguments[1], side, side);
  write(lumaOf(shootBurst(scene, {kBrightestEv}, 0)[0].record()));

  std::vector frames = shootBurst(scene, std::vector(4, kBrightestEv), std::stoi(arguments[3]));
  merge(frames);
  write(lumaOf(frames[0].record()));
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
