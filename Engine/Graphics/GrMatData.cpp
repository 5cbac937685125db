#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMatInt.h"

#include <cstring>
#include <list>

// A material file consists of "AMAT", a version and chunks. A chunk consists of a tag, the size of its content, and the
// content. "GRMT" describes the material, "GRSN" its layers, and "DX9S" contains compiled shaders for the back end.
// Files may be corrupt: if a chunk or an array isn't completely inside the data, it is treated as missing.

namespace {

constexpr u32 Tag(const char (&text)[5]) {
    return u32(u8(text[0])) | u32(u8(text[1])) << 8 | u32(u8(text[2])) << 16 | u32(u8(text[3])) << 24;
}
constexpr u32 FILE_SIGNATURE = Tag("AMAT"), FILE_VERSION = 4, FILE_HEAD = 8, CHUNK_HEAD = 8;
constexpr u32 MAX_TEX_ARRAYS = 8, MAX_TRANSFORMS = 8, MAX_LAYERS = 32;
constexpr u32 FILE_SORT_ORDER = 2;

u32 ReadU32(const u8* at) {
    u32 value;
    std::memcpy(&value, at, sizeof(value));
    return value;
}

// The content of a material file, or material data from memory.
class CIGrMaterialBlock final : public CRefObject, public GrShared<CIGrMaterialBlock> {
public:
    explicit CIGrMaterialBlock(std::vector<u8> data) : bytes(std::move(data)), m_isLoaded(true) {}
    explicit CIGrMaterialBlock(const char16_t* file) : path(file) { s_pending.push_back(this); }
    ~CIGrMaterialBlock() override {
        s_pending.remove(this);
        if (m_isMissing)
            s_missing.Remove(FileNameToId(path.c_str()));
    }

    // Blocks from files are equal if their paths are equal.
    size_t HashOf() const { return path.empty() ? GrHashArray(bytes, 0) : GrHashArray(path, 1); }
    bool Equals(const CIGrMaterialBlock& other) const {
        return path == other.path && (!path.empty() || bytes == other.bytes);
    }

    // Reads the file. Without `wait`, it does so only if the file is ready.
    void Load(bool wait);
    static void LoadPending() {
        const std::list<CIGrMaterialBlock*> pending = s_pending;
        for (CIGrMaterialBlock* block : pending)
            block->Load(false);
    }
    bool IsLoaded() const { return m_isLoaded; }

    struct Chunk {
        const u8* data = nullptr;                 // begins with the tag
        u32 size = 0;                             // includes the tag and the size
    };
    // Returns an empty chunk if there is none with this tag.
    Chunk FindChunk(u32 tag) {
        Load(true);
        for (size_t offset = FILE_HEAD; offset + CHUNK_HEAD <= bytes.size();) {
            u64 size = CHUNK_HEAD + u64(ReadU32(&bytes[offset + 4]));
            if (size > bytes.size() - offset)
                break;
            if (ReadU32(&bytes[offset]) == tag)
                return {&bytes[offset], u32(size)};
            offset += size_t(size);
        }
        return {};
    }

    std::vector<u8> bytes;
    const std::u16string path;                    // empty for data from memory
    u32 textureMasks[4] = {};                     // the textures that each shader level needs

private:
    void EndLoad() {
        m_isLoaded = true;
        m_file.reset();
        s_pending.remove(this);
    }
    static void OnFileArrived(u32 fileId) {
        for (CIGrMaterialBlock* block : s_pending)
            if (block->m_isMissing && FileNameToId(block->path.c_str()) == fileId)
                block->m_isMissing = false;
    }

