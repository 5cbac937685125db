/*
 * Checks how bounds are built from points, spheres and boxes, and how bounds and spheres are
 * tested against boxes, rays, cones and planes. A GrBounds holds a box and a sphere around one
 * centre, and the cases show which of the two decides. The first three numbers of a plane point
 * outwards and the fourth is added, so points inside give at most 0.
 */
#include "Engine/Graphics/GrBounds.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(GrBounds, EnclosesPointsAndSpheres) {
    f32 points[] = {0, 0, 0, 10, 0, 0, 1, 1, 0};
    GrBounds bounds;
    GrBoundsFromPoints(bounds, 3, points, 12);
    EXPECT_FLOAT_EQ(bounds.centre.x, 5);
    EXPECT_FLOAT_EQ(bounds.half.y, 0.5f);
    EXPECT_NEAR(bounds.radius, std::sqrt(25.25f), 0.03f);

    GrSphere spheres[] = {{{0, 0, 0}, 1}, {{4, 0, 0}, 1}};
    GrBoundsFromSpheres(bounds, 2, spheres);
    EXPECT_FLOAT_EQ(bounds.centre.x, 2);
    EXPECT_FLOAT_EQ(bounds.half.x, 3);
    // The radius reaches the corners of the box with half sizes 3, 1, 1: 9 + 1 + 1 = 11. The
    // spheres alone would need only 3.
    EXPECT_NEAR(bounds.radius, std::sqrt(11.0f), 0.03f);
}

TEST(GrBounds, InvalidPositionsGiveEmptyBounds) {
    const f32 nan = std::nanf(""), inf = INFINITY;
    for (const Vec3& bad : {Vec3{nan, 0, 0}, Vec3{0, nan, 0}, Vec3{0, 0, inf}}) {
        GrBounds fromBox, fromPoints;
        GrBoundsFromBox(fromBox, bad, {1, 1, 1});
        GrBoundsFromPoints(fromPoints, 1, &bad, sizeof bad);
        for (const GrBounds& bounds : {fromBox, fromPoints}) {
            EXPECT_EQ(bounds.radius, 0);
            EXPECT_EQ(bounds.centre, Vec3{});
        }
    }
}

TEST(GrBounds, TouchingBoxesDoNotOverlap) {
    GrBounds bounds{{0, 0, 0}, 2, {1, 1, 1}};
    EXPECT_FALSE(GrBoundsOverlapBox(bounds, {1, 0, 0}, {3, 1, 1}));
    EXPECT_TRUE(GrBoundsOverlapBox(bounds, {0.99f, 0, 0}, {3, 1, 1}));
}

TEST(GrBounds, FindsWhereRaysEnterSpheres) {
    GrSphere ahead{{10, 0, 0}, 1}, behind{{-10, 0, 0}, 1}, around{{0, 0, 0}, 2}, aside{{10, 2, 0}, 1};
    Vec3 origin{0, 0, 0}, direction{1, 0, 0};
    EXPECT_NEAR(GrSphereRayDistance(ahead, origin, direction), 9, 0.01f);
    EXPECT_TRUE(std::isinf(GrSphereRayDistance(behind, origin, direction)));
    EXPECT_EQ(GrSphereRayDistance(around, origin, direction), 0);
    EXPECT_FALSE(GrSphereTouchesCone(aside, origin, direction, 0));
    // The sphere's edge is 1 away from the axis. At distance 10, a cone of 0.11 is about 1.1 wide
    // and reaches it.
    EXPECT_TRUE(GrSphereTouchesCone(aside, origin, direction, 0.11f));
}

TEST(GrBounds, CullsBoundsOutsideTheViewOrBehindOccluders) {
    // The view is the box |x| <= 10, |y| <= 10, z from 0 to 100.
    GrPlane view[] = {{1, 0, 0, -10}, {0, 1, 0, -10}, {-1, 0, 0, -10}, {0, -1, 0, -10}, {0, 0, -1, 0}};
    // The radius stays 1 whatever half is. At x 10.5 the sphere reaches into the view both times,
    // but the box does so only with half 0.5, touching at 10; with 0.3 it ends at 10.2.
    auto volume = [](f32 x, f32 y, f32 z, f32 half) { return GrBounds{{x, y, z}, 1, {half, half, half}}; };
    struct { GrBounds bounds; bool isVisible; } cases[] = {
        {volume(0, 0, 50, 0.5f), true},     {volume(20, 0, 50, 0.5f), false},   {volume(-20, 0, 50, 0.5f), false},
        {volume(0, -11.5f, 50, 0.5f), false}, {volume(0, 0, 150, 0.5f), false}, {volume(0, 0, -5, 0.5f), false},
        {volume(10.5f, 0, 50, 0.5f), true}, {volume(10.5f, 0, 50, 0.3f), false},
    };
    f32 depth = -1;
    for (const auto& c : cases)
        EXPECT_EQ(GrBoundsVisible(c.bounds, view, 100, 0, nullptr, depth), c.isVisible)
            << c.bounds.centre.x << " " << c.bounds.centre.z;

    // Repeated because the loop has since used depth for other bounds.
    EXPECT_TRUE(GrBoundsVisible(cases[0].bounds, view, 100, 0, nullptr, depth));
    EXPECT_NEAR(depth, 0.490498f, 1e-5f);
    // Hides what lies within 5 of the axis and beyond z 20. At x 4.5 the sphere extends to 5.5, so
    // that volume stays visible.
    GrPlane shadow[] = {{1, 0, 0, -5}, {0, 1, 0, -5}, {-1, 0, 0, -5}, {0, -1, 0, -5}, {0, 0, -1, 20}};
    EXPECT_FALSE(GrBoundsVisible(cases[0].bounds, view, 100, 5, shadow, depth));
    EXPECT_TRUE(GrBoundsVisible(volume(4.5f, 0, 50, 0.5f), view, 100, 5, shadow, depth));
}
