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
void NotifyCompletion(u32 event, const Reward& reward, CompletionMsg message = {}) {
    if (reward.a || reward.b || reward.c)
        message.rewards = {&reward, 1};
    NotifyWindows(event, message);
}

constexpr CompassDot UnpackDot(u32 packed) { return {s16(packed), s16(packed >> 16)}; }

}  // namespace

void CharCliOnMsg52(const char16_t* text) { NotifyWindows(UI_MSG_ANNOUNCEMENT, text); }
void CharCliOnMsg53(u32 player, u32 target) { PyCliSetPartyValue(player, target); }

void CharCliOnMsg54(u32 agent, f32 seconds, f32 speedFactor) {
    if (!CharacterObject::Find(agent) || !(seconds > 0) || !(speedFactor > 0))
        return GameMsgRefuse(__func__, agent, "Not a character, or invalid times");
    AgentViewCharSetAttackTiming(agent, seconds, speedFactor);
}

void CharCliOnMsg61(const char16_t* title, const char16_t* subtitle, u32 isBig, u32 color) {
    constexpr f32 defaultDuration = -1;
    NotifyWindows(UI_MSG_CAPTION, CaptionMsg{*title ? title : nullptr, *subtitle ? subtitle : nullptr, isBig != 0,
                                             defaultDuration, color});
}

void CharCliOnMsg69(f32 strength, f32 seconds) { NotifyWindows(UI_MSG_CAMERA_SHAKE, ShakeMsg{strength, seconds}); }
void CharCliOnMsg70(f32 strength, f32 seconds, u32 agent) {
    NotifyWindows(UI_MSG_CAMERA_SHAKE_AGENT, ShakeMsg{strength, seconds, agent});
}
void CharCliOnMsg71(f32 strength, f32 seconds, MapPoint point) {
    NotifyWindows(UI_MSG_CAMERA_SHAKE_POINT, ShakeMsg{strength, seconds, 0, point});
}
void CharCliOnMsg107(u32 fifths, u32 preset) {
    NotifyWindows(UI_MSG_SCREEN_EFFECT, ScreenEffectMsg{preset, f32(fifths) * 0.2f});
}

void CharCliOnMsg78(u32 experience, u32 skillPoints, u32 gold) {
    NotifyCompletion(UI_MSG_QUEST_COMPLETE, {REWARD_NO_RANK, experience, gold, skillPoints});
}
void CharCliOnMsg108(u32 experience, u32 skillPoints, u32 gold) {
    NotifyCompletion(UI_MSG_MISSION_COMPLETE, {REWARD_NO_RANK, experience, gold, skillPoints});
}
void CharCliOnMsg151(u32 newObjectives, u32 oldObjectives, u32 experience, u32 skillPoints, u32 gold) {
    constexpr u32 objectiveFlags = 0x3;
    const bool hasReward = experience || gold;
    NotifyCompletion(UI_MSG_MAP_STATUS_FLAGS, {REWARD_NO_RANK, experience, gold, hasReward ? skillPoints : 0},
                     {.flagsA = oldObjectives & objectiveFlags, .flagsB = newObjectives & objectiveFlags});
}
void CharCliOnMsg153(u32 kind, u32 experience, u32 gold, u32 skillPoints) {
    constexpr size_t maxRewards = 64;
    if (GetContext().rewards.size() < maxRewards)
        GetContext().rewards.push_back({kind, experience, gold, skillPoints});
}
void CharCliOnMsg152(u32 rank, const char16_t* title) {
    const std::vector<Reward> rewards = std::exchange(GetContext().rewards, {});
    NotifyWindows(UI_MSG_MAP_STATUS_LIST, CompletionMsg{title, rewards, rank});
}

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

void CharCliOnMsg122(u32 key, const char16_t* text, u32 seconds, u32 imageFile, u32 kind) {
    constexpr u32 windowHint = 0x10000000, extraMs = 500;
    if (key & windowHint)
        return GameMsgRefuse(__func__, key, "This key is reserved for hints of the windows");
    NotifyWindows(UI_MSG_HINT,
                  HintMsg{key, text, FileIsId(imageFile) ? imageFile : 0, seconds * 1000 + extraMs, kind});
}
void CharCliOnMsg123(u32 key) { NotifyWindows(UI_MSG_HINT_REMOVED, key); }