    static inline auto& s_pending = *new std::list<CIGrMaterialBlock*>;
    static inline MissingFiles s_missing{OnFileArrived};
    HandlePtr<HFile> m_file;
    bool m_isLoaded = false;                      // or loading has failed
    bool m_isMissing = false;                     // not in the archive yet
};

// Returns what is wrong with the content of a material file, or null.
const char* FindFault(const u8* data, u32 size) {
    if (!data || size < FILE_HEAD)
        return "No or insufficient data";
    if (ReadU32(data) != FILE_SIGNATURE)
        return "Incorrect signature";
    if (ReadU32(data + 4) != FILE_VERSION)
        return "Incorrect version";
    return nullptr;
}

void CIGrMaterialBlock::Load(bool wait) {
    if (m_isMissing || m_isLoaded)
        return;
    const u32 id = FileNameToId(path.c_str());    // 0 if the name doesn't stand for a file in the archive
    if (!m_file)
        m_file.reset(FileOpen(path.c_str(), ExeFileLoad));
    if (!m_file && id) {                          // it may still arrive
        m_isMissing = true;
        s_missing.Add(id);
        return;
    }
    if (!m_file) {
        LogPrintfW(LOG_ERROR, u"Material '%s' file not found", path.c_str());
        return EndLoad();
    }
    if (!wait && !FileIsReady(m_file.get()))
        return;

    // After a fault, the block stays empty.
    u32 size = 0;
    u8* data = static_cast<u8*>(FileLoad(m_file.get(), &size));
    const char* fault = FindFault(data, size);
    if (!fault)
        bytes.assign(data, data + size);
    else if (id != 0)
        LogPrintf(LOG_ERROR, "Failed to load material from '%#08x': %s", id, fault);
    else
        LogPrintf(LOG_ERROR, "Failed to load material from '%S': %s", path.c_str(), fault);

    if (data)
        FileFreeLoaded(m_file.get(), data);
    EndLoad();
}

// Like GrMaterialMapFlags, but for materials from files and data blocks, which support fewer flags.
u32 MapDataFlags(u32 user) {
    constexpr u32 onlyWithoutFile = 0x718418;     // flags that materials from files don't support
    ASSERT(!(user & onlyWithoutFile));
    constexpr u32 userAlphaTest = 0x1, userNoDepthTest = 0x20, userHalved = 0x4000;
    struct { u32 user, flag; } constexpr MAP[] = {{GR_MATERIAL_TWO_SIDED, GR_MAT_NO_CULL},
                                                  {userAlphaTest, GR_MAT_ALPHA_TEST},
                                                  {GR_MATERIAL_NO_DEPTH_WRITE, GR_MAT_NO_DEPTH_WRITE},
                                                  {userNoDepthTest, GR_MAT_NO_DEPTH_TEST},
                                                  {userHalved, GR_MAT_HALVED}};
    u32 flags = 0;
    for (const auto& entry : MAP)
        flags |= user & entry.user ? entry.flag : 0;
    return flags;
}

// Converts the flags in the chunk "GRMT" to GrMaterialFlags.
u32 MapHeaderFlags(u32 data) {
    struct { u32 data, flag; } constexpr MAP[] = {
        {0x1, GR_MAT_BUMP},
        {0x6, GR_MAT_LIT},
        {0x8, GR_MAT_CAMERA_VECTORS | GR_MAT_TANGENT_FRAME},
        {0x10, GR_MAT_EXTRA_PASSES},
        {0x20, GR_MAT_CONSTANT},
        {0x40, GR_MAT_CAMERA_VECTORS},
        {0x80, GR_MAT_TRANSLUCENT},
        {0x100, GR_MAT_ORDER_MATTERS},
    };
    u32 flags = 0;
    for (const auto& entry : MAP)
        flags |= data & entry.data ? entry.flag : 0;
    return flags;
}

// Converts the flags of a layer in the file to GrLayerFlags. In files, GR_LAYER_MODULATE_COLOR_2X is the last flag
// instead of the third, so those after it are shifted by one bit.
u32 MapLayerFlags(u32 data) {
    constexpr u32 sameFlags = 0x3, shiftedFlags = 0x137FFC, fileModulate2x = 0x200000;    // all others are ignored
    u32 flags = (data & sameFlags) | (data & shiftedFlags) << 1;
    if (data & fileModulate2x)
        flags |= GR_LAYER_MODULATE_COLOR_2X;
    // Ignore flags that contradict each other.
    auto ignoreContradiction = [&flags](u32 bits) {
        if (std::popcount(flags & bits) > 1)
            flags &= ~bits;
    };
    constexpr u32 combines = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR | GR_LAYER_MODULATE_COLOR_2X;
    constexpr u32 colors = GR_LAYER_CONSTANT_COLOR | GR_LAYER_VERTEX_COLOR;
    constexpr u32 alphas = GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA;
    ignoreContradiction(combines);
    ignoreContradiction(colors);
    ignoreContradiction(alphas);
    // To combine its texture with a colour, a layer has to say both how to combine them and where the colour comes
    // from. If either is missing, draw only the texture, even if the layer was meant to have only the colour.
    const bool hasColor = (flags & combines) && (flags & (colors | alphas));
    if (!hasColor)
        flags &= ~(combines | colors | alphas | GR_LAYER_COLOR_ONLY);
    return flags;
}

struct Layers {
    std::vector<u32> ops, flags;
    std::vector<s32> texArrays, transforms, textures;
};

// Reads an array of `count` values. `field` is the position in the chunk where the array's offset is stored. The offset
// is relative to this position. Returns false if the array isn't completely inside the chunk.
bool ReadArray(const CIGrMaterialBlock::Chunk& chunk, u32 field, u32 count, std::vector<u32>& out) {
    const s64 start = s64(field) + s32(ReadU32(chunk.data + field));
    if (start < 0 || start + s64(count) * 4 > s64(chunk.size))
        return false;
    for (u32 i = 0; i < count; ++i)
        out.push_back(ReadU32(chunk.data + start + i * 4));
    return true;
}

// Reads the chunk "GRSN". Returns false if it is invalid.
bool ReadLayers(const CIGrMaterialBlock::Chunk& chunk, Layers& layers) {
    // Files number the blend modes differently: GrBlend 6 is number 15 there, and GrBlend 7 to 15 are 6 to 14.
    constexpr u32 BLENDS[16] = {0, 1, 2, 3, 4, 5, 7, 8, 9, 10, 11, 12, 13, 14, 15, 6};
    constexpr u32 COUNT_OFFSET = 8, ARRAYS_OFFSET = 12, ARRAY_COUNT = 5;
    if (chunk.size < ARRAYS_OFFSET + ARRAY_COUNT * 4)
        return false;
    u32 layerCount = ReadU32(chunk.data + COUNT_OFFSET);
    if (layerCount == 0 || layerCount > MAX_LAYERS)
        return false;

    std::vector<u32> arrays[ARRAY_COUNT];
    for (u32 i = 0; i < ARRAY_COUNT; ++i)
        if (!ReadArray(chunk, ARRAYS_OFFSET + i * 4, layerCount, arrays[i]))
            return false;
    const auto& [ops, texArrays, transforms, flags, textures] = arrays;
    for (u32 layer = 0; layer < layerCount; ++layer) {
        layers.ops.push_back(ops[layer] < 16 ? BLENDS[ops[layer]] : 0);
        layers.transforms.push_back(s32(transforms[layer]));
        layers.flags.push_back(MapLayerFlags(flags[layer]));
        layers.textures.push_back(s32(textures[layer]));

        // A layer that is only a colour has no texture coordinates, so its `texArray` may have any value.
        s32 texArray = s32(texArrays[layer]);
        if (texArray >= s32(MAX_TEX_ARRAYS) && !(layers.flags.back() & GR_LAYER_COLOR_ONLY))
            return false;
        if (texArray < GR_TEXARRAY_CAMERA_REFLECTION)         // an unknown camera vector
            texArray = GR_TEXARRAY_CAMERA_NORMAL;
        layers.texArrays.push_back(texArray);
    }
    return true;
}

// A definition that is read from material data. The device draws its layers, or uses its shaders if it supports them.
class CIGrMaterialData final : public CIGrMaterialDef, public GrShared<CIGrMaterialData> {
public:
    CIGrMaterialData(GrRef<CIGrMaterialBlock> source, u32 userFlags, u32 transformCount, const s32* transformList)
        : block(std::move(source)), transforms(transformList, transformList + transformCount),
          m_sharedFlags(MapDataFlags(userFlags) & GR_MAT_FROM_USER) {
        flags = MapDataFlags(userFlags);
        for (s32 transform : transforms)
            CountSources(GR_TEXARRAY_NONE, transform);
    }

