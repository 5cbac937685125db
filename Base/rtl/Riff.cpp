/*
 * Holds binary data as chunks that are found by a number, and converts between them and a flat
 * layout: a signature, a version byte, then the id, size and data of each chunk. Opening a
 * container only points the chunks at its bytes, while a chunk that is written gets its data from
 * its own buffer. Data is read between Lock and Unlock and replaced between BeginWrite and
 * EndWrite, and each chunk keeps track of both so that they can't overlap. The cursor functions at
 * the end take strings and byte ranges from a block of memory.
 */
#include "Base/rtl/Riff.h"

#include "Base/rtl/Hash.h"
#include "Base/rtl/Log.h"

namespace {

constexpr u8 SIGNATURE[4] = {'f', 'f', 'm', 'q'};
constexpr u32 HEADER_SIZE = 5;          // signature and version
constexpr u32 CHUNK_HEADER_SIZE = 8;    // id and size
constexpr u32 VERSION_MAX = 8;

struct Chunk {
    u32        id;
    bool       isWriting = false;
    u32        lockCount = 0;
    const u8*  data = nullptr;          // points into the container or into `buffer`
    // 0 means that the chunk has no data: Lock returns null for it, and Write leaves it out.
    u32        size = 0;
    TArray<u8> buffer = TArray<u8>(256);
    THashLink  hashLink;
};

// Copies the bytes because they may be unaligned. The first chunk header, for example, begins at
// offset 5.
u32 ReadU32(const u8* data) {
    u32 value;
    MemCopy(&value, data, sizeof value);
    return value;
}

}

class CRiff final : public CRefObject {
public:
    explicit CRiff(u32 version, u32 flags) : m_version(u8(version)), m_writable(flags & RiffWritable) {}
    ~CRiff() override {
        m_chunks.DeleteAll();
        MemFree(m_copy);
    }

    void Read(u32 flags, u32 size, const u8* data) {
        // With RiffInPlace the chunks point into the caller's memory, which must then stay valid
        // and unchanged as long as they are used.
        if (!(flags & RiffInPlace))
            data = m_copy = static_cast<u8*>(MemDup(data, size));

        // An incomplete chunk at the end is ignored.
        u32 offset = HEADER_SIZE;
        // `size` must be at least HEADER_SIZE, or the subtraction wraps; RiffOpen checks this
        // through RiffGetVersion. Comparing with the bytes that are left avoids an overflow of
        // offset + chunkSize. With 20 bytes, the first chunk's data begins at 13, so a chunk size
        // of 7 fits and 8 ends the loop.
        while (size - offset >= CHUNK_HEADER_SIZE) {
            u32 id = ReadU32(data + offset), chunkSize = ReadU32(data + offset + 4);
            offset += CHUNK_HEADER_SIZE;
            if (chunkSize > size - offset)
                break;
            // If an id occurs twice, the later data replaces the earlier. An empty chunk is
            // dropped before that and leaves earlier data in place.
            if (chunkSize == 0)
                LogPrintf(LOG_PERF, "Riff: Discarding zero byte chunk %u", id);
            else
                SetData(FindOrAdd(id), data + offset, chunkSize);
            offset += chunkSize;
        }
    }

    const u8* Lock(u32 id, u32* size) {
        Chunk* chunk = m_chunks.Find(id);
        *size = 0;
        if (!chunk)
            return nullptr;
        ASSERT(!chunk->isWriting);
        if (chunk->size == 0)
            return nullptr;
        // Only a lock that returns data is counted, so Unlock must not be called after a null
        // result. While the count isn't 0, BeginWrite asserts, which keeps the returned pointer
        // valid.
        ++chunk->lockCount;
        *size = chunk->size;
        return chunk->data;
    }

    void Unlock(u32 id) {
        Chunk* chunk = m_chunks.Find(id);
        ASSERT(chunk && !chunk->isWriting && chunk->lockCount > 0);
        --chunk->lockCount;
    }

    // The old data is gone from here on, and until EndWrite the chunk counts as empty in Write.
    // The caller fills the returned buffer, which may move as it grows, so `data` is only set at
    // the end.
    TArray<u8>& BeginWrite(u32 id) {
        ASSERT(m_writable);
        Chunk& chunk = FindOrAdd(id);
        ASSERT(!chunk.isWriting && chunk.lockCount == 0);
        SetData(chunk, nullptr, 0);
        chunk.isWriting = true;
        chunk.buffer.Clear();
        return chunk.buffer;
    }

    // From now on `data` points into the buffer, so the caller must no longer change the array it
    // got from BeginWrite. If nothing was added, the chunk counts as missing.
    void EndWrite(u32 id) {
        Chunk* chunk = m_chunks.Find(id);
        ASSERT(chunk && chunk->isWriting);
        chunk->isWriting = false;
        SetData(*chunk, chunk->buffer.Data(), chunk->buffer.Count());
    }

