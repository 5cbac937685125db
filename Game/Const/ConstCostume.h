#pragma once
#include "Base/rtl/Types.h"

// Costumes for the body (A, with four parts) and the head (B). Rows are costumes, numbered from 1. Columns are
// professions, with profession 1 in column 0. A costume item identifies its costume by the model in column 0.

constexpr u32 COSTUMES_A = 23, COSTUMES_B = 59, COSTUME_COLUMNS = 10, COSTUME_PARTS = 4;
// Return the row of the costume with this model, or 0 if there is none.
u32 ConstCostumeFindA(u32 model, u32 column);
u32 ConstCostumeFindRow(u32 model, u32 column);     // of a head costume

u32 ConstCostumeGetA(u32 row);                      // the aura of the body costume
u32 ConstCostumeGetB(u32 row);                      // the aura of the head costume
u32 ConstCostumeGetAModel(u32 row, u32 part, u32 column);
u32 ConstCostumeGetBModel(u32 row, u32 column);
