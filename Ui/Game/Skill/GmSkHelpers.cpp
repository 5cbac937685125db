#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstSealedDeck.h"
#include "Game/Const/ConstSkill.h"
#include "Game/Const/ConstTitle.h"
#include "Ui/Game/Chat/GmChat.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace {

enum : u32 {
    TEXT_NOTHING = 1, TEXT_UNKNOWN = 3, TEXT_RANGE = 859, TEXT_WITH_TYPE = 876, TEXT_WITHOUT_TYPE = 877,
    TEXT_OF_ATTRIBUTE = 878, TEXT_OF_TITLE = 70166,
};
constexpr u32 MAX_RANK = 15, MAX_BOUGHT_RANK = 12;

// Skill flags that change the name of a type. The first two only do so in concise descriptions.
constexpr u32 FLAG_TOUCH = 0x2, FLAG_SHORT_RANGE = 0x8, FLAG_INSTANT = SKILL_KEEPS_WALKING;

// The name of a type of skills. The first row that matches a skill is used.
struct TypeText {
    u32 key;                                        // SkillType, AttackKey() or, for rituals, the profession
    u32 plain, elite = plain + 1;
    u32 flag = 0;                                   // the row is only for skills with this flag
};
constexpr TypeText TYPE_TEXTS[] = {
    {1, 34036, 34036}, {2, 931, 931}, {3, 956},
    {4, 64891, 64889, FLAG_TOUCH}, {4, 64890, 71977, FLAG_SHORT_RANGE}, {4, 948},
    {5, 64888, 64886, FLAG_TOUCH}, {5, 64887, 71976, FLAG_SHORT_RANGE}, {5, 946},
    {6, 92313, 92312, FLAG_INSTANT}, {6, 950},
    {7, 64885, 64884, FLAG_TOUCH}, {7, 82819, 82818, FLAG_SHORT_RANGE}, {7, 936},
    {8, 940}, {9, 32224},
    {10, 64895, 64894, FLAG_TOUCH}, {10, 71979, 71978, FLAG_SHORT_RANGE}, {10, 960},
    {11, 32222}, {12, 952}, {13, 52243, 52243}, {15, 944}, {16, 942}, {17, TEXT_NOTHING, TEXT_NOTHING},
    {18, TEXT_NOTHING, TEXT_NOTHING}, {19, 923}, {20, 938}, {21, 958}, {23, 32219, 32219}, {24, 32220}, {25, 954},
    {26, 38863, 39729}, {27, 36382}, {28, 18450}, {29, 51773, 51773},
};
constexpr u32 AttackKey(u32 weapons, u32 comboState = 0) { return comboState << 16 | weapons; }
constexpr TypeText ATTACK_TEXTS[] = {
    {AttackKey(8, 1), 927}, {AttackKey(8, 2), 929}, {AttackKey(8, 3), 925},
    {AttackKey(185, 1), 919}, {AttackKey(185, 2), 919}, {AttackKey(185, 3), 919},
    {AttackKey(1), 913}, {AttackKey(2), 64883, 71973, FLAG_SHORT_RANGE}, {AttackKey(2), 915}, {AttackKey(16), 917},
    {AttackKey(32), 36630}, {AttackKey(64), 71975, 71974, FLAG_TOUCH}, {AttackKey(64), 36632}, {AttackKey(70), 40705},
    {AttackKey(128), 921}, {AttackKey(185), 919}, {AttackKey(255), 911},
};
constexpr u32 RITUAL_OF_TITLE = ~0u, TITLE_WITH_RITUALS = 40;
constexpr TypeText RITUAL_TEXTS[] = {{RITUAL_OF_TITLE, 73526}, {2, 932}, {8, 934}};     // by profession

u32 FindTypeText(std::span<const TypeText> rows, u32 key, u32 flags) {
    for (const TypeText& row : rows)
        if (row.key == key && (flags & row.flag) == row.flag)
            return flags & SKILL_ELITE ? row.elite : row.plain;
    return TEXT_UNKNOWN;
}

// Reports a skill for whose type there is no text.
void LogUnknownType(u32 skill) {
    const SkillRecord& record = ConstSkillGet(skill);
    const u32 weapons = record.typeValues[4], combo = record.comboState;
    if (record.type == SKILL_TYPE_RITUAL)
        LogPrintf(LOG_ERROR, "There is no string to describe a global skill that is associated with profession %u and "
                  "title %u. (skill %u)", u32(record.profession), u32(record.title), skill);
    else if (record.type != SKILL_TYPE_ATTACK)
        LogPrintf(LOG_ERROR, "There is no string to describe skill %u's type.", skill);
    else if (combo)
        LogPrintf(LOG_ERROR, "There is no string to describe an attack skill that provides combo state %u and has "
                  "attackCompat flags of 0x%04x. (skill %u)", combo, weapons, skill);
    else
        LogPrintf(LOG_ERROR, "There is no string to describe an attack skill with attackCompat flags of 0x%04x. "
                  "(skill %u)", weapons, skill);
}

