#pragma once
#include "Base/rtl/Types.h"

#include <bit>
#include <iterator>
#include <utility>

// Linked lists with the links inside the elements. Linking allocates no memory, removing an element needs no search,
// and a destroyed element leaves its list automatically. A list never owns its elements.

class TLink {
public:
    constexpr TLink() : m_prev(this), m_next(this) {}
    ~TLink() { Unlink(); }
    // A copy of an element isn't in any list.
    constexpr TLink(const TLink&) : TLink() {}
    TLink& operator=(const TLink&) { return *this; }

    bool IsLinked() const { return m_next != this; }

    void Unlink() {
        m_prev->m_next = m_next;
        m_next->m_prev = m_prev;
        m_prev = m_next = this;
    }
    void InsertBefore(TLink& other) {
        ASSERT(&other != this);
        Unlink();
        m_prev = other.m_prev;
        m_next = &other;
        m_prev->m_next = this;
        other.m_prev = this;
    }
    void InsertAfter(TLink& other) {
        ASSERT(&other != this);
        Unlink();
        InsertBefore(*other.m_next);
    }

    TLink* Prev() const { return m_prev; }
    TLink* Next() const { return m_next; }

private:
    template <typename T, auto Link> friend class TList;

    TLink* m_prev;
    TLink* m_next;
};

// Returns the element that contains this member. Pointers to data members are offsets in the ABI of all supported
// compilers.
template <typename T, typename Member>
T* ElementOf(Member* member, Member T::*memberPointer) {
    static_assert(sizeof(memberPointer) == sizeof(std::ptrdiff_t));
    return reinterpret_cast<T*>(reinterpret_cast<char*>(member) - std::bit_cast<std::ptrdiff_t>(memberPointer));
}

enum class ListInsert { After = 1, Before = 2 };

template <typename T, auto Link>
class TList {
public:
    // While iterating, the current element may be removed or deleted.
    template <typename Element>
    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = Element*;
        using reference = Element&;

        Iterator() = default;
        explicit Iterator(TLink* link) : m_link(link), m_next(link->Next()) {}
        Element& operator*() const { return *operator->(); }
        Element* operator->() const { return static_cast<Element*>(ElementOf(m_link, Link)); }
        Iterator& operator++() {
            *this = Iterator(m_next);
            return *this;
        }
        Iterator operator++(int) {
            Iterator old = *this;
            ++*this;
            return old;
        }
        bool operator==(const Iterator& other) const { return m_link == other.m_link; }

    private:
        TLink* m_link = nullptr;
        TLink* m_next = nullptr;
    };

    constexpr TList() = default;
    TList(const TList&) = delete;
    TList(TList&& source) noexcept { MoveAllFrom(source); }
    TList& operator=(const TList&) = delete;
    TList& operator=(TList&& source) noexcept {
        if (this != &source) {
            UnlinkAll();
            MoveAllFrom(source);
        }
        return *this;
    }
    ~TList() { UnlinkAll(); }

    Iterator<T> begin() { return Iterator<T>(m_terminator.m_next); }
    Iterator<T> end() { return Iterator<T>(&m_terminator); }
    Iterator<const T> begin() const { return Iterator<const T>(m_terminator.m_next); }
    Iterator<const T> end() const { return Iterator<const T>(const_cast<TLink*>(&m_terminator)); }

    bool IsEmpty() const { return !m_terminator.IsLinked(); }
    T* Head() const { return Element(m_terminator.m_next); }    // null if there is none, like the next three functions
    T* Tail() const { return Element(m_terminator.m_prev); }
    T* Next(const T* element) const {
        ASSERT(element != nullptr);
        return Element((element->*Link).m_next);
    }
    T* Prev(const T* element) const {
        ASSERT(element != nullptr);
        return Element((element->*Link).m_prev);
    }
    u32 CountElements() const { return u32(std::distance(begin(), end())); }

    // An element that is in another list is removed from it. Without a reference, After inserts at the head and Before
    // at the tail.
    void InsertNode(T* element, ListInsert side, T* reference = nullptr) {
        ASSERT(element != nullptr && element != reference);
        TLink& neighbour = reference ? reference->*Link : m_terminator;
        if (side == ListInsert::After)
            (element->*Link).InsertAfter(neighbour);
        else
            (element->*Link).InsertBefore(neighbour);
    }
    void AddHead(T* element) { InsertNode(element, ListInsert::After); }
    void AddTail(T* element) { InsertNode(element, ListInsert::Before); }

    // Moves the elements between `after` and `end` from the source to this list, in the same order and without these
    // two elements. If one of them is null, the range reaches to that end of the source. `side` and `reference` say
    // where to insert the elements, as in InsertNode.
    void SpliceRange(TList& source, T* after, T* end, ListInsert side, T* reference = nullptr) {
        ASSERT(this != &source);
        TLink* sourcePrev = after ? &(after->*Link) : &source.m_terminator;
        TLink* sourceNext = end ? &(end->*Link) : &source.m_terminator;
        TLink* first = sourcePrev->m_next;
        TLink* last = sourceNext->m_prev;
        if (first == sourceNext)
            return;

        // Take the range out of the source.
        sourcePrev->m_next = sourceNext;
        sourceNext->m_prev = sourcePrev;

        // Insert it here, before `targetNext`.
        TLink* neighbour = reference ? &(reference->*Link) : &m_terminator;
        TLink* targetNext = side == ListInsert::After ? neighbour->m_next : neighbour;
        first->m_prev = targetNext->m_prev;
        targetNext->m_prev->m_next = first;
        last->m_next = targetNext;
        targetNext->m_prev = last;
    }

    void UnlinkAll() {
        while (!IsEmpty())
            m_terminator.m_prev->Unlink();
    }

    // For elements that were created with `new` and have no other owner.
    void DeleteAll() {
        while (T* element = Head())
            delete element;
    }

private:
    T* Element(TLink* link) const { return link == &m_terminator ? nullptr : static_cast<T*>(ElementOf(link, Link)); }
    void MoveAllFrom(TList& source) { SpliceRange(source, nullptr, nullptr, ListInsert::Before); }

    TLink m_terminator;
};

// A node of a circular list, in which all nodes have the same owner. A single node is a list by itself.
template <typename Owner>
class TRing {
public:
    constexpr TRing() : m_prev(this), m_next(this) {}
    TRing(const TRing&) = delete;
    TRing& operator=(const TRing&) = delete;
    ~TRing() { Leave(); }

    TRing* Next() const { return m_next; }
    TRing* Prev() const { return m_prev; }
    Owner* GetOwner() const { return m_owner; }

    // Moves this node into the ring of another one, directly after it.
    void Join(TRing& previous) {
        Leave();
        m_prev = &previous;
        m_next = previous.m_next;
        m_next->m_prev = m_prev->m_next = this;
        m_owner = previous.m_owner;
    }
    void Leave() {
        m_prev->m_next = m_next;
        m_next->m_prev = m_prev;
        m_prev = m_next = this;
        m_owner = nullptr;
    }

    void SetOwner(Owner* owner) {
        m_owner = owner;
        for (TRing* node = m_next; node != this; node = node->m_next)
            node->m_owner = owner;
    }
    // Every node becomes a separate ring without an owner.
    void Dissolve() {
        while (m_next != this)
            m_next->Leave();
        m_owner = nullptr;
    }

private:
    TRing* m_prev;
    TRing* m_next;
    Owner* m_owner = nullptr;
};
