#include "Engine/Frame/EvtQueue.h"
#include "Engine/Frame/EvtRec.h"
#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr u32 MIN_BLOCK_SIZE = 8192;
constexpr u32 BLOCK_SIZE_STEP = 1024;

// Returns the size of a record with its header and padding.
u32 GetRecordSize(u32 size) { return (u32(sizeof(EvtRecordHead)) + size + 7) & ~7u; }

// Adds an empty block to the end of the queue, with space for at least `size` bytes. Takes a free block if one is large
// enough.
void AddBlock(EvtQueue& queue, u32 size) {
    auto found = std::find_if(queue.freeBlocks.begin(), queue.freeBlocks.end(),
                              [size](const auto& block) { return block->capacity >= size; });
    std::unique_ptr<EvtQueueBlock> block;
    if (found != queue.freeBlocks.end()) {
        block = std::move(*found);
        queue.freeBlocks.erase(found);
    } else {
        block = std::make_unique<EvtQueueBlock>();
        block->capacity = std::max(MIN_BLOCK_SIZE, (size + BLOCK_SIZE_STEP - 1) / BLOCK_SIZE_STEP * BLOCK_SIZE_STEP);
        block->bytes = std::make_unique_for_overwrite<u8[]>(block->capacity);
    }
    block->readOffset = block->writeOffset = 0;
    queue.filledBlocks.push_back(std::move(block));
}

// Adds space for one more record to the end of the queue, and returns its address. The caller holds the lock.
u8* AddRecord(EvtQueue& queue, u32 size) {
    ASSERT(size < 0x40000000);
    const u32 recordSize = GetRecordSize(size);
    const auto& blocks = queue.filledBlocks;
    if (blocks.empty() || blocks.back()->capacity - blocks.back()->writeOffset < recordSize)
        AddBlock(queue, recordSize);
    EvtQueueBlock& last = *blocks.back();
    u8* record = last.bytes.get() + last.writeOffset;
    last.writeOffset += recordSize;
    return record;
}

// Copies the data and returns the address after the copy.
u8* Write(u8* target, const void* data, u32 size) {
    ASSERT(data || !size);
    if (size)
        std::memcpy(target, data, size);
    return target + size;
}

u8* WriteHead(u8* target, u32 type, u32 size, bool live) {
    EvtRecordHead head{type, live, size};
    return Write(target, &head, sizeof head);
}

}  // namespace

void EvtQueueSetLive(EvtQueue& queue, bool isLive) {
    std::lock_guard guard(queue.lock);
    queue.markLive = isLive;
}

bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size, const void* data, u32 extraSize, const void* extra,
                    bool live) {
    ASSERT(type < EvtTypeCount);
    std::lock_guard guard(queue.lock);
    if (queue.isClosed)
        return false;
    queue.isClosed = type == EvtTypeShutdown;
    u8* target = WriteHead(AddRecord(queue, size + extraSize), type, size + extraSize, live);
    Write(Write(target, data, size), extra, extraSize);
    return true;
}

bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size, const void* data, u32 extraSize, const void* extra) {
    // Only the context's own thread changes `markLive`, so it needs no lock.
    return EvtQueueAppend(queue, type, size, data, extraSize, extra, queue.markLive);
}

bool EvtQueueAppendGather(EvtQueue& queue, u32 key, u32 code, std::span<const EvtPiece> pieces) {
    u32 total = 0;
    for (const EvtPiece& piece : pieces)
        total += piece.size;
    EvtPosted header{code, key, total};
    std::lock_guard guard(queue.lock);
    if (queue.isClosed)
        return false;
    u32 size = u32(sizeof header) + total;
    u8* target = WriteHead(AddRecord(queue, size), EvtTypePosted, size, queue.markLive);
    target = Write(target, &header, sizeof header);
    for (const EvtPiece& piece : pieces)
        target = Write(target, piece.data, piece.size);
    return true;
}

