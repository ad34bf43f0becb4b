/*
 * Draws meshes and line segments with OpenGL into offscreen framebuffers and reads the pixels back
 * into images. A frame is a Begin, then its Draw calls, then Read: Begin makes the context
 * current, binds the target and stores the size and lights on which the other two rely. Copies of
 * meshes, textures and framebuffers are made when first needed and found again by their owner's
 * stamp, whose revision tells when to upload anew. When the context is lost, all these copies go
 * with it, and later frames fill them again from the owners' data.
 */
#include "workstation/gfx/device.h"

#include <dlfcn.h>
#include <link.h>

#include <QCoreApplication>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLExtraFunctions>
#include <algorithm>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "workstation/gfx/shaders.h"
#include "workstation/gfx/texture.h"

namespace gfx {

// What the device holds for each owner of a stamp.
template <typename Held>
class Holdings {
 public:
  struct Entry : Held {
    std::weak_ptr<unsigned> owner;  // also keeps its address from being used again
    unsigned revision = 0;          // 0 while nothing is held

    // True once after each change of the owner.
    bool TakeChange() {
      // The owner must be alive, or lock() gives null; Of has just been called with its stamp.
      // With 0 stored and the owner at 3, the first call stores 3 and returns true, and the next
      // returns false.
      const unsigned current = *owner.lock();
      return std::exchange(revision, current) != current;
    }
  };

  Entry& Of(const Stamp& stamp) {
    // The first call for a stamp makes an entry whose names are 0, by which the Bind methods know
    // that they have to generate the objects. A map's references stay valid while other entries
    // are added.
    Entry& entry = entries_[stamp.GetRevision().get()];
    entry.owner = stamp.GetRevision();
    return entry;
  }

  template <typename Free>
  void DropOrphans(Free free) {
    // Erasing an entry releases nothing in OpenGL, so its names are freed first. The context has
    // to be current.
    std::erase_if(entries_, [&](const auto& entry) {
      if (entry.second.owner.expired()) free(entry.second);
      return entry.second.owner.expired();
    });
  }

 private:
  std::map<const unsigned*, Entry> entries_;
};

struct HeldMesh {
  GLuint vertices = 0;
  GLuint indices = 0;
};
struct HeldTexture {
  GLuint name = 0;
};
struct HeldTarget {
  GLuint framebuffer = 0;
  GLuint buffers[2] = {};  // colour, depth
  QSize size;
};

// As the vertex shader takes it.
struct InstanceAttributes {
  CVector3 position;
  Colour colour;
  float glow;  // below 0 where the style's flat colour counts
};

namespace {

// Ends with Qt's application. After that, or when the program exits without such an end, there is
// no context left to be cleaned up.
Device* the_device = nullptr;

// Mesa's driver keeps a few tables for good. Once it is unloaded with the display, a leak checker
// takes them for lost.
void KeepDriverLoaded() {
  std::string driver;
  dl_iterate_phdr(
      [](dl_phdr_info* library, size_t, void* found) {
        const std::string_view name = library->dlpi_name;
        if (name.ends_with("_dri.so")) *static_cast<std::string*>(found) = name;
        // Goes on to the next library; anything but 0 would end the walk.
        return 0;
      },
      &driver);
  // RTLD_NOLOAD brings in nothing new but still applies the other flags to a library that is
  // already there, so this only marks the driver as one to keep.
  if (!driver.empty()) dlopen(driver.c_str(), RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

}  // namespace

// All that is made with the context ends with it. Qt's class for the functions of version 3.3 isn't
// used, because it leaks with every context.
class Device::Context : private QOpenGLExtraFunctions {
 public:
  ~Context() {
    if (QOpenGLContext::currentContext() == &context_) context_.doneCurrent();
  }

  // A step that fails leaves the object half made; Device::Restore then throws the whole of it
  // away.
  bool Create() {
    QSurfaceFormat format;
    format.setVersion(3, 3);
    format.setProfile(QSurfaceFormat::CoreProfile);
    format.setOption(QSurfaceFormat::ResetNotification);
    context_.setFormat(format);
    // A driver may grant another version than the one asked for, so the outcome is compared too:
    // 3.1 is refused, 4.6 passes.
    if (!context_.create() || context_.format().version() < format.version()) return false;
    // Takes the format that the context really got, since the two must be compatible to be made
    // current together.
    surface_.setFormat(context_.format());
    surface_.create();
    if (!MakeCurrent()) return false;
    KeepDriverLoaded();
    // Looks the functions up in the current context, so it has to come after MakeCurrent and
    // before the first gl call.
    initializeOpenGLFunctions();
    // OpenGL ES has no such function, so Qt's class lacks it and it is fetched by name.
    polygon_mode_ = reinterpret_cast<PolygonMode>(context_.getProcAddress("glPolygonMode"));
    if (polygon_mode_ == nullptr) return false;

    // All four are linked at once, so a shader that the driver refuses makes Create fail, not a
    // later draw.
    for (const bool wide : {false, true}) {
      for (const bool textured : {false, true}) {
        if (!Link(programs_[wide][textured], wide, textured)) return false;
      }
    }
    // The core profile can't draw without a vertex array object. This one stays bound for good,
    // and each draw sets its pointers again.
    GLuint attributes = 0;
    glGenVertexArrays(1, &attributes);
    glBindVertexArray(attributes);
    glGenBuffers(1, &loose_data_);
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest_texture_);
    glEnable(GL_BLEND);
    // A source with alpha 0.25 gives a quarter of its colour and leaves three quarters of what was
    // there; the target keeps the alpha of 1 that Begin clears it to.
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ZERO, GL_ONE);  // stays opaque
    // Lets a later draw at the very same depth cover an earlier one, which the default GL_LESS
    // would not.
    glDepthFunc(GL_LEQUAL);
    glFrontFace(GL_CCW);  // clockwise, once the picture is the right way up
    return true;
  }

