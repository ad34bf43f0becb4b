#pragma once

#include <memory>
#include <string_view>

class CSkeleton2;

// Builds the model that a template's XML text describes:
//
//   <Skeleton Name="Wand" Height="180">
//     <Bone ID="1" Name="root" Pos="[0 1 0]" Rot="[0 90 0]">
//       <Mkr Name="tip" Pos="[0.25 0 0]"/>
//       <Bone ID="-2" Name="rootEnd" Pos="[0.3 0 0]"/>
//     </Bone>
//   </Skeleton>
//
// Positions are metres in the parent's frame, angles degrees. "ID" comes first in a bone. Unknown
// elements and attributes, and values that aren't what they should be, are passed over. Of several
// skeletons the last counts. Null when there is none or the text isn't well-formed.
std::shared_ptr<CSkeleton2> ReadSkeletonTemplate(std::string_view xml);
