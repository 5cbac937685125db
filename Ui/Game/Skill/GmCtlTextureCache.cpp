/*
 * Keeps textures in a list ordered by their last use, with a map from each file to its place in
 * the list. Users acquire a file, call Get when they draw, and release the file afterwards, which
 * leaves its texture in the cache until Trim drops it. One instance is shared by reference count,
 * and preloading and trimming need it to exist.
 */
#include "Ui/Game/Skill/GmCtlTextureCache.h"
#include "Base/rtl/File.h"
#include "Engine/Graphics/GrTex.h"

#include <algorithm>

namespace {

constexpr u32 TEXTURE_FLAGS = 0x30;                 // full size, without mipmaps
constexpr u32 MAX_ICONS_BETWEEN_MAPS = 100;

std::unique_ptr<GmCtlTextureCache> s_cache;
u32 s_referenceCount = 0;

}  // namespace

// Each Acquire needs its Release before the last reference to the shared cache goes.
GmCtlTextureCache::~GmCtlTextureCache() { ASSERT(std::ranges::none_of(m_entries, &Entry::references)); }

// List iterators survive insertions and the splice in Get, so the map can hold them until Trim
// erases the entry.
GmCtlTextureCache::Entries::iterator GmCtlTextureCache::Find(u32 file) {
    const auto [found, isNew] = m_byFile.try_emplace(file);
    if (isNew)
        found->second = m_entries.insert(m_entries.end(), {file});
    return found->second;
}

void GmCtlTextureCache::Load(Entry& entry) const {
    if (entry.texture)
        return;
    entry.texture.reset(GrTextureCreateFromFile(FileIdToName(entry.file), TEXTURE_FLAGS));
    // Copied into the entry, so a later SetConversion doesn't affect textures that are already
    // loaded.
    entry.pendingConversion = m_conversion;
}

GmCtlTextureCache::Entries::iterator GmCtlTextureCache::FindAcquired(u32 file) {
    const auto found = m_byFile.find(file);
    ASSERT(found != m_byFile.end() && found->second->references);
    return found->second;
}

void GmCtlTextureCache::Acquire(u32 file) { ++Find(file)->references; }
void GmCtlTextureCache::Release(u32 file) { --FindAcquired(file)->references; }
void GmCtlTextureCache::Preload(u32 file) { Load(*Find(file)); }

// Replaces the texture with a copy in the format and size of the pending conversion.
void GmCtlTextureCache::Convert(Entry& entry) {
    const Conversion conversion = *entry.pendingConversion;
    entry.pendingConversion.reset();
    HandlePtr<HGrTexture> converted(GrTextureCreateEmpty(conversion.format, conversion.size, 0, TEXTURE_FLAGS));
    GrTextureBltFull(converted.get(), {0, 0}, entry.texture.get(), 0);
    entry.texture = std::move(converted);
}

HGrTexture GmCtlTextureCache::Get(u32 file) {
    const auto entry = FindAcquired(file);
    m_entries.splice(m_entries.end(), m_entries, entry);        // it is now the most recently drawn one
    Load(*entry);
    // Until the archive has the file, callers get the unconverted texture, and each Get checks
    // again.
    if (entry->pendingConversion && FileArchiveHasStream(nullptr, file, 0))
        Convert(*entry);
    return HandleDuplicate(entry->texture.get());
}

// Acquired entries are skipped, so more than maxCount may remain.
void GmCtlTextureCache::Trim(u32 maxCount) {
    for (auto entry = m_entries.begin(); entry != m_entries.end() && m_entries.size() > maxCount;) {
        if (entry->references) {
            ++entry;
            continue;
        }
        // The map goes first, because the key is read from the list entry.
        m_byFile.erase(entry->file);
        entry = m_entries.erase(entry);
    }
}

GmCtlTextureCache& SkImageIconCacheAddRef() {
    if (!s_referenceCount++)
        s_cache = std::make_unique<GmCtlTextureCache>();
    return *s_cache;
}

void SkImageIconCacheRelease() {
    ASSERT(s_referenceCount);
    if (!--s_referenceCount)
        s_cache.reset();
}

void SkImagePreloadIcons(std::span<const u32> files) {
    ASSERT(s_cache);
    for (u32 file : files)
        if (file)
            s_cache->Preload(file);
}

void SkImageTrimIconCache() {
    ASSERT(s_cache);
    s_cache->Trim(MAX_ICONS_BETWEEN_MAPS);
}
