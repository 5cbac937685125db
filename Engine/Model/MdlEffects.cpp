#include "Base/Platform/OsPath.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlTexInt.h"
#include "Engine/Model/MdlTranslate.h"
#include "Engine/Services/MsReader.h"

#include <algorithm>
#include <cstdlib>

// The model-effects file. All numbers are little-endian. Each offset is relative to its own position in the file. Lists
// of offsets have one entry for each element.
//
//      0  "AMET", version 1, an unused offset (which must be inside the file), flags (bit 0: files are given by number,
//         else by their path in the art folder)
//     16  effects: count, offset of their keys (four effect ids each, ascending), unused, offset of their stage lists
//     32  materials with programs: count, offset of their files (ascending), offset of the lists of their replacements
//         (one for each effect), unused
//     48  offset of the names of shader constants
//     52  textures: count, offset
//     60  colours: count, offset
//     68  unused, offset of the values of shader constants (16 bytes each)

struct MdlEffectFile {
    bool hasIds;
    std::vector<u32> keys;
    std::vector<MdlEffect> effects;               // one for each key
    std::vector<u32> materialIds;
    std::vector<std::u16string> materialPaths;
    std::vector<std::vector<MdlEffectMaterial>> materials;      // for each key, one for each material
    std::vector<HandlePtr<HGrTexture>> textures, colors;
};

namespace {

constexpr u32 VERSION = 1;
constexpr u32 OFFSET_SIZE = 4, MATERIAL_SIZE = 32;
enum StageSource : u32 { SOURCE_COLOR = 0, SOURCE_TEXTURE = 1, SOURCE_NONE = 2 };       // of a stage's texture

// Positions of the fields in the header.
enum HeaderField : u32 {
    FIELD_MAGIC = 0, FIELD_VERSION = 4, FIELD_OFFSET = 8, FIELD_FLAGS = 12,
    FIELD_EFFECT_COUNT = 16, FIELD_EFFECT_KEYS = 20, FIELD_EFFECT_STAGES = 28,
    FIELD_MATERIAL_COUNT = 32, FIELD_MATERIAL_FILES = 36, FIELD_MATERIAL_EFFECTS = 40,
    FIELD_CONSTANT_NAMES = 48, FIELD_TEXTURE_COUNT = 52, FIELD_TEXTURES = 56,
    FIELD_COLOR_COUNT = 60, FIELD_COLORS = 64, FIELD_CONSTANT_VALUES = 72, HEADER_SIZE = 76,
};

std::shared_ptr<const MdlEffectFile> s_archiveFile, s_diskFile;

std::u16string ArtFolder() {
    const char* folder = std::getenv("ArtRoot");
    return folder ? StrFromUtf8(folder) : u"C:\\art\\";
}

// Reads values at any position of the file. Values outside the file are empty, and make the file invalid.
class EffectFileReader {
public:
    explicit EffectFileReader(std::span<const u8> bytes) : m_bytes(bytes) {}

    bool IsValid() const { return m_isValid; }
    void Fail() { m_isValid = false; }

    MsReader GetReader(u64 offset) {
        if (offset > m_bytes.size()) {
            Fail();
            offset = m_bytes.size();
        }
        return MsReader(m_bytes.subspan(size_t(offset)));
    }
    template <typename T>
    std::vector<T> ReadMany(u64 offset, u64 count) {
        // Lists may overlap, but a small file must not use up all memory by repeating the same data.
        constexpr u64 maxCopies = 64;
        m_totalSize += count * sizeof(T);
        if (m_totalSize > maxCopies * m_bytes.size())
            Fail();
        if (!m_isValid)
            return {};
        MsReader in = GetReader(offset);
        std::vector<T> values = in.GetMany<T>(count);
        m_isValid = m_isValid && !in.HasFailed();
        return values;
    }
    u32 ReadWord(u64 offset) {
        const std::vector<u32> word = ReadMany<u32>(offset, 1);
        return word.empty() ? 0 : word[0];
    }
    // Reads the offset at this position, and returns the position that it refers to.
    u64 ResolveOffset(u64 offset) { return offset + u64(s64(s32(ReadWord(offset)))); }
    // Returns the position of an element in a list of offsets. `field` is the position of the offset of the list.
    u64 FindElement(u64 field, u64 index) { return ResolveOffset(ResolveOffset(field) + OFFSET_SIZE * index); }
    template <typename Text>
    Text ReadString(u64 offset) {
        MsReader in = GetReader(offset);
        Text text;
        if constexpr (std::is_same_v<Text, std::string>)
            text = in.GetText();
        else
            text = in.GetTextW();
        m_isValid = m_isValid && !in.HasFailed();
        return text;
    }

private:
    std::span<const u8> m_bytes;
    u64  m_totalSize = 0;
    bool m_isValid = true;
};

class EffectFileParser {
public:
    EffectFileParser(std::span<const u8> bytes, MdlEffectFile& out) : m_file(bytes), m_out(out), m_size(bytes.size()) {}