const MapRecord& GetCurrentMap() {
    static const MapRecord none;
    return MsCliGetMapId() < MAP_COUNT ? ConstMissionGet(MsCliGetMapId()) : none;
}

// Formats a value, or a range if it differs between the ranks. Values that grow with the rank are green.
const char16_t* FormatValue(const SkillScale& scale, u32 lowRank, u32 highRank) {
    const u32 low = ConstSkillScaleValue(s32(lowRank), scale.atRank0, scale.atRank15);
    const u32 high = ConstSkillScaleValue(s32(highRank), scale.atRank0, scale.atRank15);
    const char16_t* value = low == high ? TextEncodeNumber(low)
                                        : TextEncodeIdArgs(TEXT_RANGE, {{TextNum1, low}, {TextNum2, high}});
    return scale.atRank0 == scale.atRank15 ? value : GmSkColorText(u"#8fff8f", value);
}

const char16_t* GetAttributeOrTitle(u32 skill) {
    const SkillRecord& record = ConstSkillGet(skill);
    if (record.title != TITLE_NONE)
        return TextEncodeIdArgs(TEXT_OF_TITLE, {{TextEncoded1, TextEncodeId(ConstTitleGetName(record.title))}});
    if (record.attribute != ATTRIBUTE_NONE && record.type != SKILL_TYPE_AILMENT)
        return TextEncodeIdArgs(TEXT_OF_ATTRIBUTE, {{TextEncoded1, GmSkGetAttributeText(skill)}});
    return TextEncodeId(TEXT_NOTHING);
}

// Describes a skill for a range of ranks: its type, what it does, and its attribute or title.
const char16_t* Describe(u32 skill, u32 lowRank, u32 highRank, bool isConcise) {
    const SkillRecord& record = ConstSkillGet(skill);
    const char16_t* attributeOrTitle = GetAttributeOrTitle(skill);
    const auto& [duration, firstValue, secondValue] = record.scales;
    const char16_t* body = TextEncodeIdArgs(isConcise ? record.conciseDescription : record.description,
                                            {{TextEncoded1, FormatValue(firstValue, lowRank, highRank)},
                                             {TextEncoded2, FormatValue(secondValue, lowRank, highRank)},
                                             {TextEncoded3, FormatValue(duration, lowRank, highRank)}});
    const u32 type = GmSkGetTypeTextId(skill, false);
    if (type == TEXT_NOTHING)
        return TextEncodeIdArgs(TEXT_WITHOUT_TYPE, {{TextEncoded1, body}, {TextEncoded2, attributeOrTitle}});
    return TextEncodeIdArgs(
        TEXT_WITH_TYPE, {{TextEncoded1, TextEncodeId(type)}, {TextEncoded2, body}, {TextEncoded3, attributeOrTitle}});
}

// Returns the target for a skill: the first suitable one of the selected agent, the player and the suggested target. If
// that is the suggested target, also selects it.
u32 ChooseTarget(u32 targetKind, u32 player) {
    const auto isSuitable = [&](u32 agent) {
        return AgentViewIsLive(agent) && CharCliAgentMatchesTarget(targetKind, agent);
    };
    const u32 selected = AgentViewGetSelection(), suggested = AgentViewGetSecondaryTarget();
    if (isSuitable(selected))
        return selected;
    if (CharCliAgentMatchesTarget(targetKind, player))
        return player;
    if (isSuitable(suggested)) {
        AgentViewSelect(suggested);
        return suggested;
    }
    return AgentViewIsLive(selected) ? selected : 0;        // the server reports what is wrong with the target
}

bool IsForbiddenOnMap(const SkillRecord& skill, const MapRecord& map) {
    constexpr u32 arena = 1, maxCharacterLevel = 20;
    if (skill.flags & SKILL_LIMITED && map.flags & MAP_PVP)
        return true;
    return skill.flags & SKILL_ELITE && map.kind == arena && map.maxLevel != maxCharacterLevel;
}

// The skill must be in the sealed deck. Elite skills must also be from the character's primary profession.
bool IsAllowedBySealedDeck(u32 baseSkill, u32 seed) {
    const SkillRecord& record = ConstSkillGet(baseSkill);
    if (record.flags & SKILL_ELITE && record.profession != CharCliGetPrimaryProfession(CharCliGetOwnAgentId()))
        return false;
    return GmSkIsInSealedDeck(baseSkill, seed);
}

