#pragma once
#include "Base/rtl/MapPoint.h"
#include "Base/rtl/Str.h"
#include "Net/Msg/MsgConn.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <tuple>

// Typed messages. A message is declared with its code and the types of its fields. The compiler derives the description
// from them, and checks the handler and the arguments of every call against it.
//
//     inline constexpr MsgOut<7, u32, MsgText<20>> AuthDeleteCharacter;
//     AuthDeleteCharacter.Send(connection, serial, name);
//
//     constexpr MsgRecvEntry Receive[] = {
//         MsgIn<MSG_MORALE, MsgWord, u32>::To<CharCliMoraleSet>,       // calls CharCliMoraleSet(u32 agent, u32 morale)
//         MsgIn<72, MsgWord, u8>(),                                    // is ignored
//     };
//
// Handlers get numbers as u32 and f32. Strings, lists and rows are part of the record, so they are only valid during
// the call. If a handler has a pointer as an additional first parameter, it gets the `user` argument of MsgConnReceive.
// A handler can return false to close the connection.

using MsgPair = Vec2;
using MsgTriple = Vec3;
using MsgPoint = MapPoint;               // its plane has 2 bytes

// Reads and writes a field of type T in a record, where it takes up `WordCount` u32 values. `Arg` is the type of its
// argument in handlers and calls.
template <typename T>
struct MsgField : T {};

template <u32 Code, typename T = u32>
struct MsgNumber {
    using Arg = T;
    static constexpr std::array Codes{Code};
    static constexpr u32 WordCount = 1;
    static T Read(const u32* words) { return std::bit_cast<T>(*words); }
    static void Write(u32* words, T value) { *words = std::bit_cast<u32>(value); }
};
template <> struct MsgField<u8> : MsgNumber<MsgFieldCode(MsgType::Integer, 0, 1)> {};
template <> struct MsgField<u16> : MsgNumber<MsgFieldCode(MsgType::Integer, 0, 2)> {};
template <> struct MsgField<u32> : MsgNumber<MsgFieldCode(MsgType::Integer, 0, 4)> {};
template <> struct MsgField<f32> : MsgNumber<MsgFieldCode(MsgType::Word, 0, 0), f32> {};
using MsgWord = MsgNumber<MsgFieldCode(MsgType::Word, 1, 0)>;           // usually an agent
using MsgWord5 = MsgNumber<MsgFieldCode(MsgType::Word, 5, 0)>;
using MsgFloatBits = MsgNumber<MsgFieldCode(MsgType::Integer, 2, 4), f32>;      // its code differs from u32 for logs

// A field that has the same bytes in the record as on the network.
template <typename T, u32 Code>
struct MsgRawField {
    using Arg = const T&;
    static constexpr std::array Codes{Code};
    static constexpr u32 WordCount = sizeof(T) / 4;
    static const T& Read(const u32* words) { return *reinterpret_cast<const T*>(words); }
    static void Write(u32* words, const T& value) { std::memcpy(words, &value, sizeof value); }
};
template <> struct MsgField<MsgPair> : MsgRawField<MsgPair, MsgFieldCode(MsgType::TwoWords, 1, 0)> {};
template <> struct MsgField<MsgTriple> : MsgRawField<MsgTriple, MsgFieldCode(MsgType::ThreeWords, 0, 0)> {};
template <typename T>
using MsgBlobOf = MsgRawField<T, MsgFieldCode(MsgType::Blob, 0, sizeof(T))>;
template <u32 N>
using MsgBlob = MsgBlobOf<u8[N]>;
template <u32 N>
using MsgBlob9 = MsgRawField<u8[N], MsgFieldCode(MsgType::Blob9, 0, N)>;
template <> struct MsgField<u64> : MsgBlob<8> {
    using Arg = u64;
    static u64 Read(const u32* words) { return words[0] | u64(words[1]) << 32; }
};

