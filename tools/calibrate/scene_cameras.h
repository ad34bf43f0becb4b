#pragma once

#include <memory>
#include <nlohmann/json.hpp>
#include <span>

class CCameraBase;

// Calibrated cameras in the form of the simulated cameras' scene files, without any markers.
nlohmann::ordered_json CamerasAsScene(std::span<const std::shared_ptr<CCameraBase>> cameras);
