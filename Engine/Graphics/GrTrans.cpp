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
GrMatrix34 s_occluderView;                        // the view for which the occluders were set
GrRef<CGrSnapshot> s_lastSnapshot;

Stack& GetStack(u32 stack) {
    ASSERT(stack < GR_TRANS_STACKS);
    return s_stacks[stack];
}

GrMatrix34& GetCurrent(u32 stack) {
    return GetStack(stack).current;
}

void Apply(u32 stack, const GrMatrix34& transform) {
    GrMatrix34 old = GetCurrent(stack);
    GrMatrixMultiply(GetCurrent(stack), old, transform);
}

bool IsEqual(const GrMatrix34& a, const GrMatrix34& b) {
    return std::memcmp(&a, &b, sizeof(a)) == 0;
}

bool IsOrtho(const GrMatrix34& projection) {
    return projection.flags & GR_MATRIX_ORTHOGRAPHIC;
}

f32 GetFarDistance(const GrMatrix34& projection) {
    const f32* row = projection.m[2];
    return 1 / std::sqrt(row[0] * row[0] + row[1] * row[1] + row[2] * row[2]);
}

// Returns a plane in world space, given one in view space. It is scaled so that it measures distances.
GrPlane GetWorldPlane(const GrMatrix34& view, f32 a, f32 b, f32 c, f32 d) {
    const auto& m = view.m;
    f32 plane[4];
    for (int i = 0; i < 4; ++i)
        plane[i] = a * m[0][i] + b * m[1][i] + c * m[2][i];
    f32 length = std::sqrt(plane[0] * plane[0] + plane[1] * plane[1] + plane[2] * plane[2]);
    f32 scale = length > 0 ? 1 / length : 0;
    return {plane[0] * scale, plane[1] * scale, plane[2] * scale, (plane[3] + d) * scale};
}

// Returns one of the side planes of the view. Row 0 of the projection is for left (-1) and right (1), row 1 for bottom
// (-1) and top (1).
GrPlane GetSidePlane(const GrMatrix34& view, const GrMatrix34& projection, int row, f32 sign) {
    const f32* r = projection.m[row];
    const f32* w = projection.m[2];
    if (IsOrtho(projection))
        return GetWorldPlane(view, sign * r[0], sign * r[1], sign * r[2], sign * r[3] - 1);
    return GetWorldPlane(view, sign * r[0] - w[0], sign * r[1] - w[1], sign * r[2] - w[2], sign * r[3] - w[3]);
}

void GetSidePlanes(const GrMatrix34& view, const GrMatrix34& projection, GrPlane* planes) {
    planes[0] = GetSidePlane(view, projection, 0, -1);
    planes[1] = GetSidePlane(view, projection, 1, 1);
    planes[2] = GetSidePlane(view, projection, 0, 1);
    planes[3] = GetSidePlane(view, projection, 1, -1);
}

Vec3 GetEye(const GrMatrix34& view) {
    GrMatrix34 inverse = view;
    GrMatrixInvert(inverse);
    return {inverse.m[0][3], inverse.m[1][3], inverse.m[2][3]};
}

// Returns the point in view space that the projection maps to (x, y, w). GrMatrixInvert can't be used: a distant far
// plane makes the determinant so small that GrMatrixInvert would treat it as zero.
Vec3 SolveProjection(const GrMatrix34& projection, f64 x, f64 y, f64 w) {
    const auto& m = projection.m;
    // Cramer's rule: the right side replaces one column of the matrix.
    const f64 rightSide[3] = {x - m[0][3], y - m[1][3], w - m[2][3]};
    auto getDeterminant = [&](int replacedColumn) {
        // Element in row r, column c.
        auto e = [&](int r, int c) { return c == replacedColumn ? rightSide[r] : f64(m[r][c]); };
        return e(0, 0) * (e(1, 1) * e(2, 2) - e(1, 2) * e(2, 1)) - e(0, 1) * (e(1, 0) * e(2, 2) - e(1, 2) * e(2, 0)) +
               e(0, 2) * (e(1, 0) * e(2, 1) - e(1, 1) * e(2, 0));
    };
    f64 determinant = getDeterminant(-1);
    if (determinant == 0)
        return {0, 0, 0};
    return {f32(getDeterminant(0) / determinant), f32(getDeterminant(1) / determinant),
            f32(getDeterminant(2) / determinant)};
}

