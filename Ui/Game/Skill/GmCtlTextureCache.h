#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <list>
#include <optional>
#include <span>
#include <unordered_map>

// The icons of all skill images, by file. An icon is loaded when it is first drawn, because lists have hundreds of
// entries that are out of view. Unused icons stay cached until Trim removes them.
class GmCtlTextureCache {
public:
    struct Conversion {
        ImgFormat format;
        ImgSize   size;
    };

    ~GmCtlTextureCache();

    void Acquire(u32 file);
    HGrTexture Get(u32 file);                       // the file must be acquired; the caller closes the texture
    void Release(u32 file);
    void Preload(u32 file);
    void Trim(u32 maxCount);                        // removes unused icons, least recently drawn first
    void SetConversion(const std::optional<Conversion>& conversion) { m_conversion = conversion; }  // for later loads

    bool Has(u32 file) const { return m_byFile.contains(file); }

private:
    struct Entry {
        u32 file;
        HandlePtr<HGrTexture> texture;
        std::optional<Conversion> pendingConversion;    // applied once the archive contains the file
        u32 references = 0;
    };
    using Entries = std::list<Entry>;

    Entries::iterator Find(u32 file);               // creates the entry if it is missing
    void Load(Entry& entry) const;
    static void Convert(Entry& entry);
    Entries::iterator FindAcquired(u32 file);

    Entries m_entries;                              // least recently drawn first
    std::unordered_map<u32, Entries::iterator> m_byFile;
    std::optional<Conversion> m_conversion;
};

// The cache that all skill images share. It exists while there are references to it.
GmCtlTextureCache& SkImageIconCacheAddRef();
void SkImageIconCacheRelease();
void SkImagePreloadIcons(std::span<const u32> files);
void SkImageTrimIconCache();
