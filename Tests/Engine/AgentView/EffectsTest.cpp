/*
 * Tests particle clouds, lightning, ribbons, projectile arcs, resource bars and the text over
 * agents. The effect tests build an effect by handle, feed it fixed time steps, and then judge it
 * by its vertices, its bounds or single pixels of a drawn frame. Emission, ageing and movement
 * happen in the update calls, so a test must step an effect before looking at it. Negative z is up
 * throughout, so a velocity of -40 rises and a hill of -300 is high.
 */
#include "Engine/AgentView/AtBase.h"
#include "Engine/AgentView/AvCharData.h"
#include "Engine/AgentView/AvProj.h"
#include "Engine/AgentView/GrCloud.h"
#include "Engine/AgentView/GrLightning.h"
#include "Engine/AgentView/GrStreak.h"
#include "Tests/Engine/Graphics/GrScene.h"

using namespace IAgentView;

namespace {

class EffectTest : public GrScene {
protected:
    using Effect = HandlePtr<HGrGeometry>;

    // Draws the effect in its vertex colours, from 100 units in front of the origin.
    void Show(const Effect& effect, const std::string& name) {
        // The single white texel leaves the vertex colours unchanged when it is multiplied with
        // them.
        const auto material = GrPlainMaterial(MakeTexture(1, 1, {0xFFFFFFFF}).get(), GR_BLEND_BY_ALPHA,
                                              GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_ALPHA | GR_LAYER_VERTEX_COLOR,
                                              GR_MATERIAL_NO_DEPTH_WRITE | GR_MATERIAL_TWO_SIDED);
        const auto model = GrPlainModel(effect.get(), material.get(), GR_LAYER_EFFECTS);
        LookAt({0, -100, 0}, {});
        // On black, At gives 0 wherever the effect has drawn nothing, which the tests rely on.
        Begin(0xFF000000);
        Draw({model.get()});
        Capture("Effect-" + name);
    }
    static u32 GetVertexCount(const Effect& effect) { return GrEffectGet<CGrEffect>(effect.get()).GetVertexCount(); }
    // Has the geometry write its vertices into buffers sized by its own counts. The identity
    // matrices keep the positions in the effect's own space, so tests can compare them with the
    // coordinates they passed in.
    static std::vector<CGrEffect::Vertex> GetVertices(const Effect& effect) {
        constexpr GrMatrix34 identity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};
        CGrEffect& geometry = GrEffectGet<CGrEffect>(effect.get());
        std::vector<CGrEffect::Vertex> vertices(geometry.GetVertexCount());
        std::vector<u16> indices(geometry.GetIndexCount());
        bool preTransformed;
        geometry.OutputVertices(u32(vertices.size()), vertices.data(), CGrEffect::Vertex::FORMAT, u32(indices.size()),
                                indices.data(), &identity, identity, preTransformed, 0);
        return vertices;
    }
};

}  // namespace

