#include "Practice/CharacterFiles.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/CpsData.h"
#include "Practice/ArtItems.h"
#include "Practice/CharacterMotion.h"
#include "Ui/Game/Book/BkArt.h"

#include <array>
#include <map>

namespace {

constexpr u32 COMPOSITE_DATA = 13290;
constexpr u32 FIRST_FILE = 940'100;
constexpr u32 PROFESSIONS = 11, TYPES = 20, SEXES = 2, VARIANTS = 4, RACES = 3;
constexpr u32 FULL_SIZE = 128;
constexpr u32 HAS_STEP_SOUND = 0x4000;            // the material whose steps and sword blows have sounds

// Where the skeleton, the armour and the helms begin in the list of pieces that MakePieces returns.
constexpr u32 SKELETON = 1, ARMOR = 14, HELMS = 63;
// Pieces of the body have the types 3 to 6, and pieces of armour the types 14, 15, 16 and 18.
constexpr CharacterPart BODY_PARTS[] = {CharacterPart::Torso, CharacterPart::Arms, CharacterPart::Legs,
                                        CharacterPart::Feet};
constexpr u32 ARMOR_TYPES[] = {15, 14, 16, 18};

// The colour of each profession's trims.
constexpr u32 TRIMS[PROFESSIONS - 1] = {0x5A3A28, 0x4A3420, 0xB8A468, 0x282C28, 0x302040,
                                        0x503018, 0x38383E, 0x4C2C20, 0x3C5C60, 0x8C7C3C};

// Adds the skeleton and basic movements. All other movements are in a file that everybody shares. Until a new player's
// client has downloaded it, characters can only stand, walk and run.
void AddSharedSkeleton(ModelFile& character) {
    CharacterAddSkeleton(character);
    std::erase_if(character.sequences, [](const ModelSequence& sequence) { return !CharacterIsBasic(sequence.id); });
    character.animations = {CHARACTER_MOVES_FILE};
}
ModelFile MakeSharedMovements() {
    ModelFile movements;
    CharacterAddSkeleton(movements);
    std::erase_if(movements.sequences, [](const ModelSequence& sequence) { return CharacterIsBasic(sequence.id); });
    return movements;
}

// A part that characters are assembled from.
struct Piece {
    u32 type = TYPES, profession = 1;             // TYPES: an entry without a piece
    std::array<u32, COMPOSITE_FIELDS> fields{};   // file numbers, see CompositeField
};

// Makes pieces, and adds the files that they refer to.
class PieceFactory {
public:
    explicit PieceFactory(std::vector<ContentFile>& files) : m_files(files) {}

    // The next functions add a file and return its number.
    u32 Add(std::vector<u8> bytes) {
        m_files.push_back({{m_next}, std::move(bytes)});
        return m_next++;
    }
    u32 Add(const ModelFile& model) { return Add(ModelWrite(model)); }
    // Adds a texture, followed by the same texture at half the size.
    template <typename Draw>
    u32 AddTexture(Draw draw) {
        const u32 file = Add(draw(FULL_SIZE));
        Add(draw(FULL_SIZE / 2));
        return file;
    }

    u32 AddModel(CharacterPart part, const CharacterStyle& style) {
        constexpr u32 skinSlot = 1, clothSlot = 2;
        ModelFile model;
        model.meshes = CharacterMakePart(part, style, false);
        model.materials = {{m_blankTexture, skinSlot}, {m_blankTexture, clothSlot}};
        model.classFlags = HAS_STEP_SOUND;
        if (part != CharacterPart::Face && part != CharacterPart::Hair)
            ItemPaintArmorIcon(model, part);
        return Add(model);
    }
    u32 AddCape() {
        constexpr u32 emblemSlot = 3;
        ModelFile model;
        model.cloths = {CharacterMakeCape()};
        model.materials = {{.texture = m_blankTexture, .slot = emblemSlot, .isCutOut = true}};
        return Add(model);
    }
    u32 AddSkeleton() {
        ModelFile model;
        model.isForParts = true;
        AddSharedSkeleton(model);
        return Add(model);
    }

