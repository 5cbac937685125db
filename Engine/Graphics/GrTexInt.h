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
    GR_TEX_TAKE_PIXELS = 0x1,                     // creation only: the creator's block now belongs to the texture
    GR_TEX_KEEP_PIXELS = 0x2,
    GR_TEX_CURSOR = 0x4,                          // 32 x 32
    GR_TEX_LESS_DETAIL_BIAS = 0x8,
    GR_TEX_FIXED_DETAIL = 0x10,
    GR_TEX_SINGLE_LEVEL = 0x20,
    GR_TEX_DYNAMIC = 0x40,                        // may be changed
    GR_TEX_AVOID_DXT1 = 0x80,
    GR_TEX_KEEP_LEVELS = 0x100,                   // no full chain: the level count given at creation
    GR_TEX_HIGH_PRIORITY = 0x200,
    GR_TEX_RENDER_TARGET = 0x10000,               // the pixels exist on the device only
    GR_TEX_DISCARDABLE = 0x20000,                 // the pixels go after the upload and are read again when needed
    GR_TEX_STRAIGHT_COLORS = 0x40000,             // not multiplied by alpha, which would leave dark rims on plants
};

class CIGrTexture;
struct GrTextureFile;

// The pixels of a texture, which several texture objects may use.
class CIGrTextureData : public CGrIdObject {
public:
    ~CIGrTextureData() override;

    void AddUser(CIGrTexture* texture, bool exclusive);
    virtual void RemoveUser(CIGrTexture* texture);
    virtual GrRef<CIGrTextureData> Duplicate() = 0;           // a copy, perhaps still on its way
    virtual void DiscardData() {}
    virtual void Flush() {}                                   // finishes the file and all that was asked of the pixels
    virtual void GetInfo(ImgSize& outSize, u32& outLevels, u32& outFlags) = 0;
    virtual ImgFormat GetFormat() = 0;
    virtual u32  GetKind() const = 0;                         // GrTextureKind
    virtual bool IsReady() const { return m_loaded; }
    virtual bool DetachFromCache() { return false; }          // true: nobody else uses these pixels now
    virtual void AddFlags(u32 flags) = 0;

    // Reads the pixels from an image file. Null, or what is wrong with it (with a %s for its name).
    virtual const char* Decode(const void* bytes, u32 size) = 0;
    virtual void SetPlaceholder() = 0;                        // transparent, for what cannot be read

    bool FinishLoad();                                        // reads the file now if it is on its way
    void MarkFullDirty();                                     // every device fetches the texture again

    CIGrTexture* Primary() const { return m_primary; }
    u32  Flags() const { return m_flags; }
    void SetFile(std::unique_ptr<GrTextureFile> file);
    void MarkUnusable() { m_usable = false; }

protected:
    explicit CIGrTextureData(u32 flags);

    // The number of levels to keep of an image that came with `given`.
    u32 LevelCount(ImgFormat format, const ImgSize& size, u32 given, u32 wanted) const;

    u32       m_flags;
    ImgFormat m_format = IMG_NONE;
    ImgSize   m_size;
    u32       m_levelCount = 0;
    u32       m_users = 0;
    CIGrTexture* m_primary = nullptr;             // the one texture object of pixels that never change
    bool      m_loaded = false;
    bool      m_uploadPending = false;            // no device has fetched the texture since it was marked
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
    void MakeUnique();                            // pixels of its own, before they are changed

private:
    GrRef<CIGrTextureData> m_data;
};

// Changes whenever some texture gets pixels of its own, and so another data id.
u32 GrTextureGetGeneration();

HGrTexture GrTextureWrap(CIGrTexture* texture, const char* typeName = "HGrTexture");
// Null, or what is wrong with the size; the text has a %s for the name.
const char* GrTextureCheckSize(const ImgSize& size, bool isCube);

// Texture files by name and level chain: each is read once for all textures, a few a frame.
class GrTextureCache {
public:
    explicit GrTextureCache(const char* notFound) : m_notFound(notFound) {}

    CIGrTextureData* Find(const char16_t* name, bool mips);
    // Starts to read. A disk file that does not exist leaves the placeholder and is not kept.
    void Add(const char16_t* name, bool mips, CIGrTextureData* data);
    void Update();                                // once a frame
    bool Load(GrTextureFile& file, bool wait, u32* bytesRead);
    void Reload(GrTextureFile& file, bool wait);  // the pixels are needed again
    void Forget(GrTextureFile& file);
    void Withdraw(const GrTextureFile& file);     // later requests of the name read it anew; this one goes on
    bool IsWaiting(const GrTextureFile& file) const;

private:
    bool IsMissing(const GrTextureFile& file) const;
    void Fail(GrTextureFile& file, const char* message);
    void OnArrival(u32 fileId);

    const char* m_notFound;
    static std::u16string Key(const char16_t* name, bool mips) { return name + std::u16string(mips ? u"+" : u"-"); }

    std::unordered_map<std::u16string, GrTextureFile*> m_entries;
    std::vector<GrTextureFile*> m_waiting;        // in the order of the last attempt
    std::unordered_multimap<u32, GrTextureFile*> m_missing;     // from the archive; by file id
    MissingFiles m_late{[this](u32 fileId) { OnArrival(fileId); }};
    u32 m_frame = 0;
};

struct GrTextureFile {
    GrTextureFile(GrTextureCache& owner, const char16_t* fileName, bool withMips, CIGrTextureData* target);
    ~GrTextureFile();

    GrTextureCache& cache;
    const std::u16string name;
    const bool mips;
    CIGrTextureData* const data;
    HandlePtr<HFile> file;                        // while it is being read
    u32 lastTry = 0;
};
