#include "Ui/Game/Chat/GmPerson.h"
#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"

#include <algorithm>

namespace {

struct Notice {
    bool isOnline;
    std::u16string key;
    std::u16string friendName, guildName;
    f32 secondsLeft = 2;
};
std::vector<Notice> s_notices;

bool IsSame(const std::u16string& a, const std::u16string& b) { return StrCompareNIW(a.c_str(), b.c_str()) == 0; }

void Report(bool isOnline, std::u16string Notice::*field, const char16_t* name, const char16_t* keyOrEmpty) {
    const std::u16string key = *keyOrEmpty ? keyOrEmpty : name;
    auto notice = std::ranges::find_if(s_notices, [&](const Notice& one) {
        return one.isOnline == isOnline && IsSame(one.key, key);
    });
    if (notice == s_notices.end())
        notice = s_notices.insert(notice, {isOnline, key});
    (*notice).*field = name;
}

void Post(const Notice& notice) {
    enum : u32 { ALONE = 70167, AS_FRIEND, AS_BOTH, AS_MEMBER, WENT, CAME };
    const auto adds = [](const std::u16string& name, const std::u16string& to) {
        return !name.empty() && !IsSame(name, to);
    };
    const TextArg key = {TextStr1, notice.key.c_str()}, asFriend = {TextStr2, notice.friendName.c_str()};
    const char16_t* who;
    if (adds(notice.friendName, notice.key))
        who = adds(notice.guildName, notice.friendName)
                  ? TextEncodeIdArgs(AS_BOTH, {key, asFriend, {TextStr3, notice.guildName.c_str()}})
                  : TextEncodeIdArgs(AS_FRIEND, {key, asFriend});
    else if (adds(notice.guildName, notice.key))
        who = TextEncodeIdArgs(AS_MEMBER, {key, {TextStr2, notice.guildName.c_str()}});
    else
        who = TextEncodeIdArgs(ALONE, {key});
    CommCliPostText(CHAT_NOTICE, TextEncodeIdArgs(notice.isOnline ? CAME : WENT, {{TextCoded1, who}}));
}

}  // namespace

void GmPersonFriendOnline(const char16_t* name, const char16_t* key) { Report(true, &Notice::friendName, name, key); }
void GmPersonFriendOffline(const char16_t* name, const char16_t* key) { Report(false, &Notice::friendName, name, key); }
void GmPersonGuildOnline(const char16_t* name, const char16_t* key) { Report(true, &Notice::guildName, name, key); }
void GmPersonGuildOffline(const char16_t* name, const char16_t* key) { Report(false, &Notice::guildName, name, key); }

void GmPersonTick(f32 seconds) {
    for (Notice& notice : std::exchange(s_notices, {})) {
        if ((notice.secondsLeft -= seconds) > 0)
            s_notices.push_back(std::move(notice));
        else
            Post(notice);
    }
}

void GmPersonClear() { s_notices.clear(); }