    // Adds the files of a piece for one sex, and stores their numbers in the piece's fields. Faces and bare arms have
    // skin textures of their own. Other pieces use the body's texture for visible skin. Armour can be dyed.
    void SetFiles(Piece& piece, CharacterPart part, const CharacterStyle& style, bool isArmor) {
        u32* fields = &piece.fields[style.sex * COMPOSITE_PER_SEX];
        const std::pair shape = {u32(part), style.sex * VARIANTS + style.variant};
        u32& model = m_models[shape];
        if (!model)
            model = AddModel(part, style);
        fields[COMPOSITE_GEOMETRY] = model;
        const auto addTexture = [&](CharacterLayer layer) {
            return AddTexture([&](u32 size) { return CharacterDrawPart(part, layer, style, size); });
        };
        const bool isFace = part == CharacterPart::Face;
        const bool hasOwnSkin = isFace || (part == CharacterPart::Arms && !isArmor);
        if (!isFace)
            fields[COMPOSITE_ARMOR] = addTexture(CHARACTER_CLOTH);
        if (isArmor)
            fields[COMPOSITE_DYE_MASK] = AddTexture([&](u32 size) { return CharacterDrawMask(part, size); });
        if (hasOwnSkin)
            fields[COMPOSITE_SKIN] = addTexture(CHARACTER_SKIN);
    }

    // Returns a piece for the bare body.
    Piece MakeBodyPart(u32 type, CharacterPart part) {
        Piece piece = {.type = type};
        for (u32 sex = 0; sex < SEXES; ++sex)
            SetFiles(piece, part, {.sex = sex}, false);
        return piece;
    }
    Piece MakeArmor(u32 type, CharacterPart part, u32 profession) {
        constexpr u32 boots = 0x703222;           // a darker version of the cloth's colour
        Piece piece = {.type = type, .profession = profession};
        for (u32 sex = 0; sex < SEXES; ++sex)
            SetFiles(piece, part, {.sex = sex, .cloth = ARMOR_CLOTH, .trim = TRIMS[profession - 1], .boots = boots},
                     true);
        return piece;
    }

private:
    std::vector<ContentFile>& m_files;
    u32 m_next = FIRST_FILE;
    std::map<std::pair<u32, u32>, u32> m_models;  // pieces of the same shape share a file
    const u32 m_blankTexture = Add(CharacterDrawMask(CharacterPart::Legs, 4));
};

// Returns a piece that consists of a model, which is the same for both sexes.
Piece MakeModelPiece(u32 type, u32 model) {
    Piece piece = {.type = type};
    for (u32 sex = 0; sex < SEXES; ++sex)
        piece.fields[sex * COMPOSITE_PER_SEX + COMPOSITE_GEOMETRY] = model;
    return piece;
}

// Adds two variants of a face or of hair for each sex. `types` has the type of piece for each sex.
void AddVariants(std::vector<Piece>& pieces, PieceFactory& factory, CharacterPart part, const u32 (&types)[SEXES],
                 u32 firstVariant) {
    for (u32 sex = 0; sex < SEXES; ++sex)
        for (u32 variant : {firstVariant, firstVariant + 1}) {
            Piece piece = {.type = types[sex]};
            factory.SetFiles(piece, part, {.sex = sex, .variant = variant}, false);
            pieces.push_back(piece);
        }
}
void AddHeads(std::vector<Piece>& pieces, PieceFactory& factory, u32 firstVariant) {
    AddVariants(pieces, factory, CharacterPart::Face, {COMPOSITE_FACE_0, COMPOSITE_FACE_1}, firstVariant);
    AddVariants(pieces, factory, CharacterPart::Hair, {COMPOSITE_HAIR_0, COMPOSITE_HAIR_1}, firstVariant);
}

// The order determines the numbers of the pieces, which stored characters refer to. Only add new ones at the end.
std::vector<Piece> MakePieces(PieceFactory& factory) {
    constexpr u32 firstBodyType = 3, helmType = 17;
    std::vector<Piece> pieces(SKELETON);          // the pieces before the skeleton are empty
    pieces.push_back(MakeModelPiece(COMPOSITE_SKELETON, factory.AddSkeleton()));
    AddHeads(pieces, factory, 0);                 // variants 0 and 1
    for (u32 i = 0; i < std::size(BODY_PARTS); ++i)
        pieces.push_back(factory.MakeBodyPart(firstBodyType + i, BODY_PARTS[i]));
    ASSERT(pieces.size() == ARMOR);
    for (u32 profession = 1; profession < PROFESSIONS; ++profession)
        for (u32 i = 0; i < std::size(BODY_PARTS); ++i)
            pieces.push_back(factory.MakeArmor(ARMOR_TYPES[i], BODY_PARTS[i], profession));
    AddHeads(pieces, factory, 2);                 // variants 2 and 3
    pieces.push_back(MakeModelPiece(COMPOSITE_EMBLEM, factory.AddCape()));
    ASSERT(pieces.size() == HELMS);
    for (u32 profession = 1; profession < PROFESSIONS; ++profession)
        pieces.push_back(factory.MakeArmor(helmType, CharacterPart::Helm, profession));

    // The Duellist's Boots, which a Trickster can order as PvP equipment, refer to this piece. They look like the
    // profession's other boots. The pieces before them are empty.
    constexpr u32 trickster = 5, duellistsBoots = 418;
    pieces.resize(duellistsBoots + 1);
    pieces.back() = pieces[CharacterGetArmor(trickster, CharacterPart::Feet)];
    return pieces;
}

void PutNumber(std::vector<u8>& out, u32 value, u32 size) {
    for (u32 i = 0; i < size; ++i)
        out.push_back(u8(value >> 8 * i));
}

// Writes the list of pieces of a type: their count, then their numbers. Only parts of the body are in these lists, no
// items.
void PutTypeList(std::vector<u8>& out, const std::vector<Piece>& pieces, u32 type) {
    std::vector<u32> ids;
    if (type == COMPOSITE_SKELETON_2)
        ids.push_back(SKELETON);                  // both types use the same skeleton
    if (type < COMPOSITE_FIRST_ITEM)
        for (u32 id = SKELETON; id < pieces.size(); ++id)
            if (pieces[id].type == type)
                ids.push_back(id);
    PutNumber(out, u32(ids.size()), 2);
    for (u32 id : ids)
        PutNumber(out, id, 2);
}

// Writes a piece: a header with its type and profession, and then the fields that aren't 0. The lowest bits of the
// header say which fields these are.
void PutPiece(std::vector<u8>& out, const Piece& piece) {
    u32 header = piece.type << 22 | piece.profession << 18;    // as in CompositeRecord
    for (u32 field = 0; field < piece.fields.size(); ++field)
        if (piece.fields[field])
            header |= 1u << field;
    PutNumber(out, header, 4);
    for (u32 file : piece.fields)
        if (file)
            PutNumber(out, file, 4);
}

// The file has a list for each race, profession and type, and then all pieces.
std::vector<u8> WritePieceList(const std::vector<Piece>& pieces) {
    std::vector<u8> out;
    PutNumber(out, RACES, 1);
    for (u32 list = 0; list < RACES * PROFESSIONS; ++list)     // all races and professions have the same pieces
        for (u32 type = 0; type < TYPES; ++type)
            PutTypeList(out, pieces, type);
    for (const Piece& piece : pieces)
        PutPiece(out, piece);
    return out;
}

// Adds a character in a single model file.
void AddCharacter(std::vector<ContentFile>& files, std::vector<u32> fileIds, u32 textureId,
                  const CharacterStyle& style) {
    ModelFile model;
    AddSharedSkeleton(model);
    for (CharacterPart part : CHARACTER_PARTS)
        for (ModelMesh& mesh : CharacterMakePart(part, style, true))
            model.meshes.push_back(std::move(mesh));
    model.materials = {{textureId}};
    model.impostorDistance = 2500;
    model.classFlags = HAS_STEP_SOUND;
    files.push_back({{textureId}, CharacterDrawAll(style)});
    files.push_back({std::move(fileIds), ModelWrite(model)});
}

}  // namespace

