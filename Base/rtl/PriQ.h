#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/List.h"

// Priority queues whose elements store their position, so that removing one needs no search. A destroyed element leaves
// its queue automatically.

class CPriQNode;

class PriQ {
public:
    virtual void RemoveAt(size_t index) = 0;

protected:
    ~PriQ() = default;
};

class CPriQNode {
public:
    constexpr CPriQNode() = default;
    constexpr CPriQNode(const CPriQNode&) {}
    CPriQNode& operator=(const CPriQNode&) { return *this; }
    ~CPriQNode() { Leave(); }

    bool IsQueued() const { return m_queue != nullptr; }
    u32 Index() const { return m_index; }
    void Leave() {
        if (m_queue)
            m_queue->RemoveAt(m_index);
    }

private:
    template <typename T, auto Link, bool (*Before)(const T&, const T&)> friend class TPriQ;

    PriQ* m_queue = nullptr;
    u32   m_index = 0;
};

// Returns true if tick `a` of the 32-bit millisecond clock is before `b`, even if the clock wrapped between them.
constexpr bool TimeBefore(u32 a, u32 b) { return s32(a - b) < 0; }

template <typename T, auto Link, bool (*Before)(const T&, const T&)>
class TPriQ final : public PriQ {
public:
    constexpr TPriQ() = default;
    TPriQ(const TPriQ&) = delete;
    TPriQ& operator=(const TPriQ&) = delete;
    ~TPriQ() { Clear(); }

    u32 Count() const { return m_heap.Count(); }
    bool IsEmpty() const { return m_heap.IsEmpty(); }
    T* Top() const { return m_heap.IsEmpty() ? nullptr : m_heap[0]; }
    T* operator[](size_t index) const { return m_heap[index]; }    // in heap order

    void Push(T* element) {
        ASSERT(!(element->*Link).m_queue);
        m_heap.Add(element);
        SiftUp(m_heap.Count() - 1, element);
    }

    T* Pop() {
        T* top = Top();
        if (top)
            RemoveAt(0);
        return top;
    }

    void Remove(T* element) {
        ASSERT((element->*Link).m_queue == this);
        RemoveAt((element->*Link).m_index);
    }

    void RemoveAt(size_t index) override {
        CPriQNode& removed = m_heap[index]->*Link;
        removed.m_queue = nullptr;
        removed.m_index = 0;
        T* moved = m_heap.Last();
        m_heap.Truncate(m_heap.Count() - 1);
        if (index < m_heap.Count())
            Reorder(index, moved);
    }

    // Call this after the key of an element in the queue has changed.
    void Update(T* element) {
        ASSERT((element->*Link).m_queue == this);
        Reorder((element->*Link).m_index, element);
    }

    void Clear() {
        for (T* element : m_heap)
            (element->*Link).m_queue = nullptr;
        m_heap.Clear();
    }

private:
    // Puts an element at this index, and then moves it up or down until the order is correct.
    void Reorder(size_t index, T* element) {
        if (index > 0 && Before(*element, *m_heap[(index - 1) / 2]))
            SiftUp(index, element);
        else
            SiftDown(index, element);
    }

    void SiftUp(size_t index, T* element) {
        while (index > 0) {
            const size_t parent = (index - 1) / 2;
            if (!Before(*element, *m_heap[parent]))
                break;
            SetAt(index, m_heap[parent]);
            index = parent;
        }
        SetAt(index, element);
    }

    // Among equal elements, the one that was below moves up.
    void SiftDown(size_t index, T* element) {
        for (size_t child = 2 * index + 1; child < m_heap.Count(); child = 2 * index + 1) {
            if (child + 1 < m_heap.Count() && Before(*m_heap[child + 1], *m_heap[child]))
                ++child;
            if (Before(*element, *m_heap[child]))
                break;
            SetAt(index, m_heap[child]);
            index = child;
        }
        SetAt(index, element);
    }

    void SetAt(size_t index, T* element) {
        m_heap[index] = element;
        (element->*Link).m_queue = this;
        (element->*Link).m_index = u32(index);
    }

    TArray<T*> m_heap;
};
