#pragma once
#include "Base/rtl/Handle.h"

#include <string>
#include <unordered_map>
#include <vector>

// A cache of objects that are often needed again unchanged. The key must contain everything that they depend on. Unused
// objects are freed when there are more of them than of those in use.
template <typename H>
class THandleCache {
public:
    using Objects = std::vector<HandlePtr<H>>;

    // If the result is empty, the caller has to create the objects. They stay at least until the next call.
    Objects& Get(std::string_view key) {
        if (const auto found = m_kept.find(key); found != m_kept.end())
            return found->second;
        if (m_kept.size() >= m_most) {
            std::erase_if(m_kept, [](const auto& kept) { return !IsUsed(kept.second); });
            m_most = std::max(2 * m_kept.size(), LEAST);
        }
        return m_kept[std::string(key)];
    }

private:
    static constexpr size_t LEAST = 256;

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
    std::unordered_map<std::string, Objects, Hash, std::equal_to<>> m_kept;
    size_t m_most = LEAST;
};

// Appends a number or a record without padding to a key.
template <typename T>
void AppendToKey(std::string& key, const T& value) {
    static_assert(std::has_unique_object_representations_v<T>);
    key.append(reinterpret_cast<const char*>(&value), sizeof value);
}
