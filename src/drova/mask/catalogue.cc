/*
 * Answers questions about a model from its number, using two constant tables: one gives the size
 * and channels, the other the kind of net. Both go through one linear search that takes the first
 * row listing the number.
 */
#include "drova/mask/catalogue.h"

#include <algorithm>
#include <array>

namespace lowlux::drova {
namespace {

constexpr int kLastModel = 2002;

template <typename Value>
struct Row {
  Value value;
  // The longest rows fill all 13 places, so one more id there needs a larger array.
  std::array<int, 13> ids;  // filled up with zeros
};

// Sizes are width first: {240, 320} is upright.
constexpr Row<NnModelConfig> kConfigs[] = {
    {{{48, 48}, 2}, {32}},
    {{{64, 64}, 2}, {27, 33, 1014}},
    {{{112, 112}, 2}, {3, 10, 20, 1003, 1015, 1017, 1020}},
    {{{128, 128}, 2}, {952, 1028}},
    {{{160, 160}, 2}, {26, 1012}},
    {{{192, 192}, 2}, {2, 4, 7, 8, 9, 19, 36, 1001, 1002, 1016, 1018, 1021, 1024}},
    {{{224, 224}, 2}, {1023}},
    {{{240, 320}, 2}, {1006}},
    {{{256, 256}, 2}, {25}},
    {{{256, 256}, 3}, {950, 2000}},
    {{{288, 288}, 2}, {5, 11, 16, 17, 24, 1000, 1004, 1005}},
    {{{320, 320}, 2}, {12, 14, 35, 1007, 1008, 1019, 2002}},
    {{{320, 320}, 3}, {951, 2001}},
    {{{384, 384}, 2}, {1011}},
    {{{384, 512}, 2}, {37, 1027}},
    {{{400, 400}, 2}, {1, 6, 13, 15, 34, 1009, 1022, 1026}},
    {{{448, 448}, 2}, {31, 953, 1013}},
    {{{600, 600}, 2}, {1010}},
    {{{1000, 1000}, 1}, {18, 1025}},
};

// Kinds without a name still matter to the header's predicates: 6, 8 and 11 need a face, and 1
// resizes by area.
constexpr Row<int> kKinds[] = {
    {kImageOnly, {1000, 1006, 1013, 1014, 1016, 1017, 1022, 1023, 1024, 1026, 1028, 2000}},
    {1, {18}},
    {kFaceTwoStage, {1025}},
    {kPriorAndWork, {1001}},
    {6, {1, 6, 19}},
    {kWorkAndMask, {1005}},
    {8, {2}},
    {9, {7}},
    {kWork, {1004, 1015, 1018, 1020, 1021}},
    {11, {10, 16}},
    {kPremask, {1002, 1003, 1012}},
    {15, {3, 8, 9, 11, 17, 26}},
    {17, {4, 5, 15, 20, 27, 31, 32, 33, 34, 36, 950, 952, 953}},
    {18, {12, 13, 14, 24, 35, 37, 951}},
    {19, {25}},
    {kFloatImage, {1007, 1008, 1009, 1010, 1011, 1019, 1027, 2001, 2002}},
};

template <typename Value, std::size_t kCount>
Value lookUp(const Row<Value> (&table)[kCount], int id, Value otherwise) {
  for (const Row<Value>& row : table) {
    // Without the test for a positive id, 0 would match the filler zeros of the first short row.
    if (id > 0 && std::ranges::count(row.ids, id) > 0) return row.value;
  }
  return otherwise;
}

}  // namespace

Result NnModelGetConfig(int id, NnModelConfig& config) {
  // A refused id leaves config untouched.
  if (id < 1 || id > kLastModel) return kInvalidArgument;
  config = lookUp(kConfigs, id, NnModelConfig{});
  return kOk;
}

// There is no range check: an unlisted id, even a negative one, gives kNoKind.
NnModelKind NnModelGetKind(int id) { return NnModelKind(lookUp(kKinds, id, int{kNoKind})); }

}  // namespace lowlux::drova
