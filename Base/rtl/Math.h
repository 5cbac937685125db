#pragma once
#include "Base/rtl/Types.h"

#include <bit>
#include <cmath>
#include <numbers>

constexpr f32 PI = std::numbers::pi_v<f32>, TURN = 2 * PI;         // angles are in radians

struct Vec2 {
    f32 x = 0, y = 0;

    bool Normalize();    // false for a zero vector, which stays unchanged

    constexpr Vec2& operator+=(const Vec2& b) { return x += b.x, y += b.y, *this; }
    constexpr Vec2& operator-=(const Vec2& b) { return x -= b.x, y -= b.y, *this; }
    constexpr Vec2& operator*=(const Vec2& b) { return x *= b.x, y *= b.y, *this; }
    constexpr Vec2& operator*=(f32 s) { return x *= s, y *= s, *this; }
    constexpr Vec2& operator/=(const Vec2& b) { return x /= b.x, y /= b.y, *this; }
    constexpr Vec2 operator-() const { return {-x, -y}; }
    friend constexpr Vec2 operator+(Vec2 a, const Vec2& b) { return a += b; }
    friend constexpr Vec2 operator-(Vec2 a, const Vec2& b) { return a -= b; }
    friend constexpr Vec2 operator*(Vec2 a, const Vec2& b) { return a *= b; }
    friend constexpr Vec2 operator*(Vec2 a, f32 s) { return a *= s; }
    friend constexpr Vec2 operator*(f32 s, Vec2 a) { return a *= s; }
    friend constexpr Vec2 operator/(Vec2 a, const Vec2& b) { return a /= b; }
    bool operator==(const Vec2&) const = default;
};

struct Vec3 {
    f32 x = 0, y = 0, z = 0;

    bool Normalize();    // false for a zero vector, which stays unchanged

    constexpr Vec3& operator+=(const Vec3& b) { return x += b.x, y += b.y, z += b.z, *this; }
    constexpr Vec3& operator-=(const Vec3& b) { return x -= b.x, y -= b.y, z -= b.z, *this; }
    constexpr Vec3& operator*=(const Vec3& b) { return x *= b.x, y *= b.y, z *= b.z, *this; }
    constexpr Vec3& operator*=(f32 s) { return x *= s, y *= s, z *= s, *this; }
    constexpr Vec3& operator/=(const Vec3& b) { return x /= b.x, y /= b.y, z /= b.z, *this; }
    constexpr Vec3 operator-() const { return {-x, -y, -z}; }
    friend constexpr Vec3 operator+(Vec3 a, const Vec3& b) { return a += b; }
    friend constexpr Vec3 operator-(Vec3 a, const Vec3& b) { return a -= b; }
    friend constexpr Vec3 operator*(Vec3 a, const Vec3& b) { return a *= b; }
    friend constexpr Vec3 operator*(Vec3 a, f32 s) { return a *= s; }
    friend constexpr Vec3 operator*(f32 s, Vec3 a) { return a *= s; }
    friend constexpr Vec3 operator/(Vec3 a, const Vec3& b) { return a /= b; }
    bool operator==(const Vec3&) const = default;
};

struct Vec4 {
    f32 x = 0, y = 0, z = 0, w = 0;

    constexpr Vec4& operator+=(const Vec4& b) { return x += b.x, y += b.y, z += b.z, w += b.w, *this; }
    friend constexpr Vec4 operator+(Vec4 a, const Vec4& b) { return a += b; }
    bool operator==(const Vec4&) const = default;
};

struct Vec2i {
    s32 x = 0, y = 0;
    bool operator==(const Vec2i&) const = default;
};

// A rectangle is normalised if left <= right and top <= bottom.
struct Rect {
    f32 left = 0, top = 0, right = 0, bottom = 0;

    static constexpr Rect FromPosSize(const Vec2& pos, const Vec2& size) {
        return {pos.x, pos.y, pos.x + size.x, pos.y + size.y};
    }
    constexpr f32 Width() const { return right - left; }
    constexpr f32 Height() const { return bottom - top; }
    constexpr bool IsNormalized() const { return left <= right && top <= bottom; }
    // The right and the bottom edge don't belong to the rectangle.
    constexpr bool Contains(const Vec2& p) const { return p.x >= left && p.x < right && p.y >= top && p.y < bottom; }
    Vec2 GetSize() const {
        ASSERT(IsNormalized());
        return {Width(), Height()};
    }
    bool operator==(const Rect&) const = default;
};

