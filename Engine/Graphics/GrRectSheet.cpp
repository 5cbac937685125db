#include "Engine/Graphics/GrRectSheet.h"

using Node = CIGrRectangleSheet::Node;

// Returns true if the next cut of a free node has to reduce its width, and false if it has to reduce its height.
static bool MustCutWidth(const Node& node, u32 width, u32 height) {
    if (node.rect.Height() == height)
        return true;
    // A first child is a row or a part of one. Reduce its width first, so that the rest of the row keeps its height.
    const bool isInRow = node.parent && node.parent->children[0].get() == &node;
    return isInRow && node.rect.Width() != width;
}

// Cuts off a part with the requested width or height, which becomes the first child. In free space, this is first a row
// of the requested height, and then a cell of this row. So rectangles of the same height share a row.
static void Cut(Node& node, u32 width, u32 height) {
    GrRectU first = node.rect, second = node.rect;
    if (MustCutWidth(node, width, height))
        first.right = second.left = node.rect.left + width;
    else
        first.bottom = second.top = node.rect.top + height;
    node.children[0].reset(new Node{first, &node});
    node.children[1].reset(new Node{second, &node});
}

Node* CIGrRectangleSheet::FindOrCut(Node* node, u32 width, u32 height) {
    for (;;) {
        if (!node->IsLeaf()) {
            // If the first child is a row for rectangles of this height, search it first. Otherwise, begin with the
            // second one.
            const int preferred = height == node->children[0]->rect.Height() ? 0 : 1;
            if (Node* found = FindOrCut(node->children[preferred].get(), width, height))
                return found;
            node = node->children[1 - preferred].get();
            continue;
        }
        if (node->isUsed || node->rect.Width() < width || node->rect.Height() < height)
            return nullptr;
        if (node->rect.Width() == width && node->rect.Height() == height)
            return node;
        // The leaf is too large. Continue with a part of it.
        Cut(*node, width, height);
        node = node->children[0].get();
    }
}

void CIGrRectangleSheet::Join(Node* leaf) {
    for (Node* parent = leaf->parent; parent; parent = parent->parent) {
        for (const auto& child : parent->children) {
            if (!child->IsLeaf() || child->isUsed)
                return;
        }
        parent->children[0].reset();
        parent->children[1].reset();
    }
}

Node* CIGrRectangleSheet::Insert(u32 width, u32 height) {
    u64 area = u64(width) * height;
    Node* node = area <= m_free ? FindOrCut(&m_root, width, height) : nullptr;
    if (node) {
        node->isUsed = true;
        m_free -= area;
    }
    return node;
}

void CIGrRectangleSheet::Free(Node* node) {
    ASSERT(node->IsLeaf() && node->isUsed);
    node->isUsed = false;
    m_free += node->Area();
    ASSERT(m_free <= m_root.Area());
    Join(node);
}

bool CIGrRectangleSheet::CanFit(u32 width, u32 height) {
    u64 area = u64(width) * height;
    if (area > m_free)
        return false;
    // For large rectangles, only the free area is checked, so Insert() may still fail (see the header).
    const bool isLarge = area >= m_root.Area() / 4;
    if (isLarge)
        return true;
    Node* node = FindOrCut(&m_root, width, height);
    if (node)
        Join(node);                               // undoes the cuts
    return node != nullptr;
}
