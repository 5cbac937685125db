#include "Base/rtl/List.h"

#include <gtest/gtest.h>

namespace {

struct Node {
    char  name;
    TLink link;
};
using Nodes = TList<Node, &Node::link>;

std::string Names(const Nodes& list) {
    std::string names;
    for (const Node& node : list)
        names += node.name;
    return names;
}

}

TEST(List, InsertsAtEveryPlaceAndMovesFromOtherLists) {
    Node a{'a'}, b{'b'}, c{'c'}, d{'d'}, e{'e'};
    Nodes list, other;
    EXPECT_EQ(list.Head(), nullptr);
    list.InsertNode(&a, ListInsert::Before);
    list.InsertNode(&b, ListInsert::Before);
    list.InsertNode(&c, ListInsert::After);
    list.InsertNode(&d, ListInsert::Before, &b);
    list.InsertNode(&e, ListInsert::After, &c);
    EXPECT_EQ(Names(list), "ceadb");
    list.InsertNode(&a, ListInsert::After, &e);    // where it is already
    EXPECT_EQ(Names(list), "ceadb");
    EXPECT_EQ(list.Next(&b), nullptr);
    EXPECT_EQ(list.Prev(&b), &d);

    other.AddTail(&a);
    EXPECT_EQ(Names(list), "cedb");
    EXPECT_EQ(Names(other), "a");
    list.SpliceRange(other, nullptr, nullptr, ListInsert::After, &c);
    EXPECT_EQ(Names(list), "caedb");
    EXPECT_TRUE(other.IsEmpty());
    other.SpliceRange(list, &c, &d, ListInsert::Before);
    EXPECT_EQ(Names(list), "cdb");
    EXPECT_EQ(Names(other), "ae");

    list.UnlinkAll();
    EXPECT_FALSE(b.link.IsLinked());
    b.link.Unlink();    // once more does nothing
    EXPECT_TRUE(list.IsEmpty());
}

TEST(List, ElementsLeaveWhenTheyEnd) {
    Nodes list;
    for (char name : {'a', 'b', 'c', 'd'})
        list.AddTail(new Node{name});
    for (Node& node : list)
        if (node.name == 'b' || node.name == 'd')
            delete &node;
    EXPECT_EQ(Names(list), "ac");
    Node copy = *list.Head();
    EXPECT_FALSE(copy.link.IsLinked());
    Nodes moved = std::move(list);
    EXPECT_TRUE(list.IsEmpty());
    EXPECT_EQ(Names(moved), "ac");
    moved.DeleteAll();
    EXPECT_TRUE(moved.IsEmpty());
}

TEST(Ring, KnowsItsOwnerUntilItIsDissolved) {
    int owner = 0;
    TRing<int> a, b, c;
    b.Join(a);
    c.Join(a);
    a.SetOwner(&owner);
    EXPECT_EQ(a.Next(), &c);
    EXPECT_EQ(c.Next(), &b);
    EXPECT_EQ(b.GetOwner(), &owner);
    a.Dissolve();
    EXPECT_EQ(b.Next(), &b);
    EXPECT_EQ(b.GetOwner(), nullptr);
}