void CharCliOnMsg126(u32 icon, const char16_t* text, u32 answer, u32 skillOrPage) {
    NotifyWindows(UI_MSG_NPC_ANSWER, NpcAnswerMsg{icon, text, answer, skillOrPage});
}
void CharCliOnMsg130(u32 agent, u32 skill) {
    NotifyWindows(UI_MSG_NPC_SKILL, NpcSkillMsg{skill, agent, GetContext().learntSkills.Get(skill)});
}
void CharCliOnMsg131(u32 agent, u32 kind, u32 value) {
    constexpr u32 serviceCount = 6;
    if (kind < serviceCount)
        NotifyWindows(UI_MSG_SERVICE_STORAGE + kind, ServiceMsg{agent, value});
}

void CharCliOnMsg132(std::span<const u32> values) { AppendToList(GetContext().listA, values); }
void CharCliOnMsg217(std::span<const u32> values) { AppendToList(GetContext().listB, values); }
void CharCliOnMsg225(u32 list, std::span<const u32> values) {
    AppendToList(list == 2 ? GetContext().listB : GetContext().listA, values);
}

void CharCliOnMsg213() {
    const auto skills = TakeList(GetContext().listA), agents = TakeList(GetContext().listB);
    NotifyWindows(UI_MSG_SKILL_CAPTURE, SkillCaptureMsg{agents, skills});
}
void CharCliOnMsg214() { NotifyWindows(UI_MSG_SKILL_CAPTURE_END); }

