#include "Engine/Frame/EvtQueue.h"
#include "Engine/Frame/EvtRec.h"
#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr u32 BLOCK_BYTES = 8192;
constexpr u32 BLOCK_STEP = 1024;

u32 Padded(u32 size) { return (u32(sizeof(EvtRecordHead)) + size + 7) & ~7u; }

// Room for one more record at the end of the queue. The lock is held.
u8* Reserve(EvtQueue& queue, u32 size) {
    ASSERT(size < 0x40000000);
    u32 need = Padded(size);
    if (queue.filled.empty() || queue.filled.back()->capacity - queue.filled.back()->write < need) {
        auto fits = std::find_if(queue.free.begin(), queue.free.end(),
                                 [need](const auto& block) { return block->capacity >= need; });
        std::unique_ptr<EvtQueueBlock> block;
        if (fits != queue.free.end()) {
            block = std::move(*fits);
            queue.free.erase(fits);
        } else {
            block = std::make_unique<EvtQueueBlock>();
            block->capacity = std::max(BLOCK_BYTES, (need + BLOCK_STEP - 1) / BLOCK_STEP * BLOCK_STEP);
            block->bytes = std::make_unique_for_overwrite<u8[]>(block->capacity);
        }
        block->read = block->write = 0;
        queue.filled.push_back(std::move(block));
    }
    EvtQueueBlock& last = *queue.filled.back();
    u8* at = last.bytes.get() + last.write;
    last.write += need;
    return at;
}

u8* Put(u8* at, const void* data, u32 size) {
    ASSERT(data || !size);
    if (size)
        std::memcpy(at, data, size);
    return at + size;
}

u8* PutHead(u8* at, u32 type, u32 size, bool live) {
    EvtRecordHead head{type, live, size};
    return Put(at, &head, sizeof head);
}

}  // namespace

void EvtQueueSetLive(EvtQueue& queue, bool on) {
    std::lock_guard guard(queue.lock);
    queue.markLive = on;
}

bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size, const void* data, u32 extraSize, const void* extra,
                    bool live) {
    ASSERT(type < EvtTypeCount);
    std::lock_guard guard(queue.lock);
    if (queue.closed)
        return false;
    queue.closed = type == EvtTypeShutdown;
    u8* at = PutHead(Reserve(queue, size + extraSize), type, size + extraSize, live);
    Put(Put(at, data, size), extra, extraSize);
    return true;
}

bool EvtQueueAppend(EvtQueue& queue, u32 type, u32 size, const void* data, u32 extraSize, const void* extra) {
    // Only the context's own thread changes the marking.
    return EvtQueueAppend(queue, type, size, data, extraSize, extra, queue.markLive);
}

bool EvtQueueAppendGather(EvtQueue& queue, u32 key, u32 code, std::span<const EvtPiece> pieces) {
    u32 total = 0;
    for (const EvtPiece& piece : pieces)
        total += piece.size;
    EvtPosted header{code, key, total};
    std::lock_guard guard(queue.lock);
    if (queue.closed)
        return false;
    u32 size = u32(sizeof header) + total;
    u8* at = PutHead(Reserve(queue, size), EvtTypePosted, size, queue.markLive);
    at = Put(at, &header, sizeof header);
    for (const EvtPiece& piece : pieces)
        at = Put(at, piece.data, piece.size);
    return true;
}

bool EvtQueueAppendRecords(EvtQueue& queue, const void* buffer, u32& size) {
    const u8* begin = static_cast<const u8*>(buffer);
    const u8* cursor = begin;
    const u8* end = begin + size;
    bool taken = true;
    for (;;) {
        const u8* record = cursor;
        u32 type, bytes;
        bool live;
        const void* payload = EvtRecordParse(cursor, end, type, bytes, live);
        if (!payload)
            break;
        if (!EvtQueueAppend(queue, type, bytes, payload, 0, nullptr, live)) {
            cursor = record;
            taken = false;
            break;
        }
    }
    size = u32(cursor - begin);
    return taken;
}

u32 EvtQueueBytes(const EvtQueue& queue) {
    std::lock_guard guard(queue.lock);
    u32 bytes = 0;
    for (const auto& block : queue.filled)
        bytes += block->write - block->read;
    return bytes;
}

bool EvtQueueIsEmpty(const EvtQueue& queue) {
    std::lock_guard guard(queue.lock);
    return queue.filled.empty();
}

void EvtQueueReader::EvtQueueReaderOpen(EvtQueue& queue) {
    m_queue = &queue;
    EvtQueueBlocks idle;
    std::lock_guard guard(queue.lock);
    if (queue.filled.empty())
        return;
    m_blocks.swap(queue.filled);
    // A burst of events leaves many blocks behind; one is enough to go on with.
    if (queue.free.size() > 1) {
        idle.assign(std::make_move_iterator(queue.free.begin() + 1), std::make_move_iterator(queue.free.end()));
        queue.free.resize(1);
    }
}

const void* EvtQueueReader::EvtQueueReaderNext(u32& type, u32& size, bool& live) {
    while (m_first < m_blocks.size()) {
        EvtQueueBlock& block = *m_blocks[m_first];
        if (block.read < block.write) {
            EvtRecordHead head;
            m_last = block.read;
            std::memcpy(&head, block.bytes.get() + block.read, sizeof head);
            const u8* payload = block.bytes.get() + block.read + sizeof head;
            block.read += Padded(head.size);
            ASSERT(block.read <= block.write);
            type = head.type;
            size = head.size;
            live = head.live != 0;
            return payload;
        }
        std::lock_guard guard(m_queue->lock);
        m_queue->free.push_back(std::move(m_blocks[m_first++]));
    }
    return nullptr;
}

void EvtQueueReader::EvtQueueReaderUnread() {
    ASSERT(m_first < m_blocks.size() && m_last < m_blocks[m_first]->read);
    m_blocks[m_first]->read = m_last;
}

void EvtQueueReader::EvtQueueReaderClose() {
    std::lock_guard guard(m_queue->lock);
    if (m_first < m_blocks.size() && m_blocks[m_first]->read == m_blocks[m_first]->write)
        m_queue->free.push_back(std::move(m_blocks[m_first++]));
    m_queue->filled.insert(m_queue->filled.begin(), std::make_move_iterator(m_blocks.begin() + m_first),
                           std::make_move_iterator(m_blocks.end()));
}
