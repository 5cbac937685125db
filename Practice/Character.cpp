#include "Practice/Character.h"
#include "Engine/Model/MdlApi.h"
#include "Practice/ArtCanvas.h"
#include "Practice/CharacterMotion.h"
#include "Practice/Shape.h"

namespace {

constexpr u32 SIDES = 16, ROUNDING = 4;

using enum CharacterBones::Bone;
// The bones with their parents. Up is negative.
constexpr struct { Vec3 pivot; s32 parent; } SKELETON[BONES] = {
    {{0, 0, -39}, -1},        {{0, 0, -44}, HIPS},       {{0, 0, -60}, CHEST},
    {{-8.5f, 0, -57}, CHEST}, {{-10.5f, 0, -45}, ARM_1}, {{8.5f, 0, -57}, CHEST}, {{10.5f, 0, -45}, ARM_2},
    {{-4, 0, -38}, HIPS},     {{-4.5f, 0, -20}, THIGH_1}, {{4, 0, -38}, HIPS},    {{4.5f, 0, -20}, THIGH_2},
};

// ---- Shapes ----

// Collects the shapes of a character in one mesh for skin and one for cloth.
class Sculptor {
public:
    explicit Sculptor(std::vector<ModelMesh>& meshes) : m_meshes(meshes) {}

    // The texture goes around the shape once, starting at the character's side. The front is at a quarter of the
    // texture. `square` is the area of the part's own texture that the shape shows.
    void Add(u32 bone, CharacterLayer layer, const std::vector<ShapeRing>& rings, const ShapeSquare& square = {}) {
        ShapeAddRound(GetMesh(layer), bone, rings, square, SIDES, ROUNDING);
    }

private:
    ModelMesh& GetMesh(CharacterLayer layer) {
        for (ModelMesh& mesh : m_meshes)
            if (mesh.material == layer)
                return mesh;
        m_meshes.push_back({{}, {}, layer});
        return m_meshes.back();
    }

