#include "Ui/Game/Chat/GmPerson.h"
#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"

#include <algorithm>

namespace {

// The line about a player who has logged in or out, before it is posted.
struct Notice {
    bool isOnline;
    std::u16string characterName;
    std::u16string friendName, guildName;
    f32 secondsLeft = 2;                            // waits this long for a second report
};
std::vector<Notice> s_notices;

bool IsSame(const std::u16string& a, const std::u16string& b) { return StrCompareNIW(a.c_str(), b.c_str()) == 0; }

// Called when the friend list or the guild reports that a player has logged in or out. `name` is the player's name in
// that list, and `nameField` is where the notice stores it. Both lists can report the same player, so the first report
// creates the notice, and the second one adds its name.
void Report(bool isOnline, std::u16string Notice::*nameField, const char16_t* name, const char16_t* characterOrEmpty) {
    const std::u16string characterName = *characterOrEmpty ? characterOrEmpty : name;
    auto notice = std::ranges::find_if(s_notices, [&](const Notice& existing) {
        return existing.isOnline == isOnline && IsSame(existing.characterName, characterName);
    });
    if (notice == s_notices.end())
        notice = s_notices.insert(notice, {isOnline, characterName});
    (*notice).*nameField = name;
}

// Returns the name of the character and the player's names in the friend list and the guild. Each name is left out if
// it is the same as the one before it.
const char16_t* FormatPlayer(const Notice& notice) {
    enum : u32 { NAME_ONLY = 70167, AS_FRIEND, AS_FRIEND_AND_MEMBER, AS_MEMBER };
    const bool showsFriendName = !notice.friendName.empty() && !IsSame(notice.friendName, notice.characterName);
    const std::u16string& nameBeforeGuildName = showsFriendName ? notice.friendName : notice.characterName;
    const bool showsGuildName = !notice.guildName.empty() && !IsSame(notice.guildName, nameBeforeGuildName);

    const TextArg characterName = {TextStr1, notice.characterName.c_str()};
    const char16_t *friendName = notice.friendName.c_str(), *guildName = notice.guildName.c_str();
    if (showsFriendName && showsGuildName)
        return TextEncodeIdArgs(AS_FRIEND_AND_MEMBER, {characterName, {TextStr2, friendName}, {TextStr3, guildName}});
    if (showsFriendName)
        return TextEncodeIdArgs(AS_FRIEND, {characterName, {TextStr2, friendName}});
    if (showsGuildName)
        return TextEncodeIdArgs(AS_MEMBER, {characterName, {TextStr2, guildName}});
    return TextEncodeIdArgs(NAME_ONLY, {characterName});
}

void Post(const Notice& notice) {
    enum : u32 { LOGGED_OUT = 70171, LOGGED_IN = 70172 };
    CommCliPostText(CHAT_NOTICE,
                    TextEncodeIdArgs(notice.isOnline ? LOGGED_IN : LOGGED_OUT, {{TextEncoded1, FormatPlayer(notice)}}));
}

}  // namespace

void GmPersonFriendOnline(const char16_t* name, const char16_t* key) { Report(true, &Notice::friendName, name, key); }
void GmPersonFriendOffline(const char16_t* name, const char16_t* key) { Report(false, &Notice::friendName, name, key); }
void GmPersonGuildOnline(const char16_t* name, const char16_t* key) { Report(true, &Notice::guildName, name, key); }
void GmPersonGuildOffline(const char16_t* name, const char16_t* key) { Report(false, &Notice::guildName, name, key); }

void GmPersonTick(f32 seconds) {
    for (Notice& notice : std::exchange(s_notices, {})) {
        notice.secondsLeft -= seconds;
        if (notice.secondsLeft > 0)
            s_notices.push_back(std::move(notice));
        else
            Post(notice);
    }
}

void GmPersonClear() { s_notices.clear(); }
