/*
 * Tests the debug console of a camera by talking to it through a real TCP connection on the
 * loopback address. A ConsoleSession attaches the console, waits until the kernel lists its port,
 * connects and reads the greeting; after that the tests type lines and compare what comes back.
 * Some tests use a camera with scripted input, which records what the console writes to the
 * device; the others use a simulated device on the bench. A session is declared after its camera,
 * so that it is gone first.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <regex>

#include "camera-library/devices/diagnostics/console.h"
#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/ethernet/net_socket.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/testing/scripted_input.h"
#include "camera-library/devices/usb/usb_camera.h"
#include "tests/usb/testing/usb_bench.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// A console on a camera, with somebody typing at it.
class ConsoleSession {
 public:
  explicit ConsoleSession(Vistrel::Camera& camera) : camera_(camera) {
    camera.AttachModule(&console);
    // Attaching doesn't mean that the port is open yet, and a client that connects too early would
    // be refused.
    EXPECT_TRUE(Eventually([&] { return !ListeningAddresses().empty(); }));
    addresses = ListeningAddresses();
    client_->Connect("127.0.0.1", console.Port());
    greeting = ReadUntil("command list\r\n\r\n");
  }
  // Runs also after a test has called Remove() itself, so taking away a console that is already
  // removed must do no harm.
  ~ConsoleSession() { Remove(); }

  void Remove() { camera_.RemoveModule(&console); }
  // Destroys the socket. Neither Type() nor ReadUntil() may be called afterwards, because client_
  // is empty then.
  void HangUp() { client_.reset(); }
  void Type(const std::string& line) { client_->Send(line + "\r\n"); }

  // What has come since the last time, without the times and the prompts.
  std::string ReadUntil(const std::string& end) {
    std::string text;
    // The end is looked for in the raw text, so a prompt can be waited for although it is cut from
    // the result. Whatever arrived behind the end in the same piece is returned too and is missing
    // from the next call.
    EXPECT_TRUE(Eventually([&] {
      if (const auto event = client_->NextEvent()) text += event->data;
      return text.find(end) != std::string::npos;
    })) << end
        << " isn't in " << text;
    static const std::regex leader(R"(\[\d\d:\d\d:\d{3}\] (Camera #\d+> )?)");
    return std::regex_replace(text, leader, "");
  }

  // All that a line prints.
  std::string Ask(const std::string& line) {
    // Sends two commands at once. The second prints a known text, which marks the end of the first
    // one's output; thus even a line that prints nothing can be waited for, and gives an empty
    // string.
    Type(line + "\rddr");
    const std::string text = ReadUntil("Disabling pending camera data pipe reads\r\n");
    return text.substr(0, text.find("[DISABLED COMMAND] Disabling"));
  }

  Vistrel::cModuleConsole console;
  std::vector<std::string> addresses;  // on which it listened
  std::string greeting;

 private:
  // As the kernel lists them: hexadecimal, the last byte first.
  std::vector<std::string> ListeningAddresses() const {
    std::vector<std::string> found;
    for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"}) {
      std::ifstream file(table);
      for (std::string line; std::getline(file, line);) {
        char address[33];
        int port = 0, state = 0;
        constexpr int kListening = 10;
        // Skips the entry's number and the remote address, and reads the local address, the local
        // port and the state, the last two as hexadecimal: 0A is 10, a listening socket. The
        // heading of the table doesn't begin with a number and fails to match. An IPv6 address has
        // 32 digits, for which the array has room with its final zero.
        if (std::sscanf(line.c_str(), "%*d: %32[^:]:%x %*s %x", address, &port, &state) == 3 &&
            port == console.Port() && state == kListening) {
          found.push_back(address);
        }
      }
    }
    return found;
  }

  Vistrel::Camera& camera_;
  std::optional<cNetSocket> client_{std::in_place};
};

// A camera of that class which has its input without having been initialised.
template <typename Class>
class ServicedCamera : public Class {
 public:
  ServicedCamera() {
    this->input_ = &input;
    this->register_names_[5] = "Control";
  }
  // The input is destroyed before the base class, so whatever still uses it has to end here.
  ~ServicedCamera() override { this->StopActivity(); }

  // A file that is too large for the console, and changes with the fourth reading.
  int LoadFile(std::string_view, std::span<std::uint8_t> buffer) override {
    std::ranges::fill(buffer, 0);
    // The last byte is 0 in the first three readings and 1 from the fourth on, which changes the
    // checksum.
    buffer.back() = ++readings_ >= 4;
    return 5000;
  }

  ScriptedInput input;

 private:
  int readings_ = 0;
};

class Console : public UsbBench {
 protected:
  static constexpr std::uint32_t kKestrel = 150001;
  static constexpr std::uint32_t kBar = 160001;  // of the scene "bar"
};

TEST_F(Console, ListensOnLoopbackOnlyAndEndsWithItsClient) {
  ServicedCamera<Vistrel::UsbCamera> camera;
  camera.SetName("Test #5");
  ConsoleSession first(camera), second(camera);
  // ctest runs every test in a process of its own, and this is the first in its file.
  EXPECT_EQ(first.console.Port(), 12010);
  EXPECT_EQ(second.console.Port(), 12011);
  EXPECT_THAT(first.addresses, testing::ElementsAre("0100007F"));
  EXPECT_EQ(
      first.greeting,
      "Lumora Device Debug Console\r\nDevice: Test #5\r\nType 'help' for command list\r\n\r\n");
  first.ReadUntil("Camera #0> ");
  EXPECT_FALSE(first.console.IsDisconnected());

  // The two consoles end from opposite sides: the first by a command, the second because its
  // client goes away.
  first.Type("quit");
  first.ReadUntil("Shutting down...\r\n");
  second.HangUp();
  EXPECT_TRUE(Eventually(
      [&] { return first.console.IsDisconnected() && second.console.IsDisconnected(); }));
}

TEST_F(Console, RunsItsCommands) {
  struct Case {
    std::string line, answer;
    std::vector<ScriptedInput::Message> sent = {};
  };
  const std::string outgoing = "== Outgoing Communication ================= Byte Count: ";
  const std::string no_file = "Invalid command. Format: savefile <filename> <size>\r\n";
  // The order matters, because the cases share one console: "showcomm OUT 1" leaves one more dump,
  // which the next "send" uses up, so "SEND  7" prints nothing. Of 1FE only the low byte FE is
  // sent. In the line with 250 spaces, 4 + 250 + 1 characters make 255, so the 1 still counts and
  // the 2 doesn't. The size 4294967297 is 2^32 + 1 and would pass as 1 if it were cut to 32 bits.
  const Case cases[] = {
      {"send 1 2 3 4 5 6 7 8 9 a b c d e f 10 1FE",
       outgoing +
           "    17\r\n0000  01 02 03 04  05 06 07 08   09 0A 0B 0C  0D 0E 0F 10 \r\n0010  FE \r\n",
       {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 0xFE}}},
      {"showcomm OUT 1", ""},
      {"send 000000011 zf", outgoing + "     2\r\n0000  00 0F \r\n", {{0, 15}}},
      {"  SEND  7", "", {{7}}},
      {"send", ""},
      {"", ""},
      {"send" + std::string(250, ' ') + "12", "", {{1}}},  // the line ends after 255 characters
      {"HELP", "Unknown command: Type 'help' for a list of available commands.\r\n"},
      {"regwr 1e aff",
       "Writing value 0xaff to registry address 0x1e\r\n",
       {{0x19, 0x1E, 16, 0xA, 0xFF}}},
      {"regwr 1e", "Invalid command. Format: regwr <register address> <value>\r\n"},
      {"i2cinit",
       "Resending I2C configuration script\r\n",
       {{0x19, 20, 15, 0, 1}, {32}, {0x19, 20, 15, 0, 0}}},
      {"option gain 1.5", "Failed to set gain = 1.500000\r\n"},
      {"savefile a 4097", no_file},
      {"savefile a -1", no_file},
      {"savefile a 4294967297", no_file},
      {"savefile a 4096",
       "Writing file \"a\" of size 4096 to device.\r\nFailed to write file \"a\" to device.\r\n"},
      {"regmap", "Register Map   Address   Description\r\n" + std::string(39, '-') +
                     "\r\n               0x05      Control\r\n" + std::string(39, '-') + "\r\n"},
  };
  ServicedCamera<Vistrel::UsbCamera> camera;
  ConsoleSession session(camera);
  for (const Case& c : cases) {
    EXPECT_EQ(session.Ask(c.line), c.answer) << c.line;
    // The line has been carried out by now, since Ask() waited for the command after it. The cases
    // that send nothing show that this second command writes nothing either.
    EXPECT_EQ(camera.input.TakeWritten(), c.sent) << c.line;
  }
  EXPECT_EQ(std::ranges::count(session.Ask("?"), '\n'), 3 + 19 + 4);
  session.Ask("maskburst 4");
  EXPECT_THAT(camera.input.TakeWritten(), testing::ElementsAre(testing::SizeIs(103)));

  const std::string loaded = session.Ask("loadfile large");
  EXPECT_THAT(loaded, HasSubstr("Read 4096 bytes from file \"large\""));
  // The dump has 16 bytes in a row, so 4096 bytes take 256 rows, besides two other lines.
  EXPECT_EQ(std::ranges::count(loaded, '\n'), 2 + 4096 / 16);
  // Without a name the file is read again and again. The command before was the first reading, so
  // the numbers 1 to 3 are readings 2 to 4, and the changed byte shows up at number 3.
  session.Type("loadfile");
  EXPECT_THAT(session.ReadUntil("CRC Mismatch detected\r\n"),
              testing::ContainsRegex("#    3: Read 4096 bytes .CRC8: [0-9]+.\r\nCRC"));
}

TEST_F(Console, PassesOtherLinesToAnEthernetDevice) {
  ServicedCamera<Vistrel::CameraRev11> camera;
  ConsoleSession session(camera);
  EXPECT_EQ(session.Ask("fan 3"), "");
  // The text starts at byte 8, and zeros fill the record up to 264 bytes whatever the length of
  // the line.
  ScriptedInput::Message record{30, 0, 0, 0, 0, 0, 0, 0, 'f', 'a', 'n', ' ', '3'};
  record.resize(264);
  EXPECT_THAT(camera.input.TakeWritten(), testing::ElementsAre(record));
  // The percent sign must come out as it went in, which it wouldn't if the device's text served as
  // a printf format.
  camera.IncomingData(ScriptedInput::Message{25, 0, 0, 0, '9', '%', 's'});
  session.ReadUntil("9%s\r\n");
}

TEST_F(Console, TalksToASimulatedCameraAndAClientThatStopsReadingHoldsUpNoFrame) {
  // With a reporter of its own, because here the device is to misread something.
  std::atomic<int> strange = 0;
  const sim::Scene scene = SceneOfSpots({BenchCamera(kKestrel, 12)});
  devices_.emplace(
      scene, sim::UsbSocketName(),
      [&](const nlohmann::json& event) {
        if (event["event"] != "misread") return;
        EXPECT_EQ(event["message"], "1f 2b 1e");
        ++strange;
      },
      [&](std::uint32_t frame) { return scene.MarkersAt(frame); });
  devices_->Start();
  {
    HeldCamera camera(kKestrel);
    ConsoleSession session(*camera);
    session.Type("send 1f 2b 1e");
    EXPECT_TRUE(Eventually([&] { return strange == 1; }));
    EXPECT_THAT(session.Ask("INFO"),
                HasSubstr("Serial Number: 150001\r\nResolution   : 640,480\r\n"));
    session.Ask("regwr 70 a05");
    EXPECT_TRUE(Eventually([&] {  // a busy machine may miss the answer
      // 0xa05 is 10 * 256 + 5 = 2565, and the binary form is filled up to 16 digits.
      return session.Ask("regre 70")
          .ends_with(
              "Registry Address: 0x70 = 0xa05 (Decimal: 2565) (Binary: 0000101000000101)\r\n");
    }));

    // The dumps of these images are more than the sockets between console and client hold.
    session.Ask("showdata 12");
    camera->SetVideoType(eVideoMode::kGrayscale);
    camera->Start();
    int images = 0;
    // Nobody reads from the client any more, so the fifteenth image arrives only if the camera's
    // frames don't wait for the console's output.
    EXPECT_TRUE(camera.Watch([&](const SeenFrame&) { return ++images == 15; }));
  }
  Vistrel::CameraManager::DestroyInstance();
  // devices_ belongs to the fixture and would outlive the scene and the counter, to which its
  // callbacks hold references.
  devices_.reset();
}

TEST_F(Console, GivesNoValueOfARegisterThatWasNotAnswered) {
  Play(SceneOfSpots({BenchCamera(kKestrel, 12)}));
  const HeldCamera camera(kKestrel);
  ConsoleSession session(*camera);
  Order("mute", kKestrel);
  const std::string answer = session.Ask("regre 1");
  EXPECT_THAT(answer, HasSubstr("Error reading registry address\r\n"));
  // A value would be printed behind these words, as the test above shows, so the error has to
  // stand alone.
  EXPECT_THAT(answer, Not(HasSubstr("Registry Address")));
}

TEST_F(Console, TheEndlessReadTestEndsWithTheConsoleOrItsClient) {
  Play(ShippedScene("bar"));
  const HeldCamera bar(kBar);
  // Both rounds use the same camera, so the second also shows that it takes a new console after a
  // read test was broken off.
  for (const bool removed : {true, false}) {
    ConsoleSession session(*bar);
    session.Ask("showcomm out 0");
    session.Type("loadfile");
    session.ReadUntil("#    2: Read");
    // A line that waits while the read test runs mustn't keep the console from ending.
    session.Type("typed meanwhile");
    removed ? session.Remove() : session.HangUp();
    EXPECT_TRUE(Eventually([&] { return session.console.IsDisconnected(); }));
  }
}

}  // namespace