// A colour. The bytes are in the order of a 32-bit pixel in memory: blue first.
struct Color32 {
    u8 b = 0, g = 0, r = 0, a = 0;

    static constexpr Color32 Fill(u8 value) { return {value, value, value, value}; }
    static constexpr Color32 FromArgb(u32 argb) { return std::bit_cast<Color32>(argb); }
    constexpr u32 Argb() const { return std::bit_cast<u32>(*this); }
    bool operator==(const Color32&) const = default;
};

constexpr f32 Vec2Dot(const Vec2& a, const Vec2& b) { return a.x * b.x + a.y * b.y; }
constexpr f32 Vec2LengthSq(const Vec2& a) { return Vec2Dot(a, a); }
constexpr f32 Vec3Dot(const Vec3& a, const Vec3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr f32 Vec3LengthSq(const Vec3& a) { return Vec3Dot(a, a); }
inline f32 Vec2Length(const Vec2& a) { return std::sqrt(Vec2LengthSq(a)); }
inline f32 Vec3Length(const Vec3& a) { return std::sqrt(Vec3LengthSq(a)); }
constexpr Vec3 Vec3Cross(const Vec3& a, const Vec3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
Vec2 Vec2Normalize(const Vec2& v);      // zero vectors stay zero
Vec3 Vec3Normalize(const Vec3& v);
Vec3 Vec3NormalizeFast(const Vec3& v);  // accurate to 0.4 percent; not for zero vectors

// The value must not be 0.
inline u32 MathHighBit(u32 value) { return 31 - u32(std::countl_zero(value)); }
inline u32 MathLowBit(u32 value) { return u32(std::countr_zero(value)); }

// Round returns the nearest integer (halves are rounded to the even one), Ceil rounds up, and Floor rounds down. The
// value must be between -2,097,151 and 2,097,151. For the unsigned functions, it must be between 0 (-0.5 for MathRoundU
// and MathCeilU) and 4,194,303.
s32 MathRoundI(f32 x);
s32 MathCeilI(f32 x);
s32 MathFloorI(f32 x);
f32 MathRoundF(f32 x);
f32 MathCeilF(f32 x);
f32 MathFloorF(f32 x);
u32 MathRoundU(f32 x);
u32 MathCeilU(f32 x);
u32 MathFloorU(f32 x);

// Table-based approximations, accurate to 0.4 percent. Their results are exactly the same on every machine.
f32 MathFastReciprocal(f32 x);
f32 MathFastRsqrt(f32 x);
f32 MathFastSqrt(f32 x);

// A plane consists of all points p with Dot(normal, p) + distance == 0.
struct Plane {
    Vec3 normal;
    f32  distance = 0;
};
Plane MathPlaneFromPoints(const Vec3& a, const Vec3& b, const Vec3& c);

Vec3 MathClosestPointOnSegment(const Vec3& p, const Vec3& a, const Vec3& b);
// `t` receives the position of the closest point on the segment: 0 at a, 1 at b.
f32 MathDistSqPointSegment2d(const Vec2& p, const Vec2& a, const Vec2& b, f32* t = nullptr);
// Segments and lines are given by a point and a direction; `s` and `t` are positions along the directions.
bool MathSegmentsIntersect2d(const Vec2& a, const Vec2& da, const Vec2& b, const Vec2& db);
bool MathLineIntersect2d(const Vec2& a, const Vec2& da, const Vec2& b, const Vec2& db, f32* s, f32* t);
// `circle.z` is the radius. The segment function returns true if the segment touches the disc, the line function if the
// line crosses the circle.
bool MathSegmentCircleIntersect2d(const Vec3& circle, const Vec2& p, const Vec2& d, f32* t1, f32* t2);
bool MathLineCircleIntersect2d(const Vec3& circle, const Vec2& p, const Vec2& d, f32* t1, f32* t2);
