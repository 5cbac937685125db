#include "Practice/CharacterMotion.h"

#include "Engine/AgentView/AvUtil.h"

#include <algorithm>

using namespace IAgentView;

namespace {

using enum CharacterBones::Bone;
using Pose = std::vector<ModelPose>;
constexpr u32 STEP_COUNT = 16;                    // in each sequence

// The angles of an arm or a leg, in radians. `bend` is that of the elbow or knee.
struct Limb { f32 forward = 0, bend = 0, outward = 0; };
// A posture of the whole character. Angles are in radians, and positive forward.
struct Body {
    Vec3 offset;
    f32  lean = 0;                                // of the whole body, from the hips
    f32  stoop = 0, twist = 0;                    // of the chest
    f32  nod = 0;                                 // of the head
    Limb arms[2] = {{0, 0.2f, 0.08f}, {0, 0.2f, 0.08f}};       // the second one holds the weapon
    Limb legs[2];
};

// Returns the position and rotation of each bone for a posture.
Pose MakePose(const Body& body) {
    Pose pose(BONES);
    // The chest turns against the hips, and the head back towards the front.
    pose[HIPS] = {body.offset, {body.lean, 0, -body.twist / 2}};
    pose[CHEST].rotation = {body.stoop, 0, 1.5f * body.twist};
    pose[HEAD].rotation = {body.nod, 0, -0.8f * body.twist};
    constexpr struct { u32 arm, forearm, thigh, shin; f32 outwardSign; } sides[] = {
        {ARM_1, FOREARM_1, THIGH_1, SHIN_1, 1},
        {ARM_2, FOREARM_2, THIGH_2, SHIN_2, -1},
    };
    for (u32 i = 0; i < std::size(sides); ++i) {
        const auto& side = sides[i];
        const Limb &arm = body.arms[i], &leg = body.legs[i];
        pose[side.arm].rotation = {-arm.forward, side.outwardSign * arm.outward, 0};
        pose[side.forearm].rotation = {-arm.bend, 0, 0};
        pose[side.thigh].rotation = {-leg.forward, side.outwardSign * leg.outward, 0};
        pose[side.shin].rotation = {leg.bend, 0, 0};
    }
    return pose;
}

// Makes a repeating sequence. `bodyAt` returns the posture for an angle that goes from 0 to a full circle.
template <typename BodyAt>
ModelSequence MakeCycle(u32 id, f32 seconds, BodyAt bodyAt) {
    ModelSequence sequence{id, seconds};
    for (u32 step = 0; step <= STEP_COUNT; ++step)
        sequence.poses.push_back(MakePose(bodyAt(TURN * f32(step) / STEP_COUNT)));
    return sequence;
}

// Makes a sequence of a character who keeps his posture and breathes.
ModelSequence MakeBreathing(u32 id, f32 seconds, const Body& posture) {
    return MakeCycle(id, seconds, [&](f32 angle) {
        Body body = posture;
        const f32 wave = std::sin(angle);
        body.offset.z += 0.15f * wave;
        body.stoop -= 0.015f * wave;
        body.nod += 0.02f * wave;
        for (Limb& arm : body.arms) {
            arm.bend += 0.02f * wave;
            arm.outward += 0.015f * wave;
        }
        return body;
    });
}

// Makes a sequence of steps. With a vigour of 1 the character runs, and with a negative one it walks backwards.
ModelSequence MakeGait(u32 id, f32 seconds, f32 vigour) {
    const f32 strength = std::fabs(vigour);
    const auto getBody = [&](f32 angle) {
        const f32 swing = std::sin(angle) * vigour, lift = std::cos(angle) * strength;
        // The legs swing in opposite directions, and each arm swings against the leg on its side.
        const auto getLeg = [&](f32 side) {
            return Limb{.forward = 0.15f * strength + 0.75f * side * swing,
                        .bend = 0.6f * strength + 0.6f * side * lift};
        };
        const auto getArm = [&](f32 side) {
            return Limb{.forward = -0.7f * side * swing,
                        .bend = 1.2f * strength - 0.2f * side * swing,
                        .outward = 0.15f};
        };
        return Body{
            .offset = {0, 0, -1.2f * std::fabs(lift)},
            .lean = 0.12f * vigour,
            .stoop = 0.05f * vigour,
            .twist = -0.14f * swing,
            .nod = -0.12f * vigour,
            .arms = {getArm(1), getArm(-1)},
            .legs = {getLeg(1), getLeg(-1)},
        };
    };
    ModelSequence sequence = MakeCycle(id, seconds, getBody);
    sequence.events = {{SEQ_LEFT_FOOT, seconds * 0.3f}, {SEQ_RIGHT_FOOT, seconds * 0.8f}};
    return sequence;
}

Pose MixPoses(Pose pose, const Pose& nextPose, f32 weight) {
    for (u32 bone = 0; bone < BONES; ++bone) {
        pose[bone].offset += (nextPose[bone].offset - pose[bone].offset) * weight;
        pose[bone].rotation += (nextPose[bone].rotation - pose[bone].rotation) * weight;
    }
    return pose;
}

struct Key { f32 seconds; Body body; };
// Makes a sequence that moves smoothly from each key to the next. The last key is at the end. `hitSeconds` is when a
// blow or a shot happens.
ModelSequence MakeTransitions(u32 id, const std::vector<Key>& keys, f32 hitSeconds = 0) {
    ModelSequence sequence{id, keys.back().seconds};
    size_t next = 1;                              // the key that the character moves to
    for (u32 step = 0; step <= STEP_COUNT; ++step) {
        const f32 time = sequence.seconds * f32(step) / STEP_COUNT;
        while (next + 1 < keys.size() && time > keys[next].seconds)
            ++next;
        const Key &from = keys[next - 1], &to = keys[next];
        const f32 progress = (time - from.seconds) / (to.seconds - from.seconds);
        const f32 weight = progress * progress * (3 - 2 * progress);       // starts and stops gently
        sequence.poses.push_back(MixPoses(MakePose(from.body), MakePose(to.body), weight));
    }
    if (hitSeconds)
        sequence.events = {{SEQ_HIT, hitSeconds}};
    return sequence;
}

// Sequences. MakeSequenceId adds the letter of a stance to their id.
enum BaseSequence : u32 {
    STAND = 0x33E46F23, GUARD = 0x3712868A, SIT = 0x33E48D3C, GATHER_MAGIC = 0x30321B82, RUN = 0x365BEA51,
    WALK = 0x365BE353, WALK_BACKWARDS = 0x337428C9, ATTACK = 0x337C96C1, CAST = 0x305009BE, FLINCH = 0x338019B5,
    PICK_UP = 0x35B1C59C, FALL_DOWN = 0x3001EFF5, GET_UP = 0x33D7112B, DIE = 0x30213BC4,
};
constexpr u32 MakeSequenceId(u32 id, char stanceLetter = 'u') { return SeqAppendLetter(id, stanceLetter); }

// Postures. The three angles of a limb say how far it is raised forward, how far its elbow or knee is bent, and how far
// the limb is raised outward.

constexpr Body STANDING = {};
constexpr Body ON_GUARD = {
    .offset = {0, 0, 2},
    .lean = 0.1f,
    .stoop = 0.05f,
    .nod = -0.1f,
    .arms = {{0.5f, 1.2f, 0.2f}, {0.2f, 0.7f, 0.25f}},
    .legs = {{0.55f, 0.55f, 0.08f}, {-0.05f, 0.4f, 0.1f}},
};

// Returns a posture with the legs on guard. The head stays upright.
constexpr Body MakeArmed(f32 stoop, f32 twist, const Limb& firstArm, const Limb& secondArm) {
    Body body = ON_GUARD;
    body.stoop = stoop;
    body.twist = twist;
    body.nod = -stoop;
    body.arms[0] = firstArm;
    body.arms[1] = secondArm;
    return body;
}
constexpr Body RAISING_WEAPON = MakeArmed(-0.2f, -0.4f, {0.7f, 0.9f, 0.3f}, {2.3f, 0.6f, 0.4f});
constexpr Body STRIKING = MakeArmed(0.3f, 0.45f, {-0.2f, 1, 0.3f}, {0.3f, 0.05f, -0.1f});
constexpr Body DRAWING_BOW = MakeArmed(0, -0.5f, {1.5f, 0.05f, 0.3f}, {0.9f, 1.9f, 0.5f});
constexpr Body RELEASING_ARROW = MakeArmed(0, -0.5f, {1.5f, 0.05f, 0.3f}, {0.4f, 1.7f, 0.9f});
constexpr Body GATHERING_MAGIC = MakeArmed(0, 0, {0.7f, 1.5f, 0.1f}, {0.7f, 1.5f, 0.1f});
constexpr Body CASTING = MakeArmed(-0.15f, 0, {2, 0.2f, 0.4f}, {2, 0.2f, 0.4f});
constexpr Body FLINCHING = MakeArmed(-0.45f, 0.2f, {0.3f, 1, 0.6f}, {0.3f, 1, 0.6f});

constexpr Body CROUCHING = {
    .offset = {0, -6, 17},
    .lean = 0.6f,
    .stoop = 0.5f,
    .nod = -0.3f,
    .arms = {{0.6f, 0.6f, 0.2f}, {1.2f, 0.1f, 0.1f}},
    .legs = {{1.9f, 1.9f, 0.1f}, {1.3f, 2, 0.1f}},
};
constexpr Body SITTING = {
    .offset = {0, -6, 34},
    .lean = -0.15f,
    .stoop = 0.35f,
    .arms = {{0.7f, 0.5f, 0.1f}, {0.7f, 0.5f, 0.1f}},
    .legs = {{2, 1.5f, 0.15f}, {2, 1.5f, 0.15f}},
};
constexpr Body LYING = {
    .offset = {0, -14, 35},
    .lean = -1.55f,
    .arms = {{0, 0.1f, 0.7f}, {0, 0.2f, 1}},
    .legs = {{0.3f, 0.6f, 0.15f}, {0, 0, 0.2f}},
};
constexpr Body CHEERING = {
    .lean = -0.1f,
    .stoop = -0.15f,
    .nod = 0.2f,
    .arms = {{2.8f, 0.2f, 0.4f}, {2.8f, 0.2f, 0.4f}},
};

// Makes a dance in which the character hops from one foot to the other.
ModelSequence MakeDance(u32 id) {
    return MakeCycle(id, 1.6f, [](f32 angle) {
        const f32 side = std::sin(angle), hop = std::fabs(std::cos(angle));
        const auto getArm = [](f32 lift) { return Limb{.forward = 1.2f + lift, .bend = 1.2f, .outward = 0.5f}; };
        const auto getLeg = [](f32 lift) {
            return Limb{.forward = 0.4f * lift, .bend = 0.8f * lift, .outward = 0.1f};
        };
        return Body{
            .offset = {3 * side, 0, -2.5f * hop},
            .stoop = 0.1f * hop,
            .twist = 0.5f * side,
            .nod = -0.1f * hop,
            .arms = {getArm(0.8f * side), getArm(-0.8f * side)},
            .legs = {getLeg(std::max(side, 0.f)), getLeg(std::max(-side, 0.f))},
        };
    });
}

// Adds the sequences for sitting down, for dancing and for the emotes of the professions.
void AddEmotes(std::vector<ModelSequence>& sequences) {
    struct Rest { u32 sitDown, standUp; };
    for (const Rest& rest : {Rest{0x300025FB, 0x370D243F}, Rest{0x31B7057B, 0x372F7CCE}}) {
        sequences.push_back(
            MakeTransitions(MakeSequenceId(rest.sitDown), {{0, STANDING}, {0.5f, CROUCHING}, {1, SITTING}}));
        sequences.push_back(
            MakeTransitions(MakeSequenceId(rest.standUp), {{0, SITTING}, {0.4f, CROUCHING}, {0.8f, STANDING}}));
    }
    // The sequences below have no letter for the stance, so their ids are already complete.
    constexpr u32 generalDance = 0x31939CBB, professionDance = 0x43394F1D;
    sequences.push_back(MakeDance(generalDance));
    sequences.push_back(MakeDance(professionDance));

    // The emotes of the professions, with raised arms. Characters with a weapon play the same sequences when they cast
    // a spell.
    constexpr u32 professionEmotes[] = {0x3730E023, 0x3730E013, 0x51A96BA6, 0x4EF90442, 0x352AB742, 0x4FA342D5,
                                        0x51A96BB6, 0x3730E015, 0xD18C4B3A, 0xD18C4B39, 0xD559E6F2};
    for (u32 id : professionEmotes)
        sequences.push_back(
            MakeTransitions(id, {{0, GATHERING_MAGIC}, {0.3f, CHEERING}, {0.6f, CHEERING}, {1, ON_GUARD}}, 0.3f));
}

}  // namespace

