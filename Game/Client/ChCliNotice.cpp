#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliObserver.h"
#include "Game/Client/ChCliServer.h"
#include "Game/Client/ClientPoint.h"
#include "Game/Client/PyCli.h"

#include <array>

// Handlers for messages that the character client only passes on, to the windows or to the characters' models.

namespace {

CharCliContext& GetContext() { return CharCliContext::Get(); }

// Long lists are sent in parts, before the message that they belong to.
void AppendToList(std::vector<u32>& list, std::span<const u32> values) {
    constexpr size_t maxCount = 4096;
    if (list.size() + values.size() > maxCount)
        return GameMsgRefuse("AppendToList", u32(list.size()), "The list is too long");
    list.insert(list.end(), values.begin(), values.end());
}
std::vector<u32> TakeList(std::vector<u32>& list) { return std::exchange(list, {}); }

// Returns an empty offer of the vendor that the server named last.
VendorOffer CreateOffer(u32 kind) {
    return {.kind = kind, .agent = GetContext().vendor, .isNew = std::exchange(GetContext().isVendorNew, false)};
}

// The list of rewards is empty if the player gets nothing.
void NotifyCompletion(FrameEvent<CompletionMsg> event, const Reward& reward, CompletionMsg message = {}) {
    if (reward.a || reward.b || reward.c)
        message.rewards = {&reward, 1};
    NotifyWindows(event, message);
}

void CloseEndedSounds(std::vector<HSound>& sounds) {
    std::erase_if(sounds, [](HSound sound) {
        const bool hasEnded = !SndIsPlaying(sound);
        if (hasEnded)
            HandleCloseSafe(sound);
        return hasEnded;
    });
}

constexpr CompassDot UnpackDot(u32 packed) { return {s16(packed), s16(packed >> 16)}; }

}  // namespace

// Displays an announcement.
void CharCliOnMsg52(const char16_t* text) { NotifyWindows(UI_MSG_ANNOUNCEMENT, text); }
// Called when a player calls a target.
void CharCliOnMsg53(u32 player, u32 target) { PyCliSetPartyValue(player, target); }

// Receives an agent's attack speed.
void CharCliOnMsg54(u32 agent, f32 seconds, f32 speedFactor) {
    if (!CharacterObject::Find(agent) || !(seconds > 0) || !(speedFactor > 0))
        return GameMsgRefuse(__func__, agent, "Not a character, or invalid times");
    AgentViewCharSetAttackTiming(agent, seconds, speedFactor);
}

// Displays a caption.
void CharCliOnMsg61(const char16_t* title, const char16_t* subtitle, u32 isBig, u32 color) {
    constexpr f32 defaultDuration = -1;
    NotifyWindows(UI_MSG_CAPTION, CaptionMsg{*title ? title : nullptr, *subtitle ? subtitle : nullptr, isBig != 0,
                                             defaultDuration, color});
}

// Shakes the camera.
void CharCliOnMsg69(f32 strength, f32 seconds) { NotifyWindows(UI_MSG_CAMERA_SHAKE, ShakeMsg{strength, seconds}); }
// Shakes the camera. The effect fades with the distance from the agent.
void CharCliOnMsg70(f32 strength, f32 seconds, u32 agent) {
    NotifyWindows(UI_MSG_CAMERA_SHAKE_AGENT, ShakeMsg{strength, seconds, agent});
}
// Shakes the camera. The effect fades with the distance from the point.
void CharCliOnMsg71(f32 strength, f32 seconds, MapPoint point) {
    NotifyWindows(UI_MSG_CAMERA_SHAKE_POINT, ShakeMsg{strength, seconds, 0, point});
}
// Shows an effect over the whole screen.
void CharCliOnMsg107(u32 fifths, u32 preset) {
    NotifyWindows(UI_MSG_SCREEN_EFFECT, ScreenEffectMsg{preset, f32(fifths) * 0.2f});
}

