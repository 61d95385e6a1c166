/*
 * Compile-time checks of which views an owned plane converts or assigns to.
 */
#include "base/owned_plane.h"

namespace lowlux {
namespace {

template <typename Owner, typename View>
constexpr bool kLendsTo = std::is_convertible_v<Owner, View> || std::is_assignable_v<View&, Owner>;

static_assert(kLendsTo<OwnedPlane<u8>&, Plane<u8>> && kLendsTo<OwnedPlane<u8>&, ConstPlane<u8>>);
static_assert(!kLendsTo<const OwnedPlane<u8>&, Plane<u8>>);
static_assert(kLendsTo<const OwnedPlane<u8>&, ConstPlane<u8>>);
// A temporary owner must lend nothing, as the view would outlive its samples.
static_assert(!kLendsTo<OwnedPlane<u8>, Plane<u8>> && !kLendsTo<OwnedPlane<u8>, ConstPlane<u8>>);

}  // namespace
}  // namespace lowlux
