#pragma once

#include <atomic>
#include <mutex>

#include "camera-library/core/toolkit/lock_item.h"

namespace Vistrel {

// One instance of T in the process, made on first use. T derives from Singleton<T>. It lives until
// DestroyInstance; the end of the process doesn't destroy it.
template <typename T>
class Singleton {
 public:
  virtual ~Singleton() = default;

  static T& X() { return *Ptr(); }

  static T* Ptr() {
    T* instance = m_instance.load(std::memory_order_acquire);
    if (instance != nullptr) return instance;
    std::lock_guard guard(m_Lock);
    instance = m_instance.load(std::memory_order_relaxed);
    if (instance == nullptr) {
      instance = new T;
      m_instance.store(instance, std::memory_order_release);
    }
    return instance;
  }

  static bool IsActive() { return m_instance.load(std::memory_order_acquire) != nullptr; }

  // Replaces the instance by a new one.
  static void RefreshInstance() {
    DestroyInstance();
    Ptr();
  }

  static void DestroyInstance() {
    T* instance;
    {
      std::lock_guard guard(m_Lock);
      instance = m_instance.exchange(nullptr);
    }
    // Outside the lock: the destructor may wait for threads that look for other singletons.
    delete instance;
  }

 private:
  static inline std::atomic<T*> m_instance{nullptr};
  static inline LockItem m_Lock;
};

}  // namespace Vistrel