    std::vector<ModelMesh>& m_meshes;
};

// Returns a band across the whole width of a part's texture. Heights go from 0 at the texture's top to 1 at its bottom.
constexpr ShapeSquare TextureRows(f32 top, f32 bottom) { return {0, top, 1, bottom}; }

// The shapes are stacks of rings: {centre, half of the width, half of the depth}. Up is negative, and the character
// looks along y.

// Makes the head and the neck from stacks of rings: {centre, half of the width, half of the depth}. Up is negative.
void MakeFace(Sculptor& sculptor, const CharacterStyle& style) {
    constexpr ShapeSquare plainSkin = {0.9f, 0.9f, 0.95f, 0.95f};          // a part of the texture without features
    const f32 jawWidth = style.sex ? 3.1f : 3.5f;
    // Neck
    sculptor.Add(HEAD, CHARACTER_SKIN, {{{0, 0, -62.5f}, 2.1f, 2.3f}, {{0, 0, -59.5f}, 2.3f, 2.3f}}, plainSkin);
    // Head
    sculptor.Add(HEAD, CHARACTER_SKIN,
                 {{{0, 0.1f, -68.3f}, 4, 4.5f}, {{0, 0.4f, -66.5f}, 3.9f, 4.5f}, {{0, 0.7f, -64.8f}, jawWidth, 3.9f}},
                 TextureRows(0, 0.88f));
    // Nose
    sculptor.Add(HEAD, CHARACTER_SKIN, {{{0, 4.7f, -67}, 0.35f, 0.4f}, {{0, 5, -65.9f}, 0.55f, 0.6f}}, plainSkin);
    // Ears
    for (f32 side : {-1.0f, 1.0f})
        sculptor.Add(HEAD, CHARACTER_SKIN,
                     {{{side * 4, 0.2f, -67.2f}, 0.4f, 0.8f}, {{side * 3.9f, 0.2f, -66.2f}, 0.4f, 0.7f}}, plainSkin);
}

// Each sex has a hairstyle of its own for each variant.
enum Hairstyle : u32 { SHORT, BUN, PONYTAIL, LONG, CREST, CHIN_LENGTH, MANE, PLAITS };

// Adds what makes a hairstyle different from short hair.
void AddHairstyle(Sculptor& sculptor, Hairstyle hairstyle) {
    const auto add = [&](const std::vector<ShapeRing>& rings) { sculptor.Add(HEAD, CHARACTER_CLOTH, rings); };
    constexpr f32 sides[] = {-1, 1};
    switch (hairstyle) {
    case SHORT: break;
    case BUN: add({{{0, -4.4f, -70.2f}, 1.9f, 1.8f}, {{0, -4.6f, -69.6f}, 1.9f, 1.8f}}); break;
    case PONYTAIL: add({{{0, -3.8f, -67.5f}, 1.6f, 1.6f}, {{0, -5.2f, -63}, 1, 1}, {{0, -5, -60}, 0.5f, 0.5f}}); break;
    case LONG: add({{{0, -3.6f, -67}, 3.2f, 1.9f}, {{0, -4.4f, -61}, 3.1f, 1.6f}, {{0, -4.6f, -56.5f}, 2, 1}}); break;
    case CREST:
        for (f32 side : sides)
            add({{{0, side * 1.6f, -73.2f}, 1, 2.4f}, {{0, side * 1.6f, -71.5f}, 1.8f, 2.6f}});
        break;
    case CHIN_LENGTH:
        for (f32 side : sides)
            add({{{side * 3.4f, -0.6f, -68.5f}, 1.5f, 3.4f}, {{side * 3.9f, -0.8f, -63.5f}, 1.3f, 2.8f}});
        break;
    case MANE:
        for (f32 side : sides)
            add({{{side * 2.4f, -1.8f, -68}, 2.6f, 3}, {{side * 2.8f, -2.6f, -62.5f}, 2.2f, 2}});
        break;
    case PLAITS:
        for (f32 side : sides)
            add({{{side * 4, -0.8f, -66.5f}, 1.2f, 1.3f},
                 {{side * 4.4f, 2, -60.5f}, 1, 1},
                 {{side * 4.2f, 4.6f, -55.5f}, 0.7f, 0.7f}});
        break;
    }
}

void MakeHair(Sculptor& sculptor, const CharacterStyle& style) {
    // The hair on top of the head
    sculptor.Add(HEAD, CHARACTER_CLOTH, {{{0, -0.7f, -69}, 4.4f, 4.5f}, {{0, -1.5f, -66.8f}, 4.3f, 3.9f}});
    // A fringe
    sculptor.Add(HEAD, CHARACTER_CLOTH, {{{0.6f, 2.2f, -70.9f}, 3.3f, 2.5f}, {{0.6f, 2.2f, -70.8f}, 3.3f, 2.5f}});
    AddHairstyle(sculptor, Hairstyle(2 * style.variant + style.sex));
}

// Makes a helm from stacks of rings: {centre, half of the width, half of the depth}. Up is negative.
void MakeHelm(Sculptor& sculptor) {
    // The helm with its brim. It is flat at the bottom, so that it doesn't cover the eyes.
    sculptor.Add(HEAD, CHARACTER_CLOTH,
                 {{{0, -0.3f, -70.2f}, 4.5f, 4.9f},
                  {{0, -0.3f, -69.4f}, 4.7f, 5.1f},
                  {{0, -0.1f, -69.3f}, 5.5f, 6},
                  {{0, -0.1f, -68.8f}, 5.5f, 6},
                  {{0, -0.1f, -68.7f}, 0.2f, 0.2f}},
                 TextureRows(0, 0.75f));
    // The neck guard. It is wider than any hairstyle, so that it can't be mistaken for hair.
    sculptor.Add(HEAD, CHARACTER_CLOTH,
                 {{{0, -1.8f, -68.7f}, 4.6f, 3.8f}, {{0, -3, -64.2f}, 6.2f, 4.6f}, {{0, -3, -64.1f}, 0.2f, 0.2f}},
                 TextureRows(0.8f, 1));
}

// Makes the trunk from stacks of rings: {centre, half of the width, half of the depth}. Up is negative.
void MakeTorso(Sculptor& sculptor, const CharacterStyle& style) {
    constexpr struct { f32 shoulder, bust, waist; } sizes[] = {{8, 4.4f, 5.6f}, {6.9f, 4.9f, 4.6f}};       // by sex
    const auto [shoulder, bust, waist] = sizes[style.sex];
    // Chest
    sculptor.Add(CHEST, CHARACTER_CLOTH,
                 {{{0, 0, -57}, shoulder, 3.6f}, {{0, 0.6f, -53}, shoulder - 0.6f, bust}, {{0, 0, -45}, waist, 3.8f}},
                 TextureRows(0, 0.6f));
    // Belt
    sculptor.Add(HIPS, CHARACTER_CLOTH, {{{0, 0, -43}, waist + 0.3f, 4.1f}, {{0, 0, -41.5f}, waist + 0.6f, 4.2f}},
                 TextureRows(0.65f, 0.75f));
    // The part below the belt
    sculptor.Add(HIPS, CHARACTER_CLOTH,
                 {{{0, 0, -41}, waist + 0.3f, 4}, {{0, 0, -37}, 7.6f, 4.7f}, {{0, 0, -33.5f}, 8.1f, 4.9f}},
                 TextureRows(0.8f, 1));
}

// Makes an arm from stacks of rings. `side` is -1 for the left arm and 1 for the right one.
void MakeArm(Sculptor& sculptor, u32 arm, u32 forearm, f32 side, f32 scale) {
    const auto ring = [&](const Vec3& centre, f32 width, f32 depth) {
        return ShapeRing{{side * centre.x, centre.y, centre.z}, width * scale, depth * scale};
    };
    // Sleeve
    sculptor.Add(arm, CHARACTER_CLOTH, {ring({8.8f, 0, -56.5f}, 2.7f, 2.7f), ring({10.4f, 0, -46}, 2, 2)},
                 TextureRows(0, 0.6f));
    // Forearm
    sculptor.Add(forearm, CHARACTER_SKIN, {ring({10.5f, 0, -45}, 1.9f, 1.9f), ring({11.2f, 0.8f, -35.5f}, 1.3f, 1.4f)},
                 TextureRows(0, 0.6f));
    // Bracer
    sculptor.Add(forearm, CHARACTER_CLOTH, {ring({10.9f, 0.4f, -39.5f}, 1.9f, 2), ring({11.2f, 0.8f, -36}, 1.6f, 1.7f)},
                 TextureRows(0.7f, 1));
    // Hand. It has the same size for both sexes.
    sculptor.Add(forearm, CHARACTER_SKIN,
                 {{{side * 11.2f, 0.9f, -35}, 1.2f, 1.8f}, {{side * 11.3f, 1.1f, -32.3f}, 1, 1.7f}},
                 TextureRows(0.7f, 1));
}
void MakeArms(Sculptor& sculptor, const CharacterStyle& style) {
    const f32 scale = style.sex ? 0.85f : 1;
    MakeArm(sculptor, ARM_1, FOREARM_1, -1, scale);
    MakeArm(sculptor, ARM_2, FOREARM_2, 1, scale);
}

void MakeLeg(Sculptor& sculptor, u32 thigh, u32 shin, f32 side) {
    sculptor.Add(thigh, CHARACTER_CLOTH, {{{side * 3.6f, 0, -37}, 3.5f, 3.7f}, {{side * 4.4f, 0, -21}, 2.4f, 2.5f}},
                 TextureRows(0, 0.6f));
    sculptor.Add(shin, CHARACTER_CLOTH, {{{side * 4.5f, 0, -20}, 2.4f, 2.5f}, {{side * 4.6f, -0.3f, -9}, 2, 2.2f}},
                 TextureRows(0.6f, 1));
}
void MakeLegs(Sculptor& sculptor) {
    MakeLeg(sculptor, THIGH_1, SHIN_1, -1);
    MakeLeg(sculptor, THIGH_2, SHIN_2, 1);
}

// Makes the shaft of a boot and the foot.
void MakeBoot(Sculptor& sculptor, u32 shin, f32 side) {
    sculptor.Add(shin, CHARACTER_CLOTH,
                 {{{side * 4.6f, -0.3f, -11}, 2.5f, 2.7f}, {{side * 4.7f, -0.4f, -4}, 1.9f, 2.1f}},
                 TextureRows(0, 0.7f));
    sculptor.Add(shin, CHARACTER_CLOTH, {{{side * 4.8f, 1.6f, -2}, 1.9f, 4}, {{side * 4.8f, 1.6f, -1.9f}, 1.9f, 4}},
                 TextureRows(0.75f, 1));
}
void MakeFeet(Sculptor& sculptor) {
    MakeBoot(sculptor, SHIN_1, -1);
    MakeBoot(sculptor, SHIN_2, 1);
}

// ---- Textures ----

// A square of a texture, with coordinates from 0 to 1.
class Patch {
public:
    Patch(ArtCanvas& canvas, f32 left, f32 top, f32 size) : m_canvas(canvas), m_left(left), m_top(top), m_size(size) {}

