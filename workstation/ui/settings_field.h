#pragma once

#include <type_traits>

#include "workstation/base/bounded.h"
#include "workstation/ui/form_rows.h"

// Binds a control to one field of settings that are read and replaced as a whole.
//
//   const SettingsFields field(GetTrackingSettings, SetTrackingSettings);
//   rows.Check(1191, "Fix Flip", field(&TrackingSettings::fix_flip));
template <typename Settings>
class SettingsFields {
 public:
  SettingsFields(Settings (*get)(), void (*set)(const Settings&)) : get_(get), set_(set) {}

  template <typename Stored,
            typename Shown = std::conditional_t<std::is_enum_v<Stored>, int, Stored>>
  Binding<Shown> operator()(Stored Settings::*field) const {
    return {[get = get_, field] { return static_cast<Shown>(get().*field); },
            [get = get_, set = set_, field](Shown value) {
              Settings settings = get();
              settings.*field = static_cast<Stored>(value);
              set(settings);
            }};
  }
  template <int kLeast, int kMost>
  BoundedBinding operator()(Bounded<kLeast, kMost> Settings::*field) const {
    return {operator()<Bounded<kLeast, kMost>, int>(field), kLeast, kMost};
  }

 private:
  Settings (*get_)();
  void (*set_)(const Settings&);
};