// Vendors
void CharCliOnMsg197(u32 agent) {
    if (GetContext().ownCharacter)
        GetContext().ownCharacter->TurnTowards(agent);
    GetContext().vendor = agent;
    GetContext().isVendorNew = true;
}
void CharCliOnMsg196(u32 kind, u32 price) {
    VendorOffer offer = CreateOffer(kind);
    offer.price = price;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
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
void CharCliOnMsg200(u32 kind, u32 price, std::span<const u32> values) {
    VendorOffer offer = CreateOffer(kind);
    offer.price = price;
    offer.list = values;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
void CharCliOnMsg201(u32 kind, u32 first, u32 second) {
    VendorOffer offer = CreateOffer(kind);
    offer.values[0] = first;
    offer.values[1] = second;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
void CharCliOnMsg202(u32 kind, u32 value) { CharCliOnMsg201(kind, value, 0); }
void CharCliOnMsg203(u32 kind, u32 value) {
    const std::vector<u32> values = TakeList(GetContext().listA);
    VendorOffer offer = CreateOffer(kind);
    offer.values[0] = value;
    offer.list = values;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
void CharCliOnMsg204(u32 kind) {
    constexpr u32 knownFlag = 0x80000000;
    const std::vector<u32> list = TakeList(GetContext().listA);     // also clears the list for other types of offers
    if (kind != VENDOR_LEARN_SKILL)
        return;
    std::vector<VendorSkill> skills;
    for (u32 skill : list)
        skills.push_back({skill & ~knownFlag, (skill & knownFlag) != 0});
    VendorOffer offer = CreateOffer(kind);
    offer.skills = skills;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
void CharCliOnMsg206(u32 kind, u32 first, u32 second, u32 third) {
    if (kind != VENDOR_TRADER_BUY && kind != VENDOR_TRADER_SELL)
        return;
    VendorOffer offer = CreateOffer(kind);
    offer.values[0] = first;
    offer.values[1] = second;
    offer.values[2] = kind == VENDOR_TRADER_BUY ? third : 0;
    NotifyWindows(UI_MSG_VENDOR_OPEN, offer);
}
void CharCliOnMsg133(u32 kind) {
    const std::vector<u32> items = TakeList(GetContext().listA);
    NotifyWindows(UI_MSG_VENDOR_ITEMS, VendorListMsg{kind, items, {}});
}
void CharCliOnMsg134(u32 kind) {
    const std::vector<u32> items = TakeList(GetContext().listA), prices = TakeList(GetContext().listB);
    if (items.size() != prices.size())
        return GameMsgRefuse(__func__, kind, "The numbers of items and prices differ");
    GetContext().isVendorNew = false;
    NotifyWindows(UI_MSG_VENDOR_PRICES, VendorListMsg{kind, items, prices});
}
void CharCliOnMsg226(u32 kind) {
    const std::vector<u32> unlocked = TakeList(GetContext().listA), locked = TakeList(GetContext().listB);
    NotifyWindows(UI_MSG_VENDOR_SKILLS, VendorListMsg{kind, unlocked, locked});
}
void CharCliOnMsg120(u32 kind, MsgRowList<u16, u8, u32, u32, u8> rows) {
    constexpr u32 heroLevel = 20;
    std::vector<VendorHero> heroes;
    for (auto [hero, profession, appearanceA, appearanceB, isUnlocked] : rows)
        heroes.push_back({hero, heroLevel, profession, {appearanceA, appearanceB}, isUnlocked != 0});
    NotifyWindows(UI_MSG_VENDOR_HEROES, VendorHeroesMsg{kind, heroes});
}
void CharCliOnMsg199(u32 kind, u32 result) { NotifyWindows(UI_MSG_VENDOR_RESULT, VendorMsg{kind, result}); }
void CharCliOnMsg205(u32 kind) { NotifyWindows(UI_MSG_VENDOR_DONE, VendorMsg{kind}); }
void CharCliOnMsg207(u32 oldItem, u32 newItem) {
    NotifyWindows(UI_MSG_VENDOR_ITEM_REPLACED, VendorItemMsg{VENDOR_UNLOCK_ITEM, oldItem, newItem});
}
void CharCliOnMsg248(u32 item, u32 price) { NotifyWindows(UI_MSG_VENDOR_QUOTE, QuoteMsg{item, price}); }

// Mannequins: models of characters that aren't agents
void CharCliOnMsg135(u32 slot, u32 appearance, u32 count, u32 itemA, u32 itemB, u32 itemC, u32 itemD, u32 itemE,
                     u32 colorA, u32 colorB, u32 colorC, u32 colorD, u32 colorE, u32 flagsA, u32 flagsB, u32 flagsC,
                     u32 flagsD, u32 flagsE) {
    const u32 items[] = {itemA, itemB, itemC, itemD, itemE}, colors[] = {colorA, colorB, colorC, colorD, colorE},
              flags[] = {flagsA, flagsB, flagsC, flagsD, flagsE};
    if (slot >= MANNEQUIN_COUNT || count > std::size(items))
        return GameMsgRefuse(__func__, slot, "Invalid mannequin");
    MannequinSetLook(slot, appearance, {items, count}, {colors, count}, {flags, count});
}
void CharCliOnMsg136(u32 slot) { MannequinRelease(slot); }
void CharCliOnMsg137(u32 slot, const Vec3& position, Vec2 facing) {
    if (slot >= MANNEQUIN_COUNT)
        return GameMsgRefuse(__func__, slot, "Invalid mannequin");
    MannequinPlace(slot, position, facing);
}

void CharCliOnMsg146(u32 player, u32 stroke, std::span<const u32> points) {
    std::vector<CompassDot> dots;
    std::ranges::transform(points, std::back_inserter(dots), UnpackDot);
    NotifyWindows(UI_MSG_COMPASS_DRAWING, CompassDrawingMsg{player, stroke, dots});
}
void CharCliOnMsg147(u32 point, u32 color) {
    NotifyWindows(UI_MSG_COMPASS_PING, CompassPingMsg{UnpackDot(point), color});
}

void CharCliOnMsg159(u32 agent, const char16_t* name, u32 isImportant, const char16_t* text) {
    if (*text)
        NotifyWindows(UI_MSG_AGENT_SPEECH, AgentSpeechMsg{agent, name, text, 0, isImportant != 0});
}
void CharCliOnMsg166(u32 agent, const char16_t* text) { NotifyWindows(UI_MSG_AGENT_BUBBLE, AgentTextMsg{agent, text}); }

void CharCliOnMsg162(MapPoint point, u32 agent, u32 effect, u32 scale, u32 tint) {
    AgentViewPlayFloatingEffect(point, effect, f32(scale), tint, agent);
}

// Projectiles of characters and gadgets
void CharCliOnMsg165(u32 agent, MapPoint target, f32 seconds, u32 effect, u32 key, u32) {
    u32 kind;
    if (!AgGetInfo(agent, &kind))
        return GameMsgRefuse(__func__, agent, "The agent doesn't exist");
    (kind == AG_GADGET ? AgentViewGadgetFire : AgentViewCharProjectile)(agent, target, seconds, effect, key);
}
void CharCliOnMsg168(u32 agent, u32 key, u32 result) {
    u32 kind;
    AgGetInfo(agent, &kind);
    (kind == AG_GADGET ? AgentViewGadgetProjectileHit : AgentViewCharProjectileHit)(agent, key, result);
}

void CharCliOnMsg167(u32 agent, u32 primary, u32 secondary) {
    if (agent)
        AgentViewCharSetProfessions(agent, primary, secondary);
}

void CharCliOnMsg169(MapPoint point, u32 file) {
    if (!FileIsId(file) || !ClientIsValidPoint(point))
        return GameMsgRefuse(__func__, file, "Invalid file number or point");
    std::vector<HSound>& sounds = GetContext().sounds;
    std::erase_if(sounds, [](HSound sound) {
        const bool hasEnded = !SndIsPlaying(sound);
        if (hasEnded)
            HandleCloseSafe(sound);
        return hasEnded;
    });
    const Vec3 position = {point.x, point.y, MapQueryAltitudeValue(point, 1)};
    sounds.push_back(SndPlayAt(FileIdToName(file), 1, position, 0));
}
void CharCliOnMsg170(u32 agent, u32 file) {
    if (FileIsId(file))
        AgentViewCharPlaySound(agent, FileIdToName(file), SND_DIALOG | SND_LOUDNESS);
}

void CharCliOnMsg172() {
    GetContext().blurb.clear();
    GetContext().objectives.Clear();
    GetContext().reportedPosition = {};
    NotifyWindows(UI_MSG_AGENT_INIT_REPORTING);
}

void CharCliOnMsg173(u32 agent, u32 select) {
    CharCliObserveAgent(agent);
    if (select)
        AgentViewSelect(agent);
}
void CharCliOnMsg174(u32 marker, u32) {
    CharCliObserveMarker(marker);
    AgentViewSelect(0);
}

void CharCliOnMsg182(std::span<const u8> record) { PrLoadCharacterRecord(u32(record.size()), record.data()); }

void CharCliOnMsg185() { NotifyWindows(UI_MSG_PROMOTION_REMINDER, PromotionMsg{.isLast = true}); }

void CharCliOnMsg191(u32 agent) {
    AgentViewCharRedress(agent);
    if (agent == CharCliGetOwnAgentId())
        NotifyWindows(UI_MSG_AGENT_APPEARED, agent);
}

void CharCliOnMsg193(u32 colorA, u32 colorB, u32 value, const char16_t* textA, const char16_t* textB) {
    NotifyWindows(UI_MSG_SCORE_SUMMARY, ScoreSummaryMsg{colorA, textA, colorB, textB, value});
}

void CharCliOnMsg224(u32 agent, u32 seed) {
    constexpr u32 deckSize = 20;
    PrSetInt(PrIntSealedSeed, s32(seed));
    PrSetInt(PrIntSealedCount, deckSize);
    for (u32 flag = PrFlagSealedC0; flag <= PrFlagSealedC4; ++flag)
        PrSetFlag(flag, 1);
    NotifyWindows(UI_MSG_SEALED_SEED, seed);
    NotifyWindows(UI_MSG_SKILLBAR_CHANGED, agent);
}

void CharCliOnMsg249(u32 agent) {
    CharCliAttribRemove(agent);
    CharCliBuffRemoveAgent(agent);
    CharCliHeroRemoveAgent(agent);
    CharCliProfessionRemove(agent);
    CharCliSkillbarRemove(agent);
    GetContext().agentValues.erase(agent);
}

void CharCliOnMsg254(const char16_t* name, u32 flag) {
    NotifyWindows(UI_MSG_REPORT_PLAYER, ReportPlayerMsg{flag, name});
}