    bool Run() {
        if (!HasValidHeader())
            return false;
        m_out.hasIds = m_file.ReadWord(FIELD_FLAGS) & 1;
        const u32 effectCount = m_file.ReadWord(FIELD_EFFECT_COUNT),
                  materialCount = m_file.ReadWord(FIELD_MATERIAL_COUNT);
        m_out.keys = m_file.ReadMany<u32>(m_file.ResolveOffset(FIELD_EFFECT_KEYS), effectCount);
        m_textureCount = m_file.ReadWord(FIELD_TEXTURE_COUNT);
        m_colorCount = m_file.ReadWord(FIELD_COLOR_COUNT);
        MakeTextures();
        if (!m_file.IsValid())
            return false;

        for (u64 effect = 0; effect < effectCount && m_file.IsValid(); ++effect)
            m_out.effects.push_back(ReadEffect(m_file.FindElement(FIELD_EFFECT_STAGES, effect)));
        ReadMaterialNames(materialCount);
        if (materialCount == 0)
            return m_file.IsValid();              // such files have no list of replacements
        for (u64 effect = 0; effect < effectCount && m_file.IsValid(); ++effect)
            ReadReplacements(effect, materialCount);
        return m_file.IsValid();
    }

private:
    bool HasValidHeader() {
        constexpr u32 magic = 'A' | 'M' << 8 | 'E' << 16 | 'T' << 24;
        return m_size >= HEADER_SIZE && m_file.ReadWord(FIELD_MAGIC) == magic &&
               m_file.ReadWord(FIELD_VERSION) == VERSION && m_file.ReadWord(FIELD_OFFSET) < m_size;
    }

    void ReadMaterialNames(u32 materialCount) {
        const u64 names = m_file.ResolveOffset(FIELD_MATERIAL_FILES);
        for (u64 i = 0; i < materialCount && m_file.IsValid(); ++i) {
            const u64 name = names + OFFSET_SIZE * i;
            if (m_out.hasIds)
                m_out.materialIds.push_back(m_file.ReadWord(name));
            else
                m_out.materialPaths.push_back(m_file.ReadString<std::u16string>(m_file.ResolveOffset(name)));
        }
    }

    // Reads the effect's replacement for each material that has a program.
    void ReadReplacements(u64 effect, u32 materialCount) {
        const u64 records = m_file.FindElement(FIELD_MATERIAL_EFFECTS, effect);
        auto& replacements = m_out.materials.emplace_back();
        for (u64 i = 0; i < materialCount && m_file.IsValid(); ++i)
            replacements.push_back(ReadMaterial(records + MATERIAL_SIZE * i));
    }

    void MakeTextures() {
        const u64 names = m_file.ResolveOffset(FIELD_TEXTURES);
        for (u64 i = 0; i < m_textureCount && m_file.IsValid(); ++i) {
            const std::u16string name = ReadFileName(names + OFFSET_SIZE * i);
            if (m_file.IsValid())
                m_out.textures.emplace_back(GrTextureCreateFromFile(name.c_str(), 0));
        }
        for (u32 color : m_file.ReadMany<u32>(m_file.ResolveOffset(FIELD_COLORS), m_colorCount))
            m_out.colors.emplace_back(GrTextureCreateSolidDefault(color));
    }

    // Reads a file number, or a path in the art folder.
    std::u16string ReadFileName(u64 offset) {
        if (m_out.hasIds) {
            const u32 id = m_file.ReadWord(offset);
            return id ? std::u16string(FileIdToName(id)) : std::u16string();
        }
        const std::u16string name = m_file.ReadString<std::u16string>(m_file.ResolveOffset(offset));
        char16_t path[OsPathMax] = {};
        if (!name.empty())
            PathJoin(path, ArtFolder().c_str(), name.c_str(), OsPathMax);
        return path;
    }

