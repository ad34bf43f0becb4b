/*
 * Exercises the helper against the real system: the loopback interface, the name service and a
 * port that is already taken. Buffers and addresses are reused between calls on purpose, so that a
 * failing call that stored something would show up in a later check. The handler and the verbosity
 * level belong to the whole process, so the test that changes them puts them back.
 */
#include "workstation/streaming/server/skyvel_helper.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "workstation/streaming/testing/clients_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(SkyvelHelper, WritesTimecodesWithinTheBuffer) {
  char text[32];
  SkyvelHelper::TimecodeStringify(0x01020304, 5, text, sizeof(text));
  EXPECT_STREQ(text, "01:02:03:04.5");
  // Six bytes hold five characters and the zero, so the text ends after the minutes, 0x0B or 11.
  SkyvelHelper::TimecodeStringify(0x0A0B0C0D, 12, text, 6);
  EXPECT_STREQ(text, "10:11");
}

TEST(SkyvelHelper, ConvertsOnlyDottedAddresses) {
  uint32_t address = 0;
  EXPECT_EQ(SkyvelHelper::IPAddress_StringToLong("10.0.0.1", &address), 0x0100000A);
  // 4294967306 is 2^32 + 10 and would pass for 10 if it wrapped around at 32 bits.
  for (const char* wrong : {"10.0.0.256", "10.0.1", "10.0.0.1.2", "10..0.1", "10.0.-1.1", "studio",
                            "10.0.0.1x", "4294967306.0.0.1", ""}) {
    EXPECT_EQ(SkyvelHelper::IPAddress_StringToLong(wrong, &address), -1) << wrong;
  }
  char text[SkyvelHelper::kAddressTextSize];
  // The address is still the one from the first call, as no failure above stored anything.
  EXPECT_EQ(SkyvelHelper::IPAddress_LongToString(address, text), 8);
  EXPECT_STREQ(text, "10.0.0.1");

  in_addr record{};
  EXPECT_EQ(SkyvelHelper::IPAddress_StringToAddr("127.0.0.1", &record), 0);
  EXPECT_EQ(SkyvelHelper::IPAddress_StringToAddr("studio", &record), -1);
  // The failed lookup of "studio" has left the earlier result alone.
  EXPECT_EQ(record.s_addr, htonl(INADDR_LOOPBACK));
  EXPECT_EQ(SkyvelHelper::IPAddress_StringToAddr("", &record), 0);
  EXPECT_EQ(record.s_addr, INADDR_NONE);
}

TEST(SkyvelHelper, ListsLoopbackLastAndNoMoreThanFit) {
  uint32_t addresses[256] = {};
  ASSERT_EQ(SkyvelHelper::GetLocalIPAddresses(addresses, 0), 0);
  const int count = SkyvelHelper::GetLocalIPAddresses(addresses, 256);
  ASSERT_GE(count, 1);
  // The lowest byte is the first dotted number, and 127 there means loopback.
  const auto is_outside = [](uint32_t address) { return (address & 255) != 127; };
  EXPECT_THAT(addresses, testing::Contains(htonl(INADDR_LOOPBACK)));
  EXPECT_TRUE(std::is_partitioned(addresses, addresses + count, is_outside));
}

TEST(SkyvelHelper, NamesErrors) {
  const std::pair<int, const char*> cases[] = {{10013, "WSAEACCES"},     {10061, "WSAECONNREFUSED"},
                                               {10071, "WSAEREMOTE"},    {10110, "WSA_E_NO_MORE"},
                                               {10072, "Unknown error"}, {0, "Unknown error"}};
  for (const auto& [code, expected] : cases) {
    char name[SkyvelHelper::kErrorNameSize];
    SkyvelHelper::GetSocketError(code, name);
    EXPECT_STREQ(name, expected);
  }
}

TEST(SkyvelHelper, TracesFailuresUpToTheVerbosityLevel) {
  // Static, because the handler is a plain function pointer and its lambda can't capture anything.
  static std::vector<std::pair<int, std::string>> traced;
  traced.clear();
  SkyvelHelper::SetErrorMsgHandlerFunc(
      [](int level, char* text) { traced.emplace_back(level, text); });
  const ReservedPort taken(true);
  const int open_files = CountOwn("fd");
  // The same failure happens at both levels, but only level 3 lets its message through, hence the
  // single entry below. Ending with 2 restores the default.
  for (const int level : {3, 2}) {
    SkyvelHelper::UserVerbosityLevel = level;
    EXPECT_EQ(SkyvelHelper::CreateSocketForBroadcasting(htonl(INADDR_LOOPBACK), taken.number()),
              SkyvelHelper::kInvalidSocket);
    EXPECT_EQ(SkyvelHelper::Broadcast(SkyvelHelper::kInvalidSocket, taken.number(), "x", 1), 0);
  }
  SkyvelHelper::SetErrorMsgHandlerFunc(nullptr);
  EXPECT_THAT(traced, ElementsAre(Pair(3, "Socket error 10048: WSAEADDRINUSE")));
  // An equal count shows that the sockets that couldn't be bound were closed.
  EXPECT_EQ(CountOwn("fd"), open_files);
}

}  // namespace
