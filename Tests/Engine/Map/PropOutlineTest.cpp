/*
 * Builds path data from the collision outlines of props and checks its end markers and links. The
 * first test sends a model through a real archive, while the second passes its own reader to
 * PrCollisionBuild and needs no file. Both inspect the flags in PropPathData::points and the
 * entries in linkPoints.
 */
#include "Engine/Map/PrInt.h"
#include "Engine/Model/MdlCollide.h"
#include "Practice/ContentArchive.h"
#include "Practice/ModelFile.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

// In a small copy of a model, points of the outline coincide and are removed. The outline must still end, and no link
// may begin at its last point.
TEST(PropOutlines, OutlineHasEndMarkerEvenIfPointsCoincide) {
    constexpr u32 FILE = 1000;
    constexpr u8 end = 2;
    const std::vector<ModelCollisionPoint> outline = {
        {0, 0, 0, 0, {0, 0, 0}}, {0, 0, 1, 1, {60, 0, 0}}, {0, end, 0, 0, {60, 60, 0}}};
    TestFolder folder;
    const std::u16string path = folder.Path(u"Props.dat");
    ASSERT_TRUE(ContentWriteArchive(path.c_str(), {{{FILE}, ModelWrite({.outlines = outline})}}, nullptr));
    const HandlePtr<HArchive> archive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());

    // The longest side is 60 units, which the second scale shrinks to 60 * 0.0078 = 0.468.
    for (const f32 scale : {1.0f, 0.0078f}) {     // all points coincide at the second scale
        std::vector<PropPlacement> props(2, {0, {500, 500, 0}, {0, 1}, scale, 0, {}});
        MsProgress  progress;
        PropPathData pathData;
        bool isComplete = true;
        ASSERT_TRUE(PrCollisionBuild(props, {FileIdToName(FILE).text}, progress, pathData, isComplete));
        EXPECT_TRUE(isComplete);
        // Points that also carry the link flag don't count as ends. Two props with one outline
        // each must give two.
        const auto endCount = std::ranges::count_if(pathData.points, [](const PropPathPoint& point) {
            return point.flags & PROP_PATH_END && !(point.flags & PROP_PATH_LINK);
        });
        EXPECT_EQ(endCount, 2) << scale;
        // Only the middle point of the outline has a link. It yields two link points per prop, so
        // 4 in total, and none once the outline has collapsed.
        EXPECT_EQ(pathData.linkPoints.size(), scale == 1 ? 4u : 0u) << scale;
    }
}

TEST(PropOutlines, LastPointNeverStartsLink) {
    const PropOutlineReader readOutlines = [](const char16_t*, ModelCollisionData& data) {
        // A single point is both the first and the last of its outline. Its link has no following
        // point to lead to, so the build must drop it and keep just the seed flag.
        data.points = {{.plane = 0, .flags = PROP_PATH_SEED, .link = 1, .targetPlane = 0, .position = {0, 0, 0}}};
        return true;
    };
    std::vector<PropPlacement> props = {{0, {500, 500, 0}, {0, 1}, 1, 0, {}}};
    MsProgress progress;
    PropPathData pathData;
    bool isComplete = true;
    ASSERT_TRUE(PrCollisionBuild(props, {u"Model"}, progress, pathData, isComplete, readOutlines));
    ASSERT_EQ(pathData.points.size(), 1u);
    EXPECT_EQ(pathData.points[0].flags, u32(PROP_PATH_SEED));
    EXPECT_TRUE(pathData.linkPoints.empty());
}
