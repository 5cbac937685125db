#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Game/Client/CharData.h"
#include "Game/Client/FriendCli.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"

#include <arpa/inet.h>

#include <cstring>

// The auth server: logs players in, and manages the characters and preferences of their accounts.

namespace {

constexpr u32 START_MAP = 796;
constexpr u32 ACCEPTED_LICENCE = 17;            // the client asks the player to accept any other version
constexpr u64 CAMPAIGNS = 0x3F;
constexpr u8 GAME_TOKEN[16] = {'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'};

// The name of an account can change what happens at the login. Names that begin with one of these words have an effect:
//
//   licence    the player has to accept the licence
//   old        the player has only accepted an older licence
//   card       the client asks for the security card
//   mail       the e-mail address isn't confirmed
//   new        the account has no character
//   crowd      the account has several characters, one of which needs another name
bool AccountBeginsWith(const ServerLink& link, std::u16string_view word) { return link.account.starts_with(word); }

// Returns the name if no character has it, or else the name followed by letters that make it unique.
std::u16string FindFreeName(ServerWorld& world, std::u16string_view name) {
    constexpr u32 alphabetSize = 26;
    std::u16string candidate(name);
    for (u32 attempt = 1; world.IsNameTaken(candidate.c_str()); ++attempt) {
        std::u16string suffix = u" ";
        for (u32 remaining = attempt; remaining; remaining /= alphabetSize)
            suffix += char16_t(u'A' + remaining % alphabetSize);
        candidate = std::u16string(name.substr(0, GcNameSize - 1 - suffix.size())) + suffix;
    }
    return candidate;
}

struct FirstCharacter {
    const char16_t* name;
    u32 level, profession, sex, hairStyle, hairColor;
    bool isPvp = false;
};

void AddCharacter(ServerWorld& world, ServerAccount& account, const FirstCharacter& character) {
    const u32 appearance = CharCliPackAppearance(CHAR_PROFESSION, character.profession) |
                           CharCliPackAppearance(CHAR_SEX, character.sex) |
                           CharCliPackAppearance(CHAR_HAIR_STYLE, character.hairStyle) |
                           CharCliPackAppearance(CHAR_HAIR_COLOR, character.hairColor);
    account.Add(FindFreeName(world, character.name).c_str(), {.appearance = appearance,
                                                              .campaign = !character.isPvp,
                                                              .level = character.level,
                                                              .isPvp = character.isPvp});
}

// Adds three more characters. The last one has to be renamed, which the account has already paid for.
void AddCrowd(ServerWorld& world, ServerAccount& account) {
    constexpr u32 needsAnotherName = 107;
    constexpr FirstCharacter crowd[] = {
        {.name = u"Bram Willow", .level = 7, .profession = 2, .sex = 0, .hairStyle = 0, .hairColor = 1},
        {.name = u"Ysolde Marsh", .level = 20, .profession = 6, .sex = 1, .hairStyle = 0, .hairColor = 2,
         .isPvp = true},
        {.name = u"Nameless", .level = 3, .profession = 3, .sex = 0, .hairStyle = 1, .hairColor = 3},
    };
    for (const FirstCharacter& character : crowd)
        AddCharacter(world, account, character);
    account.characters.back().refusal = needsAnotherName;
    account.products = {{PRODUCT_SLOTS, 5}, {PRODUCT_RENAMES, 1}};
}

// Returns the player's account. The first login creates it, with gold and a character.
ServerAccount& GetAccount(ServerLink& link) {
    constexpr u32 initialGold = 4000;
    const auto [found, isNew] = link.world.accounts.try_emplace(link.account);
    ServerAccount& account = found->second;
    if (!isNew)
        return account;
    link.world.inventories[link.account].storedGold = initialGold;
    if (AccountBeginsWith(link, u"new"))
        return account;
    AddCharacter(link.world, account,
                 {.name = u"Ada Practice", .level = 20, .profession = 1, .sex = 1, .hairStyle = 1, .hairColor = 0});
    if (AccountBeginsWith(link, u"crowd"))
        AddCrowd(link.world, account);
    return account;
}

void SendResult(ServerLink& link, u32 requestId, u32 result = GcResultOk) {
    link.Send(AUTH_MSG_RESULT, requestId, result);
}

// Sends what the account owns, and which version of the licence the player has accepted.
void SendAccount(ServerLink& link, u32 requestId) {
    constexpr u32 region = 0, accountType = 0, noLicence = 0, oldLicence = ACCEPTED_LICENCE - 1;
    const ServerAccount& account = GetAccount(link);
    const u64 features = 0;
    u8 key[16] = {};                                // the client distinguishes accounts by this
    const u64 hash = std::hash<std::u16string>()(link.account);
    std::memcpy(key, &hash, sizeof hash);
    std::vector<u16> products;
    for (const auto& [product, count] : account.products)
        products.insert(products.end(), {product, count});
    u32 licence = ACCEPTED_LICENCE;
    if (AccountBeginsWith(link, u"licence"))
        licence = noLicence;
    else if (AccountBeginsWith(link, u"old"))
        licence = oldLicence;
    link.Send(AUTH_MSG_ACCOUNT, requestId, region, 0, &CAMPAIGNS, &features, key, GAME_TOKEN, accountType,
              2 * products.size(), products.data(), licence, account.renamesUsed);
}

GcCharacterRecord* FindCharacter(ServerAccount& account, const char16_t* name) {
    const auto found = std::ranges::find_if(account.characters, [=](const GcCharacterRecord& character) {
        return StrCompareNW(character.name, name) == 0;
    });
    return found == account.characters.end() ? nullptr : &*found;
}

// Selects the character with this name, or the account's first one if there is none. The selected character moves to
// the front, because the client selects the first one at the next login.
void SelectCharacter(ServerLink& link, const char16_t* name) {
    std::vector<GcCharacterRecord>& characters = GetAccount(link).characters;
    if (GcCharacterRecord* character = FindCharacter(GetAccount(link), name))
        std::rotate(characters.data(), character, character + 1);
    if (!characters.empty())
        link.world.player = characters.front();
}

// Sends an entry of the player's friend or ignore list. The id is always new, so the client replaces its previous entry
// for this name.
void SendFriend(ServerLink& link, const std::u16string& name, u32 list) {
    constexpr u32 noMap = 0;
    const u32 id = ++GetAccount(link).lastFriendId;
    const u32 status = ServerIsPlayerOnline(name) ? FRIEND_ONLINE : FRIEND_OFFLINE;
    link.Send(AUTH_MSG_FRIEND, id, noMap, list, status, name.c_str());
}

// Copies what is stored under the name of a character or an account to another name.
void CopyEntry(auto& entries, const std::u16string& oldName, const std::u16string& newName) {
    if (const auto entry = entries.find(oldName); entry != entries.end())
        entries[newName] = entry->second;
}
void CopyCharacterData(ServerWorld& world, const std::u16string& oldName, const std::u16string& newName) {
    CopyEntry(world.inventories, oldName, newName);
    CopyEntry(world.builds, oldName, newName);
    CopyEntry(world.builds, oldName + SERVER_HERO_SUFFIX, newName + SERVER_HERO_SUFFIX);
    CopyEntry(world.questStates, oldName, newName);
}
void EraseCharacterData(ServerWorld& world, const std::u16string& name) {
    world.inventories.erase(name);
    world.builds.erase(name);
    world.builds.erase(name + SERVER_HERO_SUFFIX);
    world.questStates.erase(name);
}

// In earlier versions, the first character of every account was called Ada Practice, and all of them shared one
// inventory. The account that logs in first keeps the name. The characters of the others are renamed, and get copies of
// what was shared.
void RenameDuplicates(ServerLink& link) {
    for (const GcCharacterRecord& character : GetAccount(link).characters)
        for (auto& [name, account] : link.world.accounts)
            if (GcCharacterRecord* other = FindCharacter(account, character.name); other && name != link.account) {
                const std::u16string newName = FindFreeName(link.world, character.name);
                CopyCharacterData(link.world, character.name, newName);
                StrCopyW(other->name, newName.c_str(), GcNameSize);
            }
}

// Returns the name of the account. The portal sends its first 16 letters as the user id. If these aren't unique, the
// token ends with a number, which is appended to the name.
std::u16string GetAccountName(ServerWorld& world, const u8* userId, const u8* token) {
    constexpr size_t userIdSize = 16;
    const std::u16string name = StrFromUtf8(std::string(reinterpret_cast<const char*>(userId), userIdSize).c_str());
    u32 suffix;
    std::memcpy(&suffix, token + userIdSize - sizeof suffix, sizeof suffix);
    if (!suffix)
        return name;
    const std::u16string fullName = name + StrFormatW(u" %08x", suffix);
    // Earlier versions stored the account under the first 16 letters.
    if (name.size() == userIdSize && !world.accounts.contains(fullName)) {
        CopyEntry(world.accounts, name, fullName);
        CopyEntry(world.inventories, name, fullName);
        world.accounts.erase(name);
        world.inventories.erase(name);
    }
    return fullName;
}

void SendCharacters(ServerLink& link, u32 requestId) {
    for (const GcCharacterRecord& character : GetAccount(link).characters)
        link.Send(AUTH_MSG_CHARACTER, requestId, character.key, character.refusal, character.name, character.size,
                  character.data);
}

// Logs the player in, and sends everything that the client needs to know about the account.
void OnLogin(ServerLink& link, const u32* record) {
    const auto [requestId, userId, token, characterName, text] = AuthLogin.Take(record);
    link.account = GetAccountName(link.world, userId, token);
    link.world.account = link.account;
    const ServerAccount& account = GetAccount(link);
    RenameDuplicates(link);
    SendAccount(link, requestId);
    if (AccountBeginsWith(link, u"mail")) {         // the client reminds the player to confirm the address
        constexpr u32 notConfirmed = 2;
        link.Send(AUTH_MSG_ACCOUNT_NAME_STATE, requestId, notConfirmed);
    }
    if (AccountBeginsWith(link, u"card")) {         // the client asks what is in these cells of the security card
        constexpr u32 cells[] = {8, 36, 80};
        link.Send(AUTH_MSG_MATRIX_CARD, requestId, cells);
    }
    link.Send(AUTH_MSG_PREFERENCES, requestId, account.preferences.size(), account.preferences.data());
    SelectCharacter(link, characterName);
    SendCharacters(link, requestId);
    SendResult(link, requestId);
    for (const auto& [name, list] : account.friends)
        SendFriend(link, name, list);
}

void OnFriend(ServerLink& link, u32 requestId, const char16_t* name, u32 list) {
    auto& friends = GetAccount(link).friends;
    if (list == FRIEND_ANY)
        friends.erase(name);
    else
        friends[name] = list;
    SendResult(link, requestId);
    if (list != FRIEND_ANY)
        SendFriend(link, name, list);
}

// Stores the data of a character. The client sends it when the character has been created. If the data has changed, the
// client sends it again after a new level, and when the player leaves a map.
void OnCreate(ServerLink& link, const u32* record) {
    const auto [requestId, name, data] = AuthCreateCharacter.Take(record);
    ServerAccount& account = GetAccount(link);
    GcCharacterRecord* character = FindCharacter(account, name);
    if (!character)
        character = &account.Add(name, {});
    character->size = u32(data.size());
    std::ranges::copy(data, character->data);
    SelectCharacter(link, name);                    // so that the next map uses the character's new level
    SendResult(link, requestId);
}

// The account keeps the gold and the items in the storage of a deleted character.
void OnDelete(ServerLink& link, const u32* record) {
    const auto [requestId, name] = AuthDeleteCharacter.Take(record);
    ServerAccount& account = GetAccount(link);
    if (const GcCharacterRecord* character = FindCharacter(account, name)) {
        account.characters.erase(account.characters.begin() + (character - account.characters.data()));
        ServerMoveStorage(link.world.inventories[name], link.world.inventories[link.account]);
        EraseCharacterData(link.world, name);
    }
    SendResult(link, requestId);
}

// A request to rename a character that doesn't exist has no effect, but succeeds.
void OnRename(ServerLink& link, const u32* record) {
    const auto [requestId, oldName, newName] = AuthRenameCharacter.Take(record);
    ServerAccount& account = GetAccount(link);
    GcCharacterRecord* character = FindCharacter(account, oldName);
    if (link.world.IsNameTaken(newName, character))
        return SendResult(link, requestId, RESULT_NAME_TAKEN);
    if (character) {
        StrCopyW(character->name, newName, GcNameSize);
        character->refusal = 0;
        CopyCharacterData(link.world, oldName, newName);
        EraseCharacterData(link.world, oldName);
        if (record[0] == AuthPaidRename.MsgCode)
            ++account.renamesUsed;
    }
    SendResult(link, requestId);
}

void OnPreferencesSize(ServerLink& link, const u32* record) {
    const auto [requestId, size] = AuthPreferencesSize.Take(record);
    GetAccount(link).preferences.clear();
    GetAccount(link).pendingPreferencesSize = size;
}

void OnPreferences(ServerLink& link, const u32* record) {
    const auto [requestId, chunk] = AuthPreferencesChunk.Take(record);
    ServerAccount& account = GetAccount(link);
    account.preferences.insert(account.preferences.end(), chunk.begin(), chunk.end());
    if (account.preferences.size() >= account.pendingPreferencesSize)
        SendResult(link, requestId);
}

// The result for requests that need a login, on a connection without one. After a lost connection, the client has to
// log in again.
constexpr u32 LOG_IN_AGAIN = 14;
bool NeedsLogin(u32 code) {
    constexpr u32 codes[] = {AuthPlayCharacter.MsgCode, AuthCreateCharacter.MsgCode, AuthDeleteCharacter.MsgCode,
                             AuthRenameCharacter.MsgCode, AuthPaidRename.MsgCode, AuthDistrictCounts.MsgCode,
                             AuthEnterMap.MsgCode, AuthEnterMapOf.MsgCode, AuthStoreOpen.MsgCode,
                             AuthStoreBillingForm.MsgCode, AuthStoreLink.MsgCode, AuthStorePrices.MsgCode,
                             AuthStoreGuestPrices.MsgCode, AuthStoreQuote.MsgCode, AuthStorePay.MsgCode,
                             AuthStorePhoneOption.MsgCode, AuthStorePhonePay.MsgCode};
    return std::ranges::count(codes, code);
}

// Compresses the news file. The size and the checksum of the original file precede the compressed bytes.
std::vector<u8> PackNews(const std::vector<u8>& news, u32 checksum) {
    const u32 header[] = {u32(news.size()), checksum};
    std::vector<u8> packed(sizeof header + news.size());
    std::memcpy(packed.data(), header, sizeof header);
    u32 compressedSize;
    CmpCompress(&packed[sizeof header], &compressedSize, news.data(), u32(news.size()), nullptr, 0, 0);
    packed.resize(sizeof header + compressedSize);
    return packed;
}

// Sends the news file, which includes the word list of the chat filter, unless the client already has the current one.
void SendNews(ServerLink& link, u32 clientChecksum) {
    constexpr u32 maxPieceSize = 4096;
    const std::vector<u8>& news = link.Options().news;
    const u32 checksum = Crc32(0, news.data(), news.size());
    if (!news.empty() && checksum != clientChecksum) {
        const std::vector<u8> packed = PackNews(news, checksum);
        const u32 size = u32(packed.size());
        for (u32 offset = 0; offset < size; offset += maxPieceSize)
            link.Send(AUTH_MSG_CHAT_FILTER, std::min(size - offset, maxPieceSize), &packed[offset]);
    }
    link.Send(AUTH_MSG_CHAT_FILTER, 0, nullptr);        // an empty piece ends the file
}

// Sends the address of the game server, and three values that the client passes on to that server when it connects. Of
// these, the server only uses the map. The port of the address isn't used, because the client connects to all servers
// on the same port.
void OnEnterMap(ServerLink& link, u32 requestId, u32 map) {
    const HostAddress address = {AF_INET, 0, htonl(INADDR_LOOPBACK), {}};
    constexpr u32 unknownA = 1, unknownE = 0;
    link.Send(AUTH_MSG_GAME_SERVER, requestId, unknownA, map, &address, unknownE);
}

}  // namespace

