/*
 * Creates and deletes the objects of an image by class. The first word of an object names its
 * class, either as a flagged id or as an index into the registry, and mf_Vyn_GetClass turns the
 * first form into the second. Creation takes arena space, clears it and then runs the class's
 * constructor; deletion runs the destructor before the space goes back. Tensors bypass the
 * registry and have functions of their own.
 */
#include "vynet/runtime/objects.h"

#include <cstring>
#include <iterator>
#include <new>

#include "vynet/runtime/device.h"
#include "vynet/runtime/layer_classes.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/lists.h"
#include "vynet/runtime/memory/planner.h"

namespace lowlux::vynet {
namespace {

// The ids of all classes. A class word without kClassIdFlag is an index into this table.
constexpr u32 VynClassRegistry[] = {
    0,   1,   2,   3,   4,   5,   6,   7,   8,   29,  30,  31,  34,  37,  38,  41,  43,
    46,  49,  52,  55,  58,  61,  63,  106, 107, 108, 109, 110, 111, 112, 113, 117, 121,
    122, 131, 132, 133, 134, 136, 139, 141, 181, 183, 185, 192, 195, 204, 206, 232, 237,
    239, 240, 242, 250, 252, 253, 254, 255, 256, 257, 258, 259, 260, 261, 271, 274, 294,
    297, 299, 304, 306, 308, 313, 324, 341, 343, 378, 379, 380, 391, 408, 409, 410, 411,
    440, 442, 444, 446, 449, 459, 460, 463, 466, 477, 580, 584, 593, 594, 611, 613, 615,
    616, 618, 620, 621, 622, 623, 624, 625, 629, 636, 644, 645, 646, 648, 649, 651, 654,
    656, 658, 660, 662, 664, 666, 668, 671, 679, 690, 691, 694, 696, 700, 730};
constexpr u32 kClassCount = std::size(VynClassRegistry);
// The ids must stay ascending for the binary search. Class words hold positions in this table, so
// inserting or moving an id changes the class that an existing index stands for.
static_assert(kClassCount == 134);

const VynClass* findClass(const VynNet* net, u32 id) {
  if (id == kPlannerClass.id) return &kPlannerClass;
  if (const VynClass* layer = findLayerClass(id)) return layer;
  // Kernel classes come from the device, so without one they cannot be resolved.
  return net->device ? net->device->interface->findKernelClass(id) : nullptr;
}

}  // namespace

const VynClass* mf_Vyn_GetClass(VynNet* net, void* object) {
  u32& word = *static_cast<u32*>(object);
  // For the planner, the flagged id 106 is found at position 24, and 24 replaces the word. An id
  // that is not in the table gives kNotFound, which fails the range check below.
  const u32 index = word & kClassIdFlag ? mf_Vyn_BinarySearchU32(VynClassRegistry, kClassCount,
                                                                 word & ~kClassIdFlag)
                                        : word;
  const VynClass* found = index < kClassCount ? findClass(net, VynClassRegistry[index]) : nullptr;
  // The word changes only on success, so a kernel class looked up before there is a device can be
  // looked up again later.
  if (found) word = index;
  return found;
}

Offset mf_Vyn_NewObject(VynNet* net, u32 classWord) {
  // This rewrites only the local copy of the class word; the new object gets the flagged id.
  const VynClass* type = mf_Vyn_GetClass(net, &classWord);
  const Offset offset = type ? mf_Vyn_Arena_Alloc(net, type->objectSize) : 0;
  if (offset == 0) return 0;
  u32* object = &objectAt<u32>(net, offset);
  // Space from the arena may hold old contents, and a class without a constructor relies on
  // starting from zeros.
  std::memset(object, 0, type->objectSize);
  *object = kClassIdFlag | type->id;
  if (type->construct) type->construct(net, object);
  return offset;
}

void mf_Vyn_DeleteObject(VynNet* net, Offset object) {
  if (object == 0) return;
  void* address = &objectAt<u32>(net, object);
  const VynClass* type = mf_Vyn_GetClass(net, address);
  // Without the class the object's size is unknown, so the object stays where it is.
  if (!type) return;
  // The destructor needs the object's fields to free what they refer to, so it runs before the
  // object's own space is returned.
  if (type->destruct) type->destruct(net, address);
  mf_Vyn_Arena_Free(net, object, type->objectSize);
}

Offset mf_Vyn_Tensor_Create(VynNet* net) {
  const Offset offset = mf_Vyn_Arena_Alloc(net, sizeof(VynTensor));
  // Placement new gives the tensor its default member values, in place of the clearing and
  // constructor call in mf_Vyn_NewObject.
  if (offset != 0) new (&objectAt<VynTensor>(net, offset)) VynTensor;
  return offset;
}

void mf_Vyn_Tensor_Delete(VynNet* net, Offset tensor) {
  mf_Vyn_Arena_Free(net, tensor, sizeof(VynTensor));
}

}  // namespace lowlux::vynet
