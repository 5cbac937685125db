#include "Engine/Graphics/GrRectSheet.h"

using Node = CIGrRectangleSheet::Node;

// Cuts off a part with the requested width or height, which becomes the first child. In free space, this is first a row
// of the requested height, and then a cell of this row. So rectangles of the same height share a row.
static void Cut(Node& node, u32 width, u32 height) {
    const bool isRow = node.parent && node.parent->children[0].get() == &node;
    const bool cutsWidth = height == node.rect.Height() || (isRow && width != node.rect.Width());
    GrRectU first = node.rect, second = node.rect;
    if (cutsWidth)
        first.right = second.left = node.rect.left + width;
    else
        first.bottom = second.top = node.rect.top + height;
    node.children[0].reset(new Node{first, &node});
    node.children[1].reset(new Node{second, &node});
}

Node* CIGrRectangleSheet::Find(Node* node, u32 width, u32 height) {
    for (;;) {
        if (!node->IsLeaf()) {
            // The first child may be a strip for rectangles of this height. Otherwise, try the second one first.
            const int preferred = height == node->children[0]->rect.Height() ? 0 : 1;
            if (Node* found = Find(node->children[preferred].get(), width, height))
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
    Node* node = area <= m_free ? Find(&m_root, width, height) : nullptr;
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
    // For large rectangles, the free area decides alone, and Insert() may still fail (see the header).
    const bool isLarge = area >= m_root.Area() / 4;
    if (isLarge)
        return true;
    Node* node = Find(&m_root, width, height);
    if (node)
        Join(node);                               // undoes the cuts that Find() has made
    return node != nullptr;
}
