// Layers, kernel objects and the planner begin with a class word, which the registry resolves to a
// descriptor. A stored image has kClassIdFlag | id there; the first lookup replaces that by the
// index in the registry. The kernel classes are the device's, so a net without one knows none.
#pragma once

#include "vynet/runtime/codes.h"
#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

inline constexpr u32 kClassIdFlag = 0x80000000;

enum class ClassKind { kOp, kOpEnv, kPlanner };

// What all descriptors begin with. An object is made of zeros and its class word; the two slots are
// for classes that need more.
struct VynClass {
  using Slot = void (*)(VynNet* net, void* object);

  ClassKind kind;
  u32 id;
  u32 objectSize;
  Slot construct = nullptr;
  Slot destruct = nullptr;
};

// Null if the class is not registered.
const VynClass* mf_Vyn_GetClass(VynNet* net, void* object);

// Null also for offset 0 and for an object of another kind.
template <typename Class>
const Class* classOf(VynNet* net, Offset object) {
  const VynClass* found = object ? mf_Vyn_GetClass(net, &objectAt<u32>(net, object)) : nullptr;
  return found && found->kind == Class::kKind ? static_cast<const Class*>(found) : nullptr;
}

// 0 if the class is unknown or the arena full.
Offset mf_Vyn_NewObject(VynNet* net, u32 classWord);
// Does nothing for offset 0 or an unknown class.
void mf_Vyn_DeleteObject(VynNet* net, Offset object);

// A single float. 0 if the arena is full.
Offset mf_Vyn_Tensor_Create(VynNet* net);
void mf_Vyn_Tensor_Delete(VynNet* net, Offset tensor);

}  // namespace lowlux::vynet
