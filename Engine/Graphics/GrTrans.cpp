#include "Engine/Graphics/GrTransInt.h"
#include "Engine/Graphics/GrRef.h"
#include "Engine/Graphics/GrServices.h"

#include <cmath>
#include <cstring>

namespace {

constexpr u32 MAX_LEVELS = 30;
constexpr f32 NEAR_FRACTION = 1.0f / 1024;        // of the far distance

struct Stack {
    GrMatrix34 current{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};
    GrMatrix34 saved[MAX_LEVELS];
    u32        depth = 0;
};

Stack s_stacks[GR_TRANS_STACKS];
std::vector<GrPlane> s_occluders;
GrMatrix34 s_occluderView;                        // the view that the occluders were set under
GrRef<CGrSnapshot> s_last;

Stack& At(u32 stack) {
    ASSERT(stack < GR_TRANS_STACKS);
    return s_stacks[stack];
}

GrMatrix34& Current(u32 stack) {
    return At(stack).current;
}

void Apply(u32 stack, const GrMatrix34& transform) {
    GrMatrix34 old = Current(stack);
    GrMatrixMultiply(Current(stack), old, transform);
}

bool Same(const GrMatrix34& a, const GrMatrix34& b) {
    return std::memcmp(&a, &b, sizeof(a)) == 0;
}

bool IsOrtho(const GrMatrix34& projection) {
    return projection.flags & GR_MATRIX_ORTHOGRAPHIC;
}

f32 FarDistance(const GrMatrix34& projection) {
    const f32* row = projection.m[2];
    return 1 / std::sqrt(row[0] * row[0] + row[1] * row[1] + row[2] * row[2]);
}

// A plane given in view space, moved to the world and scaled so that it measures distances.
GrPlane WorldPlane(const GrMatrix34& view, f32 a, f32 b, f32 c, f32 d) {
    const auto& m = view.m;
    f32 out[4];
    for (int i = 0; i < 4; ++i)
        out[i] = a * m[0][i] + b * m[1][i] + c * m[2][i];
    f32 length = std::sqrt(out[0] * out[0] + out[1] * out[1] + out[2] * out[2]);
    f32 scale = length > 0 ? 1 / length : 0;
    return {out[0] * scale, out[1] * scale, out[2] * scale, (out[3] + d) * scale};
}

// The side of the view where sign * row reaches the screen's edge.
GrPlane SidePlane(const GrMatrix34& view, const GrMatrix34& projection, int row, f32 sign) {
    const f32* r = projection.m[row];
    const f32* w = projection.m[2];
    if (IsOrtho(projection))
        return WorldPlane(view, sign * r[0], sign * r[1], sign * r[2], sign * r[3] - 1);
    return WorldPlane(view, sign * r[0] - w[0], sign * r[1] - w[1], sign * r[2] - w[2], sign * r[3] - w[3]);
}

void SidePlanes(const GrMatrix34& view, const GrMatrix34& projection, GrPlane* out) {
    out[0] = SidePlane(view, projection, 0, -1);
    out[1] = SidePlane(view, projection, 1, 1);
    out[2] = SidePlane(view, projection, 0, 1);
    out[3] = SidePlane(view, projection, 1, -1);
}

Vec3 EyeOf(const GrMatrix34& view) {
    GrMatrix34 inverse = view;
    GrMatrixInvert(inverse);
    return {inverse.m[0][3], inverse.m[1][3], inverse.m[2][3]};
}

// The view-space point that the projection sends to (x, y, w). GrMatrixInvert takes the small determinants of
// distant far planes for zero, so this solves for itself.
Vec3 SolveProjection(const GrMatrix34& projection, f64 x, f64 y, f64 w) {
    const auto& m = projection.m;
    const f64 right[3] = {x - m[0][3], y - m[1][3], w - m[2][3]};
    auto det = [&](int replaced) {
        auto e = [&](int r, int c) { return c == replaced ? right[r] : f64(m[r][c]); };
        return e(0, 0) * (e(1, 1) * e(2, 2) - e(1, 2) * e(2, 1)) - e(0, 1) * (e(1, 0) * e(2, 2) - e(1, 2) * e(2, 0)) +
               e(0, 2) * (e(1, 0) * e(2, 1) - e(1, 1) * e(2, 0));
    };
    f64 whole = det(-1);
    if (whole == 0)
        return {0, 0, 0};
    return {f32(det(0) / whole), f32(det(1) / whole), f32(det(2) / whole)};
}

void ToRowVectors(const GrMatrix34& m, GrMatrix44& out) {
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 3; ++c)
            out.m[r][c] = m.m[c][r];
        out.m[r][3] = r == 3;
    }
}

