#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Game/Client/CharData.h"
#include "Game/Client/FriendCli.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

#include <arpa/inet.h>

#include <cstring>

// The auth server: logs everybody in and keeps the accounts' characters and preferences.

namespace {

constexpr u32 MAP = 796;                        // the one that there is
constexpr u32 ACCEPTED_LICENCE = 17;            // any other version makes the client ask
constexpr u64 CAMPAIGNS = 0x3F;
constexpr u8 GAME_TOKEN[16] = {'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'};

// Account names that begin with one of these words make the login take another way:
//
//   licence    the licence has to be accepted
//   card       the security card is asked for
//   mail       the address is not confirmed
//   new        there is no character yet
//   crowd      there are many, one of whom needs another name
bool Begins(const ServerLink& link, std::u16string_view word) { return link.account.starts_with(word); }

// Itself, or with letters behind it.
std::u16string FreeName(ServerWorld& world, std::u16string_view name) {
    constexpr u32 letters = 26;
    std::u16string free(name);
    for (u32 count = 1; world.IsNameTaken(free.c_str()); ++count) {
        std::u16string end = u" ";
        for (u32 rest = count; rest; rest /= letters)
            end += char16_t(u'A' + rest % letters);
        free = std::u16string(name.substr(0, GcNameSize - 1 - end.size())) + end;
    }
    return free;
}

ServerAccount& AccountOf(ServerLink& link) {
    const auto [found, isNew] = link.world.accounts.try_emplace(link.account);
    ServerAccount& account = found->second;
    if (isNew)
        link.world.inventories[link.account].storedGold = 4000;
    if (!isNew || Begins(link, u"new"))
        return account;
    const auto add = [&](const char16_t* name, u32 level, u32 profession, u32 sex, u32 hair, bool isPvp = false) {
        const u32 appearance = CharCliPackAppearance(CHAR_PROFESSION, profession) |
                               CharCliPackAppearance(CHAR_SEX, sex) | CharCliPackAppearance(CHAR_HAIR_STYLE, hair % 2) |
                               CharCliPackAppearance(CHAR_HAIR_COLOR, hair / 2);
        account.Add(FreeName(link.world, name).c_str(),
                    {.appearance = appearance, .campaign = !isPvp, .level = level, .isPvp = isPvp});
    };
    add(u"Ada Practice", 20, 1, 1, 1);
    if (Begins(link, u"crowd")) {
        constexpr u32 needsAnotherName = 107;
        add(u"Bram Willow", 7, 2, 0, 2);
        add(u"Ysolde Marsh", 20, 6, 1, 4, true);
        add(u"Nameless", 3, 3, 0, 7);
        account.characters.back().refusal = needsAnotherName;
        account.products = {{PRODUCT_SLOTS, 5}, {PRODUCT_RENAMES, 1}};
    }
    return account;
}

void Finish(ServerLink& link, u32 serial, u32 result = GcResultOk) { link.Send(3, serial, result); }

void SendAccount(ServerLink& link, u32 serial) {
    constexpr u32 region = 0, kind = 0, noLicence = 0;
    const ServerAccount& account = AccountOf(link);
    const u64 features = 0;
    u8 key[16] = {};                                // the client tells accounts apart by it
    const u64 hash = std::hash<std::u16string>()(link.account);
    std::memcpy(key, &hash, sizeof hash);
    std::vector<u16> products;
    for (const auto& [product, count] : account.products)
        products.insert(products.end(), {product, count});
    link.Send(17, serial, region, 0, &CAMPAIGNS, &features, key, GAME_TOKEN, kind, 2 * products.size(),
              products.data(), Begins(link, u"licence") ? noLicence : ACCEPTED_LICENCE, account.renamesUsed);
}

GcCharacterRecord* Find(ServerAccount& account, const char16_t* name) {
    const auto found = std::ranges::find_if(account.characters, [=](const GcCharacterRecord& character) {
        return StrCompareNW(character.name, name) == 0;
    });
    return found == account.characters.end() ? nullptr : &*found;
}

// An account's first character plays when there is none of that name. The client begins with the first one, too: it is
// the last that has played.
void Choose(ServerLink& link, const char16_t* name) {
    std::vector<GcCharacterRecord>& characters = AccountOf(link).characters;
    if (GcCharacterRecord* character = Find(AccountOf(link), name))
        std::rotate(characters.data(), character, character + 1);
    if (!characters.empty())
        link.world.player = characters.front();
}

void SendFriends(ServerLink& link) {
    for (u32 id = 0; const auto& [name, list] : AccountOf(link).friends)
        link.Send(32, ++id, 0, list, u32(FRIEND_OFFLINE), name.c_str());
}

// What is kept by the name of a character or an account
void Copy(auto& kept, const std::u16string& from, const std::u16string& to) {
    if (const auto entry = kept.find(from); entry != kept.end())
        kept[to] = entry->second;
}
void CopyThings(ServerWorld& world, const std::u16string& from, const std::u16string& to) {
    Copy(world.inventories, from, to);
    Copy(world.builds, from, to);
    Copy(world.builds, from + SERVER_HERO_SUFFIX, to + SERVER_HERO_SUFFIX);
    Copy(world.questStates, from, to);
}
void EraseThings(ServerWorld& world, const std::u16string& name) {
    world.inventories.erase(name);
    world.builds.erase(name);
    world.builds.erase(name + SERVER_HERO_SUFFIX);
    world.questStates.erase(name);
}

// Once each account began with an Ada Practice, and all of them shared her things. Who logs in first keeps both; each
// of the others gets a name of her own, and copies.
void TellApart(ServerLink& link) {
    for (const GcCharacterRecord& character : AccountOf(link).characters)
        for (auto& [name, account] : link.world.accounts)
            if (GcCharacterRecord* other = Find(account, character.name); other && name != link.account) {
                const std::u16string own = FreeName(link.world, character.name);
                CopyThings(link.world, character.name, own);
                StrCopyW(other->name, own.c_str(), GcNameSize);
            }
}

// The portal gives the first 16 letters of the name, and at the token's end a number where they don't say everything.
std::u16string NameAccount(ServerWorld& world, const u8* userId, const u8* token) {
    constexpr size_t size = 16;
    const std::u16string name = StrFromUtf8(std::string(reinterpret_cast<const char*>(userId), size).c_str());
    u32 rest;
    std::memcpy(&rest, token + size - sizeof rest, sizeof rest);
    if (!rest)
        return name;
    const std::u16string whole = name + StrFormatW(u" %08x", rest);
    if (name.size() == size && !world.accounts.contains(whole)) {       // older servers knew only these letters
        Copy(world.accounts, name, whole);
        Copy(world.inventories, name, whole);
        world.accounts.erase(name);
        world.inventories.erase(name);
    }
    return whole;
}

void OnLogin(ServerLink& link, const u32* record) {
    const auto [serial, userId, token, characterName, text] = AuthLogin.Take(record);
    link.account = NameAccount(link.world, userId, token);
    link.world.account = link.account;
    const ServerAccount& account = AccountOf(link);
    TellApart(link);
    SendAccount(link, serial);
    if (Begins(link, u"mail")) {
        constexpr u32 notConfirmed = 2;
        link.Send(20, serial, notConfirmed);
    }
    if (Begins(link, u"card")) {
        constexpr u32 cells[] = {0, 40, 80};
        link.Send(34, serial, cells);
    }
    link.Send(22, serial, account.preferences.size(), account.preferences.data());
    Choose(link, characterName);
    for (const GcCharacterRecord& character : account.characters)
        link.Send(7, serial, character.key, character.refusal, character.name, character.size, character.data);
    Finish(link, serial);
    SendFriends(link);
}

void OnFriend(ServerLink& link, u32 serial, const char16_t* name, u32 list) {
    auto& friends = AccountOf(link).friends;
    if (list == FRIEND_ANY)
        friends.erase(name);
    else
        friends[name] = list;
    Finish(link, serial);
}

void OnCreate(ServerLink& link, const u32* record) {
    const auto [serial, name, data] = AuthCreateCharacter.Take(record);
    ServerAccount& account = AccountOf(link);
    GcCharacterRecord* character = Find(account, name);
    if (!character)
        character = &account.Add(name, {});
    character->size = u32(data.size());
    std::ranges::copy(data, character->data);
    Choose(link, name);                             // with the new level it enters the next map
    Finish(link, serial);
}

void OnDelete(ServerLink& link, const u32* record) {
    const auto [serial, name] = AuthDeleteCharacter.Take(record);
    ServerAccount& account = AccountOf(link);
    if (const GcCharacterRecord* character = Find(account, name)) {
        account.characters.erase(account.characters.begin() + (character - account.characters.data()));
        ServerMoveStorage(link.world.inventories[name], link.world.inventories[link.account]);
        EraseThings(link.world, name);
    }
    Finish(link, serial);
}

void OnRename(ServerLink& link, const u32* record) {
    const auto [serial, oldName, newName] = AuthRenameCharacter.Take(record);
    ServerAccount& account = AccountOf(link);
    GcCharacterRecord* character = Find(account, oldName);
    if (link.world.IsNameTaken(newName, character))
        return Finish(link, serial, RESULT_NAME_TAKEN);
    if (character) {
        StrCopyW(character->name, newName, GcNameSize);
        character->refusal = 0;
        CopyThings(link.world, oldName, newName);
        EraseThings(link.world, oldName);
        account.renamesUsed += record[0] == AuthPaidRename.MsgCode;
    }
    Finish(link, serial);
}

void OnPreferencesSize(ServerLink& link, const u32* record) {
    const auto [serial, size] = AuthPreferencesSize.Take(record);
    AccountOf(link).preferences.clear();
    AccountOf(link).pendingPreferencesSize = size;
}

void OnPreferences(ServerLink& link, const u32* record) {
    const auto [serial, chunk] = AuthPreferencesChunk.Take(record);
    ServerAccount& account = AccountOf(link);
    account.preferences.insert(account.preferences.end(), chunk.begin(), chunk.end());
    if (account.preferences.size() >= account.pendingPreferencesSize)
        Finish(link, serial);
}

// A line that breaks takes its login with it.
constexpr u32 LOG_IN_AGAIN = 14;
bool IsForAccounts(u32 code) {
    constexpr u32 codes[] = {AuthPlayCharacter.MsgCode, AuthCreateCharacter.MsgCode, AuthDeleteCharacter.MsgCode,
                             AuthRenameCharacter.MsgCode, AuthPaidRename.MsgCode, AuthDistrictCounts.MsgCode,
                             AuthEnterMap.MsgCode, AuthEnterMapOf.MsgCode, AuthStoreOpen.MsgCode,
                             AuthStoreBillingForm.MsgCode, AuthStoreLink.MsgCode, AuthStorePrices.MsgCode,
                             AuthStoreGuestPrices.MsgCode, AuthStoreQuote.MsgCode, AuthStorePay.MsgCode,
                             AuthStorePhoneOption.MsgCode, AuthStorePhonePay.MsgCode};
    return std::ranges::count(codes, code);
}

// The news, which the word list is a part of, unless the client has them as they are.
void SendNews(ServerLink& link, u32 checksum) {
    constexpr u32 largestPiece = 4096;
    const std::vector<u8>& news = link.Options().news;
    if (!news.empty() && Crc32(0, news.data(), news.size()) != checksum) {
        const u32 header[] = {u32(news.size()), Crc32(0, news.data(), news.size())};
        std::vector<u8> bytes(sizeof header + news.size());
        std::memcpy(bytes.data(), header, sizeof header);
        u32 size;
        CmpCompress(&bytes[sizeof header], &size, news.data(), u32(news.size()), nullptr, 0, 0);
        size += sizeof header;
        for (u32 at = 0; at < size; at += largestPiece)
            link.Send(23, std::min(size - at, largestPiece), &bytes[at]);
    }
    link.Send(23, 0, nullptr);
}

// The client tells the game server both words. The port in the address is not used: it knows only one.
void OnEnterMap(ServerLink& link, u32 serial, u32 map) {
    const HostAddress here = {AF_INET, 0, htonl(INADDR_LOOPBACK), {}};
    constexpr u32 a = 1, e = 0;
    link.Send(9, serial, a, map, &here, e);
}

}  // namespace

