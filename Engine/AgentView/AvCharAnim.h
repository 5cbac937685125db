#pragma once
#include "Engine/AgentView/AvUtil.h"

#include <memory>

// Characters don't play animation sequences by name, but by slot. A slot is the role that a sequence has, such as
// walking. Which sequence fills it depends on the character's stance, the way it holds its weapons. The names of the
// sequences end with a letter for the stance.

namespace IAgentView {

// The order matters: `SlotGet` uses it, and each of the first four slots has its variation in the second line.
enum AnimSlot : u32 {
    SLOT_REST_2, SLOT_REST, SLOT_IDLE, SLOT_GUARD,
    SLOT_REST_2_VARIED, SLOT_REST_VARIED, SLOT_IDLE_VARIED, SLOT_GUARD_VARIED,
    SLOT_REST_2_BEGIN, SLOT_REST_2_END, SLOT_REST_BEGIN, SLOT_REST_END,
    SLOT_NAMED, SLOT_NAMED_LOOP, SLOT_POSE_BEGIN, SLOT_TRANSFORM, SLOT_POSE_END,
    SLOT_WALK, SLOT_BACK, SLOT_BACK_LEFT, SLOT_BACK_RIGHT, SLOT_CHARGE, SLOT_CHARGE_LEFT, SLOT_CHARGE_RIGHT,
    SLOT_RUN, SLOT_SIDE_LEFT, SLOT_SIDE_RIGHT, SLOT_RUN_LEFT, SLOT_RUN_RIGHT, SLOT_LIMP, SLOT_SPRINT,
    SLOT_TURN_LEFT, SLOT_TURN_RIGHT,
    SLOT_PICK_UP, SLOT_RISE,
    SLOT_ATTACK_WAIT, SLOT_CAST_WAIT_SELF, SLOT_CAST_WAIT_OTHER, SLOT_RITUAL_WAIT, SLOT_CHANT_WAIT, SLOT_REACT,
    SLOT_ATTACK, SLOT_ATTACK_SECOND, SLOT_ATTACK_VARIED, SLOT_ATTACK_AGAIN, SLOT_SKILL_ATTACK,
    SLOT_RITUAL, SLOT_CHANT, SLOT_CAST_LONG_SELF, SLOT_CAST_LONG_OTHER, SLOT_CAST_SELF, SLOT_CAST_OTHER,
    SLOT_CAST_QUICK,
    SLOT_FLINCH, SLOT_FLINCH_RESTING, SLOT_STAGGER, SLOT_FALL, SLOT_LIE, SLOT_GET_UP,
    SLOT_EMOTE, SLOT_EMOTE_LOOP, SLOT_DEAD, SLOT_DIE,
    SLOT_NONE,
};

enum SlotFlag : u32 {
    SLOT_IS_CASTING = 0x1,
    SLOT_IS_MOVING = 0x8,
    SLOT_IS_DOWN = 0x10,
    SLOT_IS_ATTACK = 0x20,              // an attack; the next one continues from its pose
    SLOT_KEEPS_ATTACK_POSE = 0x40,      // the next attack can still continue afterwards
    SLOT_EXACT_STANCE = 0x80,           // doesn't borrow the sequence of another stance, except for a variant
    SLOT_HOLDS_QUEUE = 0x400,
};
struct SlotInfo {
    u32 names[2];                       // 0 if there is none
    u32 priority;
    u32 flags;                          // SlotFlag
    u32 playFlags;                      // ModelSequenceFlags
};
const SlotInfo& SlotGet(AnimSlot slot);

enum Stance : u32 {
    STANCE_UNARMED, STANCE_SHIELD, STANCE_ONE_HAND, STANCE_HEAVY, STANCE_BOW, STANCE_THROWING, STANCE_CARRYING,
    STANCE_ROD, STANCE_STAFF, STANCE_PAIRED, STANCE_SWEEPING, STANCE_SPEAR,
    STANCE_COUNT,
};

// A sequence by name, because its index in the model changes when more animations are loaded.
struct Sequence {
    u32 name = 0;
    u32 variant = 0;                    // its index among those with the same name
    bool operator==(const Sequence&) const = default;
};

// The sequences of a repertoire, which is a set of animations that models share.
class CCharAnim {
public:
    static std::shared_ptr<CCharAnim> Acquire(HModel model);
    static void Shutdown();
    explicit CCharAnim(HModel model);
    bool Matches(HModel model) const;                                   // false if it has loaded more animations since

    std::optional<Sequence> FindSlot(Stance stance, AnimSlot slot);     // a random one of several with its name
    std::optional<Sequence> FindNamed(Stance stance, u32 name) const;
    Sequence First() const;                                             // replaces missing sequences
    u32  PickVariant() const;                                           // the name of a random idle gesture, or 0
    bool HasLinkPoint(u32 link) const;

private:
    struct Group {
        u32 name, count;
    };
    const Group* FindGroup(u32 name) const;
    const Group* FindForStance(Stance stance, u32 name, u32 letterCount) const;
    const Group* Resolve(Stance stance, AnimSlot slot) const;

    const u32 m_repertoire;
    std::vector<Group> m_groups;                                        // sorted by name
    std::vector<u32> m_variants, m_links;
    std::optional<const Group*> m_resolved[SLOT_NONE][STANCE_COUNT];
};

}  // namespace IAgentView
