/*
 * Computes a maximum flow, and with it the cheapest cut, in a graph that is filled once: first the
 * room, then nodes, then their edges and terminal weights, then the flow, after which each node's
 * side can be read. The main loop grows the tree of an active node until it touches the other
 * tree, pushes flow along the path found, and finds new parents for the nodes that this cut off.
 * Arcs hold what capacity is left, so running the flow uses up the capacities that were put in. A
 * node's parent is either an arc index or one of the negative marks.
 */
#include "facemask/cut/flow_graph.h"

#include <cstdlib>

namespace lowlux::facemask {
namespace {

constexpr i32 kUnreachable = std::numeric_limits<i32>::max();

}  // namespace

void FlowGraph::FlowGraphInit(MemoryManager* memory, i64 nodeCount, i64 arcCount) {
  FlowGraphRelease();
  // The arcs wait in a local until the nodes have their room too. If an allocation throws, the
  // graph stays empty, as the release left it.
  Buffer<FlowArc> arcs(memory, std::max<i64>(arcCount, 0));
  nodes_ = Buffer<FlowNode>(memory, std::max<i64>(nodeCount, 0));
  arcs_ = std::move(arcs);
}

i32 FlowGraph::FlowGraphAddNode() {
  if (nodeCount_ == std::ssize(nodes_)) return kNone;
  nodes_[nodeCount_] = {};
  return nodeCount_++;
}

void FlowGraph::FlowGraphAddEdge(i32 from, i32 to, i64 capacity, i64 reverseCapacity) {
  // Both arcs go in or neither, so the count stays even and a pair differs only in its last bit:
  // the third edge gets arcs 4 and 5.
  if (!has(from) || !has(to) || arcCount_ + 2 > std::ssize(arcs_)) return;
  const auto addArc = [this](i32 tail, i32 head, i64 room) {
    arcs_[arcCount_] = {head, nodes_[tail].firstArc, room};
    nodes_[tail].firstArc = arcCount_++;
  };
  addArc(from, to, capacity);
  addArc(to, from, reverseCapacity);
}

void FlowGraph::FlowGraphAddTerminalWeights(i32 node, i64 sourceCapacity, i64 sinkCapacity) {
  if (!has(node)) return;
  // What an earlier call left over goes back to its side first, so weights add up over calls. What
  // both sides share flows straight through the node. After (5, 3) the flow is 3 and 2 is left;
  // (1, 4) then makes it 3 against 4, which adds 3 to the flow and leaves -1.
  i64& capacity = nodes_[node].terminalCapacity;
  (capacity > 0 ? sourceCapacity : sinkCapacity) += std::abs(capacity);
  flow_ += std::min(sourceCapacity, sinkCapacity);
  capacity = sourceCapacity - sinkCapacity;
}

FaceMaskStatus FlowGraph::FlowGraphMaxFlow() {
  if (std::ssize(nodes_) > kMaxNodes) return FaceMaskErrGraphTooLarge;
  plantTrees();
  for (i32 node = takeActive(); node != kNone;) {
    const i32 bridge = growFrom(node);
    // Makes all noted distances stale before orphans are adopted. Otherwise distanceToTerminal
    // would trust a way that the augmentation has just cut.
    ++time_;
    if (bridge != kNone) {
      // The node goes on growing afterwards; marked as active, it stays out of the queue.
      nodes_[node].nextActive = node;
      augment(bridge);
      adoptOrphans();
      nodes_[node].nextActive = kNone;
    }
    // After an augmentation the same node is grown again, since it may touch the other tree
    // elsewhere, unless the adoption has set it free.
    if (bridge == kNone || nodes_[node].parent == kNone) node = takeActive();
  }
  return FaceMaskOk;
}

void FlowGraph::plantTrees() {
  time_ = 0;
  for (i32 index = 0; index < nodeCount_; ++index) {
    FlowNode& node = nodes_[index];
    node.checkedAt = time_;
    node.distance = 1;
    node.inSinkTree = node.terminalCapacity < 0;
    node.parent = node.terminalCapacity != 0 ? kTerminal : kNone;
    if (node.parent == kTerminal) FlowGraphSetActive(index);
  }
}

void FlowGraph::FlowGraphSetActive(i32 node) {
  // Even the last node in the queue has a link, to itself, so kNone means that a node isn't queued
  // and none is queued twice.
  if (nodes_[node].nextActive != kNone) return;
  (active_.first == kNone ? active_.first : nodes_[active_.last].nextActive) = node;
  active_.last = nodes_[node].nextActive = node;
}

i32 FlowGraph::takeActive() {
  while (active_.first != kNone) {
    const i32 node = active_.first;
    const i32 next = std::exchange(nodes_[node].nextActive, kNone);
    active_.first = next == node ? kNone : next;
    // Nodes set free while they waited are dropped here instead of being searched for in the
    // queue.
    if (nodes_[node].parent != kNone) return node;
  }
  return kNone;
}

// Returns an arc from the source's tree into the sink's, if the node has one.
i32 FlowGraph::growFrom(i32 index) {
  const FlowNode& node = nodes_[index];
  for (i32 arc = node.firstArc; arc != kNone; arc = arcs_[arc].next) {
    // Flow leaves the source's tree but enters the sink's, so the capacity that matters is that of
    // the arc itself in the one and of its reverse in the other.
    if (arcs_[downstream(arc, node.inSinkTree)].capacity <= 0) continue;
    FlowNode& other = nodes_[arcs_[arc].head];
    if (other.parent == kNone) {
      other.inSinkTree = node.inSinkTree;
      FlowGraphSetActive(arcs_[arc].head);
    } else if (other.inSinkTree != node.inSinkTree) {
      return downstream(arc, node.inSinkTree);
    } else if (other.checkedAt > node.checkedAt || other.distance <= node.distance) {
      continue;
    }
    // Reached by a free neighbour, and by one of the same tree that is farther from the terminal
    // than this node and was not checked more recently. The latter thus gets a shorter way.
    other.parent = reverse(arc);
    other.checkedAt = node.checkedAt;
    other.distance = node.distance + 1;
  }
  return kNone;
}

i64 FlowGraph::narrowestToTerminal(i32 node, i64 limit) const {
  const bool inSinkTree = nodes_[node].inSinkTree;
  for (i32 arc; (arc = nodes_[node].parent) != kTerminal; node = arcs_[arc].head) {
    // A parent arc runs from child to parent, whereas downstream() expects one from parent to
    // child, hence the reverse.
    limit = std::min(limit, arcs_[downstream(reverse(arc), inSinkTree)].capacity);
  }
  return std::min(limit, std::abs(nodes_[node].terminalCapacity));
}

void FlowGraph::push(i32 arc, i64 amount) {
  arcs_[arc].capacity -= amount;
  // The reverse arc gains what this one loses, so that a later path can send the flow back.
  arcs_[reverse(arc)].capacity += amount;
}

void FlowGraph::pushToTerminal(i32 node, i64 amount) {
  const bool inSinkTree = nodes_[node].inSinkTree;
  for (i32 arc; (arc = nodes_[node].parent) != kTerminal; node = arcs_[arc].head) {
    const i32 carrier = downstream(reverse(arc), inSinkTree);
    push(carrier, amount);
    // The loop has already read the parent arc, so the walk can go on although this overwrites the
    // node's parent.
    if (arcs_[carrier].capacity == 0) FlowGraphSetOrphanFront(node);
  }
  nodes_[node].terminalCapacity += inSinkTree ? amount : -amount;
  if (nodes_[node].terminalCapacity == 0) FlowGraphSetOrphanFront(node);
}

void FlowGraph::augment(i32 bridge) {
  const i32 tail = arcs_[reverse(bridge)].head;
  const i32 head = arcs_[bridge].head;
  // The least of the bridge, the arcs on both ways and the two roots' terminal capacities. At
  // least one of them drops to 0, so each augmentation uses something up.
  const i64 amount = narrowestToTerminal(head, narrowestToTerminal(tail, arcs_[bridge].capacity));
  push(bridge, amount);
  pushToTerminal(tail, amount);
  pushToTerminal(head, amount);
  flow_ += amount;
}

void FlowGraph::FlowGraphSetOrphanFront(i32 node) {
  nodes_[node].parent = kOrphan;
  nodes_[node].nextOrphan = std::exchange(cutOff_, node);
}

void FlowGraph::setOrphanRear(i32 node) {
  nodes_[node].parent = kOrphan;
  nodes_[node].nextOrphan = kNone;
  (descendants_.first == kNone ? descendants_.first : nodes_[descendants_.last].nextOrphan) = node;
  descendants_.last = node;
}

void FlowGraph::adoptOrphans() {
  while (cutOff_ != kNone || descendants_.first != kNone) {
    // The descendants of one orphan are settled before the next is taken from the stack. On each
    // path the node nearest the terminal was stacked last and so comes first. Each is unlinked
    // before adopt() runs, which may append more.
    i32& next = descendants_.first != kNone ? descendants_.first : cutOff_;
    adopt(std::exchange(next, nodes_[next].nextOrphan));
  }
}

// The new parent is the neighbour in the orphan's tree that is nearest to the terminal.
void FlowGraph::adopt(i32 orphan) {
  FlowNode& node = nodes_[orphan];
  i32 bestArc = kNone;
  i32 bestDistance = kUnreachable;
  for (i32 arc = node.firstArc; arc != kNone; arc = arcs_[arc].next) {
    const FlowNode& other = nodes_[arcs_[arc].head];
    if (arcs_[downstream(reverse(arc), node.inSinkTree)].capacity <= 0 ||
        other.inSinkTree != node.inSinkTree || other.parent == kNone) {
      continue;
    }
    // An unreachable neighbour is never less than the starting value. This rules out the orphan's
    // own descendants, which would close a ring.
    if (const i32 distance = distanceToTerminal(arcs_[arc].head); distance < bestDistance) {
      bestArc = arc;
      bestDistance = distance;
    }
  }
  if (bestArc == kNone) return setFree(orphan);
  node.parent = bestArc;
  node.checkedAt = time_;
  node.distance = bestDistance + 1;
}

// kUnreachable when the way leads through an orphan. Notes the distances along the way.
i32 FlowGraph::distanceToTerminal(i32 start) {
  const auto parentOf = [this](const FlowNode* node) { return &nodes_[arcs_[node->parent].head]; };
  i32 steps = 0;
  FlowNode* known = &nodes_[start];
  // A node checked at the present time has a way without orphans and keeps it until the adoption
  // is over, so the walk may end there.
  for (; known->checkedAt != time_; known = parentOf(known), ++steps) {
    if (known->parent == kOrphan) return kUnreachable;
    if (known->parent == kTerminal) {
      known->checkedAt = time_;
      known->distance = 1;
      break;
    }
  }
  for (FlowNode* node = &nodes_[start]; node != known; node = parentOf(node)) {
    node->checkedAt = time_;
    // With start, a node between and a root, all unchecked, the root gets 1 and steps is 2: start
    // becomes 3 and the one between 2.
    node->distance = known->distance + steps--;
  }
  return nodes_[start].distance;
}

void FlowGraph::setFree(i32 orphan) {
  FlowNode& node = nodes_[orphan];
  node.parent = kNone;
  for (i32 arc = node.firstArc; arc != kNone; arc = arcs_[arc].next) {
    const i32 neighbour = arcs_[arc].head;
    const FlowNode& other = nodes_[neighbour];
    if (other.inSinkTree != node.inSinkTree || other.parent == kNone) continue;
    // A neighbour that could still feed this node becomes active, so that growing can win the node
    // back.
    if (arcs_[downstream(reverse(arc), node.inSinkTree)].capacity > 0)
      FlowGraphSetActive(neighbour);
    // The sign is tested first, as the marks for terminal and orphan are no arc indices.
    if (other.parent >= 0 && arcs_[other.parent].head == orphan) setOrphanRear(neighbour);
  }
}

}  // namespace lowlux::facemask
