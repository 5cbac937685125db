#include "Ui/Game/Chat/GmPerson.h"
#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"

#include <algorithm>

namespace {

// The line about a player who has logged in or out, before it is posted.
struct Notice {
    bool isOnline;
    std::u16string key;
    std::u16string friendName, guildName;
    f32 secondsLeft = 2;                            // waits this long for a second report
};
std::vector<Notice> s_notices;

bool IsSame(const std::u16string& a, const std::u16string& b) { return StrCompareNIW(a.c_str(), b.c_str()) == 0; }

// Adds one of the two names to the notice about a player. The first report creates the notice.
void Report(bool isOnline, std::u16string Notice::*nameField, const char16_t* name, const char16_t* keyOrEmpty) {
    const std::u16string key = *keyOrEmpty ? keyOrEmpty : name;
    auto notice = std::ranges::find_if(s_notices, [&](const Notice& existing) {
        return existing.isOnline == isOnline && IsSame(existing.key, key);
    });
    if (notice == s_notices.end())
        notice = s_notices.insert(notice, {isOnline, key});
    (*notice).*nameField = name;
}

// Posts a notice with each name that differs from the others.
void Post(const Notice& notice) {
    enum : u32 { NAME_ONLY = 70167, AS_FRIEND, AS_FRIEND_AND_MEMBER, AS_MEMBER, LOGGED_OUT, LOGGED_IN };
    const auto isOtherName = [](const std::u16string& name, const std::u16string& shownName) {
        return !name.empty() && !IsSame(name, shownName);
    };
    const TextArg key = {TextStr1, notice.key.c_str()}, asFriend = {TextStr2, notice.friendName.c_str()};
    const char16_t* playerText;
    if (isOtherName(notice.friendName, notice.key))
        playerText = isOtherName(notice.guildName, notice.friendName)
                         ? TextEncodeIdArgs(AS_FRIEND_AND_MEMBER, {key, asFriend, {TextStr3, notice.guildName.c_str()}})
                         : TextEncodeIdArgs(AS_FRIEND, {key, asFriend});
    else if (isOtherName(notice.guildName, notice.key))
        playerText = TextEncodeIdArgs(AS_MEMBER, {key, {TextStr2, notice.guildName.c_str()}});
    else
        playerText = TextEncodeIdArgs(NAME_ONLY, {key});
    CommCliPostText(CHAT_NOTICE,
                    TextEncodeIdArgs(notice.isOnline ? LOGGED_IN : LOGGED_OUT, {{TextCoded1, playerText}}));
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
