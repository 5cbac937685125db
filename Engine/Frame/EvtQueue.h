#pragma once
#include "Engine/Frame/Evt.h"
#include <memory>
#include <mutex>
#include <vector>

// Events on their way to a context. Any thread appends; the context takes all that is there in one step and reads it
// without the lock. Blocks are reused, so in the steady state a post allocates nothing.

// A stored event; the payload follows and is padded so that the next one is aligned. Payloads start 4 bytes past an
// aligned address: posted data, which stands behind 12 bytes of its own header, is then aligned for any type.
struct EvtRecordHead {
    u32 type;
    u32 live;
    u32 size;
};

struct EvtQueueBlock {
    u32 read = 0;
    u32 write = 0;
    u32 capacity = 0;
    std::unique_ptr<u8[]> bytes;
};

using EvtQueueBlocks = std::vector<std::unique_ptr<EvtQueueBlock>>;

struct EvtQueue {
    mutable std::mutex lock;                // guards everything below
    bool closed = false;                    // a shutdown was appended, nothing may follow it
    bool markLive = false;                  // what the plain appends write is live
    EvtQueueBlocks filled;                  // oldest first
    EvtQueueBlocks free;
};

void EvtQueueSetLive(EvtQueue& queue, bool on);
// The payload is data followed by extra. False when the queue is closed.
bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size, const void* data, u32 extraSize, const void* extra,
                    bool live);
bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size = 0, const void* data = nullptr, u32 extraSize = 0,
                    const void* extra = nullptr);
bool EvtQueueAppendGather(EvtQueue& queue, u32 key, u32 code, std::span<const EvtPiece> pieces);
// Records in the format of recordings. size becomes the bytes taken: an incomplete or invalid record ends the parsing.
bool EvtQueueAppendRecords(EvtQueue& queue, const void* buffer, u32& size);
u32  EvtQueueBytes(const EvtQueue& queue);
bool EvtQueueIsEmpty(const EvtQueue& queue);

// Takes the events that are queued now; those appended later wait for the next reader. What was not read goes back to
// the front of the queue.
class EvtQueueReader {
public:
    explicit EvtQueueReader(EvtQueue& queue) { EvtQueueReaderOpen(queue); }
    ~EvtQueueReader() { EvtQueueReaderClose(); }
    EvtQueueReader(const EvtQueueReader&) = delete;
    EvtQueueReader& operator=(const EvtQueueReader&) = delete;

    // The payload, valid until the next call; null at the end.
    const void* EvtQueueReaderNext(u32& type, u32& size, bool& live);
    void EvtQueueReaderUnread();            // the record just read will be the next again

private:
    void EvtQueueReaderOpen(EvtQueue& queue);
    void EvtQueueReaderClose();

    EvtQueue* m_queue = nullptr;
    EvtQueueBlocks m_blocks;
    size_t m_first = 0;                     // of the blocks, the one being read
    u32 m_last = 0;                         // where the record just read begins
};