bool CharacterIsBasic(u32 sequence) {
    constexpr u32 basic[] = {0, MakeSequenceId(STAND), MakeSequenceId(RUN), MakeSequenceId(WALK),
                             MakeSequenceId(WALK_BACKWARDS)};
    return std::ranges::find(basic, sequence) != std::end(basic);
}

// In a list of postures, the number before each posture is the time in seconds at which the character reaches it.
std::vector<ModelSequence> CharacterMakeSequences() {
    constexpr char bowLetter = 'b';
    std::vector<ModelSequence> sequences = {
        MakeBreathing(0, 3, STANDING),            // the first sequence plays in place of missing ones
        MakeBreathing(MakeSequenceId(STAND), 3, STANDING),
        MakeBreathing(MakeSequenceId(GUARD), 1.5f, ON_GUARD),
        MakeBreathing(MakeSequenceId(SIT), 4, SITTING),
        MakeBreathing(MakeSequenceId(GATHER_MAGIC), 0.6f, GATHERING_MAGIC),
        MakeGait(MakeSequenceId(RUN), 0.7f, 1),
        MakeGait(MakeSequenceId(WALK), 1, 0.5f),
        MakeGait(MakeSequenceId(WALK_BACKWARDS), 0.8f, -0.55f),
        MakeTransitions(MakeSequenceId(ATTACK),
                        {{0, ON_GUARD}, {0.3f, RAISING_WEAPON}, {0.5f, STRIKING}, {0.9f, ON_GUARD}}, 0.45f),
        MakeTransitions(MakeSequenceId(ATTACK, bowLetter),
                        {{0, ON_GUARD},
                         {0.4f, DRAWING_BOW},
                         {0.7f, DRAWING_BOW},
                         {0.8f, RELEASING_ARROW},
                         {1.2f, ON_GUARD}},
                        0.72f),
        MakeTransitions(MakeSequenceId(CAST),
                        {{0, GATHERING_MAGIC}, {0.3f, CASTING}, {0.5f, CASTING}, {0.9f, ON_GUARD}}, 0.3f),
        MakeTransitions(MakeSequenceId(FLINCH), {{0, FLINCHING}, {0.4f, ON_GUARD}}),
        MakeTransitions(MakeSequenceId(PICK_UP), {{0, STANDING}, {0.4f, CROUCHING}, {0.9f, STANDING}}, 0.4f),
        MakeTransitions(MakeSequenceId(FALL_DOWN), {{0, FLINCHING}, {0.5f, LYING}}),
        MakeTransitions(MakeSequenceId(GET_UP), {{0, LYING}, {0.4f, SITTING}, {0.7f, CROUCHING}, {1, STANDING}}),
        MakeTransitions(MakeSequenceId(DIE), {{0, ON_GUARD}, {0.25f, FLINCHING}, {0.7f, SITTING}, {1.1f, LYING}}),
    };
    AddEmotes(sequences);
    std::ranges::sort(sequences, {}, &ModelSequence::id);
    return sequences;
}