// Returns true if the account owns the skill's campaign, or if the skill belongs to no campaign.
bool HasCampaignOfSkill(const SkillRecord& skill) {
    const bool usesPvpCampaigns = MsCliGetStateBit0() || CharCliIsOwnFlag800();
    const u32 campaigns = usesPvpCampaigns ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask();
    return !skill.chapter || campaigns >> skill.chapter % 32 & 1;
}

// Returns the rank that a title gives to its skills. They reach their full strength at half of the title's ranks.
u32 GetRankFromTitle(u32 titleId) {
    if (!CharCliGetTitleEntryValue(titleId))
        return 0;
    const TitleEntry& title = CharCliGetTitleEntry(titleId);
    const u64 rank = CharCliGetTitleTrack(title.track).rank;
    const u32 highestRank = title.value;
    if (!highestRank)
        return 0;
    return u32(std::min<u64>(MAX_RANK, rank * 2 * MAX_RANK / highestRank));
}

// Returns only those of the skill's flags that are mentioned in the text for its type. Concise descriptions also
// mention the range.
u32 GetMentionedFlags(const SkillRecord& record, bool isGeneric) {
    u32 flags = record.flags;
    const bool mentionsRange = !isGeneric && PrGetFlag(PrFlagConciseSkillText);
    if (!mentionsRange)
        flags &= ~(FLAG_TOUCH | FLAG_SHORT_RANGE);
    if (isGeneric)
        flags &= ~u32(SKILL_ELITE);
    return flags;
}

u32 FindSkillTypeText(const SkillRecord& record, u32 flags) {
    switch (record.type) {
    case SKILL_TYPE_ATTACK: {
        const u32 weapons = record.typeValues[4];
        return FindTypeText(ATTACK_TEXTS, AttackKey(weapons, record.comboState), flags);
    }
    case SKILL_TYPE_RITUAL: {
        const bool isOfTitle = record.title == TITLE_WITH_RITUALS;
        return FindTypeText(RITUAL_TEXTS, isOfTitle ? RITUAL_OF_TITLE : record.profession, flags);
    }
    default: return FindTypeText(TYPE_TEXTS, record.type, flags);
    }
}

}  // namespace

u32 GmSkGetSkillRank(u32 skill, u32 agent) {
    const SkillRecord& record = ConstSkillGet(skill);
    if (record.title != TITLE_NONE)
        return agent == CharCliGetOwnAgentId() ? GetRankFromTitle(record.title) : 0;
    if (record.attribute == ATTRIBUTE_NONE || !CharCliAttribHasAgent(agent))
        return 0;
    return u32(std::max(0, CharCliAttribGetEntry(agent, record.attribute).effectiveRank));
}

// Returns whether the player may use the skill on this map: the map's rules must allow it, and the account must own its
// campaign. An empty slot counts as available.
bool GmSkIsSkillAvailable(u32 skill) {
    if (!skill)
        return true;
    const SkillRecord& record = ConstSkillGet(skill);
    if (IsForbiddenOnMap(record, GetCurrentMap()))
        return false;
    if (ConstSealedDeckIsFreeMap(MsCliGetMapId()))          // all campaigns are available there
        return true;
    // With a sealed deck, the deck decides instead of the campaigns.
    const u32 sealedDeckSeed = PrGetInt(PrIntSealedSeed);
    if (sealedDeckSeed && ConstSealedDeckIsSealedMap(MsCliGetMapId()))
        return IsAllowedBySealedDeck(GmSkGetBase(skill), sealedDeckSeed);
    return HasCampaignOfSkill(record);
}

bool GmSkIsInSealedDeck(u32 skill, u32 seed) {
    const SkillRecord& record = ConstSkillGet(skill);
    const bool isElite = record.flags & SKILL_ELITE;
    return ConstSealedDeckContains(skill, seed, record.profession, isElite) ||
           ConstSealedDeckContains(skill, seed, 0, isElite);
}

void GmSkUseSkillbarSlot(u32 agent, u32 slot) {
    const u32 skill = CharCliGetSkillbarSlot(agent, slot).skill;
    if (!skill)
        return;
    const u32 targetKind = ConstSkillGet(skill).targetKind;
    CharCliUseSkill(agent, slot, targetKind ? ChooseTarget(targetKind, agent) : 0, IsActionKeyHeld());
}

f32 GmSkGetActivationTime(u32 skill) { return ConstSkillGet(skill).activationSeconds; }

