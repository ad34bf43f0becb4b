#pragma once

#include <sys/resource.h>

#include <csignal>
#include <cstdio>
#include <string>

// While it lives, no file of this process can grow beyond some bytes: writes then fail in the
// middle as they do on a disk that fills up.
class SmallDisk {
 public:
  explicit SmallDisk(rlim_t bytes) : previous_handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &previous_);
    const rlimit limit{bytes, previous_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~SmallDisk() {
    setrlimit(RLIMIT_FSIZE, &previous_);
    std::signal(SIGXFSZ, previous_handler_);
  }
  SmallDisk(const SmallDisk&) = delete;
  SmallDisk& operator=(const SmallDisk&) = delete;

 private:
  rlimit previous_{};
  void (*previous_handler_)(int);
};

// A disk of so many bytes that its files have to share. It is mounted for a process of its own and
// reached through that.
class SharedSmallDisk {
 public:
  SharedSmallDisk(const std::string& folder, int bytes) {
    const std::string size = std::to_string(bytes);
    holder_ =
        popen(("[ $(id -u) = 0 ] || rights=--map-root-user; exec unshare $rights --mount sh -c "
               "'mount -t tmpfs -o size=" +
               size + " disk \"$0\" && echo $$ && exec sleep 300' " + folder + " 2>&1")
                  .c_str(),
              "r");
    if (holder_ == nullptr || std::fscanf(holder_, "%d", &process_) != 1) return;
    path_ = "/proc/" + std::to_string(process_) + "/root" + folder;
  }
  ~SharedSmallDisk() {
    if (process_ > 0) kill(process_, SIGTERM);
    if (holder_ != nullptr) pclose(holder_);
  }
  SharedSmallDisk(const SharedSmallDisk&) = delete;
  SharedSmallDisk& operator=(const SharedSmallDisk&) = delete;

  // Empty where the machine doesn't let us mount one.
  const std::string& path() const { return path_; }

 private:
  FILE* holder_ = nullptr;
  pid_t process_ = 0;
  std::string path_;
};
