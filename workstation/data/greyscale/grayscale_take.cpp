/*
 * Turns the cameras and image sets of a greyscale take into the bytes of a .grs file and back. The
 * camera table is two slot lists followed by arrays with one entry per slot, and Load must read
 * them in the order in which Store writes them, since nothing in the file names them. A take has
 * its sets in memory or in a recording whose head is such a table; LoadSets turns the second kind
 * into the first. ReadGrayscaleTakeHeader has to run before ReadGrayscaleTakeBody, whose layout
 * depends on archive.version.
 */
#include "workstation/data/greyscale/grayscale_take.h"

#include <algorithm>
#include <utility>

#include "workstation/base/mocap_archive.h"

namespace {

constexpr int kMaxSlots = CGrayscaleFrameSet::kMaxSlots;
// How compressed frames are stored from version 2 on; see Vistrel::CompressedFrame.
constexpr int kFrameRecordVersion = 2;

[[noreturn]] void ThrowTooManyCameras(const CArchive& archive) {
  throw ArchiveDataError("\"" + archive.GetFilePath() +
                         "\" is damaged: it has more cameras than there can be.");
}

void StoreSlotList(CArchive& archive, const std::vector<int>& slots) {
  archive.WriteCount(slots.size());
  for (const int slot : slots) archive.Write<int32_t>(slot);
}

std::vector<int> LoadSlotList(CArchive& archive) {
  std::vector<int> slots;
  for (size_t left = archive.ReadCount(sizeof(int32_t)); left > 0; --left) {
    const auto slot = archive.Read<int32_t>();
    // Slots serve as indices, so one too high refuses the whole file, while a negative one is just
    // dropped: 3, -1, 1 loads as 3, 1.
    if (slot >= kMaxSlots) ThrowTooManyCameras(archive);
    if (slot >= 0) slots.push_back(slot);  // Negative ones stand for nothing.
  }
  return slots;
}

// Calls load(camera, slot) for every entry of one of the arrays that files keep by slot.
template <typename Load>
void LoadBySlot(CArchive& archive, std::vector<GrayscaleCamera>& slots, size_t entry_size,
                Load&& load) {
  const size_t count = archive.ReadCount(entry_size);
  // The count is checked before the resize, so a damaged one can't ask for a huge table. The
  // arrays may differ in length: the table grows to the longest, and what a shorter one lacks
  // keeps its default.
  if (count > kMaxSlots) ThrowTooManyCameras(archive);
  if (count > slots.size()) slots.resize(count);
  for (size_t slot = 0; slot < count; ++slot) load(slots[slot], static_cast<int>(slot));
}

void StoreCalibration(CArchive& archive, const GrayscaleCamera& camera) {
  archive.Write<int32_t>(camera.calibration ? 1 : 0);
  if (!camera.calibration) return;
  // The calibration travels inside a whole camera record, whose other fields stay at their
  // defaults; LoadCalibration takes back nothing but calib_result.
  CCameraBase record;
  record.ApplyCalibResult(*camera.calibration);
  record.Serialize(archive);
}

void LoadCalibration(CArchive& archive, GrayscaleCamera& camera) {
  if (archive.Read<int32_t>() == 0) return;
  CCameraBase record;
  record.Serialize(archive);
  camera.calibration = record.calib_result;
}

void StoreDecoder(CArchive& archive, const GrayscaleCamera& camera) {
  const auto model = camera.decoder ? camera.decoder->GetModel() : DecoderCamera::Model();
  archive.Write<int32_t>(model.revision);
  // Revision 0 ends the entry, and LoadDecoder then leaves the decoder null.
  if (model.revision == 0) return;
  archive.Write<int32_t>(model.serial);
  archive.Write<int32_t>(model.width);
  archive.Write<int32_t>(model.height);
}

void LoadDecoder(CArchive& archive, GrayscaleCamera& camera, int slot) {
  DecoderCamera::Model model;
  model.revision = archive.Read<int32_t>();
  if (model.revision == 0) return;
  model.serial = archive.Read<int32_t>();
  model.width = archive.Read<int32_t>();
  model.height = archive.Read<int32_t>();
  camera.decoder = std::make_shared<const DecoderCamera>(slot, model);
}

}  // namespace

const GrayscaleCamera* GrayscaleCameraTable::Find(int slot) const {
  // The pointer leads into `slots` and is lost once that is resized or loaded anew.
  return slot >= 0 && slot < static_cast<int>(slots.size()) ? &slots[slot] : nullptr;
}

int GrayscaleCameraTable::GetLongestFrameInterval() const {
  // An empty or freshly loaded table gives 1; intervals of 4 and 1 give 4.
  int longest = 1;
  for (const GrayscaleCamera& camera : slots) longest = std::max(longest, camera.frame_interval);
  return longest;
}

void GrayscaleCameraTable::Store(CArchive& archive) const {
  StoreSlotList(archive, shown);
  StoreSlotList(archive, recorded);
  archive.WriteCount(slots.size());
  for (const GrayscaleCamera& camera : slots) archive.Write<uint32_t>(camera.id);
  archive.WriteCount(slots.size());
  for (const GrayscaleCamera& camera : slots) {
    archive.Write<int32_t>(camera.image_width);
    archive.Write<int32_t>(camera.image_height);
  }
  archive.WriteCount(slots.size());
  for (const GrayscaleCamera& camera : slots) archive.Write<int32_t>(camera.image_divisor);
  archive.WriteCount(slots.size());
  for (const GrayscaleCamera& camera : slots) StoreCalibration(archive, camera);
  archive.WriteCount(slots.size());
  for (const GrayscaleCamera& camera : slots) StoreDecoder(archive, camera);
}

