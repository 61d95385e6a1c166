// Protos and weight blobs for tests, written layer by layer.
#pragma once

#include <bit>
#include <cstdio>
#include <string>
#include <vector>

#include "drova/drova.h"

namespace lowlux::drova {

using Floats = std::vector<float>;

// Collects the proto as words and the weights as a blob, side by side. Each call appends, so
// layers must be added in the order in which they are to be recorded, and weights in the order of
// the layers that use them. The build methods only read, so a net can be built and then extended.
class NetBuilder {
 public:
  using Map = PST_DROVAIMG;

  explicit NetBuilder(float framework = 1) : words_{framework, 0, 0, 0, 0, DROVA_PLATFORM_ARM, 0} {}

  // Ids start at 1. They share a word with the role bits, so they have to stay below 0x1000.
  Map newMap(nn::Shape shape, i32 dims = kMap) { return Map::of(shape, dims, ++maps_); }

  // The words by which a record refers to a map.
  static Floats read(const Map& map) { return reference(kRead, map); }
  static Floats written(const Map& map) { return reference(kWritten, map); }

  // Also raises the layer count in the header, which words pushed by hand would not do.
  void record(LayerCode code, const std::vector<Floats>& parts) {
    ++words_[kLayerCountWord];
    words_.push_back(code);
    for (const Floats& part : parts) append(part, words_);
  }

  // The usual record. Where the inputs are counted, the count is the last of `before`.
  Map layer(LayerCode code, const Floats& before, const std::vector<Map>& inputs, const Map& out,
            const Floats& after = {}) {
    Floats references;
    for (const Map& in : inputs) append(read(in), references);
    record(code, {before, references, written(out), after});
    return out;
  }

  Map input(std::string name, nn::Shape shape) {
    const Map map = layer(DROVA_LAYER_INPIMG, {}, {}, newMap(shape));
    inputs_.push_back({map.iImgID, std::move(name)});
    return map;
  }

  void output(std::string name, const Map& map) {
    *std::find(words_.rbegin(), words_.rend(), written(map).front()) += DROVA_IMG_NET_OUTPUT;
    outputs_.push_back({map.iImgID, std::move(name)});
  }

  // Of an odd side, with zeros around the map, and a channel for each bias.
  Map convolution(const Map& in, int side, const Floats& weights, const Floats& biases) {
    const float k = side;
    // Whole division: a side of 3 gives 1 and a side of 5 gives 2, which keeps height and width.
    const float pad = side / 2;
    // Weights go into the blob before biases.
    kernel(weights);
    list(biases);
    return layer(DROVA_LAYER_CONV, {k, k, 1, 1, 1, 1, 1, 1, pad, pad, pad, pad, 0, 1, 0, 0}, {in},
                 newMap({int(biases.size()), in.iImgHgt, in.iImgWth}));
  }

  Map concat(const Map& first, const Map& second) {
    const Map out = newMap({first.iImgChnl + second.iImgChnl, first.iImgHgt, first.iImgWth});
    // The 2 counts the inputs, and 768 joins them along the channels.
    return layer(DROVA_LAYER_CONCAT, {2}, {first, second}, out, {768});
  }

  // These add to the blob.
  void values(const Floats& values) { append(values, weights_); }
  void list(const Floats& values) {
    // The blob holds the count as the bits of an i32, unlike the proto, where numbers are plain
    // float values.
    weights_.push_back(std::bit_cast<float>(i32(values.size())));
    append(values, weights_);
  }
  void kernel(const Floats& values, u32 encoding = 0) {
    weights_.push_back(std::bit_cast<float>(encoding));
    list(values);
  }

  Floats proto() const {
    Floats words = words_;
    words.push_back(DROVA_PROTO_LAYER_END);
    // Each table is a count followed by its entries, inputs first.
    for (const std::vector<NameID>& table : {inputs_, outputs_}) {
      words.push_back(table.size());
      for (auto [id, name] : table) {
        words.push_back(id);
        // Names are filled up with spaces, or cut, to 20 characters. Two share a word, the first
        // in the low byte: "in" begins with 0x6E69, or 28265. The loop works on a copy, so the
        // stored name keeps its length.
        name.resize(20, ' ');
        for (int i = 0; i < 20; i += 2) words.push_back(name[i] | name[i + 1] << 8);
      }
    }
    return words;
  }

  std::vector<u8> blob() const {
    const u8* bytes = reinterpret_cast<const u8*>(weights_.data());
    return {bytes, bytes + weights_.size() * sizeof(float)};
  }

  SuperNet build(const std::vector<PST_DROVAINPIMGINF>& inputs) const {
    return dvSuperNetInit(std::array{PST_DROVASUPERNETINF{proto(), blob(), inputs}});
  }

 private:
  static constexpr int kLayerCountWord = 6;
  static constexpr u32 kRead = 0x88000;
  static constexpr u32 kWritten = 0x77000;

  static Floats reference(u32 role, const Map& map) {
    // The role and id stay far below 2^24, so a float holds them exactly.
    return {float(role | map.iImgID), float(map.iImgDims), float(map.iImgChnl), float(map.iImgHgt),
            float(map.iImgWth)};
  }
  static void append(const Floats& from, Floats& to) {
    for (const float value : from) to.push_back(value);
  }

  Floats words_;
  Floats weights_;
  std::vector<NameID> inputs_;
  std::vector<NameID> outputs_;
  u32 maps_ = 0;
};

// While it lives the log goes nowhere. The sanitizers write past the stream and are still heard.
class MutedLog {
 public:
  MutedLog() : usual_(std::exchange(stderr, std::fopen("/dev/null", "w"))) {}
  MutedLog(const MutedLog&) = delete;
  MutedLog& operator=(const MutedLog&) = delete;
  // The usual stream is back in place before the other one is closed, so stderr does not point to
  // a closed file.
  ~MutedLog() { std::fclose(std::exchange(stderr, usual_)); }

 private:
  std::FILE* usual_;
};

}  // namespace lowlux::drova
