/*
 * Builds the figure's meshes, skeleton and two looping motions from numbers in the code.
 * FigureMakePiece turns short lists of rings into closed round shapes, each following a single
 * bone, and FigureAddSkeleton supplies the bones that those shapes name by index. FigureColor ties
 * the meshes to the picture, because it picks both a colour's column and the texture coordinates
 * inside it. Positions are in the space of the whole figure at rest, not relative to a bone.
 */
#include "Practice/Figure.h"
#include "Practice/Art.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr f32 TURN = 2 * std::numbers::pi_v<f32>;
constexpr u32 SIDES = 14, ROUNDING = 4;

// These are indices into SKELETON and are stored in the vertices, so both must keep the same
// order. A forearm or shin must directly follow its arm or thigh, because the poses reach it with
// `arm + 1` or `leg + 1`.
enum Bone : u32 { HIPS, CHEST, HEAD, ARM_1, FOREARM_1, ARM_2, FOREARM_2, THIGH_1, SHIN_1, THIGH_2, SHIN_2, BONES };
// Up is negative.
constexpr struct { Vec3 pivot; s32 parent; } SKELETON[BONES] = {
    {{0, 0, -39}, -1},        {{0, 0, -44}, HIPS},       {{0, 0, -60}, CHEST},
    {{-8.5f, 0, -57}, CHEST}, {{-10.5f, 0, -45}, ARM_1}, {{8.5f, 0, -57}, CHEST}, {{10.5f, 0, -45}, ARM_2},
    {{-4, 0, -38}, HIPS},     {{-4.5f, 0, -20}, THIGH_1}, {{4, 0, -38}, HIPS},    {{4.5f, 0, -20}, THIGH_2},
};

// A round piece: rings around a line, with round ends.
struct Ring { Vec3 centre; f32 width, depth; };   // half of each

class Shape {
public:
    Shape(ModelMesh& mesh, u32 bone, FigureColor color) : m_mesh(mesh), m_bone(bone), m_color(color) {}

    // Needs at least one ring, ordered from top to bottom, so z must grow. Rounding adds ROUNDING
    // rings at both ends: two rings become 10, which makes 150 vertices and 756 indices.
    void Add(std::vector<Ring> rings) {
        Round(rings, false);
        Round(rings, true);
        const u32 first = u32(m_mesh.vertices.size());
        for (u32 i = 0; i < rings.size(); ++i)
            for (u32 k = 0; k <= SIDES; ++k) {
                // `k` includes SIDES, so the last vertex of a ring repeats the position of the
                // first and the quads below need no wrap-around.
                const f32 angle = TURN * f32(k) / SIDES, x = std::cos(angle), y = std::sin(angle);
                const Ring& r = rings[i];
                const Ring &above = rings[i ? i - 1 : 0], &below = rings[std::min<size_t>(i + 1, rings.size() - 1)];
                // The first and last rings stand in for their own missing neighbour. The minimum
                // avoids a division by zero if the centres have the same height.
                const f32 length = std::max(below.centre.z - above.centre.z, 0.01f);
                const f32 slope = (above.width - below.width) / length;     // the surface looks up where it widens
                // Width and depth are swapped in the normal, since an ellipse faces more towards
                // its flatter side. For a circle this reduces to the direction (x, y, slope).
                m_mesh.vertices.push_back({r.centre + Vec3{x * r.width, y * r.depth, 0}, m_bone,
                                           Vec3Normalize({x * r.depth, y * r.width, slope * (r.width + r.depth) / 2}),
                                           TextureAt(f32(k) / SIDES, f32(i) / f32(rings.size() - 1))});
            }
        for (u32 i = 0; i + 1 < rings.size(); ++i)
            for (u32 k = 0; k < SIDES; ++k) {
                const u32 a = first + i * (SIDES + 1) + k, b = a + SIDES + 1;
                for (u32 corner : {a, a + 1, b, b, a + 1, b + 1})
                    m_mesh.indices.push_back(u16(corner));
            }
    }

private:
    static void Round(std::vector<Ring>& rings, bool atEnd) {
        const Ring end = atEnd ? rings.back() : rings.front();
        // The smaller half size keeps the end of a flat ring from bulging out too far.
        const f32 height = std::min(end.width, end.depth) * (atEnd ? 1.0f : -1.0f);
        std::vector<Ring> cap;
        for (u32 i = 1; i <= ROUNDING; ++i) {
            // At the last step the cosine is about 0. The minimum keeps a tiny ring there, because
            // with no size its normals would have no direction.
            const f32 angle = TURN / 4 * f32(i) / ROUNDING, around = std::max(std::cos(angle), 0.001f);
            cap.push_back({end.centre + Vec3{0, 0, height * std::sin(angle)}, end.width * around, end.depth * around});
        }
        // The cap is built outwards from the end ring. In front it goes in reversed, so that the
        // tip comes first and z still grows.
        if (atEnd)
            rings.insert(rings.end(), cap.begin(), cap.end());
        else
            rings.insert(rings.begin(), cap.rbegin(), cap.rend());
    }

