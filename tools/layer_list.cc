/*
 * Turns a text list of layers into a model, one line at a time. Line splits the text into a kind,
 * names, settings and an activation; ListReader looks up the named inputs, takes what the layer
 * needs from the line and from the front of the weights, and hands both to the ModelBuilder.
 * Whatever is taken is also removed, so leftovers in a line or in the weights are found and
 * reported. Since the weights carry no names, the order of the lines decides which layer gets
 * which floats.
 */
#include "layer_list.h"

#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>

namespace lowlux::vynet {
namespace {

[[noreturn]] void complain(const std::string& text) { throw std::runtime_error(text); }

// The words of a line.
class Line {
 public:
  // A word with an equals sign is a setting, and the last one wins when a key is repeated.
  // Activation words are recognised before names, so no layer can be called relu. A line that is
  // blank or all comment leaves kind empty.
  explicit Line(const std::string& text) {
    const std::map<std::string, FusedActivation> activations = {
        {"relu", kFusedRelu}, {"relu6", kFusedRelu6}, {"prelu", kFusedPRelu}};
    std::istringstream stream(text.substr(0, text.find('#')));
    stream >> kind;
    for (std::string word; stream >> word;) {
      if (const std::size_t equals = word.find('='); equals != std::string::npos) {
        settings_[word.substr(0, equals)] = std::stoi(word.substr(equals + 1));
      } else if (activations.contains(word)) {
        activation_ = activations.at(word);
      } else {
        names.push_back(word);
      }
    }
  }

  // Removes the setting, so that expectAllTaken can tell which ones no layer asked for. The lower
  // limit, 0 for pad and 1 for the rest, applies to what the line says and not to the fallback:
  // pooling uses a fallback of 0 that nobody can write as kernel=0.
  int take(const std::string& key, std::optional<int> fallback = {}) {
    const auto setting = settings_.extract(key);
    if (!setting && !fallback) complain(key + " is missing");
    if (setting && setting.mapped() < (key == "pad" ? 0 : 1)) complain(key + " is too small");
    return setting ? setting.mapped() : *fallback;
  }
  HeightWidth takeSquare(const std::string& key, int fallback) {
    const int side = take(key, fallback);
    return {side, side};
  }
  nn::Pads takePads() {
    const int pad = take("pad", 0);
    return {pad, pad, pad, pad};
  }
  // Clears the activation as it is read; one that is still there at the end was given to a layer
  // that has none.
  FusedActivation takeActivation() { return std::exchange(activation_, kFusedNone); }

  void expectAllTaken() const {
    if (!settings_.empty()) complain(kind + " has no " + settings_.begin()->first);
    if (activation_ != kFusedNone) complain(kind + " has no activation");
  }

  std::string kind;
  std::vector<std::string> names;

 private:
  std::map<std::string, int> settings_;
  FusedActivation activation_ = kFusedNone;
};

class ListReader {
 public:
  explicit ListReader(std::span<const float> weights) : weights_(weights) {}

  // Takes the line by value because building the layer uses it up.
  void read(Line line) {
    if (line.kind.empty()) return;
    if (line.names.empty()) complain("a name is missing");
    if (line.kind == "output") {
      for (const std::string& name : line.names) builder_.output(valueOf(name));
    } else {
      // The inputs are looked up before the name is assigned, which is what lets "add x x x" read
      // the old x and then replace it.
      const Value value = layer(line);
      values_[line.names.front()] = value;
    }
    // Has to come last, when the layer has taken all it knows.
    line.expectAllTaken();
  }

  Model finish() {
    if (!weights_.empty()) complain(std::to_string(weights_.size()) + " weights are left over");
    return builder_.finish();
  }

 private:
  // Adds the layer to the builder and returns its output. The first name is the layer's own and
  // read has made sure that it exists, so the inputs start at index 1.
  Value layer(Line& line) {
    if (line.kind == "input") {
      return builder_.input({1, line.take("channels"), line.take("height"), line.take("width")});
    }
    std::vector<Value> from;
    for (const std::string& name : std::span(line.names).subspan(1)) from.push_back(valueOf(name));
    const bool joins = line.kind == "add" || line.kind == "concat";
    // The count is checked before the kind, so from[0] exists for the single-input layers below.
    if (joins ? from.size() < 2 : from.size() != 1) complain("wrong number of inputs");

    if (line.kind == "conv") return convolution(line, from[0]);
    if (line.kind == "dense") return dense(line, from[0]);
    if (line.kind == "add") return join<EltwiseParams>(line, OpType::kEltwise, from);
    if (line.kind == "concat") return join<ConcatParams>(line, OpType::kConcat, from);
    if (line.kind == "maxpool") return pooling(line, from[0], VYN_POOLMETHOD_MAX);
    if (line.kind == "avgpool") return pooling(line, from[0], VYN_POOLMETHOD_AVE);
    if (line.kind == "softmax") return builder_.add(OpType::kSoftmax, from);
    if (line.kind != "upsample") complain("no such layer: " + line.kind);
    return builder_.add(OpType::kUpSample, from, UpSampleParams{.factor = line.take("factor", 2)});
  }

