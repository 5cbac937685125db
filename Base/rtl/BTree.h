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

    // The elements below children[i] are between elements[i - 1] and elements[i]. Leaves have no children.
    struct Node {
        u32   count = 0;
        Node* children[MAX_ELEMENTS + 1] = {};
        T*    elements[MAX_ELEMENTS];
    };

public:
    // Iterates from the largest element to the smallest. The tree must not change while an iterator exists.
    class Iterator {
    public:
        explicit Iterator(const TBTree& tree) : m_tree(tree) {
            ++m_tree.m_iteratorCount;
            PushRightmost(m_tree.m_root);
        }
        Iterator(const Iterator&) = delete;
        Iterator& operator=(const Iterator&) = delete;
        ~Iterator() { --m_tree.m_iteratorCount; }

        // Returns null after the smallest element.
        const T* Next() {
            while (m_depth > 0) {
                Level& level = m_path[m_depth - 1];
                if (level.remainingCount == 0) {
                    --m_depth;
                    continue;
                }
                const T* element = level.node->elements[--level.remainingCount];
                PushRightmost(level.node->children[level.remainingCount]);
                return element;
            }
            return nullptr;
        }

    private:
        struct Level {
            const Node* node;
            u32         remainingCount;    // elements of the node that Next has not returned yet
        };
        // Nodes have at least nine children, so memory runs out long before this depth.
        static constexpr u32 MAX_DEPTH = 16;

        void PushRightmost(const Node* node) {
            for (; node; node = node->children[node->count]) {
                ASSERT(m_depth < MAX_DEPTH);
                m_path[m_depth++] = {node, node->count};
            }
        }

        const TBTree& m_tree;
        Level         m_path[MAX_DEPTH];
        u32           m_depth = 0;
    };

    TBTree() = default;
    TBTree(const TBTree&) = delete;
    TBTree& operator=(const TBTree&) = delete;
    ~TBTree() { Clear(); }

    bool IsEmpty() const { return m_root == nullptr; }

    // Inserts the element after equal ones.
    void Insert(const T& element) {
        ASSERT(m_iteratorCount == 0);
        T* const newElement = m_pool.Alloc(element);
        const Entry rootEntry = m_root ? InsertBelow(m_root, newElement) : Entry{newElement, nullptr};
        if (!rootEntry.element)
            return;
        // The tree was empty, or its root has been split: create a new root.
        Node* root = new Node;
        root->count = 1;
        root->elements[0] = rootEntry.element;
        root->children[0] = m_root;
        root->children[1] = rootEntry.rightChild;
        m_root = root;
    }

    // Removes one of the elements that are equal to the key. Returns false if there is none.
    bool Remove(const T& key) {
        ASSERT(m_iteratorCount == 0);
        T* removed = m_root ? RemoveBelow(m_root, key) : nullptr;
        if (!removed)
            return false;
        m_pool.Free(removed);
        // The only child of an empty root becomes the new root. Without a child, the tree is empty.
        if (m_root->count == 0)
            delete std::exchange(m_root, m_root->children[0]);
        return true;
    }

    // Returns the element for which the callback returns 0, or null. The callback gets an element, and has to return
    // what Compare(key, element) would return for the wanted key.
    //
    // The callback can also remember elements, for example the best match so far. It doesn't get them in sorted order:
    // in each node, it gets the first element, and then the others from last to first.
    template <typename CompareCallback>
    const T* Find(CompareCallback&& compareTo) const {
        for (const Node* node = m_root; node;) {
            SearchResult result = Search(*node, compareTo);
            if (result.isFound)
                return node->elements[result.FoundIndex()];
            node = node->children[result.position];
        }
        return nullptr;
    }

    void Clear() {
        ASSERT(m_iteratorCount == 0);
        FreeNodes(std::exchange(m_root, nullptr));
        m_pool.Destroy();
    }

