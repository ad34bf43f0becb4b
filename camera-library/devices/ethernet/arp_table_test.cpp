#include "camera-library/devices/ethernet/arp_table.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

namespace {

constexpr MacAddress kFirst{0, 1, 2, 3, 4, 0xa1};
constexpr MacAddress kSecond{0, 1, 2, 3, 4, 0xb2};

NetworkAdapter Adapter(int last_octet, int last_mask_octet = 0) {
  NetworkAdapter adapter;
  adapter.interface_name = "eth0";
  adapter.address = {{10, 0, 7, static_cast<std::uint8_t>(last_octet)}};
  adapter.subnet_mask = {{255, 255, 255, static_cast<std::uint8_t>(last_mask_octet)}};
  return adapter;
}

class AddressTable : public testing::Test {
 protected:
  ~AddressTable() override { std::remove(path_.c_str()); }

  void WriteNeighbours(const std::string& rows) {
    std::ofstream(path_) << "IP address       HW type     Flags       HW address            Mask   "
                            "  Device\n"
                         << rows;
  }
  cAddressTable Table(const NetworkAdapter& adapter) {
    return cAddressTable(adapter, cARPManager("eth0", path_));
  }

  const std::string path_ = testing::TempDir() + "neighbours-" +
                            testing::UnitTest::GetInstance()->current_test_info()->name();
};

std::string Choice(cAddressTable& table, const MacAddress& device) {
  const auto address = table.ChooseAddress(device);
  return address ? address->Text() : "none";
}

TEST_F(AddressTable, GivesEveryDeviceItsOwnAddressForGood) {
  cAddressTable table = Table(Adapter(4));  // without a table of neighbours
  EXPECT_EQ(Choice(table, kFirst), "10.0.7.5");
  EXPECT_EQ(Choice(table, kSecond), "10.0.7.6");
  EXPECT_EQ(Choice(table, kFirst), "10.0.7.5");
}

TEST_F(AddressTable, AvoidsAddressesThatAnswer) {
  WriteNeighbours(
      "10.0.7.4   0x1  0x2  00:01:02:03:04:99  *  eth0\n"
      "10.0.7.5   0x1  0x0  00:00:00:00:00:00  *  eth0\n"  // nobody answered there
      "10.0.7.6   0x1  0x2  00:01:02:03:04:98  *  eth1\n"  // another network
      "10.0.9.7   0x1  0x2  00:01:02:03:04:97  *  eth0\n"  // another subnet
      "nonsense\n");
  cAddressTable table = Table(Adapter(1));
  EXPECT_EQ(Choice(table, kFirst), "10.0.7.5");
  EXPECT_EQ(Choice(table, kSecond), "10.0.7.6");
  EXPECT_EQ(Choice(table, {1}), "10.0.7.7");
}

TEST_F(AddressTable, AKnownDeviceGetsItsOldAddressUnlessAnotherHasIt) {
  WriteNeighbours("10.0.7.77  0x1  0x2  00:01:02:03:04:A1  *  eth0\n");
  cAddressTable table = Table(Adapter(1));
  EXPECT_EQ(Choice(table, kFirst), "10.0.7.77");

  WriteNeighbours("10.0.7.77  0x1  0x2  00:01:02:03:04:b2  *  eth0\n");
  EXPECT_EQ(Choice(table, kSecond), "10.0.7.4");

  WriteNeighbours("10.0.7.2  0x1  0x2  00:01:02:03:04:a1  *  eth0\n");
  cAddressTable later = Table(Adapter(1));
  EXPECT_EQ(Choice(later, kFirst), "10.0.7.4") << "low addresses are kept free of devices";
}

TEST_F(AddressTable, StaysInsideASmallSubnetAndEndsWithIt) {
  cAddressTable table = Table(Adapter(0xC1, 0xFC));  // 10.0.7.192 to 10.0.7.195
  EXPECT_EQ(Choice(table, kFirst), "10.0.7.194");
  EXPECT_EQ(Choice(table, kSecond), "none");
  EXPECT_EQ(Choice(table, kFirst), "10.0.7.194");
}

}  // namespace
