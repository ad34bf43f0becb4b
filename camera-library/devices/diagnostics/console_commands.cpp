#include "camera-library/devices/diagnostics/console_commands.h"

#include <algorithm>
#include <bitset>
#include <charconv>
#include <climits>
#include <cmath>
#include <numeric>
#include <optional>
#include <random>

#include "camera-library/core/toolkit/text_compare.h"
#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/diagnostics/console.h"
#include "camera-library/devices/startup_settings.h"

namespace Vistrel {

cCommandArguments::cCommandArguments(std::string_view line) {
  constexpr std::size_t kLongestWord = 255;
  bool in_word = false;
  for (const char letter : line) {
    if (letter == ' ') in_word = false;
    if (letter < '!' || letter > '~') continue;
    if (!std::exchange(in_word, true)) words_.emplace_back();
    if (words_.back().size() < kLongestWord) words_.back() += letter;
  }
}

int cCommandArguments::Hexadecimal(int i) const {
  const std::string word = Text(i);
  if (word.size() > 8) return 0;
  std::uint32_t value = 0;
  for (const char digit : word) value = value << 4 | static_cast<unsigned>(Core::HexValue(digit));
  return static_cast<int>(value);
}

int cCommandArguments::Decimal(int i) const {
  return static_cast<int>(
      std::clamp<long>(std::strtol(Text(i).c_str(), nullptr, 10), INT_MIN, INT_MAX));
}

void cCommandLineCommand::PrintHelp(cModuleConsole& console, Camera& /*camera*/) const {
  console.Print("%s\r\n", std::string(help_).c_str());
}

namespace {

constexpr int kLargestTestFile = 4096;  // bytes
constexpr char kUnnamedRegister[] = "----";
constexpr std::array<std::uint8_t, 1> kReadStatusPacket{29};
constexpr std::array<std::uint8_t, 1> kRunI2CScriptPacket{32};

std::vector<std::uint8_t> LoadTestFile(Camera& camera, const std::string& name) {
  std::vector<std::uint8_t> content(kLargestTestFile);
  content.resize(std::clamp(camera.LoadFile(name, content), 0, kLargestTestFile));
  return content;
}

// Looks for a storage that doesn't always give the same.
void ReadEndlessly(cModuleConsole& console, Camera& camera) {
  console.OutgoingCommDisplay(false);
  console.Print("Reading file endlessly...\r\n");
  std::optional<std::uint8_t> previous;
  for (unsigned round = 1; console.KeepsRunning(); ++round) {
    const std::vector<std::uint8_t> content = LoadTestFile(camera, "");
    const std::uint8_t sum = CRC8(content);
    console.Print("#%5u: Read %zu bytes (CRC8: %d)\r\n", round, content.size(), sum);
    if (previous && *previous != sum) {
      console.Print("CRC Mismatch detected\r\n");
      break;
    }
    previous = sum;
    Core::SleepMilliseconds(1);  // a camera without a storage answers at once
  }
  console.OutgoingCommDisplay(true);
}

void SpinForTwoSeconds(ThreadInfo& thread) {
  double sum = 0;
  for (const cPrecisionTimeBase clock; clock.Elapsed() < 2 && !thread.StopRequested();) {
    for (int i = 0; i < 1000; ++i) sum = std::sqrt(sum + i);
  }
  std::printf("%d\n", static_cast<int>(sum));
}

struct cInfoCommand : cCommandLineCommand {
  cInfoCommand() : cCommandLineCommand("info           Show device info") {}
  void Execute(cModuleConsole& console, Camera& camera, const cCommandArguments&) const override {
    console.Print("Device Name  : %s\r\n", camera.Name().c_str());
    console.Print("Serial Number: %d\r\n", camera.Serial());
    console.Print("Resolution   : %d,%d\r\n", camera.PhysicalPixelWidth(),
                  camera.PhysicalPixelHeight());
    console.Print("Default Rate : %d Frames/sec\r\n", camera.HardwareFrameRate());
    console.Print("Imager       : %.2fmm x %.2fmm\r\n", camera.ImagerWidth(),
                  camera.ImagerHeight());
    if (camera.IsHighPowerModeSupported()) {
      console.Print("PowerDefault : 0x%x\r\n", camera.LowPowerSetting());
    }
  }
};

struct cShowDataCommand : cCommandLineCommand {
  cShowDataCommand() : cCommandLineCommand("showdata [n]   Show incoming [n] data packets.") {}
  void Execute(cModuleConsole& console, Camera&,
               const cCommandArguments& arguments) const override {
    console.ShowIncomingData(arguments.Count() < 2 ? cModuleConsole::kEveryPacket
                                                   : arguments.Decimal(1));
  }
};

struct cShowCommCommand : cCommandLineCommand {
  cShowCommCommand()
      : cCommandLineCommand("showcomm in/out [n] Show incoming/outgoing [n] comm packets.") {}
  void Execute(cModuleConsole& console, Camera&,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() < 3) {
      console.ShowIncomingComm(cModuleConsole::kEveryPacket);
      console.ShowOutgoingComm(cModuleConsole::kEveryPacket);
    } else if (CaselessStringEqual(arguments.Text(1), "in")) {
      console.ShowIncomingComm(arguments.Decimal(2));
    } else if (CaselessStringEqual(arguments.Text(1), "out")) {
      console.ShowOutgoingComm(arguments.Decimal(2));
    }
  }
};

struct cSendCommand : cCommandLineCommand {
  cSendCommand()
      : cCommandLineCommand("send <values>  Send data to device. Example: send 1f 2b 1e") {}
  void Execute(cModuleConsole&, Camera& camera, const cCommandArguments& arguments) const override {
    std::vector<std::uint8_t> packet;
    for (int i = 1; i < arguments.Count(); ++i) {
      packet.push_back(static_cast<std::uint8_t>(arguments.Hexadecimal(i)));
    }
    if (!packet.empty()) camera.WriteToInput(packet);
  }
};

struct cSPIWriteCommand : cCommandLineCommand {
  cSPIWriteCommand()
      : cCommandLineCommand("spiwr          Write to SPI Register. Example: spiwr 1e aff") {}
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() != 3) {
      console.Print("Invalid command. Format: spiwr <register address> <value>\r\n");
      return;
    }
    const int address = arguments.Hexadecimal(1), value = arguments.Hexadecimal(2);
    console.Print("Writing value 0x%x to SPI address 0x%x\r\n", value, address);
    camera.SPIRegWrite(address, value);
  }
};

