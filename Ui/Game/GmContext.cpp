/*
 * Holds the single GmContext, created on first use, and resets it together with the state kept by
 * other modules.
 */
#include "Ui/Game/GmContext.h"
#include "Game/Client/CommCli.h"
#include "Ui/Game/Chat/GmPerson.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/Game/Observe/Atn.h"
#include "Ui/Game/Skill/GmCtlSkListContext.h"

GmContext& GmContextGet() {
    static GmContext context;
    return context;
}

void GmContextReset() {
    AtnContextReset();
    ChatClearAll();
    GuildContextReset();
    GmHelpGuideClearRecent();
    GmPersonClear();
    GmCtlSkListContextClear();
    // Assigned in place, so references from GmContextGet stay valid. The defaults return, such as
    // a zoom of 1.
    GmContextGet() = {};
}
