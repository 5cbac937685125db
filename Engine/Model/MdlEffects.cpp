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

// The model-effects file. All words are little-endian. An offset counts from the place where it stands, and a list of
// offsets has one for each entry, each counted from its own place.
//
//      0  "AMET", version 1, an offset inside the file, flags (bit 0: files are named by their numbers, else by paths
//         below the art folder)
//     16  effects: count, offset of their keys (four effect ids each, ascending), unused, offset of their stage lists
//     32  materials with programs: count, offset of their files (ascending), offset of a list of what replaces them
//         for each effect, unused
//     48  offset of the names of shader constants
//     52  textures: count, offset
//     60  colours: count, offset
//     68  unused, offset of the values of shader constants (16 bytes each)

struct MdlEffectFile {
    bool hasIds;
    std::vector<u32> keys;
    std::vector<MdlEffect> effects;                             // for each key
    std::vector<u32> materialIds;
    std::vector<std::u16string> materialPaths;
    std::vector<std::vector<MdlEffectMaterial>> materials;      // for each key and material
    std::vector<HandlePtr<HGrTexture>> textures, colors;
};

namespace {

constexpr u32 VERSION = 1;
constexpr size_t HEADER = 76;
constexpr u32 NOTHING_BUT_COLOR = 2;              // kind of a stage's texture

std::shared_ptr<const MdlEffectFile> s_archiveFile, s_diskFile;

std::u16string ArtFolder() {
    const char* folder = std::getenv("ArtRoot");
    return folder ? StrFromUtf8(folder) : u"C:\\art\\";
}

// The pieces of the file; whatever lies outside of it reads as empty and is noted.
class Image {
public:
    explicit Image(std::span<const u8> bytes) : m_bytes(bytes) {}

    bool IsGood() const { return m_isGood; }
    void Fail() { m_isGood = false; }

    MsReader At(u64 offset) {
        if (offset > m_bytes.size()) {
            Fail();
            offset = m_bytes.size();
        }
        return MsReader(m_bytes.subspan(size_t(offset)));
    }
    template <typename T>
    std::vector<T> Many(u64 offset, u64 count) {
        // Pieces may lie over each other, but not so often that a small file fills the memory.
        constexpr u64 mostCopies = 64;
        m_copied += count * sizeof(T);
        if (m_copied > mostCopies * m_bytes.size())
            Fail();
        if (!m_isGood)
            return {};
        MsReader in = At(offset);
        std::vector<T> values = in.GetMany<T>(count);
        m_isGood = m_isGood && !in.HasFailed();
        return values;
    }
    u32 Word(u64 offset) {
        const std::vector<u32> word = Many<u32>(offset, 1);
        return word.empty() ? 0 : word[0];
    }
    // Where the offset at this place leads.
    u64 Follow(u64 offset) { return offset + u64(s64(s32(Word(offset)))); }
    template <typename Text>
    Text String(u64 offset) {
        MsReader in = At(offset);
        Text text;
        if constexpr (std::is_same_v<Text, std::string>)
            text = in.GetText();
        else
            text = in.GetTextW();
        m_isGood = m_isGood && !in.HasFailed();
        return text;
    }

private:
    std::span<const u8> m_bytes;
    u64  m_copied = 0;
    bool m_isGood = true;
};

class Parser {
public:
    Parser(std::span<const u8> bytes, MdlEffectFile& out) : m_image(bytes), m_out(out), m_size(bytes.size()) {}

