// make_model LAYERS FLOATS IMAGE WEIGHTS
//
// Reads a list of layers (layer_list.h) and a file of little-endian 32-bit floats, and writes the
// image and the weights of that network.
#include <cstdio>
#include <fstream>
#include <stdexcept>
#include <string>

#include "layer_list.h"
#include "vynet/vynet.h"

namespace {

std::ifstream open(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("cannot read " + path);
  return file;
}

// Takes the bytes as they lie, which fits the format on a little-endian host. A last read that
// gets nothing is the normal end; 1 to 3 bytes mean a cut-off float.
std::vector<float> readFloats(const std::string& path) {
  std::ifstream file = open(path);
  std::vector<float> values;
  for (float value; file.read(reinterpret_cast<char*>(&value), sizeof(value));) {
    values.push_back(value);
  }
  if (file.gcount() != 0) throw std::runtime_error(path + " ends inside a float");
  return values;
}

void write(const std::string& path, const std::vector<lowlux::u8>& bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
  // Flushes before the check, because an error in buffered bytes would otherwise surface in the
  // destructor, which reports nothing.
  if (!file.flush()) throw std::runtime_error("cannot write " + path);
}

}  // namespace

int main(int argc, char** argv) {
  using namespace lowlux::vynet;
  if (argc != 5) {
    std::fputs("usage: make_model LAYERS FLOATS IMAGE WEIGHTS\n", stderr);
    return 2;
  }
  try {
    std::ifstream list = open(argv[1]);
    // The temporary floats live until this statement ends, long enough for the view that
    // modelFromList takes. Both outputs are written after it, so a bad list leaves existing files
    // untouched.
    const Model model = modelFromList(list, readFloats(argv[2]));
    write(argv[3], model.image);
    write(argv[4], model.weights);
    std::printf("image %zu, weights %zu, workspace %u bytes\n", model.image.size(),
                model.weights.size(), mf_Vyn_GetSize(model.image.data(), kWorkspaceSize));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "make_model: %s\n", error.what());
    return 1;
  }
}