    size_t HashOf() const { return GrHashArray(transforms, reinterpret_cast<size_t>(block.Get()) ^ m_sharedFlags); }
    bool Equals(const CIGrMaterialData& other) const {
        return block == other.block && m_sharedFlags == other.m_sharedFlags && transforms == other.transforms;
    }
    void RegisterOnce() {
        if (!IsRegistered())
            Register(GR_ID_MATERIAL);
    }

    bool IsFileBased() const override { return true; }
    bool IsLoaded() const override { return block->IsLoaded(); }
    u32  GetConstant(u32 shaderLevel) override {
        block->Load(true);
        return shaderLevel < std::size(block->textureMasks) ? block->textureMasks[shaderLevel] : 0xFFFFFFFF;
    }

    bool GetPass(u32 pass, u32* counts, GrStageRecord* records, bool& last) override {
        Layers layers;
        if (!ReadLayers(block->FindChunk(Tag("GRSN")), layers))
            return false;
        // The layers contain indices in the list of transforms with which the material was created. Layers without a
        // transform have -1, or sometimes an index beyond the list.
        for (s32& transform : layers.transforms)
            transform = transform >= 0 && transform < s32(transforms.size()) ? transforms[transform] : -1;
        GrStagePack(u32(layers.ops.size()), layers.ops.data(), layers.flags.data(), pass, counts, records, last);
        GrMaterialCompleteRecords(counts[pass], records,
                                  {layers.texArrays.data(), layers.transforms.data(), layers.textures.data(),
                                   u32(layers.ops.size())});
        return true;
    }