const char16_t* GmSkGetAttributeText(u32 skill) {
    const u32 attribute = ConstSkillGet(skill).attribute;
    return TextEncodeId(attribute == ATTRIBUTE_NONE ? TEXT_NOTHING : ConstAttribGetName(attribute));
}

const char16_t* GmSkGetTypeText(u32 skill) { return TextEncodeId(GmSkGetTypeTextId(skill, true)); }

// Returns TEXT_NOTHING if the type isn't mentioned. `isGeneric` selects the type alone, without "elite", "touch" and
// the like, for the titles of groups.
u32 GmSkGetTypeTextId(u32 skill, bool isGeneric) {
    const SkillRecord& record = ConstSkillGet(skill);
    if (record.type == SKILL_TYPE_DISGUISE && GmSkMapHasFixedBar())
        return TEXT_NOTHING;
    const u32 text = FindSkillTypeText(record, GetMentionedFlags(record, isGeneric));
    if (text == TEXT_UNKNOWN)
        LogUnknownType(skill);
    return text;
}

const char16_t* GmSkGetDescriptionRange(u32 skill, bool isConcise) {
    return Describe(skill, 0, ConstSkillGet(skill).title == TITLE_NONE ? MAX_BOUGHT_RANK : MAX_RANK, isConcise);
}

const char16_t* GmSkGetDescription(u32 skill) {
    return GmSkGetDescriptionRange(skill, PrGetFlag(PrFlagConciseSkillText));
}

const char16_t* GmSkGetDescriptionAt(u32 skill, u32 rank) {
    constexpr u32 maxRank = 1000;                   // servers can send any number
    rank = std::min(rank, maxRank);
    return Describe(skill, rank, rank, PrGetFlag(PrFlagConciseSkillText));
}

const char16_t* GmSkGetDescriptionFor(u32 skill, u32 agent) {
    return agent ? GmSkGetDescriptionAt(skill, GmSkGetSkillRank(skill, agent)) : GmSkGetDescription(skill);
}

// Rounds the time to quarters of a second, but not to 0, and uses the characters for fractions.
const char16_t* GmSkFormatTime(f32 seconds) {
    constexpr const char16_t* fractions[] = {u"", u"\u00BC", u"\u00BD", u"\u00BE"};
    ASSERT(seconds >= 0);
    u32 quarters = 0;
    if (seconds > 0)
        quarters = std::max(1u, u32(std::lround(seconds * 4)));
    const u32 wholeSeconds = quarters / 4, remainingQuarters = quarters % 4;
    const char16_t* text = wholeSeconds ? TextEncodeNumber(wholeSeconds) : TextEncodeId(TEXT_NOTHING);
    if (remainingQuarters)
        text = TextConcat(text, TextEncodePlain(fractions[remainingQuarters]));
    return text;
}

bool GmSkMapHasFixedBar() {
    constexpr u32 storyCampaign = 5;
    return GetCurrentMap().campaign == storyCampaign;
}

bool GmSkMapShowsVariants() {
    return GetCurrentMap().flags & MAP_PVP || GetCurrentMap().kind == MAP_KIND_GUILD_HALL;
}

// A skill and its variant refer to each other in `baseSkill`. Only the variant has SKILL_REPLACED.
u32 GmSkGetVariant(u32 skill) {
    const SkillRecord& record = ConstSkillGet(skill);
    return record.baseSkill != SKILL_NONE && !(record.flags & SKILL_REPLACED) ? record.baseSkill : skill;
}

u32 GmSkGetBase(u32 skill) {
    const SkillRecord& record = ConstSkillGet(skill);
    return record.baseSkill != SKILL_NONE && record.flags & SKILL_REPLACED ? record.baseSkill : skill;
}

u32 GmSkGetShown(u32 skill) { return GmSkMapShowsVariants() ? GmSkGetVariant(skill) : skill; }

u32 GmSkGetStoredSkill(u32 skill) {
    skill = GmSkGetBase(skill);
    return skill == SKILL_MAP_VARIANT ? SKILL_WITH_MAP_VARIANT : skill;
}

const char16_t* GmSkProfessionText(u32 profession) {
    return TextEncodeId(profession < PROFESSION_COUNT ? ConstCharGetProfessionName(profession) : TEXT_UNKNOWN);
}

const char16_t* GmSkColorText(const char16_t* color, const char16_t* encoded) {
    const std::u16string tag = u"<c=" + std::u16string(color) + u">";
    return TextConcat(TextConcat(TextEncodePlain(tag.c_str()), encoded), TextEncodePlain(u"</c>"));
}