// Called when a quest was completed.
void CharCliOnMsg78(u32 experience, u32 skillPoints, u32 gold) {
    NotifyCompletion(UI_MSG_QUEST_COMPLETE, {REWARD_NO_RANK, experience, gold, skillPoints});
}
// Called when a mission was completed.
void CharCliOnMsg108(u32 experience, u32 skillPoints, u32 gold) {
    NotifyCompletion(UI_MSG_MISSION_COMPLETE, {REWARD_NO_RANK, experience, gold, skillPoints});
}
// Called when a mission was completed. The objectives are flags: 0x1 for the mission, 0x2 for its bonus.
void CharCliOnMsg151(u32 newObjectives, u32 oldObjectives, u32 experience, u32 skillPoints, u32 gold) {
    constexpr u32 objectiveFlags = 0x3;
    const bool hasReward = experience || gold;
    NotifyCompletion(UI_MSG_MAP_STATUS_FLAGS, {REWARD_NO_RANK, experience, gold, hasReward ? skillPoints : 0},
                     {.flagsA = oldObjectives & objectiveFlags, .flagsB = newObjectives & objectiveFlags});
}
// Receives a reward for the next MSG_MISSION_RANK.
void CharCliOnMsg153(u32 kind, u32 experience, u32 gold, u32 skillPoints) {
    constexpr size_t maxRewards = 64;
    if (GetContext().rewards.size() < maxRewards)
        GetContext().rewards.push_back({kind, experience, gold, skillPoints});
}
// Called when a mission was completed, after its rewards were received.
void CharCliOnMsg152(u32 rank, const char16_t* title) {
    const std::vector<Reward> rewards = std::exchange(GetContext().rewards, {});
    NotifyWindows(UI_MSG_MAP_STATUS_LIST, CompletionMsg{title, rewards, rank});
}

// Receives the number of a file that will be needed soon.
void CharCliOnMsg106(u32 file) {
    if (!FileIsId(file))
        return GameMsgRefuse(__func__, file, "Invalid file number");
    std::vector<u32>& files = GetContext().announcedFiles;
    const auto position = std::ranges::lower_bound(files, file);
    if (position != files.end() && *position == file)
        return;
    files.insert(position, file);
    DnRequestFiles(1, &file, DN_HIGH | DN_ONLY_NAMED);
}

// Shows a hint.
void CharCliOnMsg122(u32 key, const char16_t* text, u32 seconds, u32 imageFile, u32 kind) {
    constexpr u32 windowHint = 0x10000000, extraMs = 500;
    if (key & windowHint)
        return GameMsgRefuse(__func__, key, "This key is reserved for hints of the windows");
    NotifyWindows(UI_MSG_HINT,
                  HintMsg{key, text, FileIsId(imageFile) ? imageFile : 0, seconds * 1000 + extraMs, kind});
}
// Removes a hint.
void CharCliOnMsg123(u32 key) { NotifyWindows(UI_MSG_HINT_REMOVED, key); }

// Receives an answer that the player can choose in a conversation.
void CharCliOnMsg126(u32 icon, const char16_t* text, u32 answer, u32 skillOrPage) {
    NotifyWindows(UI_MSG_NPC_ANSWER, NpcAnswerMsg{icon, text, answer, skillOrPage});
}
// Receives a skill that a trainer offers.
void CharCliOnMsg130(u32 agent, u32 skill) {
    NotifyWindows(UI_MSG_NPC_SKILL, NpcSkillMsg{skill, agent, GetContext().learntSkills.Get(skill)});
}
// Opens the storage or another service.
void CharCliOnMsg131(u32 agent, u32 kind, u32 value) {
    constexpr FrameEvent<ServiceMsg> services[] = {UI_MSG_SERVICE_STORAGE, UI_MSG_SERVICE_GUILD, UI_MSG_SERVICE_FEATS,
                                                   UI_MSG_SERVICE_3,       UI_MSG_SERVICE_4,     UI_MSG_SERVICE_5};
    if (kind < std::size(services))
        NotifyWindows(services[kind], {agent, value});
}

// Appends values to list A. A later message, such as a vendor's offer, uses the list and empties it.
void CharCliOnMsg132(std::span<const u32> values) { AppendToList(GetContext().listA, values); }
// Appends values to list B, for later messages that need a second list besides list A.
void CharCliOnMsg217(std::span<const u32> values) { AppendToList(GetContext().listB, values); }
// Appends values to list B if `list` is 2, or else to list A. A later message uses the lists.
void CharCliOnMsg225(u32 list, std::span<const u32> values) {
    AppendToList(list == 2 ? GetContext().listB : GetContext().listA, values);
}

// Receives the skills that the character can capture now, and the agents that have them.
void CharCliOnMsg213() {
    const auto skills = TakeList(GetContext().listA), agents = TakeList(GetContext().listB);
    NotifyWindows(UI_MSG_SKILL_CAPTURE, SkillCaptureMsg{agents, skills});
}
// Called when the character can't capture skills any more.
void CharCliOnMsg214() { NotifyWindows(UI_MSG_SKILL_CAPTURE_END); }

