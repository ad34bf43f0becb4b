#include "tools/monitor/json_line.h"

#include "workstation/base/text.h"

void JsonLine::BeginCamera(int serial) {
  cameras_ += Format("%s\"%d\": [", cameras_.empty() ? "" : "], ", serial);
  first_blob_ = true;
}

void JsonLine::AddBlob(float x, float y, float area) {
  cameras_ += Format("%s[%.4f, %.4f, %.2f]", first_blob_ ? "" : ", ", x, y, area);
  first_blob_ = false;
}

std::string JsonLine::Finish(double time, int mode, double spread) const {
  return Finish(Format("\"mode\": %d, ", mode), time, Format("\"spread\": %.6f, ", spread));
}

std::string JsonLine::Finish(double time) const { return Finish("", time, ""); }

std::string JsonLine::Finish(const std::string& mode, double time,
                             const std::string& spread) const {
  return Format("{\"frame\": %d, ", frame_id_) + mode + Format("\"time\": %.9f, ", time) + spread +
         "\"cameras\": {" + cameras_ + (cameras_.empty() ? "}}" : "]}}");
}