bool EvtQueueAppendRecords(EvtQueue& queue, const void* buffer, u32& size) {
    const u8* begin = static_cast<const u8*>(buffer);
    const u8* cursor = begin;
    const u8* end = begin + size;
    bool isAccepted = true;
    for (;;) {
        const u8* recordStart = cursor;     // EvtRecordParse moves the cursor to the next record
        u32 type, payloadSize;
        bool live;
        const void* payload = EvtRecordParse(cursor, end, type, payloadSize, live);
        if (!payload)
            break;
        if (!EvtQueueAppend(queue, type, payloadSize, payload, 0, nullptr, live)) {    // the queue is closed
            cursor = recordStart;
            isAccepted = false;
            break;
        }
    }
    size = u32(cursor - begin);
    return isAccepted;
}

u32 EvtQueueBytes(const EvtQueue& queue) {
    std::lock_guard guard(queue.lock);
    u32 bytes = 0;
    for (const auto& block : queue.filledBlocks)
        bytes += block->writeOffset - block->readOffset;
    return bytes;
}

bool EvtQueueIsEmpty(const EvtQueue& queue) {
    std::lock_guard guard(queue.lock);
    return queue.filledBlocks.empty();
}

void EvtQueueReader::EvtQueueReaderOpen(EvtQueue& queue) {
    m_queue = &queue;
    EvtQueueBlocks unneededBlocks;          // declared before the guard, so that they are freed after the unlocking
    std::lock_guard guard(queue.lock);
    if (queue.filledBlocks.empty())
        return;
    m_blocks.swap(queue.filledBlocks);
    // A burst of events leaves many free blocks. Keep only one.
    auto& freeBlocks = queue.freeBlocks;
    if (freeBlocks.size() > 1) {
        unneededBlocks.assign(std::make_move_iterator(freeBlocks.begin() + 1),
                              std::make_move_iterator(freeBlocks.end()));
        freeBlocks.resize(1);
    }
}

// Blocks that have been read completely return to the queue, which reuses them.
const void* EvtQueueReader::EvtQueueReaderNext(u32& type, u32& size, bool& live) {
    while (m_blockIndex < m_blocks.size()) {
        EvtQueueBlock& block = *m_blocks[m_blockIndex];
        if (block.readOffset < block.writeOffset) {
            EvtRecordHead head;
            m_lastRecordOffset = block.readOffset;
            std::memcpy(&head, block.bytes.get() + block.readOffset, sizeof head);
            const u8* payload = block.bytes.get() + block.readOffset + sizeof head;
            block.readOffset += GetRecordSize(head.size);
            ASSERT(block.readOffset <= block.writeOffset);
            type = head.type;
            size = head.size;
            live = head.live != 0;
            return payload;
        }
        std::lock_guard guard(m_queue->lock);
        m_queue->freeBlocks.push_back(std::move(m_blocks[m_blockIndex++]));
    }
    return nullptr;
}

void EvtQueueReader::EvtQueueReaderUnread() {
    ASSERT(m_blockIndex < m_blocks.size() && m_lastRecordOffset < m_blocks[m_blockIndex]->readOffset);
    m_blocks[m_blockIndex]->readOffset = m_lastRecordOffset;
}

void EvtQueueReader::EvtQueueReaderClose() {
    std::lock_guard guard(m_queue->lock);
    // If all records of the current block were read, it can be reused. The remaining blocks return to the front of the
    // queue.
    if (m_blockIndex < m_blocks.size() && m_blocks[m_blockIndex]->readOffset == m_blocks[m_blockIndex]->writeOffset)
        m_queue->freeBlocks.push_back(std::move(m_blocks[m_blockIndex++]));
    EvtQueueBlocks& filledBlocks = m_queue->filledBlocks;
    filledBlocks.insert(filledBlocks.begin(), std::make_move_iterator(m_blocks.begin() + m_blockIndex),
                        std::make_move_iterator(m_blocks.end()));
}
