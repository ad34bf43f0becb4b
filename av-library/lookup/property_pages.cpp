/*
 * Presents a GStreamer element's properties as named texts that can be read and set.
 * ListFilterProperties picks the suitable ones, reads their present values once, and gives each a
 * function that parses, checks and writes a new text. The texts are a snapshot: setting a property
 * doesn't update the list.
 */
#include "av-library/lookup/property_pages.h"

namespace mediaweave {
namespace {

bool IsSetting(const GParamSpec* property) {
  const GType kind = G_TYPE_FUNDAMENTAL(property->value_type);
  // The fundamental types from boolean to string take in numbers, enums and flags, but not
  // pointers, boxed values or objects. The owner test drops what each GStreamer object has, such
  // as its name.
  return (property->flags & G_PARAM_READWRITE) == G_PARAM_READWRITE &&
         !(property->flags & (G_PARAM_CONSTRUCT_ONLY | G_PARAM_DEPRECATED)) &&
         property->owner_type != GST_TYPE_OBJECT && kind >= G_TYPE_BOOLEAN && kind <= G_TYPE_STRING;
}

std::string ReadSetting(GstElement* filter, GParamSpec* property) {
  GValue value = G_VALUE_INIT;
  g_object_get_property(G_OBJECT(filter), property->name, &value);
  // Serializing a string could add quotes and escapes, so strings are copied as they are.
  const std::string text = TakeText(G_VALUE_HOLDS_STRING(&value) ? g_value_dup_string(&value)
                                                                 : gst_value_serialize(&value));
  g_value_unset(&value);
  return text;
}

bool WriteSetting(GstElement* filter, GParamSpec* property, const std::string& text) {
  GValue value = G_VALUE_INIT;
  g_value_init(&value, property->value_type);
  bool valid = true;
  if (G_VALUE_HOLDS_STRING(&value)) {
    g_value_set_string(&value, text.c_str());
  } else {
    // Validation returns true when it had to alter the value. With a range of 0 to 100, "150" is
    // thus refused and not cut to 100.
    valid =
        gst_value_deserialize(&value, text.c_str()) && !g_param_value_validate(property, &value);
  }
  if (valid) g_object_set_property(G_OBJECT(filter), property->name, &value);
  g_value_unset(&value);
  return valid;
}

std::vector<std::string> ChoicesOf(GParamSpec* property) {
  if (property->value_type == G_TYPE_BOOLEAN) return {"false", "true"};
  std::vector<std::string> choices;
  if (G_IS_PARAM_SPEC_ENUM(property)) {
    const GEnumClass* values = G_PARAM_SPEC_ENUM(property)->enum_class;
    for (const GEnumValue& value : std::span(values->values, values->n_values)) {
      choices.push_back(value.value_nick);
    }
  }
  // Empty for numbers, strings and flags, which have no fixed list here.
  return choices;
}

}  // namespace

std::vector<AVProperty> ListFilterProperties(GstElement* filter) {
  std::vector<AVProperty> settings;
  if (!gst_element_get_factory(filter)) return settings;
  unsigned count = 0;
  GParamSpec** properties = g_object_class_list_properties(G_OBJECT_GET_CLASS(filter), &count);
  for (GParamSpec* property : std::span(properties, count)) {
    if (!IsSetting(property)) continue;
    const char* description = g_param_spec_get_blurb(property);
    settings.push_back(
        {property->name, description ? description : "", ReadSetting(filter, property),
         ChoicesOf(property),
         [=](const std::string& text) { return WriteSetting(filter, property, text); }});
  }
  // Frees the array alone. The specifications belong to the class, so the setters may keep
  // pointing to them.
  g_free(properties);
  return settings;
}

}  // namespace mediaweave