    // `getDistance` returns the distance from the shape, negative inside it, in units of the square.
    template <typename Distance>
    void Fill(const ArtColor& color, Distance getDistance) {
        m_canvas.Fill(color, [&](f32 x, f32 y) {
            const f32 u = (x - m_left) / m_size, v = (y - m_top) / m_size;
            const bool isInSquare = u >= 0 && v >= 0 && u < 1 && v < 1;
            return isInSquare ? getDistance(u, v) * m_size : 1.0f;
        });
    }
    void DrawBand(const ArtColor& color, f32 top, f32 bottom) {
        Fill(color, [=](f32, f32 v) { return std::max(top - v, v - bottom); });
    }
    void DrawDot(const ArtColor& color, f32 centreU, f32 centreV, f32 width, f32 height) {
        Fill(color, [=](f32 u, f32 v) {
            return (std::hypot((u - centreU) / width, (v - centreV) / height) - 1) * std::min(width, height);
        });
    }
    // Fills the square. It is a little lighter at the top and darker at the bottom.
    void FillBackground(u32 color) {
        Fill(ArtRgb(color), [](f32, f32) { return -1.0f; });
        Fill(ArtRgb(0x000000, 0.12f), [](f32, f32 v) { return 0.7f - v; });
        Fill(ArtRgb(0xFFFFFF, 0.10f), [](f32, f32 v) { return v - 0.25f; });
    }
    // Draws threads or strands of hair from top to bottom.
    void DrawLines(const ArtColor& color, u32 count, f32 thickness) {
        Fill(color, [=](f32 u, f32 v) {
            const f32 position = u * f32(count) + 0.15f * std::sin(9 * v + 5 * u);
            return (std::fabs(position - std::floor(position) - 0.5f) - thickness) / f32(count);
        });
    }

private:
    ArtCanvas& m_canvas;
    f32 m_left, m_top, m_size;
};

constexpr f32 FRONT = 0.25f;                      // the horizontal position of the nose and the buttons in the texture

// Draws the eyes and the brows of a face.
void DrawEyes(Patch& patch, const CharacterStyle& style) {
    constexpr f32 eyeHeight = 0.47f;
    constexpr u32 irises[] = {0x38587A, 0x4A7038, 0x5A3A20, 0x707880};
    const f32 browHeight = eyeHeight - (style.variant ? 0.075f : 0.065f), browThickness = style.sex ? 0.008f : 0.014f;
    for (f32 side : {-1.0f, 1.0f}) {
        const f32 eye = FRONT + side * 0.052f;
        patch.DrawDot(ArtRgb(0x7A3A28, 0.35f), eye, eyeHeight, 0.030f, 0.050f);                 // shade
        patch.DrawDot(ArtRgb(0xF4F0EA), eye, eyeHeight + 0.004f, 0.022f, 0.030f);               // white
        patch.DrawDot(ArtRgb(irises[style.variant]), eye, eyeHeight + 0.004f, 0.011f, 0.026f);
        patch.DrawDot(ArtRgb(0x101010), eye, eyeHeight + 0.004f, 0.005f, 0.013f);               // pupil
        patch.DrawDot(ArtRgb(0x40281A, 0.85f), eye, browHeight, 0.030f, browThickness);
    }
}

void DrawFreckles(Patch& patch) {
    for (f32 side : {-1.0f, 1.0f})
        for (f32 i = 0; i < 6; ++i)
            patch.DrawDot(ArtRgb(0x8A4A28, 0.6f), FRONT + side * (0.03f + 0.011f * i),
                          0.58f + 0.025f * std::sin(4 * i), 0.004f, 0.008f);
}
void DrawMoustache(Patch& patch) {
    for (f32 side : {-1.0f, 1.0f})
        patch.DrawDot(ArtRgb(0x50341F, 0.9f), FRONT + side * 0.024f, 0.735f, 0.028f, 0.02f);
}
void DrawWarPaint(Patch& patch) {
    for (f32 side : {-1.0f, 1.0f})
        patch.DrawDot(ArtRgb(0x2C5890, 0.8f), FRONT + side * 0.066f, 0.6f, 0.034f, 0.014f);
}
// Draws a beard that doesn't cover the mouth.
void DrawBeard(Patch& patch) {
    patch.Fill(ArtRgb(0x50341F, 0.75f), [](f32 u, f32 v) {
        const f32 mouth = 0.035f - std::hypot(u - FRONT, v - 0.79f);
        return std::max({0.70f - v, std::fabs(u - FRONT) - 0.13f, mouth});
    });
}

// Draws a face, with a feature such as a beard for some variants.
void DrawFace(Patch& patch, const CharacterStyle& style) {
    const bool isFemale = style.sex != 0;
    const ArtColor cheeks = ArtRgb(0xD06050, 0.18f), lips = ArtRgb(isFemale ? 0xB04848 : 0xA05848, 0.9f);
    patch.DrawDot(cheeks, FRONT - 0.075f, 0.63f, 0.035f, 0.06f);
    patch.DrawDot(cheeks, FRONT + 0.075f, 0.63f, 0.035f, 0.06f);
    DrawEyes(patch, style);
    patch.DrawDot(lips, FRONT, 0.79f, 0.034f, 0.016f);
    patch.DrawDot(ArtRgb(0x602828, 0.8f), FRONT, 0.79f, 0.032f, 0.004f);       // between the lips

    // Variant 0 has no special features.
    if (style.variant == 1 && !isFemale)
        DrawBeard(patch);
    else if (style.variant == 2 && isFemale)
        DrawFreckles(patch);
    else if (style.variant == 2)
        DrawMoustache(patch);
    else if (style.variant == 3)
        DrawWarPaint(patch);
}

// The drawings on the cloth of each part. Heights are measured from the top of the part's texture, and match the rows
// that its shapes use.

// Draws the details of a coat, from its collar to its hem.
void DrawTorso(Patch& patch, const ArtColor& trim) {
    const ArtColor brass = ArtRgb(0xD8C070);
    patch.DrawLines(ArtRgb(0x000000, 0.05f), 40, 0.2f);
    patch.DrawBand(trim, 0, 0.13f);               // collar
    patch.Fill(trim, [](f32 u, f32 v) { return std::max(std::fabs(u - FRONT) - 0.012f, v - 0.6f); });      // placket
    for (f32 button : {0.2f, 0.3f, 0.4f, 0.5f})
        patch.DrawDot(brass, FRONT, button, 0.010f, 0.012f);
    patch.DrawBand(trim, 0.63f, 0.77f);           // belt
    patch.DrawDot(brass, FRONT, 0.70f, 0.030f, 0.035f);        // buckle
    patch.DrawBand(trim, 0.96f, 1);               // hem
}
void DrawArms(Patch& patch, const ArtColor& trim) {
    patch.DrawLines(ArtRgb(0x000000, 0.05f), 30, 0.2f);
    patch.DrawBand(trim, 0.5f, 0.6f);             // end of the sleeve
    patch.DrawBand(trim, 0.68f, 1);               // bracer
    patch.DrawLines(ArtRgb(0x000000, 0.10f), 6, 0.06f);
}
void DrawLegs(Patch& patch) {
    patch.DrawLines(ArtRgb(0x000000, 0.06f), 30, 0.2f);
    patch.Fill(ArtRgb(0x000000, 0.18f), [](f32 u, f32) { return std::fabs(u - 0.5f) - 0.01f; });           // seam
}
void DrawBoots(Patch& patch, const ArtColor& trim) {
    patch.DrawBand(trim, 0, 0.24f);               // rim
    patch.DrawBand(ArtRgb(0x000000, 0.18f), 0.34f, 0.37f);     // strap
    patch.DrawBand(ArtRgb(0x000000, 0.45f), 0.93f, 1);         // sole
}
void DrawHelm(Patch& patch, const ArtColor& trim) {
    patch.DrawLines(ArtRgb(0x000000, 0.10f), 6, 0.04f);
    patch.DrawBand(trim, 0.62f, 0.77f);           // brim
    for (f32 joint : {0.82f, 0.87f, 0.92f})       // of the neck guard
        patch.DrawBand(ArtRgb(0x000000, 0.5f), joint, joint + 0.012f);
    patch.DrawBand(trim, 0.96f, 1);
}

// Draws the texture of a part's cloth, or of hair.
void DrawCloth(Patch& patch, CharacterPart part, const CharacterStyle& style) {
    const ArtColor trim = ArtRgb(style.trim);
    switch (part) {
    case CharacterPart::Hair:
        patch.FillBackground(style.hair);
        return patch.DrawLines(ArtRgb(0x000000, 0.22f), 28, 0.16f);
    case CharacterPart::Torso: patch.FillBackground(style.cloth); return DrawTorso(patch, trim);
    case CharacterPart::Arms: patch.FillBackground(style.cloth); return DrawArms(patch, trim);
    case CharacterPart::Legs: patch.FillBackground(style.cloth); return DrawLegs(patch);
    case CharacterPart::Feet: patch.FillBackground(style.boots); return DrawBoots(patch, trim);
    case CharacterPart::Helm: patch.FillBackground(style.cloth); return DrawHelm(patch, trim);
    case CharacterPart::Face: return patch.FillBackground(style.cloth);
    }
}

void DrawPart(Patch& patch, CharacterPart part, CharacterLayer layer, const CharacterStyle& style) {
    if (layer == CHARACTER_CLOTH)
        return DrawCloth(patch, part, style);
    patch.Fill(ArtRgb(style.skin), [](f32, f32) { return -1.0f; });
    if (part == CharacterPart::Face)
        DrawFace(patch, style);
}

// The textures are divided into squares, one for each part. A composite character, which is assembled from pieces, has
// a texture for cloth, and one for skin that is half as high. A character in a single file has one texture, with the
// squares for skin below those for cloth.
constexpr u32 COLUMNS = 4, CLOTH_TEXTURE_ROWS = 4, SKIN_TEXTURE_ROWS = 2, FIRST_SKIN_ROW = 2;

// Changes the mesh's texture coordinates from those in the part's own square to those in the whole texture.
void PlaceInTexture(ModelMesh& mesh, CharacterPart part, bool isSingleFile) {
    constexpr f32 margin = 0.02f;                 // so that the colours of neighbours don't show at the edges
    const bool isSkin = mesh.material == CHARACTER_SKIN;
    const u32 square = u32(part == CharacterPart::Helm ? CharacterPart::Hair : part);      // a helm replaces the hair
    const u32 column = square % COLUMNS;
    u32 row = square / COLUMNS, rowCount = CLOTH_TEXTURE_ROWS;
    if (isSkin) {
        if (isSingleFile)
            row += FIRST_SKIN_ROW;                // below the cloth, in the same texture
        else
            rowCount = SKIN_TEXTURE_ROWS;         // in a texture of its own
    }
    for (ModelVertex& vertex : mesh.vertices) {
        const Vec2 inSquare = vertex.texture * (1 - 2 * margin) + Vec2{margin, margin};
        vertex.texture = {(f32(column) + inSquare.x) / COLUMNS, (f32(row) + inSquare.y) / f32(rowCount)};
    }
}

}  // namespace