  // False when the driver has given the context up.
  bool MakeCurrent() { return context_.makeCurrent(&surface_) && context_.isValid(); }

  bool Begin(const Stamp& target, QSize pixels, const Colour& clear, const Lights& lights) {
    // An owner can end while no context is current, so what was held for it waits until here,
    // where Device::Begin has just made the context current.
    DropOrphans();
    if (pixels.isEmpty() || !BindTarget(targets_.Of(target), pixels)) return false;
    pixels_ = pixels;
    lights_ = lights;
    glViewport(0, 0, pixels.width(), pixels.height());
    glClearColor(clear.r, clear.g, clear.b, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    return true;
  }

  void Draw(const Call& call) {
    const Style& style = call.style;
    const bool lines = call.mesh == nullptr;
    // Two ends make one segment, so fewer draw nothing, and neither does a subset's number outside
    // the mesh.
    if (lines ? call.line_ends.size() < 2
              : call.subset < 0 || call.subset >= call.mesh->GetSubsetCount()) {
      return;
    }
    const bool textured = style.texture != nullptr && BindTexture(*style.texture);
    // Only lines wider than one pixel need the geometry shader; meshes take the narrow programs
    // whatever the line width says.
    UseProgram(programs_[lines && call.line_width > 1][textured], call);
    // The context keeps its state from draw to draw, so each setting is made both ways here and
    // nothing is left over from the call before.
    Switch(GL_DEPTH_TEST, style.depth);
    Switch(GL_CULL_FACE, style.cull && !lines);
    polygon_mode_(GL_FRONT_AND_BACK, style.wire && !lines ? GL_LINE : GL_FILL);
    BindInstances(call.instances, style.flat.has_value());

    if (lines) {
      Upload(GL_ARRAY_BUFFER, loose_data_, call.line_ends);
      PointAtVertices();
      glDrawArrays(GL_LINES, 0, call.line_ends.size());
      return;
    }
    BindMesh(*call.mesh);
    const Mesh::Subset& subset = call.mesh->subsets_[call.subset];
    // The start is given in bytes: first index 6 is byte 24. A call without instances still draws
    // one, with "instanced" off in the shader.
    glDrawElementsInstanced(GL_TRIANGLES, subset.index_count, GL_UNSIGNED_INT,
                            Offset(subset.first_index * sizeof(std::uint32_t)),
                            std::max<size_t>(1, call.instances.size()));
  }

  bool Read(QImage& image) {
    if (image.size() != pixels_) image = QImage(pixels_, QImage::Format_RGB32);
    if (image.isNull()) return false;
    // OpenGL starts with the bottom row and QImage with the top one, so the rows change places on
    // the way, which glFrontFace allows for. Four bytes a pixel leave no padding between rows.
    glReadPixels(0, 0, pixels_.width(), pixels_.height(), GL_BGRA, GL_UNSIGNED_BYTE, image.bits());
    return true;
  }

 private:
  using PolygonMode = void (*)(GLenum faces, GLenum mode);
  struct Program {
    GLuint name = 0;
    std::map<std::string_view, GLint> uniforms;
  };

  // While a buffer is bound, OpenGL reads the pointer argument as a distance in bytes from the
  // buffer's start.
  static const void* Offset(size_t bytes) { return reinterpret_cast<const void*>(bytes); }

  void Switch(GLenum feature, bool on) { on ? glEnable(feature) : glDisable(feature); }

  template <typename Element>
  void Upload(GLenum kind, GLuint buffer, std::span<const Element> data) {
    glBindBuffer(kind, buffer);
    // Replaces the whole storage, so the size may differ each time, and draws issued earlier still
    // get the data they were given.
    glBufferData(kind, data.size_bytes(), data.data(), GL_DYNAMIC_DRAW);
  }

  bool Link(Program& program, bool wide, bool textured) {
    program.name = glCreateProgram();
    const auto attach = [&](GLenum kind, const char* source) {
      const GLuint shader = glCreateShader(kind);
      glShaderSource(shader, 1, &source, nullptr);
      glCompileShader(shader);
      glAttachShader(program.name, shader);
      // An attached shader is only marked here and lives as long as the program needs it.
      glDeleteShader(shader);
    };
    attach(GL_VERTEX_SHADER, kVertexShader);
    if (wide) attach(GL_GEOMETRY_SHADER, kWideLineShader);
    attach(GL_FRAGMENT_SHADER, textured ? kTexturedFragmentShader : kPlainFragmentShader);
    glLinkProgram(program.name);
    GLint linked = GL_FALSE;
    // A shader that didn't compile keeps the program from linking, so this one status answers for
    // both steps.
    glGetProgramiv(program.name, GL_LINK_STATUS, &linked);
    return linked == GL_TRUE;
  }

  void UseProgram(Program& program, const Call& call) {
    glUseProgram(program.name);
    const auto at = [&](const char* name) {
      // Each location is asked for once per program, -1 for an unused name included, which
      // glUniform ignores. The keys are mere views, so names must be string literals or live as
      // long as the program.
      const auto [entry, is_new] = program.uniforms.try_emplace(name);
      if (is_new) entry->second = glGetUniformLocation(program.name, name);
      return entry->second;
    };
    const auto set_matrix = [&](const char* name, const CMatrix4& matrix) {
      // Sent without transposing: each m[i], which ForNormals reads as an axis, becomes a column
      // in the shader.
      glUniformMatrix4fv(at(name), 1, GL_FALSE, &matrix.m[0][0]);
    };
    const auto set_colour = [&](const char* name, const Colour& colour) {
      glUniform4f(at(name), colour.r, colour.g, colour.b, colour.a);
    };
    const auto set_light = [&](const char* name, const CVector3& direction, float level) {
      // Turned round to point at the light, with the level as its length: direction (0, 0, 2) at
      // level 0.5 becomes (0, 0, -0.5).
      const CVector3 towards = Normalized(direction) * -level;
      glUniform3f(at(name), towards.x, towards.y, towards.z);
    };
    const Style& style = call.style;
    set_matrix("world", call.world);
    set_matrix("world_for_normals", ForNormals(call.world));
    set_matrix("clip_from_world", call.clip_from_world);
    // A flat colour stands in for the material's diffuse and also switches "lit" off below.
    set_colour("diffuse", style.flat.value_or(style.material.diffuse));
    set_colour("ambient", style.material.ambient);
    set_colour("emissive", style.material.emissive);
    set_light("towards_key", lights_.key_direction, lights_.key);
    set_light("towards_head", lights_.head_direction, lights_.head);
    glUniform1f(at("ambient_level"), lights_.ambient);
    glUniform1i(at("instanced"), !call.instances.empty());
    glUniform1i(at("vertex_colours"), style.vertex_colours);
    glUniform1i(at("lit"), lights_.on && !style.flat);
    glUniform2f(at("viewport"), pixels_.width(), pixels_.height());
    glUniform1f(at("line_width"), call.line_width);
  }

  // The inverse transpose but for a factor, which also exists for the smallest of scales.
  static CMatrix4 ForNormals(const CMatrix4& world) {
    // The index wraps, so axis(3) is axis(0) again and axis(4) is axis(1).
    const auto axis = [&](int i) {
      return CVector3{world.m[i % 3][0], world.m[i % 3][1], world.m[i % 3][2]};
    };
    // A world that mirrors has a negative determinant, and its cross products alone would point
    // the normals the wrong way.
    const float sign = Dot(axis(0), Cross(axis(1), axis(2))) < 0 ? -1 : 1;
    CMatrix4 result;
    for (int i = 0; i < 3; ++i) {
      // Scales of 2, 3 and 4 give rows of length 12, 8 and 6, which is 24 times 1/2, 1/3 and 1/4.
      // Nothing is divided, so a tiny determinant does no harm.
      const CVector3 row = Cross(axis(i + 1), axis(i + 2)) * sign;
      result.m[i][0] = row.x;
      result.m[i][1] = row.y;
      result.m[i][2] = row.z;
    }
    return result;
  }

  bool BindTarget(HeldTarget& target, QSize pixels) {
    if (target.framebuffer == 0) {
      glGenFramebuffers(1, &target.framebuffer);
      glGenRenderbuffers(2, target.buffers);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, target.framebuffer);
    // The storage stays attached to the framebuffer, so new storage is made only for a new size.
    if (target.size == pixels) return true;
    const auto attach = [&](GLuint buffer, GLenum format, GLenum place) {
      glBindRenderbuffer(GL_RENDERBUFFER, buffer);
      glRenderbufferStorage(GL_RENDERBUFFER, format, pixels.width(), pixels.height());
      glFramebufferRenderbuffer(GL_FRAMEBUFFER, place, GL_RENDERBUFFER, buffer);
    };
    glGetError();  // forgets an earlier one
    attach(target.buffers[0], GL_RGBA8, GL_COLOR_ATTACHMENT0);
    attach(target.buffers[1], GL_DEPTH_COMPONENT24, GL_DEPTH_ATTACHMENT);
    // Storage that the driver can't provide raises an error, while the status tells whether the
    // two buffers work together; both have to be in order.
    const bool made = glGetError() == GL_NO_ERROR &&
                      glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    // After a failure no size is kept, so the comparison above can't take the target for a
    // finished one and the next Begin tries again.
    target.size = made ? pixels : QSize();
    return made;
  }

  void BindMesh(const Mesh& mesh) {
    auto& held = meshes_.Of(mesh.stamp_);
    if (held.vertices == 0) {
      glGenBuffers(1, &held.vertices);
      glGenBuffers(1, &held.indices);
    }
    if (held.TakeChange()) {
      Upload(GL_ARRAY_BUFFER, held.vertices, std::span(mesh.vertices_));
      Upload(GL_ELEMENT_ARRAY_BUFFER, held.indices, std::span(mesh.indices_));
    }
    // Upload binds the buffers only when it runs, so they are bound here in either case;
    // PointAtVertices needs the vertices at GL_ARRAY_BUFFER.
    glBindBuffer(GL_ARRAY_BUFFER, held.vertices);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, held.indices);
    PointAtVertices();
  }