void ToRowVectors(const GrMatrix34& m, GrMatrix44& result) {
    for (int r = 0; r < 4; ++r) {
        for (int c = 0; c < 3; ++c)
            result.m[r][c] = m.m[c][r];
        result.m[r][3] = r == 3;
    }
}

// Converts a projection to a matrix for row vectors. The matrix maps view space to clip space, with depth 0 at the near
// plane and 1 at the far plane. The projection's w is the distance, as a fraction of the far plane's distance.
void ProjectionToRowVectors(const GrMatrix34& projection, GrMatrix44& result) {
    ToRowVectors(projection, result);
    if (IsOrtho(projection))
        return;
    constexpr f32 range = 1 - NEAR_FRACTION;
    for (int r = 0; r < 4; ++r) {
        // The depth is (w - NEAR_FRACTION) / range. The last row is the constant part of this sum.
        const bool isConstantPart = r == 3;
        const f32 w = projection.m[2][r];
        result.m[r][2] = (w - (isConstantPart ? NEAR_FRACTION : 0)) / range;
        result.m[r][3] = w;
    }
}

}  // namespace

void GrTransIdentity(u32 stack) {
    GrMatrixIdentity(GetCurrent(stack));
}

void GrTransPush(u32 stack) {
    Stack& s = GetStack(stack);
    ASSERT(s.depth < MAX_LEVELS);
    s.saved[s.depth++] = s.current;
}

void GrTransPop(u32 stack, u32 levels) {
    Stack& s = GetStack(stack);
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
    return GetCurrent(stack);
}

void GrTransMultiply(u32 stack, const GrRow& row0, const GrRow& row1, const GrRow& row2) {
    GrMatrix34 transform;
    GrMatrixSetRows(transform, row0, row1, row2);
    Apply(stack, transform);
}

void GrTransTranslate(u32 stack, const Vec3& v) {
    GrMatrix34 old = GetCurrent(stack);
    GrMatrixTranslate(GetCurrent(stack), old, v);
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
    f32 s = std::sin(radians), c = std::cos(radians), oneMinusCosine = 1 - c;
    f32 x = axis.x, y = axis.y, z = axis.z;
    GrTransMultiply(stack,
                    {c + x * x * oneMinusCosine, x * y * oneMinusCosine - z * s, x * z * oneMinusCosine + y * s, 0},
                    {y * x * oneMinusCosine + z * s, c + y * y * oneMinusCosine, y * z * oneMinusCosine - x * s, 0},
                    {z * x * oneMinusCosine - y * s, z * y * oneMinusCosine + x * s, c + z * z * oneMinusCosine, 0});
}

void GrTransLookAt(u32 stack, const Vec3& eye, const Vec3& target, const Vec3& up) {
    GrMatrix34 look;
    GrMatrixLookDirection(look, eye, Vec3Normalize(target - eye), up);
    Apply(stack, look);
}

void GrTransInvert(u32 stack) {
    GrMatrixInvert(GetCurrent(stack));
}

void GrTransStripRotation(u32 stack, u32 parts) {
    GrMatrixStrip(GetCurrent(stack), parts);
}

void GrTransApplyTexGen(u32 stack) {
    GrMatrix34 inverse = GetCurrent(GR_TRANS_VIEW);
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
    GrMatrix34 m = GetCurrent(stack);
    if (inverse)
        GrMatrixInvert(m);
    for (u32 i = 0; i < count; ++i)
        points[i] = m.TransformPoint(points[i]);
}

void GrTransTransformVectors(u32 stack, bool inverse, u32 count, Vec3* vectors) {
    GrMatrix34 m = GetCurrent(stack);
    if (inverse)
        GrMatrixInvert(m);
    for (u32 i = 0; i < count; ++i)
        vectors[i] = m.TransformVector(vectors[i]);
}

void GrTransProjectVectors(u32 count, f32 (*vectors)[4]) {
    GrMatrix44 projection;
    ProjectionToRowVectors(GetCurrent(GR_TRANS_PROJECTION), projection);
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
    const auto& m = GetCurrent(GR_TRANS_PROJECTION).m;
    return {m[2][2] / m[0][0], m[2][2] / m[1][1]};
}

