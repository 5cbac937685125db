#pragma once
#include "Base/rtl/Handle.h"

#include <string>
#include <unordered_map>
#include <vector>

// A cache for objects that are often needed again unchanged. The key must contain everything that the objects depend
// on. Unused objects are freed each time the cache has doubled in size.
template <typename H>
class THandleCache {
public:
    using Objects = std::vector<HandlePtr<H>>;

    // If the result is empty, the caller has to create the objects and add them. They exist at least until the next
    // call.
    Objects& Get(std::string_view key) {
        if (const auto found = m_entries.find(key); found != m_entries.end())
            return found->second;
        if (m_entries.size() >= m_sizeLimit) {
            std::erase_if(m_entries, [](const auto& entry) { return !IsUsed(entry.second); });
            m_sizeLimit = std::max(2 * m_entries.size(), MIN_SIZE_LIMIT);
        }
        return m_entries[std::string(key)];
    }

private:
    static constexpr size_t MIN_SIZE_LIMIT = 256;

    static bool IsUsed(const Objects& objects) {
        for (const auto& handle : objects)
            if (handle->object->RefCount() > 1)
                return true;
        return false;
    }

    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view key) const { return std::hash<std::string_view>()(key); }
    };
    std::unordered_map<std::string, Objects, Hash, std::equal_to<>> m_entries;
    size_t m_sizeLimit = MIN_SIZE_LIMIT;
};

// Appends a value to a key. Structs must not have padding.
template <typename T>
void AppendToKey(std::string& key, const T& value) {
    static_assert(std::has_unique_object_representations_v<T>);
    key.append(reinterpret_cast<const char*>(&value), sizeof value);
}