// A character without items gets the armour of its profession, in the colour of that profession.
GcCharacterRecord& ServerAccount::Add(const char16_t* name, CharSummary summary) {
    constexpr u32 cloth = 1;
    constexpr u32 professionColors[PROFESSION_COUNT] = {0, 9, 3, 2, 7, 4, 5, 9, 8, 6, 3};
    summary.map = START_MAP;
    summary.stateBit = true;                        // the helm is displayed
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, summary.appearance);
    if (summary.items.empty() && profession && profession < PROFESSION_COUNT)
        for (CharacterPart part :
             {CharacterPart::Torso, CharacterPart::Legs, CharacterPart::Helm, CharacterPart::Feet, CharacterPart::Arms})
            summary.items.push_back({CharacterGetArmor(profession, part), professionColors[profession], cloth});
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
            const auto compare = &other == self ? StrCompareNW : StrCompareNIW;
            return compare(other.name, name, STR_ALL) == 0;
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
    link.Send(AUTH_MSG_HELLO, nonce, territory, 0, 0);
}

// Handles a request of the client to the auth server. Most requests get a result as their answer.
void ServerAuthHandleMessage(ServerLink& link, const u32* record) {
    constexpr u32 creationDistrict = 11;            // the district type that means character creation
    const u32 requestId = record[1];                // the first field of all messages that need an answer
    if (record[0] == AuthEnterMap.MsgCode)
        link.world.isCreationPending = std::get<1>(AuthEnterMap.Take(record)) == creationDistrict;
    if (link.account.empty() && NeedsLogin(record[0]))
        return SendResult(link, requestId, LOG_IN_AGAIN);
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
        SelectCharacter(link, std::get<1>(AuthPlayCharacter.Take(record)));
        SendAccount(link, requestId);
        return SendResult(link, requestId);
    case AuthCreateCharacter.MsgCode:
        return OnCreate(link, record);
    case AuthDeleteCharacter.MsgCode:
        return OnDelete(link, record);
    case AuthRenameCharacter.MsgCode:
    case AuthPaidRename.MsgCode:
        return OnRename(link, record);
    case AuthFriend.MsgCode: {
        const auto [_, list, name] = AuthFriend.Take(record);
        return OnFriend(link, requestId, name, list);
    }
    case AuthFriendWithName.MsgCode: {
        const auto [_, list, name, displayName] = AuthFriendWithName.Take(record);
        return OnFriend(link, requestId, name, list);
    }
    case AuthPreferencesSize.MsgCode:
        return OnPreferencesSize(link, record);
    case AuthPreferencesChunk.MsgCode:
        return OnPreferences(link, record);
    case AuthDistrictCounts.MsgCode:
        return link.Send(AUTH_MSG_DISTRICT_COUNTS, requestId, 0);
    case AuthEnterMap.MsgCode:
        return OnEnterMap(link, requestId, std::get<2>(AuthEnterMap.Take(record)));
    case AuthEnterMapOf.MsgCode:                    // the hall of the guild with this key
        return OnEnterMap(link, requestId, SERVER_HALL);
    default:                                        // requests to the store, and requests that always succeed
        if (const u32 result = ServerStoreHandleMessage(link, record); result != SERVER_ALREADY_ANSWERED)
            SendResult(link, requestId, result);
    }
}
