#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Sound/Snd.h"

#include <span>

// The background sounds of a map: a default ambience and default music, and places that have their own. Ambiences are
// mixed. Only one piece of music plays at a time, except during a change.
class MapSound {
public:
    bool Import(std::span<const u8> data, const MapNames& names);
    void Update(const Vec2& listener);
    void SetEnabled(bool music, bool ambience);

private:
    struct Source {
        std::u16string ambience, music;           // empty for none
        Vec2 centre;
        // Squared radii. The place's music plays within the middle one.
        f32  innerSquared = 0, middleSquared = 0, outerSquared = 0;

        enum Ring { INNER, MIDDLE, OUTER };
        Ring GetRing(f32 squaredDistance) const;
    };
    const Source* FindMusicSource(const Vec2& listener) const;
    void UpdateAmbience(const Vec2& listener);
    void UpdateMusic(const Vec2& listener);

    class Mixer {
    public:
        explicit Mixer(u32 flags) : m_flags(flags) {}
        void Add(s32 source, const std::u16string& name, f32 weight);
        void Update();                            // plays the sounds that were added since the last update
        void SetEnabled(bool on);

    private:
        struct Entry {
            s32 source;
            std::u16string name;
            f32 weight;                           // 0 if not added since the last update
            HandlePtr<HSound> sound;
            bool hasFailed = false;
        };
        void Start(Entry& entry);
        void Stop(Entry& entry, u32 fadeMs);
        void Restart(u32 fileId);

        const u32 m_flags;
        bool m_isEnabled = true;
        std::vector<Entry> m_entries;
        MissingFiles m_missing{[this](u32 fileId) { Restart(fileId); }};
    };

    Source m_default;                             // only has names
    std::vector<Source> m_sources;
    Mixer  m_ambience{SND_BACKGROUND}, m_music{SND_MUSIC};
};