void GrayscaleCameraTable::Load(CMoCapArchive& archive) {
  shown = LoadSlotList(archive);
  recorded = LoadSlotList(archive);
  // LoadBySlot only grows the table and sets one field at a time, so cameras left from before
  // would show through.
  slots.clear();
  LoadBySlot(archive, slots, 4,
             [&](GrayscaleCamera& camera, int) { camera.id = archive.Read<uint32_t>(); });
  LoadBySlot(archive, slots, 8, [&](GrayscaleCamera& camera, int) {
    camera.image_width = archive.Read<int32_t>();
    camera.image_height = archive.Read<int32_t>();
  });
  LoadBySlot(archive, slots, 4, [&](GrayscaleCamera& camera, int) {
    camera.image_divisor = std::max(archive.Read<int32_t>(), 1);
  });
  // 4 bytes is the least an entry takes, its flag alone; a camera record follows only when the
  // flag is set.
  LoadBySlot(archive, slots, 4,
             [&](GrayscaleCamera& camera, int) { LoadCalibration(archive, camera); });
  // The table of version 1 ends here, which leaves each decoder null.
  if (archive.version < 2) return;
  LoadBySlot(archive, slots, 4,
             [&](GrayscaleCamera& camera, int slot) { LoadDecoder(archive, camera, slot); });
}

int GrayscaleTakeBody::GetSetCount() const {
  return recording != nullptr ? recording->GetRecordCount() : static_cast<int>(sets.size());
}

void GrayscaleTakeBody::Store(CArchive& archive) const {
  // The count stands in front of the cameras, where ReadGrayscaleSetCount looks for it right
  // behind the header.
  archive.WriteCount(GetSetCount());
  cameras.Store(archive);
  archive.Write<int32_t>(kFrameRecordVersion);
  if (recording != nullptr) {
    recording->CopyTo(archive);
  } else {
    for (const Set& set : sets) set->Store(archive, cameras.shown, 0);
  }
}

GrayscaleTakeBody GrayscaleTakeBody::LoadSets() const {
  GrayscaleTakeBody take = *this;
  if (recording == nullptr) return take;
  take.recording = nullptr;
  recording->ForEachRecord([&](CRecordingFile::Bytes record) {
    CMoCapArchive archive(record, recording->GetPath());
    // A record is a bare set with no header to read the version from, so it is set by hand; the
    // same goes for the head in Of.
    archive.version = GrayscaleTakeHeader::kVersion;
    auto set = std::make_shared<CGrayscaleFrameSet>();
    set->Load(archive, kFrameRecordVersion);
    take.sets.push_back(std::move(set));
  });
  return take;
}

GrayscaleTakeBody GrayscaleTakeBody::Of(std::shared_ptr<CRecordingFile> recording) {
  CMoCapArchive head(recording->GetHead(), recording->GetPath());
  head.version = GrayscaleTakeHeader::kVersion;
  GrayscaleTakeBody take;
  take.cameras.Load(head);
  take.recording = std::move(recording);
  return take;
}

GrayscaleTakeHeader ReadGrayscaleTakeHeader(CMoCapArchive& archive) {
  archive.ReadHeader(GrayscaleTakeHeader::kVersion);
  GrayscaleTakeHeader header;
  header.title = archive.ReadString();
  header.comments = archive.ReadString();
  return header;
}

void WriteGrayscaleTakeHeader(CMoCapArchive& archive, const GrayscaleTakeHeader& header,
                              int version) {
  archive.WriteHeader(version);
  archive.WriteString(header.title);
  archive.WriteString(header.comments);
}

GrayscaleTakeBody ReadGrayscaleTakeBody(CMoCapArchive& archive) {
  GrayscaleTakeBody take;
  const int set_count = ReadGrayscaleSetCount(archive);
  take.cameras.Load(archive);
  // Version 1 has no such number, and its frames are read as form 0.
  const int frame_record_version = archive.version >= 2 ? archive.Read<int32_t>() : 0;
  // The file may have been cut off and hold fewer.
  take.sets.reserve(std::min<uint64_t>(
      set_count, archive.BytesLeft() / CGrayscaleFrameSet::LeastSize(archive.version)));
  // Only the sets are guarded: an error further up leaves this function. A set joins the take
  // after it has loaded whole, so a file of 7 cut within the fifth gives 4 sets and `complete`
  // false.
  try {
    for (int i = 0; i < set_count; ++i) {
      auto set = std::make_shared<CGrayscaleFrameSet>();
      set->Load(archive, frame_record_version);
      take.sets.push_back(std::move(set));
    }
  } catch (const ArchiveError&) {
    take.complete = false;
  }
  return take;
}

int ReadGrayscaleSetCount(CMoCapArchive& archive) {
  const auto count = archive.Read<int32_t>();
  archive.CheckCount(count, 0);
  return count;
}
