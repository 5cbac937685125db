#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Sound/Snd.h"

// What a map sounds like: an ambience and music everywhere, and places with their own. Ambiences mix; of the music only
// one plays, or two while one takes over from the other.
class MapSound {
public:
    bool Import(std::span<const u8> data, const MapNames& names);
    void Update(const Vec2& listener);
    void SetEnabled(bool music, bool ambience);

private:
    struct Source {
        std::u16string ambience, music;           // empty for none
        Vec2 centre;
        f32  inner = 0, middle = 0, outer = 0;    // squares of radii: up to the middle one its music is heard
    };
    class Mixer {
    public:
        explicit Mixer(u32 flags) : m_flags(flags) {}
        void Add(s32 source, const std::u16string& name, f32 weight);
        void Update();                            // with what was added since the last time
        void SetEnabled(bool on);

    private:
        struct Entry {
            s32 source;
            std::u16string name;
            f32 weight;                           // 0: not added any more
            HandlePtr<HSound> sound;
            bool hasFailed = false;
        };
        void Stop(Entry& entry, u32 fadeMs);
        void PlayAgain(u32 fileId);

        const u32 m_flags;
        bool m_isEnabled = true;
        std::vector<Entry> m_entries;
        MissingFiles m_missing{[this](u32 fileId) { PlayAgain(fileId); }};
    };

    Source m_everywhere;                          // only its names count
    std::vector<Source> m_sources;
    Mixer  m_ambience{SND_BACKGROUND}, m_music{SND_MUSIC};
};