std::vector<ModelMesh> CharacterMakePart(CharacterPart part, const CharacterStyle& style, bool isSingleFile) {
    std::vector<ModelMesh> meshes;
    Sculptor sculptor(meshes);
    switch (part) {
    case CharacterPart::Face: MakeFace(sculptor, style); break;
    case CharacterPart::Hair: MakeHair(sculptor, style); break;
    case CharacterPart::Torso: MakeTorso(sculptor, style); break;
    case CharacterPart::Legs: MakeLegs(sculptor); break;
    case CharacterPart::Feet: MakeFeet(sculptor); break;
    case CharacterPart::Arms: MakeArms(sculptor, style); break;
    case CharacterPart::Helm: MakeHelm(sculptor); break;
    }
    for (ModelMesh& mesh : meshes) {
        PlaceInTexture(mesh, part, isSingleFile);
        if (isSingleFile)
            mesh.material = 0;
    }
    return meshes;
}

std::vector<u8> CharacterDrawAll(const CharacterStyle& style) {
    constexpr u32 size = 256, squareSize = size / COLUMNS;
    ArtCanvas canvas(size, size);
    for (CharacterPart part : CHARACTER_PARTS)
        for (CharacterLayer layer : {CHARACTER_SKIN, CHARACTER_CLOTH}) {
            const u32 column = u32(part) % COLUMNS;
            const u32 row = u32(part) / COLUMNS + (layer == CHARACTER_SKIN ? FIRST_SKIN_ROW : 0);
            Patch patch(canvas, f32(column * squareSize), f32(row * squareSize), squareSize);
            DrawPart(patch, part, layer, style);
        }
    return canvas.ToTga();
}