// Clip coordinates with a depth of 0 at the near and 1 at the far plane.
void ProjectionToRowVectors(const GrMatrix34& projection, GrMatrix44& out) {
    ToRowVectors(projection, out);
    if (IsOrtho(projection))
        return;
    constexpr f32 range = 1 - NEAR_FRACTION;
    for (int r = 0; r < 4; ++r) {
        f32 w = projection.m[2][r];
        out.m[r][2] = (w - (r == 3 ? NEAR_FRACTION : 0)) / range;
        out.m[r][3] = w;
    }
}

}  // namespace

void GrTransIdentity(u32 stack) {
    GrMatrixIdentity(Current(stack));
}

void GrTransPush(u32 stack) {
    Stack& s = At(stack);
    ASSERT(s.depth < MAX_LEVELS);
    s.saved[s.depth++] = s.current;
}

void GrTransPop(u32 stack, u32 levels) {
    Stack& s = At(stack);
    ASSERT(levels <= s.depth);
    if (levels == 0)
        return;
    s.depth -= levels;
    s.current = s.saved[s.depth];
}

void GrTransPushPop(u32 stack, u32 levels) {
    GrTransPop(stack, levels);
    GrTransPush(stack);
}

const GrMatrix34& GrTransGetMatrix(u32 stack) {
    return Current(stack);
}

void GrTransMultiply(u32 stack, const GrRow& row0, const GrRow& row1, const GrRow& row2) {
    GrMatrix34 transform;
    GrMatrixSetRows(transform, row0, row1, row2);
    Apply(stack, transform);
}

void GrTransTranslate(u32 stack, const Vec3& v) {
    GrMatrix34 old = Current(stack);
    GrMatrixTranslate(Current(stack), old, v);
}

void GrTransScale(u32 stack, f32 factor) {
    if (stack <= GR_TRANS_WORLD)
        ASSERT(factor > 0 && factor < 10000);
    GrTransScaleVec(stack, {factor, factor, factor});
}

void GrTransScaleVec(u32 stack, const Vec3& factors) {
    GrTransScaleTranslate(stack, factors, {0, 0, 0});
}

void GrTransScaleTranslate(u32 stack, const Vec3& factors, const Vec3& offset) {
    GrTransMultiply(stack, {factors.x, 0, 0, offset.x}, {0, factors.y, 0, offset.y}, {0, 0, factors.z, offset.z});
}

void GrTransRotate(u32 stack, const Vec3& axis, f32 radians) {
    f32 s = std::sin(radians), c = std::cos(radians), rest = 1 - c;
    f32 x = axis.x, y = axis.y, z = axis.z;
    GrTransMultiply(stack, {c + x * x * rest, x * y * rest - z * s, x * z * rest + y * s, 0},
                    {y * x * rest + z * s, c + y * y * rest, y * z * rest - x * s, 0},
                    {z * x * rest - y * s, z * y * rest + x * s, c + z * z * rest, 0});
}

void GrTransLookAt(u32 stack, const Vec3& eye, const Vec3& target, const Vec3& up) {
    GrMatrix34 look;
    GrMatrixLookDirection(look, eye, Vec3Normalize(target - eye), up);
    Apply(stack, look);
}

void GrTransInvert(u32 stack) {
    GrMatrixInvert(Current(stack));
}

void GrTransStripRotation(u32 stack, u32 parts) {
    GrMatrixStrip(Current(stack), parts);
}

void GrTransApplyTexGen(u32 stack) {
    GrMatrix34 inverse = Current(GR_TRANS_VIEW);
    GrMatrixInvert(inverse);
    Apply(stack, inverse);
}