TEST_F(EffectTest, ParticlesExpireAndReactToPlanes) {
    // Emits 10 particles per second, which live for a second and reach the plane after half of that.
    const auto createFountain = [](std::optional<GrPlaneResponse> response) {
        Effect cloud(GrCloudCreate({.size = 4, .isQuads = true}));
        EXPECT_TRUE(GrCloudAddEmitter(cloud.get(), {.interval = 0.1f, .velocity = {0, 0, -40}}));
        if (response)
            GrCloudAddPlane(cloud.get(), {{{0, 0, 1}, 20}, *response});
        const GrKey<GrColor> colors[] = {{0, 0xFFFF0000}, {1, 0xFF0000FF}};
        GrCloudSetColors(cloud.get(), colors);
        GrCloudEnableEmitter(cloud.get(), 0, true);
        // Four seconds are four lifetimes, so as many particles expire as are emitted and the
        // count is steady.
        for (u32 i = 0; i < 200; ++i)
            GrCloudUpdate(cloud.get(), 0.02f);
        return cloud;
    };
    // A quad has 4 vertices. At 40 units per second the plane, 20 units up, is reached after 0.5
    // seconds, so about 5 of the 10 particles emitted per second are alive.
    EXPECT_NEAR(GetVertexCount(createFountain(GrPlaneResponse::Kill)) / 4, 5, 1);
    Show(createFountain(GrPlaneResponse::Stop), "Stopped");
    // Stopped particles gather at the plane, so there is something at its height and nothing above
    // it.
    EXPECT_NE(At(0, 0.36f), 0u);
    EXPECT_EQ(At(0, 0.5f), 0u);

    const Effect cloud = createFountain({});
    Show(cloud, "Fountain");
    // The colour goes from red at birth to blue at the end of life: low particles are young and
    // red, high ones old and blue.
    EXPECT_GT(At(0, 0.1f) >> 16, 0xB0u);
    EXPECT_GT(At(0, 0.6f) & 0xFF, 0xB0u);
    GrCloudUpdate(cloud.get(), 10);                     // as after a long frame
    EXPECT_NEAR(GetVertexCount(cloud) / 4, 10, 1);
    GrCloudStopEmitting(cloud.get());
    // The youngest particle is at most one interval of 0.1 seconds old, so between 0.9 and 1
    // second is left. The update by 1.01 seconds outlasts it and returns false.
    EXPECT_NEAR(GrCloudGetTimeLeft(cloud.get()), 1, 0.11f);
    EXPECT_FALSE(GrCloudUpdate(cloud.get(), 1.01f));

    // An interval of 0 and a lifetime whose minimum exceeds its maximum are refused.
    EXPECT_FALSE(GrCloudAddEmitter(cloud.get(), {.interval = 0}));
    EXPECT_FALSE(GrCloudCreate({.lifetime = {2, 1}}));
}

// If drag takes away 8 times the speed per second, a particle starting at 80 comes to rest after
// about 80 / 8 = 10 units. A plain step of 0.45 seconds would multiply the speed by 1 - 8 * 0.45 =
// -2.6 and throw it back below the emitter, which the first bound excludes.
TEST_F(EffectTest, DragStopsParticlesAtAnyFrameRate) {
    for (f32 seconds : {0.02f, 0.15f, 0.45f}) {
        const Effect cloud(GrCloudCreate({.drag = 8, .size = 1, .lifetime = {3, 3}, .isQuads = true}));
        ASSERT_TRUE(GrCloudAddEmitter(cloud.get(), {.interval = 0.45f, .velocity = {0, 0, -80}}));
        // Ends before the lifetime of 3 seconds, so the first particle still counts in the bounds.
        for (f32 passed = 0; passed < 2.6f; passed += seconds)
            GrCloudUpdate(cloud.get(), seconds);
        const GrBounds& bounds = GrEffectGet<CGrEffect>(cloud.get()).GetGroupBounds(0);
        EXPECT_LT(bounds.centre.z + bounds.half.z, 3) << seconds;
        EXPECT_NEAR(bounds.centre.z - bounds.half.z, -14, 8) << seconds;
    }
}

TEST_F(EffectTest, ParticlesCycleThroughTheirTextureSheet) {
    const Effect cloud(GrCloudCreate({}));
    // With 10 seconds between particles there is just one, so vertex 0 belongs to it in every
    // round.
    ASSERT_TRUE(GrCloudAddEmitter(cloud.get(), {.interval = 10}));
    ASSERT_TRUE(GrCloudSetTextureSheet(cloud.get(), {4, 1, 1, 3, 10}));
    // A sheet of 4 columns has cells 0.25 wide, so these are the left edges of cells 2, 3, 1 and
    // 2. The cycle covers cells 1 to 3 and skips cell 0.
    for (f32 cellLeft : {0.5f, 0.75f, 0.25f, 0.5f}) {   // after 0, 0.1, 0.2 and 0.3 seconds
        const bool isFirst = GetVertexCount(cloud) == 0;
        // The tiny first step creates the particle and puts its age just past each change of cell:
        // 0.001, 0.101, 0.201 and 0.301 seconds.
        GrCloudUpdate(cloud.get(), isFirst ? 0.001f : 0.1f);
        EXPECT_FLOAT_EQ(GetVertices(cloud)[0].texture.x, cellLeft);
    }
}