std::vector<u8> CharacterDrawPart(CharacterPart part, CharacterLayer layer, const CharacterStyle& style, u32 size) {
    ArtCanvas canvas(size, size);
    Patch patch(canvas, 0, 0, f32(size));
    DrawPart(patch, part, layer, style);
    return canvas.ToTga();
}

// Draws a mask of the cloth and boots, which can be dyed whatever their original colour is. Finds them by drawing the
// part once in black and once in white, and comparing the results.
std::vector<u8> CharacterDrawMask(CharacterPart part, u32 size) {
    const auto drawInColor = [&](u32 color) {
        ArtCanvas canvas(size, size);
        Patch patch(canvas, 0, 0, f32(size));
        DrawPart(patch, part, CHARACTER_CLOTH, {.cloth = color, .boots = color});
        return canvas;
    };
    const ArtCanvas black = drawInColor(0x000000);
    ArtCanvas mask = drawInColor(0xFFFFFF);
    for (u32 i = 0; i < size * size; ++i) {
        const bool dependsOnColor = mask.pixels[i].g - black.pixels[i].g > 0.25f;
        mask.pixels[i] = {1, 1, 1, dependsOnColor ? 1.0f : 0.0f};
    }
    return mask.ToTga();
}

void CharacterAddSkeleton(ModelFile& model) {
    for (const auto& bone : SKELETON)
        model.bones.push_back({bone.pivot, bone.parent});
    model.locations = {
        {MODEL_AT_MIDDLE, {0, 0, -57}, CHEST},
        {MODEL_AT_HEAD, {0, 0, -66}, HEAD},
        {MODEL_AT_RIGHT_HAND, {11.3f, 1, -33}, FOREARM_2},
        {MODEL_AT_LEFT_HAND, {-11.3f, 1, -33}, FOREARM_1},
        {MODEL_AT_SHIELD, {-13.5f, 0.5f, -39}, FOREARM_1},
        {MODEL_AT_LEFT_FOOT, {-4.8f, 1.6f, 0}, SHIN_1},
        {MODEL_AT_RIGHT_FOOT, {4.8f, 1.6f, 0}, SHIN_2},
    };
    for (ModelLocation& location : model.locations)               // make them relative to their bone's pivot
        location.position = location.position - SKELETON[location.bone].pivot;
    model.sequences = CharacterMakeSequences();
}

