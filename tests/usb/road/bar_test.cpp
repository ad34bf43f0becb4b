/*
 * Runs a simulated bar of three imagers through capture, unplugging and file storage. The
 * fixture's constructor starts the scene, so a test begins with the bar already in play and opens
 * it through HeldCamera or GroupedCameras. Order then changes the simulated device from outside,
 * and the tests poll with Eventually because the library notices such a change some time later.
 * Results are compared with the bench's own view of registers and storage bytes.
 */
#include <set>
#include <thread>

#include "camera-library/core/toolkit/serializer.h"
#include "tests/usb/testing/usb_bench.h"

namespace {

class UsbBar : public UsbBench {
 protected:
  static constexpr std::uint32_t kBar = 160001;  // of the scene "bar"

  UsbBar() { Play(ShippedScene("bar")); }

  // LoadFile has to run first, because its result gives the buffer its size; ReadData then fills
  // exactly that many bytes.
  static sim::Bytes Load(const HeldCamera& bar, const char* name) {
    Core::cSerializer file;
    sim::Bytes content(bar->LoadFile(name, file));
    file.ReadData(content.data(), content.size());
    return content;
  }

  const sim::Bytes& FactoryCalibration() const { return scene_.cameras[0].stored_file; }
};

TEST_F(UsbBar, ItsThreeImagersHaveNumbersOfTheirOwnAndFormGroups) {
  GroupedCameras cameras(scene_, 120);
  // The spots of this scene never touch, so the bar's own precision mode finds them all.
  EXPECT_EQ(cameras.ExpectTrueGroups(20, 0.1).size(), 20u);
  std::set<int> numbers;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(cameras[i]->Name(), std::string("Merlin:Ondrel 160001") + "abc"[i]);
    numbers.insert(cameras[i]->CameraID());
  }
  // Two imagers with the same number would shrink the set to two entries and fail here.
  EXPECT_EQ(numbers, (std::set{1, 2, 3}));
  EXPECT_EQ(Register(kBar, 33), 5225);  // 120 a second

  Order("unplug", kBar);
  EXPECT_TRUE(Eventually([] { return Vistrel::CameraList().Count() == 0; }));
}

TEST_F(UsbBar, WhoeverHoldsOneOfItsImagersKeepsTheWholeBar) {
  const HeldCamera imager(scene_.cameras[2].serial);
  Order("unplug", kBar);
  ASSERT_TRUE(Eventually([] { return Vistrel::CameraList().Count() == 0; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(500));  // in which unheld ones are freed
  EXPECT_NE(imager->DevicePath(), "") << "only the bar knows it";
}

TEST_F(UsbBar, AFileSavedBesideALegacyCalibrationLeavesItUnchangedInAnArchive) {
  const sim::Bytes notes = RandomBytes(700);
  {
    const HeldCamera bar(kBar);
    ASSERT_GT(FactoryCalibration().size(), 100u);
    EXPECT_EQ(Load(bar, "calibration.cal"), FactoryCalibration());
    EXPECT_TRUE(bar->SaveFile("notes.bin", notes));
    EXPECT_EQ(Load(bar, "notes.bin"), notes);
  }
  const sim::Bytes storage = devices_->StorageOf(kBar);
  // Bytes 4 to 7 of the storage hold the archive's length and the archive itself starts at byte 8,
  // so a length of 700 would cover bytes 8 to 707.
  WriteFile("stored.zip", Bytes(storage).subspan(8, sim::Read32(storage, 4)));
  ASSERT_EQ(std::system("unzip -tqq stored.zip && unzip -q stored.zip"), 0);
  EXPECT_EQ(ReadFile("calibration.cal"), FactoryCalibration());
  EXPECT_EQ(ReadFile("notes.bin"), notes);

  Order("unplug", kBar);
  ASSERT_TRUE(Eventually([] { return !IsListed(kBar); }));
  Order("plug", kBar);
  // After replugging, the calibration must still load under its old name from the storage that the
  // save has rewritten.
  EXPECT_EQ(Load(HeldCamera(kBar), "calibration.cal"), FactoryCalibration());
}

TEST_F(UsbBar, ASaveThatFailsLeavesTheStorageAsItWas) {
  const HeldCamera bar(kBar);
  const sim::Bytes before = devices_->StorageOf(kBar);
  EXPECT_FALSE(bar->SaveFile("large.bin", RandomBytes(6000)));
  // Whatever had been queued would have been written before this is read.
  EXPECT_EQ(Load(bar, "calibration.cal"), FactoryCalibration());
  EXPECT_EQ(devices_->StorageOf(kBar), before);

  Order("unplug", kBar, "2");  // after two chunks have been read
  EXPECT_FALSE(bar->SaveFile("small.bin", RandomBytes(10)));
  EXPECT_EQ(devices_->StorageOf(kBar), before);
}

}  // namespace
