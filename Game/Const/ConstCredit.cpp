/*
 * Walks through the credits of one chapter, keeping the position in the caller's cursor.
 */
#include "Game/Const/ConstCredit.h"
#include "Engine/Text/Text.h"

#include <vector>

const ConstCreditCategory* ConstCreditCategoryNext(u32 chapter, u32& cursor) {
    static const std::vector<ConstCreditCategory> categories = {
#include "Game/Const/Data/Credits.txt"
    };
    while (cursor < categories.size()) {
        // The cursor advances before the result is returned, so the next call resumes after this
        // match.
        if (categories[cursor++].chapter == chapter)
            return &categories[cursor - 1];
    }
    return nullptr;
}