  Value convolution(Line& line, Value from) {
    const ConvolutionParams params = {.filter = {.groups = line.take("groups", 1),
                                                 .outputs = line.take("outputs"),
                                                 .kernel = line.takeSquare("kernel", 1),
                                                 .stride = line.takeSquare("stride", 1),
                                                 .dilation = line.takeSquare("dilation", 1),
                                                 .pads = line.takePads(),
                                                 .biasFlag = 1},
                                      .activation = line.takeActivation()};
    const FilterParams& filter = params.filter;
    const int channels = builder_.tensor(from).dims.c;
    // take has refused groups below 1, so neither remainder divides by zero.
    if (channels % filter.groups != 0 || filter.outputs % filter.groups != 0) {
      complain("the groups do not divide the channels");
    }
    // Each filter sees just the channels of its own group: 4 channels in 4 groups with 4 outputs
    // and kernel 3 need 4 x 1 x 3 x 3 = 36 weights.
    const Dimensions dims = {filter.outputs, channels / filter.groups, filter.kernel.height,
                             filter.kernel.width};
    return builder_.add(OpType::kConvolution, {from}, params,
                        takeBlobs(dims, VYN_LAYOUT_FILTERS, params.activation));
  }

  Value dense(Line& line, Value from) {
    const int outputs = line.take("outputs");
    const InnerProductParams params = {.outputs = outputs,
                                       .biasFlag = 1,
                                       .channels = outputs,
                                       .activation = line.takeActivation()};
    // A filter covers the whole input, so its shape is that of the input with the outputs in place
    // of n: 3 x 4 x 5 inputs and 2 outputs need 120 weights.
    Dimensions dims = builder_.tensor(from).dims;
    dims.n = outputs;
    return builder_.add(OpType::kInnerProduct, {from}, params,
                        takeBlobs(dims, VYN_LAYOUT_MATRIX, params.activation));
  }

  template <typename Params>
  Value join(Line& line, OpType type, const std::vector<Value>& from) {
    const Params params = {.activation = line.takeActivation()};
    // Slopes would have to come from the weights, and these layers take none.
    if (params.activation == kFusedPRelu) complain(line.kind + " has no slopes");
    return builder_.add(type, from, params);
  }

  Value pooling(Line& line, Value from, PoolMethod method) {
    // 0 stands for no kernel and makes the pooling global. The stride follows the kernel, so
    // kernel=2 moves by 2, but is at least 1 even then.
    const int side = line.take("kernel", 0);
    return builder_.add(OpType::kPooling, {from},
                        VynPoolingParams{.sizeRule = kPoolStoredFirst,
                                         .kernel = {side, side},
                                         .stride = line.takeSquare("stride", std::max(side, 1)),
                                         .pads = line.takePads(),
                                         .global = side == 0,
                                         .method = method});
  }

  std::vector<Blob> takeBlobs(const Dimensions& filters, Layout layout,
                              FusedActivation activation) {
    // The order of these calls is the order in the weights: filters, biases, slopes.
    std::vector<Blob> blobs = {takeBlob(filters, layout)};
    blobs.push_back(takeBlob({1, filters.n}, VYN_LAYOUT_PER_CHANNEL));
    if (activation == kFusedPRelu) {
      blobs.push_back(takeBlob({1, filters.n}, VYN_LAYOUT_PER_CHANNEL));
    }
    return blobs;
  }

  Blob takeBlob(const Dimensions& dims, Layout layout) {
    // Starting from i64 keeps the product out of 32-bit arithmetic, where large settings could
    // wrap to a count that seems to fit.
    const std::size_t count = i64{dims.n} * dims.c * dims.h * dims.w;
    if (count > weights_.size()) complain("the weights end here");
    Blob blob(std::vector<float>(weights_.begin(), weights_.begin() + count), layout);
    blob.dims = dims;
    // Moves the front along, so the next blob begins where this one ended.
    weights_ = weights_.subspan(count);
    return blob;
  }

  Value valueOf(const std::string& name) const {
    if (!values_.contains(name)) complain("nothing is called " + name);
    return values_.at(name);
  }

  ModelBuilder builder_;
  std::map<std::string, Value> values_;
  // What no layer has taken yet. A view, so the caller's floats must outlive the reader.
  std::span<const float> weights_;
};

}  // namespace

Model modelFromList(std::istream& list, std::span<const float> weights) {
  ListReader reader(weights);
  std::string text;
  for (int number = 1; std::getline(list, text); ++number) {
    try {
      reader.read(Line(text));
    } catch (const std::exception& error) {
      // Adds the line number to complaints of the builder as well, since layers are built while
      // their line is read. Weights left over are found after the loop and have no line.
      complain("line " + std::to_string(number) + ": " + error.what());
    }
  }
  return reader.finish();
}

}  // namespace lowlux::vynet
