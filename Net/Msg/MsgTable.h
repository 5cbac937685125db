#pragma once
#include "Base/rtl/MapPoint.h"
#include "Base/rtl/Str.h"
#include "Net/Msg/MsgConn.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <tuple>

// What the tables of messages are written in: a message is its code and the types of its fields. The compiler derives
// the description from them, and compares them with the handler and with the arguments of whoever sends the message.
//
//     inline constexpr MsgOut<7, u32, MsgText<20>> AuthDeleteCharacter;
//     AuthDeleteCharacter.Send(connection, serial, name);
//
//     constexpr MsgRecvEntry Receive[] = {
//         MsgIn<55, MsgWord, u32>::To<CharCliOnMsg55>,         // void CharCliOnMsg55(u32 agent, u32 value)
//         MsgIn<56, MsgWord, u8, u8>(),                        // nobody listens yet
//     };
//
// A handler gets numbers as u32 and f32, and may take the connection's own word, a pointer, before the fields. It may
// return false to end the connection. Texts, lists and rows lie in the record: whoever needs them later copies them.

using MsgPair = Vec2;
using MsgTriple = Vec3;
using MsgPoint = MapPoint;               // its plane has 2 bytes

// How a type travels: its field codes, its room in the record in words, and the type of its argument.
template <typename T>
struct MsgField : T {};

template <u32 Code, typename T = u32>
struct MsgNumber {
    using Arg = T;
    static constexpr std::array Codes{Code};
    static constexpr u32 Size = 1;
    static T Take(const u32* at) { return std::bit_cast<T>(*at); }
    static void Put(u32* at, T value) { *at = std::bit_cast<u32>(value); }
};
template <> struct MsgField<u8> : MsgNumber<MsgFieldCode(MsgType::Integer, 0, 1)> {};
template <> struct MsgField<u16> : MsgNumber<MsgFieldCode(MsgType::Integer, 0, 2)> {};
template <> struct MsgField<u32> : MsgNumber<MsgFieldCode(MsgType::Integer, 0, 4)> {};
template <> struct MsgField<f32> : MsgNumber<MsgFieldCode(MsgType::Word, 0, 0), f32> {};
using MsgWord = MsgNumber<MsgFieldCode(MsgType::Word, 1, 0)>;           // mostly an agent
using MsgWord5 = MsgNumber<MsgFieldCode(MsgType::Word, 5, 0)>;
using MsgFloatBits = MsgNumber<MsgFieldCode(MsgType::Integer, 2, 4), f32>;         // told from u32 for whoever logs it

template <typename T, u32 Code>
struct MsgInPlace {
    using Arg = const T&;
    static constexpr std::array Codes{Code};
    static constexpr u32 Size = sizeof(T) / 4;
    static const T& Take(const u32* at) { return *reinterpret_cast<const T*>(at); }
    static void Put(u32* at, const T& value) { std::memcpy(at, &value, sizeof value); }
};
template <> struct MsgField<MsgPair> : MsgInPlace<MsgPair, MsgFieldCode(MsgType::TwoWords, 1, 0)> {};
template <> struct MsgField<MsgTriple> : MsgInPlace<MsgTriple, MsgFieldCode(MsgType::ThreeWords, 0, 0)> {};
template <typename T>
using MsgBlobOf = MsgInPlace<T, MsgFieldCode(MsgType::Blob, 0, sizeof(T))>;
template <u32 N>
using MsgBlob = MsgBlobOf<u8[N]>;
template <u32 N>
using MsgBlob9 = MsgInPlace<u8[N], MsgFieldCode(MsgType::Blob9, 0, N)>;
template <> struct MsgField<u64> : MsgBlob<8> {
    using Arg = u64;
    static u64 Take(const u32* at) { return at[0] | u64(at[1]) << 32; }
};

template <typename Plane>
struct MsgPlaceOn {
    using Arg = MsgPoint;
    static constexpr std::array Codes{MsgField<MsgPair>::Codes[0], MsgField<Plane>::Codes[0]};
    static constexpr u32 Size = 3;
    static MsgPoint Take(const u32* at) { return {std::bit_cast<f32>(at[0]), std::bit_cast<f32>(at[1]), at[2]}; }
    static void Put(u32* at, const MsgPoint& place) { std::memcpy(at, &place, Size * 4); }
};
template <> struct MsgField<MsgPoint> : MsgPlaceOn<u16> {};
using MsgPoint32 = MsgPlaceOn<u32>;

template <u32 N>
struct MsgText {                        // N counts the terminator; a longer text is cut when it is sent
    using Arg = const char16_t*;
    static constexpr std::array Codes{MsgFieldCode(MsgType::Text, 1, N)};
    static constexpr u32 Size = N / 2;
    static const char16_t* Take(const u32* at) { return reinterpret_cast<const char16_t*>(at); }
    static void Put(u32* at, const char16_t* text) { StrCopyW(reinterpret_cast<char16_t*>(at), text, N); }
};

template <typename T, u32 N>
struct MsgList {
    static_assert(N * sizeof(T) % 4 == 0);
    using Arg = std::span<const T>;
    static constexpr std::array Codes{MsgFieldCode(MsgType::Count, std::countr_zero(sizeof(T)), N),
                                      MsgFieldCode(MsgType::Data, 0, 0)};
    static constexpr u32 Size = 1 + N * sizeof(T) / 4;
    static Arg Take(const u32* at) { return {reinterpret_cast<const T*>(at + 1), *at}; }
    static void Put(u32* at, Arg list) {
        ASSERT(list.size() <= N);
        *at = u32(list.size());
        std::copy(list.begin(), list.end(), reinterpret_cast<T*>(at + 1));
    }
};
template <typename T, u32 N>
struct MsgCutList : MsgList<T, N> {     // what is too much is not sent
    static void Put(u32* at, std::span<const T> list) {
        MsgList<T, N>::Put(at, list.first(std::min<size_t>(list.size(), N)));
    }
};

