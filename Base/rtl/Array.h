#pragma once
#include "Base/rtl/Mem.h"

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

// Extends the block of an array in place and returns it, if possible. Otherwise returns a new block, and the caller has
// to move the elements to it and free the old one. Returns null for 0 bytes.
void* ArrayRealloc(void* block, size_t bytes);

// Returns the new capacity of an array that has space for `alloc` elements and needs space for `required`. Small arrays
// double their capacity. Larger ones grow in steps of `chunk` elements. Once the array has 16 times as many elements,
// `chunk` is doubled.
size_t ArrayCalcGrowth(size_t required, size_t alloc, u32& chunk);

// An array that allocates exactly the requested capacity. Trivially copyable elements are copied byte by byte, and new
// ones are left uninitialised. Others are moved, and new ones are default-constructed.
template <typename T>
class TBaseArray {
public:
    using value_type = T;

    constexpr TBaseArray() = default;
    TBaseArray(const TBaseArray& source) { CopyConstruct(source); }
    TBaseArray(TBaseArray&& source) noexcept { SwapBlocks(source); }
    ~TBaseArray() { Destroy(); }
    TBaseArray& operator=(const TBaseArray& source) {
        if (this != &source)
            Assign(source.m_data, source.m_count);
        return *this;
    }
    TBaseArray& operator=(TBaseArray&& source) noexcept {
        if (this != &source) {
            Destroy();
            SwapBlocks(source);
        }
        return *this;
    }

    u32 Count() const { return m_count; }
    u32 Alloc() const { return m_alloc; }    // the capacity
    bool IsEmpty() const { return m_count == 0; }
    T* Data() { return m_data; }
    const T* Data() const { return m_data; }

    T* At(size_t index) {
        ASSERT(index < m_count);
        return m_data + index;
    }
    const T* At(size_t index) const {
        ASSERT(index < m_count);
        return m_data + index;
    }
    T& operator[](size_t index) { return *At(index); }
    const T& operator[](size_t index) const { return *At(index); }
    T& Last() { return *At(size_t(m_count) - 1); }
    const T& Last() const { return *At(size_t(m_count) - 1); }

    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    const T* begin() const { return m_data; }
    const T* end() const { return m_data + m_count; }
    size_t size() const { return m_count; }
    T* data() { return m_data; }
    const T* data() const { return m_data; }

    // Sets the capacity to `newAlloc` elements and the number of elements to `newCount`.
    void Reallocate(size_t newAlloc, size_t newCount) {
        ASSERT(newCount <= newAlloc);
        if (newCount < m_count)
            Truncate(newCount);
        if (newAlloc != m_alloc)
            SetAlloc(newAlloc);
        ConstructUpTo(newCount);
    }

    void Truncate(size_t newCount) {
        ASSERT(newCount <= m_count);
        std::destroy(m_data + newCount, m_data + m_count);
        m_count = u32(newCount);
    }
    void Clear() { Truncate(0); }

    void Destroy() {
        Clear();
        MemFree(m_data);
        m_data = nullptr;
        m_alloc = 0;
    }

    // Both ranges must be inside the array; they may overlap.
    void MoveElements(size_t target, size_t source, size_t count) {
        ASSERT(count <= m_count && target <= m_count - count && source <= m_count - count);
        if (target <= source)
            std::move(m_data + source, m_data + source + count, m_data + target);
        else
            std::move_backward(m_data + source, m_data + source + count, m_data + target + count);
    }

    void RemoveAt(size_t index, size_t count = 1) {
        ASSERT(index <= m_count && count <= m_count - index);
        MoveElements(index, index + count, m_count - index - count);
        Truncate(m_count - count);
    }

protected:
    static constexpr bool IS_PLAIN = std::is_trivially_copyable_v<T>;
    static_assert(alignof(T) <= alignof(std::max_align_t));

    void CopyConstruct(const TBaseArray& source) { Assign(source.m_data, source.m_count); }

