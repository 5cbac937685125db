#pragma once
#include "Engine/Model/MdlData.h"

#include <algorithm>
#include <cmath>

// Evaluates tracks: interpolates between the keys before and after a time. Before the first key and after the last one,
// the value stays the same.

struct MdlKey { u32 index; f32 fraction; };       // `fraction` is 0 at the key, and 1 at the next one

// Returns how far a time has advanced from a key towards the next one, from 0 to 1. The keys of a corrupt file may be
// out of order, so the time isn't always between the two keys.
inline f32 MdlGetFraction(const std::vector<s32>& times, u32 index, MdlTicks time) {
    const MdlTicks length = MdlTicks(times[index + 1]) - times[index];
    return length > 0 ? std::clamp(f32(time - times[index]) / f32(length), 0.0f, 1.0f) : 0;
}
// Finds the keys before and after a time. `keyHint` is the result of the previous search with the same time in another
// track. Most tracks of a file have their keys at the same times, and searching hundreds of keys for each bone is slow.
inline MdlKey MdlFindKey(const std::vector<s32>& times, MdlTicks time, u32& keyHint) {
    const bool isHintValid = keyHint + 1 < times.size() && times[keyHint] < time && time < times[keyHint + 1];
    if (isHintValid)
        return {keyHint, MdlGetFraction(times, keyHint, time)};
    if (times.size() < 2 || time <= times.front())
        return {0, 0};
    if (time >= times.back())
        return {u32(times.size() - 2), 1};
    const u32 next = u32(std::upper_bound(times.begin(), times.end(), time) - times.begin());
    keyHint = std::clamp(next, 1u, u32(times.size() - 1)) - 1;      // if the keys are out of order, `next` can be any
    return {keyHint, MdlGetFraction(times, keyHint, time)};
}

inline f32 MdlMix(f32 a, f32 b, f32 fraction) { return a + fraction * (b - a); }
inline u8 MdlMix(u8 a, u8 b, f32 fraction) { return u8(f32(a) + fraction * (f32(b) - f32(a))); }
inline Vec3 MdlMix(const Vec3& a, const Vec3& b, f32 fraction) { return a + (b - a) * fraction; }
inline Vec4 MdlMix(const Vec4& a, const Vec4& b, f32 fraction) {
    return {MdlMix(a.x, b.x, fraction), MdlMix(a.y, b.y, fraction), MdlMix(a.z, b.z, fraction),
            MdlMix(a.w, b.w, fraction)};
}
inline Color32 MdlMix(const Color32& a, const Color32& b, f32 fraction) {
    return {MdlMix(a.b, b.b, fraction), MdlMix(a.g, b.g, fraction), MdlMix(a.r, b.r, fraction),
            MdlMix(a.a, b.a, fraction)};
}
inline MdlColor3 MdlMix(const MdlColor3& a, const MdlColor3& b, f32 fraction) {
    return {MdlMix(a.b, b.b, fraction), MdlMix(a.g, b.g, fraction), MdlMix(a.r, b.r, fraction)};
}

// Interpolates along the shorter arc. The result has unit length.
inline MdlRotation MdlMix(const MdlRotation& a, const MdlRotation& b, f32 fraction) {
    const f32 weightB = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w >= 0 ? fraction : -fraction;
    const f32 weightA = 1 - fraction;
    const Vec4 sum{weightA * a.x + weightB * b.x, weightA * a.y + weightB * b.y, weightA * a.z + weightB * b.z,
                   weightA * a.w + weightB * b.w};
    const f32 lengthSq = sum.x * sum.x + sum.y * sum.y + sum.z * sum.z + sum.w * sum.w;
    const f32 factor = lengthSq > 0 ? 1 / std::sqrt(lengthSq) : 0;
    return {sum.x * factor, sum.y * factor, sum.z * factor, sum.w * factor};
}

template <typename T>
T MdlEvaluate(const MdlTrack<T>& track, MdlTicks time, u32& keyHint) {
    if (track.values.empty())
        return {};
    const MdlKey key = MdlFindKey(track.times, time, keyHint);
    return track.values.size() == 1 ? track.values[0]
                                    : MdlMix(track.values[key.index], track.values[key.index + 1], key.fraction);
}

template <typename T>
T MdlEvaluate(const MdlTrack<T>& track, MdlTicks time) {
    u32 keyHint = 0;
    return MdlEvaluate(track, time, keyHint);
}

// Returns null if there is no such track, or if it has no keys.
template <typename T>
const MdlNamedTrack<T>* MdlFindTrack(const std::vector<MdlNamedTrack<T>>& tracks, u32 id) {
    const auto found = std::ranges::find(tracks, id, &MdlNamedTrack<T>::id);
    return id && found != tracks.end() && !found->IsEmpty() ? &*found : nullptr;
}

// Returns the current position in a track that loops continuously, whatever sequence is playing.
template <typename T>
MdlTicks MdlLoopTime(const MdlTrack<T>& track, MdlTicks clock) {
    const MdlTicks length = track.IsEmpty() ? 0 : MdlTicks(track.times.back()) - track.times.front();
    return length > 0 ? clock % length : 0;
}
