// Lends the tests of this folder a pool, as the engine does for its work. Otherwise each small step
// would start threads of its own.
#include "threadpool/row_bands.h"

namespace lowlux {
namespace {

const OwnedThreadPool pool = ThreadPool_Create(3);
const LentPool lent(pool.get());

}  // namespace
}  // namespace lowlux