    const GrRef<CIGrMaterialBlock> block;
    const std::vector<s32> transforms;

private:
    const u32 m_sharedFlags;
};

GrRef<CIGrMaterial> MakeMaterial(GrRef<CIGrMaterialBlock> block, u32 textureCount, const HGrTexture* textures,
                                 u32 transformCount, const s32* transforms, u32 flags) {
    ASSERT(textureCount == 0 || textures);
    ASSERT(transformCount == 0 || transforms);
    std::vector<GrRef<CIGrTexture>> textureList;
    for (u32 i = 0; i < textureCount; ++i) {
        CIGrTexture* texture = HandleGet(textures[i], HandleKey("grtx"));
        ASSERT(texture);
        textureList.push_back(texture);
    }
    GrRef<CIGrMaterialData> definition =
        CIGrMaterialData::Share(new CIGrMaterialData(std::move(block), flags, transformCount, transforms));
    definition->RegisterOnce();
    return CIGrMaterial::Share(new CIGrMaterial(GrMaterialMakeTextureSet(std::move(textureList)),
                                                GrRef<CIGrMaterialDef>(definition.Get()), flags, FILE_SORT_ORDER));
}

// The content of the chunk "GRMT".
struct MaterialHeader {
    u8  texArrayCount, textureCount, transformCount;
    u8  sortCode;
    u16 flags, cubes;                             // bit n of `cubes`: texture n is a cube
    u32 textureMasks[4];                          // the textures that each shader level needs
};
static_assert(sizeof(MaterialHeader) == 24);

void LogDifferentCubes(const std::u16string& path, u32 expectedCubes, u32 actualCubes) {
    if (path.empty())
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__,
                      "Embedded material texture types 0x%x don't match collage 0x%x!", expectedCubes, actualCubes);
    else
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__,
                      "Material '%S' texture types 0x%x don't match collage 0x%x!", path.c_str(), expectedCubes,
                      actualCubes);
}

// Returns false if the material was created with fewer textures or texture transforms than its data needs. Other
// differences are only logged.
bool HasNeededInputs(const CIGrMaterial& material, const CIGrMaterialData& data, const MaterialHeader& header) {
    const std::u16string& path = data.block->path;            // empty for data from memory
    const u32 neededTextures = header.textureCount, actualTextures = u32(material.textureSet->textures.size());
    if (actualTextures != neededTextures) {
        LogPrintfOnce(LOG_DEBUG, __FILE_NAME__, __LINE__, "Material expected %u textures but got %u.", neededTextures,
                      actualTextures);
        if (actualTextures < neededTextures)
            return false;
    }
    const u32 expectedCubes = header.cubes, actualCubes = material.textureSet->GetCubeMask();
    if (actualCubes != expectedCubes)
        LogDifferentCubes(path, expectedCubes, actualCubes);
    const u32 neededTransforms = header.transformCount, actualTransforms = u32(data.transforms.size());
    if (actualTransforms != neededTransforms) {
        LogPrintfOnce(LOG_DEBUG, __FILE_NAME__, __LINE__,
                      "Material %S expected %u texture transform indices but got %u.",
                      path.empty() ? u"(embedded)" : path.c_str(), neededTransforms, actualTransforms);
    }
    return actualTransforms >= neededTransforms;
}

