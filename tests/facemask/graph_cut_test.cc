/*
 * Checks a maximum-flow solver against a slow but simple search, then a mask refinement on small
 * drawn scenes. The random test enters the same capacities in a FlowGraph and in a matrix, drains
 * the matrix one unit at a time and expects both totals to agree. The other tests pin down limits,
 * ignored links and error codes.
 */
#include "facemask/cut/graph_cut.h"

#include "facemask/cut/flow_graph.h"
#include "facemask/scenes.h"

namespace lowlux::facemask {
namespace {

using Matrix = std::vector<std::vector<i64>>;

// Pushes one unit from `node` to the last node, if there is a way.
bool pushUnit(Matrix& room, std::size_t node, std::vector<bool>& seen) {
  if (node + 1 == room.size()) return true;
  seen[node] = true;
  for (std::size_t next = 0; next < room.size(); ++next) {
    // Skipping seen nodes ends the search on cycles. The marks are never cleared here, so the
    // caller must pass fresh ones for each unit.
    if (seen[next] || room[node][next] == 0 || !pushUnit(room, next, seen)) continue;
    // Room used one way becomes room the other way, so a later unit can undo an earlier choice.
    // Without this the count could stop below the maximum.
    --room[node][next];
    ++room[next][node];
    return true;
  }
  return false;
}

TEST(FlowGraph, FindsTheFlowOfAPlainSearch) {
  test::Random random;
  for (int round = 0; round < 300; ++round) {
    const int count = random.between(2, 16);
    // Node `count` is the source and `count + 1`, the last, is the sink that pushUnit looks for.
    Matrix room(count + 2, std::vector<i64>(count + 2));
    const auto add = [&](int from, int to) {
      const int capacity = std::max(random.between(-3, 9), 0);
      room[from][to] += capacity;
      return capacity;
    };
    FlowGraph graph;
    graph.FlowGraphInit(nullptr, count, 4 * count);
    for (int i = 0; i < count; ++i) graph.FlowGraphAddNode();
    for (int i = 0; i < 2 * count; ++i) {
      const int a = i / 2;
      // A step of 1 to count - 1 keeps b different from a. Each a comes up twice, so its terminal
      // weights have to add up.
      const int b = (a + random.between(1, count - 1)) % count;
      graph.FlowGraphAddTerminalWeights(a, add(count, a), add(a, count + 1));
      graph.FlowGraphAddEdge(a, b, add(a, b), add(b, a));
    }
    ASSERT_EQ(graph.FlowGraphMaxFlow(), FaceMaskOk);
    i64 flow = 0;
    for (std::vector<bool> seen; seen.assign(count + 2, false), pushUnit(room, count, seen);)
      ++flow;
    ASSERT_EQ(graph.flow(), flow) << round;
  }
}

TEST(FlowGraph, IgnoresWhatHasNoRoomAndLimitsItsSize) {
  FlowGraph graph;
  graph.FlowGraphInit(nullptr, 3, 2);
  for (const i32 index : {0, 1, 2, FlowGraph::kNone}) EXPECT_EQ(graph.FlowGraphAddNode(), index);
  graph.FlowGraphAddTerminalWeights(0, 9, 0);
  graph.FlowGraphAddTerminalWeights(1, 0, 9);
  // The link to kNone is ignored and the first link to 1 uses up the limit of 2, one for each
  // direction. The repeat is dropped, so the flow is 4 and not 8.
  for (const i32 to : {FlowGraph::kNone, 1, 1}) graph.FlowGraphAddEdge(0, to, 4, 4);
  ASSERT_EQ(graph.FlowGraphMaxFlow(), FaceMaskOk);
  EXPECT_EQ(graph.flow(), 4);
  for (const i32 node : {0, 1, 2}) EXPECT_EQ(graph.isOnSinkSide(node), node == 1);
  // The size is refused when the flow is asked for; nothing is checked at the Init call.
  graph.FlowGraphInit(nullptr, 81'921, 0);
  EXPECT_EQ(graph.FlowGraphMaxFlow(), FaceMaskErrGraphTooLarge);
}

TEST(GraphCut, SpreadsFromSeedsToTheEdgeOfTheirColour) {
  const auto colourOf = [](MaskPoint p) { return p.x < 6 ? kSkin : kWall; };
  const auto distances = test::flatPlane<i32>({12, 8}, 0);
  const auto refine = [&](MaskFormat format, MaskPlaneView mask) {
    return MaskGraphCutRefine(nullptr, drawImage(format, {12, 8}, colourOf), distances, mask);
  };
  for (const MaskFormat format : {MaskFormat::kPacked422, MaskFormat::kBgr}) {
    // Columns 2 to 5 are neither 0 nor kFace. They share the seeds' colour, so they become face,
    // and the cut falls at column 6.
    auto mask = maskOf(Art(8, "##9999......"));
    ASSERT_EQ(refine(format, mask), FaceMaskOk);
    EXPECT_EQ(artOf(mask), Art(8, "######......"));
  }
  auto nothing = maskOf({12, 8}, {});
  EXPECT_EQ(refine(MaskFormat::kPacked422, nothing), FaceMaskErrZeroScale);
  EXPECT_EQ(refine(MaskFormat::kYuv444, nothing), FaceMaskErrBadValue);
  EXPECT_EQ(refine(MaskFormat::kBgr, {}), FaceMaskErrNull);
}

}  // namespace
}  // namespace lowlux::facemask
