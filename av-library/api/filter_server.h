// The library's five filters for other programs, in plain C. DllGetClassObject gives a factory for
// a class; the factory creates objects; an object hands out its GStreamer element.
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _GstElement GstElement;
typedef struct _GstCaps GstCaps;
typedef struct _GstSample GstSample;

// Negative is failure.
typedef int32_t MWResult;

#define MW_S_OK ((MWResult)0)
#define MW_S_FALSE ((MWResult)1)
#define MW_E_NOINTERFACE ((MWResult)0x80004002)
#define MW_E_POINTER ((MWResult)0x80004003)
#define MW_E_FAIL ((MWResult)0x80004005)
#define MW_E_UNEXPECTED ((MWResult)0x8000FFFF)
#define MW_E_OUTOFMEMORY ((MWResult)0x8007000E)
#define MW_E_INVALIDARG ((MWResult)0x80070057)
#define MW_CLASS_E_CLASSNOTAVAILABLE ((MWResult)0x80040111)
#define MW_E_NOT_CONNECTED ((MWResult)0x80040209)

typedef struct MWGuid {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];
} MWGuid;

// clang-format off
static const MWGuid CLSID_VideoRendererFilter = {0x1EE1879B, 0x70B0, 0x4CEB, {0x86, 0xC4, 0x9B, 0xB0, 0xE6, 0x17, 0x48, 0xC7}};
static const MWGuid CLSID_VideoSampleGrabber  = {0x2FA4F053, 0x6D60, 0x4CB0, {0x95, 0x03, 0x8E, 0x89, 0x23, 0x4F, 0x3F, 0x73}};
static const MWGuid CLSID_MJPEGEncoder        = {0x08EE4F76, 0x1A87, 0x489D, {0xAE, 0x4B, 0xA5, 0xD6, 0xA2, 0x81, 0xCA, 0x84}};
static const MWGuid CLSID_MJPEGDecoder        = {0xFDC16AB5, 0xCF33, 0x4475, {0x91, 0x78, 0x5B, 0xA9, 0xEE, 0x77, 0x79, 0x81}};
static const MWGuid CLSID_AudioSampleGrabber  = {0x35919F40, 0xE904, 0x11CE, {0x8A, 0x03, 0x00, 0xAA, 0x00, 0x6E, 0xCB, 0x65}};

static const MWGuid IID_MWUnknown       = {0x7C1D52A0, 0x3B6E, 0x4F19, {0x9A, 0x41, 0x5E, 0x20, 0xD7, 0x88, 0x6B, 0x00}};
static const MWGuid IID_MWClassFactory  = {0x7C1D52A0, 0x3B6E, 0x4F19, {0x9A, 0x41, 0x5E, 0x20, 0xD7, 0x88, 0x6B, 0x01}};
static const MWGuid IID_MWFilter        = {0x7C1D52A0, 0x3B6E, 0x4F19, {0x9A, 0x41, 0x5E, 0x20, 0xD7, 0x88, 0x6B, 0x02}};
static const MWGuid IID_MWAudioGrabber  = {0x7C1D52A0, 0x3B6E, 0x4F19, {0x9A, 0x41, 0x5E, 0x20, 0xD7, 0x88, 0x6B, 0x03}};
static const MWGuid IID_MWVideoWindow   = {0x7C1D52A0, 0x3B6E, 0x4F19, {0x9A, 0x41, 0x5E, 0x20, 0xD7, 0x88, 0x6B, 0x04}};
static const MWGuid IID_IGrabberSample  = {0x6B652FFF, 0x11FE, 0x4FCE, {0x92, 0xAD, 0x02, 0x66, 0xB5, 0xD7, 0xC7, 0x8F}};
// clang-format on

// Every interface begins with this, and each of its operations takes the interface as `self`.
typedef struct MWUnknown {
  MWResult (*QueryInterface)(void* self, const MWGuid* interface_id, void** out);
  uint32_t (*AddRef)(void* self);
  uint32_t (*Release)(void* self);
} MWUnknown;

typedef struct MWClassFactory {
  MWUnknown unknown;
  MWResult (*CreateInstance)(void* self, MWUnknown* outer, const MWGuid* interface_id, void** out);
  MWResult (*LockServer)(void* self, int lock);
} MWClassFactory;

typedef struct MWFilter {
  MWUnknown unknown;
  // The object keeps its own reference; a bin that the element is added to takes another.
  GstElement* (*GetElement)(void* self);
} MWFilter;

// Times are positions in the source, in units of 100 ns. The result is ignored.
typedef MWResult (*MWSampleCallback)(void* context, GstSample* sample, int64_t* start,
                                     int64_t* stop, int type_changed);

typedef struct MWAllocatorProperties {
  int32_t buffer_count;
  int32_t buffer_size;
  int32_t alignment;
  int32_t prefix;  // bytes in front of the buffer_size that stay untouched
} MWAllocatorProperties;

typedef struct IGrabberSample {
  MWUnknown unknown;
  // Null accepts everything.
  MWResult (*SetAcceptedMediaType)(void* self, const GstCaps* type);
  // The caller releases the type.
  MWResult (*GetConnectedMediaType)(void* self, GstCaps** type);
  MWResult (*SetCallback)(void* self, MWSampleCallback callback, void* context);
  // Every sample lies in this one buffer while the callback runs. Only before connecting.
  MWResult (*SetDeliveryBuffer)(void* self, MWAllocatorProperties properties, uint8_t* buffer);
} IGrabberSample;

typedef struct MWAudioGrabber {
  MWUnknown unknown;
  MWResult (*SetCallback)(void* self,
                          void (*callback)(double time, unsigned char* data, long size,
                                           int channels, int bits_per_sample,
                                           int samples_per_second, int block_align, void* user),
                          void* user);
} MWAudioGrabber;

typedef struct MWRect {
  int32_t left, top, right, bottom;
} MWRect;

// The renderer's window. The renderer posts its events on the bus as element messages named
// "renderer-event", with the integers "code" (2 closed by the user, 0x13 activated) and
// "parameter".
typedef struct MWVideoWindow {
  MWUnknown unknown;
  // The X11 window; 0 before the first connection.
  uintptr_t (*GetWindow)(void* self);
  MWResult (*SetAutoShow)(void* self, int show);
  MWResult (*HideCursor)(void* self, int hide);
  // Null stands for the default, the whole video. The getters answer MW_S_OK for the default and
  // MW_S_FALSE for any other rectangle.
  MWResult (*SetSourceRect)(void* self, const MWRect* rect);
  MWResult (*GetSourceRect)(void* self, MWRect* rect);
  MWResult (*SetTargetRect)(void* self, const MWRect* rect);
  MWResult (*GetTargetRect)(void* self, MWRect* rect);
  // The source rectangle of the current picture: blue, green, red, packed, bottom row first. With
  // null pixels only the size is told.
  MWResult (*GetStaticImage)(void* self, int32_t* size, uint8_t* pixels);
} MWVideoWindow;

// `interface_id` is IID_MWUnknown or IID_MWClassFactory.
MWResult DllGetClassObject(const MWGuid* class_id, const MWGuid* interface_id, void** out);
// MW_S_FALSE while an object or element of the library exists or the server is locked.
MWResult DllCanUnloadNow(void);
// Both only tell whether GStreamer is available: the filters enter no list of the system.
MWResult DllRegisterServer(void);
MWResult DllUnregisterServer(void);

#ifdef __cplusplus
}
#endif
