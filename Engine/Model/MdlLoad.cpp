#include "Engine/Model/MdlLoad.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Time.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlAhead.h"
#include "Engine/Model/MdlBloat.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlTexInt.h"
#include "Engine/Services/MsReader.h"

#include <cmath>

// ---- The records and their cache ----

bool MdlIsInArchive(u32 fileId) {
    return FileArchiveHasStream(nullptr, fileId, MDL_STREAM_PACKED) ||
           FileArchiveHasStream(nullptr, fileId, MDL_STREAM_BLOATED_MODEL);
}

namespace {

using Cache = THash<MdlShared, &MdlShared::name, &MdlShared::cacheLink>;
Cache s_geometries, s_definitions;
TList<MdlShared, &MdlShared::expiryLink> s_unused;              // the longest unused first
constexpr u32 KEPT_MS = 1000;
MissingFiles& Missing();

template <typename T>
T* FindOrMake(Cache& cache, const char16_t* name, bool& isEmpty) {
    if (MdlShared* found = cache.Find(name)) {
        isEmpty = found->pendingFileId && MdlIsInArchive(found->pendingFileId);
        return static_cast<T*>(found);
    }
    isEmpty = true;
    T* made = new T(name);
    cache.Add(made);
    return made;
}

}  // namespace

MdlShared::~MdlShared() {
    ASSERT(refCount == 0);
    cacheLink.Unlink();
    if (pendingFileId && !MdlIsCached(name.c_str(), MDL_WANT_GEOMETRY) &&
        !MdlIsCached(name.c_str(), MDL_WANT_DEFINITION))
        Missing().Remove(pendingFileId);
}

void MdlShared::AddRef() {
    expiryLink.Unlink();
    ++refCount;
}

void MdlShared::Release() {
    ASSERT(refCount > 0);
    if (--refCount)
        return;
    expiryMs = TimeGetMs() + KEPT_MS;
    s_unused.AddTail(this);
}

void MdlPurgeExpired() {
    while (!s_unused.IsEmpty() && s32(TimeGetMs() - s_unused.Head()->expiryMs) > 0)
        delete s_unused.Head();
}

void MdlPurgeAll() {
    while (!s_unused.IsEmpty())                   // a definition leaves its animation files behind
        delete s_unused.Head();
}

ModelGeometry::ModelGeometry(const char16_t* fileName) : MdlShared(fileName) {}
ModelGeometry::~ModelGeometry() = default;

void ModelGeometry::Clear() {
    materialSets.clear();
    static_cast<MdlGeometryContent&>(*this) = {};
    for (auto& level : levels)
        level.clear();
    collisionGeosets.clear();
    textures.clear();
    mipTextures.clear();
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot) {
        blitTextures[slot].reset();
        companions[slot].reset();
    }
}

const MdlSequence* MdlRepertoire::Find(u32 id, u32 variant) const {
    const auto at = std::ranges::lower_bound(sequences, std::pair(id, variant), {},
                                             [](const MdlSequence& s) { return std::pair(s.id, s.variant); });
    return at != sequences.end() && at->id == id && at->variant == variant ? &*at : nullptr;
}

ModelDefinition::ModelDefinition(const char16_t* fileName) : MdlShared(fileName) {
    static const auto noFile = std::make_shared<const MdlDefinitionFile>();
    static const auto nothing = std::make_shared<const MdlRepertoire>();
    file = noFile;
    repertoire = nothing;
}

bool ModelDefinition::IsLoading() const { return isLoading || (!HasSequences() && repertoire->isLoading); }

MdlRef<ModelDefinition> ModelDefinition::Clone() const {
    MdlRef<ModelDefinition> clone = new ModelDefinition(name.c_str());
    clone->CopyFrom(*this);
    return clone;
}

void ModelDefinition::CopyFrom(const ModelDefinition& other) {
    file = other.file;
    repertoire = other.repertoire;
    flags = other.flags;
    ResetSkeleton();
}

void ModelDefinition::ResetSkeleton() { skeleton = file->skeleton; }

// ---- Names ----

std::u16string MdlFileIdToName(u32 fileId) {
    return FileIsId(fileId) ? std::u16string(FileIdToName(fileId)) : std::u16string();
}

std::u16string MdlResolveName(const std::u16string& from, const char16_t* name) {
    if (FileNameToId(name) || FileNameToId(from.c_str()) || !OsPathIsRelative(name))
        return name;
    char16_t folder[OsPathMax], path[OsPathMax];
    PathGetDir(folder, from.c_str(), OsPathMax);
    PathJoin(path, folder, name, OsPathMax);
    return path;
}

