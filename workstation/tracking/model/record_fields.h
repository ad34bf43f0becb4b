#pragma once

#include <cmath>
#include <string>
#include <type_traits>

#include "workstation/base/archive.h"
#include "workstation/base/math3d.h"

// What the records of all kinds of models are read and written with.

// Far beyond any model; the work on them grows with their squares.
inline constexpr size_t kMostBonesOrMarkers = 2000;

inline void RequireSoundModel(const CArchive& archive, bool is_sound) {
  if (is_sound) return;
  throw ArchiveDataError("The model in \"" + archive.GetFilePath() + "\" is damaged.");
}

// Writes values or reads them back, so that a part of the record is listed only once.
class RecordFields {
 public:
  explicit RecordFields(CArchive& archive) : archive_(archive) {}

  template <typename... Values>
  void operator()(Values&... values) {
    (Transfer(values), ...);
  }

 private:
  void Transfer(int32_t& value) {
    archive_.IsStoring() ? archive_.Write<int32_t>(value) : void(value = archive_.Read<int32_t>());
  }
  void Transfer(float& value) {
    if (archive_.IsStoring()) {
      // A file with it could never be opened.
      if (!std::isfinite(value)) throw ArchiveDataError("The model is damaged and can't be saved.");
      archive_.Write<float>(value);
    } else {
      value = archive_.Read<float>();
      RequireSoundModel(archive_, std::isfinite(value));
    }
  }
  void Transfer(std::string& text) {
    archive_.IsStoring() ? archive_.WriteString(text) : void(text = archive_.ReadString());
  }
  template <typename Enumeration>
  requires std::is_enum_v<Enumeration>
  void Transfer(Enumeration& value) {
    auto number = static_cast<int32_t>(value);
    Transfer(number);
    value = static_cast<Enumeration>(number);
  }
  void Transfer(CVector3& vector) { (*this)(vector.x, vector.y, vector.z); }
  void Transfer(CQuaternion& q) {
    (*this)(q.x, q.y, q.z, q.w);
    RequireSoundModel(archive_, std::abs(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w - 1) < 0.1F);
  }
  void Transfer(CMatrix4& matrix) {
    for (auto& row : matrix.m) (*this)(row[0], row[1], row[2], row[3]);
  }

  CArchive& archive_;
};

inline size_t ReadPartCount(CArchive& archive, size_t bytes_each) {
  const size_t count = archive.ReadCount(bytes_each);
  RequireSoundModel(archive, count <= kMostBonesOrMarkers);
  return count;
}
