#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/List.h"
#include "Base/rtl/Str.h"

#include <array>
#include <string>
#include <string_view>

// The byte hash of the hash tables. The match finders of the compressor use the same table.
extern const std::array<u32, 256> HashByteTable;

namespace HashValue {
    u32 FromBytes(const void* data, size_t size);
}
inline u32 HashU32(u32 key) { return HashValue::FromBytes(&key, sizeof key); }

// Defines how keys are hashed and compared: numbers and records by their bytes, text ignoring the case of A to Z. For
// other key types, add a specialisation.
template <typename Key>
struct HashKey {
    static_assert(std::has_unique_object_representations_v<Key>, "padding bytes would make equal keys differ");
    static u32 Hash(const Key& key) { return HashValue::FromBytes(&key, sizeof key); }
    static bool Equal(const Key& a, const Key& b) { return a == b; }
};
template <>
struct HashKey<const char16_t*> {
    static u32 Hash(const char16_t* key) { return StrHashIW(key); }
    static bool Equal(const char16_t* a, const char16_t* b) { return StrCompareNIW(a, b) == 0; }
};
template <>
struct HashKey<std::u16string> {
    static u32 Hash(const std::u16string& key) { return StrHashIW(key.c_str()); }
    static bool Equal(const std::u16string& a, const std::u16string& b) {
        return StrCompareNIW(a.c_str(), b.c_str()) == 0;
    }
};

// The member through which an element is linked into a table.
struct THashLink {
    u32   hash = 0;
    TLink nodeLink;
    TLink bucketLink;

    bool IsLinked() const { return nodeLink.IsLinked(); }
    void Unlink() {
        bucketLink.Unlink();
        nodeLink.Unlink();
    }
};

// A hash table with its links inside the elements. It never allocates memory for an element, and iterating over it
// visits the elements in the order in which they were added. It doesn't own them.
template <typename T, auto KeyMember, auto Link>
class THash {
    using Key = std::remove_cvref_t<decltype(std::declval<const T&>().*KeyMember)>;
    using NodeList = TList<THashLink, &THashLink::nodeLink>;
    using Bucket = TList<THashLink, &THashLink::bucketLink>;

    template <typename Element>
    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = Element*;
        using reference = Element&;

        Iterator() = default;
        explicit Iterator(NodeList::template Iterator<THashLink> at) : m_at(at) {}
        Element& operator*() const { return *ToElement(&*m_at); }
        Element* operator->() const { return ToElement(&*m_at); }
        Iterator& operator++() {
            ++m_at;
            return *this;
        }
        Iterator operator++(int) { return Iterator(m_at++); }
        bool operator==(const Iterator&) const = default;

    private:
        typename NodeList::template Iterator<THashLink> m_at;
    };

public:
    constexpr THash() = default;
    // The table doesn't grow beyond bucketLimit by itself.
    constexpr explicit THash(u32 bucketLimit) : m_bucketLimit(bucketLimit) {}

    // While iterating, the current element may be removed or deleted.
    Iterator<T> begin() { return Iterator<T>(m_nodes.begin()); }
    Iterator<T> end() { return Iterator<T>(m_nodes.end()); }
    Iterator<const T> begin() const { return Iterator<const T>(const_cast<NodeList&>(m_nodes).begin()); }
    Iterator<const T> end() const { return Iterator<const T>(const_cast<NodeList&>(m_nodes).end()); }

    bool IsEmpty() const { return m_nodes.IsEmpty(); }
    T* Head() const { return IsEmpty() ? nullptr : ToElement(m_nodes.Head()); }
    u32 BucketCount() const { return m_buckets.Count(); }

    // Only for a table that hasn't been used yet. By default, it starts with 8 buckets.
    void Initialize(u32 buckets) {
        ASSERT(m_buckets.IsEmpty());
        SetBucketCount(std::max(8u, std::bit_ceil(buckets)));
    }

    void SetBucketCount(u32 count) {
        ASSERT(count >= 2 && std::has_single_bit(count));
        if (count == m_buckets.Count())
            return;
        m_buckets.Destroy();
        m_buckets.Reallocate(count, count);
        for (THashLink& node : m_nodes)
            BucketOf(node.hash).AddTail(&node);
    }

    void Add(T* element) { Add(element, HashKey<Key>::Hash(element->*KeyMember)); }

    // `hash` is the hash of the element's key, if the caller already has it.
    void Add(T* element, u32 hash) {
        ASSERT(element != nullptr);
        if (m_buckets.IsEmpty())
            Initialize(8);
        THashLink& node = element->*Link;
        node.Unlink();
        node.hash = hash;
        GrowIfCrowded(BucketOf(hash));
        m_nodes.AddTail(&node);
        BucketOf(hash).AddTail(&node);
    }

    void Remove(T* element) { (element->*Link).Unlink(); }

    T* Find(const Key& key) const { return Find(key, HashKey<Key>::Hash(key)); }
    T* Find(const Key& key, u32 hash) const {
        if (m_buckets.IsEmpty())
            return nullptr;
        for (THashLink& node : const_cast<Bucket&>(m_buckets[hash & (m_buckets.Count() - 1)]))
            if (node.hash == hash && HashKey<Key>::Equal(ToElement(&node)->*KeyMember, key))
                return ToElement(&node);
        return nullptr;
    }

    void Clear() {
        while (THashLink* node = m_nodes.Head())
            node->Unlink();
    }

    // Also frees the buckets, but not the elements.
    void Destroy() {
        Clear();
        m_buckets.Destroy();
    }

    // For elements that were created with `new` and have no other owner.
    void DeleteAll() {
        while (T* element = Head())
            delete element;
    }

private:
    // Length of a chain at which the table grows.
    static constexpr u32 CROWDED = 4;

    static T* ToElement(THashLink* node) { return static_cast<T*>(ElementOf(node, Link)); }
    Bucket& BucketOf(u32 hash) { return m_buckets[hash & (m_buckets.Count() - 1)]; }

    bool GrowIfCrowded(const Bucket& bucket) {
        if (u64(m_buckets.Count()) * 2 > m_bucketLimit || bucket.CountElements() < CROWDED)
            return false;
        SetBucketCount(m_buckets.Count() * 2);
        return true;
    }

    NodeList           m_nodes;
    TBaseArray<Bucket> m_buckets;
    u32                m_bucketLimit = 1024;
};
