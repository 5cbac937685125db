/*
 * Turns a role such as walking, together with a character's stance, into the name of a sequence
 * that the model's repertoire has. `Acquire` hands out one shared object per repertoire from a
 * cache, and its constructor indexes the sequences by name. `FindSlot` looks up the names of a
 * slot in `SLOTS`, adds stance letters in the order of `LETTERS`, and remembers the group it
 * finds. `FindNamed` does a shorter search for a name that the caller supplies, without
 * remembering it.
 */
#include "Engine/AgentView/AvCharAnim.h"

#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvAction.h"
#include "Engine/Model/MdlSeq.h"

#include <algorithm>

namespace IAgentView {

namespace {

constexpr u32 ONCE = MODEL_SEQ_HOLD, LOOP = 0, DOWN = SLOT_IS_DOWN | SLOT_HOLDS_QUEUE;
// A second name is tried only when the first has no sequence in any permitted stance or variant.
// Rows without names, such as that of `SLOT_NAMED`, find nothing in `FindSlot`.
constexpr SlotInfo SLOTS[] = {
    // Standing
    {{0x33E48DF5}, 0, 0, LOOP}, {{0x33E48D3C}, 0, 0, LOOP}, {{0x33E46F23}, 0, 0, LOOP},
    {{0x3712868A}, 0x1, SLOT_KEEPS_ATTACK_POSE, LOOP},
    {{0x372F7BDC}, 0x10, 0, ONCE}, {{0x370D234D, 0x33E3FEA7}, 0x10, 0, ONCE}, {{0x33E46E31}, 0x10, 0, ONCE},
    {{0x37128598}, 0x11, SLOT_KEEPS_ATTACK_POSE, ONCE},
    {{0x31B7057B}, 0x18, 0, ONCE}, {{0x372F7CCE}, 0x18, 0, ONCE}, {{0x300025FB}, 0x18, 0, ONCE},
    {{0x370D243F}, 0x18, 0, ONCE},
    {{}, 0x20, 0, ONCE}, {{}, 0x20, 0, LOOP},
    {{0x3001CE8E}, 0x30, 0, ONCE}, {{0x30022D0D}, 0x30, 0, ONCE}, {{0x33BBD495}, 0x30, 0, ONCE},
    // Moving
    {{0x365BE353}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x337428C9}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x3712C1C2}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x372C6088}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x365BD0E4}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x37136D6F}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x372D0C35}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x365BEA51}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x304ED229}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x304FEF53}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x371386DC}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x372D25A2}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x35A3BF31}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x365BF223, 0x37316AC3}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x36FF1A97}, 0x40, SLOT_IS_MOVING, LOOP}, {{0x304FEF10}, 0x40, SLOT_IS_MOVING, LOOP},
    {{0x35B1C59C}, 0x50, 0, ONCE}, {{0x33D7112B, 0x300F0B66}, 0x50, SLOT_HOLDS_QUEUE, ONCE},
    // Waiting to attack or to cast
    {{0x3712868A}, 0x110, SLOT_IS_ATTACK, LOOP},
    {{0x30321B82}, 0x110, SLOT_IS_CASTING, LOOP}, {{0x3158BD67}, 0x110, SLOT_IS_CASTING, LOOP},
    {{0x36557AF2}, 0x110, SLOT_IS_CASTING, LOOP}, {{0x3719E6E0}, 0x110, SLOT_IS_CASTING, LOOP},
    {{0x305EA15B}, 0x110, 0, LOOP},
    // Attacks and skills
    {{0x337C96C1}, 0x120, SLOT_IS_ATTACK, ONCE}, {{0x3001DCFE}, 0x120, SLOT_IS_ATTACK, ONCE},
    {{0x3011E7B1}, 0x120, SLOT_IS_ATTACK, ONCE}, {{0x34D2901F}, 0x120, SLOT_IS_ATTACK | SLOT_EXACT_STANCE, ONCE},
    {{}, 0x120, 0, ONCE},
    {{0x34249693}, 0x120, SLOT_IS_CASTING, ONCE}, {{0x35621277}, 0x120, SLOT_IS_CASTING, ONCE},
    {{0x30398267}, 0x120, SLOT_IS_CASTING, ONCE}, {{0x3160244C}, 0x120, SLOT_IS_CASTING, ONCE},
    {{0x305009BE}, 0x120, SLOT_IS_CASTING, ONCE}, {{0x3176ABA3}, 0x120, SLOT_IS_CASTING, ONCE},
    {{0x37306E37, 0x30500FF1}, 0x120, SLOT_IS_CASTING, ONCE},
    // Being hit
    {{0x338019B5}, 0x180, 0, ONCE}, {{0x36738A6D}, 0x180, 0, ONCE},
    {{0x338019B5, 0x36D2D133}, 0x200, DOWN, ONCE}, {{0x3001EFF5}, 0x201, DOWN, ONCE},
    {{0x33E47BF0}, 0x200, DOWN, LOOP}, {{0x33D7112B, 0x300F0B66}, 0x201, DOWN, ONCE},
    {{}, 0x300, 0, ONCE}, {{}, 0x300, 0, LOOP},
    {{0x30213BC4}, 0x500, 0, MODEL_SEQ_AT_END | MODEL_SEQ_NO_BLEND | ONCE},
    {{0x30213BC4}, 0x500, SLOT_HOLDS_QUEUE, ONCE},
    {},
};
// This checks only the number of rows. Two swapped rows would still compile, and the slots would
// then play each other's sequences.
static_assert(std::size(SLOTS) == SLOT_NONE + 1, "each slot has a row, in the same order");