void GrTransMapRect(u32 stack, const GrRect& from, const GrRect& to, f32 depthFactor) {
    f32 scaleX = (to.x1 - to.x0) / (from.x1 - from.x0), scaleY = (to.y1 - to.y0) / (from.y1 - from.y0);
    f32 offsetX = to.x0 - from.x0 * scaleX, offsetY = to.y0 - from.y0 * scaleY;
    GrTransMultiply(stack, {scaleX, 0, offsetX * depthFactor, offsetX * (1 - depthFactor)},
                    {0, scaleY, offsetY * depthFactor, offsetY * (1 - depthFactor)}, {0, 0, 1, 0});
}

void GrTransFrustum(u32 stack, const GrRect& farRect, f32 farDistance) {
    f32 width = farRect.x1 - farRect.x0, height = farRect.y1 - farRect.y0;
    GrMatrix34 projection{{{2 / width, 0, -(farRect.x0 + farRect.x1) / (width * farDistance), 0},
                           {0, 2 / height, -(farRect.y0 + farRect.y1) / (height * farDistance), 0},
                           {0, 0, 1 / farDistance, 0}},
                          GR_MATRIX_PERSPECTIVE};
    Apply(stack, projection);
}

void GrTransPerspective(u32 stack, f32 fieldOfView, f32 aspect, f32 farDistance) {
    f32 x = std::tan(fieldOfView / 2) * farDistance, y = x / aspect;
    GrTransFrustum(stack, {-x, -y, x, y}, farDistance);
}

void GrTransOrtho(u32 stack, const GrRect& rect, f32 depth) {
    f32 width = rect.x1 - rect.x0, height = rect.y1 - rect.y0;
    GrMatrix34 projection{{{2 / width, 0, 0, -(rect.x0 + rect.x1) / width},
                           {0, 2 / height, 0, -(rect.y0 + rect.y1) / height},
                           {0, 0, 1 / depth, 0}},
                          GR_MATRIX_ORTHOGRAPHIC};
    Apply(stack, projection);
}

f32 GrTransConvertFov(f32 fieldOfView, f32 referenceAspect, f32 aspect) {
    return 2 * std::atan(std::tan(fieldOfView / 2) * aspect / referenceAspect);
}

void GrTransTransformPoints(u32 stack, bool inverse, u32 count, Vec3* points) {
    GrMatrix34 m = Current(stack);
    if (inverse)
        GrMatrixInvert(m);
    for (u32 i = 0; i < count; ++i)
        points[i] = m.TransformPoint(points[i]);
}

void GrTransTransformVectors(u32 stack, bool inverse, u32 count, Vec3* vectors) {
    GrMatrix34 m = Current(stack);
    if (inverse)
        GrMatrixInvert(m);
    for (u32 i = 0; i < count; ++i)
        vectors[i] = m.TransformVector(vectors[i]);
}

void GrTransProjectVectors(u32 count, f32 (*vectors)[4]) {
    GrMatrix44 projection;
    ProjectionToRowVectors(Current(GR_TRANS_PROJECTION), projection);
    for (u32 i = 0; i < count; ++i) {
        f32 from[4];
        std::memcpy(from, vectors[i], sizeof(from));
        for (int c = 0; c < 4; ++c) {
            vectors[i][c] = from[0] * projection.m[0][c] + from[1] * projection.m[1][c] +
                            from[2] * projection.m[2][c] + from[3] * projection.m[3][c];
        }
    }
}

Vec2 GrTransGetProjectionScale() {
    const auto& m = Current(GR_TRANS_PROJECTION).m;
    return {m[2][2] / m[0][0], m[2][2] / m[1][1]};
}

void GrTransUnproject(Vec3& point, bool far, const Vec2& screen) {
    const GrMatrix34& projection = Current(GR_TRANS_PROJECTION);
    if (IsOrtho(projection)) {
        point = SolveProjection(projection, screen.x, screen.y, far ? 1 : 0);
    } else {
        f64 w = far ? 1 : NEAR_FRACTION;
        point = SolveProjection(projection, screen.x * w, screen.y * w, w);
    }
    GrTransTransformPoints(GR_TRANS_VIEW, true, 1, &point);
}

