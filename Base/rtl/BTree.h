#pragma once
#include "Base/rtl/Pool.h"

#include <utility>

// A sorted collection in a B-tree with up to 16 elements in a node. It may contain equal elements. The tree stores
// copies, whose addresses stay the same until they are removed.
//
// Compare(key, element) returns a negative number if the key comes first, 0 if both are equal, and a positive number
// otherwise.
template <typename T, int (*Compare)(const T&, const T&)>
class TBTree {
    static constexpr u32 MAX_ELEMENTS = 16;
    static constexpr u32 MIN_ELEMENTS = 8;    // in every node except the root

    // children[i] holds the elements between elements[i - 1] and elements[i]. Leaves have no children.
    struct Node {
        u32   count = 0;
        Node* children[MAX_ELEMENTS + 1] = {};
        T*    elements[MAX_ELEMENTS];
    };

public:
    // Iterates from the largest element to the smallest. The tree must not change meanwhile.
    class Iterator {
    public:
        explicit Iterator(const TBTree& tree) : m_tree(tree) {
            ++m_tree.m_iterators;
            PushRightmost(m_tree.m_root);
        }
        Iterator(const Iterator&) = delete;
        Iterator& operator=(const Iterator&) = delete;
        ~Iterator() { --m_tree.m_iterators; }

        // Returns null after the smallest element.
        const T* Next() {
            while (m_depth > 0) {
                Frame& frame = m_frames[m_depth - 1];
                if (frame.position == 0) {
                    --m_depth;
                    continue;
                }
                const T* element = frame.node->elements[--frame.position];
                PushRightmost(frame.node->children[frame.position]);
                return element;
            }
            return nullptr;
        }

    private:
        struct Frame {
            const Node* node;
            u32         position;    // elements of the node that are still to be visited
        };
        // Nodes have at least nine children, so memory runs out long before this depth.
        static constexpr u32 DEPTH = 16;

        void PushRightmost(const Node* node) {
            for (; node; node = node->children[node->count]) {
                ASSERT(m_depth < DEPTH);
                m_frames[m_depth++] = {node, node->count};
            }
        }

        const TBTree& m_tree;
        Frame         m_frames[DEPTH];
        u32           m_depth = 0;
    };

    TBTree() = default;
    TBTree(const TBTree&) = delete;
    TBTree& operator=(const TBTree&) = delete;
    ~TBTree() { Clear(); }

    bool IsEmpty() const { return m_root == nullptr; }

    // Inserts the element after equal ones.
    void Insert(const T& element) {
        ASSERT(m_iterators == 0);
        Risen risen{m_spare.Alloc(element), nullptr};
        if (m_root)
            risen = InsertBelow(m_root, risen.element);
        if (!risen.element)
            return;
        Node* root = new Node;
        root->count = 1;
        root->elements[0] = risen.element;
        root->children[0] = m_root;
        root->children[1] = risen.right;
        m_root = root;
    }

    // Removes one of the elements that are equal to the key. Returns false if there is none.
    bool Remove(const T& key) {
        ASSERT(m_iterators == 0);
        T* removed = m_root ? RemoveBelow(m_root, key) : nullptr;
        if (!removed)
            return false;
        m_spare.Free(removed);
        if (m_root->count == 0)
            delete std::exchange(m_root, m_root->children[0]);
        return true;
    }

    // Searches with a callback, which gets one element after another and returns the same as Compare. Returns the first
    // element for which it returns 0, or null. The callback may keep state: in each node, it gets the first element,
    // then the others from last to first.
    template <typename Order>
    const T* Find(Order&& order) const {
        for (const Node* node = m_root; node;) {
            Place place = Search(*node, order);
            if (place.found)
                return node->elements[place.position - 1];
            node = node->children[place.position];
        }
        return nullptr;
    }

    void Clear() {
        ASSERT(m_iterators == 0);
        FreeNodes(std::exchange(m_root, nullptr));
        m_spare.Destroy();
    }

private:
    // `position` is the number of elements that come before the key, including the equal one if `found`.
    struct Place {
        u32  position;
        bool found;
    };
    // What a full node passes up to its parent when it is split.
    struct Risen {
        T*    element;
        Node* right;
    };

    template <typename Order>
    static Place Search(const Node& node, Order&& order) {
        int first = order(std::as_const(*node.elements[0]));
        if (first < 0)
            return {0, false};
        for (u32 n = node.count; n > 1; --n)
            if (int result = order(std::as_const(*node.elements[n - 1])); result >= 0)
                return {n, result == 0};
        return {1, first == 0};
    }
    static Place SearchKey(const Node& node, const T& key) {
        return Search(node, [&](const T& element) { return Compare(key, element); });
    }