// Makes the cloth of a cape from a grid of vertices.
static ModelMesh MakeCapeMesh(u32 columns, u32 rows) {
    ModelMesh mesh;
    for (u32 row = 0; row < rows; ++row)
        for (u32 column = 0; column < columns; ++column) {
            const f32 down = f32(row) / f32(rows - 1);                     // from 0 to 1
            const f32 sideways = 2 * f32(column) / f32(columns - 1) - 1;   // from -1 to 1
            // Further from the back and wider towards the bottom, and bulging in the middle
            const f32 distanceBehind = 3.4f + 3.6f * std::sqrt(down) + 1.8f * (1 - sideways * sideways);
            const f32 halfWidth = 6.5f + 3 * std::sqrt(down);
            const Vec3 position = {sideways * halfWidth, -distanceBehind, -58.5f + 36 * down};
            mesh.vertices.push_back({position, CHEST, {}, {1 - down, (1 + sideways) / 2}});
            if (!row || !column)
                continue;
            // The two triangles between this vertex and its neighbours
            const u32 index = row * columns + column, left = index - 1;
            const u32 above = index - columns, aboveLeft = above - 1;
            for (u32 corner : {aboveLeft, above, index, aboveLeft, index, left})
                mesh.indices.push_back(u16(corner));
        }
    return mesh;
}

ModelCloth CharacterMakeCape() {
    constexpr u32 columns = 5, rows = 7;
    constexpr u32 halfCylinder = 0, plane = 1;
    constexpr f32 thighRadius = 5;
    ModelCloth cape{.mesh = MakeCapeMesh(columns, rows), .heldVertexCount = columns};
    cape.colliders = {{plane, CHEST, {0, -4, -50}, {0, -1, 0}}, {plane, HIPS, {0, -5, -36}, {0, -1, 0}}};
    for (const u32 thigh : {THIGH_1, THIGH_2})
        cape.colliders.push_back({halfCylinder, thigh, SKELETON[thigh].pivot, {0, 0, 1}, thighRadius});
    return cape;
}
