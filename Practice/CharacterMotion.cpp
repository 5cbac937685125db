#include "Practice/CharacterMotion.h"

#include "Engine/AgentView/AvUtil.h"

#include <algorithm>

using namespace IAgentView;

namespace {

using enum CharacterBones::Bone;
using Pose = std::vector<ModelPose>;
constexpr u32 STEPS = 16;

// Angles are radians forward; the second arm holds the weapon.
struct Limb { f32 forward = 0, bend = 0, outward = 0; };
struct Body {
    Vec3 move;
    f32  lean = 0, stoop = 0, twist = 0, nod = 0;
    Limb arms[2] = {{0, 0.2f, 0.08f}, {0, 0.2f, 0.08f}};
    Limb legs[2];
};

Pose PoseOf(const Body& body) {
    Pose pose(BONES);
    pose[HIPS] = {body.move, {body.lean, 0, -body.twist / 2}};
    pose[CHEST].turn = {body.stoop, 0, 1.5f * body.twist};
    pose[HEAD].turn = {body.nod, 0, -0.8f * body.twist};
    for (u32 side : {0, 1}) {
        const f32 out = side ? -1.0f : 1.0f;
        const u32 arm = side ? ARM_2 : ARM_1, thigh = side ? THIGH_2 : THIGH_1;
        pose[arm].turn = {-body.arms[side].forward, out * body.arms[side].outward, 0};
        pose[arm + 1].turn = {-body.arms[side].bend, 0, 0};
        pose[thigh].turn = {-body.legs[side].forward, out * body.legs[side].outward, 0};
        pose[thigh + 1].turn = {body.legs[side].bend, 0, 0};
    }
    return pose;
}

// The function gives the body for an angle that goes once around.
template <typename BodyAt>
ModelSequence Cycle(u32 id, f32 seconds, BodyAt bodyAt) {
    ModelSequence sequence{id, seconds};
    for (u32 step = 0; step <= STEPS; ++step)
        sequence.poses.push_back(PoseOf(bodyAt(TURN * f32(step) / STEPS)));
    return sequence;
}

ModelSequence Breathing(u32 id, f32 seconds, const Body& still) {
    return Cycle(id, seconds, [&](f32 angle) {
        Body body = still;
        const f32 wave = std::sin(angle);
        body.move.z += 0.15f * wave;
        body.stoop -= 0.015f * wave;
        body.nod += 0.02f * wave;
        for (Limb& arm : body.arms)
            arm = {arm.forward, arm.bend + 0.02f * wave, arm.outward + 0.015f * wave};
        return body;
    });
}

// With a vigour of 1 it runs; with one below 0 it goes backwards.
ModelSequence Gait(u32 id, f32 seconds, f32 vigour) {
    ModelSequence sequence = Cycle(id, seconds, [&](f32 angle) {
        const f32 size = std::fabs(vigour), wave = std::sin(angle) * vigour, lift = std::cos(angle) * size;
        const auto leg = [&](f32 side) {
            return Limb{0.15f * size + 0.75f * side * wave, 0.6f * size + 0.6f * side * lift};
        };
        const auto arm = [&](f32 side) { return Limb{-0.7f * side * wave, 1.2f * size - 0.2f * side * wave, 0.15f}; };
        return Body{{0, 0, -1.2f * std::fabs(lift)}, 0.12f * vigour, 0.05f * vigour, -0.14f * wave, -0.12f * vigour,
                    {arm(1), arm(-1)}, {leg(1), leg(-1)}};
    });
    sequence.events = {{SEQ_LEFT_FOOT, seconds * 0.3f}, {SEQ_RIGHT_FOOT, seconds * 0.8f}};
    return sequence;
}

// Softly from each key to the next; the last one is at the end.
struct Key { f32 seconds; Body body; };
ModelSequence Through(u32 id, const std::vector<Key>& keys, f32 moment = 0) {
    ModelSequence sequence{id, keys.back().seconds};
    for (u32 step = 0, key = 0; step <= STEPS; ++step) {
        const f32 time = sequence.seconds * f32(step) / STEPS;
        while (key + 2 < keys.size() && time > keys[key + 1].seconds)
            ++key;
        const f32 t = (time - keys[key].seconds) / (keys[key + 1].seconds - keys[key].seconds),
                  soft = t * t * (3 - 2 * t);
        Pose pose = PoseOf(keys[key].body);
        const Pose next = PoseOf(keys[key + 1].body);
        for (u32 bone = 0; bone < BONES; ++bone) {
            pose[bone].move += (next[bone].move - pose[bone].move) * soft;
            pose[bone].turn += (next[bone].turn - pose[bone].turn) * soft;
        }
        sequence.poses.push_back(pose);
    }
    if (moment)
        sequence.events = {{SEQ_HIT, moment}};
    return sequence;
}

constexpr u32 Name(u32 name, char stance = 'u') { return SeqAppendLetter(name, stance); }

}  // namespace

bool CharacterIsBasic(u32 sequence) {
    constexpr u32 basic[] = {0, Name(0x33E46F23), Name(0x365BEA51), Name(0x365BE353), Name(0x337428C9)};
    return std::ranges::find(basic, sequence) != std::end(basic);
}