    // Finds the texture of a stage, which is null for SOURCE_NONE. Returns false if the file doesn't have the texture.
    bool FindStageTexture(u32 source, u32 index, HGrTexture& texture) const {
        texture = nullptr;
        const std::vector<HandlePtr<HGrTexture>>* textures = nullptr;
        switch (source) {
        case SOURCE_NONE: return true;
        case SOURCE_COLOR: textures = &m_out.colors; break;
        case SOURCE_TEXTURE: textures = &m_out.textures; break;
        default: return false;
        }
        if (index >= textures->size())
            return false;
        texture = (*textures)[index].get();
        return true;
    }

    MdlEffect ReadEffect(u64 offset) {
        // The record consists of flags, a count, and the offsets of the lists. Each list has a value for each stage.
        MdlEffect effect;
        effect.flags = m_file.ReadWord(offset);
        const u32 count = m_file.ReadWord(offset + 4);
        const u64 lists = offset + 8;
        constexpr s32 maxTexArray = 7;
        enum { OPERATION, SOURCE, INDEX, FLAGS, TEX_ARRAY, FIELDS };
        std::vector<u32> fields[FIELDS];
        for (u64 i = 0; i < FIELDS; ++i)
            fields[i] = m_file.ReadMany<u32>(m_file.ResolveOffset(lists + OFFSET_SIZE * i), count);
        for (u32 i = 0; i < count && m_file.IsValid(); ++i) {
            HGrTexture texture;
            const bool isValidTexture = FindStageTexture(fields[SOURCE][i], fields[INDEX][i], texture);
            const s32 texArray = s32(fields[TEX_ARRAY][i]);
            if (!isValidTexture || texArray < GR_TEXARRAY_CAMERA_REFLECTION || texArray > maxTexArray) {
                m_file.Fail();
                break;
            }
            effect.stages.push_back(
                {texture, MdlTranslateOp(fields[OPERATION][i]), MdlTranslateStageFlags(fields[FLAGS][i]), texArray});
        }
        return effect;
    }

    // For MDL_EFFECT_CONSTANT, the indices refer to the file's lists of names and values. Otherwise, `valueIndex` is
    // the index of a constant of the material that is replaced.
    MdlEffectConstant ReadConstant(u32 source, u32 nameIndex, u32 valueIndex) {
        MdlEffectConstant constant{source, valueIndex, {}, {}};
        if (source != MDL_EFFECT_CONSTANT)
            return constant;
        constant.name = m_file.ReadString<std::string>(m_file.FindElement(FIELD_CONSTANT_NAMES, nameIndex));
        const u64 values = m_file.ResolveOffset(FIELD_CONSTANT_VALUES);
        const auto value = m_file.ReadMany<f32>(values + sizeof(constant.value) * u64(valueIndex), 4);
        std::copy(value.begin(), value.end(), constant.value);
        return constant;
    }

    // Reads a list of constants: their number, and the offsets of their names, sources and values.
    std::vector<MdlEffectConstant> ReadConstants(u64 offset) {
        const u32 count = m_file.ReadWord(offset);
        const auto names = m_file.ReadMany<u32>(m_file.ResolveOffset(offset + 4), count);
        const auto sources = m_file.ReadMany<u32>(m_file.ResolveOffset(offset + 8), count);
        const auto values = m_file.ReadMany<u32>(m_file.ResolveOffset(offset + 12), count);
        std::vector<MdlEffectConstant> constants;
        for (u32 i = 0; i < count && m_file.IsValid(); ++i)
            constants.push_back(ReadConstant(sources[i], names[i], values[i]));
        return constants;
    }

    // Reads a list of textures: their number, and the offsets of their sources and indices.
    std::vector<MdlEffectTexture> ReadTextures(u64 offset) {
        const u32 count = m_file.ReadWord(offset);
        const auto sources = m_file.ReadMany<u32>(m_file.ResolveOffset(offset + 4), count);
        const auto indices = m_file.ReadMany<u32>(m_file.ResolveOffset(offset + 8), count);
        std::vector<MdlEffectTexture> textures;
        for (u32 i = 0; i < count && m_file.IsValid(); ++i) {
            if (sources[i] == MDL_EFFECT_TEXTURE && indices[i] >= m_out.textures.size())
                m_file.Fail();
            textures.push_back({sources[i], indices[i]});
        }
        return textures;
    }

    // Reads a record that replaces a material: its program, textures and constants.
    MdlEffectMaterial ReadMaterial(u64 offset) {
        MdlEffectMaterial material;
        material.program = ReadFileName(offset);
        material.textures = ReadTextures(offset + 4);
        material.constants = ReadConstants(offset + 16);
        return material;
    }

