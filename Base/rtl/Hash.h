#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/List.h"
#include "Base/rtl/Str.h"

#include <array>
#include <string>
#include <string_view>

// A random number for each byte, from which hashes are calculated. The compressor uses the same table.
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
// visits the elements in the order in which they were added. The table doesn't own its elements.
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
        explicit Iterator(NodeList::template Iterator<THashLink> position) : m_position(position) {}
        Element& operator*() const { return *ToElement(&*m_position); }
        Element* operator->() const { return ToElement(&*m_position); }
        Iterator& operator++() {
            ++m_position;
            return *this;
        }
        Iterator operator++(int) { return Iterator(m_position++); }
        bool operator==(const Iterator&) const = default;

    private:
        typename NodeList::template Iterator<THashLink> m_position;
    };

public:
    constexpr THash() = default;
    // The table doesn't grow beyond `bucketLimit` buckets automatically.
    constexpr explicit THash(u32 bucketLimit) : m_bucketLimit(bucketLimit) {}

    // While iterating, the current element may be removed or deleted.
    Iterator<T> begin() { return Iterator<T>(m_nodes.begin()); }
    Iterator<T> end() { return Iterator<T>(m_nodes.end()); }
    Iterator<const T> begin() const { return Iterator<const T>(const_cast<NodeList&>(m_nodes).begin()); }
    Iterator<const T> end() const { return Iterator<const T>(const_cast<NodeList&>(m_nodes).end()); }

    bool IsEmpty() const { return m_nodes.IsEmpty(); }
    T* Head() const { return IsEmpty() ? nullptr : ToElement(m_nodes.Head()); }
    u32 BucketCount() const { return m_buckets.Count(); }

    // Sets the initial number of buckets, rounded up to a power of two. Only for tables that haven't been used yet. The
    // default is 8.
    void Initialize(u32 bucketCount) {
        ASSERT(m_buckets.IsEmpty());
        SetBucketCount(std::max(8u, std::bit_ceil(bucketCount)));
    }

    void SetBucketCount(u32 count) {
        ASSERT(count >= 2 && std::has_single_bit(count));
        if (count == m_buckets.Count())
            return;
        m_buckets.Destroy();
        m_buckets.Reallocate(count, count);
        for (THashLink& node : m_nodes)
            GetBucket(node.hash).AddTail(&node);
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
        GrowIfCrowded(GetBucket(hash));
        m_nodes.AddTail(&node);
        GetBucket(hash).AddTail(&node);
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
    // The table grows when an element is added to a bucket with this many elements.
    static constexpr u32 MAX_CHAIN_LENGTH = 4;

    static T* ToElement(THashLink* node) { return static_cast<T*>(ElementOf(node, Link)); }
    Bucket& GetBucket(u32 hash) { return m_buckets[hash & (m_buckets.Count() - 1)]; }

    bool GrowIfCrowded(const Bucket& bucket) {
        if (u64(m_buckets.Count()) * 2 > m_bucketLimit || bucket.CountElements() < MAX_CHAIN_LENGTH)
            return false;
        SetBucketCount(m_buckets.Count() * 2);
        return true;
    }

    NodeList           m_nodes;
    TBaseArray<Bucket> m_buckets;
    u32                m_bucketLimit = 1024;
};