  // False for a texture without a picture.
  bool BindTexture(const Texture& texture) {
    if (texture.image_.isNull()) return false;
    auto& held = textures_.Of(texture.stamp_);
    if (held.name == 0) glGenTextures(1, &held.name);
    glBindTexture(GL_TEXTURE_2D, held.name);
    // The binding is needed for every draw, the upload only after a change.
    if (!held.TakeChange()) return true;
    // Each side is cut to the limit by itself. With a limit of 4096, a picture of 8192 x 1000
    // becomes 4096 x 1000, and coordinates from 0 to 1 still span all of it.
    const QSize size = texture.GetSize().boundedTo({largest_texture_, largest_texture_});
    const QImage image = texture.image_.scaled(size);
    const bool grey = image.format() == QImage::Format_Grayscale8;
    // QImage pads its rows to 4 bytes, as OpenGL expects by default: a grey row of 5 pixels takes
    // 8 bytes on both sides.
    glTexImage2D(GL_TEXTURE_2D, 0, grey ? GL_R8 : GL_RGBA8, image.width(), image.height(), 0,
                 grey ? GL_RED : GL_BGRA, GL_UNSIGNED_BYTE, image.constBits());
    // A grey picture fills only the red channel, from which green and blue are then read too.
    // Coloured ones set the usual order again, as the same name may have held a grey picture
    // before.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_G, grey ? GL_RED : GL_GREEN);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_B, grey ? GL_RED : GL_BLUE);
    // The default filter wants mipmaps, and with level 0 alone the texture would count as
    // incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    return true;
  }