    EffectFileReader m_file;
    MdlEffectFile& m_out;
    const size_t m_size;
    u32 m_textureCount = 0, m_colorCount = 0;
};

// Replaces `out` with the contents of an effects file, if they are valid.
void Load(const char16_t* name, std::shared_ptr<const MdlEffectFile>& out) {
    auto effects = std::make_shared<MdlEffectFile>();
    HandlePtr<HFile> file(FileOpen(name, ExeFileLoad | ExeFileShared));
    bool isValid = false;
    if (file) {
        u32 size = 0;
        void* data = FileLoad(file.get(), &size);
        isValid = EffectFileParser({static_cast<const u8*>(data), size}, *effects).Run();
        FileFreeLoaded(file.get(), data);
    }
    if (isValid)
        out = std::move(effects);
    else
        LogPrintf(LOG_ERROR, "ModelEffectsInitialize() failed on file '%S'", FileNameForLog(name));
}

u32 FindIndex(const MdlEffectFile& file, u32 key) {
    return u32(std::lower_bound(file.keys.begin(), file.keys.end(), key) - file.keys.begin());
}

// Returns the path of a program as the effects file lists it: relative to the art folder, and in lower case.
std::u16string GetRelativePath(const std::u16string& modelName, const char16_t* programName) {
    char16_t path[OsPathMax], key[OsPathMax];
    OsPathGetFull(path, MdlResolveName(modelName, programName).c_str(), OsPathMax);
    if (!OsPathMakeRelative(key, OsPathFromIsFolder, ArtFolder().c_str(), 0, path, OsPathMax) || StrLenW(key) < 2) {
        LogPrintf(LOG_PERF, "unable to create effect key for model %S", FileNameForLog(modelName.c_str()));
        return {};
    }
    StrLowerW(key, OsPathMax);
    return key + 2;                               // skips ".\"
}

// Returns the index of a material with this program, or the number of materials if there is none.
size_t FindMaterialIndex(const MdlEffectFile& file, const std::u16string& modelName, const char16_t* programName) {
    if (!file.hasIds) {
        const std::u16string path = GetRelativePath(modelName, programName);
        return size_t(std::find(file.materialPaths.begin(), file.materialPaths.end(), path) -
                      file.materialPaths.begin());
    }
    const u32 id = FileNameToId(programName);
    const auto found = std::lower_bound(file.materialIds.begin(), file.materialIds.end(), id);
    const bool exists = found != file.materialIds.end() && *found == id;
    return exists ? size_t(found - file.materialIds.begin()) : file.materialIds.size();
}

}  // namespace

void ModelEffectsLoadDefault(u32 fileId, const char16_t* path) {
    // Loads the archive's file as soon as it has been downloaded.
    static MissingFiles missing([](u32 arrived) { Load(FileIdToName(arrived), s_archiveFile); });
    MdlEffectsRelease();
    missing.Clear();
    if (fileId) {
        if (FileArchiveHasStream(nullptr, fileId, 0))
            Load(FileIdToName(fileId), s_archiveFile);
        else
            missing.Add(fileId);
    }
    if (path)
        Load(path, s_diskFile);
}

void MdlEffectsRelease() {
    MdlMaterialCacheFlush();                      // unused material sets refer to the effects
    s_archiveFile.reset();
    s_diskFile.reset();
}

std::shared_ptr<const MdlEffectFile> MdlEffectsGet(bool forDisk) { return forDisk ? s_diskFile : s_archiveFile; }

const MdlEffect* MdlEffectFind(const MdlEffectFile* file, u32 key) {
    if (!file)
        return nullptr;
    const u32 index = FindIndex(*file, key);
    if (index < file->keys.size() && file->keys[index] == key)
        return &file->effects[index];
    LogPrintfOnce(LOG_PERF, __FILE_NAME__, __LINE__, "no effect found for 0x%x", key);
    return nullptr;
}

const MdlEffectMaterial* MdlEffectFindMaterial(const MdlEffectFile* file, u32 key, const std::u16string& modelName,
                                               const char16_t* programName) {
    if (!MdlEffectFind(file, key) || file->materials.empty())
        return nullptr;
    const size_t material = FindMaterialIndex(*file, modelName, programName);
    const auto& effectMaterials = file->materials[FindIndex(*file, key)];
    if (material < effectMaterials.size() && !effectMaterials[material].program.empty())
        return &effectMaterials[material];
    LogPrintfOnce(LOG_PERF, __FILE_NAME__, __LINE__, "binary material '%S' lacks effect entry for 0x%x",
                  FileNameForLog(programName), key);
    return nullptr;
}

HGrTexture MdlEffectGetTexture(const MdlEffectFile* file, u32 index) { return file->textures[index].get(); }
