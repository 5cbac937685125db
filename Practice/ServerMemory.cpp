#include "Practice/ServerMemory.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"
#include "Practice/ServerWorld.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

// Writes and reads by the same lines, which give the order in the file. Numbers lie there as in memory.
template <bool Reads>
class Pass {
public:
    std::string bytes;
    size_t at = 0;
    bool isGood = true;

    void World(ServerWorld& world) {
        constexpr u32 format[] = {3, sizeof(GcCharacterRecord), sizeof(ServerItem)};    // the first counts changes
        u32 found[std::size(format)];
        std::ranges::copy(format, found);
        Value(found);
        m_version = found[0];
        isGood = isGood && m_version && m_version <= format[0] && std::equal(format + 1, std::end(format), found + 1);
        All(world.accounts, world.inventories, world.builds, world.questStates);
    }

private:
    void All(auto&... values) { (Value(values), ...); }

    void Value(ServerAccount& account) {
        All(account.characters, account.products, account.renamesUsed, account.hasStoreAccount, account.orderCount,
            account.lastKey, account.preferences);
        if (m_version >= 3)
            All(account.friends);
    }
    void Value(ServerInventory& own) {
        All(own.items, own.lastItem, own.gold, own.storedGold, own.visibilityBits, own.weaponSet, own.weapons, own.lootCount);
    }
    void Value(ServerBuild& build) {
        All(build.primary, build.secondary, build.bar, build.ranks, build.learnt, build.unlocked, build.skillPoints,
            build.rewardPoints, build.experience, build.hasHero, build.titleTrack, build.missionObjectives);
        if (m_version >= 2)
            All(build.earnedSkillPoints, build.preferences);
        else
            build.earnedSkillPoints = std::max(build.earnedSkillPoints, build.skillPoints);
    }
    template <typename A, typename B>
    void Value(std::pair<A, B>& pair) { All(pair.first, pair.second); }

    template <typename T>
    void Value(T& value) {
        if constexpr (!std::is_trivially_copyable_v<T>) {
            List(value);
        } else if constexpr (!Reads) {
            bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
        } else if (isGood = isGood && sizeof value <= bytes.size() - at; isGood) {
            std::memcpy(&value, &bytes[at], sizeof value);
            at += sizeof value;
        }
    }

    template <typename T>
    struct Element { using Type = typename T::value_type; };
    template <typename K, typename V>
    struct Element<std::map<K, V>> { using Type = std::pair<K, V>; };

    // A text, a vector, a set or a map
    template <typename T>
    void List(T& items) {
        u32 count = u32(items.size());
        Value(count);
        if constexpr (Reads) {
            items.clear();
            for (; count && isGood; --count) {
                typename Element<T>::Type item{};
                Value(item);
                items.insert(items.end(), std::move(item));
            }
        } else {
            for (auto& item : items)
                Value(item);
        }
    }

    u32 m_version = 0;
};

}  // namespace

bool ServerSaveWorld(ServerWorld& world, const std::string& path) {
    Pass<false> pass;
    pass.World(world);
    if (pass.bytes == world.savedBytes)
        return true;
    if (!OsWriteFile(StrFromUtf8(path.c_str()).c_str(), pass.bytes.data(), u32(pass.bytes.size())))
        return false;
    world.savedBytes = std::move(pass.bytes);
    return true;
}

bool ServerLoadWorld(ServerWorld& world, const std::string& path) {
    std::ifstream file(path, std::ios::binary);         // nothing can be read when it belongs to somebody else
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored))
        return true;                                    // the first start
    Pass<true> pass;
    pass.bytes.assign(std::istreambuf_iterator<char>(file), {});
    ServerWorld loaded;
    pass.World(loaded);
    if (pass.isGood && pass.at == pass.bytes.size()) {
        world = std::move(loaded);
        world.savedBytes = std::move(pass.bytes);
        return true;
    }
    std::string oldPath = path + ".old";
    for (u32 count = 2; std::filesystem::exists(oldPath, ignored); ++count)
        oldPath = path + ".old" + std::to_string(count);
    std::filesystem::rename(path, oldPath, ignored);
    return false;
}