  void PointAt(GLuint attribute, int floats, size_t stride, size_t offset, bool per_instance) {
    glEnableVertexAttribArray(attribute);
    // Records the buffer that is bound to GL_ARRAY_BUFFER at this moment, so the right one must be
    // bound before each PointAt.
    glVertexAttribPointer(attribute, floats, GL_FLOAT, GL_FALSE, stride, Offset(offset));
    // False becomes 0, a step for each vertex, and true becomes 1, a step for each instance.
    glVertexAttribDivisor(attribute, per_instance);
  }

  void PointAtVertices() {
    // Numbers 0 to 3 belong to the vertex and 4 to 6 to the instance; the vertex shader has to use
    // the same ones.
    PointAt(0, 3, sizeof(Vertex), offsetof(Vertex, position), false);
    PointAt(1, 3, sizeof(Vertex), offsetof(Vertex, normal), false);
    PointAt(2, 4, sizeof(Vertex), offsetof(Vertex, colour), false);
    PointAt(3, 2, sizeof(Vertex), offsetof(Vertex, u), false);
  }

  void BindInstances(std::span<const Instance> instances, bool flat) {
    if (instances.empty()) {
      // Left on, they would go on reading loose_data_, which may hold other data by now.
      for (const GLuint attribute : {4, 5, 6}) glDisableVertexAttribArray(attribute);
      return;
    }
    using Attributes = InstanceAttributes;
    // Keeps its memory, so later calls of the same size allocate nothing.
    instances_.clear();
    for (const Instance& instance : instances) {
      instances_.push_back(
          {instance.position, instance.colour, flat ? -1 : ShareOf(instance.glow)});
    }
    Upload<Attributes>(GL_ARRAY_BUFFER, loose_data_, instances_);
    PointAt(4, 3, sizeof(Attributes), offsetof(Attributes, position), true);
    PointAt(5, 4, sizeof(Attributes), offsetof(Attributes, colour), true);
    PointAt(6, 1, sizeof(Attributes), offsetof(Attributes, glow), true);
  }

