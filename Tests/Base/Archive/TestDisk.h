#pragma once
#include "Base/Archive/Archive.h"

#include <cstring>
#include <deque>
#include <functional>
#include <random>
#include <vector>

// An in-memory disk for one archive. Like a real disk, it may keep writes in a cache until a flush. It can lose power,
// and writes can fail.
class TestDisk final : public ArchiveIo {
public:
    TestDisk() = default;
    explicit TestDisk(std::vector<u8> image) : m_current(image), m_durable(std::move(image)) {}

    Archive* archive = nullptr;
    u32 writes = 0;                             // number of writes so far
    u32 failFrom = ~0u, failUntil = ~0u;        // writes and flushes fail while `writes` is in this range
    std::function<void()> onFlushQueued, onFlushDone;

    const std::vector<u8>& Image() const { return m_current; }
    bool IsIdle() const { return m_queue.empty(); }

    // Performs up to this many queued requests.
    void Run(u32 maxRequests = ~0u) {
        for (; maxRequests && !m_queue.empty(); --maxRequests) {
            Queued next = std::move(m_queue.front());
            m_queue.pop_front();
            if (next.readInto) {
                Read(next.readInto, next.offset, u32(next.data.size()));
                continue;
            }
            bool success = true;
            if (next.request == ArchiveRequest::Write)
                success = Write(next.data.data(), next.offset, u32(next.data.size()));
            if (next.request == ArchiveRequest::Flush) {
                success = writes < failFrom || writes >= failUntil;
                if (success)
                    Flush();
            }
            ArchiveRequestDone(archive, next.request, success);
        }
    }

    // Returns what a disk may contain after a power failure: everything flushed, and any part of the other writes, even
    // incomplete ones.
    std::vector<u8> CutPower(std::mt19937& random) const {
        std::vector<u8> image = m_durable;
        u32 kind = random() % 4;                // none of the unflushed writes, all of them, or some
        for (const UnflushedWrite& write : m_unflushed) {
            size_t size = write.data.size();
            if (kind >= 2 && random() % 2)
                size = random() % (size + 1);
            if (kind != 0)
                Apply(image, write.data.data(), write.offset, size);
        }
        return image;
    }

    bool Read(void* data, u64 offset, u32 size) override {
        u32 available = offset < m_current.size() ? u32(std::min<u64>(size, m_current.size() - offset)) : 0;
        if (available)
            std::memcpy(data, m_current.data() + offset, available);
        std::memset(static_cast<u8*>(data) + available, 0, size - available);
        return true;
    }
    bool Write(const void* data, u64 offset, u32 size) override {
        u32 number = writes++;
        if (number >= failFrom && number < failUntil)
            return false;
        auto bytes = static_cast<const u8*>(data);
        Apply(m_current, bytes, offset, size);
        m_unflushed.push_back({offset, {bytes, bytes + size}});
        return true;
    }
    void QueueRead(void* data, u64 offset, u32 size) override {
        m_queue.push_back({ArchiveRequest::Write, offset, std::vector<u8>(size), data});
    }
    void QueueWrite(const void* data, u64 offset, u32 size) override {
        auto bytes = static_cast<const u8*>(data);
        m_queue.push_back({ArchiveRequest::Write, offset, {bytes, bytes + size}, nullptr});
    }
    void QueueFlush() override {
        if (onFlushQueued)
            onFlushQueued();
        m_queue.push_back({ArchiveRequest::Flush, 0, {}, nullptr});
    }
    void QueueBarrier() override { m_queue.push_back({ArchiveRequest::Barrier, 0, {}, nullptr}); }

private:
    struct Queued {
        ArchiveRequest request;
        u64 offset;
        std::vector<u8> data;
        void* readInto;
    };
    struct UnflushedWrite {
        u64 offset;
        std::vector<u8> data;
    };

    static void Apply(std::vector<u8>& image, const u8* data, u64 offset, size_t size) {
        if (image.size() < offset + size)
            image.resize(offset + size);
        if (size)
            std::memcpy(image.data() + offset, data, size);
    }
    void Flush() {
        m_durable = m_current;
        m_unflushed.clear();
        if (onFlushDone)
            onFlushDone();
    }

    std::deque<Queued> m_queue;
    std::vector<u8> m_current;
    std::vector<u8> m_durable;
    std::vector<UnflushedWrite> m_unflushed;    // written since the last flush
};
