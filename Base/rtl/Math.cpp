#include "Base/rtl/Math.h"

#include <array>

namespace {

constexpr f32 SIGNED_LIMIT = 2'097'151.0f;
constexpr f32 UNSIGNED_LIMIT = 4'194'303.0f;

// Calls `calculate` for 0 to 255, and returns the bits of each result, minus `offset`. The results are calculated as
// doubles and rounded to floats once, so the table is the same on every machine.
std::array<u32, 256> MakeTable(f64 (*calculate)(u32 index), u32 offset) {
    std::array<u32, 256> table;
    for (u32 i = 0; i < 256; ++i)
        table[i] = std::bit_cast<u32>(f32(calculate(i))) - offset;
    return table;
}

// Returns the upper end of one of 256 intervals between 0.5 and 2. The highest bit of the index is the lowest bit of
// the exponent, the others are the highest seven bits of the fraction.
f64 IntervalEnd(u32 index) { return (1 + ((index & 127) + 1) / 128.0) * (index >> 7 ? 1.0 : 0.5); }

// The bits of 0.5f and 1.0f.
constexpr u32 BITS_OF_HALF = 0x3F000000;
constexpr u32 BITS_OF_ONE = 0x3F800000;

// Returns false if the vector is zero, or so short that its squared length is rounded to 0.
template <typename V>
bool NormalizeInPlace(V& v, f32 lengthSq) {
    if (lengthSq == 0)
        return false;
    v *= 1 / std::sqrt(lengthSq);
    return true;
}

f32 Cross(const Vec2& a, const Vec2& b) { return a.x * b.y - a.y * b.x; }

}

bool Vec2::Normalize() { return NormalizeInPlace(*this, Vec2LengthSq(*this)); }
bool Vec3::Normalize() { return NormalizeInPlace(*this, Vec3LengthSq(*this)); }

Vec2 Vec2Normalize(const Vec2& v) {
    Vec2 unit = v;
    unit.Normalize();
    return unit;
}

Vec3 Vec3Normalize(const Vec3& v) {
    Vec3 unit = v;
    unit.Normalize();
    return unit;
}

Vec3 Vec3NormalizeFast(const Vec3& v) { return v * MathFastRsqrt(Vec3LengthSq(v)); }

s32 MathRoundI(f32 x) {
    ASSERT(std::fabs(x) <= SIGNED_LIMIT);
    return s32(std::nearbyint(x));
}
s32 MathCeilI(f32 x) {
    ASSERT(std::fabs(x) <= SIGNED_LIMIT);
    return s32(std::ceil(x));
}
s32 MathFloorI(f32 x) {
    ASSERT(std::fabs(x) <= SIGNED_LIMIT);
    return s32(std::floor(x));
}
f32 MathRoundF(f32 x) { return f32(MathRoundI(x)); }
f32 MathCeilF(f32 x) { return f32(MathCeilI(x)); }
f32 MathFloorF(f32 x) { return f32(MathFloorI(x)); }
u32 MathRoundU(f32 x) {
    ASSERT(x >= -0.5f && x <= UNSIGNED_LIMIT);
    return u32(std::nearbyint(x));
}
u32 MathCeilU(f32 x) {
    ASSERT(x >= -0.5f && x <= UNSIGNED_LIMIT);
    return u32(std::ceil(x));
}
u32 MathFloorU(f32 x) {
    ASSERT(x >= 0 && x <= UNSIGNED_LIMIT);
    return u32(x);
}

// The following functions look up the fraction of the result in a table, and calculate the exponent from that of x: it
// is negated for reciprocals and halved for roots.
f32 MathFastReciprocal(f32 x) {
    static const auto table = MakeTable([](u32 i) { return 2 / (1 + (i + 0.5) / 256); }, BITS_OF_ONE);
    u32 bits = std::bit_cast<u32>(x);
    return std::bit_cast<f32>(table[bits >> 15 & 0xFF] + 0x7E800001 - (bits & 0xFF800000));
}

