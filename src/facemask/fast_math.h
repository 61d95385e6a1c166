// Coarse, table-driven mathematics. The steps of the tables shape the masks, so the system's
// functions are no substitute. Angles are in radians.
#pragma once

#include "base/numbers.h"

namespace lowlux::facemask {

// The exact floor of the root.
u32 MaskISqrt(u32 n);
// Within one unit in the last place; the root of 0 is 5e-21.
float MaskSqrtF(float x);

// Read at the nearest quarter degree, in steps of 1/1024.
float MaskSinF(float angle);
// From the sine. The sign follows the whole degrees: 90.5 degrees still give a positive value.
float MaskCosF(float angle);
// In quarter degrees; never a right angle: the arc cosine of 0 is 89.75 degrees.
float MaskAcosF(float x);
float MaskAtanF(float x);

// To 2e-6; 0 below -88 and infinite from 89.
float MaskExpF(float x);
// 0 for n <= 1. Only the leading 13 bits of n count.
float MaskLnInt(i64 n);
// To 5e-6. NaN unless x is positive and finite.
float MaskLnF(float x);

float radiansOf(int degrees);

// The tables, entry by entry. A face reads too few entries to repay storing them.
int MaskSinTable(int quarterDegrees);  // 0..360, Q10
int MaskCosTable(int quarterDegrees);  // 0..359, Q10
double MaskExpIntTable(int k);         // e^k, 0..88
double MaskExpFracTable(int i);        // e^(i / 2^12), 0..4096
double MaskExpFineTable(int j);        // e^(j / 2^20), 0..255
double MaskLnTable(int i);             // ln(1 + i / 2^12), 0..4096
double MaskLnFineTable(int j);         // ln(1 + j / 2^22), 0..1024

}  // namespace lowlux::facemask