    bool Run() {
        if (m_size < HEADER || m_image.Word(0) != u32('A' | 'M' << 8 | 'E' << 16 | 'T' << 24) ||
            m_image.Word(4) != VERSION || m_image.Word(8) >= m_size)
            return false;
        m_out.hasIds = m_image.Word(12) & 1;
        const u32 effects = m_image.Word(16), materials = m_image.Word(32);
        m_out.keys = m_image.Many<u32>(m_image.Follow(20), effects);
        m_textureCount = m_image.Word(52);
        m_colorCount = m_image.Word(60);
        MakeTextures();
        if (!m_image.IsGood())
            return false;
        for (u64 i = 0; i < effects && m_image.IsGood(); ++i)
            m_out.effects.push_back(ReadEffect(m_image.Follow(m_image.Follow(28) + 4 * i)));

        const u64 names = m_image.Follow(36);
        for (u64 k = 0; k < materials && m_image.IsGood(); ++k)
            if (m_out.hasIds)
                m_out.materialIds.push_back(m_image.Word(names + 4 * k));
            else
                m_out.materialPaths.push_back(m_image.String<std::u16string>(m_image.Follow(names + 4 * k)));
        for (u64 i = 0; i < effects && materials && m_image.IsGood(); ++i) {
            const u64 entries = m_image.Follow(m_image.Follow(40) + 4 * i);
            auto& list = m_out.materials.emplace_back();
            for (u64 k = 0; k < materials && m_image.IsGood(); ++k)
                list.push_back(ReadMaterial(entries + 32 * k));
        }
        return m_image.IsGood();
    }

private:
    void MakeTextures() {
        const u64 names = m_image.Follow(56);
        for (u64 i = 0; i < m_textureCount && m_image.IsGood(); ++i) {
            const std::u16string name = NameAt(names + 4 * i);
            if (m_image.IsGood())
                m_out.textures.emplace_back(GrTextureCreateFromFile(name.c_str(), 0));
        }
        for (u32 color : m_image.Many<u32>(m_image.Follow(64), m_colorCount))
            m_out.colors.emplace_back(GrTextureCreateSolidDefault(color));
    }

    // A file's number, or its path below the art folder.
    std::u16string NameAt(u64 offset) {
        if (m_out.hasIds) {
            const u32 id = m_image.Word(offset);
            return id ? std::u16string(FileIdToName(id)) : std::u16string();
        }
        const std::u16string name = m_image.String<std::u16string>(m_image.Follow(offset));
        char16_t path[OsPathMax] = {};
        if (!name.empty())
            PathJoin(path, ArtFolder().c_str(), name.c_str(), OsPathMax);
        return path;
    }

    MdlEffect ReadEffect(u64 at) {
        MdlEffect effect;
        effect.flags = m_image.Word(at);
        const u32 count = m_image.Word(at + 4);
        std::vector<u32> fields[5];               // operation, kind of texture, its index, flags, coordinates
        for (u64 i = 0; i < std::size(fields); ++i)
            fields[i] = m_image.Many<u32>(m_image.Follow(at + 8 + 4 * i), count);
        for (u32 i = 0; i < count && m_image.IsGood(); ++i) {
            const u32 kind = fields[1][i], index = fields[2][i];
            const std::vector<HandlePtr<HGrTexture>>& textures =
                kind == MDL_EFFECT_TEXTURE ? m_out.textures : m_out.colors;
            const s32 texArray = s32(fields[4][i]);
            if (kind > NOTHING_BUT_COLOR || (kind != NOTHING_BUT_COLOR && index >= textures.size()) ||
                texArray < GR_TEXARRAY_CAMERA_REFLECTION || texArray > 7) {
                m_image.Fail();
                break;
            }
            effect.stages.push_back({kind == NOTHING_BUT_COLOR ? nullptr : textures[index].get(),
                                     MdlTranslateOp(fields[0][i]), MdlTranslateStageFlags(fields[3][i]), texArray});
        }
        return effect;
    }

    MdlEffectMaterial ReadMaterial(u64 at) {
        MdlEffectMaterial material;
        material.program = NameAt(at);
        const u32 textures = m_image.Word(at + 4), constants = m_image.Word(at + 16);
        const auto kinds = m_image.Many<u32>(m_image.Follow(at + 8), textures);
        const auto indexes = m_image.Many<u32>(m_image.Follow(at + 12), textures);
        for (u32 i = 0; i < textures && m_image.IsGood(); ++i) {
            if (kinds[i] == MDL_EFFECT_TEXTURE && indexes[i] >= m_out.textures.size())
                m_image.Fail();
            material.textures.push_back({kinds[i], indexes[i]});
        }
        const auto names = m_image.Many<u32>(m_image.Follow(at + 20), constants);
        const auto constantKinds = m_image.Many<u32>(m_image.Follow(at + 24), constants);
        const auto values = m_image.Many<u32>(m_image.Follow(at + 28), constants);
        for (u32 i = 0; i < constants && m_image.IsGood(); ++i) {
            MdlEffectConstant constant{constantKinds[i], values[i], {}, {}};
            if (constant.source == MDL_EFFECT_CONSTANT) {
                constant.name = m_image.String<std::string>(m_image.Follow(m_image.Follow(48) + 4 * u64(names[i])));
                const auto value = m_image.Many<f32>(m_image.Follow(72) + 16 * u64(values[i]), 4);
                std::copy(value.begin(), value.end(), constant.value);
            }
            material.constants.push_back(std::move(constant));
        }
        return material;
    }