    // Replaces the elements. Never reduces the capacity.
    void Assign(const T* source, size_t count) {
        Clear();
        if (count > m_alloc)
            SetAlloc(count);
        std::uninitialized_copy_n(source, count, m_data);
        m_count = u32(count);
    }

    void SetAlloc(size_t newAlloc) {
        ASSERT(newAlloc <= MEM_SIZE_MAX / sizeof(T));
        if (newAlloc == 0) {
            MemFree(m_data);
            m_data = nullptr;
        } else if constexpr (IS_PLAIN) {
            m_data = static_cast<T*>(MemRealloc(static_cast<void*>(m_data), newAlloc * sizeof(T)));
        } else {
            // Unless the block could be extended in place, move the elements to a new one.
            T* newBlock = static_cast<T*>(ArrayRealloc(m_data, newAlloc * sizeof(T)));
            if (newBlock != m_data) {
                std::uninitialized_move(m_data, m_data + m_count, newBlock);
                std::destroy(m_data, m_data + m_count);
                MemFree(m_data);
                m_data = newBlock;
            }
        }
        m_alloc = u32(newAlloc);
    }

    void ConstructUpTo(size_t newCount) {
        if constexpr (!std::is_trivially_default_constructible_v<T>)
            std::uninitialized_value_construct(m_data + m_count, m_data + newCount);
        m_count = u32(newCount);
    }

    void SwapBlocks(TBaseArray& other) noexcept {
        std::swap(m_data, other.m_data);
        std::swap(m_alloc, other.m_alloc);
        std::swap(m_count, other.m_count);
    }

    T*  m_data = nullptr;
    u32 m_alloc = 0;
    u32 m_count = 0;
};

// An array whose capacity grows automatically.
template <typename T>
class TArray : public TBaseArray<T> {
    using Base = TBaseArray<T>;
    using Base::m_alloc;
    using Base::m_count;
    using Base::m_data;

public:
    constexpr TArray() = default;
    constexpr explicit TArray(u32 chunk) : m_chunk(chunk) { ASSERT(chunk > 0); }
    TArray(std::initializer_list<T> elements) { AddMany(elements.begin(), elements.size()); }
    TArray(const TArray&) = default;
    TArray(TArray&&) noexcept = default;
    TArray& operator=(const TArray&) = default;
    TArray& operator=(TArray&&) noexcept = default;

    u32 Chunk() const { return m_chunk; }

    static size_t CalcGrowth(size_t required, size_t alloc, u32& chunk) {
        return ArrayCalcGrowth(required, alloc, chunk);
    }

    // Makes space for at least `minAlloc` elements and sets the number of elements to `newCount`.
    void Grow(size_t minAlloc, size_t newCount) {
        ASSERT(newCount <= minAlloc || newCount <= m_alloc);
        if (newCount < m_count)
            Base::Truncate(newCount);
        if (minAlloc > m_alloc)
            Base::SetAlloc(CalcGrowth(minAlloc, m_alloc, m_chunk));
        Base::ConstructUpTo(newCount);
    }
    void Reserve(size_t minAlloc) { Grow(minAlloc, m_count); }
    void SetCount(size_t newCount) { Grow(newCount, newCount); }

    // Can only increase the count. Without `zero`, trivially copyable elements stay uninitialised.
    void SetCountZeroed(size_t newCount, bool zero = true) {
        if (newCount <= m_count)
            return;
        size_t oldCount = m_count;
        Grow(newCount, newCount);
        if constexpr (Base::IS_PLAIN)
            if (zero)
                MemZero(static_cast<void*>(m_data + oldCount), (newCount - oldCount) * sizeof(T));
    }

    // Returns the new count. The element may be in this array.
    u32 Add(const T& element) {
        Emplace(element);
        return m_count;
    }
    u32 Add(T&& element) {
        Emplace(std::move(element));
        return m_count;
    }

