#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>

#include "camera-library/core/toolkit/serializer.h"
#include "workstation/base/archive.h"

// The archive of the workstation's own file formats: a common header that names the kind of file
// and its format version, and what the caller wants loaded or stored.
class CMoCapArchive : public CArchive {
 public:
  using CArchive::CArchive;

  // Writes 'K', the three letters of the file's extension in upper case and the version. A file
  // with an extension of another length gets no header, and an archive without a file path neither.
  void WriteHeader(int32_t version);
  // The version in the header. Files from before there were headers, and files with the extension
  // of another kind, have none: the answer is -1 and reading starts at their first byte. Throws for
  // an empty file and for one of a version beyond the latest that the caller knows.
  int32_t ReadHeader(int32_t latest_version = std::numeric_limits<int32_t>::max());

  // Of the header read or written.
  int32_t version = -1;

  // Loading: the index that the new item gets. Storing: the item to write, -1 for the current one.
  int32_t take_index = 0;
  // Loading: make the item the current one and load its frames now. Otherwise it is only listed and
  // its frames are skipped. Projects set it for the first item of each kind.
  bool make_current = true;
  // Places the frames of old takes, stored camera by camera, by frame ID instead of by position.
  bool match_frame_ids = false;
  // Also store a take that was recorded in memory.
  bool include_in_memory_take = false;
};

// Lets objects of the camera library, which store themselves through a serializer, be part of an
// archive. Unlike the library's own serializer it throws ArchiveErrors, the end of the file
// included. The archive must outlive it.
class CArchiveSerializer : public Core::cSerializer {
 public:
  explicit CArchiveSerializer(CArchive& archive) : cSerializer(0), archive_(archive) {}

  void WriteData(const void* bytes, size_t length) override;
  size_t ReadData(void* buffer, size_t length) override;
  // Not to be had from an archive: always an empty line.
  size_t ReadLine(char* buffer, size_t size) override;

  void WriteInt(int32_t value) override;
  int32_t ReadInt() override;
  void WriteLong(int32_t value) override;
  int32_t ReadLong() override;
  void WriteShort(int value) override;
  int ReadShort() override;
  void WriteDouble(double value) override;
  double ReadDouble() override;
  void WriteFloat(float value) override;
  float ReadFloat() override;
  void WriteBool(bool value) override;
  // True for every byte but 0.
  bool ReadBool() override;
  void WriteByte(uint8_t value) override;
  uint8_t ReadByte() override;

  // Fewer than four bytes are left, so not even an int.
  bool IsEOF() const override;
  // Both always 0: the archive holds more than this serializer's data.
  size_t Size() const override { return 0; }
  size_t Remaining() const override { return 0; }

 private:
  CArchive& archive_;
};