f32 MathFastRsqrt(f32 x) {
    static const auto table = MakeTable([](u32 i) { return 1 / std::sqrt(IntervalEnd(i)); }, BITS_OF_HALF);
    u32 bits = std::bit_cast<u32>(x);
    return std::bit_cast<f32>(table[bits >> 16 & 0xFF] - (bits >> 24 << 23) + 0x5E800000);
}

f32 MathFastSqrt(f32 x) {
    static const auto table = MakeTable([](u32 i) { return std::sqrt(IntervalEnd(i)); }, BITS_OF_HALF);
    u32 bits = std::bit_cast<u32>(x);
    return std::bit_cast<f32>(table[bits >> 16 & 0xFF] + (((bits >> 24) + 63) << 23));
}

Plane MathPlaneFromPoints(const Vec3& a, const Vec3& b, const Vec3& c) {
    Vec3 normal = Vec3Normalize(Vec3Cross(c - b, a - b));
    return {normal, -Vec3Dot(normal, a)};
}

Vec3 MathClosestPointOnSegment(const Vec3& p, const Vec3& a, const Vec3& b) {
    Vec3 ab = b - a;
    f32 along = Vec3Dot(p - a, ab), lengthSq = Vec3LengthSq(ab);
    if (along <= 0)
        return a;
    return along >= lengthSq ? b : a + ab * (along / lengthSq);
}

f32 MathDistSqPointSegment2d(const Vec2& p, const Vec2& a, const Vec2& b, f32* t) {
    Vec2 ab = b - a;
    f32 position = Vec2Dot(p - a, ab) / Vec2LengthSq(ab);
    if (position < 0)
        position = 0;
    else if (!(position <= 1))
        position = 1;    // also for a segment without length, whose position is NaN
    if (t)
        *t = position;
    return Vec2LengthSq(p - (a + ab * position));
}

// The positions `s` and `t` along the segments are multiplied by the determinant, which saves two divisions.
bool MathSegmentsIntersect2d(const Vec2& a, const Vec2& da, const Vec2& b, const Vec2& db) {
    f32 determinant = Cross(da, db);
    Vec2 offset = a - b;
    f32 t = Cross(da, offset), s = Cross(db, offset);
    if (determinant > 0)
        return t >= 0 && t <= determinant && s >= 0 && s <= determinant;
    return determinant < 0 && t <= 0 && t >= determinant && s <= 0 && s >= determinant;
}

bool MathLineIntersect2d(const Vec2& a, const Vec2& da, const Vec2& b, const Vec2& db, f32* s, f32* t) {
    f32 determinant = Cross(da, db);
    if (determinant == 0)
        return false;
    Vec2 offset = a - b;
    *s = Cross(db, offset) / determinant;
    *t = Cross(da, offset) / determinant;
    return true;
}

bool MathSegmentCircleIntersect2d(const Vec3& circle, const Vec2& p, const Vec2& d, f32* t1, f32* t2) {
    if (!MathLineCircleIntersect2d(circle, p, d, t1, t2))
        return false;
    auto isOnSegment = [](f32 t) { return t >= 0 && t <= 1; };
    return isOnSegment(*t1) || isOnSegment(*t2) || (*t1 < 0 && *t2 > 1);
}

bool MathLineCircleIntersect2d(const Vec3& circle, const Vec2& p, const Vec2& d, f32* t1, f32* t2) {
    // Solve the quadratic equation for the positions on the line whose distance from the centre is the radius.
    f32 a = Vec2LengthSq(d);
    if (a == 0)
        return false;
    const Vec2 centre = {circle.x, circle.y};
    const f32 radius = circle.z;
    Vec2 fromCentre = p - centre;
    f32 b = 2 * Vec2Dot(d, fromCentre);
    f32 discriminant = b * b - 4 * a * (Vec2LengthSq(fromCentre) - radius * radius);
    if (discriminant < 0)
        return false;
    f32 root = std::sqrt(discriminant);
    *t1 = (-b - root) / (2 * a);
    *t2 = (-b + root) / (2 * a);
    return true;
}