    Image m_image;
    MdlEffectFile& m_out;
    const size_t m_size;
    u32 m_textureCount = 0, m_colorCount = 0;
};

void Load(const char16_t* name, std::shared_ptr<const MdlEffectFile>& out) {
    auto effects = std::make_shared<MdlEffectFile>();
    HandlePtr<HFile> file(FileOpen(name, ExeFileLoad | ExeFileShared));
    bool isGood = false;
    if (file) {
        u32 size = 0;
        void* data = FileLoad(file.get(), &size);
        isGood = Parser({static_cast<const u8*>(data), size}, *effects).Run();
        FileFreeLoaded(file.get(), data);
    }
    if (isGood)
        out = std::move(effects);
    else
        LogPrintf(LOG_ERROR, "ModelEffectsInitialize() failed on file '%S'", FileNameForLog(name));
}

u32 IndexOf(const MdlEffectFile& file, u32 key) {
    return u32(std::lower_bound(file.keys.begin(), file.keys.end(), key) - file.keys.begin());
}

// A program of a model on disk as the effects file names it: below the art folder, in lower case.
std::u16string PathKey(const std::u16string& modelName, const char16_t* programName) {
    char16_t path[OsPathMax], key[OsPathMax];
    OsPathGetFull(path, MdlResolveName(modelName, programName).c_str(), OsPathMax);
    if (!OsPathMakeRelative(key, OsPathFromIsFolder, ArtFolder().c_str(), 0, path, OsPathMax) || StrLenW(key) < 2) {
        LogPrintf(LOG_PERF, "unable to create effect key for model %s", FileNameForLog(modelName.c_str()));
        return {};
    }
    StrLowerW(key, OsPathMax);
    return key + 2;                               // behind ".\"
}

}  // namespace

void ModelEffectsLoadDefault(u32 fileId, const char16_t* path) {
    static MissingFiles missing([](u32 arrived) { Load(FileIdToName(arrived), s_archiveFile); });
    MdlEffectsRelease();
    missing.Clear();
    if (fileId && FileArchiveHasStream(nullptr, fileId, 0))
        Load(FileIdToName(fileId), s_archiveFile);
    else
        missing.Add(fileId);
    if (path)
        Load(path, s_diskFile);
}

void MdlEffectsRelease() {
    MdlMaterialCacheFlush();                      // idle materials remember what made them
    s_archiveFile.reset();
    s_diskFile.reset();
}

std::shared_ptr<const MdlEffectFile> MdlEffectsGet(bool forDisk) { return forDisk ? s_diskFile : s_archiveFile; }

const MdlEffect* MdlEffectFind(const MdlEffectFile* file, u32 key) {
    if (!file)
        return nullptr;
    const u32 index = IndexOf(*file, key);
    if (index < file->keys.size() && file->keys[index] == key)
        return &file->effects[index];
    LogPrintfOnce(LOG_PERF, __FILE_NAME__, __LINE__, "no effect found for 0x%x", key);
    return nullptr;
}

const MdlEffectMaterial* MdlEffectFindMaterial(const MdlEffectFile* file, u32 key, const std::u16string& modelName,
                                               const char16_t* programName) {
    if (!MdlEffectFind(file, key) || file->materials.empty())
        return nullptr;
    size_t material = ~size_t(0);
    if (file->hasIds) {
        const auto at =
            std::lower_bound(file->materialIds.begin(), file->materialIds.end(), FileNameToId(programName));
        if (at != file->materialIds.end() && *at == FileNameToId(programName))
            material = size_t(at - file->materialIds.begin());
    } else {
        const std::u16string path = PathKey(modelName, programName);
        const auto at = std::find(file->materialPaths.begin(), file->materialPaths.end(), path);
        if (at != file->materialPaths.end())
            material = size_t(at - file->materialPaths.begin());
    }
    const auto& entries = file->materials[IndexOf(*file, key)];
    if (material < entries.size() && !entries[material].program.empty())
        return &entries[material];
    LogPrintfOnce(LOG_PERF, __FILE_NAME__, __LINE__, "binary material '%S' lacks effect entry for 0x%x",
                  FileNameForLog(programName), key);
    return nullptr;
}

HGrTexture MdlEffectGetTexture(const MdlEffectFile* file, u32 index) { return file->textures[index].get(); }