void GrTransUnproject(Vec3& point, bool far, const Vec2& screen) {
    const GrMatrix34& projection = GetCurrent(GR_TRANS_PROJECTION);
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

void GrTransGetFrustum(GrFrustum& frustum) {
    const GrMatrix34& view = GetCurrent(GR_TRANS_VIEW);
    const GrMatrix34& projection = GetCurrent(GR_TRANS_PROJECTION);
    GetSidePlanes(view, projection, frustum.planes);
    frustum.planes[4] = GetWorldPlane(view, 0, 0, 1, -GetFarDistance(projection));
    frustum.points[0] = GetEye(view);
    GrTransUnproject(frustum.points[1], true, {-1, 1});
    GrTransUnproject(frustum.points[2], true, {1, 1});
    GrTransUnproject(frustum.points[3], true, {1, -1});
    GrTransUnproject(frustum.points[4], true, {-1, -1});
}

// Adds the plane through three points. `inside` is on its negative side. Returns false if `inside` is on the plane.
static bool AddOccluderPlane(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& inside) {
    const Vec3 normal = Vec3Normalize(Vec3Cross(b - a, c - a));
    GrPlane plane{normal.x, normal.y, normal.z, -Vec3Dot(normal, a)};
    const f32 side = Vec3Dot(normal, inside) + plane.d;
    if (side > 0)
        plane = {-plane.a, -plane.b, -plane.c, -plane.d};
    s_occluders.push_back(plane);
    return side != 0;
}

void GrSetOccluders(u32 count, const Vec3 (*quads)[4]) {
    s_occluders.clear();
    s_occluderView = GetCurrent(GR_TRANS_VIEW);
    const Vec3 eye = GetEye(s_occluderView);
    // The area behind a quad is limited by the quad itself and by a plane through the camera and each of its edges.
    for (u32 i = 0; i < count; ++i) {
        const Vec3* corners = quads[i];
        size_t previousCount = s_occluders.size();
        Vec3 centre = (corners[0] + corners[1] + corners[2] + corners[3]) * 0.25f;
        Vec3 behind = centre * 2 - eye;           // as far behind the quad as the camera is in front of it
        bool isValid = AddOccluderPlane(corners[0], corners[1], corners[2], behind);
        for (int edge = 0; edge < 4 && isValid; ++edge)
            isValid = AddOccluderPlane(eye, corners[edge], corners[(edge + 1) % 4], centre);
        if (!isValid)
            s_occluders.resize(previousCount);    // no area, or seen from the side
    }
}

void GrTransClearOccluders() {
    s_occluders.clear();
}

// Returns the current occluders. They only apply to the view for which they were set.
static const std::vector<GrPlane>& GetOccluders(const GrMatrix34& view) {
    static const std::vector<GrPlane> none;
    return IsEqual(view, s_occluderView) ? s_occluders : none;
}

static bool AreEqual(const std::vector<GrPlane>& a, const std::vector<GrPlane>& b) {
    return a.size() == b.size() && (a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof(GrPlane)) == 0);
}

CGrSnapshot::CGrSnapshot(const GrMatrix34& v, const GrMatrix34& p)
    : CGrIdObject(GR_ID_SNAPSHOT), view(v), projection(p), far(GetFarDistance(p)), eye(GetEye(v)) {
    GetSidePlanes(view, projection, planes);
    planes[4] = GetWorldPlane(view, 0, 0, -1, 0);    // through the camera, not the far plane
    occluders = GetOccluders(view);
}

// Returns the snapshot of the current view. If the view and its occluders haven't changed, this is the previous one.
CGrSnapshot* GrTransCapture() {
    const GrMatrix34& view = GetCurrent(GR_TRANS_VIEW);
    const GrMatrix34& projection = GetCurrent(GR_TRANS_PROJECTION);
    if (s_lastSnapshot && IsEqual(s_lastSnapshot->view, view) && IsEqual(s_lastSnapshot->projection, projection) &&
        AreEqual(s_lastSnapshot->occluders, GetOccluders(view)))
        return s_lastSnapshot.Get();
    s_lastSnapshot = new CGrSnapshot(view, projection);
    return s_lastSnapshot.Get();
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