std::vector<std::u16string> MdlReadNames(std::span<const u8> chunk) {
    MsReader in(chunk);
    std::vector<std::u16string> names;
    const u32 count = in.Get<u32>();
    for (u32 i = 0; i < count && !in.HasFailed(); ++i)
        names.push_back(in.GetTextW());
    if (in.HasFailed())
        names.clear();
    return names;
}

// ---- Loading ----

namespace {

void OnArrival(u32 fileId);
MissingFiles& Missing() {
    static auto* missing = new MissingFiles(OnArrival);
    return *missing;
}

void LogFailure(const std::u16string& name, u32 result) {
    LogPrintf(LOG_ERROR, "Model: load failed on '%S' (%u)", FileNameForLog(name.c_str()), result);
}

MdlResult ReadDefinitionFile(HRiff riff, MdlDefinitionFile& out) {
    out.soundNames = MdlReadNames(MdlChunkData(riff, MDL_SOUNDS).Bytes());
    out.animationNames = MdlReadNames(MdlChunkData(riff, MDL_ANIMATIONS).Bytes());
    out.effectNames = MdlReadNames(MdlChunkData(riff, MDL_EFFECTS).Bytes());
    const MdlResult result = MdlReadDefinition(MdlChunkData(riff, MDL_DEFINITION).Bytes(), out);
    MdlReadPendingSounds(MdlChunkData(riff, MDL_PENDING_SOUNDS).Bytes(), out);
    return result;
}

// False when there is nothing to expand.
bool Expand(u32 fileId) {
    const HandlePtr<HFile> packed(fileId ? FileOpenInArchive(nullptr, fileId, MDL_STREAM_PACKED, ExeFileLoad)
                                         : nullptr);
    if (!packed)
        return false;
    const MdlFileData data(packed.get());
    if (data.size)
        MdlBloat(fileId, data.size, data.data);
    return data.size != 0;
}

// A file's stream of expanded chunks
class ExpandedFile {
public:
    explicit ExpandedFile(const char16_t* name) {
        const u32 id = FileNameToId(name);
        m_isMissing = id && !MdlIsInArchive(id);  // asked first: it may come while it is looked for
        u32 error = 0;
        m_file.reset(MdlOpenStream(name, MDL_STREAM_BLOATED_MODEL, &error));
        if (!m_file) {
            LogPrintf(LOG_ERROR, "Model: file '%S' could not be opened (%u)", FileNameForLog(name), error);
            return;
        }
        m_isMissing = false;
        m_data.emplace(m_file.get());
        const u8 version = RiffGetVersion(m_data->size, m_data->data);
        if (version == 2 || version == 5)
            m_riff.reset(RiffOpen(RiffInPlace, m_data->size, m_data->data));
        else
            LogPrintf(LOG_ERROR, "Model: invalid model file '%S'", FileNameForLog(name));
    }
    HRiff Riff() const { return m_riff.get(); }
    bool IsMissing() const { return m_isMissing; }              // from the archive: it may still come
    bool IsDamaged() const { return m_file && !m_riff; }

private:
    bool m_isMissing = false;
    HandlePtr<HFile> m_file;
    std::optional<MdlFileData> m_data;
    HandlePtr<HRiff> m_riff;
};

// A picture is no gain over a few triangles, or over something flat.
bool IsWorthAnImpostor(const ModelGeometry& geometry, const ModelDefinition& definition) {
    const ModelFileVector& size = definition.file->vectors[0];
    if (std::fabs(size.top - size.bottom) < 2)
        return false;
    size_t indices = 0;
    for (const MdlGeoset& geoset : geometry.geosets)
        indices += geoset.LevelIndices(2).size();
    return indices >= 300 || geometry.PartCount() >= 2;
}

// False when some of what is wanted can't be read, though the file is there.
bool ReadExpanded(const char16_t* name, u32 wanted, MdlFileContent& out) {
    const ExpandedFile file(name);
    out = {.isMissing = file.IsMissing()};
    if (!file.Riff())
        return !file.IsDamaged();
    bool isWhole = true;
    const auto check = [&](MdlResult result, auto& content) {
        if (result == MDL_OK)
            return;
        LogFailure(name, result);
        content.reset();
        isWhole = false;
    };
    if (wanted & MDL_WANT_DEFINITION) {
        out.definition = std::make_shared<MdlDefinitionFile>();
        check(ReadDefinitionFile(file.Riff(), *out.definition), out.definition);
    }
    if (wanted & MDL_WANT_GEOMETRY) {
        MdlGeometryContent& geometry = out.geometry.emplace();
        geometry.textureNames = MdlReadNames(MdlChunkData(file.Riff(), MDL_TEXTURES).Bytes());
        geometry.programNames = MdlReadNames(MdlChunkData(file.Riff(), MDL_PROGRAMS).Bytes());
        const MdlResult result = MdlReadGeometry(MdlChunkData(file.Riff(), MDL_GEOMETRY).Bytes(), geometry);
        if (!FileNameToId(name))
            geometry.flags |= MDL_GEO_FROM_DISK;
        check(result, out.geometry);
    }
    return isWhole;
}

// What has been read ahead, while it is shown
struct FileRead { u32 id; MdlFileContent content; };
std::optional<FileRead> s_read;

// Reads a file into records that are empty. Either may be null. soon: MDL_WANT_SOON or 0.
void Fill(const char16_t* name, ModelGeometry* geometry, ModelDefinition* definition, u32 soon) {
    if (!geometry && !definition)
        return;
    const u32 id = FileNameToId(name);
    MdlFileContent content;
    const bool isRead = s_read && s_read->id == id;
    const bool isComing = !isRead && id && soon && MdlAheadIsEnabled() && MdlIsInArchive(id);
    if (isRead)
        content = std::move(std::exchange(s_read, {})->content);
    else if (isComing)
        MdlAheadRequestFile(id);
    else
        content = MdlReadFile(name, (geometry ? MDL_WANT_GEOMETRY : 0u) | (definition ? MDL_WANT_DEFINITION : 0u));
    for (MdlShared* record : {static_cast<MdlShared*>(geometry), static_cast<MdlShared*>(definition)})
        if (record) {
            record->pendingFileId = isComing || content.isMissing ? id : 0;
            record->isLoading = isComing;
        }
    if (content.isMissing)
        Missing().Add(id);

    if (definition && content.definition) {
        definition->file = content.definition;
        definition->flags = content.definition->flags;
        definition->ResetSkeleton();
    }
    if (geometry && content.geometry)
        static_cast<MdlGeometryContent&>(*geometry) = std::move(*content.geometry);
    if (geometry && definition && !geometry->geosets.empty() && !IsWorthAnImpostor(*geometry, *definition))
        definition->flags &= ~MDL_DEF_IMPOSTOR;
}

MdlLoaded LoadRecords(const char16_t* name, u32 wanted) {
    bool needsGeometry = false, needsDefinition = false;
    MdlLoaded out;
    if (wanted & MDL_WANT_GEOMETRY)
        out.geometry = FindOrMake<ModelGeometry>(s_geometries, name, needsGeometry);
    if (wanted & MDL_WANT_DEFINITION)
        out.definition = FindOrMake<ModelDefinition>(s_definitions, name, needsDefinition);
    Fill(name, needsGeometry ? out.geometry.Get() : nullptr, needsDefinition ? out.definition.Get() : nullptr,
         wanted & MDL_WANT_ASYNC);
    return out;
}

// The animation files that a file lists, and those that they list. One that is missing is among them, still empty.
void AddLenders(const ModelDefinition& borrower, const ModelDefinition& from, u32 soon, MdlRepertoire& out) {
    constexpr size_t most = 255;
    for (const std::u16string& listed : from.file->animationNames) {
        const std::u16string name = MdlResolveName(from.name, listed.c_str());
        const MdlRef<ModelDefinition> lender = LoadRecords(name.c_str(), MDL_WANT_DEFINITION | soon).definition;
        const MdlDefinitionFile &file = *lender->file, &own = *borrower.file;
        const auto isLender = [&](const auto& known) { return known.Get() == lender.Get(); };
        if (out.animationFiles.size() == most || std::ranges::any_of(out.animationFiles, isLender))
            continue;
        const char* mismatch =
            MdlFindMismatch(file, borrower.name, own.signature, own.boneKeys.size(), own.visSignature);
        if (mismatch && !lender->pendingFileId) {
            LogPrintf(LOG_ERROR, "Model: '%S' can't play what '%S' has: %s", FileNameForLog(borrower.name.c_str()),
                      FileNameForLog(name.c_str()), mismatch);
            continue;
        }
        out.animationFiles.push_back(lender);
        AddLenders(borrower, *lender, soon, out);
    }
}

// Gathers what a model can play. The first time it waits for files that are being read, but never for missing ones.
void Join(ModelDefinition& definition, u32 soon) {
    static u32 s_count;
    auto joined = std::make_shared<MdlRepertoire>();
    joined->id = ++s_count;
    AddLenders(definition, definition, soon, *joined);
    std::vector<const std::vector<MdlSequence>*> lists = {&definition.file->sequences};
    for (const auto& lender : joined->animationFiles) {
        lists.push_back(&lender->file->sequences);
        joined->hasPendingFiles |= lender->pendingFileId != 0;
        joined->isLoading |= lender->isLoading;
    }
    if (definition.HasSequences() || !joined->isLoading)
        joined->sequences = MdlJoinSequences(lists);
    for (MdlSequence& sequence : joined->sequences) {
        const ModelDefinition& from =
            sequence.animationFile ? *joined->animationFiles[sequence.animationFile - 1] : definition;
        const auto events = std::span(from.file->events).subspan(sequence.firstEvent, sequence.eventCount);
        sequence.firstEvent = u32(joined->events.size());
        joined->events.insert(joined->events.end(), events.begin(), events.end());
    }
    definition.repertoire = std::move(joined);
}

void OnArrival(u32 fileId) {
    const std::u16string name = MdlFileIdToName(fileId);
    const auto find = [&](Cache& cache) {
        MdlShared* found = cache.Find(name.c_str());
        return found && found->pendingFileId == fileId ? found : nullptr;
    };
    const MdlRef<ModelGeometry> geometry(static_cast<ModelGeometry*>(find(s_geometries)));
    const MdlRef<ModelDefinition> definition(static_cast<ModelDefinition*>(find(s_definitions)));
    Fill(name.c_str(), geometry.Get(), definition.Get(), MDL_WANT_ASYNC);

    const MdlShared* come = s_definitions.Find(name.c_str());
    std::vector<MdlRef<ModelDefinition>> changed;
    for (MdlShared& record : s_definitions) {
        auto& model = static_cast<ModelDefinition&>(record);
        const auto hasCome = [&](const auto& lender) { return lender.Get() == come; };
        if (come && !come->isLoading &&
            (&record == come || std::ranges::any_of(model.repertoire->animationFiles, hasCome)))
            changed.emplace_back(&model);
    }
    for (const auto& model : changed)
        Join(*model, MDL_WANT_ASYNC);
    MdlCompleteModels();
}

}  // namespace