TEST_F(EffectTest, BoltsConnectSourceAndTarget) {
    const Effect lightning(GrLightningCreate({.segments = 12, .halfWidth = 2, .jaggedness = 0.05f}));
    ASSERT_TRUE(GrLightningAddSource(lightning.get(), {.position = {-40, 0, 0}}, 0.25f, 1));
    ASSERT_TRUE(GrLightningAddTarget(lightning.get(), {.position = {40, 0, 0}}));
    EXPECT_FALSE(GrLightningUpdate(lightning.get(), 1, 0.5f, 0)) << "no target";
    EXPECT_TRUE(GrLightningUpdate(lightning.get(), 1, 0.3f, 1));
    // The target moves after the update, and the bolt must still end at its new place.
    GrLightningSetTarget(lightning.get(), 0, {40, 0, -30});
    Show(lightning, "Bolt");
    // Searches a column of the image from low to high, because a jagged bolt has no exact height
    // at a given x.
    const auto isDrawnAt = [&](f32 x, f32 low, f32 high) {
        for (f32 y = low; y < high; y += 0.005f)
            if (At(x, y))
                return true;
        return false;
    };
    EXPECT_TRUE(isDrawnAt(0.65f, 0.4f, 0.7f));
    EXPECT_TRUE(isDrawnAt(-0.65f, -0.15f, 0.2f));
    // Lies to the right of the target, where the bolt must have ended.
    EXPECT_FALSE(isDrawnAt(0.85f, -0.99f, 1));
    GrLightningUpdate(lightning.get(), 0, 0.6f, 1);
    // Only this second result counts: by now the old bolts have run out and no new ones have come.
    EXPECT_FALSE(GrLightningUpdate(lightning.get(), 0, 0.6f, 1));

    // Vertical bolts are jagged, too.
    const Effect fromAbove(GrLightningCreate({.segments = 12, .halfWidth = 2, .jaggedness = 0.2f}));
    GrLightningAddSource(fromAbove.get(), {.position = {0, 0, -50}}, 0.01f, 1);
    GrLightningAddTarget(fromAbove.get(), {.position = {0, 0, 50}});
    GrLightningUpdate(fromAbove.get(), 1, 0.3f, 1);
    Show(fromAbove, "BoltFromAbove");
    // A straight bolt of half width 2 would cover only about 0.04 to either side of the middle.
    // One hit farther out is enough, as the bolt may bend either way.
    EXPECT_TRUE(At(0.08f, 0) || At(-0.08f, 0) || At(0.08f, 0.3f) || At(-0.08f, -0.3f));
}

TEST_F(EffectTest, RibbonFadesOutBehindItsHead) {
    const Effect streak(GrStreakCreate(0));
    ASSERT_EQ(GrStreakAddRibbon(streak.get(), 0, 1, 0.05f, 1), 0);
    // Same call as above with 0 instead of 0.05, which is refused with -1 instead of an index.
    EXPECT_EQ(GrStreakAddRibbon(streak.get(), 0, 1, 0, 1), -1);
    GrStreakSetColor(streak.get(), 0, 0xFF00FF00);
    for (f32 x = -40; x <= 40; ++x)                     // 40 units per second
        GrStreakUpdateRibbon(streak.get(), 0, 0.025f, {{x, 0, -10}, {}}, {{x, 0, 10}, {}}, {});
    GrStreakUpdateBounds(streak.get());
    Show(streak, "Ribbon");
    // The ribbon lasts a second, which is 40 units, so it reaches from its head at x = 40 back to
    // x = 0. Green is nearly full close to the head, about half (0x80) in the middle, and gone
    // left of x = 0.
    EXPECT_GT(At(0.65f, 0), 0xC000u);
    EXPECT_NEAR(At(0.37f, 0) >> 8, 0x80, 0x20);
    EXPECT_EQ(At(-0.2f, 0), 0u);
    // After a jump, the ribbon starts again.
    for (f32 x : {-40, -39})
        GrStreakUpdateRibbon(streak.get(), 0, 0.025f, {{x, 500, -10}, {}}, {{x, 500, 10}, {}}, {});
    // Two updates after the jump give two cross sections of 2 vertices each. More would mean that
    // the old ribbon is still attached.
    EXPECT_LE(GetVertexCount(streak), 4u);
}

