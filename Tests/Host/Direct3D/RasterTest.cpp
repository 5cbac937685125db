/*
 * Checks the device's rasteriser against a slow calculation on the CPU, and the refusal of vertex
 * declarations it doesn't support. Random triangles are drawn in one call. Then, for each pixel,
 * every triangle is located again with Triangle, and the nearest one supplies the expected colour.
 * Pixels whose result depends on tiny rounding differences are left out.
 */
#include "Tests/Host/Direct3D/Scene.h"

#include <cmath>
#include <random>

namespace {

constexpr u32 ImageEdge = 64;

// The offsets 0, 16 and 20 in the vertex declaration below and the stride of the draw depend on
// this layout.
struct Vertex { f32 position[4]; D3DCOLOR color; f32 coordinate[3]; };

// Calculates which pixels a triangle covers by Direct3D's rules: pixel centres have whole coordinates, and vertex data
// is interpolated with perspective correction.
struct Triangle {
    // Keeps only a pointer, so the three vertices must outlive the triangle.
    explicit Triangle(const Vertex* vertices) : m_vertices(vertices) {
        for (u32 i = 0; i < 3; ++i) {
            const f32* position = vertices[i].position;
            // Divides by w and maps -1 to 1 onto 0 to 64, with y flipped because rows count
            // downwards. No half pixel is added, since centres are whole: x / w = 0 gives 32, the
            // centre of column 32.
            m_x[i] = (position[0] / position[3] + 1) * ImageEdge / 2;
            m_y[i] = (1 - position[1] / position[3]) * ImageEdge / 2;
        }
        // Twice the area, with a sign that depends on the winding.
        m_area = GetSide(0, m_x[2], m_y[2]);
    }

    // Returns the distance of a point from an edge, multiplied by the edge's length. The sign tells the two sides
    // apart.
    f64 GetSide(u32 edge, f64 x, f64 y) const {
        u32 start = edge, end = (edge + 1) % 3;
        return (m_x[end] - m_x[start]) * (y - m_y[start]) - (m_y[end] - m_y[start]) * (x - m_x[start]);
    }

    enum Location { Outside, OnEdge, Inside };
    // Returns where a pixel's centre is. GetDepth and GetColor then return the values at this pixel.
    Location Locate(u32 x, u32 y) {
        bool isNearEdge = false;
        for (u32 edge = 0; edge < 3; ++edge) {
            u32 end = (edge + 1) % 3;
            // Dividing `side` by `length` gives the distance, so anything within 1/40 of a pixel
            // counts as near. Elsewhere, the product with m_area makes the test work for both
            // windings.
            f64 side = GetSide(edge, x, y), length = std::hypot(m_x[end] - m_x[edge], m_y[end] - m_y[edge]);
            // The weight belongs to the vertex opposite the edge: edge 0 joins vertices 0 and 1
            // and sets weight 2, which is 0 on the edge and 1 at vertex 2.
            m_weights[(edge + 2) % 3] = side / m_area;
            if (std::abs(side) < length / 40)
                isNearEdge = true;
            else if (side * m_area < 0)
                return Outside;
        }
        return isNearEdge ? OnEdge : Inside;
    }

    // z / w is linear on the screen, so the weights apply without perspective correction.
    f64 GetDepth() const {
        f64 depth = 0;
        for (u32 i = 0; i < 3; ++i)
            depth += m_weights[i] * m_vertices[i].position[2] / m_vertices[i].position[3];
        return depth;
    }
    u32 GetColor() const {
        f64 sum = 0, color[4] = {}, coordinate[4] = {};
        for (u32 i = 0; i < 3; ++i) {
            // Attributes are linear only after division by w. Halfway between vertices with w = 1
            // and w = 4, the weights are 0.5 and 0.125, so the first one counts for 0.5 / 0.625 =
            // 80%.
            f64 weight = m_weights[i] / m_vertices[i].position[3];
            sum += weight;
            for (u32 k = 0; k < 4; ++k)
                color[k] += weight * (m_vertices[i].color >> k * 8 & 0xFF);
            for (u32 k = 0; k < 3; ++k)
                coordinate[2 - k] += weight * m_vertices[i].coordinate[k];
        }
        // The pixel shader's texcoord instruction sets alpha to 1, so this makes the alpha factor
        // sum / sum = 1. The loop above reverses the coordinates because the first one scales red,
        // which is byte 2.
        coordinate[3] = sum;
        u32 pixel = 0;
        for (u32 k = 0; k < 4; ++k)
            pixel |= u32(color[k] / sum * std::clamp(coordinate[k] / sum, 0.0, 1.0) + 0.5) << k * 8;
        return pixel;
    }
    bool IsLarge() const { return std::abs(m_area) > 200; }

private:
    const Vertex* m_vertices;
    f64 m_x[3], m_y[3], m_area, m_weights[3];
};

} // namespace

