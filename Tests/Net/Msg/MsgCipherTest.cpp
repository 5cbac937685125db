#include "Net/Msg/MsgCipher.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

TEST(MsgCipher, BothEndsFindTheSameNumber) {
    // 23 is prime, 5 generates all of 1 to 22, and the server's secret is 6.
    MsgExchange exchange = {1, 5, {23}, {8}};
    const u8 secret[20] = {1, 2, 3};
    BigNum shared, own, check;
    MsgDhCompute(exchange, secret, shared, own);
    check.ModExp(own, BigNum(6), BigNum(23));
    EXPECT_EQ(shared.Compare(check), 0);
    EXPECT_NE(shared.Compare(BigNum(0)), 0);
}

TEST(MsgCipher, TheKeyIsMixedAndPadded) {
    const std::string plain(16, 0);
    auto stream = [&](std::vector<u8> key) {
        Rc4 cipher;
        MsgCipherInit(cipher, key);
        std::string out = plain;
        cipher.Apply(out.data(), out.data(), out.size());
        return Hex(out);
    };
    std::vector<u8> key = {1, 2, 3};
    const std::string first = stream(key);
    key.resize(20);
    EXPECT_EQ(stream(key), first);
    key[19] = 1;
    EXPECT_NE(stream(key), first);
}