struct cRegWriteCommand : cCommandLineCommand {
  cRegWriteCommand()
      : cCommandLineCommand("regwr          Write to a register. Example: regwr 1e aff") {}
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() != 3) {
      console.Print("Invalid command. Format: regwr <register address> <value>\r\n");
      return;
    }
    const int address = arguments.Hexadecimal(1), value = arguments.Hexadecimal(2);
    console.Print("Writing value 0x%x to registry address 0x%x\r\n", value, address);
    camera.FPGARegWrite(address, 16, value, kUnnamedRegister);
  }
};

struct cRegReadCommand : cCommandLineCommand {
  cRegReadCommand()
      : cCommandLineCommand("regre          Read from a register. Example: regre 01") {}
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() != 2) {
      console.Print("Invalid command. Format: regre <register address>\r\n");
      return;
    }
    const int address = arguments.Hexadecimal(1);
    console.Print("Reading registry address 0x%x\r\n", address);
    if (camera.IsEthernet()) {
      camera.FPGARegRead(address);  // the value comes as a debug message
      return;
    }
    const int value = camera.AskRegister(std::make_shared<cCommand_RegRead>(address));
    if (value < 0) {
      console.Print("Error reading registry address\r\n");
      return;
    }
    console.Print("Registry Address: 0x%x = 0x%x (Decimal: %d) (Binary: %s)\r\n", address, value,
                  value, std::bitset<16>(value).to_string().c_str());
  }
};

