/*
 * Checks that both sides of a key exchange compute the same secret, and that a short cipher key
 * works like one filled up with zeros to 20 bytes.
 */
#include "Net/Msg/MsgCipher.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

TEST(MsgCipher, BothEndsDeriveTheSameKey) {
    // The prime is 23, the generator 5 and the server's secret 6, so the server's public value is 8.
    MsgExchange exchange = {1, 5, {23}, {8}};
    const u8 secret[20] = {1, 2, 3};
    BigNum clientResult, publicValue, serverResult;
    MsgDhCompute(exchange, secret, clientResult, publicValue);
    serverResult.ModExp(publicValue, BigNum(6), BigNum(23));
    EXPECT_EQ(clientResult.Compare(serverResult), 0);
    // Two results of 0 would be equal as well.
    EXPECT_NE(clientResult.Compare(BigNum(0)), 0);
}

TEST(MsgCipher, PadsKeysWithZeros) {
    auto getKeyStream = [](std::vector<u8> key) {
        Rc4 cipher;
        MsgCipherInit(cipher, key);
        // Applying the cipher to zeros gives the bare key stream.
        std::string stream(16, 0);
        cipher.Apply(stream.data(), stream.data(), stream.size());
        return Hex(stream);
    };
    std::vector<u8> key = {1, 2, 3};
    const std::string expected = getKeyStream(key);
    key.resize(20);
    EXPECT_EQ(getKeyStream(key), expected);
    // Even the twentieth byte changes the stream, so the padding is really part of the key.
    key[19] = 1;
    EXPECT_NE(getKeyStream(key), expected);
}
