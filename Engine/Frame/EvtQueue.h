#pragma once
#include "Engine/Frame/Evt.h"
#include <memory>
#include <mutex>
#include <vector>

// The queue of events for a context. Any thread can append. The context takes all queued events in one step and reads
// them without the lock. Blocks are reused, so posting normally allocates no memory.

// A stored event. The payload follows, padded so that the next event is aligned. Payloads start 4 bytes after an
// aligned address, so that posted data, which has a header of 12 bytes, is aligned for any type.
struct EvtRecordHead {
    u32 type;
    u32 live;
    u32 size;
};

struct EvtQueueBlock {
    u32 readOffset = 0;
    u32 writeOffset = 0;
    u32 capacity = 0;
    std::unique_ptr<u8[]> bytes;
};

using EvtQueueBlocks = std::vector<std::unique_ptr<EvtQueueBlock>>;

struct EvtQueue {
    mutable std::mutex lock;                // guards everything below
    bool isClosed = false;                  // a shutdown event was appended, so nothing can follow
    bool markLive = false;                  // marks events as live if they are appended without an explicit flag
    EvtQueueBlocks filledBlocks;            // oldest first
    EvtQueueBlocks freeBlocks;
};

void EvtQueueSetLive(EvtQueue& queue, bool isLive);
// The payload is `data` followed by `extra`. Returns false if the queue is closed.
bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size, const void* data, u32 extraSize, const void* extra,
                    bool live);
bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size = 0, const void* data = nullptr, u32 extraSize = 0,
                    const void* extra = nullptr);
bool EvtQueueAppendGather(EvtQueue& queue, u32 key, u32 code, std::span<const EvtPiece> pieces);
// Appends recorded events. `size` is the size of `buffer`, and receives the number of bytes used: parsing stops at an
// incomplete or invalid record.
bool EvtQueueAppendRecords(EvtQueue& queue, const void* buffer, u32& size);
u32  EvtQueueBytes(const EvtQueue& queue);
bool EvtQueueIsEmpty(const EvtQueue& queue);

// Takes all events that are in the queue. The next reader gets those that are appended later. The destructor returns
// unread events to the front of the queue.
class EvtQueueReader {
public:
    explicit EvtQueueReader(EvtQueue& queue) { EvtQueueReaderOpen(queue); }
    ~EvtQueueReader() { EvtQueueReaderClose(); }
    EvtQueueReader(const EvtQueueReader&) = delete;
    EvtQueueReader& operator=(const EvtQueueReader&) = delete;

    // Returns the payload, which is valid until the next call, or null at the end.
    const void* EvtQueueReaderNext(u32& type, u32& size, bool& live);
    void EvtQueueReaderUnread();            // the next call returns the last record again

private:
    void EvtQueueReaderOpen(EvtQueue& queue);
    void EvtQueueReaderClose();
    EvtQueue* m_queue = nullptr;
    EvtQueueBlocks m_blocks;
    size_t m_blockIndex = 0;                // index of the block being read
    u32 m_lastRecordOffset = 0;             // start of the last record
};
