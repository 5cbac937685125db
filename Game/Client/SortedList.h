/*
 * Keeps records in a vector ordered by a u32 member, so that finding one is a binary search, while
 * inserting or removing shifts the records behind it. Pointers, references and iterators into the
 * list hold only until the next insertion or removal.
 */
#pragma once
#include "Base/rtl/Types.h"

#include <algorithm>
#include <vector>

// Records sorted by their member `Key`. Several records can have the same key.
template <typename T, u32 T::*Key>
class SortedList {
public:
    // Among records with the same key this finds the first, which is the one inserted last. Don't
    // change the key through the pointer: the search relies on the order.
    T* Find(u32 key) {
        const auto position = FindPosition(key);
        return position != m_records.end() && (*position).*Key == key ? &*position : nullptr;
    }
    T& Insert(T record) {                       // before any records with the same key
        return *m_records.insert(FindPosition(record.*Key), std::move(record));
    }
    bool Remove(u32 key) {
        T* record = Find(key);
        if (record)
            m_records.erase(m_records.begin() + (record - m_records.data()));
        return record;
    }
    void Clear() { m_records.clear(); }

    u32  Count() const { return u32(m_records.size()); }
    // `cursor` is the index of the record to return next, so it starts at 0.
    T*   Next(u32& cursor) { return cursor < m_records.size() ? &m_records[cursor++] : nullptr; }
    auto begin() { return m_records.begin(); }
    auto end() { return m_records.end(); }

private:
    auto FindPosition(u32 key) { return std::ranges::lower_bound(m_records, key, {}, Key); }

    std::vector<T> m_records;
};
