/*
 * Finds the converter for a pair of formats in a table, lets it check both images, and runs it
 * over bands of destination rows on the engine's pool.
 */
#include "toolkit/convert/convert_engine.h"

#include "threadpool/row_bands.h"
#include "toolkit/convert/converters.h"

namespace lowlux::toolkit {
namespace {

constexpr int kThreads = 4;
// Several bands for each thread let one that finishes early take on more.
constexpr int kBandsPerThread = 4;

// ImgConvertSlotOf returns positions in this table, so moving an entry changes the numbers its
// callers get.
constexpr const Converter* kSlots[] = {
    &ImgNv21ToRgba32, &ImgNv21ToRgb24RgbOrder, &ImgNv21ToRgb24,  &ImgNv21ToI420,   &ImgNv21ToBgra32,
    &ImgNv12ToI420,   &ImgNv12ToRgba32,        &ImgNv12ToBgra32, &ImgNv12ToRgb24,  &ImgI420ToRgba32,
    &ImgI420ToRgb24,  &ImgI420ToNv21,          &ImgI420ToYuyv,   &ImgI420ToBgra32, &ImgI420ToBgr24,
    &ImgRgba32ToNv21, &ImgRgba32ToNv12,        &ImgRgba32ToI420, &ImgBgra32ToNv21, &ImgBgra32ToNv12,
    &ImgBgra32ToI420, &ImgRgb24ToI420,         &ImgBgr24ToI420,  &ImgBgr24ToNv21,  &ImgBgr24ToNv12,
    &ImgI422hToI420,  &ImgI422hToNv21,         &ImgI422hToNv12,  &ImgI422hToYuyv,  &ImgI422hToNv16,
    &ImgI422vToI420,  &ImgI422vToNv21,         &ImgI422vToNv12,  &ImgI422vToYuyv,  &ImgI422vToNv16,
    &ImgI444ToI420,   &ImgI444ToNv21,          &ImgI444ToNv12,   &ImgI444ToYuyv,   &ImgI444ToNv16,
    &ImgBgra32ToNv16, &ImgNv16ToBgra32,        &ImgRgba32ToNv16, &ImgNv16ToRgba32, &ImgYuyvToBgr24,
    &ImgBgr24ToYuyv,
};

}  // namespace

std::unique_ptr<ImgConvertEngine> ImgConvertCreate() {
  return createEngine<ImgConvertEngine>(nullptr, kThreads);
}

// The engine is taken by value and thus freed on the way out.
ImgStatus ImgConvertDestroy(std::unique_ptr<ImgConvertEngine> engine) {
  return engine ? ImgOk : ImgErrNull;
}

int ImgConvertSlotOf(const ImageRecord* src, const ImageRecord* dst) {
  // With a null image the loop never starts, and the answer is -1.
  for (int slot = 0; src && dst && slot < std::ssize(kSlots); ++slot) {
    if (kSlots[slot]->from == src->u32Format && kSlots[slot]->to == dst->u32Format) return slot;
  }
  return -1;
}

ImgStatus ImgConvertProcess(const ImgConvertEngine* engine, const ImageRecord* src,
                            ImageRecord* dst, const u8* alpha) {
  if (!engine || !src || !dst) return ImgErrNull;
  const int slot = ImgConvertSlotOf(src, dst);
  if (slot < 0) return ImgErrUnsupported;
  const Converter& converter = *kSlots[slot];
  if (const ImgStatus failure = converter.check(src, dst)) return failure;

  // Has to outlive runRowBands, whose parts reach the pool's workers only while this object
  // exists.
  const LentPool lent(engine->pool());
  // The default alignment of 2 keeps rows that share chroma in one band. With 4 threads, 1080 rows
  // become 15 bands of 68 and a last one of 60.
  runRowBands(dst->i32Height, kBandsPerThread * engine->threads(), [&](int, Range rows) {
    converter.convertRows(*src, *dst, rows, alpha ? *alpha : kOpaque);
  });
  return ImgOk;
}

}  // namespace lowlux::toolkit
