// run_networks FRAME.nv21 WIDTH HEIGHT FOLDER
//
// Runs each compiled-in network on the whole frame, through the library's own input preparation,
// and writes what went in and what came out to FOLDER/NAME.in and NAME.out, as 32-bit floats.
#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

#include "drova/mask/nn_model.h"
#include "facedetect/detection.h"

namespace lowlux {
namespace {

// `what` completes the sentence after "cannot", so callers pass a verb phrase such as "write a
// result".
void require(bool holds, const std::string& what) {
  if (!holds) throw std::runtime_error("cannot " + what);
}

void write(std::ofstream& file, std::span<const float> values) {
  file.write(reinterpret_cast<const char*>(values.data()), values.size_bytes());
  // Flushing brings a late write error to light here. A file that could not be opened fails here
  // too, as its stream is already in a failed state.
  require(file.flush().good(), "write a result");
}

void runFaceNetwork(const facedetect::FaceNetConfig& config, const ImageRecord& frame,
                    const std::string& stem) {
  using namespace facedetect;
  VynetNetHolder holder;
  require(VynetNetHolderCreate(nullptr, config, holder) == kOk, "create " + stem);
  const FaceRect whole{0, 0, frame.i32Width, frame.i32Height};
  cropToInput(frame, FaceBox::of(whole), CropRotation::kNone, holder);
  std::ofstream in(stem + ".in", std::ios::binary), out(stem + ".out", std::ios::binary);
  // Written and flushed before the run, so the input can still be inspected if the run fails.
  write(in, holder.input.values);
  require(VynetNetHolderRun(holder) == kOk, "run " + stem);
  // The outputs follow one another in the holder's order, with no shapes or separators between
  // them.
  for (const FaceTensor& output : holder.outputs) write(out, output.values);
}

void runPremask(const ImageRecord& frame, const std::string& stem) {
  using namespace drova;
  std::unique_ptr<NnModelContext> model;
  require(NnModelCreate(nullptr, kPremaskModel, NnModelGetInitFunc(), model) == kOk,
          "create " + stem);
  const i64 area = model->config.size.area();
  std::vector<u8> pixels(kColours * area);
  std::vector<float> planes(pixels.size()), classes(model->config.channels * area);
  // The && keeps the network from running on pixels whose preparation failed. Either failure is
  // reported as "run".
  require(NnModelPrepareInput(frame, std::nullopt, 0, *model, pixels.data()) == kOk &&
              NnModelRun(*model, pixels.data(), classes.data()) == kOk,
          "run " + stem);
  // Turns interleaved pixels into one plane per colour. With 3 colours and an area of 4, i = 7 is
  // colour 1 of pixel 2 and lands at 1 * 4 + 2 = 6.
  for (i64 i = 0; i < std::ssize(pixels); ++i) {
    planes[i % kColours * area + i / kColours] = pixels[i];
  }
  std::ofstream in(stem + ".in", std::ios::binary), out(stem + ".out", std::ios::binary);
  write(in, planes);
  write(out, classes);
}

void runAll(const std::string& path, int width, int height, const std::string& folder) {
  using namespace facedetect;
  std::ifstream file(path, std::ios::binary);
  std::vector<u8> bytes(std::istreambuf_iterator<char>(file), {});
  const i64 area = Size{width, height}.area();
  // NV21 has a full luma plane and half as many chroma bytes: 640 x 480 needs 307200 * 3 / 2 =
  // 460800. An unreadable file yields no bytes and is rejected here for any real size.
  require(std::ssize(bytes) == area * 3 / 2, "read a frame of that size");
  // The record points into `bytes`, which must outlive it. Chroma starts right after luma and has
  // the same stride, since each row holds width / 2 pairs.
  const ImageRecord frame{
      kNv21, width, height, {bytes.data(), bytes.data() + area}, {width, width}};
  require(FaceDetectorCheckImage(frame) == kOk, "use a frame of that size");

  const FaceModels models = builtInModels();
  runFaceNetwork(FaceDetectorNetConfig(models.detector).net, frame, folder + "/detector");
  runFaceNetwork(FaceLandmarkNetConfig(models.landmarks), frame, folder + "/landmarks");
  runFaceNetwork(FaceVerifyNetConfig(models.verifier), frame, folder + "/verifier");
  runPremask(frame, folder + "/premask");
}

}  // namespace
}  // namespace lowlux

int main(int argc, char** argv) {
  if (argc != 5) {
    std::fputs("usage: run_networks FRAME.nv21 WIDTH HEIGHT FOLDER\n", stderr);
    return 2;
  }
  try {
    // std::stoi throws on text that is not a number, which ends in the handler below like any
    // other failure.
    lowlux::runAll(argv[1], std::stoi(argv[2]), std::stoi(argv[3]), argv[4]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "run_networks: %s\n", error.what());
    return 1;
  }
}
