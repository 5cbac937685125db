#include "Practice/CharacterMotion.h"

#include "Engine/AgentView/AvUtil.h"

#include <algorithm>

using namespace IAgentView;

namespace {

using enum CharacterBones::Bone;
using Pose = std::vector<ModelPose>;
constexpr u32 STEP_COUNT = 16;                    // in each sequence

// Angles are in radians, and positive forward. The second arm holds the weapon.
struct Limb { f32 forward = 0, bend = 0, outward = 0; };
// A posture of the whole character.
struct Body {
    Vec3 offset;
    f32  lean = 0, stoop = 0, twist = 0, nod = 0;
    Limb arms[2] = {{0, 0.2f, 0.08f}, {0, 0.2f, 0.08f}};
    Limb legs[2];
};

Pose MakePose(const Body& body) {
    Pose pose(BONES);
    pose[HIPS] = {body.offset, {body.lean, 0, -body.twist / 2}};
    pose[CHEST].rotation = {body.stoop, 0, 1.5f * body.twist};
    pose[HEAD].rotation = {body.nod, 0, -0.8f * body.twist};
    for (u32 side : {0, 1}) {
        const f32 outwardSign = side ? -1.0f : 1.0f;
        const u32 arm = side ? ARM_2 : ARM_1, thigh = side ? THIGH_2 : THIGH_1;
        pose[arm].rotation = {-body.arms[side].forward, outwardSign * body.arms[side].outward, 0};
        pose[arm + 1].rotation = {-body.arms[side].bend, 0, 0};
        pose[thigh].rotation = {-body.legs[side].forward, outwardSign * body.legs[side].outward, 0};
        pose[thigh + 1].rotation = {body.legs[side].bend, 0, 0};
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

ModelSequence MakeBreathing(u32 id, f32 seconds, const Body& posture) {
    return MakeCycle(id, seconds, [&](f32 angle) {
        Body body = posture;
        const f32 wave = std::sin(angle);
        body.offset.z += 0.15f * wave;
        body.stoop -= 0.015f * wave;
        body.nod += 0.02f * wave;
        for (Limb& arm : body.arms)
            arm = {arm.forward, arm.bend + 0.02f * wave, arm.outward + 0.015f * wave};
        return body;
    });
}

// Makes a sequence of steps. With a vigour of 1 the character runs, and with a negative one it walks backwards.
ModelSequence MakeGait(u32 id, f32 seconds, f32 vigour) {
    ModelSequence sequence = MakeCycle(id, seconds, [&](f32 angle) {
        const f32 strength = std::fabs(vigour), wave = std::sin(angle) * vigour, lift = std::cos(angle) * strength;
        const auto leg = [&](f32 side) {
            return Limb{0.15f * strength + 0.75f * side * wave, 0.6f * strength + 0.6f * side * lift};
        };
        const auto arm = [&](f32 side) {
            return Limb{-0.7f * side * wave, 1.2f * strength - 0.2f * side * wave, 0.15f};
        };
        return Body{{0, 0, -1.2f * std::fabs(lift)}, 0.12f * vigour, 0.05f * vigour, -0.14f * wave, -0.12f * vigour,
                    {arm(1), arm(-1)}, {leg(1), leg(-1)}};
    });
    sequence.events = {{SEQ_LEFT_FOOT, seconds * 0.3f}, {SEQ_RIGHT_FOOT, seconds * 0.8f}};
    return sequence;
}

struct Key { f32 seconds; Body body; };
// Makes a sequence that moves smoothly from each key to the next. The last key is at the end. `hitSeconds` is when a
// blow or a shot happens.
ModelSequence MakeTransitions(u32 id, const std::vector<Key>& keys, f32 hitSeconds = 0) {
    ModelSequence sequence{id, keys.back().seconds};
    for (u32 step = 0, key = 0; step <= STEP_COUNT; ++step) {
        const f32 time = sequence.seconds * f32(step) / STEP_COUNT;
        while (key + 2 < keys.size() && time > keys[key + 1].seconds)
            ++key;
        const f32 t = (time - keys[key].seconds) / (keys[key + 1].seconds - keys[key].seconds),
                  weight = t * t * (3 - 2 * t);
        Pose pose = MakePose(keys[key].body);
        const Pose nextPose = MakePose(keys[key + 1].body);
        for (u32 bone = 0; bone < BONES; ++bone) {
            pose[bone].offset += (nextPose[bone].offset - pose[bone].offset) * weight;
            pose[bone].rotation += (nextPose[bone].rotation - pose[bone].rotation) * weight;
        }
        sequence.poses.push_back(pose);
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

}  // namespace

bool CharacterIsBasic(u32 sequence) {
    constexpr u32 basic[] = {0, MakeSequenceId(STAND), MakeSequenceId(RUN), MakeSequenceId(WALK),
                             MakeSequenceId(WALK_BACKWARDS)};
    return std::ranges::find(basic, sequence) != std::end(basic);
}

std::vector<ModelSequence> CharacterMakeSequences() {
    const Body standing;
    const Body onGuard = {{0, 0, 2}, 0.1f, 0.05f, 0, -0.1f, {{0.5f, 1.2f, 0.2f}, {0.2f, 0.7f, 0.25f}},
                        {{0.55f, 0.55f, 0.08f}, {-0.05f, 0.4f, 0.1f}}};
    const auto makeArmed = [&](f32 stoop, f32 twist, Limb firstArm, Limb secondArm) {
        return Body{onGuard.offset, onGuard.lean, stoop, twist, -stoop, {firstArm, secondArm},
                    {onGuard.legs[0], onGuard.legs[1]}};
    };
    const Body raising = makeArmed(-0.2f, -0.4f, {0.7f, 0.9f, 0.3f}, {2.3f, 0.6f, 0.4f});
    const Body striking = makeArmed(0.3f, 0.45f, {-0.2f, 1, 0.3f}, {0.3f, 0.05f, -0.1f});
    const Body drawing = makeArmed(0, -0.5f, {1.5f, 0.05f, 0.3f}, {0.9f, 1.9f, 0.5f});
    const Body releasing = makeArmed(0, -0.5f, {1.5f, 0.05f, 0.3f}, {0.4f, 1.7f, 0.9f});
    const Body gathering = makeArmed(0, 0, {0.7f, 1.5f, 0.1f}, {0.7f, 1.5f, 0.1f});
    const Body casting = makeArmed(-0.15f, 0, {2, 0.2f, 0.4f}, {2, 0.2f, 0.4f});
    const Body flinching = makeArmed(-0.45f, 0.2f, {0.3f, 1, 0.6f}, {0.3f, 1, 0.6f});
    const Body crouching = {{0, -6, 17}, 0.6f, 0.5f, 0, -0.3f, {{0.6f, 0.6f, 0.2f}, {1.2f, 0.1f, 0.1f}},
                            {{1.9f, 1.9f, 0.1f}, {1.3f, 2, 0.1f}}};
    const Body sitting = {{0, -6, 34}, -0.15f, 0.35f, 0, 0, {{0.7f, 0.5f, 0.1f}, {0.7f, 0.5f, 0.1f}},
                          {{2, 1.5f, 0.15f}, {2, 1.5f, 0.15f}}};
    const Body lying = {
        {0, -14, 35}, -1.55f, 0, 0, 0, {{0, 0.1f, 0.7f}, {0, 0.2f, 1}}, {{0.3f, 0.6f, 0.15f}, {0, 0, 0.2f}}};

    std::vector<ModelSequence> sequences = {
        MakeBreathing(0, 3, standing),        // the first sequence plays in place of missing ones
        MakeBreathing(MakeSequenceId(STAND), 3, standing),
        MakeBreathing(MakeSequenceId(GUARD), 1.5f, onGuard),
        MakeBreathing(MakeSequenceId(SIT), 4, sitting),
        MakeBreathing(MakeSequenceId(GATHER_MAGIC), 0.6f, gathering),
        MakeGait(MakeSequenceId(RUN), 0.7f, 1),
        MakeGait(MakeSequenceId(WALK), 1, 0.5f),
        MakeGait(MakeSequenceId(WALK_BACKWARDS), 0.8f, -0.55f),
        MakeTransitions(MakeSequenceId(ATTACK), {{0, onGuard}, {0.3f, raising}, {0.5f, striking}, {0.9f, onGuard}},
                        0.45f),
        MakeTransitions(MakeSequenceId(ATTACK, 'b'),
                        {{0, onGuard}, {0.4f, drawing}, {0.7f, drawing}, {0.8f, releasing}, {1.2f, onGuard}}, 0.72f),
        MakeTransitions(MakeSequenceId(CAST), {{0, gathering}, {0.3f, casting}, {0.5f, casting}, {0.9f, onGuard}},
                        0.3f),
        MakeTransitions(MakeSequenceId(FLINCH), {{0, flinching}, {0.4f, onGuard}}),
        MakeTransitions(MakeSequenceId(PICK_UP), {{0, standing}, {0.4f, crouching}, {0.9f, standing}}, 0.4f),
        MakeTransitions(MakeSequenceId(FALL_DOWN), {{0, flinching}, {0.5f, lying}}),
        MakeTransitions(MakeSequenceId(GET_UP), {{0, lying}, {0.4f, sitting}, {0.7f, crouching}, {1, standing}}),
        MakeTransitions(MakeSequenceId(DIE), {{0, onGuard}, {0.25f, flinching}, {0.7f, sitting}, {1.1f, lying}}),
    };
    // Sit down, and stand up again
    for (const auto& [sitDown, standUp] : {std::pair(0x300025FB, 0x370D243F), {0x31B7057B, 0x372F7CCE}}) {
        sequences.push_back(MakeTransitions(MakeSequenceId(sitDown), {{0, standing}, {0.5f, crouching}, {1, sitting}}));
        sequences.push_back(
            MakeTransitions(MakeSequenceId(standUp), {{0, sitting}, {0.4f, crouching}, {0.8f, standing}}));
    }
    // A dance: the general one, and the one that professions have of their own
    for (u32 id : {0x31939CBBu, 0x43394F1Du})
        sequences.push_back(MakeCycle(id, 1.6f, [&](f32 angle) {
            const f32 side = std::sin(angle), hop = std::fabs(std::cos(angle));
            return Body{{3 * side, 0, -2.5f * hop}, 0, 0.1f * hop, 0.5f * side, -0.1f * hop,
                        {{1.2f + 0.8f * side, 1.2f, 0.5f}, {1.2f - 0.8f * side, 1.2f, 0.5f}},
                        {{0.4f * std::max(side, 0.f), 0.8f * std::max(side, 0.f), 0.1f},
                         {0.4f * std::max(-side, 0.f), 0.8f * std::max(-side, 0.f), 0.1f}}};
        }));
    // The emotes of the professions, with raised arms. Characters with a weapon play the same sequences when they cast
    // a spell.
    const Body cheering = {{}, -0.1f, -0.15f, 0, 0.2f, {{2.8f, 0.2f, 0.4f}, {2.8f, 0.2f, 0.4f}}};
    for (u32 id : {0x3730E023u, 0x3730E013u, 0x51A96BA6u, 0x4EF90442u, 0x352AB742u, 0x4FA342D5u, 0x51A96BB6u,
                   0x3730E015u, 0xD18C4B3Au, 0xD18C4B39u, 0xD559E6F2u})
        sequences.push_back(
            MakeTransitions(id, {{0, gathering}, {0.3f, cheering}, {0.6f, cheering}, {1, onGuard}}, 0.3f));
    std::ranges::sort(sequences, {}, &ModelSequence::id);
    return sequences;
}
