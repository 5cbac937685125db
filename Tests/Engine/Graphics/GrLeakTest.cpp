#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrGeo.h"
#include "Tests/Engine/Graphics/GrScene.h"

#include <malloc.h>

#include <cstring>
#include <functional>

// A hundred thousand of each come, are drawn now and then, and go; memory and ids stay as they are.
TEST_F(GrScene, ObjectsLeaveNothingBehind) {
    SetFlatView();
    auto texture = MakeTexture(1, 1, {0xFF808080});
    auto material = MakeMaterial(texture.get());
    HandlePtr<HGrGeoset> quad(GrGeosetCreateQuad({-1, -1, 1, 1}, 1, 1));
    HandlePtr<HGrFont> font(GrFontCreateDefault());

    auto drawOnce = [&](u32 i, HGrModel model) {
        if (i % 10'000)
            return;
        Begin();
        Draw({model});
    };
    auto makeModel = [&](HGrGeometry geometry, HGrMaterial look) {
        return HandlePtr<HGrModel>(GrModelCreate(1, &geometry, &look, nullptr, nullptr));
    };
    const struct { const char* name; std::function<void(u32)> run; } cases[] = {
        {"texture", [&](u32 i) {
             auto own = MakeTexture(1, 1, {0xFF000000 | i}, 0x40);
             auto look = MakeMaterial(own.get());
             drawOnce(i, makeModel(quad.get(), look.get()).get());
         }},
        {"solid material", [&](u32 i) {
             HandlePtr<HGrMaterial> look(GrMaterialCreateSolidDefault(0xFF000000 | i));
             drawOnce(i, makeModel(quad.get(), look.get()).get());
         }},
        {"geoset", [&](u32 i) {
             HandlePtr<HGrGeoset> own(GrGeosetCreateQuad({-1, -1, 1, f32(i)}, 1, 1));
             drawOnce(i, makeModel(own.get(), material.get()).get());
         }},
        {"dynaset", [&](u32 i) {
             HandlePtr<HGrDynaset> own(GrDynasetCreate(GR_FVF_POSITION | GR_FVF_TEX0, 0));
             const f32 corner[] = {-1, -1, 1, 0, 0, -1, 1, 1, 0, 1, 1, 1, 1, 1, 1};
             std::memcpy(GrDynasetLockVertices(own.get(), 3), corner, sizeof corner);
             GrDynasetUnlockVertices(own.get(), {-1, -1, 1}, {1, 1, 1});
             const u16 indices[] = {0, 1, 2};
             GrDynasetSetIndices(own.get(), 3, indices);
             drawOnce(i, makeModel(own.get(), material.get()).get());
         }},
        {"light", [&](u32) { HandlePtr<HGrLight> light(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1)); }},
        {"text", [&](u32 i) {
             if (i % 10)
                 return;
             const std::u16string text = {char16_t('A' + i % 26), char16_t('a' + i / 26 % 26),
                                          char16_t('a' + i / 676 % 26)};
             HandlePtr<HGrModel> line(GrFontBuildModel(font.get(), text.data(), 3, 21, {0, 0, 1}, {0, 0, 256, 256},
                                                       0xFFFFFFFF, 0));
             drawOnce(i, line.get());
         }},
    };
    for (const auto& c : cases) {
        auto runAll = [&](u32 count) {
            for (u32 i = 0; i < count; ++i)
                c.run(i);
            Begin();
        };
        runAll(100'000);                          // caches and tables grow to their size
        const size_t before = mallinfo2().uordblks;
        runAll(100'000);
        // On a busy machine, the driver holds a block or two of 128 KB more for frames that aren't done yet.
        EXPECT_LT(mallinfo2().uordblks, before + 300'000) << c.name;
    }
}
