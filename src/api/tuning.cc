/*
 * Looks up built-in tuning in constant tables. Init mode, device and process mode choose a table,
 * the ISO chooses a row in it, and the row's values are merged with settings that are the same for
 * every row. Nothing is allocated or kept between calls.
 */
#include "api/tuning.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <span>

namespace lowlux {
namespace {

// The values that differ between rows. A table's rows rise in ISO and end with kAnyIso.
struct Row {
  // Inclusive, so ISO 300 still belongs to a row that ends at 300. The tables fill rows by
  // position, so reordering these fields silently changes their meaning.
  i32 highestIso;
  i32 brightness;
  i32 sharpness;
  i32 denoiseLevel;
  i32 reserved6;
  i32 lumaDenoise;
  i32 lumaDenoise2;
  i32 chromaDenoise;
  i32 blockSigma;
};

using Table = std::span<const Row>;

constexpr i32 kAnyIso = std::numeric_limits<i32>::max();

constexpr Row kMode0Device1[] = {{kAnyIso, -20, 10, 10, 3, 5, 5, 0, 0}};
constexpr Row kMode0Device2[] = {{kAnyIso, -20, 10, 10, 3, 10, 10, 10, 0}};
constexpr Row kMode1[] = {
    {300, 3, 13, 3, 1, 2, 2, 1, 0},       {800, 3, 30, 2, 1, 2, 2, 1, 0},
    {1600, 3, 30, 4, 2, 3, 4, 1, 1},      {6400, 3, 30, 8, 3, 20, 20, 1, 1},
    {kAnyIso, 3, 30, 6, 3, 20, 20, 1, 1},
};
constexpr Row kMode2[] = {{kAnyIso, -20, 10, 10, 3, 10, 10, 10, 0}};
constexpr Row kMode2Sharper[] = {{kAnyIso, -20, 30, 10, 3, 10, 10, 10, 0}};

// By init mode, device and process mode (0, any other).
constexpr Table kTables[][2][2] = {
    {{kMode0Device1, kMode0Device1}, {kMode0Device2, kMode0Device2}},
    {{kMode1, kMode1}, {kMode1, kMode1}},
    {{kMode2, kMode2Sharper}, {kMode2, kMode2Sharper}},
};

// Finds the first row whose highestIso is not below `iso`. In kMode1, 300 gives the first row, 301
// the second and 6401 the last. The result can be dereferenced unchecked because the closing
// kAnyIso row matches whatever is left; an ISO of zero or less gets the first row.
const Row& PickDefaultParamRow(Table table, i32 iso) {
  return *std::ranges::lower_bound(table, iso, {}, &Row::highestIso);
}

CoreParams paramsOf(const Row& row) {
  return {.lBrightness = row.brightness,
          .lCurveContrast = 0,
          .lSharpness = row.sharpness,
          .lReserved3 = 0,
          .lSaturation = 0,
          .lDenoiseLevel = row.denoiseLevel,
          .lReserved6 = row.reserved6,
          .lLumaDenoiseStrength = row.lumaDenoise,
          .lLumaDenoiseStrength2 = row.lumaDenoise2,
          .lChromaDenoiseStrength = row.chromaDenoise,
          .lBlockDenoiseSigma = row.blockSigma,
          .lReserved11 = 0,
          .lRefineStrength = 3,
          .lRefineRadius = 6,
          .lLearnedFilterSet = 1,
          .lLumaPostDenoiseMode = 4,
          .lLumaPostDenoiseStrength = 10,
          .lLumaDenoiseMode = 1,
          .lChromaDenoiseMode = 1,
          .lPrefilterKind = 0,
          .lPrefilterSizeY = 1,
          .lPrefilterDownscaleUV = 0,
          .lPrefilterSizeUV = 1,
          .lRefineEnable = 0,
          .lReserved24 = 0};
}

}  // namespace

TuningRecord GetDefaultTuning(i32 iso, u32 mode, u32 deviceId, u32 processMode) {
  // Both checks must precede the lookup: device IDs start at 1, so an ID of 0 would wrap around in
  // deviceId - 1.
  if (mode >= std::size(kTables) || !isKnownDevice(deviceId)) return {};
  const Table table = kTables[mode][deviceId - 1][processMode != 0];
  return {paramsOf(PickDefaultParamRow(table, iso)), iso, static_cast<i32>(processMode)};
}

}  // namespace lowlux
