#include "Tests/Host/Direct3D/Scene.h"

#include <cmath>
#include <random>

namespace {

constexpr u32 Edge = 64;

struct Vertex { f32 position[4]; D3DCOLOR colour; f32 coordinate[3]; };

// A triangle as Direct3D's rules put it on the screen: pixel centres on whole coordinates, all values divided by w.
struct Triangle {
    explicit Triangle(const Vertex* vertices) : m_vertices(vertices) {
        for (u32 i = 0; i < 3; ++i) {
            const f32* p = vertices[i].position;
            m_x[i] = (p[0] / p[3] + 1) * Edge / 2;
            m_y[i] = (1 - p[1] / p[3]) * Edge / 2;
        }
        m_area = Side(0, m_x[2], m_y[2]);
    }

    // Twice the area left of an edge; the distance from it times its length
    f64 Side(u32 edge, f64 x, f64 y) const {
        u32 a = edge, b = (edge + 1) % 3;
        return (m_x[b] - m_x[a]) * (y - m_y[a]) - (m_y[b] - m_y[a]) * (x - m_x[a]);
    }

    enum Place { Outside, OnEdge, Inside };
    Place Look(u32 x, u32 y) {
        bool near = false;
        for (u32 edge = 0; edge < 3; ++edge) {
            u32 b = (edge + 1) % 3;
            f64 side = Side(edge, x, y), length = std::hypot(m_x[b] - m_x[edge], m_y[b] - m_y[edge]);
            m_weights[(edge + 2) % 3] = side / m_area;
            if (std::abs(side) < length / 40)
                near = true;
            else if (side * m_area < 0)
                return Outside;
        }
        return near ? OnEdge : Inside;
    }

    // Of the pixel that was looked at last
    f64 Depth() const {
        f64 depth = 0;
        for (u32 i = 0; i < 3; ++i)
            depth += m_weights[i] * m_vertices[i].position[2] / m_vertices[i].position[3];
        return depth;
    }
    u32 Colour() const {
        f64 sum = 0, colour[4] = {}, coordinate[4] = {};
        for (u32 i = 0; i < 3; ++i) {
            f64 weight = m_weights[i] / m_vertices[i].position[3];
            sum += weight;
            for (u32 k = 0; k < 4; ++k)
                colour[k] += weight * (m_vertices[i].colour >> k * 8 & 0xFF);
            for (u32 k = 0; k < 3; ++k)
                coordinate[2 - k] += weight * m_vertices[i].coordinate[k];
        }
        coordinate[3] = sum;
        u32 pixel = 0;
        for (u32 k = 0; k < 4; ++k)
            pixel |= u32(colour[k] / sum * std::clamp(coordinate[k] / sum, 0.0, 1.0) + 0.5) << k * 8;
        return pixel;
    }
    bool Large() const { return std::abs(m_area) > 200; }

private:
    const Vertex* m_vertices;
    f64 m_x[3], m_y[3], m_area, m_weights[3];
};

} // namespace

TEST(Direct3D, AgreesWithAPlainRasteriser) {
    std::mt19937 random(3);
    auto between = [&](f32 low, f32 high) { return std::uniform_real_distribution<f32>(low, high)(random); };
    std::vector<Vertex> mesh;
    while (mesh.size() < 60) {
        Vertex vertices[3];
        for (Vertex& vertex : vertices) {
            f32 w = between(0.5f, 4);
            vertex = {{between(-1.3f, 1.3f) * w, between(-1.3f, 1.3f) * w, between(0.02f, 0.98f) * w, w},
                      u32(random()) | 0x404040,
                      {between(0, 1.2f), between(0, 1), between(0, 1)}};
        }
        if (Triangle(vertices).Large())
            mesh.insert(mesh.end(), vertices, vertices + 3);
    }

    Scene scene(Edge, Edge);
    const D3DVERTEXELEMENT9 elements[] = {
        {0, 0, D3DDECLTYPE_FLOAT4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0},
        {0, 16, D3DDECLTYPE_D3DCOLOR, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_COLOR, 0},
        {0, 20, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 0}, D3DDECL_END};
    Held<IDirect3DVertexDeclaration9> declaration;
    EXPECT_OK(scene.device->CreateVertexDeclaration(elements, declaration.Out()));
    auto vertex = scene.VertexShader(
        "vs_1_1\ndcl_position v0\ndcl_color v1\ndcl_texcoord v2\nmov oPos, v0\nmov oD0, v1\nmov oT0, v2");
    auto pixel = scene.PixelShader("ps_1_1\ntexcoord t0\nmul r0, t0, v0");
    scene.device->SetVertexDeclaration(declaration);
    scene.device->SetVertexShader(vertex);
    scene.device->SetPixelShader(pixel);
    scene.device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    EXPECT_OK(scene.device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, u32(mesh.size() / 3), mesh.data(), sizeof(Vertex)));
    Picture picture = scene.Read("raster");

    Picture expected = {Edge, Edge, std::vector<u32>(Edge * Edge)};
    u32 compared = 0;
    for (u32 y = 0; y < Edge; ++y) {
        for (u32 x = 0; x < Edge; ++x) {
            f64 nearest = 1, second = 1;
            bool certain = true;
            for (u32 i = 0; i < mesh.size(); i += 3) {
                Triangle triangle(&mesh[i]);
                Triangle::Place place = triangle.Look(x, y);
                if (place == Triangle::Outside)
                    continue;
                f64 depth = triangle.Depth();
                certain = certain && place == Triangle::Inside;
                second = std::min(second, std::max(depth, nearest));
                if (depth < nearest) {
                    nearest = depth;
                    expected.pixels[y * Edge + x] = triangle.Colour();
                }
            }
            if (!certain || second - nearest < 0.002)
                continue;
            ++compared;
            EXPECT_TRUE(Near(picture.At(x, y), expected.At(x, y), 4)) << x << ", " << y;
        }
    }
    expected.Save("raster-expected");
    EXPECT_GT(compared, Edge * Edge * 3 / 4);
}

TEST(Direct3D, DeclarationsWithUnknownElementsAreRefused) {
    Scene scene;
    const D3DVERTEXELEMENT9 refused[] = {
        {1, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0},     // a second stream
        {0, 0, 16, 0, D3DDECLUSAGE_POSITION, 0},                     // a type
        {0, 0, D3DDECLTYPE_FLOAT3, 1, D3DDECLUSAGE_POSITION, 0},     // a method
        {0, 0, D3DDECLTYPE_FLOAT3, 0, 13, 0},                        // a usage
        {0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_TEXCOORD, 8},     // a ninth set
    };
    for (const D3DVERTEXELEMENT9& element : refused) {
        const D3DVERTEXELEMENT9 elements[] = {element, D3DDECL_END};
        IDirect3DVertexDeclaration9* declaration = nullptr;
        EXPECT_EQ(scene.device->CreateVertexDeclaration(elements, &declaration), D3DERR_INVALIDCALL)
            << &element - refused;
    }
}