// Reads the chunk "GRMT". Returns false if it is missing or invalid.
bool ReadHeader(const CIGrMaterialBlock::Chunk& chunk, MaterialHeader& header) {
    if (chunk.size < CHUNK_HEAD + sizeof(header))
        return false;
    std::memcpy(&header, chunk.data + CHUNK_HEAD, sizeof(header));
    const u32 texArrayCount = header.texArrayCount, transformCount = header.transformCount;
    if (texArrayCount > MAX_TEX_ARRAYS) {
        LogPrintfOnce(LOG_DEBUG, __FILE_NAME__, __LINE__, "Material texArrayRange %u invalid.", texArrayCount);
        return false;
    }
    if (transformCount > MAX_TRANSFORMS) {
        LogPrintfOnce(LOG_DEBUG, __FILE_NAME__, __LINE__, "Material texTransformRange %u invalid.", transformCount);
        return false;
    }
    return true;
}

}  // namespace

HGrMaterial GrMaterialCreateFromData(u32 size, const void* data, u32 textureCount, const HGrTexture* textures,
                                     u32 transformCount, const s32* transforms, u32 flags) {
    ASSERT(size > 0 && data);
    const u8* bytes = static_cast<const u8*>(data);
    GrRef<CIGrMaterialBlock> block =
        CIGrMaterialBlock::Share(new CIGrMaterialBlock(std::vector<u8>(bytes, bytes + size)));
    GrRef<CIGrMaterial> material =
        MakeMaterial(std::move(block), textureCount, textures, transformCount, transforms, flags);
    material->Resolve();
    return GrMaterialWrap(material);
}

HGrMaterial GrMaterialCreateFromFile(const char16_t* name, u32 textureCount, const HGrTexture* textures,
                                     u32 transformCount, const s32* transforms, u32 flags) {
    ASSERT(name);
    GrRef<CIGrMaterialBlock> block = CIGrMaterialBlock::Share(new CIGrMaterialBlock(name));
    block->Load(false);
    return GrMaterialWrap(MakeMaterial(std::move(block), textureCount, textures, transformCount, transforms, flags));
}

void GrMaterialPollFiles() {
    CIGrMaterialBlock::LoadPending();
}

// Creates a definition with the same data but other flags.
static GrRef<CIGrMaterialDef> ShareWithOtherFlags(const CIGrMaterialData& data, u32 userFlags, u32 dataFlags) {
    GrRef<CIGrMaterialData> separate = CIGrMaterialData::Share(
        new CIGrMaterialData(data.block, userFlags, u32(data.transforms.size()), data.transforms.data()));
    separate->RegisterOnce();
    separate->flags |= dataFlags;
    separate->texArrayCount = data.texArrayCount;
    return GrRef<CIGrMaterialDef>(separate.Get());
}

void GrMaterialResolveData(CIGrMaterial& material) {
    constexpr u32 sortOrders[12] = {1, 2, 3, 4, 7, 5, 6, 10, 11, 15, 16, 9};      // for each `sortCode`
    GrRef<CIGrMaterialData> data(static_cast<CIGrMaterialData*>(material.definition.Get()));
    const CIGrMaterialBlock::Chunk chunk = data->block->FindChunk(Tag("GRMT"));
    material.isResolved = data->IsLoaded();       // otherwise, it isn't in the archive yet
    material.isValid = false;
    MaterialHeader header;
    if (!ReadHeader(chunk, header))
        return;
    const u32 dataFlags = MapHeaderFlags(header.flags);
    data->flags |= dataFlags;
    data->texArrayCount = header.texArrayCount;
    std::copy(std::begin(header.textureMasks), std::end(header.textureMasks), data->block->textureMasks);
    if (!HasNeededInputs(material, *data, header))
        return;
    material.sortOrder = header.sortCode < std::size(sortOrders) ? sortOrders[header.sortCode] : FILE_SORT_ORDER;
    material.isValid = true;

    // The definition may be shared with materials that were created with other flags.
    if (data->flags != (MapDataFlags(material.userFlags) | dataFlags))
        material.definition = ShareWithOtherFlags(*data, material.userFlags, dataFlags);
}

const u8* GrMaterialGetChunk(u32 materialId, u32 tag, u32& flags, u32& transformCount, const s32*& transforms) {
    auto* definition = GrIdDeref<CIGrMaterialDef>(GR_ID_MATERIAL, materialId);
    ASSERT(definition->IsFileBased());
    auto* data = static_cast<CIGrMaterialData*>(definition);
    flags = data->flags;
    transformCount = u32(data->transforms.size());
    transforms = data->transforms.data();
    return data->block->FindChunk(tag).data;
}