// For each stance, its own letter, then those of other stances that it can borrow sequences from. The most suitable
// ones are first.
constexpr const char* LETTERS[STANCE_COUNT] = {
    "usdthbcrwpya", "sdtuhbcrwpya", "wsdtuhbrpcya", "hbwsducrtpya", "bswduhcrtpya", "tsrcubhdwpya",
    "phbuscrdwtya", "rswcdubhtpya", "crswduhbtpya", "dswtuhcbprya", "yhcwsurdbtpa", "atscwrhdubpy",
};

// These are complete names, which are looked up without adding a stance letter.
constexpr u32 IDLE_GESTURES[] = {0x3036F616, 0x313AC9D1, 0x358F8A7B, 0x48A1B171, 0x5E4178FF, 0xBEC590C6};

constexpr f64 MAX_UNUSED_SECONDS = 60;
struct CacheEntry {
    std::shared_ptr<CCharAnim> animations;
    f64 usedAt;
};
std::map<u32, CacheEntry> s_cache;

}  // namespace

const SlotInfo& SlotGet(AnimSlot slot) { return SLOTS[slot]; }

// The animations of a repertoire are created when they are first used, and destroyed when no model has used them for a
// while.
std::shared_ptr<CCharAnim> CCharAnim::Acquire(HModel model) {
    // The cache itself holds one reference, so a count above 1 means that somebody else holds one,
    // too. Times are refreshed only here, before the removal below; otherwise an entry still in
    // use could be dropped, and a second object created for the same repertoire.
    for (auto& [name, entry] : s_cache)
        if (entry.animations.use_count() > 1)
            entry.usedAt = ClockNow();
    std::erase_if(s_cache, [](const auto& pair) { return ClockNow() - pair.second.usedAt > MAX_UNUSED_SECONDS; });

    // For a new repertoire, this inserts an entry with a null pointer, which the next step fills.
    CacheEntry& entry = s_cache[ModelGetRepertoire(model)];
    if (!entry.animations)
        entry = {std::make_shared<CCharAnim>(model), ClockNow()};
    return entry.animations;
}

// Drops only the references of the cache. Objects that are held elsewhere live on until they are
// released.
void CCharAnim::Shutdown() { s_cache.clear(); }

bool CCharAnim::Matches(HModel model) const { return m_repertoire == ModelGetRepertoire(model); }

CCharAnim::CCharAnim(HModel model) : m_repertoire(ModelGetRepertoire(model)) {
    std::vector<u32> names;
    ModelGetSequenceIds(model, names);
    for (u32 name : names) {                            // those with the same name follow each other
        // Counts runs of equal names: A, A, B becomes {A, 2}, {B, 1}. A sequence's position in its
        // run is the index that `Sequence::variant` refers to.
        if (m_groups.empty() || m_groups.back().name != name)
            m_groups.push_back({name, 0});
        ++m_groups.back().count;
    }
    // `FindGroup` does a binary search, so the sorting has to come before the gestures are looked
    // up. Afterwards `m_groups` must not change, because `m_resolved` keeps pointers to its
    // elements.
    std::ranges::stable_sort(m_groups, {}, &Group::name);
    for (u32 name : IDLE_GESTURES)
        if (FindGroup(name))
            m_variants.push_back(name);
    ModelGetLocationKeys(model, m_links);
}

