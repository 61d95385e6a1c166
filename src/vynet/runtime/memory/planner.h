// Where the tensors lie in the workspace. The places are planned once, when a model is built, as
// offsets in one range; a bound net only reserves that range and turns the offsets into pointers.
#pragma once

#include "vynet/runtime/objects.h"

namespace lowlux::vynet {

struct VynMemPlanner {
  u32 classWord;
  u32 total;            // bytes of the range
  Offset base;          // of the reserved range: the places are relative to it
  Offset freeList;      // while planning: a VynFreeList over the range
  Offset planningList;  // while planning: a VynList of PlanningRecords, one for each slot
  VynArray slots;       // the place of each slot
};
static_assert(sizeof(VynMemPlanner) == 28);

struct PlanningRecord {
  Offset tensor;
  Offset place;
  u32 size;
};

extern const VynClass kPlannerClass;

// With a full arena, freeList and planningList stay 0.
void mf_Vyn_MemPlanner_Construct(VynNet* net, void* planner);
void mf_Vyn_MemPlanner_Destruct(VynNet* net, void* planner);

// A place for so many bytes, or 0. It is given back to the planner's free list.
Offset mf_Vyn_MemPlanner_AllocRange(VynNet* net, Offset planner, u32 size);
// Ends the planning. kErrMemory, and nothing changed, if the arena has no room for the slots.
Result mf_Vyn_MemPlanner_Finalize(VynNet* net, Offset planner);

// Bytes that the plan of a stored image takes from the start of its workspace.
u64 plannedWorkspaceSize(VynNet* net);

// kErrMemory if the workspace's free list has no such range.
Result mf_Vyn_MemPlanner_Reserve(VynNet* net, Offset planner);
Result mf_Vyn_MemPlanner_Unreserve(VynNet* net, Offset planner);
// A tensor without a slot keeps its null pointer.
Result mf_Vyn_MemPlanner_AssignTensor(VynNet* net, Offset planner, Offset tensor);
Result mf_Vyn_MemPlanner_ClearTensor(VynNet* net, Offset planner, Offset tensor);

}  // namespace lowlux::vynet