template <typename Plane>
struct MsgPointWithPlane {
    using Arg = MsgPoint;
    static constexpr std::array Codes{MsgField<MsgPair>::Codes[0], MsgField<Plane>::Codes[0]};
    static constexpr u32 WordCount = 3;
    static MsgPoint Read(const u32* words) {
        return {std::bit_cast<f32>(words[0]), std::bit_cast<f32>(words[1]), words[2]};
    }
    static void Write(u32* words, const MsgPoint& point) { std::memcpy(words, &point, WordCount * 4); }
};
template <> struct MsgField<MsgPoint> : MsgPointWithPlane<u16> {};
using MsgPoint32 = MsgPointWithPlane<u32>;

template <u32 N>
struct MsgText {                        // N includes the terminator; longer text is truncated when it is sent
    using Arg = const char16_t*;
    static constexpr std::array Codes{MsgFieldCode(MsgType::Text, 1, N)};
    static constexpr u32 WordCount = N / 2;
    static const char16_t* Read(const u32* words) { return reinterpret_cast<const char16_t*>(words); }
    static void Write(u32* words, const char16_t* text) { StrCopyW(reinterpret_cast<char16_t*>(words), text, N); }
};

template <typename T, u32 N>
struct MsgList {
    static_assert(N * sizeof(T) % 4 == 0);
    using Arg = std::span<const T>;
    static constexpr std::array Codes{MsgFieldCode(MsgType::Count, std::countr_zero(sizeof(T)), N),
                                      MsgFieldCode(MsgType::Data, 0, 0)};
    static constexpr u32 WordCount = 1 + N * sizeof(T) / 4;
    static Arg Read(const u32* words) { return {reinterpret_cast<const T*>(words + 1), *words}; }
    static void Write(u32* words, Arg list) {
        ASSERT(list.size() <= N);
        *words = u32(list.size());
        std::copy(list.begin(), list.end(), reinterpret_cast<T*>(words + 1));
    }
};
template <typename T, u32 N>
struct MsgTruncatedList : MsgList<T, N> {       // longer lists are truncated when they are sent
    static void Write(u32* words, std::span<const T> list) {
        MsgList<T, N>::Write(words, list.first(std::min<size_t>(list.size(), N)));
    }
};

// Several fields, one after the other.
template <typename... T>
struct MsgSequence {
    using Args = std::tuple<typename MsgField<T>::Arg...>;
    static constexpr u32 WordCount = (MsgField<T>::WordCount + ... + 0);

    static constexpr auto Codes = [] {
        std::array<u32, (MsgField<T>::Codes.size() + ... + 0)> codes{};
        [[maybe_unused]] auto next = codes.begin();
        ((next = std::copy(MsgField<T>::Codes.begin(), MsgField<T>::Codes.end(), next)), ...);
        return codes;
    }();

    // Each field moves `words` on to the next one. The braces guarantee that the fields are read in order.
    static Args Read([[maybe_unused]] const u32* words) {
        return Args{MsgField<T>::Read(std::exchange(words, words + MsgField<T>::WordCount))...};
    }
    static void Write([[maybe_unused]] u32* words, const typename MsgField<T>::Arg&... values) {
        (MsgField<T>::Write(std::exchange(words, words + MsgField<T>::WordCount), values), ...);
    }
};

// The rows at the end of a message, which all have the same fields:
//     for (auto [id, count] : rows)
template <typename... T>
class MsgRowList {
public:
    using Row = MsgSequence<T...>;
    class Iterator {
    public:
        explicit Iterator(const u32* row) : m_row(row) {}
        auto operator*() const { return Row::Read(m_row); }
        Iterator& operator++() {
            m_row += Row::WordCount;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        const u32* m_row;
    };