// It gets the outfit of its profession unless it has one, dyed as that profession likes it.
GcCharacterRecord& ServerAccount::Add(const char16_t* name, CharSummary summary) {
    constexpr u32 cloth = 1;
    constexpr u32 dyes[PROFESSION_COUNT] = {0, 9, 3, 2, 7, 4, 5, 9, 8, 6, 3};
    summary.map = MAP;
    summary.stateBit = true;
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, summary.appearance);
    if (summary.items.empty() && profession && profession < PROFESSION_COUNT)
        for (CharacterPart part :
             {CharacterPart::Torso, CharacterPart::Legs, CharacterPart::Helm, CharacterPart::Feet, CharacterPart::Arms})
            summary.items.push_back({CharacterGetArmor(profession, part), dyes[profession], cloth});
    const std::vector<u8> bytes = CharSummaryEncode(summary);
    GcCharacterRecord& character = characters.emplace_back();
    character.size = u32(bytes.size());
    std::ranges::copy(bytes, character.data);
    StrCopyW(character.name, name, GcNameSize);
    character.key[0] = ++lastKey;
    return character;
}

bool ServerWorld::IsNameTaken(const char16_t* name, const GcCharacterRecord* self) const {
    return std::ranges::any_of(accounts, [=](const auto& account) {
        return std::ranges::any_of(account.second.characters, [=](const GcCharacterRecord& other) {
            return (&other == self ? StrCompareNW : StrCompareNIW)(other.name, name, STR_ALL) == 0;
        });
    });
}

