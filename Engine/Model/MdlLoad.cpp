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
TList<MdlShared, &MdlShared::expiryLink> s_unused;              // in the order in which they became unused
constexpr u32 CACHE_TIME_MS = 1000;
MissingFiles& GetMissingFiles();

// Returns a record from the cache, or a new one. `needsContents` receives whether its file has to be read now: this is
// the case for new records, and for those whose missing file has arrived.
template <typename T>
T* FindOrCreateRecord(Cache& cache, const char16_t* name, bool& needsContents) {
    if (MdlShared* found = cache.Find(name)) {
        needsContents = found->pendingFileId && MdlIsInArchive(found->pendingFileId);
        return static_cast<T*>(found);
    }
    needsContents = true;
    T* record = new T(name);
    cache.Add(record);
    return record;
}

}  // namespace

MdlShared::~MdlShared() {
    ASSERT(refCount == 0);
    cacheLink.Unlink();
    if (pendingFileId && !MdlIsCached(name.c_str(), MDL_WANT_GEOMETRY) &&
        !MdlIsCached(name.c_str(), MDL_WANT_DEFINITION))
        GetMissingFiles().Remove(pendingFileId);
}

void MdlShared::AddRef() {
    expiryLink.Unlink();
    ++refCount;
}

void MdlShared::Release() {
    ASSERT(refCount > 0);
    if (--refCount)
        return;
    expiryMs = TimeGetMs() + CACHE_TIME_MS;
    s_unused.AddTail(this);
}

void MdlPurgeExpired() {
    while (!s_unused.IsEmpty() && s32(TimeGetMs() - s_unused.Head()->expiryMs) > 0)
        delete s_unused.Head();
}

void MdlPurgeAll() {
    while (!s_unused.IsEmpty())                   // deleting a definition can add its animation files to the list
        delete s_unused.Head();
}

ModelGeometry::ModelGeometry(const char16_t* fileName) : MdlShared(fileName) {}
ModelGeometry::~ModelGeometry() = default;

void ModelGeometry::Clear() {
    materialSets.clear();
    static_cast<MdlGeometryContent&>(*this) = {};               // what the file contains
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
    const auto found = std::ranges::lower_bound(sequences, std::pair(id, variant), {},
                                                [](const MdlSequence& s) { return std::pair(s.id, s.variant); });
    return found != sequences.end() && found->id == id && found->variant == variant ? &*found : nullptr;
}

