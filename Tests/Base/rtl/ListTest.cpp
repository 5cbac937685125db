/*
 * Tests TList and TRing, whose links are part of the elements. An element is in one list at most
 * per link, so adding it elsewhere takes it out of its old list, and its destructor does so too.
 * Lists don't own elements unless DeleteAll is called.
 */
#include "Base/rtl/List.h"

#include <gtest/gtest.h>

namespace {

struct Node {
    char  name;
    TLink link;
};
using Nodes = TList<Node, &Node::link>;

std::string GetNames(const Nodes& list) {
    std::string names;
    for (const Node& node : list)
        names += node.name;
    return names;
}

}

TEST(List, InsertsAtAnyPositionAndMovesBetweenLists) {
    Node a{'a'}, b{'b'}, c{'c'}, d{'d'}, e{'e'};
    Nodes list, other;
    EXPECT_EQ(list.Head(), nullptr);
    // Without a reference node, Before means the tail and After the head. The names grow as a, ab,
    // cab, cadb, ceadb.
    list.InsertNode(&a, ListInsert::Before);
    list.InsertNode(&b, ListInsert::Before);
    list.InsertNode(&c, ListInsert::After);
    list.InsertNode(&d, ListInsert::Before, &b);
    list.InsertNode(&e, ListInsert::After, &c);
    EXPECT_EQ(GetNames(list), "ceadb");
    list.InsertNode(&a, ListInsert::After, &e);    // its current position
    EXPECT_EQ(GetNames(list), "ceadb");
    EXPECT_EQ(list.Next(&b), nullptr);
    EXPECT_EQ(list.Prev(&b), &d);

    other.AddTail(&a);
    EXPECT_EQ(GetNames(list), "cedb");
    EXPECT_EQ(GetNames(other), "a");
    // Two null bounds stand for the whole list.
    list.SpliceRange(other, nullptr, nullptr, ListInsert::After, &c);
    EXPECT_EQ(GetNames(list), "caedb");
    EXPECT_TRUE(other.IsEmpty());
    // Both bounds are excluded: from "caedb", only the nodes between c and d move.
    other.SpliceRange(list, &c, &d, ListInsert::Before);
    EXPECT_EQ(GetNames(list), "cdb");
    EXPECT_EQ(GetNames(other), "ae");

    // The nodes are local variables, so they may be unlinked but not deleted.
    list.UnlinkAll();
    EXPECT_FALSE(b.link.IsLinked());
    b.link.Unlink();    // does nothing the second time
    EXPECT_TRUE(list.IsEmpty());
}

TEST(List, DestroyedElementsLeaveTheList) {
    Nodes list;
    for (char name : {'a', 'b', 'c', 'd'})
        list.AddTail(new Node{name});
    // The iterator must know the next node before the body runs, because the body may delete the
    // current one.
    for (Node& node : list)
        if (node.name == 'b' || node.name == 'd')
            delete &node;
    EXPECT_EQ(GetNames(list), "ac");
    Node copy = *list.Head();
    EXPECT_FALSE(copy.link.IsLinked());
    Nodes moved = std::move(list);
    EXPECT_TRUE(list.IsEmpty());
    EXPECT_EQ(GetNames(moved), "ac");
    moved.DeleteAll();
    EXPECT_TRUE(moved.IsEmpty());
}

TEST(Ring, NodesShareOwnerUntilDissolved) {
    int owner = 0;
    TRing<int> a, b, c;
    b.Join(a);
    c.Join(a);
    a.SetOwner(&owner);
    // Join inserts behind its argument: b gives a-b, then c gives a-c-b.
    EXPECT_EQ(a.Next(), &c);
    EXPECT_EQ(c.Next(), &b);
    EXPECT_EQ(b.GetOwner(), &owner);
    a.Dissolve();
    EXPECT_EQ(b.Next(), &b);
    EXPECT_EQ(b.GetOwner(), nullptr);
}