// Fields one behind the other.
template <typename... T>
struct MsgSequence {
    using Args = std::tuple<typename MsgField<T>::Arg...>;
    static constexpr u32 Size = (MsgField<T>::Size + ... + 0);

    static constexpr auto Codes = [] {
        std::array<u32, (MsgField<T>::Codes.size() + ... + 0)> all{};
        [[maybe_unused]] auto at = all.begin();
        ((at = std::copy(MsgField<T>::Codes.begin(), MsgField<T>::Codes.end(), at)), ...);
        return all;
    }();

    static Args Take([[maybe_unused]] const u32* at) {
        return Args{MsgField<T>::Take(std::exchange(at, at + MsgField<T>::Size))...};
    }
    static void Put([[maybe_unused]] u32* at, const typename MsgField<T>::Arg&... values) {
        (MsgField<T>::Put(std::exchange(at, at + MsgField<T>::Size), values), ...);
    }
};

// The last field of its message: fields that are repeated.
//     for (auto [id, count] : rows)
template <typename... T>
class MsgRowList {
public:
    using Row = MsgSequence<T...>;
    class Iterator {
    public:
        explicit Iterator(const u32* at) : m_at(at) {}
        auto operator*() const { return Row::Take(m_at); }
        Iterator& operator++() { return m_at += Row::Size, *this; }
        bool operator==(const Iterator&) const = default;

    private:
        const u32* m_at;
    };

    explicit MsgRowList(const u32* countAndRows) : m_at(countAndRows) {}
    u32  Count() const { return *m_at; }
    auto operator[](u32 i) const { return Row::Take(m_at + 1 + i * Row::Size); }
    Iterator begin() const { return Iterator(m_at + 1); }
    Iterator end() const { return Iterator(m_at + 1 + Count() * Row::Size); }
    std::span<const u32> Words() const { return {m_at, 1 + Count() * Row::Size}; }

private:
    const u32* m_at;
};
template <u32 N, typename... T>
struct MsgRows {
    using Arg = MsgRowList<T...>;
    static constexpr auto Codes = [] {
        std::array<u32, 1 + MsgSequence<T...>::Codes.size()> all{MsgFieldCode(MsgType::Rows, 0, N)};
        std::copy(MsgSequence<T...>::Codes.begin(), MsgSequence<T...>::Codes.end(), all.begin() + 1);
        return all;
    }();
    static constexpr u32 Size = 1 + N * MsgSequence<T...>::Size;
    static Arg Take(const u32* at) { return Arg(at); }
    static void Put(u32* at, const Arg& rows) {
        ASSERT(rows.Count() <= N);
        std::ranges::copy(rows.Words(), at);
    }
};

template <u32 Code, typename... T>
struct MsgDescription {
    static constexpr auto Words = [] {
        std::array<u32, 1 + MsgSequence<T...>::Codes.size()> all{Code};
        std::copy(MsgSequence<T...>::Codes.begin(), MsgSequence<T...>::Codes.end(), all.begin() + 1);
        return all;
    }();
    static constexpr MsgFormat Format{Words.data(), u32(Words.size())};
};

template <u32 Code, typename... T>
class MsgIn : MsgDescription<Code, T...> {
    struct User {                       // converts to the pointer that the handler takes
        void* word;
        template <typename Word>
        operator Word*() const { return static_cast<Word*>(word); }
    };

    template <auto Handler>
    static bool Call(const u32* record, void* user) {
        return std::apply([=](const auto&... values) {
            auto call = [&] {
                if constexpr (std::is_invocable_v<decltype(Handler), typename MsgField<T>::Arg...>)
                    return Handler(values...);
                else
                    return Handler(User{user}, values...);
            };
            if constexpr (std::is_void_v<decltype(call())>)
                return call(), true;
            else
                return call();
        }, MsgSequence<T...>::Take(record + 1));
    }
    static bool Skip(const u32*, void*) { return true; }

public:
    template <auto Handler>
    static constexpr MsgRecvEntry To{MsgIn::Format, Call<Handler>};
    constexpr operator MsgRecvEntry() const { return {MsgIn::Format, Skip}; }
};

template <u32 Code, typename... T>
class MsgOut : MsgDescription<Code, T...> {
public:
    static constexpr u32 MsgCode = Code;
    constexpr operator MsgSendEntry() const { return {MsgOut::Format}; }
    static auto Take(const u32* record) { return MsgSequence<T...>::Take(record + 1); }     // for the other end

    void Send(MsgConn* connection, typename MsgField<T>::Arg... values) const {
        u32 record[1 + MsgSequence<T...>::Size];
        record[0] = Code;
        MsgSequence<T...>::Put(record + 1, values...);
        MsgConnSend(connection, sizeof record, record);
        explicit_bzero(record, sizeof record);          // it may have held a token or a card's number
    }
};

// The same over whatever connection there is. Without one the message is dropped.
template <MsgConn* (*Connection)(), u32 Code, typename... T>
class MsgOutOver : public MsgOut<Code, T...> {
public:
    void operator()(typename MsgField<T>::Arg... values) const {
        if (MsgConn* connection = Connection())
            this->Send(connection, values...);
    }
};
