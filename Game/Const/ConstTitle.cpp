/*
 * Looks up a title's text id; omitted rows yield TextIdNone.
 */
#include "Game/Const/ConstTitle.h"

#include "Game/Const/ConstTable.h"

u32 ConstTitleGetName(u32 title) {
    static const ConstTable<ConstTextId, TITLE_COUNT> titles{
#include "Game/Const/Data/Titles.txt"
    };
    return titles[title].text;
}