struct cFPGAInitCommand : cCommandLineCommand {
  cFPGAInitCommand() : cCommandLineCommand("fpgainit       Re-initialize device FPGA") {}
  void Execute(cModuleConsole& console, Camera& camera, const cCommandArguments&) const override {
    console.Print("Resending FPGA initialization\r\n");
    camera.Internal_InitializeFPGA();
    camera.WriteToInput(kReadStatusPacket);
    camera.WriteToInput(kRunI2CScriptPacket);
    camera.FPGARegWrite(20, 16, 0, kUnnamedRegister);
    camera.FPGARegWrite(16, 16, 1, kUnnamedRegister);
  }
};

struct cI2CInitCommand : cCommandLineCommand {
  cI2CInitCommand() : cCommandLineCommand("i2cinit        Resend I2C configuration script") {}
  void Execute(cModuleConsole& console, Camera& camera, const cCommandArguments&) const override {
    console.Print("Resending I2C configuration script\r\n");
    camera.FPGARegWrite(20, 15, 1, kUnnamedRegister);
    camera.WriteToInput(kRunI2CScriptPacket);
    camera.FPGARegWrite(20, 15, 0, kUnnamedRegister);
  }
};

struct cAbortDataPipe : cCommandLineCommand {
  cAbortDataPipe() : cCommandLineCommand("abortdatapipe  Abort camera's USB data pipe") {}
  void Execute(cModuleConsole& console, Camera& camera, const cCommandArguments&) const override {
    console.Print("Aborting camera's USB data pipe (read thread will terminate)\r\n");
    camera.Internal_AbortDataPipe();
  }
};

struct cResetDataPipe : cCommandLineCommand {
  cResetDataPipe() : cCommandLineCommand("resetdatapipe  Reset camera's USB data pipe") {}
  void Execute(cModuleConsole& console, Camera& camera, const cCommandArguments&) const override {
    console.Print("Resetting camera's USB data pipe (restarting read thread)\r\n");
    camera.Internal_ResetDataPipe();
  }
};

struct cDisableDataReads : cCommandLineCommand {
  cDisableDataReads() : cCommandLineCommand("ddr            Disable pending data pipe reads") {}
  void Execute(cModuleConsole& console, Camera&, const cCommandArguments&) const override {
    console.Print("[DISABLED COMMAND] Disabling pending camera data pipe reads\r\n");
  }
};

struct cEnableDataReads : cCommandLineCommand {
  cEnableDataReads() : cCommandLineCommand("edr            Enable pending data pipe reads") {}
  void Execute(cModuleConsole& console, Camera&, const cCommandArguments&) const override {
    console.Print("[DISABLED COMMAND] Enabling pending camera data pipe reads\r\n");
  }
};

struct cFileWriteCommand : cCommandLineCommand {
  cFileWriteCommand()
      : cCommandLineCommand(
            "savefile       Write to the device storage. Example: savefile <filename> <size>") {}
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    const std::string name = arguments.Text(1);
    const int size = arguments.Decimal(2);
    if (arguments.Count() != 3 || size < 0 || size > kLargestTestFile) {
      console.Print("Invalid command. Format: savefile <filename> <size>\r\n");
      return;
    }
    console.Print("Writing file \"%s\" of size %d to device.\r\n", name.c_str(), size);
    std::vector<std::uint8_t> content(size);
    std::iota(content.begin(), content.end(), std::uint8_t{0});
    if (!camera.SaveFile(name, content)) {
      console.Print("Failed to write file \"%s\" to device.\r\n", name.c_str());
    }
  }
};

struct cFileReadCommand : cCommandLineCommand {
  cFileReadCommand()
      : cCommandLineCommand(
            "loadfile       Read to the device storage. Example: loadfile <filename>") {}
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() == 1) {
      ReadEndlessly(console, camera);
      return;
    }
    if (arguments.Count() != 2) {
      console.Print("Invalid command. Format: loadfile <filename>\r\n");
      return;
    }
    const std::string name = arguments.Text(1);
    console.Print("Reading file \"%s\"\r\n", name.c_str());
    const std::vector<std::uint8_t> content = LoadTestFile(camera, name);
    console.Print("Loaded data block:");
    console.DumpBlock(content);
    console.Print("Read %zu bytes from file \"%s\" (CRC8: %d)\r\n", content.size(), name.c_str(),
                  CRC8(content));
  }
};

