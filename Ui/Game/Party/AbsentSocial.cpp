#include "Engine/Text/Text.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Agent/GmAgentDialogue.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/Agent/GmNpc.h"
#include "Ui/Game/Agent/GmPosseRoster.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Chat/GmFriendsList.h"
#include "Ui/Game/Chat/GmNotifyText.h"
#include "Ui/Game/Chat/GmPerson.h"
#include "Ui/Game/Chat/GmVote.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/Game/Party/PtSearch.h"
#include "Ui/Game/Party/PtUtil.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]
#define ABSENT_PROC(name) \
    ABSENT intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT_PROC(GmChatProc)
ABSENT_PROC(GmFriendsListProc)
ABSENT_PROC(GmNotifyTextProc)
ABSENT_PROC(GmVoteProc)
ABSENT_PROC(GmAgentDialogueProc)
ABSENT_PROC(GmAgentDollProc)
ABSENT_PROC(GmAgentNameLabelProc)
ABSENT_PROC(GmAgentStatusProc)
ABSENT_PROC(GmUpkeepInfoProc)
ABSENT_PROC(GmAgentCommanderProc)
ABSENT_PROC(GmPetCommanderProc)
ABSENT_PROC(GmNpcProc)
ABSENT_PROC(GmPosseRosterProc)
ABSENT_PROC(GuildProc)
ABSENT_PROC(VnGuildAddServiceProc)
ABSENT_PROC(VnGuildAdjustFactionProc)
ABSENT_PROC(VnGuildRegisterProc)
ABSENT_PROC(VnGuildTabardProc)
ABSENT_PROC(PtFrameProc)
ABSENT_PROC(PtMinionWindowProc)
ABSENT_PROC(PtRedirectProc)
ABSENT_PROC(PtRosterProc)
ABSENT_PROC(PtSearchProc)
ABSENT_PROC(UiTabardViewProc)
ABSENT bool IsActionKeyHeld() { return false; }
ABSENT void GmPersonFriendOnline(const char16_t*, const char16_t*) {}
ABSENT void GmPersonFriendOffline(const char16_t*, const char16_t*) {}
ABSENT void GmPersonGuildOnline(const char16_t*, const char16_t*) {}
ABSENT void GmPersonGuildOffline(const char16_t*, const char16_t*) {}
ABSENT void GmPersonTick(f32) {}
ABSENT void GmPersonClear() {}
ABSENT const char16_t* GmFormatProfessionLevel(u32, u32, u32) { return TextEncodeId(1); }
ABSENT const char16_t* GmFormatAgentProfessionLevel(u32, bool) { return TextEncodeId(1); }
ABSENT const GmHeroSlot* GmHeroSlotFind(u32) { return nullptr; }
ABSENT const GmHeroSlot* GmHeroSlotAt(u32) { return nullptr; }
ABSENT const GmHeroSlot* GmHeroSlotNext(u32&) { return nullptr; }
ABSENT void GmHeroSlotAdd(u32) {}
ABSENT void GmHeroSlotRemove(u32) {}
ABSENT void GmHeroSlotSync() {}
ABSENT s32  HeroSlotIndex(u32) { return -1; }
ABSENT void GuildContextReset() {}
