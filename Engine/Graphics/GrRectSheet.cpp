#include "Engine/Graphics/GrRectSheet.h"

using Node = CIGrRectangleSheet::Node;

Node* CIGrRectangleSheet::Find(Node* node, u32 width, u32 height) {
    for (;;) {
        if (!node->IsLeaf()) {
            bool first = height == node->children[0]->rect.Height();       // a strip cut for rectangles of this height
            if (Node* found = Find(node->children[first ? 0 : 1].get(), width, height))
                return found;
            node = node->children[first ? 1 : 0].get();
            continue;
        }
        if (node->used || node->rect.Width() < width || node->rect.Height() < height)
            return nullptr;
        if (node->rect.Width() == width && node->rect.Height() == height)
            return node;

        bool isFirst = node->parent && node->parent->children[0].get() == node;
        GrRectU near = node->rect, far = node->rect;
        if (height == node->rect.Height() || (isFirst && width != node->rect.Width()))
            near.right = far.left = node->rect.left + width;
        else
            near.bottom = far.top = node->rect.top + height;
        node->children[0].reset(new Node{near, node});
        node->children[1].reset(new Node{far, node});
        node = node->children[0].get();
    }
}

void CIGrRectangleSheet::Join(Node* leaf) {
    for (Node* parent = leaf->parent; parent; parent = parent->parent) {
        for (const auto& child : parent->children) {
            if (!child->IsLeaf() || child->used)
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
        node->used = true;
        m_free -= area;
    }
    return node;
}

void CIGrRectangleSheet::Free(Node* node) {
    ASSERT(node->IsLeaf() && node->used);
    node->used = false;
    m_free += node->Area();
    ASSERT(m_free <= m_root.Area());
    Join(node);
}

bool CIGrRectangleSheet::CanFit(u32 width, u32 height) {
    u64 area = u64(width) * height;
    if (area > m_free)
        return false;
    if (area >= m_root.Area() / 4)
        return true;
    Node* node = Find(&m_root, width, height);
    if (node)
        Join(node);                               // undoes the cuts of the trial
    return node != nullptr;
}
