/*
 * Tells the player about events, either in popups or as lines in the chat. The handlers in
 * HANDLERS receive the messages of the game and pass them to the functions above the table, while
 * GmViewPostNotices collects what should be said all at once. Popups are children of the game
 * view: some kinds are queued, others replace or update the frame that is already there. An error
 * popup is created by ShowError, which also starts a timer, and is faded out by GmViewFadeError.
 */
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlText.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GmName.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PyCliSearch.h"
#include "Game/Const/ConstAccount.h"
#include "Game/Const/ConstKey.h"
#include "Game/Const/ConstMission.h"
#include "Item/ItCli.h"
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/Game/Agent/GmAgentDialogue.h"
#include "Ui/Game/Book/Credits.h"
#include "Ui/Game/Chat/GmNotifyText.h"
#include "Ui/Game/Chat/GmPerson.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Notice/GmHint.h"
#include "Ui/Game/Notice/GmPromotion.h"
#include "Ui/Game/Notice/GmUnlockBlurb.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/UiAccountFeature.h"
#include "Ui/UiApi.h"
#include "Ui/UiChatKeeper.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

// Messages to the player: popups and lines in the chat.

namespace {

constexpr f32 ERROR_SECONDS = 1.5f;             // the popup is shown for this time, and takes as long to fade out

// The text is a text id, which is encoded together with its arguments before it is posted.
void PostText(u32 channel, u32 text, TextArgs args = {}) { CommCliPostText(channel, TextEncodeIdArgs(text, args)); }
// Only the player's own choice to hide the child counts. If it is hidden for another reason,
// entries are still queued.
bool IsTurnedOn(u32 child) { return GmViewChildFrame(child) && !(g_view.hidden[child] & GM_HIDE_PLAYER); }
// The entry and the data it points to can be temporaries of the caller, so these pointers are only
// good until the call returns.
void AddToQueue(u32 child, const UiContainerChild& entry) { GmViewSendToChild(child, UI_QUEUE_ADD, &entry); }

// If the player has turned notices off, the text is dropped and not kept for later.
void ShowNotice(const char16_t* text) {
    if (IsTurnedOn(GM_CHILD_NOTICES))
        AddToQueue(GM_CHILD_NOTICES, {0, 0, GmNotifyTextProc, text});
}

void ShowError(const char16_t* text) {
    constexpr u32 sound = 230194, outlined = 8;
    // Replacing the child means that there is at most one error popup. A new error takes the place
    // of the one before it, even if that one is still fading.
    const HFrame popup = GmViewReplaceChild(GM_CHILD_ERROR, u32(FRAME_STYLE_WINDOW) | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE,
                                            CtlTextProc, text, u"TxtError");
    UiStyleText(popup, UI_FONT_HEADING, UI_COLOR_WARNING, outlined);
    FrameSetPriority(popup, 1);
    FrameApplyForm(g_view.frame, u"GmView-Popup");
    // The timer belongs to the view's frame and not to the popup, so GmViewFadeError has to look
    // the popup up again.
    FrameSetTimer(g_view.frame, GM_TIMER_ERROR, ERROR_SECONDS);
    UiPlaySound(FileIdToName(sound), false);
}

// A promotion that has ended is announced in the middle of the screen, the others in the upper left corner.
void PlacePromotion(HFrame hint, bool hasEnded) {
    // Heights count upward from the bottom of the screen. On a screen of 1024 by 768, a hint of
    // 400 by 200 is centred at 312, 284, while the upper left position is 25, 698, which is 70
    // below the top edge.
    constexpr f32 left = 25, top = 70;
    const FrameSize screen = g_view.size, size = FrameGetDesiredSize(hint, screen);
    if (hasEnded)
        FrameSetAnchoredRect(hint, {(screen.width - size.width) / 2, (screen.height - size.height) / 2}, size, 0);
    else
        FrameSetAnchoredRect(hint, {left, screen.height - top}, {}, FRAME_EDGE_LEFT | FRAME_EDGE_TOP);
}

// Shows a promotion. `event` says whether it has started or ended, or whether this is a reminder.
void ShowPromotion(u32 event, const PromotionMsg& promotion) {
    // Only the end of a promotion is shown as a modal window. The other events leave the game
    // usable while the hint is open.
    const bool hasEnded = event == UI_MSG_PROMOTION_ENDED;
    constexpr u32 childStyle = FRAME_STYLE_WINDOW | FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_RESIZE_PARENT;
    constexpr u32 hintType = 4;
    const u32 modalStyle = hasEnded ? u32(FRAME_STYLE_MODAL) : 0;
    // This holds a pointer to the message's data and lives on the stack, so it serves only for
    // creating the frame below.
    const GmPromotion param = {event, &promotion};
    if (promotion.promotion >= PROMOTIONS)
        return;                                     // this version has no such promotion
    // This has to be read before the child is replaced, because afterwards there always seems to
    // have been one.
    const bool isFirst = !GmViewChildFrame(GM_CHILD_PROMOTION);
    const HFrame hint = GmViewReplaceChild(GM_CHILD_PROMOTION, childStyle | modalStyle, GmPromotionProc, &param);
    // Creating the hint can fail, and the steps below need a valid frame.
    if (!FrameIsValid(hint))
        return;
    FrameAddProc(hint, UiCtlHintProc, hintType | UI_TIP_CLOSABLE);
    PlacePromotion(hint, hasEnded);
    // A promotion that replaces another one appears at once. Only the first fades in, over half a
    // second, so that a series of messages doesn't flicker.
    if (isFirst)
        FrameAnimateAlpha(hint, FRAME_FADE_FROM_START, 0, 1, 0.5f);
}

// Queues a notice about something that the player has unlocked. `data` is the event's data.
void ShowUnlock(u32 event, FrameArg data) {
    constexpr u32 priority = 1;
    // The queue is created when it is first needed, and again if it has gone since, so its
    // existence is checked for every unlock.
    if (!GmViewChildFrame(GM_CHILD_UNLOCKS))
        GmViewCreateChild(GM_CHILD_UNLOCKS, UI_QUEUE_ENDS_EMPTY, UiFrameQueueProc, priority, u"UnlockBlurb");
    FrameApplyForm(g_view.frame, u"GmView-Popup");
    // The data is a pointer to a message for some events and a plain number for others, such as
    // the skill in UI_MSG_SKILL_UNLOCKED. The event has to travel with it, because it alone tells
    // how to read the data.
    const GmUnlock unlock = {event, data};
    AddToQueue(GM_CHILD_UNLOCKS, {0, 0, GmUnlockBlurbProc, &unlock});
}

// Shows that a quest or a mission is completed.
void ShowCompletion(u32 event, const CompletionMsg& completion) {
    // One frame serves all the completion events. It is created once and then reused, and the
    // event sent with the data tells it what to show.
    if (!GmViewChildFrame(GM_CHILD_COMPLETION))
        FrameSetPriority(GmViewCreateChild(GM_CHILD_COMPLETION, FRAME_STYLE_FILL, GmQuestCompleteProc), 6);
    GmViewSendToChild(GM_CHILD_COMPLETION, GM_COMPLETION_SHOW, &completion, event);
}

// While the world map or a cinematic hides the dialogue, speech only appears in the chat. By the time the dialogue is
// visible again, it would be out of date.
void ShowDialogue(const AgentSpeechMsg& speech) {
    // Important speech has a queue of its own, so it doesn't wait behind the rest. The other queue
    // shows its portraits on the right.
    const u32 queue = speech.isImportant ? GM_CHILD_DIALOGUE_1 : GM_CHILD_DIALOGUE_2;
    const u32 style = speech.isImportant ? 0 : u32(GM_DIALOGUE_PORTRAIT_RIGHT);
    // Unlike IsTurnedOn, this tests for any reason to be hidden, because speech has the chat to
    // fall back on. A missing queue leads there too.
    if (GmViewChildFrame(queue) && !g_view.hidden[queue])
        return AddToQueue(queue, {style, 0, GmAgentDialogueProc, &speech});
    const ChatMsg line = {CHAT_TEAM, speech.text, speech.name, nullptr, speech.agent};
    NotifyWindows(UI_MSG_CHAT_AGENT, line);
}

// Heroes

// Returns the name of the command's key, or of the command itself if it has no key.
const char16_t* GetKeyName(u32 command) {
    const char16_t* name = GmCommandGetKeyName(command);
    return name ? name : ConstKeyGetName(command);
}

void PostHeroSpeech(const ActiveHero& hero, const char16_t* speech) {
    constexpr u32 lineText = 1643, unknownName = 3;
    // The name is chosen in three steps: the name in the hero's data if it isn't empty, then the
    // name of the agent, then a general text for an unknown name. The first is a plain string and
    // the others are encoded, so they need different kinds of argument.
    const HeroData* data = CharCliFindHeroData(hero.hero);
    const char16_t* name = CharCliGetAgentName(hero.agent);
    const TextArg speaker = data && *data->name ? TextArg(TextStr1, data->name)
                                                : TextArg(TextEncoded1, name ? name : TextEncodeId(unknownName));
    PostText(CHAT_TEAM, lineText, {speaker, {TextEncoded2, speech}});
}

void ReportMissingEquipment(const ActiveHero& hero) {
    constexpr u32 noSkillsText = 56560, noWeaponText = 56561;
    // A single skill in any slot is enough to avoid the first message. The two checks are
    // independent, so a hero can post both lines.
    bool hasSkill = false;
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
        hasSkill |= CharCliGetSkillbarSlot(hero.agent, slot).skill != 0;
    if (!hasSkill)
        PostHeroSpeech(hero, TextEncodeIdArgs(noSkillsText, {{TextEncoded1, GetKeyName(GM_KEY_SKILLS)}}));
    // Only the main hand is checked. An item in the other hand alone still leads to the message.
    if (!ItCliGetEquippedItem(hero.inventory, EQUIP_MAIN_HAND))
        PostHeroSpeech(hero, TextEncodeIdArgs(noWeaponText, {{TextEncoded1, GetKeyName(GM_KEY_INVENTORY)}}));
}

// Reports if the hero has many unspent attribute points, or is the one who can't take part in matches between players.
void ReportHeroProblems(const ActiveHero& hero) {
    constexpr u32 toleratedPoints = 9, unspentPointsText = 56362;
    constexpr u32 excludedHero = 16, excludedText = 82876, excludedNameText = 82779;
    // An agent without attribute data counts as having no unspent points.
    const u32 unspent = CharCliAttribHasAgent(hero.agent) ? CharCliAttribGetFreePoints(hero.agent) : 0;
    // Both limits must be exceeded. With 30 points in total, 12 unspent are more than 9 but not
    // more than 15, so nothing is posted, while 16 are reported. With 15 in total, half is rounded
    // down to 7, but 9 unspent are still tolerated and 10 aren't.
    if (unspent > toleratedPoints && unspent > CharCliAttribGetTotalPoints(hero.agent) / 2) {
        const char16_t* key = GetKeyName(GM_KEY_SKILLS);
        PostHeroSpeech(hero, TextEncodeIdArgs(unspentPointsText, {{TextNum1, unspent}, {TextEncoded1, key}}));
    }
    // The map's flags are only looked at for this one hero. The line is a notice and isn't spoken
    // by the hero.
    const bool isExcluded = hero.hero == excludedHero && MsCliGetMapFlags() & MAP_PVP;
    if (isExcluded)
        PostText(CHAT_NOTICE, excludedText, {{TextEncoded1, TextEncodeId(excludedNameText)}});
}

// Friends and the guild

void OnFriendChanged(const FriendChangedMsg& change) {
    const FriendRecord& record = *change.record;
    // The record can be of another type than a friend, and changes to those aren't announced.
    if (record.type != FRIEND_FRIEND)
        return;
    // Only going from offline to online or back is announced. A change between two online statuses
    // matches neither condition and stays silent.
    if (change.previousStatus == FRIEND_OFFLINE && FriendIsOnline(record.status))
        GmPersonFriendOnline(record.name, record.characterName);
    else if (FriendIsOnline(change.previousStatus) && record.status == FRIEND_OFFLINE)
        GmPersonFriendOffline(record.name, record.characterName);
}

void OnMemberChanged(const GuildMemberMsg& change) {
    const GuildMember& member = *change.member;
    const char16_t* ownName = GuCliGetPlayerName();
    // Any status other than 0 counts as online, so a change from 1 to 2 makes both values true and
    // isn't announced.
    const bool wasOnline = change.previousStatus, isOnline = member.status;
    // The player's own entry is skipped. The names are compared as views, which compares the
    // characters and not the pointers. Without a name of their own, nobody is filtered out.
    if ((ownName && std::u16string_view(ownName) == member.name) || wasOnline == isOnline)
        return;
    if (isOnline)
        GmPersonGuildOnline(member.name, member.displayName);
    else
        GmPersonGuildOffline(member.name, member.displayName);
}

void OnInvitation(const GuildInvitation& invitation) {
    constexpr u32 allianceText = 32919, guestText = 1844, memberText = 32920;
    // An invitation to an alliance names only the guild. The other kinds also name the person who
    // sent it, so their texts take a second argument.
    if (invitation.kind == GUILD_INVITE_ALLIANCE)
        PostText(CHAT_NOTICE, allianceText, {{TextStr1, invitation.guildName}});
    else
        PostText(CHAT_NOTICE, invitation.kind == GUILD_INVITE_GUEST ? guestText : memberText,
                 {{TextStr1, invitation.inviter}, {TextStr2, invitation.guildName}});
}

// The parameter of each function has to be of the type that its message carries. A handler with
// the wrong type would read the data as something else.
constexpr GmViewHandler HANDLERS[] = {
    {UI_MSG_CHAT_LINE,
     [](const ChatMsg& line) {
         // Lines of other channels need no popup and are ignored here.
         if (line.channel == CHAT_ERROR)
             ShowError(line.text);
     }},
    {UI_MSG_PARTY_REFUSED,
     [](const PartyRefusedMsg& refusal) {
         constexpr u32 onlyLeaderText = 51806;
         const auto [code, isFromServer] = refusal;
         // Codes from the server have texts of their own, but those up to GcResultCancelled aren't
         // worth an error line.
         if (isFromServer && code > GcResultCancelled)
             CommCliPostText(CHAT_ERROR, UiErrorGetText(0, &code).text);
         else if (code == PARTY_NOT_LEADER)         // repeated clicks while a request is pending aren't reported
             PostText(CHAT_ERROR, onlyLeaderText);
     }},
    {UI_MSG_PARTY_ENTRY_QUESTION,
     [](const PartyQuestionMsg& question) {
         constexpr u32 battleReason = 8;
         // The question is put only to the leader, and only for this one reason.
         if (question.reason == battleReason && PyCliIsLeader()) {
             // Removing an earlier question first keeps message boxes from piling up when the
             // question is repeated.
             GmViewDestroyChildren(GM_CHILD_PARTY_QUESTION);
             UiMessageBoxCreate(g_view.frame, GM_CHILD_PARTY_QUESTION, question.text);
         }
     }},
    {UI_MSG_AGENT_SPEECH, [](const AgentSpeechMsg& speech) { ShowDialogue(speech); }},
    {UI_MSG_HINT,
     [](const HintMsg& hint) {
         // The key identifies a hint. One that is already queued isn't added a second time, and
         // UI_MSG_HINT_REMOVED uses the same key to take it out.
         if (IsTurnedOn(GM_CHILD_HINTS) && !GmViewSendToChild(GM_CHILD_HINTS, UI_QUEUE_GET, hint.key))
             AddToQueue(GM_CHILD_HINTS, {0, hint.key, GmHintProc, &hint});
     }},
    {UI_MSG_HINT_REMOVED, [](u32 key) { GmViewSendToChild(GM_CHILD_HINTS, UI_QUEUE_REMOVE, key); }},
    {UI_MSG_NOTICE, [](const NoticeMsg& notice) { ShowNotice(notice.text); }},
    {UI_MSG_QUEST_ADDED,
     [](const QuestMsg& added) {
         constexpr u32 newQuestText = 1735;
         // A quest with an empty name gives no notice.
         if (const char16_t* name = CharCliGetQuestInfo(added.quest).name; *name)
             ShowNotice(TextEncodeIdArgs(newQuestText, {{TextEncoded1, name}}));
     }},

    {UI_MSG_PROMOTION_ENDED, [](const PromotionMsg& promotion) { ShowPromotion(UI_MSG_PROMOTION_ENDED, promotion); }},
    {UI_MSG_PROMOTION_STARTED,
     [](const PromotionMsg& promotion) { ShowPromotion(UI_MSG_PROMOTION_STARTED, promotion); }},
    {UI_MSG_PROMOTION_REMINDER,
     [](const PromotionMsg& promotion) { ShowPromotion(UI_MSG_PROMOTION_REMINDER, promotion); }},
    {UI_MSG_HERO_UNLOCKED, [](const HeroUnlockedMsg& hero) { ShowUnlock(UI_MSG_HERO_UNLOCKED, &hero); }},
    {UI_MSG_UPGRADE_UNLOCKED,
     [](const UpgradeUnlockedMsg& upgrade) { ShowUnlock(UI_MSG_UPGRADE_UNLOCKED, &upgrade); }},
    {UI_MSG_MAP_UNLOCKED,
     [](const MapUnlockedMsg& map) {
         // Maps that aren't news are passed over without a popup.
         if (map.isNews)
             ShowUnlock(UI_MSG_MAP_UNLOCKED, &map);
     }},
    {UI_MSG_SKILL_UNLOCKED, [](u32 skill) { ShowUnlock(UI_MSG_SKILL_UNLOCKED, skill); }},
    {UI_MSG_QUEST_COMPLETE,
     [](const CompletionMsg& completion) { ShowCompletion(UI_MSG_QUEST_COMPLETE, completion); }},
    {UI_MSG_MISSION_COMPLETE,
     [](const CompletionMsg& completion) { ShowCompletion(UI_MSG_MISSION_COMPLETE, completion); }},
    {UI_MSG_MAP_STATUS_LIST,
     [](const CompletionMsg& completion) { ShowCompletion(UI_MSG_MAP_STATUS_LIST, completion); }},
    {UI_MSG_MAP_STATUS_FLAGS,
     [](const CompletionMsg& completion) { ShowCompletion(UI_MSG_MAP_STATUS_FLAGS, completion); }},
    {UI_MSG_VANQUISH_COMPLETE,
     [](const CompletionMsg& completion) { ShowCompletion(UI_MSG_VANQUISH_COMPLETE, completion); }},
    {UI_MSG_SCORE_SUMMARY,
     [](const ScoreSummaryMsg& scores) {
         // Scores that arrive while the summary is open update it. Otherwise they are handed to
         // the new frame when it is created.
         if (GmViewChildFrame(GM_CHILD_SCORE))
             GmViewSendToChild(GM_CHILD_SCORE, SCORE_SUMMARY_SET, &scores);
         else
             FrameSetPriority(GmViewCreateChild(GM_CHILD_SCORE, FRAME_STYLE_RELAYOUT_PARENT, ScoreSummaryProc, &scores),
                              3);
     }},
    {UI_MSG_CREDITS,
     [](u32 campaign) {
         if (!GmViewChildFrame(GM_CHILD_CREDITS_ROLL))
             FrameSetPriority(GmViewCreateChild(GM_CHILD_CREDITS_ROLL, FRAME_STYLE_FILL, CreditsProc), -4);
         // The message is sent whether or not the frame is new, since creating it doesn't tell it
         // which campaign to show.
         GmViewSendToChild(GM_CHILD_CREDITS_ROLL, CREDITS_SHOW, campaign);
     }},

    // In the chat
    {UI_MSG_ACCOUNT_FEATURE_CHANGED,
     [](const AcctFeature& changed) {
         constexpr u32 remainingUsesText = 1728;
         const u32 kind = UiAccountFeatureKindOf(changed.feature);
         // A feature of no known kind counts as 0, and with 0 uses nothing is posted.
         if (const u32 count = kind != UI_FEATURE_KIND_NONE ? UiAccountFeatureGetCount(kind) : 0)
             PostText(CHAT_NOTICE, remainingUsesText,
                      {{TextNum1, count}, {TextEncoded1, TextEncodeId(UiAccountFeatureGetNameId(kind))}});
     }},
    {UI_MSG_HERO_ACTIVATED, [](const ActiveHero& hero) { ReportHeroProblems(hero); }},
    {UI_MSG_HERO_MODE,
     [](const ActiveHero& hero) {
         // The answers are consecutive texts in the order of the modes: mode 0 uses 56359 and mode
         // 1 uses 56360. The text 56362 is already the one for unspent points, so the modes can't
         // simply be extended up to it.
         constexpr u32 firstAnswerText = 56359;
         // The mode is added to a text id, so a value out of range would post an unrelated text.
         if (hero.mode < HERO_MODES)
             PostHeroSpeech(hero, TextEncodeId(firstAnswerText + hero.mode));
     }},
    {UI_MSG_FRIEND_CHANGED, [](const FriendChangedMsg& change) { OnFriendChanged(change); }},
    {UI_MSG_GUILD_MEMBER_CHANGED, [](const GuildMemberMsg& change) { OnMemberChanged(change); }},
    {UI_MSG_GUILD_INVITATION_ADDED, [](const GuildInvitation& invitation) { OnInvitation(invitation); }},
    {UI_MSG_PARTY_PLAYER_ADDED,
     [](const PartyMemberMsg& added) {
         // Players who join other parties aren't recorded as contacts.
         if (added.party == PARTY_OWN)
             GmViewAddRecentContact(added.member, FRIEND_PARTY_MET);
     }},
    {UI_MSG_SEARCH_REQUEST_RECEIVED,
     [](u32 listing) {
         constexpr u32 wantsToJoinText = 57793;
         // If there is no record for the listing, there is no name to show and the request isn't
         // announced.
         if (const PartySearchRecord* party = PyCliSearchGetRecord(listing))
             PostText(CHAT_NOTICE, wantsToJoinText, {{TextStr1, party->leaderName}});
     }},
};

}  // namespace

