/*
 * Plans tensor places as offsets in an imaginary range and later maps them onto the real
 * workspace. While planning, a free list hands out the places and a list of records holds them;
 * mf_Vyn_MemPlanner_Finalize condenses the records into the slots array and drops both lists.
 * After that, mf_Vyn_MemPlanner_Reserve must set the base before mf_Vyn_MemPlanner_AssignTensor
 * can compute pointers from it. The reservation is kept in the net, the base and the slots in the
 * planner.
 */
#include "vynet/runtime/memory/planner.h"

#include <algorithm>

#include "base/log.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/lists.h"

namespace lowlux::vynet {
namespace {

// Only a size for the planning free list; no memory of this extent is allocated.
constexpr u32 kPlanningSpace = 0xDFFFFFF8;
constexpr u32 kFirstPlanningCapacity = 4;
// The workspace's free list is a member of the net, so its offset from the net serves as its
// offset in the image.
constexpr Offset kWorkspaceFreeList = offsetof(VynNet, workspaceFreeList);

// Both the reserved offset and the places start at kBaseLead. Older models count it twice.
constexpr u32 kFirstBuildWithOneLead = 37;

u32 doubledLead(const VynNet* net) {
  return net->version.build < kFirstBuildWithOneLead ? kBaseLead : 0;
}

// Also clears up a planner that was only partly constructed, since offsets of 0 are skipped.
// Zeroing both offsets at the end makes a second call harmless, as when a finalised planner is
// destructed.
void endPlanning(VynNet* net, VynMemPlanner& plan) {
  mf_Vyn_FreeList_Release(net, plan.freeList);
  mf_Vyn_Arena_Free(net, plan.freeList, sizeof(VynFreeList));
  if (plan.planningList != 0) {
    VynList& records = objectAt<VynList>(net, plan.planningList);
    // The records go first, because their offsets are stored in the list that is freed next.
    for (const Offset record : elementsOf(net, records)) {
      mf_Vyn_Arena_Free(net, record, sizeof(PlanningRecord));
    }
    mf_Vyn_List_Free(net, &records);
    mf_Vyn_Arena_Free(net, plan.planningList, sizeof(VynList));
  }
  plan.freeList = plan.planningList = 0;
}

}  // namespace

const VynClass kPlannerClass = {ClassKind::kPlanner, 106, sizeof(VynMemPlanner),
                                mf_Vyn_MemPlanner_Construct, mf_Vyn_MemPlanner_Destruct};

void mf_Vyn_MemPlanner_Construct(VynNet* net, void* planner) {
  auto& plan = *static_cast<VynMemPlanner*>(planner);
  plan = {kClassIdFlag | kPlannerClass.id, 0, 0, 0, 0, {}};
  plan.freeList = mf_Vyn_Arena_Alloc(net, sizeof(VynFreeList));
  if (plan.freeList == 0) return;
  mf_Vyn_FreeList_Init(net, plan.freeList, kBaseLead, kPlanningSpace);
  // A count of 0 means that the arena had no room for the list's blocks.
  if (objectAt<VynFreeList>(net, plan.freeList).count != 0) {
    plan.planningList = mf_Vyn_Arena_Alloc(net, sizeof(VynList));
  }
  if (plan.planningList == 0) return endPlanning(net, plan);
  mf_Vyn_List_Init(net, &objectAt<VynList>(net, plan.planningList), kFirstPlanningCapacity);
}

void mf_Vyn_MemPlanner_Destruct(VynNet* net, void* planner) {
  auto& plan = *static_cast<VynMemPlanner*>(planner);
  endPlanning(net, plan);
  mf_Vyn_Array_Free(net, &plan.slots);
}

Offset mf_Vyn_MemPlanner_AllocRange(VynNet* net, Offset planner, u32 size) {
  auto& plan = objectAt<VynMemPlanner>(net, planner);
  const Offset place = plan.freeList ? mf_Vyn_FreeList_Alloc(net, plan.freeList, size) : 0;
  // The total is the highest end of any place so far, not the sum of the sizes, so ranges that are
  // reused do not raise it. It still includes the lead: a first range of 100 bytes makes it
  // kBaseLead + 100.
  if (place != 0) plan.total = std::max(plan.total, place + size);
  return place;
}

Result mf_Vyn_MemPlanner_Finalize(VynNet* net, Offset planner) {
  auto& plan = objectAt<VynMemPlanner>(net, planner);
  // Without a planning list there is nothing to finalise: construction failed or the planning has
  // already ended.
  if (plan.planningList == 0) return kErrArgument;
  const auto records = elementsOf(net, objectAt<VynList>(net, plan.planningList));
  mf_Vyn_Array_Init(net, &plan.slots, static_cast<u32>(records.size()));
  // The records are still intact here, as they are released only after the slots have been filled.
  if (plan.slots.count != records.size()) return kErrMemory;
  std::ranges::transform(records, elementsOf(net, plan.slots).begin(), [net](Offset record) {
    return objectAt<PlanningRecord>(net, record).place;
  });
  // Takes the lead out of the total, so kBaseLead + 100 becomes 100. The minimum keeps a plan
  // without places at 0 instead of wrapping.
  plan.total -= std::min(plan.total, kBaseLead);
  endPlanning(net, plan);
  return kOk;
}

u64 plannedWorkspaceSize(VynNet* net) {
  if (net->planner == 0) return 0;
  const u64 total = objectAt<VynMemPlanner>(net, net->planner).total;
  return total == 0 ? 0 : total + doubledLead(net);
}

Result mf_Vyn_MemPlanner_Reserve(VynNet* net, Offset planner) {
  auto& plan = objectAt<VynMemPlanner>(net, planner);
  const Offset reserved = mf_Vyn_FreeList_Alloc(net, kWorkspaceFreeList, plan.total);
  if (reserved == 0) return kErrMemory;
  net->reservation = reserved;
  // Places count from kBaseLead, so subtracting it puts a place of kBaseLead exactly at the start
  // of the reserved range. For older builds the lead is added back, and the same place lies
  // kBaseLead further on.
  plan.base = reserved - kBaseLead + doubledLead(net);
  return kOk;
}

Result mf_Vyn_MemPlanner_Unreserve(VynNet* net, Offset planner) {
  auto& plan = objectAt<VynMemPlanner>(net, planner);
  // The size given back must equal the one reserved, so the total must not change in between. A
  // reservation of 0 makes a repeated call harmless.
  if (net->reservation != 0) {
    mf_Vyn_FreeList_Free(net, kWorkspaceFreeList, net->reservation, plan.total);
  }
  net->reservation = plan.base = 0;
  return kOk;
}

Result mf_Vyn_MemPlanner_AssignTensor(VynNet* net, Offset planner, Offset tensor) {
  auto& plan = objectAt<VynMemPlanner>(net, planner);
  auto& placed = objectAt<VynTensor>(net, tensor);
  // Locations count from 1, so location 1 is slot 0, and 0 means no slot. A location beyond the
  // slots is skipped without an error.
  if (placed.location == 0 || placed.location > plan.slots.count) return kOk;
  const std::uintptr_t address =
      net->workspaceBase + plan.base + elementsOf(net, plan.slots)[placed.location - 1];
  placed.data = reinterpret_cast<void*>(address);
  if (address < net->workspaceBase) {
    printLine("Ptr Err: %p %p ", reinterpret_cast<void*>(net->workspaceBase), placed.data);
  }
  return kOk;
}

Result mf_Vyn_MemPlanner_ClearTensor(VynNet* net, Offset /*planner*/, Offset tensor) {
  objectAt<VynTensor>(net, tensor).data = nullptr;
  return kOk;
}

}  // namespace lowlux::vynet