    // Appends to what `output` already contains. The assertion checks that SetData has kept the
    // running total right.
    void Write(TArray<u8>& output) const {
        size_t start = output.Count();
        output.Reserve(start + m_serialisedSize);
        output.AddMany(SIGNATURE);
        output.Add(m_version);
        for (const Chunk& chunk : m_chunks) {
            if (chunk.size == 0)
                continue;
            u32 header[] = {chunk.id, chunk.size};
            output.AddMany(reinterpret_cast<const u8*>(header), sizeof header);
            output.AddMany(chunk.data, chunk.size);
        }
        ASSERT(output.Count() - start == m_serialisedSize);
    }

private:
    Chunk& FindOrAdd(u32 id) {
        Chunk* chunk = m_chunks.Find(id);
        if (!chunk)
            m_chunks.Add(chunk = new Chunk{.id = id});
        return *chunk;
    }

    void SetData(Chunk& chunk, const u8* data, u32 size) {
        auto getStoredSize = [](u32 size) { return size ? size_t(size) + CHUNK_HEADER_SIZE : 0; };
        // Unsigned wrapping gives the right total even if a chunk shrinks. If the only chunk goes
        // from 100 bytes to 20, the total changes from 113 by 28 - 108 to 33.
        m_serialisedSize += getStoredSize(size) - getStoredSize(chunk.size);
        chunk.data = data;
        chunk.size = size;
    }

    u8                                           m_version;
    bool                                         m_writable;
    size_t                                       m_serialisedSize = HEADER_SIZE;
    u8*                                          m_copy = nullptr;    // of the data, unless RiffInPlace was set
    THash<Chunk, &Chunk::id, &Chunk::hashLink>   m_chunks;
};

static CRiff& Get(HRiff riff) {
    CRiff* object = HandleGet(riff, 0);
    ASSERT(object != nullptr);
    return *object;
}

// 0 stands for data that can't be opened: too short, without the signature, or with a version
// above VERSION_MAX.
u8 RiffGetVersion(u32 size, const void* data) {
    ASSERT(data != nullptr);
    if (size < HEADER_SIZE || MemCompare(data, SIGNATURE, sizeof SIGNATURE) != 0)
        return 0;
    u8 version = static_cast<const u8*>(data)[4];
    return version <= VERSION_MAX ? version : 0;
}

HRiff RiffCreate(u32 version) {
    ASSERT(version >= 1 && version <= VERSION_MAX);
    return HandleCreate(new CRiff(version, RiffWritable), "HRiff", 0);
}

HRiff RiffOpen(u32 flags, u32 size, const void* data) {
    u8 version = RiffGetVersion(size, data);
    ASSERT(version != 0);
    CRiff* riff = new CRiff(version, flags);
    riff->Read(flags, size, static_cast<const u8*>(data));
    return HandleCreate(riff, "HRiff", 0);
}

const u8* RiffLockChunk(HRiff riff, u32 id, u32* size) {
    ASSERT(size != nullptr);
    return Get(riff).Lock(id, size);
}
void RiffUnlockChunk(HRiff riff, u32 id) { Get(riff).Unlock(id); }
TArray<u8>& RiffBeginChunkWrite(HRiff riff, u32 id) { return Get(riff).BeginWrite(id); }
void RiffEndChunkWrite(HRiff riff, u32 id) { Get(riff).EndWrite(id); }
void RiffWrite(HRiff riff, TArray<u8>& output) { Get(riff).Write(output); }

// Returns the text at the cursor, and moves the cursor past its terminator. If there is none, returns null and leaves
// the cursor where it is.
template <typename Char>
static const Char* TakeString(const u8** cursor, const u8* end) {
    // Characters are copied out one at a time because the cursor may be unaligned. With the bytes
    // of ab, a zero and c, the first call returns ab and moves to c. The second finds no
    // terminator and returns null. The text isn't copied, so it lives only as long as the block.
    const u8* const start = *cursor;
    const u8* next = start;
    while (size_t(end - next) >= sizeof(Char)) {
        Char c;
        MemCopy(&c, next, sizeof c);
        next += sizeof c;
        if (c == 0) {
            *cursor = next;
            return reinterpret_cast<const Char*>(start);
        }
    }
    return nullptr;
}

const char* StrCursorNext(const u8** cursor, const u8* end) { return TakeString<char>(cursor, end); }
const char16_t* WStrCursorNext(const u8** cursor, const u8* end) { return TakeString<char16_t>(cursor, end); }

const u8* ByteCursorTake(const u8** cursor, const u8* end, size_t size) {
    const u8* const start = *cursor;
    // Compares with the bytes that are left instead of adding to the pointer, so a huge size can't
    // overflow. A size of 0 succeeds even at the end, and a failure leaves the cursor where it is.
    if (size > size_t(end - start))
        return nullptr;
    *cursor = start + size;
    return start;
}