// This makes the table available outside the anonymous namespace. The table is static, so the span
// stays valid as long as the program runs.
const std::span<const GmViewHandler> GmViewNoticeHandlers = HANDLERS;

// Posts how many invitations of each type were waiting when the player entered the map.
static void PostInvitations() {
    static constexpr struct { u32 kind, text; } invitations[] = {
        {GUILD_INVITE_MEMBER, 32923}, {GUILD_INVITE_ALLIANCE, 32921}, {GUILD_INVITE_GUEST, 32922}};
    for (const auto [kind, text] : invitations) {
        // Kinds without a waiting invitation are left out, so up to three lines are posted, in the
        // order of the table.
        const u32 count = GuCliGetAmount(kind);
        if (count)
            PostText(CHAT_NOTICE, text, {{TextNum1, count}});
    }
}

// In an outpost, posts the waiting invitations. In combat, posts which heroes have no skills or weapon. Other problems
// with heroes are posted everywhere.
void GmViewPostNotices() {
    UiChatPostNotices();
    const bool isOutpost = MsCliGetInstanceType() == MS_OUTPOST;
    if (isOutpost)
        PostInvitations();
    // The cursor starts at 0 and is advanced by CharCliNextHero, which returns null after the last
    // hero.
    u32 cursor = 0;
    while (const ActiveHero* hero = CharCliNextHero(cursor)) {
        if (!isOutpost)
            ReportMissingEquipment(*hero);
        ReportHeroProblems(*hero);
    }
}

// An error stays for 1.5 seconds and fades for another 1.5, so it is gone after about 3 seconds.
// Without a popup there is nothing to do, for instance if it was removed before the timer ran out.
void GmViewFadeError() {
    if (HFrame popup = GmViewChildFrame(GM_CHILD_ERROR))
        FrameAnimateAlpha(popup, FRAME_FADE_DESTROY, 1, 0, ERROR_SECONDS);
}

void GmViewAddRecentContact(u32 player, u32 friendType) {
    const char16_t* displayedName = CharCliGetPlayerPlainName(player);
    // Players without a name can't be recorded, and the player is never added as their own
    // contact.
    if (!displayedName || !*displayedName || player == MsCliGetPlayerNumber())
        return;
    char16_t name[GcNameSize];
    // The displayed name is normalized into a buffer of fixed size, so the size is passed along.
    // The result then serves as both names of the entry.
    ChatNormalizeName(name, displayedName, GcNameSize);
    FriendAdd(name, name, friendType);
}
