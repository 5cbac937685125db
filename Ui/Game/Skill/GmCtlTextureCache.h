#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <list>
#include <optional>
#include <span>
#include <unordered_map>

// The icons of all skill images, by their files. One is loaded when it is first drawn, as lists have hundreds that lie
// out of view. One that nobody shows any more stays until it is trimmed.
class GmCtlTextureCache {
public:
    struct Conversion {
        ImgFormat format;
        ImgSize   size;
    };

    ~GmCtlTextureCache();

    void Acquire(u32 file);
    HGrTexture Get(u32 file);                       // of an acquired one; the caller closes it
    void Release(u32 file);
    void Preload(u32 file);
    void Trim(u32 limit);                           // those that were not used for longest go first
    void SetConversion(const std::optional<Conversion>& conversion) { m_conversion = conversion; }  // for later loads

    bool Has(u32 file) const { return m_byFile.contains(file); }

private:
    struct Entry {
        u32 file;
        HandlePtr<HGrTexture> texture;
        std::optional<Conversion> dueConversion;    // waits until the archive has the file
        u32 references = 0;
    };
    using Entries = std::list<Entry>;

    Entries::iterator Find(u32 file);               // or makes it
    void Load(Entry& entry) const;
    Entries::iterator FindAcquired(u32 file);

    Entries m_entries;                              // the last used at the end
    std::unordered_map<u32, Entries::iterator> m_byFile;
    std::optional<Conversion> m_conversion;
};

// The one cache exists while somebody holds a reference to it.
GmCtlTextureCache& SkImageIconCacheAddRef();
void SkImageIconCacheRelease();
void SkImagePreloadIcons(std::span<const u32> files);
void SkImageTrimIconCache();
