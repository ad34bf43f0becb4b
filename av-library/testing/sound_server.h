// A PulseAudio server of the test's own, where SimulatedVideo lets this process look for one: with
// a loudspeaker, and a microphone "Mic" that hears 1 kHz.
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

// Forks a pulseaudio process that listens on the socket named by PULSE_SERVER, and owns it until
// Kill or the destructor. Start ends an earlier process first and returns once the new socket
// exists or the wait is over. The microphone is the monitor of a second null sink, into which a
// sine is played. The process id is the only state, and -1 stands for no process.
class TestSoundServer {
 public:
  TestSoundServer() = default;
  ~TestSoundServer() { Kill(); }
  TestSoundServer(const TestSoundServer&) = delete;
  TestSoundServer& operator=(const TestSoundServer&) = delete;

  static bool IsInstalled() { return system("command -v pulseaudio >/dev/null") == 0; }

  // Anew if it runs. False when it doesn't answer.
  bool Start(bool has_microphone = true) {
    Kill();
    // PULSE_SERVER must be set and begin with "unix:"; "unix:/tmp/a/native" gives "/tmp/a/native".
    const std::string socket =
        std::string(getenv("PULSE_SERVER")).substr(std::string("unix:").size());
    const std::string folder = std::filesystem::path(socket).parent_path();
    // A killed server leaves its socket file behind, and the wait below would take that for the
    // new server's.
    std::filesystem::remove(socket);
    const std::string listen = "module-native-protocol-unix auth-anonymous=1 socket=" + socket;
    // execvp reads up to the first nullptr. Without a microphone that one stands in place of the
    // last "-L", which cuts off the module behind it.
    const char* const arguments[] = {"pulseaudio",
                                     "-n",
                                     "--daemonize=no",
                                     "--exit-idle-time=-1",
                                     "--use-pid-file=no",
                                     "--disable-shm=yes",
                                     "--realtime=no",
                                     "--high-priority=no",
                                     "--log-target=null",
                                     "-L",
                                     listen.c_str(),
                                     "-L",
                                     "module-null-sink sink_name=speaker",
                                     "-L",
                                     "module-null-sink sink_name=room",
                                     "-L",
                                     "module-sine sink=room frequency=1000",
                                     has_microphone ? "-L" : nullptr,
                                     "module-remap-source master=room.monitor source_name=mic "
                                     "source_properties=device.description=Mic",
                                     nullptr};
    process_ = fork();
    if (process_ == 0) {
      setenv("HOME", folder.c_str(), 1);
      setenv("PULSE_RUNTIME_PATH", (folder + "/pulse").c_str(), 1);
      execvp(arguments[0], const_cast<char**>(arguments));
      // Reached only if execvp fails. Unlike exit, it neither runs the test's exit handlers nor
      // flushes its copied buffers a second time.
      _exit(127);
    }
    // At most 1000 waits of 10 ms, ten seconds in all.
    for (int i = 0; i < 1000 && !std::filesystem::exists(socket); ++i) usleep(10'000);
    return std::filesystem::exists(socket);
  }
  // It keeps its connections and answers nothing, until it is killed.
  void Hang() { kill(process_, SIGSTOP); }
  void Kill() {
    // Also keeps -1 away from kill, which would signal every process it may.
    if (process_ <= 0) return;
    // Ends a process that Hang has stopped, too; SIGTERM would stay pending until it went on.
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    process_ = -1;
  }

 private:
  pid_t process_ = -1;
};