    explicit MsgRowList(const u32* countAndRows) : m_countAndRows(countAndRows) {}
    u32  Count() const { return *m_countAndRows; }
    auto operator[](u32 i) const { return Row::Read(m_countAndRows + 1 + i * Row::WordCount); }
    Iterator begin() const { return Iterator(m_countAndRows + 1); }
    Iterator end() const { return Iterator(m_countAndRows + 1 + Count() * Row::WordCount); }
    // Returns the count and the rows, as they are in the record.
    std::span<const u32> Words() const { return {m_countAndRows, 1 + Count() * Row::WordCount}; }

private:
    const u32* m_countAndRows;
};
template <u32 N, typename... T>
struct MsgRows {
    using Arg = MsgRowList<T...>;
    static constexpr auto Codes = [] {
        std::array<u32, 1 + MsgSequence<T...>::Codes.size()> codes{MsgFieldCode(MsgType::Rows, 0, N)};
        std::copy(MsgSequence<T...>::Codes.begin(), MsgSequence<T...>::Codes.end(), codes.begin() + 1);
        return codes;
    }();
    static constexpr u32 WordCount = 1 + N * MsgSequence<T...>::WordCount;
    static Arg Read(const u32* words) { return Arg(words); }
    static void Write(u32* words, const Arg& rows) {
        ASSERT(rows.Count() <= N);
        std::ranges::copy(rows.Words(), words);
    }
};

template <u32 Code, typename... T>
struct MsgDescription {
    static constexpr auto Words = [] {
        std::array<u32, 1 + MsgSequence<T...>::Codes.size()> words{Code};
        std::copy(MsgSequence<T...>::Codes.begin(), MsgSequence<T...>::Codes.end(), words.begin() + 1);
        return words;
    }();
    static constexpr MsgFormat Format{Words.data(), u32(Words.size())};
};

template <u32 Code, typename... T>
class MsgIn : MsgDescription<Code, T...> {
    struct User {                       // converts to the type of pointer that the handler expects
        void* pointer;
        template <typename Target>
        operator Target*() const { return static_cast<Target*>(pointer); }
    };

    // Calls the function and returns its result. Functions that return nothing always succeed.
    static bool Succeeds(auto function) {
        if constexpr (std::is_void_v<decltype(function())>) {
            function();
            return true;
        } else {
            return function();
        }
    }

    // Calls the handler with the message's fields, and with `user` before them if it has a parameter for that.
    template <auto Handler>
    static auto CallHandler(void* user, const auto&... fields) {
        constexpr bool takesUser = !std::is_invocable_v<decltype(Handler), typename MsgField<T>::Arg...>;
        if constexpr (takesUser)
            return Handler(User{user}, fields...);
        else
            return Handler(fields...);
    }

    // Reads the fields from the record and passes them to the handler.
    template <auto Handler>
    static bool Call(const u32* record, void* user) {
        const auto fields = MsgSequence<T...>::Read(record + 1);         // after the message's code
        const auto callHandler = [&](const auto&... field) { return CallHandler<Handler>(user, field...); };
        return Succeeds([&] { return std::apply(callHandler, fields); });
    }
    static bool Ignore(const u32*, void*) { return true; }

public:
    template <auto Handler>
    static constexpr MsgRecvEntry To{MsgIn::Format, Call<Handler>};
    constexpr operator MsgRecvEntry() const { return {MsgIn::Format, Ignore}; }
};

template <u32 Code, typename... T>
class MsgOut : MsgDescription<Code, T...> {
public:
    static constexpr u32 MsgCode = Code;
    constexpr operator MsgSendEntry() const { return {MsgOut::Format}; }
    static auto Take(const u32* record) { return MsgSequence<T...>::Read(record + 1); }     // for the receiving end

    void Send(MsgConn* connection, typename MsgField<T>::Arg... values) const {
        u32 record[1 + MsgSequence<T...>::WordCount];
        record[0] = Code;
        MsgSequence<T...>::Write(record + 1, values...);
        MsgConnSend(connection, sizeof record, record);
        explicit_bzero(record, sizeof record);          // it may contain a token or a credit card number
    }
};

// A message that is sent by calling it like a function, with its fields as arguments. It uses the connection that
// `GetConnection` returns, or is discarded if there is none.
template <MsgConn* (*GetConnection)(), u32 Code, typename... T>
class MsgOutVia : public MsgOut<Code, T...> {
public:
    void operator()(typename MsgField<T>::Arg... values) const {
        if (MsgConn* connection = GetConnection())
            this->Send(connection, values...);
    }
};
