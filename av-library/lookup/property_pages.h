// A filter's writable properties, for the host to show.
#pragma once

#include <vector>

#include "av-library/api/av_window.h"
#include "av-library/common/gstreamer.h"

namespace mediaweave {

// Those that can be written as text; none for the library's own filters. The filter must outlive
// the list.
std::vector<AVProperty> ListFilterProperties(GstElement* filter);

}  // namespace mediaweave