private:
    // `position` is the index of the first element that is greater than the key, and of the child in which to continue
    // the search. If `isFound`, the element before `position` is equal to the key.
    struct SearchResult {
        u32  position;
        bool isFound;
        u32  FoundIndex() const { return position - 1; }
    };
    // An element of a node and the child after it.
    struct Entry {
        T*    element;
        Node* rightChild;
    };

    template <typename CompareCallback>
    static SearchResult Search(const Node& node, CompareCallback&& compareTo) {
        int firstOrder = compareTo(std::as_const(*node.elements[0]));
        if (firstOrder < 0)
            return {0, false};
        for (u32 position = node.count; position > 1; --position)
            if (int order = compareTo(std::as_const(*node.elements[position - 1])); order >= 0)
                return {position, order == 0};
        return {1, firstOrder == 0};
    }
    static SearchResult SearchKey(const Node& node, const T& key) {
        return Search(node, [&](const T& element) { return Compare(key, element); });
    }

    static void InsertAt(Node& node, u32 position, const Entry& entry) {
        std::move_backward(node.elements + position, node.elements + node.count, node.elements + node.count + 1);
        std::move_backward(node.children + position + 1, node.children + node.count + 1,
                           node.children + node.count + 2);
        node.elements[position] = entry.element;
        node.children[position + 1] = entry.rightChild;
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

    // Replaces all elements of a node, and all children except the first one.
    static void SetEntries(Node& node, const Entry* entries, u32 count) {
        node.count = count;
        for (u32 i = 0; i < count; ++i) {
            node.elements[i] = entries[i].element;
            node.children[i + 1] = entries[i].rightChild;
        }
    }

    // Splits a full node into two, and inserts an entry. With the new entry there are 17: 8 for each half, and the one
    // between them, which moves up. Returns the entry that has to be inserted into the parent.
    static Entry SplitAndInsert(Node* node, u32 position, const Entry& entry) {
        static_assert(MAX_ELEMENTS == 2 * MIN_ELEMENTS);
        Entry entries[MAX_ELEMENTS + 1];
        for (u32 i = 0; i < MAX_ELEMENTS; ++i) {
            const u32 newPosition = i < position ? i : i + 1;
            entries[newPosition] = {node->elements[i], node->children[i + 1]};
        }
        entries[position] = entry;

        const Entry& middle = entries[MIN_ELEMENTS];
        Node* right = new Node;
        right->children[0] = middle.rightChild;
        SetEntries(*right, entries + MIN_ELEMENTS + 1, MIN_ELEMENTS);
        SetEntries(*node, entries, MIN_ELEMENTS);
        return {middle.element, right};
    }

    // Inserts the element into the node or a node below it. If the node was full, it is split, and the result is the
    // entry that has to be inserted into its parent. Otherwise the result is empty.
    Entry InsertBelow(Node* node, T* element) {
        u32 position = SearchKey(*node, *element).position;
        Node* child = node->children[position];
        Entry entry = child ? InsertBelow(child, element) : Entry{element, nullptr};
        if (!entry.element)
            return entry;
        if (node->count == MAX_ELEMENTS)
            return SplitAndInsert(node, position, entry);
        InsertAt(*node, position, entry);
        return {};
    }

    // Removes an element that is equal to the key from the node or a node below it. Returns null if there is none.
    T* RemoveBelow(Node* node, const T& key) {
        const SearchResult result = SearchKey(*node, key);
        Node* child = node->children[result.position];
        const bool isLeaf = !child;
        if (isLeaf)
            return result.isFound ? RemoveAt(*node, result.FoundIndex()) : nullptr;

        T* removed;
        if (result.isFound) {
            // Replace the element with the next larger one, the smallest of the child after it.
            removed = node->elements[result.FoundIndex()];
            node->elements[result.FoundIndex()] = RemoveSmallest(child);
        } else {
            removed = RemoveBelow(child, key);
        }
        if (removed)
            RefillChild(*node, result.position);            // the child has lost an element
        return removed;
    }

    static T* RemoveSmallest(Node* node) {
        if (!node->children[0])
            return RemoveAt(*node, 0);
        T* removed = RemoveSmallest(node->children[0]);
        RefillChild(*node, 0);
        return removed;
    }

    // If the child has too few elements, moves one to it from a sibling, or merges it with a sibling.
    static void RefillChild(Node& node, u32 position) {
        if (node.children[position]->count >= MIN_ELEMENTS)
            return;
        if (position > 0 && node.children[position - 1]->count > MIN_ELEMENTS)
            MoveElementRight(node, position - 1);
        else if (position < node.count && node.children[position + 1]->count > MIN_ELEMENTS)
            MoveElementLeft(node, position);
        else
            MergeChildren(node, position > 0 ? position - 1 : 0);
    }

    // Moves an element from a child to its right sibling: the separator, which is the element between the two, moves to
    // the sibling, and the last element of the child replaces it.
    static void MoveElementRight(Node& node, u32 separator) {
        Node& left = *node.children[separator];
        Node& right = *node.children[separator + 1];
        InsertAt(right, 0, {node.elements[separator], right.children[0]});
        right.children[0] = left.children[left.count];
        node.elements[separator] = left.elements[--left.count];
    }
    // Moves an element from a child to its left sibling in the same way.
    static void MoveElementLeft(Node& node, u32 separator) {
        Node& left = *node.children[separator];
        Node& right = *node.children[separator + 1];
        InsertAt(left, left.count, {node.elements[separator], right.children[0]});
        right.children[0] = right.children[1];
        node.elements[separator] = RemoveAt(right, 0);
    }

    // Merges the two children on both sides of the separator.
    static void MergeChildren(Node& node, u32 separator) {
        Node& left = *node.children[separator];
        Node* right = node.children[separator + 1];
        InsertAt(left, left.count, {RemoveAt(node, separator), right->children[0]});
        std::copy(right->elements, right->elements + right->count, left.elements + left.count);
        std::copy(right->children + 1, right->children + right->count + 1, left.children + left.count + 1);
        left.count += right->count;
        delete right;
    }

    // Doesn't free the elements, whose memory belongs to the pool.
    static void FreeNodes(Node* node) {
        if (!node)
            return;
        for (u32 i = 0; i <= node->count; ++i)
            FreeNodes(node->children[i]);
        delete node;
    }
    static_assert(std::is_trivially_destructible_v<T>);

    Node*       m_root = nullptr;
    TPool<T>    m_pool;
    mutable u32 m_iteratorCount = 0;
};