struct cCameraOptionCommand : cCommandLineCommand {
  cCameraOptionCommand()
      : cCommandLineCommand("option         Send camera option: option <optioname> <optionvalue>") {
  }
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() != 3) {
      console.Print("Invalid command. Format: option <cameraoption> <optionvalue>\r\n");
      return;
    }
    const std::string name = arguments.Text(1), number = arguments.Text(2);
    float value = 0;
    std::from_chars(number.data() + number.starts_with('+'), number.data() + number.size(), value);
    const bool taken = camera.SetCameraParameter(name, value);
    console.Print(taken ? "Set %s = %f\r\n" : "Failed to set %s = %f\r\n", name.c_str(), value);
  }
};

struct cCameraMaskBurstCommand : cCommandLineCommand {
  cCameraMaskBurstCommand()
      : cCommandLineCommand(
            "maskburst      Write a burst of mask data Format: maskburst <address>.") {}
  void Execute(cModuleConsole& console, Camera& camera,
               const cCommandArguments& arguments) const override {
    if (arguments.Count() != 2) {
      console.Print("Invalid command. Format: maskburst <register address>\r\n");
      return;
    }
    constexpr std::uint8_t kMaskBurst = 41, kValues = 50;
    const int address = arguments.Hexadecimal(1);
    console.Print("Writing 50 values to 0x%x\r\n", address);
    std::array<std::uint8_t, 3 + 2 * kValues> packet{kMaskBurst, static_cast<std::uint8_t>(address),
                                                     kValues};
    std::random_device random;
    std::generate(packet.begin() + 3, packet.end(), [&] { return random() % 255; });
    camera.WriteToInput(packet);
  }
};

struct cCameraRegisterMapCommand : cCommandLineCommand {
  cCameraRegisterMapCommand()
      : cCommandLineCommand("regmap         Show real-time camera register map") {}
  void Execute(cModuleConsole& console, Camera& camera, const cCommandArguments&) const override {
    constexpr char kRule[] = "---------------------------------------\r\n";
    console.Print("Register Map   Address   Description\r\n");
    console.Print(kRule);
    for (int address = 0; address < 256; ++address) {
      if (const char* const description = camera.GetRegisterMap(address)) {
        console.Print("               0x%02x      %s\r\n", address, description);
      }
    }
    console.Print(kRule);
  }
};

struct cCameraHammerCPUCommand : cCommandLineCommand {
  cCameraHammerCPUCommand()
      : cCommandLineCommand("hammercpu      Load CPU cores heavily momentarily") {}
  void Execute(cModuleConsole& console, Camera&, const cCommandArguments&) const override {
    console.Print("Loading CPU cores heavily\r\n");
    std::array<ThreadInfo, 10> threads;
    for (ThreadInfo& thread : threads) {
      thread.StartThread(SpinForTwoSeconds);
      thread.SetTimeCritical();
    }
    while (std::ranges::any_of(threads, &ThreadInfo::IsThreadRunning)) Core::SleepMilliseconds(10);
    console.Print("complete\r\n");
  }
};

template <typename... Command>
std::vector<std::unique_ptr<cCommandLineCommand>> OneOfEach() {
  std::vector<std::unique_ptr<cCommandLineCommand>> commands;
  (commands.push_back(std::make_unique<Command>()), ...);
  return commands;
}

}  // namespace

std::vector<std::unique_ptr<cCommandLineCommand>> ConsoleCommands() {
  return OneOfEach<cInfoCommand, cShowDataCommand, cShowCommCommand, cSendCommand, cSPIWriteCommand,
                   cRegWriteCommand, cRegReadCommand, cFPGAInitCommand, cI2CInitCommand,
                   cAbortDataPipe, cResetDataPipe, cDisableDataReads, cEnableDataReads,
                   cFileWriteCommand, cFileReadCommand, cCameraOptionCommand,
                   cCameraMaskBurstCommand, cCameraRegisterMapCommand, cCameraHammerCPUCommand>();
}

}  // namespace Vistrel
