// Maximum flow by two search trees, which grow from the terminals and are repaired after each
// augmentation instead of being built anew (Boykov and Kolmogorov). Where cuts tie, the sides
// depend on the order in which nodes and edges were added.
#pragma once

#include "base/memory/buffer.h"
#include "facemask/records.h"

namespace lowlux::facemask {

class FlowGraph {
 public:
  static constexpr i32 kNone = -1;
  static constexpr i64 kMaxNodes = 81920;

  // Makes room; an edge takes two arcs. Nothing is allocated afterwards.
  void FlowGraphInit(MemoryManager* memory, i64 nodeCount, i64 arcCount);
  void FlowGraphRelease() { *this = {}; }

  // The next index, or kNone when there is no room.
  i32 FlowGraphAddNode();
  // These ignore nodes that were not added, and edges without room.
  void FlowGraphAddEdge(i32 from, i32 to, i64 capacity, i64 reverseCapacity);
  void FlowGraphAddTerminalWeights(i32 node, i64 sourceCapacity, i64 sinkCapacity);

  // FaceMaskErrGraphTooLarge when room was made for more than kMaxNodes.
  [[nodiscard]] FaceMaskStatus FlowGraphMaxFlow();

  i64 flow() const { return flow_; }
  // A node that ends in neither tree stays on the side it was last on, at first the source's.
  bool isOnSinkSide(i32 node) const { return nodes_[node].inSinkTree; }

 private:
  // In place of a parent arc.
  static constexpr i32 kTerminal = -2;
  static constexpr i32 kOrphan = -3;

  struct FlowNode {
    i32 firstArc = kNone;
    i32 parent = kNone;      // the arc towards the tree's terminal
    i32 nextActive = kNone;  // the last of the queue names itself
    i32 nextOrphan = kNone;
    i32 distance = 0;  // to the terminal, as of checkedAt
    i32 checkedAt = 0;
    i64 terminalCapacity = 0;  // positive from the source, negative to the sink
    bool inSinkTree = false;
  };

  // Arcs come in pairs: an arc's reverse is its index with the last bit flipped.
  struct FlowArc {
    i32 head;
    i32 next;
    i64 capacity;
  };

  struct Queue {
    i32 first = kNone;
    i32 last = kNone;
  };

  static i32 reverse(i32 arc) { return arc ^ 1; }
  // Of an arc from parent to child and its reverse, the one in the direction of the flow.
  static i32 downstream(i32 toChild, bool inSinkTree) { return toChild ^ inSinkTree; }

  bool has(i32 node) const { return 0 <= node && node < nodeCount_; }
  void plantTrees();
  void FlowGraphSetActive(i32 node);
  i32 takeActive();
  i32 growFrom(i32 index);
  i64 narrowestToTerminal(i32 node, i64 limit) const;
  void push(i32 arc, i64 amount);
  void pushToTerminal(i32 node, i64 amount);
  void augment(i32 bridge);
  void FlowGraphSetOrphanFront(i32 node);
  void setOrphanRear(i32 node);
  void adoptOrphans();
  void adopt(i32 orphan);
  i32 distanceToTerminal(i32 start);
  void setFree(i32 orphan);

  Buffer<FlowNode> nodes_;
  Buffer<FlowArc> arcs_;
  i32 nodeCount_ = 0;
  i32 arcCount_ = 0;
  i32 time_ = 0;
  i64 flow_ = 0;
  Queue active_;
  i32 cutOff_ = kNone;  // the stack of an augmentation's orphans
  Queue descendants_;   // the orphans left behind by one of those
};

}  // namespace lowlux::facemask