CharSummary ServerWorld::GetPlayerSummary() const {
    CharSummary summary;
    CharSummaryDecode({player.data, player.size}, summary);
    return summary;
}

void ServerAuthOnConnected(ServerLink& link) {
    constexpr u32 nonce = 0x12345678, territory = 0;
    link.Send(1, nonce, territory, 0, 0);
}

void ServerAuthHandleMessage(ServerLink& link, const u32* record) {
    constexpr u32 creation = 11;                    // a kind of district
    if (record[0] == AuthEnterMap.MsgCode)
        link.world.isCreationPending = std::get<1>(AuthEnterMap.Take(record)) == creation;
    if (link.account.empty() && IsForAccounts(record[0]))
        return Finish(link, record[1], LOG_IN_AGAIN);
    switch (record[0]) {
    case AuthHeartbeat.MsgCode:
    case AuthIntroduction.MsgCode:
    case AuthClient.MsgCode:
    case AuthLogout.MsgCode:
    case AuthOnlineStatus.MsgCode:
    case AuthSystemInfo.MsgCode:
    case AuthText.MsgCode:
    case AuthVersion.MsgCode:
    case AuthLanguage.MsgCode:
    case AuthLicence.MsgCode:
        return;
    case AuthChatFilterCheck.MsgCode:
        return SendNews(link, record[1]);
    case AuthLogin.MsgCode:
        return OnLogin(link, record);
    case AuthPlayCharacter.MsgCode:
        Choose(link, std::get<1>(AuthPlayCharacter.Take(record)));
        SendAccount(link, record[1]);
        return Finish(link, record[1]);
    case AuthCreateCharacter.MsgCode:
        return OnCreate(link, record);
    case AuthDeleteCharacter.MsgCode:
        return OnDelete(link, record);
    case AuthRenameCharacter.MsgCode:
    case AuthPaidRename.MsgCode:
        return OnRename(link, record);
    case AuthFriend.MsgCode: {
        const auto [serial, list, name] = AuthFriend.Take(record);
        return OnFriend(link, serial, name, list);
    }
    case AuthFriendWithName.MsgCode: {
        const auto [serial, list, name, _] = AuthFriendWithName.Take(record);
        return OnFriend(link, serial, name, list);
    }
    case AuthPreferencesSize.MsgCode:
        return OnPreferencesSize(link, record);
    case AuthPreferencesChunk.MsgCode:
        return OnPreferences(link, record);
    case AuthDistrictCounts.MsgCode:
        return link.Send(26, record[1], 0);
    case AuthEnterMap.MsgCode:
        return OnEnterMap(link, record[1], record[3]);
    case AuthEnterMapOf.MsgCode:                    // the hall of the guild with this key
        return OnEnterMap(link, record[1], SERVER_HALL);
    default:                                        // every other message is a request
        if (const u32 result = ServerStoreHandleMessage(link, record); result != SERVER_ALREADY_ANSWERED)
            Finish(link, record[1], result);
    }
}