    // Each colour has a column of the picture.
    Vec2 TextureAt(f32 u, f32 v) const {
        // `u` runs out and back, so both ends of a ring get the same coordinate and no seam shows.
        // FIGURE_CLOTH, which is 1, stays between 1.2 / 8 = 0.15 and 1.8 / 8 = 0.225, clear of the
        // neighbouring columns.
        return {(f32(m_color) + 0.2f + 0.6f * std::fabs(2 * u - 1)) / 8, 0.05f + 0.9f * v};
    }

    ModelMesh& m_mesh;
    const u32  m_bone;
    const FigureColor m_color;
};

}  // namespace

std::vector<u8> FigureDrawTexture(const u32 (&colors)[FIGURE_COLORS]) {
    // The position in `colors` is the column, which has to agree with TextureAt.
    std::vector<u32> columns(std::begin(colors), std::end(colors));
    return ArtDrawColumns(64, 64, 8, columns);
}

ModelMesh FigureMakePiece(FigurePiece piece) {
    ModelMesh mesh;
    switch (piece) {
        case FigurePiece::Head:
            Shape(mesh, HEAD, FIGURE_SKIN).Add({{{0, 0, -62.5f}, 2.2f, 2.4f}, {{0, 0, -59.5f}, 2.4f, 2.4f}});
            Shape(mesh, HEAD, FIGURE_SKIN).Add({{{0, 0.2f, -68}, 4.1f, 4.6f}, {{0, 0.6f, -65.5f}, 3.4f, 4}});
            Shape(mesh, HEAD, FIGURE_HAIR).Add({{{0, -0.8f, -69}, 4.4f, 4.6f}, {{0, -1.6f, -67}, 4.3f, 4}});
            break;
        case FigurePiece::Torso:
            Shape(mesh, CHEST, FIGURE_CLOTH).Add({{{0, 0, -57}, 8, 3.6f}, {{0, 0.6f, -53}, 7.4f, 4.4f},
                                                  {{0, 0, -45}, 5.6f, 3.8f}});
            Shape(mesh, HIPS, FIGURE_LEATHER).Add({{{0, 0, -43}, 5.9f, 4.1f}, {{0, 0, -41.5f}, 6.1f, 4.2f}});
            Shape(mesh, HIPS, FIGURE_CLOTH).Add({{{0, 0, -41}, 5.8f, 4}, {{0, 0, -37}, 6.6f, 4.2f}});
            break;
        case FigurePiece::Arms:
            for (f32 side : {-1.0f, 1.0f}) {
                const bool first = side < 0;
                // Neighbouring limbs overlap at the joint, which covers the gap when it bends: the
                // upper arm ends at -46 + 2 = -44, below the top of the forearm at -45 - 1.9 =
                // -46.9.
                Shape(mesh, first ? ARM_1 : ARM_2, FIGURE_CLOTH)
                    .Add({{{side * 8.8f, 0, -56.5f}, 2.7f, 2.7f}, {{side * 10.4f, 0, -46}, 2, 2}});
                Shape(mesh, first ? FOREARM_1 : FOREARM_2, FIGURE_SKIN)
                    .Add({{{side * 10.5f, 0, -45}, 1.9f, 1.9f}, {{side * 11.2f, 0.8f, -35.5f}, 1.4f, 1.5f}});
                Shape(mesh, first ? FOREARM_1 : FOREARM_2, FIGURE_LEATHER)
                    .Add({{{side * 11.2f, 0.8f, -35}, 1.5f, 2}, {{side * 11.3f, 1, -32.5f}, 1.3f, 1.9f}});
            }
            break;
        case FigurePiece::Legs:
            for (f32 side : {-1.0f, 1.0f}) {
                const bool first = side < 0;
                Shape(mesh, first ? THIGH_1 : THIGH_2, FIGURE_CLOTH)
                    .Add({{{side * 3.6f, 0, -37}, 3.5f, 3.7f}, {{side * 4.4f, 0, -21}, 2.4f, 2.5f}});
                Shape(mesh, first ? SHIN_1 : SHIN_2, FIGURE_CLOTH)
                    .Add({{{side * 4.5f, 0, -20}, 2.4f, 2.5f}, {{side * 4.6f, -0.3f, -9}, 2, 2.2f}});
            }
            break;
        case FigurePiece::Feet:
            for (f32 side : {-1.0f, 1.0f}) {
                const u32 shin = side < 0 ? SHIN_1 : SHIN_2;
                Shape(mesh, shin, FIGURE_LEATHER)
                    .Add({{{side * 4.6f, -0.3f, -11}, 2.5f, 2.7f}, {{side * 4.7f, -0.4f, -4}, 1.9f, 2.1f}});
                // The rings almost coincide, so the rounding gives the foot its height. The sole
                // ends at -1.9 + 1.9 = 0, on the ground.
                Shape(mesh, shin, FIGURE_LEATHER)
                    .Add({{{side * 4.8f, 1.6f, -2}, 1.9f, 4}, {{side * 4.8f, 1.6f, -1.9f}, 1.9f, 4}});
            }
            break;
    }
    return mesh;
}

