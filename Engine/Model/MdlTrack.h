#pragma once
#include "Engine/Model/MdlData.h"

#include <algorithm>
#include <cmath>

// The value of a track at some time: between two keys it runs evenly, outside of them it stays.

struct MdlKey { u32 index; f32 fraction; };
// near: where a track of the same file had its key for this time. Most have it at the same place, and a search through
// hundreds of keys for each bone would mostly wait for memory.
inline MdlKey MdlFindKey(const std::vector<s32>& times, MdlTicks t, u32& near) {
    if (near + 1 < times.size() && times[near] < t && t < times[near + 1])
        return {near, f32(t - times[near]) / f32(MdlTicks(times[near + 1]) - times[near])};
    if (times.size() < 2 || t <= times.front())
        return {0, 0};
    if (t >= times.back())
        return {u32(times.size() - 2), 1};
    const u32 next = u32(std::upper_bound(times.begin(), times.end(), t) - times.begin());
    const u32 at = near = std::clamp(next, 1u, u32(times.size() - 1)) - 1;
    const MdlTicks length = MdlTicks(times[at + 1]) - times[at];
    // Files can have keys in disorder.
    return {at, length > 0 ? std::clamp(f32(t - times[at]) / f32(length), 0.0f, 1.0f) : 0};
}

inline f32 MdlMix(f32 a, f32 b, f32 f) { return a + f * (b - a); }
inline u8 MdlMix(u8 a, u8 b, f32 f) { return u8(f32(a) + f * (f32(b) - f32(a))); }
inline Vec3 MdlMix(const Vec3& a, const Vec3& b, f32 f) { return a + (b - a) * f; }
inline Vec4 MdlMix(const Vec4& a, const Vec4& b, f32 f) {
    return {MdlMix(a.x, b.x, f), MdlMix(a.y, b.y, f), MdlMix(a.z, b.z, f), MdlMix(a.w, b.w, f)};
}
inline Color32 MdlMix(const Color32& a, const Color32& b, f32 f) {
    return {MdlMix(a.b, b.b, f), MdlMix(a.g, b.g, f), MdlMix(a.r, b.r, f), MdlMix(a.a, b.a, f)};
}
inline MdlColor3 MdlMix(const MdlColor3& a, const MdlColor3& b, f32 f) {
    return {MdlMix(a.b, b.b, f), MdlMix(a.g, b.g, f), MdlMix(a.r, b.r, f)};
}

// Quaternions go the shorter way round and keep their length.
inline MdlRotation MdlMix(const MdlRotation& a, const MdlRotation& b, f32 f) {
    const f32 s = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w >= 0 ? f : -f, rest = 1 - f;
    const Vec4 r{rest * a.x + s * b.x, rest * a.y + s * b.y, rest * a.z + s * b.z, rest * a.w + s * b.w};
    const f32 lengthSq = r.x * r.x + r.y * r.y + r.z * r.z + r.w * r.w;
    const f32 factor = lengthSq > 0 ? 1 / std::sqrt(lengthSq) : 0;
    return {r.x * factor, r.y * factor, r.z * factor, r.w * factor};
}

template <typename T>
T MdlEvaluate(const MdlTrack<T>& track, MdlTicks t, u32& near) {
    if (track.values.empty())
        return {};
    const MdlKey key = MdlFindKey(track.times, t, near);
    return track.values.size() == 1 ? track.values[0]
                                    : MdlMix(track.values[key.index], track.values[key.index + 1], key.fraction);
}

template <typename T>
T MdlEvaluate(const MdlTrack<T>& track, MdlTicks t) {
    u32 near = 0;
    return MdlEvaluate(track, t, near);
}

// Null: there is none, or it has no keys.
template <typename T>
const MdlNamedTrack<T>* MdlFindTrack(const std::vector<MdlNamedTrack<T>>& tracks, u32 id) {
    const auto found = std::ranges::find(tracks, id, &MdlNamedTrack<T>::id);
    return id && found != tracks.end() && !found->IsEmpty() ? &*found : nullptr;
}

// For tracks that run with the clock instead of a sequence.
template <typename T>
MdlTicks MdlLoopTime(const MdlTrack<T>& track, MdlTicks clock) {
    const MdlTicks length = track.IsEmpty() ? 0 : MdlTicks(track.times.back()) - track.times.front();
    return length > 0 ? clock % length : 0;
}