    static void InsertAt(Node& node, u32 position, const Risen& risen) {
        std::move_backward(node.elements + position, node.elements + node.count, node.elements + node.count + 1);
        std::move_backward(node.children + position + 1, node.children + node.count + 1,
                           node.children + node.count + 2);
        node.elements[position] = risen.element;
        node.children[position + 1] = risen.right;
        ++node.count;
    }

    // Removes the element and the child after it.
    static T* RemoveAt(Node& node, u32 position) {
        T* element = node.elements[position];
        std::move(node.elements + position + 1, node.elements + node.count, node.elements + position);
        std::move(node.children + position + 2, node.children + node.count + 1, node.children + position + 1);
        --node.count;
        return element;
    }

    Risen InsertBelow(Node* node, T* element) {
        u32 position = SearchKey(*node, *element).position;
        Node* child = node->children[position];
        Risen risen = child ? InsertBelow(child, element) : Risen{element, nullptr};
        if (!risen.element)
            return risen;
        if (node->count < MAX_ELEMENTS) {
            InsertAt(*node, position, risen);
            return {};
        }

        // Each half keeps 8 elements, and the one between them moves up.
        u32 median = position > MIN_ELEMENTS ? MIN_ELEMENTS + 1 : MIN_ELEMENTS;
        Node* right = new Node;
        right->count = MAX_ELEMENTS - median;
        std::copy(node->elements + median, node->elements + MAX_ELEMENTS, right->elements);
        std::copy(node->children + median + 1, node->children + MAX_ELEMENTS + 1, right->children + 1);
        node->count = median;
        if (position > MIN_ELEMENTS)
            InsertAt(*right, position - median, risen);
        else
            InsertAt(*node, position, risen);
        right->children[0] = node->children[node->count];
        return {node->elements[--node->count], right};
    }

    T* RemoveBelow(Node* node, const T& key) {
        Place place = SearchKey(*node, key);
        Node* child = node->children[place.position];
        T* removed;
        if (!place.found) {
            removed = child ? RemoveBelow(child, key) : nullptr;
        } else if (!child) {
            return RemoveAt(*node, place.position - 1);
        } else {
            // Replace it with the next larger element.
            removed = std::exchange(node->elements[place.position - 1], RemoveSmallest(child));
        }
        if (removed)
            Refill(*node, place.position);
        return removed;
    }

    static T* RemoveSmallest(Node* node) {
        if (!node->children[0])
            return RemoveAt(*node, 0);
        T* removed = RemoveSmallest(node->children[0]);
        Refill(*node, 0);
        return removed;
    }

    // If a child has become too small, moves an element from a sibling to it, or merges both.
    static void Refill(Node& node, u32 position) {
        if (node.children[position]->count >= MIN_ELEMENTS)
            return;
        if (position > 0 && node.children[position - 1]->count > MIN_ELEMENTS)
            MoveRight(node, position - 1);
        else if (position < node.count && node.children[position + 1]->count > MIN_ELEMENTS)
            MoveLeft(node, position);
        else
            Combine(node, position > 0 ? position - 1 : 0);
    }

    // These move one element across the separator between two children.
    static void MoveRight(Node& node, u32 separator) {
        Node& left = *node.children[separator];
        Node& right = *node.children[separator + 1];
        InsertAt(right, 0, {node.elements[separator], right.children[0]});
        right.children[0] = left.children[left.count];
        node.elements[separator] = left.elements[--left.count];
    }
    static void MoveLeft(Node& node, u32 separator) {
        Node& left = *node.children[separator];
        Node& right = *node.children[separator + 1];
        InsertAt(left, left.count, {node.elements[separator], right.children[0]});
        right.children[0] = right.children[1];
        node.elements[separator] = RemoveAt(right, 0);
    }

    static void Combine(Node& node, u32 separator) {
        Node& left = *node.children[separator];
        Node* right = node.children[separator + 1];
        InsertAt(left, left.count, {RemoveAt(node, separator), right->children[0]});
        std::copy(right->elements, right->elements + right->count, left.elements + left.count);
        std::copy(right->children + 1, right->children + right->count + 1, left.children + left.count + 1);
        left.count += right->count;
        delete right;
    }

    // The memory of the elements belongs to the pool.
    static void FreeNodes(Node* node) {
        if (!node)
            return;
        for (u32 i = 0; i <= node->count; ++i)
            FreeNodes(node->children[i]);
        delete node;
    }
    static_assert(std::is_trivially_destructible_v<T>);

    Node*       m_root = nullptr;
    TPool<T>    m_spare;
    mutable u32 m_iterators = 0;
};
