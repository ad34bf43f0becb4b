/*
 * Holds the GLSL sources of a small pipeline as string constants: a vertex stage that places and
 * lights each vertex, a geometry stage that can go in between to widen lines, and two fragment
 * stages that write the interpolated colour. The stages meet in the block Corner, whose members
 * must stay alike in each source, or the program won't link. Light is worked out at the vertices,
 * and fragments only interpolate it. The vertex stage negates y and stretches a depth of 0 to w
 * into OpenGL's -w to w; the line stage relies on this when it cuts at z + w = 0.
 */
#pragma once

namespace gfx {

// Matrices arrive row by row, so that GLSL's `matrix * vector` is our `vector * matrix`. Pictures
// are drawn upside down, because OpenGL reads them back from the bottom.
inline constexpr char kVertexShader[] = R"(#version 330 core
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec4 vertex_colour;
layout(location = 3) in vec2 coordinates;
layout(location = 4) in vec3 instance_position;
layout(location = 5) in vec4 instance_colour;
layout(location = 6) in float instance_glow;

uniform mat4 world, world_for_normals, clip_from_world;
uniform vec4 diffuse, ambient, emissive;
uniform bool instanced, vertex_colours, lit;
uniform vec3 towards_key, towards_head;  // as long as the light is strong
uniform float ambient_level;

out Corner { vec4 colour; vec2 uv; } corner;

void main() {
  vec4 place = world * vec4(position, 1.0);
  vec4 colour = diffuse;
  vec3 unlit = emissive.rgb + ambient.rgb * ambient_level;
  if (instanced) {
    place.xyz += instance_position * place.w;
    if (instance_glow >= 0.0) {
      colour = instance_colour;
      unlit = instance_colour.rgb * (instance_glow + ambient_level);
    }
  }
  if (vertex_colours) colour = vertex_colour;
  if (lit) {
    vec3 facing = mat3(world_for_normals) * normal;
    facing /= max(length(facing), 1e-20);
    float light = max(0.0, dot(towards_key, facing)) + max(0.0, dot(towards_head, facing));
    colour.rgb = unlit + colour.rgb * light;
  }
  corner.colour = clamp(colour, 0.0, 1.0);
  corner.uv = coordinates;

  vec4 clip = clip_from_world * place;
  gl_Position = vec4(clip.x, -clip.y, 2.0 * clip.z - clip.w, clip.w);
}
)";

// Makes two triangles of a line, since core OpenGL has no wide ones.
inline constexpr char kWideLineShader[] = R"(#version 330 core
layout(lines) in;
layout(triangle_strip, max_vertices = 4) out;

uniform vec2 viewport;
uniform float line_width;

in Corner { vec4 colour; vec2 uv; } ends[];
out Corner { vec4 colour; vec2 uv; } corner;

void EmitAt(float along, vec2 aside) {
  vec4 place = mix(gl_in[0].gl_Position, gl_in[1].gl_Position, along);
  gl_Position = vec4(place.xy + aside * place.w, place.zw);
  corner.colour = mix(ends[0].colour, ends[1].colour, along);
  corner.uv = mix(ends[0].uv, ends[1].uv, along);
  EmitVertex();
}

void main() {
  // What lies before the near plane has no direction on the screen, so it is cut off first.
  vec4 a = gl_in[0].gl_Position, b = gl_in[1].gl_Position;
  float depth_a = a.z + a.w, depth_b = b.z + b.w;
  if (depth_a < 0.0 && depth_b < 0.0) return;
  float first = depth_a < 0.0 ? depth_a / (depth_a - depth_b) : 0.0;
  float last = depth_b < 0.0 ? depth_a / (depth_a - depth_b) : 1.0;
  vec4 from = mix(a, b, first), to = mix(a, b, last);

  vec2 run = (to.xy / to.w - from.xy / from.w) * viewport;
  if (dot(run, run) == 0.0) return;
  vec2 aside = normalize(vec2(-run.y, run.x)) * line_width / viewport;
  EmitAt(first, aside);
  EmitAt(first, -aside);
  EmitAt(last, aside);
  EmitAt(last, -aside);
}
)";

// Two of them, because a software renderer pays for a texture that it doesn't use.
inline constexpr char kPlainFragmentShader[] = R"(#version 330 core
in Corner { vec4 colour; vec2 uv; } corner;
out vec4 result;
void main() { result = corner.colour; }
)";

// The texel multiplies the lit colour channel by channel, alpha included: a colour of 0.5 over a
// texel of 0.8 gives 0.4, and a texel whose alpha is 0 makes the result's alpha 0. As the vertex
// stage has clamped the colour to 0 to 1, a texture can darken but not brighten. The sampler holds
// the number of a texture unit, which is 0 until the program's user sets another.
inline constexpr char kTexturedFragmentShader[] = R"(#version 330 core
uniform sampler2D picture;
in Corner { vec4 colour; vec2 uv; } corner;
out vec4 result;
void main() { result = corner.colour * texture(picture, corner.uv); }
)";

}  // namespace gfx