TEST_F(EffectTest, TeleportedEmitterLeavesNoTrail) {
    const Effect cloud(GrCloudCreate({.size = 4, .lifetime = {1, 1}}));
    ASSERT_TRUE(GrCloudAddEmitter(cloud.get(), {.interval = 0.001f}));
    // Each step emits about 20 particles. The move from 3000 to 3010 is ordinary, but the one from
    // 0 to 3000 must not be filled with particles.
    for (f32 x : {0, 0, 3000, 3010}) {
        GrCloudSetEmitterTransform(cloud.get(), 0, {{{1, 0, 0, x}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0});
        GrCloudUpdate(cloud.get(), 0.02f);
    }
    const std::vector<CGrEffect::Vertex> vertices = GetVertices(cloud);
    EXPECT_GT(vertices.size(), 200u);
    for (const CGrEffect::Vertex& vertex : vertices)
        EXPECT_TRUE(vertex.position.x < 20 || vertex.position.x > 2980) << vertex.position.x;
}

TEST(Projectile, ArrivesOnTimeAndClearsHills) {
    constexpr Vec3 start = {0, 0, -50}, end = {1000, 0, -50};
    for (f32 hill : {0, -300}) {
        const Vec3 ground[] = {{0, 0, 0}, {500, 0, hill}, {1000, 0, 0}};
        const auto arc = ProjPlanArc(start, end, 0.5f, ground);
        ASSERT_TRUE(arc);
        EXPECT_LT(Vec3Length(arc->At(0.5f) - end), 0.1f);
        // Halfway, the arc must be above the hill at x = 500. Over flat ground it must not sink
        // below its start, so the limit is -50 there and -300 with the hill.
        EXPECT_LE(arc->At(0.25f).z, std::min(hill, start.z) + 0.1f);
    }
}

TEST(PoolDisplay, CurrentValueChangesBySameAmountAsMaximum) {
    // 0.5 of 100 is 50 points. A maximum of 200 adds 100, giving 150 / 200 = 0.75; 80 takes 20,
    // giving 30 / 80 = 0.375; 40 would leave -10, which becomes 0. A maximum of 0 counts as full.
    for (const auto& [points, value] : {std::pair{200u, 0.75f}, {80u, 0.375f}, {40u, 0.0f}, {0u, 1.0f}}) {
        PoolDisplay pool = {.value = 0.5f, .maximum = 100};
        pool.SetMaximum(points, false);
        EXPECT_FLOAT_EQ(pool.value, value);
    }
}

TEST(AttachedText, OverlappingLabelsMoveUp) {
    FrameRect low = {0, 0, 50, 10}, middle = {20, 4, 70, 14}, high = {40, 8, 90, 18}, apart = {100, 2, 150, 12};
    // Passed out of order: the result must depend on the labels' heights, not on their place in
    // the array.
    FrameRect* boxes[] = {&high, &apart, &low, &middle};
    AtAvoidResolve(boxes);
    // The lowest label stays, the next moves up to its top at 10, and the third to 20. The last
    // one shares no x range with the others and keeps its 2.
    EXPECT_EQ(std::tuple(low.bottom, middle.bottom, high.bottom, apart.bottom), std::tuple(0, 10, 20, 2));
}

TEST(AttachedText, BalloonsShowPlainText) {
    // Tags vanish, a bracket with a semicolon keeps only the part before it, and a bracket without
    // one stays as it is.
    EXPECT_TRUE(AtMonologClean(u"<p>Try [mine;OQASE5] or [this]", 0, false) == u"Try [mine] or [this]");
    EXPECT_TRUE(AtMonologClean(u"My\nlines", 0, false) == u"My\nlines") << "text of the game";
    EXPECT_TRUE(AtMonologClean(u"My\nlines", 0, true) == u"My lines") << "text of a player";
    // Long text of a player is cut to 28 characters and three dots.
    EXPECT_TRUE(AtMonologClean(std::u16string(40, u'a'), 0, true) == std::u16string(28, u'a') + u"...");
}