void GrTransScreenDirection(Vec3& direction, const Vec2& screen) {
    Vec3 near, far;
    GrTransUnproject(near, false, screen);
    GrTransUnproject(far, true, screen);
    direction = Vec3Normalize(far - near);
}

void GrTransGetFrustum(GrFrustum& out) {
    const GrMatrix34& view = Current(GR_TRANS_VIEW);
    const GrMatrix34& projection = Current(GR_TRANS_PROJECTION);
    SidePlanes(view, projection, out.planes);
    out.planes[4] = WorldPlane(view, 0, 0, 1, -FarDistance(projection));
    out.points[0] = EyeOf(view);
    GrTransUnproject(out.points[1], true, {-1, 1});
    GrTransUnproject(out.points[2], true, {1, 1});
    GrTransUnproject(out.points[3], true, {1, -1});
    GrTransUnproject(out.points[4], true, {-1, -1});
}

void GrSetOccluders(u32 count, const Vec3 (*quads)[4]) {
    s_occluders.clear();
    s_occluderView = Current(GR_TRANS_VIEW);
    Vec3 eye = EyeOf(s_occluderView);

    // The plane through three points, turned so that `inside` lies on its negative side.
    auto add = [](const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& inside) {
        Vec3 normal = Vec3Normalize(Vec3Cross(b - a, c - a));
        GrPlane plane{normal.x, normal.y, normal.z, -Vec3Dot(normal, a)};
        f32 side = Vec3Dot(normal, inside) + plane.d;
        if (side > 0)
            plane = {-plane.a, -plane.b, -plane.c, -plane.d};
        s_occluders.push_back(plane);
        return side != 0;
    };
    for (u32 i = 0; i < count; ++i) {
        const Vec3* q = quads[i];
        size_t before = s_occluders.size();
        Vec3 centre = (q[0] + q[1] + q[2] + q[3]) * 0.25f;
        Vec3 behind = centre * 2 - eye;
        bool solid = add(q[0], q[1], q[2], behind);
        for (int edge = 0; edge < 4 && solid; ++edge)
            solid = add(eye, q[edge], q[(edge + 1) % 4], centre);
        if (!solid)
            s_occluders.resize(before);           // without area, or seen from its edge
    }
}

void GrTransClearOccluders() {
    s_occluders.clear();
}

CGrSnapshot::CGrSnapshot(const GrMatrix34& v, const GrMatrix34& p)
    : CGrIdObject(GR_ID_SNAPSHOT), view(v), projection(p), far(FarDistance(p)), eye(EyeOf(v)) {
    SidePlanes(view, projection, planes);
    planes[4] = WorldPlane(view, 0, 0, -1, 0);
    if (Same(view, s_occluderView))
        occluders = s_occluders;
}

CGrSnapshot* GrTransCapture() {
    const GrMatrix34& view = Current(GR_TRANS_VIEW);
    const GrMatrix34& projection = Current(GR_TRANS_PROJECTION);
    if (s_last && Same(s_last->view, view) && Same(s_last->projection, projection)) {
        const std::vector<GrPlane>& last = s_last->occluders;
        const size_t count = Same(view, s_occluderView) ? s_occluders.size() : 0;
        if (last.size() == count &&
            (count == 0 || std::memcmp(last.data(), s_occluders.data(), count * sizeof(GrPlane)) == 0))
            return s_last.Get();
    }
    s_last = new CGrSnapshot(view, projection);
    return s_last.Get();
}

const CGrSnapshot& GrTransNoView() {
    constexpr GrMatrix34 identity{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, GR_MATRIX_ORTHOGRAPHIC};
    static const GrRef<CGrSnapshot> snapshot(new CGrSnapshot(identity, identity));
    return *snapshot;
}

void GrTransGetCamera(u32 snapshotId, GrMatrix44& view, GrMatrix44& projection, f32 (&eye)[4]) {
    auto* snapshot = static_cast<CGrSnapshot*>(GrIdDeref(GR_ID_SNAPSHOT, snapshotId));
    ToRowVectors(snapshot->view, view);
    ProjectionToRowVectors(snapshot->projection, projection);
    eye[0] = snapshot->eye.x;
    eye[1] = snapshot->eye.y;
    eye[2] = snapshot->eye.z;
    eye[3] = 1;
}
