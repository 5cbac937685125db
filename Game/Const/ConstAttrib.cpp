/*
 * Answers questions about attributes from a constant table, whose rows come from a data file and
 * are indexed by the attribute's number.
 */
#include "Game/Const/ConstAttrib.h"

#include "Engine/Text/Text.h"

namespace {

struct Attribute {
    u32  profession;
    bool isPrimaryOnly;
    u32  name, description;
};
constexpr Attribute ATTRIBUTES[] = {
#include "Game/Const/Data/Attributes.txt"
};
// Stops a missing or extra row at compile time. Rows in the wrong order would go unnoticed.
static_assert(std::size(ATTRIBUTES) == ATTRIBUTE_COUNT);

const Attribute& GetAttribute(u32 attribute) {
    ASSERT(attribute < ATTRIBUTE_COUNT);
    return ATTRIBUTES[attribute];
}

}  // namespace

u32 ConstAttribGetProfession(u32 attribute) { return GetAttribute(attribute).profession; }
bool ConstAttribGetPrimaryOnly(u32 attribute) { return GetAttribute(attribute).isPrimaryOnly; }
u32 ConstAttribGetName(u32 attribute) { return GetAttribute(attribute).name; }
u32 ConstAttribGetDescription(u32 attribute) { return GetAttribute(attribute).description; }

u32 ConstAttribNextOfProfession(u32 profession, u32& cursor) {
    while (cursor < ATTRIBUTE_COUNT) {
        // The cursor moves on before the match is returned, so the next call continues behind it:
        // a match in row 4 returns 4 and leaves 5.
        if (ATTRIBUTES[cursor++].profession == profession)
            return cursor - 1;
    }
    return ATTRIBUTE_COUNT;
}
