// The passes over a net. Each visits the input ops, the middle ops and the output ops in turn, and
// ends with the first result that is not kOk.
#pragma once

#include "vynet/runtime/codes.h"
#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

// Gives the tensors their places. kErrMismatch if one does not lie in the workspace, or has an
// absurd zero point; kErrArgument if an op has no kernel object of a known class, but it may be
// called again once they have been generated.
Result mf_Vyn_NetBind(VynNet* net);
Result mf_Vyn_NetUnbind(VynNet* net);

Result mf_Vyn_NetInferShapes(VynNet* net);
// Infers the shapes if anything has changed, or if that failed last time. kErrMismatch if an input
// is larger in any dimension than the one that the model was planned for.
Result mf_Vyn_NetPrepare(VynNet* net);

// How far a run has come. Zeros start a new run; to go on after a pause, leave the record as it is.
struct VynProgress {
  // Only a caller sets kFinished. A call then does nothing.
  enum State : u32 { kNotStarted, kRunning, kFinished };

  u32 op = 0;
  u32 list = 0;  // inputs, middle, outputs
  State state = kNotStarted;
  u32 pauseRequest = 0;
};

struct VynProgressCallback {
  void (*afterOp)(VynProgress* progress);
};

// Prepares the net and runs every kernel. kErrUnsupported for external data that the model does not
// ask for. kPaused if a kernel says so, which then runs again, or if the callback has set the pause
// request; another call with the same record goes on from there. Both pointers may be null.
Result mf_Vyn_NetForwardResumable(VynNet* net, void* externalData, VynProgress* progress,
                                  const VynProgressCallback* callback);
Result mf_Vyn_NetForward(VynNet* net, void* externalData);

// For an image without kernel objects: has the device make them.
Result mf_Vyn_NetGenerateOpEnv(VynNet* net);
// Deletes the ops and tensors. Kernel objects and planner stay in the arena.
Result mf_Vyn_NetDeleteObjects(VynNet* net);

// Where in the image the value of a key lies, or 0.
Offset mf_Vyn_NetGetParam(VynNet* net, u32 key);
// The type gives the width of the value. A change has the shapes inferred again; a run ends with
// kErrMismatch at a tensor that has thereby outgrown its place.
void mf_Vyn_NetSetParam(VynNet* net, u32 key, const void* value, DataType type);

}  // namespace lowlux::vynet
