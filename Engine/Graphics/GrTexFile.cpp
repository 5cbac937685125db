/*
 * Keeps texture pixels shared between texture objects and reads them from files over several
 * frames. Add puts a file in the cache's waiting list and tries it at once; Update, which must run
 * once a frame because it advances the frame counter, retries the rest until Load can hand the
 * bytes to Decode. A file that isn't there yet moves from the waiting list to the missing list,
 * and OnFileArrived moves it back. Handles lead to a CIGrTexture, which points to the shared data
 * and leaves it for a copy in MakeUnique.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Image/ImgMip.h"

#include <algorithm>
#include <bit>

namespace {

// A file tried in frame 7 is tried again in frame 17 at the earliest, since 17 - 7 is no longer
// less than 10.
constexpr u32 FRAMES_BETWEEN_ATTEMPTS = 10;
// Update checks this before each read, so the file that crosses the limit is still read whole.
constexpr u32 BYTES_PER_FRAME = 65535;
constexpr u32 MIN_SIDE = 4;

u32 s_generation;

// Keeps the order of the remaining items, which the waiting list depends on. An absent item
// changes nothing.
template <typename T>
void Erase(std::vector<T*>& list, const T* item) {
    list.erase(std::remove(list.begin(), list.end(), item), list.end());
}

}  // namespace

u32 GrTextureGetGeneration() {
    return s_generation;
}

const char* GrTextureCheckSize(const ImgSize& size, bool isCube) {
    if (size.width < MIN_SIDE || size.height < MIN_SIDE)
        return isCube ? "Cube texture '%s' dimensions too small" : "Texture '%s' dimensions too small";
    if (!std::has_single_bit(size.width) || !std::has_single_bit(size.height))
        return isCube ? "Cube texture '%s' dimensions not a power of two"
                      : "Texture '%s' dimensions not a power of two";
    return nullptr;
}

CIGrTextureData::CIGrTextureData(u32 flags) : CGrIdObject(GR_ID_TEXTURE), m_flags(flags & ~u32(GR_TEX_TAKE_PIXELS)) {
    // The order of these steps matters, since each may set a flag that the next one tests:
    // GR_TEX_CURSOR (0x4) adds GR_TEX_SINGLE_LEVEL, which adds GR_TEX_FIXED_DETAIL, giving 0x34.
    if (m_flags & (GR_TEX_CURSOR | GR_TEX_RENDER_TARGET))
        m_flags |= GR_TEX_SINGLE_LEVEL;
    if (m_flags & GR_TEX_SINGLE_LEVEL)
        m_flags |= GR_TEX_FIXED_DETAIL;
    if (m_flags & GR_TEX_DYNAMIC)
        m_flags |= GR_TEX_KEEP_PIXELS;
}

CIGrTextureData::~CIGrTextureData() = default;

void CIGrTextureData::AddUser(CIGrTexture* texture, bool exclusive) {
    // Only dynamic data may have several texture objects at a time.
    ASSERT((m_flags & GR_TEX_DYNAMIC) || m_users == 0);
    AddRef();
    ++m_users;
    if (exclusive) {
        ASSERT(!m_primary);
        m_primary = texture;
    }
}

void CIGrTextureData::RemoveUser(CIGrTexture* texture) {
    if (m_primary == texture)
        m_primary = nullptr;
    ASSERT(m_users > 0);
    --m_users;
    // Gives back the reference from AddUser. It comes last because this object may be destroyed by
    // it.
    Release();
}

// True means that a blocking read was carried out, not that it succeeded. A file that isn't open,
// such as a missing one, is not waited for.
bool CIGrTextureData::FinishLoad() {
    if (m_loaded || !m_file || !m_file->file)
        return false;
    m_file->cache.Load(*m_file, true, nullptr);
    return true;
}

void CIGrTextureData::MarkFullDirty() {
    // Further changes before the next fetch need no second invalidation.
    if (m_uploadPending)
        return;
    m_uploadPending = true;
    GrIdInvalidate(GR_ID_TEXTURE, Id());
}

void CIGrTextureData::SetFile(std::unique_ptr<GrTextureFile> file) {
    ASSERT(!m_file);
    m_file = std::move(file);
}

u32 CIGrTextureData::ChooseLevelCount(ImgFormat format, const ImgSize& size, u32 levelCount,
                                      u32 wantedLevelCount) const {
    // The wanted count has an effect only together with GR_TEX_KEEP_LEVELS.
    if (wantedLevelCount != 0 && (m_flags & GR_TEX_KEEP_LEVELS))
        return wantedLevelCount;
    const u32 maxLevelCount = m_flags & GR_TEX_SINGLE_LEVEL ? 1 : ImgCalcMipLevels(size);
    // If levels can't be generated for the format, an image that brings 3 levels keeps at most 3.
    const bool canGenerateLevels = levelCount == 0 || ImgMipIsPossible(format);
    return canGenerateLevels ? maxLevelCount : std::min(levelCount, maxLevelCount);
}

CIGrTexture::CIGrTexture(GrRef<CIGrTextureData> data, bool exclusive) : m_data(std::move(data)) {
    m_data->AddUser(this, exclusive);
}

CIGrTexture::~CIGrTexture() {
    m_data->RemoveUser(this);
}

void CIGrTexture::MakeUnique() {
    // The pixels now belong to this texture alone, so they can be changed in place and the data id
    // stays the same.
    if (m_data->DetachFromCache())
        return;
    // Keeps the old data alive after m_data is replaced, until RemoveUser has run on it.
    GrRef<CIGrTextureData> shared = m_data;
    m_data = shared->Duplicate();
    m_data->AddUser(this, false);
    shared->RemoveUser(this);
    ++s_generation;
}

HGrTexture GrTextureWrap(CIGrTexture* texture, const char* typeName) {
    ASSERT(PropIsInteractive());
    return HandleCreate(texture, typeName, HandleKey("grtx"));
}

// For a dynamic texture the new object still shares the pixels; they are copied only when
// MakeUnique is called on one of the two.
HGrTexture GrTextureDuplicateHandle(HGrTexture handle) {
    CIGrTexture* texture = HandleGet(handle, HandleKey("grtx"));
    ASSERT(texture);
    // A change to a dynamic texture through one handle must not affect the other handle.
    if (texture->GetData()->Flags() & GR_TEX_DYNAMIC)
        return GrTextureWrap(new CIGrTexture(texture->GetData(), false));
    return GrTextureWrap(texture);
}

bool GrTextureIsReady(HGrTexture handle) { return HandleGet(handle, HandleKey("grtx"))->IsReady(); }

u32 GrTextureGetDataId(HGrTexture handle) {
    CIGrTexture* texture = HandleGet(handle, HandleKey("grtx"));
    ASSERT(texture);
    return texture->GetDataId();
}

void GrTextureFlushOps(HGrTexture handle) {
    HandleGet(handle, HandleKey("grtx"))->Flush();
}

GrTextureFile::GrTextureFile(GrTextureCache& owner, const char16_t* fileName, bool hasMipLevels,
                             CIGrTextureData* target)
    : cache(owner), name(fileName), hasMips(hasMipLevels), data(target) {}

GrTextureFile::~GrTextureFile() {
    // The cache holds plain pointers to this file, so they must go before it does. The cache has
    // to outlive its files.
    cache.Remove(*this);
}

CIGrTextureData* GrTextureCache::Find(const char16_t* name, bool hasMips) {
    auto found = m_entries.find(MakeKey(name, hasMips));
    return found == m_entries.end() ? nullptr : found->second->data;
}

// `data` may have no references yet. Load then takes no temporary one, because releasing it would
// destroy the new object.
void GrTextureCache::Add(const char16_t* name, bool hasMips, CIGrTextureData* data) {
    auto file = std::make_unique<GrTextureFile>(*this, name, hasMips, data);
    file->lastAttempt = m_frame;
    // An existing entry with the same key is not replaced, so callers should try Find first.
    m_entries.emplace(MakeKey(name, hasMips), file.get());
    m_waiting.push_back(file.get());
    // If Load returns false, `file` is destroyed on return, and its destructor takes it out of the
    // cache again.
    if (Load(*file, false, nullptr))
        data->SetFile(std::move(file));
}

bool GrTextureCache::IsWaiting(const GrTextureFile& file) const {
    return IsMissing(file) || std::find(m_waiting.begin(), m_waiting.end(), &file) != m_waiting.end();
}

bool GrTextureCache::IsMissing(const GrTextureFile& file) const {
    const auto [first, end] = m_missing.equal_range(FileNameToId(file.name.c_str()));
    // Compares the object, not just the id, because the variants with and without mip levels have
    // the same file id.
    return std::any_of(first, end, [&](const auto& entry) { return entry.second == &file; });
}

void GrTextureCache::Remove(GrTextureFile& file) {
    StopSharing(file);
    Erase(m_waiting, &file);
    const bool wasMissing = std::erase_if(m_missing, [&](const auto& entry) { return entry.second == &file; }) > 0;
    if (!wasMissing)
        return;
    const u32 id = FileNameToId(file.name.c_str());
    // Another file with the same id may still be missing, so the id is watched until the last one
    // is gone.
    if (!m_missing.contains(id))
        m_arrivals.Remove(id);
}

void GrTextureCache::StopSharing(const GrTextureFile& file) {
    auto found = m_entries.find(MakeKey(file.name.c_str(), file.hasMips));
    // The entry may belong to a newer file of the same name, added after this one stopped being
    // shared.
    if (found != m_entries.end() && found->second == &file)
        m_entries.erase(found);
}

void GrTextureCache::Reload(GrTextureFile& file, bool wait) {
    // Load ignores a file that isn't waiting, so it has to be queued first.
    if (!IsWaiting(file))
        m_waiting.push_back(&file);
    if (wait)
        Load(file, true, nullptr);
}

// Returns true if the file may still arrive. Otherwise, the texture gets a placeholder.
bool GrTextureCache::OnFileNotFound(GrTextureFile& file) {
    // Stops the regular retries; from here on only OnFileArrived can queue the file again.
    Erase(m_waiting, &file);
    const u32 id = FileNameToId(file.name.c_str());
    if (!id) {
        Fail(file, m_notFoundMessage);
        return false;
    }
    m_missing.emplace(id, &file);
    // Textures without mip levels belong to windows, not to the world.
    m_arrivals.Add(id, file.hasMips ? FILE_USE_WORLD : FILE_USE_REQUESTED);
    return true;
}

// Returns false if the file doesn't exist, and will never arrive. Other faults are logged, and the texture gets a
// placeholder.
bool GrTextureCache::Load(GrTextureFile& file, bool wait, u32* bytesRead) {
    const bool isDone = !IsWaiting(file);
    // A finished file needs no work, and a missing one can't be read before it arrives. Neither
    // counts as nonexistent.
    if (isDone || IsMissing(file))
        return true;
    if (!file.file) {
        file.file.reset(FileOpen(file.name.c_str(), ExeFileLoad));
        if (!file.file)
            return OnFileNotFound(file);
        Erase(m_waiting, &file);                  // move it to the end
        m_waiting.push_back(&file);
    }
    if (!wait && !FileIsReady(file.file.get()))
        return true;                              // try again later

    // Decoding may run a pending change that has the last reference to this texture.
    const GrRef<CIGrTextureData> reference(file.data->RefCount() > 0 ? file.data : nullptr);
    u32 size = 0;
    void* bytes = FileLoad(file.file.get(), &size);
    if (bytesRead)
        *bytesRead += size;
    // Decode is called even if `bytes` is null, so every implementation has to accept that.
    const char* fault = file.data->Decode(bytes, size);
    if (bytes)
        FileFreeLoaded(file.file.get(), bytes);
    file.file.reset();
    // Being in neither list is what marks the file as done.
    Erase(m_waiting, &file);
    if (fault)
        Fail(file, fault);
    return true;
}

void GrTextureCache::OnFileArrived(u32 fileId) {
    const auto [first, end] = m_missing.equal_range(fileId);
    for (auto entry = first; entry != end; ++entry) {
        // Unsigned wraparound keeps this right in the first frames too: set in frame 3, the
        // difference in frame 4 is still 11.
        entry->second->lastAttempt = m_frame - FRAMES_BETWEEN_ATTEMPTS;       // read it in the next frame
        // At the front, it can't be held up by a recently tried file, at which Update would stop.
        m_waiting.insert(m_waiting.begin(), entry->second);
    }
    // Load skips files that are still listed as missing.
    m_missing.erase(first, end);
}

void GrTextureCache::Fail(GrTextureFile& file, const char* message) {
    LogPrintf(LOG_ERROR, message, FileNameForLog(file.name.c_str()));
    file.data->MarkUnusable();
    file.data->SetPlaceholder();
}

// Reads files until the limit for a frame is reached. `m_waiting` is in the order of the last attempts, so if the first
// file has to wait, so do the others.
void GrTextureCache::Update() {
    ++m_frame;
    u32 bytesRead = 0;
    while (!m_waiting.empty() && bytesRead <= BYTES_PER_FRAME) {
        GrTextureFile& file = *m_waiting.front();
        if (m_frame - file.lastAttempt < FRAMES_BETWEEN_ATTEMPTS)
            break;
        // This also ends the loop: once a file tried in this frame is in front again, its
        // difference is 0.
        file.lastAttempt = m_frame;
        Erase(m_waiting, &file);
        m_waiting.push_back(&file);
        Load(file, false, &bytesRead);
    }
}