// Vendors

// Receives the agent that makes the next offer.
void CharCliOnMsg197(u32 agent) {
    if (GetContext().ownCharacter)
        GetContext().ownCharacter->TurnTowards(agent);
    GetContext().vendor = agent;
    GetContext().isVendorNew = true;
}
// Receives a vendor's offer that only has a price.
void CharCliOnMsg196(u32 kind, u32 price) {
    VendorOffer offer = CreateOffer(kind);
    offer.price = price;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// Receives a vendor's offer with a list of items. The first item that was sent isn't for sale: it is an example of what
// the vendor accepts.
void CharCliOnMsg198(u32 kind, const char16_t* text) {
    const std::vector<u32> items = TakeList(GetContext().listA);
    if (items.empty())
        return GameMsgRefuse(__func__, kind, "The offer contains no items");
    VendorOffer offer = CreateOffer(kind);
    offer.sample = items[0];
    offer.list = std::span(items).subspan(1);
    offer.text = text;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// Receives a vendor's offer that has a price and a list, usually of items. `kind` determines what is in the list.
void CharCliOnMsg200(u32 kind, u32 price, std::span<const u32> values) {
    VendorOffer offer = CreateOffer(kind);
    offer.price = price;
    offer.list = values;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// Receives a vendor's offer that has two values. Their meaning depends on `kind`. For example, VENDOR_GUILD_SERVICE has
// bit masks of the offered services and of those that the guild already has.
void CharCliOnMsg201(u32 kind, u32 first, u32 second) {
    VendorOffer offer = CreateOffer(kind);
    offer.values[0] = first;
    offer.values[1] = second;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// Receives a vendor's offer that has one value, such as the faction for VENDOR_GUILD_FACTION.
void CharCliOnMsg202(u32 kind, u32 value) { CharCliOnMsg201(kind, value, 0); }
// Receives a vendor's offer that has one value and a list, usually of items. Their meaning depends on `kind`.
void CharCliOnMsg203(u32 kind, u32 value) {
    const std::vector<u32> values = TakeList(GetContext().listA);
    VendorOffer offer = CreateOffer(kind);
    offer.values[0] = value;
    offer.list = values;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// A vendor offers skills to learn. The list that was received before has their numbers, with a flag if the character
// knows the skill already.
void CharCliOnMsg204(u32 kind) {
    constexpr u32 knownFlag = 0x80000000;
    // Take the list in any case: it must be empty for the next offer.
    const std::vector<u32> offeredSkills = TakeList(GetContext().listA);
    if (kind != VENDOR_LEARN_SKILL)
        return;
    std::vector<VendorSkill> skills;
    for (u32 skillAndFlag : offeredSkills)
        skills.push_back({skillAndFlag & ~knownFlag, (skillAndFlag & knownFlag) != 0});
    VendorOffer offer = CreateOffer(kind);
    offer.skills = skills;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// A vendor offers to buy or sell materials.
void CharCliOnMsg206(u32 kind, u32 first, u32 second, u32 third) {
    if (kind != VENDOR_TRADER_BUY && kind != VENDOR_TRADER_SELL)
        return;
    VendorOffer offer = CreateOffer(kind);
    offer.values[0] = first;
    offer.values[1] = second;
    offer.values[2] = kind == VENDOR_TRADER_BUY ? third : 0;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
// Receives the upgrades for items that a vendor can unlock.
void CharCliOnMsg133(u32 kind) {
    const std::vector<u32> items = TakeList(GetContext().listA);
    NotifyWindows(UI_MSG_VENDOR_ITEMS, VendorListMsg{kind, items, {}});
}
// Receives the items that a trader buys or sells, with their prices.
void CharCliOnMsg134(u32 kind) {
    const std::vector<u32> items = TakeList(GetContext().listA), prices = TakeList(GetContext().listB);
    if (items.size() != prices.size())
        return GameMsgRefuse(__func__, kind, "The numbers of items and prices differ");
    GetContext().isVendorNew = false;
    NotifyWindows(UI_MSG_VENDOR_PRICES, VendorListMsg{kind, items, prices});
}
// Receives the skills that a vendor can unlock.
void CharCliOnMsg226(u32 kind) {
    const std::vector<u32> unlocked = TakeList(GetContext().listA), locked = TakeList(GetContext().listB);
    NotifyWindows(UI_MSG_VENDOR_SKILLS, VendorListMsg{kind, unlocked, locked});
}
// Receives the heroes that a vendor can unlock.
void CharCliOnMsg120(u32 kind, MsgRowList<u16, u8, u32, u32, u8> rows) {
    constexpr u32 heroLevel = 20;
    std::vector<VendorHero> heroes;
    for (auto [hero, profession, appearanceA, appearanceB, isUnlocked] : rows)
        heroes.push_back({hero, heroLevel, profession, {appearanceA, appearanceB}, isUnlocked != 0});
    NotifyWindows(UI_MSG_VENDOR_HEROES, VendorHeroesMsg{kind, heroes});
}
// Called when a request to the vendor was refused.
void CharCliOnMsg199(u32 kind, u32 result) { NotifyWindows(UI_MSG_VENDOR_RESULT, VendorMsg{kind, result}); }
// Called when a request to the vendor was carried out.
void CharCliOnMsg205(u32 kind) { NotifyWindows(UI_MSG_VENDOR_DONE, VendorMsg{kind}); }
// Called when an item in the vendor's offer was replaced.
void CharCliOnMsg207(u32 oldItem, u32 newItem) {
    NotifyWindows(UI_MSG_VENDOR_ITEM_REPLACED, VendorItemMsg{VENDOR_UNLOCK_ITEM, oldItem, newItem});
}
// Receives the price of an item.
void CharCliOnMsg248(u32 item, u32 price) { NotifyWindows(UI_MSG_VENDOR_QUOTE, QuoteMsg{item, price}); }

// Mannequins: models of characters that aren't agents

// Sets the appearance and the items of a mannequin.
void CharCliOnMsg135(u32 slot, u32 appearance, u32 count, u32 itemA, u32 itemB, u32 itemC, u32 itemD, u32 itemE,
                     u32 colorA, u32 colorB, u32 colorC, u32 colorD, u32 colorE, u32 flagsA, u32 flagsB, u32 flagsC,
                     u32 flagsD, u32 flagsE) {
    const u32 items[] = {itemA, itemB, itemC, itemD, itemE}, colors[] = {colorA, colorB, colorC, colorD, colorE},
              flags[] = {flagsA, flagsB, flagsC, flagsD, flagsE};
    if (slot >= MANNEQUIN_COUNT || count > std::size(items))
        return GameMsgRefuse(__func__, slot, "Invalid mannequin");
    MannequinSetLook(slot, appearance, {items, count}, {colors, count}, {flags, count});
}
// Removes a mannequin.
void CharCliOnMsg136(u32 slot) { MannequinRelease(slot); }
// Places a mannequin.
void CharCliOnMsg137(u32 slot, const Vec3& position, Vec2 facing) {
    if (slot >= MANNEQUIN_COUNT)
        return GameMsgRefuse(__func__, slot, "Invalid mannequin");
    MannequinPlace(slot, position, facing);
}

// Called when a player draws on the compass.
void CharCliOnMsg146(u32 player, u32 stroke, std::span<const u32> points) {
    std::vector<CompassDot> dots;
    std::ranges::transform(points, std::back_inserter(dots), UnpackDot);
    NotifyWindows(UI_MSG_COMPASS_DRAWING, CompassDrawingMsg{player, stroke, dots});
}
// Called when a player pings a point on the compass.
void CharCliOnMsg147(u32 point, u32 color) {
    NotifyWindows(UI_MSG_COMPASS_PING, CompassPingMsg{UnpackDot(point), color});
}

// Called when an agent speaks. The text also appears in the chat.
void CharCliOnMsg159(u32 agent, const char16_t* name, u32 isImportant, const char16_t* text) {
    if (*text)
        NotifyWindows(UI_MSG_AGENT_SPEECH, AgentSpeechMsg{agent, name, text, 0, isImportant != 0});
}
// Called when an agent speaks. The text only appears over the agent.
void CharCliOnMsg166(u32 agent, const char16_t* text) { NotifyWindows(UI_MSG_AGENT_BUBBLE, AgentTextMsg{agent, text}); }

// Shows an effect at a point.
void CharCliOnMsg162(MapPoint point, u32 agent, u32 effect, u32 scale, u32 tint) {
    AgentViewPlayFloatingEffect(point, effect, f32(scale), tint, agent);
}

// Called when a character or a gadget fires a projectile.
void CharCliOnMsg165(u32 agent, MapPoint target, f32 seconds, u32 effect, u32 key, u32) {
    u32 kind;
    if (!AgGetInfo(agent, &kind))
        return GameMsgRefuse(__func__, agent, "The agent doesn't exist");
    (kind == AG_GADGET ? AgentViewGadgetFire : AgentViewCharProjectile)(agent, target, seconds, effect, key);
}
// Receives what has become of a projectile.
void CharCliOnMsg168(u32 agent, u32 key, u32 result) {
    u32 kind;
    AgGetInfo(agent, &kind);
    (kind == AG_GADGET ? AgentViewGadgetProjectileHit : AgentViewCharProjectileHit)(agent, key, result);
}

// Receives an agent's professions.
void CharCliOnMsg167(u32 agent, u32 primary, u32 secondary) {
    if (agent)
        AgentViewCharSetProfessions(agent, primary, secondary);
}

// Plays a sound at a point on the map.
void CharCliOnMsg169(MapPoint point, u32 file) {
    if (!FileIsId(file) || !ClientIsValidPoint(point))
        return GameMsgRefuse(__func__, file, "Invalid file number or point");
    std::vector<HSound>& sounds = GetContext().sounds;
    CloseEndedSounds(sounds);
    const Vec3 position = {point.x, point.y, MapQueryAltitudeValue(point, 1)};
    sounds.push_back(SndPlayAt(FileIdToName(file), 1, position, 0));
}
// Called when an agent makes a sound.
void CharCliOnMsg170(u32 agent, u32 file) {
    if (FileIsId(file))
        AgentViewCharPlaySound(agent, FileIdToName(file), SND_DIALOG | SND_LOUDNESS);
}

// Called when the server has sent all agents of the map.
void CharCliOnMsg172() {
    GetContext().blurb.clear();
    GetContext().objectives.Clear();
    GetContext().reportedPosition = {};
    NotifyWindows(UI_MSG_AGENT_INIT_REPORTING);
}

// Receives the agent that an observer's camera follows.
void CharCliOnMsg173(u32 agent, u32 select) {
    CharCliObserveAgent(agent);
    if (select)
        AgentViewSelect(agent);
}
// Receives the marker that an observer's camera shows.
void CharCliOnMsg174(u32 marker, u32) {
    CharCliObserveMarker(marker);
    AgentViewSelect(0);
}

// Receives the character's preferences.
void CharCliOnMsg182(std::span<const u8> record) { PrLoadCharacterRecord(u32(record.size()), record.data()); }

// Called for the last reminder of a promotion.
void CharCliOnMsg185() { NotifyWindows(UI_MSG_PROMOTION_REMINDER, PromotionMsg{.isLast = true}); }

// Called when an agent's equipment has changed.
void CharCliOnMsg191(u32 agent) {
    AgentViewCharRedress(agent);
    if (agent == CharCliGetOwnAgentId())
        NotifyWindows(UI_MSG_AGENT_APPEARED, agent);
}

// Receives the score of a match.
void CharCliOnMsg193(u32 colorA, u32 colorB, u32 value, const char16_t* textA, const char16_t* textB) {
    NotifyWindows(UI_MSG_SCORE_SUMMARY, ScoreSummaryMsg{colorA, textA, colorB, textB, value});
}

// Deals a deck of skills for a sealed match.
void CharCliOnMsg224(u32 agent, u32 seed) {
    constexpr u32 deckSize = 20;
    PrSetInt(PrIntSealedSeed, s32(seed));
    PrSetInt(PrIntSealedCount, deckSize);
    for (u32 flag = PrFlagSealedC0; flag <= PrFlagSealedC4; ++flag)
        PrSetFlag(flag, 1);
    NotifyWindows(UI_MSG_SEALED_SEED, seed);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

// Removes an agent's skills, attributes and effects.
void CharCliOnMsg249(u32 agent) {
    CharCliAttribRemove(agent);
    CharCliBuffRemoveAgent(agent);
    CharCliHeroRemoveAgent(agent);
    CharCliProfessionRemove(agent);
    CharCliSkillbarRemove(agent);
    GetContext().agentValues.erase(agent);
}

// Opens the window for reporting this player.
void CharCliOnMsg254(const char16_t* name, u32 flag) {
    NotifyWindows(UI_MSG_REPORT_PLAYER, ReportPlayerMsg{flag, name});
}
