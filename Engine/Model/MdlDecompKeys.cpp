#include "Base/rtl/Log.h"
#include "Engine/Model/MdlDecomp.h"

#include <cmath>

// Keys are stored as the difference between a value and the expected one, in as few bytes as possible. The first byte
// contains the sign and the lowest 6 bits of the difference, and each of the following bytes contains the next 7 bits.
// The highest bit of a byte is set if another byte follows.

namespace {

// The log gives the position of an error as a "level": `firstErrorLevel` plus the number of bytes before the missing
// one. The highest level means that the last byte was too large.
struct Encoding {
    const char* name;
    s32 firstErrorLevel;                          // if the first byte is missing; negative: errors aren't logged
    u32 lastByte, lastByteMaximum;                // the last byte that may exist, and its maximum value
};
constexpr Encoding TIMES{"ExpandUnsignedDeltaDeltaVLEToDword()", -1, 4, 31};
constexpr Encoding ANGLES{"ExpandSignedDeltaVLEToWord()", 0, 2, 7};

void Fail(MsReader& in, const Encoding& encoding, s32 errorLevel) {
    if (errorLevel >= 0)
        LogPrintf(LOG_ERROR, "%s parse error lvl(%d)", encoding.name, errorLevel);
    in.Fail();
}

// Reads one byte of a difference. `index` is its position, from 0.
u8 ReadDeltaByte(MsReader& in, const Encoding& encoding, u32 index) {
    const u8 byte = in.Get<u8>();
    if (in.HasFailed())
        Fail(in, encoding, encoding.firstErrorLevel + s32(index));
    else if (index == encoding.lastByte && byte > encoding.lastByteMaximum)
        Fail(in, encoding, encoding.firstErrorLevel + s32(index) + 1);
    return byte;
}

struct Delta { u32 magnitude; bool hasSignBit; };
// Reads the difference from the expected value. The format is described at the top of this file.
Delta ReadDelta(MsReader& in, const Encoding& encoding) {
    constexpr u8 signBit = 0x40, continuesBit = 0x80;
    if (in.HasFailed())
        return {};
    u8 byte = ReadDeltaByte(in, encoding, 0);
    Delta delta{byte & 0x3Fu, (byte & signBit) != 0};
    u32 shift = 6;                                // the number of bits that have been read
    for (u32 index = 1; byte & continuesBit && !in.HasFailed(); ++index) {
        byte = ReadDeltaByte(in, encoding, index);
        delta.magnitude |= u32(byte & 0x7F) << shift;
        shift += 7;
    }
    return delta;
}

// Returns the quaternion for rotations around the x, then the y, then the z axis.
MdlRotation QuaternionFromAngles(const Vec3& angles) {
    const f32 cx = std::cos(angles.x / 2), cy = std::cos(angles.y / 2), cz = std::cos(angles.z / 2);
    const f32 sx = std::sin(angles.x / 2), sy = std::sin(angles.y / 2), sz = std::sin(angles.z / 2);
    return {sx * cy * cz - cx * sy * sz, cx * sy * cz + sx * cy * sz, cx * cy * sz - sx * sy * cz,
            cx * cy * cz + sx * sy * sz};
}

f32 Dot(const MdlRotation& a, const MdlRotation& b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }

}  // namespace

// Each time is stored as its difference from a prediction, which assumes that the keys continue at the same interval.
// Unlike angles, times have the sign bit set if the difference is positive.
std::vector<u32> MdlReadPackedTimes(MsReader& in, u32 count) {
    std::vector<u32> times;
    u32 previous = 0, beforePrevious = 0;
    for (u32 i = 0; i < count; ++i) {
        const Delta delta = ReadDelta(in, TIMES);
        if (in.HasFailed())
            return {};
        const u32 expected = 2 * previous - beforePrevious,
                  value = delta.hasSignBit ? expected + delta.magnitude : expected - delta.magnitude;
        if (value < previous) {
            LogPrintf(LOG_ERROR, "ExpandUnsignedDeltaDeltaVLEToDword() decomp error %u %u %u %u", value, previous,
                      beforePrevious, delta.magnitude);
            constexpr s32 decreasingTimeLevel = 5;              // in the log, after the levels for missing bytes
            Fail(in, TIMES, decreasingTimeLevel);
            return {};
        }
        beforePrevious = previous;
        previous = value;
        times.push_back(value);
    }
    return times;
}

// Each key consists of the angles around the three axes, stored as differences from the previous key.
std::vector<MdlRotation> MdlReadPackedRotations(MsReader& in, u32 count) {
    std::vector<MdlRotation> rotations;
    u16 angleWords[3] = {};
    for (u32 i = 0; i < count; ++i) {
        for (u16& angleWord : angleWords) {
            const Delta delta = ReadDelta(in, ANGLES);
            angleWord = u16(delta.hasSignBit ? angleWord - delta.magnitude : angleWord + delta.magnitude);
        }
        if (in.HasFailed())
            return {};
        auto toRadians = [](u16 word) { return f32(word) * (TURN / 65535) - PI; };
        MdlRotation rotation =
            QuaternionFromAngles({toRadians(angleWords[0]), toRadians(angleWords[1]), toRadians(angleWords[2])});
        // Two quaternions describe the same rotation. Use the one that is closer to the previous key.
        const MdlRotation& previous = rotations.empty() ? MdlRotation{0, 0, 0, 1} : rotations.back();
        if (Dot(rotation, previous) < 0)
            rotation = {-rotation.x, -rotation.y, -rotation.z, -rotation.w};
        rotations.push_back(rotation);
    }
    return rotations;
}