MdlFileContent MdlReadFile(const char16_t* name, u32 wanted) {
    MdlFileContent content;
    if (!ReadExpanded(name, wanted, content)) {
        // It is damaged, or an older version of the program has expanded it.
        LogPrintf(LOG_PERF, "Model: rebloating '%S'", FileNameForLog(name));
        if (Expand(FileNameToId(name)))
            ReadExpanded(name, wanted, content);
    }
    return content;
}

void ModelFinishLoading() {
    constexpr u32 mostMs = 4;                     // of a frame
    const u32 start = TimeGetRealMs();
    u32 fileId;
    for (MdlFileContent content; TimeGetRealMs() - start < mostMs && MdlAheadTakeFile(fileId, content);) {
        s_read = {fileId, std::move(content)};
        OnArrival(fileId);
        s_read.reset();
    }
}

void ModelEnableAsyncLoading(bool on) {
    for (u32 fileId : MdlAheadSetEnabled(on)) {                 // it is read in the next frames
        Missing().Add(fileId);
        FileMarkArrived(fileId);
    }
}

bool MdlIsCached(const char16_t* name, MdlWanted kind) {
    return (kind == MDL_WANT_GEOMETRY ? s_geometries : s_definitions).Find(name) != nullptr;
}

MdlLoaded MdlLoadModelFile(const char16_t* name, u32 wanted) {
    MdlLoaded out = LoadRecords(name, wanted);
    if (out.definition && !out.definition->HasSequences())      // those that come later are joined when they do
        Join(*out.definition, wanted & MDL_WANT_ASYNC);
    return out;
}

HFile MdlOpenStream(const char16_t* name, MdlStream stream, u32* error) {
    const u32 id = FileNameToId(name);
    if (!id)
        return FileOpen(name, ExeFileLoad | ExeFileShared, error);
    HFile file = FileOpenInArchive(nullptr, id, stream, ExeFileLoad, error);
    return file || !Expand(id) ? file : FileOpenInArchive(nullptr, id, stream, ExeFileLoad, error);
}

HGrTexture MdlLoadUiImage(u32 fileId, MdlStream stream, u32 textureFlags) {
    const bool isThere = FileArchiveHasStream(nullptr, fileId, stream) ||
                         (MdlBloatUiImages(fileId) && FileArchiveHasStream(nullptr, fileId, stream));
    return isThere ? GrTextureCreateFromFile(FileIdToNameEx(fileId, stream), textureFlags) : nullptr;
}