TEST(Direct3D, MatchesReferenceRasteriser) {
    // The fixed seed repeats the same random sequence in each run.
    std::mt19937 random(3);
    auto between = [&](f32 low, f32 high) { return std::uniform_real_distribution<f32>(low, high)(random); };
    std::vector<Vertex> mesh;
    while (mesh.size() < 60) {
        Vertex vertices[3];
        for (Vertex& vertex : vertices) {
            f32 w = between(0.5f, 4);
            // Multiplying by w cancels the later division, so positions reach 1.3 times the
            // screen's edge and need clipping, while depths stay within 0.02 to 0.98. The first
            // coordinate exceeds 1 to test clamping.
            vertex = {{between(-1.3f, 1.3f) * w, between(-1.3f, 1.3f) * w, between(0.02f, 0.98f) * w, w},
                      u32(random()) | 0x404040,
                      {between(0, 1.2f), between(0, 1), between(0, 1)}};
        }
        if (Triangle(vertices).IsLarge())
            mesh.insert(mesh.end(), vertices, vertices + 3);
    }

    Scene scene(ImageEdge, ImageEdge);
    const D3DVERTEXELEMENT9 elements[] = {
        {0, 0, D3DDECLTYPE_FLOAT4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0},
        {0, 16, D3DDECLTYPE_D3DCOLOR, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_COLOR, 0},
        {0, 20, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 0}, D3DDECL_END};
    Held<IDirect3DVertexDeclaration9> declaration;
    EXPECT_OK(scene.device->CreateVertexDeclaration(elements, declaration.Out()));
    auto vertex = scene.CreateVertexShader(
        "vs_1_1\ndcl_position v0\ndcl_color v1\ndcl_texcoord v2\nmov oPos, v0\nmov oD0, v1\nmov oT0, v2");
    auto pixel = scene.CreatePixelShader("ps_1_1\ntexcoord t0\nmul r0, t0, v0");
    scene.device->SetVertexDeclaration(declaration);
    scene.device->SetVertexShader(vertex);
    scene.device->SetPixelShader(pixel);
    // The random triangles have both windings.
    scene.device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, u32(mesh.size() / 3), mesh.data(), sizeof(Vertex)));
    Image image = scene.ReadPixels("raster");

    Image expected = {ImageEdge, ImageEdge, std::vector<u32>(ImageEdge * ImageEdge)};
    u32 comparedCount = 0;
    for (u32 y = 0; y < ImageEdge; ++y) {
        for (u32 x = 0; x < ImageEdge; ++x) {
            // 1 is the far end of the depth range. Where no triangle is found, both values stay 1
            // and their difference of 0 skips the pixel.
            f64 nearest = 1, secondNearest = 1;
            bool isCertain = true;
            for (u32 i = 0; i < mesh.size(); i += 3) {
                Triangle triangle(&mesh[i]);
                Triangle::Location location = triangle.Locate(x, y);
                if (location == Triangle::Outside)
                    continue;
                f64 depth = triangle.GetDepth();
                isCertain = isCertain && location == Triangle::Inside;
                // Must come before `nearest` changes, as the larger value is the one that loses.
                // With 0.3 and 0.6 so far, a depth of 0.2 makes the second 0.3.
                secondNearest = std::min(secondNearest, std::max(depth, nearest));
                if (depth < nearest) {
                    nearest = depth;
                    expected.pixels[y * ImageEdge + x] = triangle.GetColor();
                }
            }
            // Skip pixels on edges, and those where two triangles are almost at the same depth.
            if (!isCertain || secondNearest - nearest < 0.002)
                continue;
            ++comparedCount;
            EXPECT_TRUE(IsNear(image.GetPixel(x, y), expected.GetPixel(x, y), 4)) << x << ", " << y;
        }
    }
    expected.Save("raster-expected");
    // Requires more than 3072 of the 4096 pixels, so that the test can't pass by skipping nearly
    // everything.
    EXPECT_GT(comparedCount, ImageEdge * ImageEdge * 3 / 4);
}

TEST(Direct3D, RejectsUnsupportedVertexDeclarations) {
    Scene scene;
    const D3DVERTEXELEMENT9 unsupported[] = {
        {1, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0},     // a second stream
        {0, 0, 16, 0, D3DDECLUSAGE_POSITION, 0},                     // an unsupported type
        {0, 0, D3DDECLTYPE_FLOAT3, 1, D3DDECLUSAGE_POSITION, 0},     // an unsupported method
        {0, 0, D3DDECLTYPE_FLOAT3, 0, 13, 0},                        // an unsupported usage
        {0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_TEXCOORD, 8},     // a ninth texture coordinate
    };
    // Iterates by reference, as the failure message calculates the index from the element's
    // address.
    for (const D3DVERTEXELEMENT9& element : unsupported) {
        const D3DVERTEXELEMENT9 elements[] = {element, D3DDECL_END};
        IDirect3DVertexDeclaration9* declaration = nullptr;
        EXPECT_EQ(scene.device->CreateVertexDeclaration(elements, &declaration), D3DERR_INVALIDCALL)
            << &element - unsupported;
    }
}