    template <typename... Args>
    T& Emplace(Args&&... args) {
        if (m_count < m_alloc) {
            T* added = new (static_cast<void*>(m_data + m_count)) T(std::forward<Args>(args)...);
            ++m_count;
            return *added;
        }
        // Create the element before the others are moved: the arguments may refer to one of them.
        T element(std::forward<Args>(args)...);
        Base::SetAlloc(CalcGrowth(size_t(m_count) + 1, m_alloc, m_chunk));
        T* added = new (static_cast<void*>(m_data + m_count)) T(std::move(element));
        ++m_count;
        return *added;
    }

    // The elements must not be in this array.
    void AddMany(const T* elements, size_t count) {
        Reserve(m_count + count);
        std::uninitialized_copy_n(elements, count, m_data + m_count);
        m_count += u32(count);
    }
    void AddMany(std::span<const T> elements) { AddMany(elements.data(), elements.size()); }

    T& InsertAt(size_t index, T element) {
        ASSERT(index <= m_count);
        Emplace(std::move(element));
        std::rotate(m_data + index, m_data + m_count - 1, m_data + m_count);
        return m_data[index];
    }

private:
    u32 m_chunk = 64;
};

// A set of bits in 32-bit words. The last word is never 0, so equal sets have equal words.
class TBitArray {
public:
    const TArray<u32>& Words() const { return m_words; }
    bool IsEmpty() const { return m_words.IsEmpty(); }
    void Clear() { m_words.Clear(); }

    bool Get(u32 bit) const { return bit / 32 < m_words.Count() && (m_words[bit / 32] >> (bit % 32) & 1); }
    void Set(u32 bit, bool value = true);

    void SetBytes(const void* source, size_t size);
    void OrWith(const TBitArray& other);

    // Return the index of the first set or clear bit, or -1. The search begins at the word `startWord`, in which only
    // the bits in `firstMask` are searched.
    s32 FindSet(u32 startWord = 0, u32 firstMask = ~0u) const { return Find(startWord, firstMask, 0); }
    s32 FindClear(u32 startWord = 0, u32 firstMask = ~0u) const { return Find(startWord, firstMask, ~0u); }

    // Bit fields of 1 to 32 bits. The value must fit.
    void SetBits(u32 position, u32 width, u32 value);
    u32 GetBits(u32 position, u32 width) const;

    bool operator==(const TBitArray& other) const {
        return std::equal(m_words.begin(), m_words.end(), other.m_words.begin(), other.m_words.end());
    }

private:
    s32 Find(u32 startWord, u32 firstMask, u32 invertMask) const;
    void RemoveTrailingZeroWords();

    TArray<u32> m_words;
};

// A queue of trivially copyable elements in a ring buffer.
template <typename T>
class TFifo {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    constexpr TFifo() = default;
    constexpr explicit TFifo(u32 chunk) : m_chunk(chunk) {}
    TFifo(const TFifo&) = delete;
    TFifo& operator=(const TFifo&) = delete;
    ~TFifo() { MemFree(m_buffer); }

    u32 Count() const { return m_count; }
    u32 Alloc() const { return m_alloc; }
    bool IsEmpty() const { return m_count == 0; }

    // Index 0 is the oldest element.
    T& operator[](size_t index) {
        ASSERT(index < m_count);
        return m_buffer[Wrap(m_front + index)];
    }

    void PushBack(const T& element) {
        T copy = element;
        Resize(size_t(m_count) + 1, m_count);
        m_buffer[Wrap(size_t(m_front) + m_count)] = copy;
        ++m_count;
    }

    T PopFront() {
        ASSERT(m_count > 0);
        T element = m_buffer[m_front];
        Resize(m_alloc, m_count - 1);
        return element;
    }

    // A smaller count drops the oldest elements. A larger one adds uninitialised elements. The capacity never shrinks.
    void Resize(size_t newAlloc, size_t newCount) {
        if (newCount < m_count) {
            m_front = Wrap(m_front + (m_count - newCount));
            m_count = u32(newCount);
        }
        if (newAlloc > m_alloc)
            SetAlloc(CalcGrowth(newAlloc));
        ASSERT(newCount <= m_alloc);
        m_count = u32(newCount);
    }

private:
    u32 Wrap(size_t index) const { return u32(index >= m_alloc && m_alloc ? index - m_alloc : index); }

