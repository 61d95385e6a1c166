#include "facedetect/networks/net_holder.h"

#include <algorithm>
#include <cstring>

#include "vynet/runtime/layer.h"

namespace lowlux::facedetect {
namespace {

using namespace vynet;

std::size_t stagedSize(const VynetNetHolder& holder, const FaceTensor& tensor) {
  return FaceTensorCount(tensor) * (holder.config.quantised ? sizeof(u8) : sizeof(float));
}

Result bindModel(MemoryManager* memory, const FaceModel& model, VynetNetHolder& holder) {
  if (model.image.size() < sizeof(VynNet)) return kErrMemory;
  holder.image = Buffer<u8>(memory, model.image.size());
  std::ranges::copy(model.image, holder.image.begin());
  holder.workspace = Buffer<u8>(memory, mf_Vyn_GetSize(holder.image.data(), kWorkspaceSize));
  VynNet* net = nullptr;
  const Result result =
      mf_Vyn_Init(&net, holder.image.data(), holder.image.size(), model.weights.data(),
                  model.weights.size(), holder.workspace.data(), holder.workspace.size(), nullptr);
  holder.net.reset(net);
  return result;
}

using GetShape = int(VynNet* net, u32 index, i32* dims, int capacity);

FaceTensor tensorFor(MemoryManager* memory, GetShape getShape, VynNet* net, u32 index) {
  std::array<i32, 4> dims;
  const int leading = getShape(net, index, dims.data(), dims.size());
  std::fill(dims.begin() + leading, dims.end(), 1);
  const auto [batch, channels, height, width] = dims;
  return FaceTensorCreate(memory, batch, {channels, height, width});
}

void bindTensors(MemoryManager* memory, VynetNetHolder& holder) {
  VynNet* net = holder.net.get();
  holder.input = tensorFor(memory, mf_Vyn_GetInputShape, net, 0);
  holder.stagedInput = FaceAlloc<u8>(memory, stagedSize(holder, holder.input));
  mf_Vyn_SetInputBuffer(net, 0, holder.stagedInput.data());

  std::size_t total = 0;
  while (mf_Vyn_GetOutputShape(net, holder.outputs.size(), nullptr, 0) > 0) {
    holder.outputs.push_back(tensorFor(memory, mf_Vyn_GetOutputShape, net, holder.outputs.size()));
    total += stagedSize(holder, holder.outputs.back());
  }
  holder.stagedOutputs = FaceAlloc<u8>(memory, total);
  u8* staged = holder.stagedOutputs.data();
  for (u32 index = 0; index < holder.outputs.size(); ++index) {
    mf_Vyn_SetOutputBuffer(net, index, staged);
    staged += stagedSize(holder, holder.outputs[index]);
  }
}

// Whether the network takes and gives what the staging buffers hold.
bool exchangesType(const VynetNetHolder& holder) {
  VynNet* net = holder.net.get();
  const DataType staged = holder.config.quantised ? VYN_DATATYPE_U8 : VYN_DATATYPE_FLOAT32;
  const auto hasType = [=](Offset op) {
    return Layer(net, op).params<UserBuffer>().dataType == staged;
  };
  return std::ranges::all_of(elementsOf(net, net->inputOps), hasType) &&
         std::ranges::all_of(elementsOf(net, net->outputOps), hasType);
}

void stageInput(VynetNetHolder& holder) {
  const nn::Tensor<float> input = holder.input.firstItem();
  for (int c = 0; c < input.channels; ++c) {
    const float mean = holder.config.mean[c];
    const float scale = holder.config.scale[c];
    for (float& value : input.values(c)) value = (value - mean) * scale;
  }
  if (holder.config.quantised) {
    std::ranges::transform(holder.input.values, holder.stagedInput.begin(),
                           [](float value) { return static_cast<u8>(truncateTo<i32>(value)); });
  } else {
    std::memcpy(holder.stagedInput.data(), input.data, holder.stagedInput.size());
  }
}

void collectOutputs(VynetNetHolder& holder) {
  const u8* staged = holder.stagedOutputs.data();
  for (u32 index = 0; index < holder.outputs.size(); ++index) {
    float* values = holder.outputs[index].values.data();
    const std::size_t size = stagedSize(holder, holder.outputs[index]);
    if (holder.config.quantised) {
      const float scale = mf_Vyn_GetOutputScale(holder.net.get(), index);
      const i64 zero = static_cast<i32>(mf_Vyn_GetOutputZeroPoint(holder.net.get(), index));
      std::transform(staged, staged + size, values, [=](u8 q) { return scale * (q - zero); });
    } else {
      std::memcpy(values, staged, size);
    }
    staged += size;
  }
}

}  // namespace

Result VynetNetHolderCreate(MemoryManager* memory, const FaceNetConfig& config,
                            VynetNetHolder& holder) {
  assert(!holder.net);
  holder.config = config;
  if (const Result result = bindModel(memory, config.model, holder)) return result;
  bindTensors(memory, holder);
  const bool fits = holder.input.batch == 1 && holder.outputs.size() <= kMostOutputs &&
                    holder.input.shape.channels == planesOf(config.crop.colourMode) &&
                    exchangesType(holder);
  return fits ? kOk : kInvalidArgument;
}

Result VynetNetHolderRun(VynetNetHolder& holder) {
  stageInput(holder);
  if (const Result result = mf_Vyn_Forward(holder.net.get(), nullptr)) return result;
  collectOutputs(holder);
  return kOk;
}

InputPlacement cropToInput(const ImageRecord& image, const FaceBox& rect, CropRotation rotation,
                           VynetNetHolder& holder) {
  FaceBox crop;
  [[maybe_unused]] const Result result = FaceCropToInputs(
      image, {&rect, 1}, {&rotation, 1}, holder.config.crop, 1, {&holder.input, 1}, {&crop, 1});
  assert(result == kOk);
  const auto [width, height] = sizeOf(image);
  const Size input = holder.input.shape.size();
  return {{crop.left * width, crop.top * height},
          {crop.width() * width / input.width, crop.height() * height / input.height}};
}

}  // namespace lowlux::facedetect