std::vector<ModelSequence> CharacterMakeSequences() {
    const Body stand;
    const Body guard = {{0, 0, 2}, 0.1f, 0.05f, 0, -0.1f, {{0.5f, 1.2f, 0.2f}, {0.2f, 0.7f, 0.25f}},
                        {{0.55f, 0.55f, 0.08f}, {-0.05f, 0.4f, 0.1f}}};
    const auto armed = [&](f32 stoop, f32 twist, Limb first, Limb second) {
        return Body{guard.move, guard.lean, stoop, twist, -stoop, {first, second}, {guard.legs[0], guard.legs[1]}};
    };
    const Body raised = armed(-0.2f, -0.4f, {0.7f, 0.9f, 0.3f}, {2.3f, 0.6f, 0.4f});
    const Body struck = armed(0.3f, 0.45f, {-0.2f, 1, 0.3f}, {0.3f, 0.05f, -0.1f});
    const Body drawn = armed(0, -0.5f, {1.5f, 0.05f, 0.3f}, {0.9f, 1.9f, 0.5f});
    const Body loosed = armed(0, -0.5f, {1.5f, 0.05f, 0.3f}, {0.4f, 1.7f, 0.9f});
    const Body gathering = armed(0, 0, {0.7f, 1.5f, 0.1f}, {0.7f, 1.5f, 0.1f});
    const Body casting = armed(-0.15f, 0, {2, 0.2f, 0.4f}, {2, 0.2f, 0.4f});
    const Body hurt = armed(-0.45f, 0.2f, {0.3f, 1, 0.6f}, {0.3f, 1, 0.6f});
    const Body crouching = {{0, -6, 17}, 0.6f, 0.5f, 0, -0.3f, {{0.6f, 0.6f, 0.2f}, {1.2f, 0.1f, 0.1f}},
                            {{1.9f, 1.9f, 0.1f}, {1.3f, 2, 0.1f}}};
    const Body sitting = {{0, -6, 34}, -0.15f, 0.35f, 0, 0, {{0.7f, 0.5f, 0.1f}, {0.7f, 0.5f, 0.1f}},
                          {{2, 1.5f, 0.15f}, {2, 1.5f, 0.15f}}};
    const Body lying = {
        {0, -14, 35}, -1.55f, 0, 0, 0, {{0, 0.1f, 0.7f}, {0, 0.2f, 1}}, {{0.3f, 0.6f, 0.15f}, {0, 0, 0.2f}}};

    std::vector<ModelSequence> all = {
        Breathing(0, 3, stand),  // the first one plays for whatever is missing
        Breathing(Name(0x33E46F23), 3, stand),
        Breathing(Name(0x3712868A), 1.5f, guard),
        Breathing(Name(0x33E48D3C), 4, sitting),
        Breathing(Name(0x30321B82), 0.6f, gathering),
        Gait(Name(0x365BEA51), 0.7f, 1),
        Gait(Name(0x365BE353), 1, 0.5f),
        Gait(Name(0x337428C9), 0.8f, -0.55f),
        Through(Name(0x337C96C1), {{0, guard}, {0.3f, raised}, {0.5f, struck}, {0.9f, guard}}, 0.45f),
        Through(Name(0x337C96C1, 'b'), {{0, guard}, {0.4f, drawn}, {0.7f, drawn}, {0.8f, loosed}, {1.2f, guard}},
                0.72f),
        Through(Name(0x305009BE), {{0, gathering}, {0.3f, casting}, {0.5f, casting}, {0.9f, guard}}, 0.3f),
        Through(Name(0x338019B5), {{0, hurt}, {0.4f, guard}}),
        Through(Name(0x35B1C59C), {{0, stand}, {0.4f, crouching}, {0.9f, stand}}, 0.4f),
        Through(Name(0x3001EFF5), {{0, hurt}, {0.5f, lying}}),
        Through(Name(0x33D7112B), {{0, lying}, {0.4f, sitting}, {0.7f, crouching}, {1, stand}}),
        Through(Name(0x30213BC4), {{0, guard}, {0.25f, hurt}, {0.7f, sitting}, {1.1f, lying}}),
    };
    for (const auto& [begin, end] : {std::pair(0x300025FB, 0x370D243F), {0x31B7057B, 0x372F7CCE}}) {
        all.push_back(Through(Name(begin), {{0, stand}, {0.5f, crouching}, {1, sitting}}));
        all.push_back(Through(Name(end), {{0, sitting}, {0.4f, crouching}, {0.8f, stand}}));
    }
    // A dance, plain or as each profession has its own
    for (u32 name : {0x31939CBBu, 0x43394F1Du})
        all.push_back(Cycle(name, 1.6f, [&](f32 angle) {
            const f32 side = std::sin(angle), hop = std::fabs(std::cos(angle));
            return Body{{3 * side, 0, -2.5f * hop}, 0, 0.1f * hop, 0.5f * side, -0.1f * hop,
                        {{1.2f + 0.8f * side, 1.2f, 0.5f}, {1.2f - 0.8f * side, 1.2f, 0.5f}},
                        {{0.4f * std::max(side, 0.f), 0.8f * std::max(side, 0.f), 0.1f},
                         {0.4f * std::max(-side, 0.f), 0.8f * std::max(-side, 0.f), 0.1f}}};
        }));
    // The gestures of all professions are spells of those who hold a weapon, too: the arms go up.
    const Body cheering = {{}, -0.1f, -0.15f, 0, 0.2f, {{2.8f, 0.2f, 0.4f}, {2.8f, 0.2f, 0.4f}}};
    for (u32 name : {0x3730E023u, 0x3730E013u, 0x51A96BA6u, 0x4EF90442u, 0x352AB742u, 0x4FA342D5u, 0x51A96BB6u,
                     0x3730E015u, 0xD18C4B3Au, 0xD18C4B39u, 0xD559E6F2u})
        all.push_back(Through(name, {{0, gathering}, {0.3f, cheering}, {0.6f, cheering}, {1, guard}}, 0.3f));
    std::ranges::sort(all, {}, &ModelSequence::id);
    return all;
}
