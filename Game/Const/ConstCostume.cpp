/*
 * Maps costumes to their models and aura, and models back to costumes. The searches read through
 * the same getters as direct lookups, so both see one table for bodies and one for heads. Row 0
 * stands for no costume: the getters reject it, and the searches return it on failure.
 */
#include "Game/Const/ConstCostume.h"

#include "Game/Const/ConstEffect.h"
#include "Game/Const/ConstTable.h"

namespace {

constexpr u32 KEY_PART = 3;             // the part whose model identifies a costume

struct BodyCostume {
    u32 aura = AURA_NONE;
    u32 models[COSTUME_COLUMNS][COSTUME_PARTS] = {};
};
const BodyCostume& GetBody(u32 row) {
    // One more than the number of costumes, because rows start at 1 and index 0 is never read.
    static const ConstTable<BodyCostume, COSTUMES_A + 1> costumes{
#include "Game/Const/Data/CostumesA.txt"
    };
    ASSERT(row > 0);
    return costumes[row];
}

struct HeadCostume {
    u32 aura = AURA_NONE;
    u32 models[COSTUME_COLUMNS] = {};
};
const HeadCostume& GetHead(u32 row) {
    static const ConstTable<HeadCostume, COSTUMES_B + 1> costumes{
#include "Game/Const/Data/CostumesB.txt"
    };
    ASSERT(row > 0);
    return costumes[row];
}

}  // namespace

u32 ConstCostumeGetA(u32 row) { return GetBody(row).aura; }
u32 ConstCostumeGetAModel(u32 row, u32 part, u32 column) {
    ASSERT(part < COSTUME_PARTS && column < COSTUME_COLUMNS);
    return GetBody(row).models[column][part];
}
u32 ConstCostumeFindA(u32 model, u32 column) {
    // Cells without a model are 0, so a search for model 0 could match one of them; the loop is
    // skipped instead.
    for (u32 row = 1; row <= COSTUMES_A && model; ++row) {
        if (ConstCostumeGetAModel(row, KEY_PART, column) == model)
            return row;
    }
    return 0;
}

u32 ConstCostumeGetB(u32 row) { return GetHead(row).aura; }
u32 ConstCostumeGetBModel(u32 row, u32 column) {
    ASSERT(column < COSTUME_COLUMNS);
    return GetHead(row).models[column];
}
u32 ConstCostumeFindRow(u32 model, u32 column) {
    for (u32 row = 1; row <= COSTUMES_B && model; ++row) {
        if (ConstCostumeGetBModel(row, column) == model)
            return row;
    }
    return 0;
}
