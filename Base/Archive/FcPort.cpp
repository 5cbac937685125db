/*
 * Keeps the client's port as one integer in a profile file, and falls back to a default when
 * loading finds no usable value.
 */
#include "Base/Archive/FcPort.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Profile.h"

static constexpr u32 PROFILE_FILE = 1;
static constexpr char16_t SECTION[] = u"File", KEY[] = u"ClientPort";

u32 FcLoadClientPort() {
    constexpr u32 maxPort = 65535;
    const HandlePtr<HProfile> profile(ProfileCreate());
    if (FileHasDefaultArchive())
        ProfileAddFile(profile.get(), FileIdToName(PROFILE_FILE));
    const u32 port = ProfileGetInt(profile.get(), SECTION, KEY, FcDefaultPort);
    // 0 or a number above 65535, such as 70000, is replaced, so the result fits in 16 bits.
    return port && port <= maxPort ? port : FcDefaultPort;
}

void FcStoreClientPort(u32 port) {
    const HandlePtr<HProfile> profile(ProfileCreate());
    // The stored file isn't read first, so this is the only key set before saving.
    ProfileSetInt(profile.get(), SECTION, KEY, port);
    ProfileSave(profile.get(), FileIdToName(PROFILE_FILE));
}
