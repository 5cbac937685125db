#pragma once
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrRef.h"
#include "Engine/Graphics/GrServices.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Image/ImgMem.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

enum GrTextureFlags : u32 {
    GR_TEX_TAKE_PIXELS = 0x1,                     // only at creation: the texture takes ownership of the pixels
    GR_TEX_KEEP_PIXELS = 0x2,
    GR_TEX_CURSOR = 0x4,                          // 32 x 32
    GR_TEX_LESS_DETAIL_BIAS = 0x8,
    GR_TEX_FIXED_DETAIL = 0x10,
    GR_TEX_SINGLE_LEVEL = 0x20,
    GR_TEX_DYNAMIC = 0x40,                        // may be changed
    GR_TEX_AVOID_DXT1 = 0x80,
    GR_TEX_KEEP_LEVELS = 0x100,                   // has the level count given at creation, not all levels
    GR_TEX_HIGH_PRIORITY = 0x200,
    GR_TEX_RENDER_TARGET = 0x10000,               // the pixels exist on the device only
    GR_TEX_DISCARDABLE = 0x20000,                 // pixels are freed after the upload, and read again if needed
    GR_TEX_STRAIGHT_COLORS = 0x40000,             // not multiplied by alpha, which would leave dark rims on plants
};

class CIGrTexture;
struct GrTextureFile;

// The pixels of a texture. Several texture objects may share them.
class CIGrTextureData : public CGrIdObject {
public:
    ~CIGrTextureData() override;

    void AddUser(CIGrTexture* texture, bool exclusive);
    virtual void RemoveUser(CIGrTexture* texture);
    virtual GrRef<CIGrTextureData> Duplicate() = 0;           // the copy may be completed later
    virtual void DiscardData() {}
    virtual void Flush() {}                                   // reads the file and carries out all pending changes
    virtual void GetInfo(ImgSize& outSize, u32& outLevels, u32& outFlags) = 0;
    virtual ImgFormat GetFormat() = 0;
    virtual u32  GetKind() const = 0;                         // GrTextureKind
    virtual bool IsReady() const { return m_loaded; }
    virtual bool DetachFromCache() { return false; }          // true: no other texture uses these pixels now
    virtual void AddFlags(u32 flags) = 0;

    // Reads the pixels from an image file. Returns null, or an error message with a %s for the file's name.
    virtual const char* Decode(const void* bytes, u32 size) = 0;
    virtual void SetPlaceholder() = 0;                        // transparent; for files that can't be read

    bool FinishLoad();                                        // waits for the file if it is being read
    void MarkFullDirty();                                     // every device fetches the texture again

    CIGrTexture* Primary() const { return m_primary; }
    u32  Flags() const { return m_flags; }
    void SetFile(std::unique_ptr<GrTextureFile> file);
    void MarkUnusable() { m_usable = false; }

protected:
    explicit CIGrTextureData(u32 flags);

    // Returns the number of levels that the texture keeps of an image with `levelCount` levels.
    u32 ChooseLevelCount(ImgFormat format, const ImgSize& size, u32 levelCount, u32 wantedLevelCount) const;

    u32       m_flags;
    ImgFormat m_format = IMG_NONE;
    ImgSize   m_size;
    u32       m_levelCount = 0;
    u32       m_users = 0;                        // texture objects with these pixels
    CIGrTexture* m_primary = nullptr;             // the only texture object, if the pixels never change
    bool      m_loaded = false;
    bool      m_uploadPending = false;            // no device has fetched the texture since MarkFullDirty()
    bool      m_usable = true;                    // false: the file could not be read
    std::unique_ptr<GrTextureFile> m_file;
};

// The object behind a texture handle.
class CIGrTexture : public CRefObject {
public:
    CIGrTexture(GrRef<CIGrTextureData> data, bool exclusive);
    ~CIGrTexture() override;

    u32  GetDataId() const { return m_data->Id(); }
    u32  GetKind() const { return m_data->GetKind(); }
    bool IsReady() const { return m_data->IsReady(); }
    void Flush() { m_data->Flush(); }
    CIGrTextureData* GetData() const { return m_data.Get(); }
    void MakeUnique();                            // copies shared pixels before they are changed

private:
    GrRef<CIGrTextureData> m_data;
};

// Returns a number that changes whenever the data id of any texture changes (see GetDataId).
u32 GrTextureGetGeneration();

HGrTexture GrTextureWrap(CIGrTexture* texture, const char* typeName = "HGrTexture");
// Returns null, or an error message with a %s for the file's name.
const char* GrTextureCheckSize(const ImgSize& size, bool isCube);

// Reads texture files, a few per frame. Textures with the same name share a file, but those with and without mip levels
// count as different files.
class GrTextureCache {
public:
    explicit GrTextureCache(const char* notFoundMessage) : m_notFoundMessage(notFoundMessage) {}

    CIGrTextureData* Find(const char16_t* name, bool hasMips);
    // Starts to read a file. If it doesn't exist on the disk, the texture gets a placeholder and the file isn't cached.
    void Add(const char16_t* name, bool hasMips, CIGrTextureData* data);
    void Update();                                // once a frame
    bool Load(GrTextureFile& file, bool wait, u32* bytesRead);    // false: the file doesn't exist on the disk
    void Reload(GrTextureFile& file, bool wait);  // for pixels that were discarded
    void Remove(GrTextureFile& file);
    void StopSharing(const GrTextureFile& file);  // later requests for the same name read the file again
    bool IsWaiting(const GrTextureFile& file) const;

private:
    bool IsMissing(const GrTextureFile& file) const;
    void Fail(GrTextureFile& file, const char* message);
    bool OnFileNotFound(GrTextureFile& file);
    void OnFileArrived(u32 fileId);

    const char* m_notFoundMessage;
    static std::u16string MakeKey(const char16_t* name, bool hasMips) {
        return name + std::u16string(hasMips ? u"+" : u"-");
    }

    std::unordered_map<std::u16string, GrTextureFile*> m_entries;
    std::vector<GrTextureFile*> m_waiting;        // to be read, in the order of the last attempt
    std::unordered_multimap<u32, GrTextureFile*> m_missing;             // not in the archive yet; by file id
    MissingFiles m_arrivals{[this](u32 fileId) { OnFileArrived(fileId); }};
    u32 m_frame = 0;
};

struct GrTextureFile {
    GrTextureFile(GrTextureCache& owner, const char16_t* fileName, bool hasMipLevels, CIGrTextureData* target);
    ~GrTextureFile();

    GrTextureCache& cache;
    const std::u16string name;
    const bool hasMips;
    CIGrTextureData* const data;
    HandlePtr<HFile> file;                        // while it is being read
    u32 lastAttempt = 0;                          // in frames of the cache
};
