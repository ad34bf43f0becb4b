// Finding, chaining, inserting and removing the filters of a graph that doesn't run.
#pragma once

#include <vector>

#include "av-library/common/gstreamer.h"
#include "av-library/common/results.h"

namespace mediaweave {

Ref<GstElement> FindFilterByName(GstElement* graph, const std::string& name);

// Adds the filters and connects each to the next. Fails for a null filter or a name that is taken.
Result AddChain(GstElement* graph, const std::vector<GstElement*>& filters);
// The filters as one, with the pads "sink" and "src" as far as its ends have them. Null when they
// can't be chained.
Ref<GstElement> MakeChain(const std::vector<GstElement*>& filters);
// Stops the filter and takes it out of its graph.
void DiscardFilter(GstElement* filter);

// Both are in the same graph. After a failure the old connection stands again.
Result InsertFilterBefore(GstElement* filter, GstElement* new_filter);
// The filter stays in the graph, unconnected.
Result RemoveFilterAndReconnect(GstElement* filter);

// Of the pictures that enter the filter; 0 x 0 before the first.
PictureSize GetVideoSize(GstElement* filter);
// Asks a microphone for buffers of this length.
Result SetAudioBufferMs(GstElement* source, int milliseconds);

struct MediaTypeNames {
  std::string major;    // "MEDIATYPE_Video"
  std::string subtype;  // "MEDIASUBTYPE_YUY2"
};
// "Unknown" for what has no name.
MediaTypeNames GetMediaTypeNames(const GstStructure* type);

}  // namespace mediaweave