    size_t CalcGrowth(size_t required) {
        size_t doubled = size_t(m_alloc) * 2;
        if (m_alloc == 0 || required >= std::max<size_t>(m_chunk, doubled))
            return required;
        if (required < 64 && m_chunk == 0)
            return std::max(doubled, required);
        if (m_chunk == 0)
            m_chunk = 64;
        return std::max<size_t>(size_t(m_alloc) + m_chunk, (required + m_chunk - 1) / m_chunk * m_chunk);
    }

    void SetAlloc(size_t alloc) {
        ASSERT(alloc <= MEM_SIZE_MAX / sizeof(T));
        size_t oldAlloc = m_alloc;
        m_buffer = static_cast<T*>(MemRealloc(static_cast<void*>(m_buffer), alloc * sizeof(T)));
        m_alloc = u32(alloc);
        // If the elements wrap around the old end, move the part before it to the new end.
        if (size_t(m_front) + m_count > oldAlloc) {
            size_t frontCount = oldAlloc - m_front;         // elements from the front of the queue to the old end
            MemMove(m_buffer + alloc - frontCount, m_buffer + m_front, frontCount * sizeof(T));
            m_front = u32(alloc - frontCount);
        }
    }

    T*  m_buffer = nullptr;
    u32 m_alloc = 0;
    u32 m_count = 0;
    u32 m_front = 0;
    u32 m_chunk = 0;    // 0: doubles while there are fewer than 64 elements, then becomes 64
};

// Cells stored in square tiles. Tiles and the cells in them are in row-major order.
template <typename T>
struct MapTileGrid {
    static constexpr u32 TILE_SIZE = 32;

    u32        tilesPerRow = 0;
    TArray<T*> tiles;
};

// Iterates over the cells of a MapTileGrid from `startColumn` to `endColumn` (excluded), row by row. Each run of cells
// is inside one tile. After the last row of tiles, the iteration continues at the origin of the grid, so the caller has
// to stop at its own last row.
template <typename T>
class MapTileIter {
    static constexpr u32 TILE_SIZE = MapTileGrid<T>::TILE_SIZE;

public:
    MapTileIter(const MapTileGrid<T>& grid, u32 startColumn, u32 endColumn)
        : m_grid(grid), m_startColumn(startColumn), m_endColumn(endColumn) {}

    u32 Column() const { return m_column; }
    u32 Row() const { return m_row; }
    std::span<T> Run() const { return {m_firstCell, m_runLength}; }

    // Moves to a cell. If that is after the last tile, moves to the origin instead, so that there is always a run.
    void Seek(u32 column, u32 row) {
        size_t tile = TileIndex(column, row);
        const bool isAfterLastTile = tile >= m_grid.tiles.Count();
        if (isAfterLastTile) {
            column = row = 0;
            tile = 0;
        }
        m_column = column;
        m_row = row;
        m_runLength = std::min(m_endColumn - column, TILE_SIZE - column % TILE_SIZE);
        m_firstCell = m_grid.tiles[tile] + row % TILE_SIZE * TILE_SIZE + column % TILE_SIZE;
    }

    void NextRun() {
        const u32 nextColumn = m_column + m_runLength;
        if (nextColumn < m_endColumn)
            Seek(nextColumn, m_row);
        else
            Seek(m_startColumn, m_row + 1);
    }

private:
    size_t TileIndex(u32 column, u32 row) const {
        return size_t(row / TILE_SIZE) * m_grid.tilesPerRow + column / TILE_SIZE;
    }

    const MapTileGrid<T>& m_grid;
    u32 m_startColumn, m_endColumn;
    u32 m_column = 0, m_row = 0;
    u32 m_runLength = 0;                    // cells up to the end of the tile or the last column
    T*  m_firstCell = nullptr;
};