const CCharAnim::Group* CCharAnim::FindGroup(u32 name) const {
    // `lower_bound` returns the first name that isn't smaller, which may be a different one, so
    // the name is compared again.
    const auto found = std::ranges::lower_bound(m_groups, name, {}, &Group::name);
    return found != m_groups.end() && found->name == name ? &*found : nullptr;
}

// The last letter of a sequence's name is its stance. Tries the first `letterCount` letters that suit `stance`,
// beginning with its own.
const CCharAnim::Group* CCharAnim::FindForStance(Stance stance, u32 name, u32 letterCount) const {
    for (u32 i = 0; i < letterCount; ++i) {
        if (const Group* group = FindGroup(SeqAppendLetter(name, LETTERS[stance][i])))
            return group;
    }
    return nullptr;
}

// Tries the slot's names in turn. Each name has up to two variants, and each variant has sequences for some stances.
const CCharAnim::Group* CCharAnim::Resolve(Stance stance, AnimSlot slot) const {
    for (u32 baseName : SLOTS[slot].names) {
        if (!baseName)
            continue;
        // All stances are tried for one variant before the next variant, so a borrowed sequence of
        // an earlier variant wins over the character's own stance in a later one. With 12 stances,
        // a name takes up to 3 * 12 = 36 lookups.
        for (u32 variant = 0; variant <= 2; ++variant) {
            const u32 name = SeqVariant(baseName, variant);
            if (!name)
                continue;
            // The restriction applies to variant 0 only. Such a name takes at most 1 + 12 + 12 =
            // 25 lookups.
            const bool needsExactStance = variant == 0 && SLOTS[slot].flags & SLOT_EXACT_STANCE;
            const u32 stancesToTry = needsExactStance ? 1u : STANCE_COUNT;
            if (const Group* group = FindForStance(stance, name, stancesToTry))
                return group;
        }
    }
    return nullptr;
}

std::optional<Sequence> CCharAnim::FindSlot(Stance stance, AnimSlot slot) {
    // `SLOT_NONE` has a row in `SLOTS`, but none in `m_resolved`.
    ASSERT(slot < SLOT_NONE);
    // There are three states: empty if not searched yet, a null pointer if the search found
    // nothing, or the group. Remembering failures avoids repeating the longest searches.
    auto& resolved = m_resolved[slot][stance];
    if (!resolved)
        resolved = Resolve(stance, slot);
    const Group* group = *resolved;
    if (!group)
        return {};
    // Only the group is remembered. The index is drawn anew on each call, from 0 to 2 for a group
    // of 3.
    return Sequence{group->name, group->count > 1 ? RandomU32() % group->count : 0};
}

// Tries the letters of the three most suitable stances and of the unarmed one.
std::optional<Sequence> CCharAnim::FindNamed(Stance stance, u32 name) const {
    if (!name)
        return {};
    // For `STANCE_BOW`, these are b, s, w and u. Unlike in `Resolve`, the name's variants aren't
    // tried, and the result is the first sequence of its group.
    for (char letter : {LETTERS[stance][0], LETTERS[stance][1], LETTERS[stance][2], LETTERS[STANCE_UNARMED][0]}) {
        if (const Group* group = FindGroup(SeqAppendLetter(name, letter)))
            return Sequence{group->name};
    }
    return {};
}

// This is the smallest name after sorting, not necessarily the model's first sequence. Without any
// sequences, the name is 0.
Sequence CCharAnim::First() const { return m_groups.empty() ? Sequence{} : Sequence{m_groups[0].name}; }
u32 CCharAnim::PickVariant() const { return m_variants.empty() ? 0 : m_variants[RandomU32() % m_variants.size()]; }
bool CCharAnim::HasLinkPoint(u32 link) const { return std::ranges::count(m_links, link); }

}  // namespace IAgentView
