#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <memory>

// Packs rectangles into a larger one. The space is divided by a binary tree of cuts. Each cut is undone when both of
// its halves are free.
class CIGrRectangleSheet {
public:
    struct Node {
        GrRectU rect;
        Node*   parent = nullptr;
        std::unique_ptr<Node> children[2];        // both or none
        bool    isUsed = false;

        u64 Area() const { return u64(rect.Width()) * rect.Height(); }
        bool IsLeaf() const { return !children[0]; }
    };

    CIGrRectangleSheet(u32 width, u32 height) : m_root{{0, 0, width, height}}, m_free(m_root.Area()) {}

    Node* Insert(u32 width, u32 height);          // null if there is no space
    void  Free(Node* node);
    // If the size is a quarter of the sheet or more, this checks only the free area, and Insert() may still fail.
    bool  CanFit(u32 width, u32 height);
    bool  IsFull() const { return m_free == 0; }
    const Node& Root() const { return m_root; }
    u64   FreeArea() const { return m_free; }

private:
    // Returns an unused leaf with exactly this size, or null. Cuts a larger leaf if necessary.
    static Node* FindOrCut(Node* node, u32 width, u32 height);
    // Undoes the cuts above a leaf, as long as both halves are unused.
    static void  Join(Node* leaf);

    Node m_root;
    u64  m_free;
};