void ContentAddCharacters(std::vector<ContentFile>& files) {
    constexpr u32 villagerTexture = 940'011, guardTexture = 940'012, spiritTexture = 940'013;
    PieceFactory factory(files);
    files.push_back({{COMPOSITE_DATA}, WritePieceList(MakePieces(factory))});
    files.push_back({{CHARACTER_MOVES_FILE}, ModelWrite(MakeSharedMovements())});
    AddCharacter(files, {CHARACTER_VILLAGER_FILE, BOOK_FILE_MODEL}, villagerTexture,
                 {.sex = 1, .variant = 1, .cloth = 0x7A8C60, .trim = 0x503828, .hair = 0x8A6030});
    AddCharacter(files, {CHARACTER_GUARD_FILE}, guardTexture, {.cloth = 0x70747C, .trim = 0x802820});
    // The last four ids are used by two emotes, in which the spirit also appears.
    AddCharacter(files, {CHARACTER_SPIRIT_FILE, 193187, 193192, 193193, 193194}, spiritTexture,
                 {.cloth = 0x6890B0, .trim = 0xA8D0E0, .skin = 0x90B8D0, .hair = 0xC0E0F0});
}

u32 CharacterGetArmor(u32 profession, CharacterPart part) {
    if (part == CharacterPart::Helm)
        return HELMS + profession - 1;
    for (u32 i = 0; i < std::size(BODY_PARTS); ++i)
        if (BODY_PARTS[i] == part)
            return ARMOR + (profession - 1) * u32(std::size(BODY_PARTS)) + i;
    return 0;
}
