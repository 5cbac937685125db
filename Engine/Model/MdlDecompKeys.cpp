#include "Base/rtl/Log.h"
#include "Engine/Model/MdlDecomp.h"

#include <cmath>

// Keys are stored as what their value differs from the expected one, in as few bytes as that takes: the first byte has
// 6 bits of the difference and its sign, each further one 7 bits, the lowest first. The highest bit of a byte says
// that another one follows.

namespace {

struct Code {
    const char* name;
    s32 level;                                    // that a missing first byte has in the log; below 0: not a word
    u32 lastByte, lastLimit;                      // which byte can't be followed, and what it has room for
};
constexpr Code TIMES{"ExpandUnsignedDeltaDeltaVLEToDword()", -1, 4, 31};
constexpr Code ANGLES{"ExpandSignedDeltaVLEToWord()", 0, 2, 7};

void Fail(MsReader& in, const Code& code, s32 level) {
    if (level >= 0)
        LogPrintf(LOG_ERROR, "%s parse error lvl(%d)", code.name, level);
    in.Fail();
}

struct Difference {
    u32  size;
    bool isMarked;                                // the sign bit
};
Difference ReadDifference(MsReader& in, const Code& code) {
    Difference d{};
    for (u32 i = 0; !in.HasFailed(); ++i) {
        const u8 byte = in.Get<u8>();
        if (in.HasFailed())
            Fail(in, code, code.level + s32(i));
        else if (i == code.lastByte && byte > code.lastLimit)
            Fail(in, code, code.level + s32(i) + 1);
        else if (i == 0)
            d = {byte & 0x3Fu, (byte & 0x40) != 0};
        else
            d.size |= u32(byte & 0x7F) << (7 * i - 1);
        if (!(byte & 0x80))
            break;
    }
    return d;
}

// The matrix that turns around x, then y, then z, as a quaternion
MdlRotation FromAngles(const Vec3& a) {
    const f32 cx = std::cos(a.x / 2), cy = std::cos(a.y / 2), cz = std::cos(a.z / 2);
    const f32 sx = std::sin(a.x / 2), sy = std::sin(a.y / 2), sz = std::sin(a.z / 2);
    return {sx * cy * cz - cx * sy * sz, cx * sy * cz + sx * cy * sz, cx * cy * sz - sx * sy * cz,
            cx * cy * cz + sx * sy * sz};
}

}  // namespace

// Times are expected to go on at the same pace.
std::vector<u32> MdlReadPackedTimes(MsReader& in, u32 count) {
    std::vector<u32> times;
    u32 last = 0, before = 0;
    for (u32 i = 0; i < count; ++i) {
        const Difference d = ReadDifference(in, TIMES);
        if (in.HasFailed())
            return {};
        const u32 expected = 2 * last - before, value = d.isMarked ? expected + d.size : expected - d.size;
        if (value < last) {
            LogPrintf(LOG_ERROR, "ExpandUnsignedDeltaDeltaVLEToDword() decomp error %u %u %u %u", value, last, before,
                      d.size);
            Fail(in, TIMES, 5);
            return {};
        }
        before = std::exchange(last, value);
        times.push_back(value);
    }
    return times;
}

std::vector<MdlRotation> MdlReadPackedRotations(MsReader& in, u32 count) {
    std::vector<MdlRotation> rotations;
    u16 words[3] = {};
    for (u32 i = 0; i < count; ++i) {
        for (u16& word : words) {
            const Difference d = ReadDifference(in, ANGLES);
            word = u16(d.isMarked ? word - d.size : word + d.size);
        }
        if (in.HasFailed())
            return {};
        auto angle = [](u16 word) { return f32(word) * (TURN / 65535) - PI; };
        MdlRotation q = FromAngles({angle(words[0]), angle(words[1]), angle(words[2])});
        // Of the two quaternions for a rotation, the one that is nearer to the key before
        const MdlRotation& last = rotations.empty() ? MdlRotation{0, 0, 0, 1} : rotations.back();
        if (q.x * last.x + q.y * last.y + q.z * last.z + q.w * last.w < 0)
            q = {-q.x, -q.y, -q.z, -q.w};
        rotations.push_back(q);
    }
    return rotations;
}
