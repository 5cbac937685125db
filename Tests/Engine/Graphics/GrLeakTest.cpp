/*
 * Looks for leaks by comparing the heap in use after two equal rounds of creating and destroying
 * objects. Each case makes its objects from the number i, so the second round repeats exactly the
 * work of the first, and whatever is kept once per distinct object is already there. What still
 * grows is memory that is lost with every object. The quad, font, texture and material at the top
 * live through all cases and supply the parts that a case does not test.
 */
#include "Engine/Graphics/GrDyn.h"
#include "Engine/Graphics/GrFont.h"
#include "Engine/Graphics/GrGeo.h"
#include "Tests/Engine/Graphics/GrScene.h"

#include <malloc.h>

#include <cstring>
#include <functional>

// Creates and destroys 100,000 objects of each type, and draws some of them. The used memory must not grow.
TEST_F(GrScene, DestroyedObjectsFreeTheirMemory) {
    SetFlatView();
    auto texture = MakeTexture(1, 1, {0xFF808080});
    auto material = MakeMaterial(texture.get());
    HandlePtr<HGrGeoset> quad(GrGeosetCreateQuad({-1, -1, 1, 1}, 1, 1));
    HandlePtr<HGrFont> font(GrFontCreateDefault());

    // Drawing each object would take too long, so one in 10,000 is drawn, which makes ten in a
    // round. The first is i = 0.
    auto drawSometimes = [&](u32 i, HGrModel model) {
        if (i % 10'000)
            return;
        Begin();
        Draw({model});
    };
    auto makeModel = [&](HGrGeometry geometry, HGrMaterial materialHandle) {
        return HandlePtr<HGrModel>(GrModelCreate(1, &geometry, &materialHandle, nullptr, nullptr));
    };
    const struct { const char* name; std::function<void(u32)> run; } cases[] = {
        {"texture", [&](u32 i) {
             auto newTexture = MakeTexture(1, 1, {0xFF000000 | i}, 0x40);
             auto newMaterial = MakeMaterial(newTexture.get());
             // The temporary model lives until the end of this statement, so it goes first, then
             // the material, then the texture.
             drawSometimes(i, makeModel(quad.get(), newMaterial.get()).get());
         }},
        {"solid material", [&](u32 i) {
             HandlePtr<HGrMaterial> newMaterial(GrMaterialCreateSolidDefault(0xFF000000 | i));
             drawSometimes(i, makeModel(quad.get(), newMaterial.get()).get());
         }},
        {"geoset", [&](u32 i) {
             HandlePtr<HGrGeoset> newGeoset(GrGeosetCreateQuad({-1, -1, 1, f32(i)}, 1, 1));
             drawSometimes(i, makeModel(newGeoset.get(), material.get()).get());
         }},
        {"dynaset", [&](u32 i) {
             HandlePtr<HGrDynaset> dynaset(GrDynasetCreate(GR_FVF_POSITION | GR_FVF_TEX0, 0));
             const f32 vertices[] = {-1, -1, 1, 0, 0, -1, 1, 1, 0, 1, 1, 1, 1, 1, 1};
             // Three vertices of five floats, position and then u and v, make 60 bytes.
             std::memcpy(GrDynasetLockVertices(dynaset.get(), 3), vertices, sizeof vertices);
             GrDynasetUnlockVertices(dynaset.get(), {-1, -1, 1}, {1, 1, 1});
             const u16 indices[] = {0, 1, 2};
             GrDynasetSetIndices(dynaset.get(), 3, indices);
             drawSometimes(i, makeModel(dynaset.get(), material.get()).get());
         }},
        {"light", [&](u32) { HandlePtr<HGrLight> light(GrLightCreate(GR_LIGHT_POINT, 0xFFFFFFFF, 1)); }},
        {"text", [&](u32 i) {
             if (i % 10)
                 return;
             // The number is written with 26 letters per place, so i = 1000 gives "Mmb". The text
             // repeats after 26 * 26 * 26 = 17,576 numbers, well within one round.
             const std::u16string text = {char16_t('A' + i % 26), char16_t('a' + i / 26 % 26),
                                          char16_t('a' + i / 676 % 26)};
             HandlePtr<HGrModel> line(GrFontBuildModel(font.get(), text.data(), 3, 21, {0, 0, 1}, {0, 0, 256, 256},
                                                       0xFFFFFFFF, 0));
             drawSometimes(i, line.get());
         }},
    };
    for (const auto& c : cases) {
        auto runAll = [&](u32 count) {
            for (u32 i = 0; i < count; ++i)
                c.run(i);
            // Starts another frame after the last object, before the memory is measured.
            Begin();
        };
        runAll(100'000);                          // caches and tables reach their final size
        // uordblks is the number of bytes in allocated blocks. The limit of 300,000 bytes allows 3
        // bytes per object, or 30 per text, so one lost block for each object exceeds it.
        const size_t usedBefore = mallinfo2().uordblks;
        runAll(100'000);
        // On a busy machine, the driver may need one or two more blocks of 128 KB for unfinished frames.
        EXPECT_LT(mallinfo2().uordblks, usedBefore + 300'000) << c.name;
    }
}