ModelDefinition::ModelDefinition(const char16_t* fileName) : MdlShared(fileName) {
    static const auto noFile = std::make_shared<const MdlDefinitionFile>();
    static const auto emptyRepertoire = std::make_shared<const MdlRepertoire>();
    file = noFile;
    repertoire = emptyRepertoire;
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

std::u16string MdlResolveName(const std::u16string& fileName, const char16_t* name) {
    if (FileNameToId(name) || FileNameToId(fileName.c_str()) || !OsPathIsRelative(name))
        return name;
    char16_t folder[OsPathMax], path[OsPathMax];
    PathGetDir(folder, fileName.c_str(), OsPathMax);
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

void OnFileArrived(u32 fileId);
MissingFiles& GetMissingFiles() {
    static auto* missingFiles = new MissingFiles(OnFileArrived);
    return *missingFiles;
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

MdlResult ReadGeometryFile(HRiff riff, bool isFromDisk, MdlGeometryContent& out) {
    out.textureNames = MdlReadNames(MdlChunkData(riff, MDL_TEXTURES).Bytes());
    out.programNames = MdlReadNames(MdlChunkData(riff, MDL_PROGRAMS).Bytes());
    const MdlResult result = MdlReadGeometry(MdlChunkData(riff, MDL_GEOMETRY).Bytes(), out);
    if (isFromDisk)
        out.flags |= MDL_GEO_FROM_DISK;
    return result;
}

// Expands the file's packed stream into its other streams. Returns false if there is nothing to expand.
bool ExpandFile(u32 fileId) {
    const HandlePtr<HFile> packed(fileId ? FileOpenInArchive(nullptr, fileId, MDL_STREAM_PACKED, ExeFileLoad)
                                         : nullptr);
    if (!packed)
        return false;
    const MdlFileData data(packed.get());
    if (data.size)
        MdlBloat(fileId, data.size, data.data);
    return data.size != 0;
}

// A model file in its expanded form. If the file hasn't been expanded yet, opening it does that first.
class ExpandedFile {
public:
    explicit ExpandedFile(const char16_t* name) {
        const u32 id = FileNameToId(name);
        const bool wasMissing = id && !MdlIsInArchive(id);      // the file may arrive while it is opened
        u32 error = 0;
        m_file.reset(MdlOpenStream(name, MDL_STREAM_BLOATED_MODEL, &error));
        if (!m_file) {
            m_isMissing = wasMissing;
            LogPrintf(LOG_ERROR, "Model: file '%S' could not be opened (%u)", FileNameForLog(name), error);
            return;
        }
        m_data.emplace(m_file.get());
        constexpr u8 plainContainer = 2, containerWithImages = 5;
        const u8 version = RiffGetVersion(m_data->size, m_data->data);
        if (version == plainContainer || version == containerWithImages)
            m_riff.reset(RiffOpen(RiffInPlace, m_data->size, m_data->data));
        else
            LogPrintf(LOG_ERROR, "Model: invalid model file '%S'", FileNameForLog(name));
    }
    HRiff GetRiff() const { return m_riff.get(); }
    bool IsMissing() const { return m_isMissing; }              // not in the archive yet, but may arrive
    bool IsCorrupt() const { return m_file && !m_riff; }

private:
    bool m_isMissing = false;
    HandlePtr<HFile> m_file;
    std::optional<MdlFileData> m_data;
    HandlePtr<HRiff> m_riff;
};

// Returns false if the model is so flat, or has so few triangles, that drawing an image instead would save nothing.
bool IsWorthAnImpostor(const ModelGeometry& geometry, const ModelDefinition& definition) {
    const ModelExtent& size = definition.file->vectors[0];
    if (std::fabs(size.top - size.bottom) < 2)
        return false;
    size_t indexCount = 0;
    for (const MdlGeoset& geoset : geometry.geosets)
        indexCount += geoset.LevelIndices(2).size();
    return indexCount >= 300 || geometry.PartCount() >= 2;
}

// Reads the requested parts of an expanded file. Returns false if the file exists, but a part can't be read.
bool ReadExpanded(const char16_t* name, u32 wanted, MdlFileContent& out) {
    const ExpandedFile file(name);
    out = {.isMissing = file.IsMissing()};
    if (!file.GetRiff())
        return !file.IsCorrupt();
    MdlResult definitionResult = MDL_OK, geometryResult = MDL_OK;
    if (wanted & MDL_WANT_DEFINITION) {
        out.definition = std::make_shared<MdlDefinitionFile>();
        definitionResult = ReadDefinitionFile(file.GetRiff(), *out.definition);
        if (definitionResult != MDL_OK) {
            LogFailure(name, definitionResult);
            out.definition.reset();
        }
    }
    if (wanted & MDL_WANT_GEOMETRY) {
        const bool isFromDisk = !FileNameToId(name);
        geometryResult = ReadGeometryFile(file.GetRiff(), isFromDisk, out.geometry.emplace());
        if (geometryResult != MDL_OK) {
            LogFailure(name, geometryResult);
            out.geometry.reset();
        }
    }
    return definitionResult == MDL_OK && geometryResult == MDL_OK;
}

// The file that was read in the background and is now being moved to the cached records.
struct FileReadAhead { u32 id; MdlFileContent content; };
std::optional<FileReadAhead> s_readAhead;

// Returns the contents of a file. If they haven't been read in the background, reads them now. With MDL_WANT_ASYNC,
// requests the file for reading in the background instead, if possible, and sets `isLoading`.
MdlFileContent GetContent(const char16_t* name, u32 wanted, bool& isLoading) {
    const u32 id = FileNameToId(name);
    isLoading = false;
    if (s_readAhead && s_readAhead->id == id) {
        MdlFileContent content = std::move(s_readAhead->content);
        s_readAhead.reset();
        return content;
    }
    if (id && wanted & MDL_WANT_ASYNC && MdlAheadIsEnabled() && MdlIsInArchive(id)) {
        isLoading = true;
        MdlAheadRequestFile(id);
        return {};
    }
    return MdlReadFile(name, wanted & MDL_WANT_BOTH);
}

// Moves the contents of a file to its records. Either record may be null.
void StoreContent(MdlFileContent& content, ModelGeometry* geometry, ModelDefinition* definition) {
    if (definition && content.definition) {
        definition->file = content.definition;
        definition->flags = content.definition->flags;
        definition->ResetSkeleton();
    }
    if (geometry && content.geometry)
        static_cast<MdlGeometryContent&>(*geometry) = std::move(*content.geometry);
    // IsWorthAnImpostor needs both records: the definition has the model's size, and the geometry has its triangles.
    if (geometry && definition && !geometry->geosets.empty() && !IsWorthAnImpostor(*geometry, *definition))
        definition->flags &= ~MDL_DEF_IMPOSTOR;
}

// Reads a file into empty records. Either record may be null. If `asyncFlag` is MDL_WANT_ASYNC instead of 0, the file
// may be read in the background. The records are then filled later.
void FillRecords(const char16_t* name, ModelGeometry* geometry, ModelDefinition* definition, u32 asyncFlag) {
    if (!geometry && !definition)
        return;
    u32 wanted = asyncFlag;
    if (geometry)
        wanted |= MDL_WANT_GEOMETRY;
    if (definition)
        wanted |= MDL_WANT_DEFINITION;
    bool isLoading;
    MdlFileContent content = GetContent(name, wanted, isLoading);
    const u32 id = FileNameToId(name);
    const bool isPending = isLoading || content.isMissing;
    for (MdlShared* record : std::initializer_list<MdlShared*>{geometry, definition})
        if (record) {
            record->pendingFileId = isPending ? id : 0;
            record->isLoading = isLoading;
        }
    if (content.isMissing)
        GetMissingFiles().Add(id);
    StoreContent(content, geometry, definition);
}

// Returns the requested records of a file, without the sequences of its animation files.
MdlLoaded LoadRecords(const char16_t* name, u32 wanted) {
    bool mustReadGeometry = false, mustReadDefinition = false;
    MdlLoaded out;
    if (wanted & MDL_WANT_GEOMETRY)
        out.geometry = FindOrCreateRecord<ModelGeometry>(s_geometries, name, mustReadGeometry);
    if (wanted & MDL_WANT_DEFINITION)
        out.definition = FindOrCreateRecord<ModelDefinition>(s_definitions, name, mustReadDefinition);
    FillRecords(name, mustReadGeometry ? out.geometry.Get() : nullptr,
                mustReadDefinition ? out.definition.Get() : nullptr, wanted & MDL_WANT_ASYNC);
    return out;
}

// Adds the animation files that `listing` names, and those that they name in turn, if `model` can play their sequences.
// Missing files are included, with empty definitions.
void AddAnimationFiles(const ModelDefinition& model, const ModelDefinition& listing, u32 asyncFlag,
                       MdlRepertoire& out) {
    constexpr size_t maxFiles = 255;
    for (const std::u16string& listedName : listing.file->animationNames) {
        const std::u16string name = MdlResolveName(listing.name, listedName.c_str());
        const MdlRef<ModelDefinition> animationFile =
            LoadRecords(name.c_str(), MDL_WANT_DEFINITION | asyncFlag).definition;
        const bool isIncluded = std::ranges::any_of(
            out.animationFiles, [&](const auto& included) { return included.Get() == animationFile.Get(); });
        if (isIncluded || out.animationFiles.size() == maxFiles)
            continue;
        const char* mismatch = MdlFindMismatch(*animationFile->file, model.name, model.file->signature,
                                               model.file->boneKeys.size(), model.file->visSignature);
        if (mismatch && !animationFile->pendingFileId) {
            LogPrintf(LOG_ERROR, "Model: '%S' can't use the animations of '%S': %s", FileNameForLog(model.name.c_str()),
                      FileNameForLog(name.c_str()), mismatch);
            continue;
        }
        out.animationFiles.push_back(animationFile);
        AddAnimationFiles(model, *animationFile, asyncFlag, out);
    }
}

// Copies the events of all sequences to the repertoire's own list, and updates the sequences' indices.
void CopyEvents(const ModelDefinition& definition, MdlRepertoire& repertoire) {
    for (MdlSequence& sequence : repertoire.sequences) {
        const ModelDefinition& source =
            sequence.animationFile ? *repertoire.animationFiles[sequence.animationFile - 1] : definition;
        const auto events = std::span(source.file->events).subspan(sequence.firstEvent, sequence.eventCount);
        sequence.firstEvent = u32(repertoire.events.size());
        repertoire.events.insert(repertoire.events.end(), events.begin(), events.end());
    }
}

// Collects all sequences that a model can play. A model that has none yet doesn't get any while some of its animation
// files are loading. It doesn't wait for missing files.
void UpdateRepertoire(ModelDefinition& definition, u32 asyncFlag) {
    static u32 s_lastId;
    auto repertoire = std::make_shared<MdlRepertoire>();
    repertoire->id = ++s_lastId;
    // Begin with the files that the model itself lists. AddAnimationFiles also adds the files that these list.
    AddAnimationFiles(definition, definition, asyncFlag, *repertoire);
    std::vector<const std::vector<MdlSequence>*> sequenceLists = {&definition.file->sequences};
    for (const auto& animationFile : repertoire->animationFiles) {
        sequenceLists.push_back(&animationFile->file->sequences);
        repertoire->hasPendingFiles |= animationFile->pendingFileId != 0;
        repertoire->isLoading |= animationFile->isLoading;
    }
    const bool mustWait = !definition.HasSequences() && repertoire->isLoading;
    if (!mustWait)
        repertoire->sequences = MdlJoinSequences(sequenceLists);
    CopyEvents(definition, *repertoire);
    definition.repertoire = std::move(repertoire);
}

// Returns the definition itself, and those of all models that use it as an animation file.
std::vector<MdlRef<ModelDefinition>> FindUsers(const MdlShared& definition) {
    std::vector<MdlRef<ModelDefinition>> users;
    for (MdlShared& record : s_definitions) {
        auto& model = static_cast<ModelDefinition&>(record);
        const bool usesFile = std::ranges::any_of(model.repertoire->animationFiles,
                                                  [&](const auto& file) { return file.Get() == &definition; });
        if (&record == &definition || usesFile)
            users.emplace_back(&model);
    }
    return users;
}

// Updates the repertoires that contain the sequences of a file that has arrived.
void UpdateUsers(const std::u16string& name) {
    // Look the record up by name, because it may not be pending any more: if the file was requested between its arrival
    // and this call, the record has already been filled.
    const MdlShared* arrived = s_definitions.Find(name.c_str());
    if (!arrived || arrived->isLoading)
        return;
    for (const auto& model : FindUsers(*arrived))
        UpdateRepertoire(*model, MDL_WANT_ASYNC);
}

// Fills the records that are waiting for the file, and updates all models that use them.
void OnFileArrived(u32 fileId) {
    const std::u16string name = MdlFileIdToName(fileId);
    const auto findPending = [&](Cache& cache) {
        MdlShared* found = cache.Find(name.c_str());
        return found && found->pendingFileId == fileId ? found : nullptr;
    };
    const MdlRef<ModelGeometry> geometry(static_cast<ModelGeometry*>(findPending(s_geometries)));
    const MdlRef<ModelDefinition> definition(static_cast<ModelDefinition*>(findPending(s_definitions)));
    FillRecords(name.c_str(), geometry.Get(), definition.Get(), MDL_WANT_ASYNC);
    UpdateUsers(name);
    MdlCompleteModels();
}

}  // namespace

MdlFileContent MdlReadFile(const char16_t* name, u32 wanted) {
    MdlFileContent content;
    if (!ReadExpanded(name, wanted, content)) {
        // The file is corrupt, or was expanded by an older version of the program.
        LogPrintf(LOG_PERF, "Model: rebloating '%S'", FileNameForLog(name));
        if (ExpandFile(FileNameToId(name)))
            ReadExpanded(name, wanted, content);
    }
    return content;
}

void ModelFinishLoading() {
    constexpr u32 maxMs = 4;                      // in each frame
    const u32 startMs = TimeGetRealMs();
    u32 fileId;
    MdlFileContent content;
    while (TimeGetRealMs() - startMs < maxMs && MdlAheadTakeFile(fileId, content)) {
        s_readAhead = {fileId, std::move(content)};             // GetContent takes it from there
        OnFileArrived(fileId);
        s_readAhead.reset();
    }
}

void ModelEnableAsyncLoading(bool isEnabled) {
    // If background loading is switched off, the files that are still waiting for it are loaded in the next frames
    // instead.
    for (u32 fileId : MdlAheadSetEnabled(isEnabled)) {
        GetMissingFiles().Add(fileId);
        FileMarkArrived(fileId);
    }
}

bool MdlIsCached(const char16_t* name, MdlWanted kind) {
    return (kind == MDL_WANT_GEOMETRY ? s_geometries : s_definitions).Find(name) != nullptr;
}

MdlLoaded MdlLoadModelFile(const char16_t* name, u32 wanted) {
    MdlLoaded out = LoadRecords(name, wanted);
    // A model that already has sequences needs no update here: OnFileArrived adds those of new files.
    if (out.definition && !out.definition->HasSequences())
        UpdateRepertoire(*out.definition, wanted & MDL_WANT_ASYNC);
    return out;
}

HFile MdlOpenStream(const char16_t* name, MdlStream stream, u32* error) {
    const u32 id = FileNameToId(name);
    if (!id)
        return FileOpen(name, ExeFileLoad | ExeFileShared, error);
    if (HFile file = FileOpenInArchive(nullptr, id, stream, ExeFileLoad, error))
        return file;
    return ExpandFile(id) ? FileOpenInArchive(nullptr, id, stream, ExeFileLoad, error) : nullptr;
}

HGrTexture MdlLoadUiImage(u32 fileId, MdlStream stream, u32 textureFlags) {
    const auto hasImage = [&] { return FileArchiveHasStream(nullptr, fileId, stream); };
    // If the images don't have streams of their own yet, copy them there from the packed file.
    if (!hasImage() && !(MdlBloatUiImages(fileId) && hasImage()))
        return nullptr;
    return GrTextureCreateFromFile(FileIdToNameEx(fileId, stream), textureFlags);
}