  void DropOrphans() {
    meshes_.DropOrphans([this](const HeldMesh& held) {
      glDeleteBuffers(1, &held.vertices);
      glDeleteBuffers(1, &held.indices);
    });
    textures_.DropOrphans([this](const HeldTexture& held) { glDeleteTextures(1, &held.name); });
    targets_.DropOrphans([this](const HeldTarget& held) {
      glDeleteFramebuffers(1, &held.framebuffer);
      glDeleteRenderbuffers(2, held.buffers);
    });
  }

  // Stands before the context so as to outlive it: members are destroyed from last to first.
  QOffscreenSurface surface_;
  QOpenGLContext context_;
  PolygonMode polygon_mode_ = nullptr;
  Program programs_[2][2];  // by wide lines, by texture
  GLuint loose_data_ = 0;   // the lines or instances of one call
  GLint largest_texture_ = 0;
  Holdings<HeldMesh> meshes_;
  Holdings<HeldTexture> textures_;
  Holdings<HeldTarget> targets_;
  std::vector<InstanceAttributes> instances_;

  // Of the picture that is being drawn.
  QSize pixels_;
  Lights lights_;
};

Device& Device::Get() {
  if (the_device == nullptr) {
    the_device = new Device;
    // Qt runs this while its application object is being destroyed. The pointer is null before the
    // device goes, so a later Get makes and registers a new one.
    qAddPostRoutine([] { delete std::exchange(the_device, nullptr); });
  }
  return *the_device;
}

// Without a usable context the device is simply lost from the start, and Restore can be tried
// again.
Device::Device() { Restore(); }

// Defined here because unique_ptr can delete a Context only where its class is complete.
Device::~Device() = default;

bool Device::Restore() {
  // A context that is there isn't tested; Begin is where a loss in the driver comes to light.
  if (context_) return true;
  context_ = std::make_unique<Context>();
  if (!context_->Create()) context_.reset();
  return !IsLost();
}

bool Device::IsLost() const { return context_ == nullptr; }

void Device::ForceLoss() { context_.reset(); }

bool Device::Begin(const Stamp& target, QSize pixels, const Colour& clear, const Lights& lights) {
  // Dropped at once, so that IsLost turns true and Restore makes a new context in place of keeping
  // the dead one.
  if (context_ && !context_->MakeCurrent()) context_.reset();
  return context_ && context_->Begin(target, pixels, clear, lights);
}

void Device::Draw(const Call& call) {
  if (context_) context_->Draw(call);
}

bool Device::Read(QImage& image) { return context_ && context_->Read(image); }

}  // namespace gfx
