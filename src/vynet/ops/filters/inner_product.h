// The fully connected layer on one item: output value o is bias(o) + row o of the weights times the
// whole input, the values of both counted by channel, row and column.
#pragma once

#include "vynet/ops/filters/filter_call.h"

namespace lowlux::vynet {

using VynInnerProductJobQua = FilterCall<nn::ByteFilters>;

void mf_Vyn_InnerProduct_Neon_FL(const FilterCall<nn::FloatFilters>* job);
void mf_Vyn_InnerProduct_Neon_Quant(const VynInnerProductJobQua* job);

}  // namespace lowlux::vynet