// Bones are appended, so `model` must have none yet, or the indices in the meshes would be off.
// Locations and sequences are replaced.
void FigureAddSkeleton(ModelFile& model) {
    for (const auto& bone : SKELETON)
        model.bones.push_back({bone.pivot, bone.parent});
    model.locations = {
        {39456, {0, 0, -60}, HEAD},
        {0x5F19EA9B, {11.3f, 1, -33}, FOREARM_2},
        {0x0932B878, {-11.3f, 1, -33}, FOREARM_1},
    };

    constexpr u32 STEPS = 16;
    ModelSequence idle{FIGURE_IDLE, 3, {}}, run{FIGURE_RUN, 0.7f, {}};
    // The last step repeats the pose of the first, a full turn later, so the motion closes into a
    // loop.
    for (u32 step = 0; step <= STEPS; ++step) {
        const f32 angle = TURN * f32(step) / STEPS, wave = std::sin(angle), counter = std::cos(angle);
        std::vector<ModelPose> poses(BONES);
        poses[HIPS].move = {0, 0, 0.15f * wave};
        poses[CHEST].turn = {0.015f * wave, 0, 0};
        poses[HEAD].turn = {-0.02f * wave, 0, 0.05f * counter};
        for (u32 arm : {ARM_1, ARM_2}) {
            const f32 outward = arm == ARM_1 ? 1.0f : -1.0f;
            poses[arm].turn = {0, outward * (0.08f + 0.015f * wave), 0};
            poses[arm + 1].turn = {0.2f + 0.02f * wave, 0, 0};
        }
        idle.poses.push_back(poses);

        poses.assign(BONES, {});
        // Up is negative, so the body rises twice per cycle and is lowest when the legs are
        // furthest apart.
        poses[HIPS].move = {0, 0, -1.2f * std::fabs(counter)};
        poses[HIPS].turn = {-0.12f, 0, 0.1f * wave};
        poses[CHEST].turn = {-0.05f, 0, -0.2f * wave};
        // Turns carry over from parent to child. The head cancels the twist of hips and chest, 0.1
        // - 0.2 + 0.1 = 0, and keeps facing ahead.
        poses[HEAD].turn = {0.12f, 0, 0.1f * wave};
        for (u32 leg : {THIGH_1, THIGH_2}) {
            // The knee runs a quarter cycle ahead of the thigh. At step 0 both thighs are at 0.15,
            // but one shin is bent to -1.2 while the other is at 0.2.
            const f32 swing = leg == THIGH_1 ? wave : -wave, lift = leg == THIGH_1 ? counter : -counter;
            poses[leg].turn = {0.15f + 0.75f * swing, 0, 0};
            poses[leg + 1].turn = {-0.5f - 0.7f * lift, 0, 0};
        }
        for (u32 arm : {ARM_1, ARM_2}) {
            // Each arm swings against the leg on its own side.
            const f32 swing = arm == ARM_1 ? -wave : wave;
            poses[arm].turn = {0.7f * swing, arm == ARM_1 ? 0.15f : -0.15f, 0};
            poses[arm + 1].turn = {1.2f + 0.2f * swing, 0, 0};
        }
        run.poses.push_back(poses);
    }
    model.sequences = {idle, run};
    // Keeps the sequences ascending by id, whatever values the constants have.
    std::sort(model.sequences.begin(), model.sequences.end(), [](const auto& a, const auto& b) { return a.id < b.id; });
}
