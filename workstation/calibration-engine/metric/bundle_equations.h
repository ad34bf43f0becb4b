#pragma once

#include <Eigen/Cholesky>
#include <Eigen/Core>
#include <Eigen/LU>
#include <algorithm>
#include <vector>

// The normal equations of a bundle adjustment: how the errors change with the parameters of every
// camera, and with those of every group of points that the cameras see.
template <int kCameraSize, int kGroupSize>
class BundleEquations {
 public:
  using CameraStep = Eigen::Matrix<double, kCameraSize, 1>;
  using GroupStep = Eigen::Matrix<double, kGroupSize, 1>;
  struct Steps {
    std::vector<CameraStep> cameras;
    std::vector<GroupStep> groups;
  };

  BundleEquations(size_t cameras, size_t groups)
      : cameras_(cameras, {CameraBlock::Zero(), CameraStep::Zero()}), groups_(groups) {}

  // Errors of what one camera sees of a group, with their derivatives. A group's cameras come in
  // ascending order.
  template <int kErrors>
  void Add(int camera, size_t group, double weight, const Eigen::Matrix<double, kErrors, 1>& errors,
           const Eigen::Matrix<double, kErrors, kCameraSize>& by_camera,
           const Eigen::Matrix<double, kErrors, kGroupSize>& by_group) {
    AddToCamera<kErrors>(camera, weight, errors, by_camera);
    AddToGroup<kErrors>(group, weight, errors, by_group);
    std::vector<Coupling>& couplings = groups_[group].couplings;
    if (couplings.empty() || couplings.back().camera != camera) {
      couplings.push_back({camera, CouplingBlock::Zero()});
    }
    couplings.back().block += weight * by_camera.transpose() * by_group;
  }

  // Errors that concern a camera or a group alone.
  template <int kErrors>
  void AddToCamera(int camera, double weight, const Eigen::Matrix<double, kErrors, 1>& errors,
                   const Eigen::Matrix<double, kErrors, kCameraSize>& by_camera) {
    cameras_[camera].own += weight * by_camera.transpose() * by_camera;
    cameras_[camera].gradient += weight * by_camera.transpose() * errors;
  }
  template <int kErrors>
  void AddToGroup(size_t group, double weight, const Eigen::Matrix<double, kErrors, 1>& errors,
                  const Eigen::Matrix<double, kErrors, kGroupSize>& by_group) {
    groups_[group].own += weight * by_group.transpose() * by_group;
    groups_[group].gradient += weight * by_group.transpose() * errors;
  }

  // Parameters on which no error depends stay as they are. The groups are eliminated first, which
  // leaves a system of the size of the cameras.
  Steps Solve(double damping) const {
    const Reduced reduced = Reduce(damping);
    const Eigen::VectorXd solution = reduced.Factorize().solve(-reduced.gradient);
    Steps steps;
    for (size_t i = 0; i < cameras_.size(); ++i) {
      steps.cameras.push_back(
          solution.segment<kCameraSize>(kCameraSize * static_cast<Eigen::Index>(i)));
    }
    for (size_t g = 0; g < groups_.size(); ++g) {
      GroupStep pull = groups_[g].gradient;
      for (const Coupling& coupling : groups_[g].couplings) {
        pull += coupling.block.transpose() * steps.cameras[coupling.camera];
      }
      steps.groups.push_back(-reduced.group_inverses[g] * pull);
    }
    return steps;
  }

  Eigen::Index CountCameraParameters() const { return kCameraSize * std::ssize(cameras_); }

  // The variance of each quantity that depends on the cameras' parameters by its row, when errors
  // of weight 1 have the variance 1. No quantity may depend on what no error depends on, like the
  // place of the whole world.
  Eigen::VectorXd VariancesOf(const Eigen::MatrixXd& by_cameras) const {
    constexpr double kOnlyForTheRest = 1e-10;
    const Eigen::MatrixXd covariances =
        Reduce(kOnlyForTheRest).Factorize().solve(by_cameras.transpose());
    return (by_cameras.transpose().array() * covariances.array()).colwise().sum();
  }

 private:
  using CameraBlock = Eigen::Matrix<double, kCameraSize, kCameraSize>;
  using GroupBlock = Eigen::Matrix<double, kGroupSize, kGroupSize>;
  using CouplingBlock = Eigen::Matrix<double, kCameraSize, kGroupSize>;
  struct Camera {
    CameraBlock own;
    CameraStep gradient;
  };
  struct Coupling {
    int camera;
    CouplingBlock block;
  };
  struct Group {
    GroupBlock own = GroupBlock::Zero();
    GroupStep gradient = GroupStep::Zero();
    std::vector<Coupling> couplings;
  };

  struct Reduced {
    Eigen::LDLT<Eigen::MatrixXd, Eigen::Lower> Factorize() const {
      return Eigen::LDLT<Eigen::MatrixXd, Eigen::Lower>(system);
    }

    Eigen::MatrixXd system;  // only the lower half is filled
    Eigen::VectorXd gradient;
    std::vector<GroupBlock> group_inverses;
  };

  Reduced Reduce(double damping) const {
    const auto size = kCameraSize * static_cast<Eigen::Index>(cameras_.size());
    Reduced reduced{Eigen::MatrixXd::Zero(size, size), Eigen::VectorXd(size), {}};
    for (size_t i = 0; i < cameras_.size(); ++i) {
      const auto row = kCameraSize * static_cast<Eigen::Index>(i);
      reduced.system.template block<kCameraSize, kCameraSize>(row, row) =
          Damped(cameras_[i].own, damping);
      reduced.gradient.template segment<kCameraSize>(row) = cameras_[i].gradient;
    }
    for (const Group& group : groups_) {
      const GroupBlock& inverse =
          reduced.group_inverses.emplace_back(Damped(group.own, damping).inverse());
      for (const Coupling& first : group.couplings) {
        const CouplingBlock eliminated = first.block * inverse;
        reduced.gradient.template segment<kCameraSize>(kCameraSize * first.camera) -=
            eliminated * group.gradient;
        for (const Coupling& second : group.couplings) {
          if (second.camera > first.camera) break;
          reduced.system.template block<kCameraSize, kCameraSize>(kCameraSize * first.camera,
                                                                  kCameraSize * second.camera) -=
              eliminated * second.block.transpose();
        }
      }
    }
    return reduced;
  }

  template <typename Block>
  static Block Damped(Block block, double damping) {
    for (int i = 0; i < block.rows(); ++i) {
      block(i, i) = block(i, i) > 0 ? block(i, i) * (1 + damping) : 1;
    }
    return block;
  }

  std::vector<Camera> cameras_;
  std::vector<Group> groups_;
};

// How far real lenses are from the ideal, as standard deviations. They decide where the samples
// tell little.
struct LensSpread {
  static constexpr double kAspect = 0.002;  // of the focal length
  static constexpr double kCentre = 0.006;  // of the image's width and height together
  static constexpr double kRadial = 0.2;
  static constexpr double kTangential = 0.02;
};

// Levenberg and Marquardt's way downhill. The problem says what a solution costs (CostOf), gives
// the equations there (Linearize) and takes steps (Moved).
template <typename Solution, typename Problem, typename MustStop>
Solution DescendInSteps(Solution solution, const Problem& problem, int most_steps,
                        MustStop must_stop) {
  constexpr double kWorthwhile = 1e-5;  // of the cost
  constexpr double kMostDamping = 1e6, kLeastDamping = 1e-9;
  double damping = 1e-3;
  double cost = problem.CostOf(solution);
  for (int step = 0; step < most_steps; ++step) {
    const auto equations = problem.Linearize(solution);
    bool has_moved = false;
    double gain = 0;
    while (!has_moved && damping < kMostDamping) {
      if (must_stop()) return solution;
      Solution trial = problem.Moved(solution, equations.Solve(damping));
      const double trial_cost = problem.CostOf(trial);
      has_moved = trial_cost < cost;
      if (!has_moved) {
        damping *= 10;
        continue;
      }
      gain = 1 - trial_cost / cost;
      cost = trial_cost;
      solution = std::move(trial);
      damping = std::max(damping / 10, kLeastDamping);
    }
    if (gain < kWorthwhile) break;
  }
  return solution;
}

// The standard deviation along one axis of normal errors in the plane, by the median of their
// lengths, on which few that are far off have no influence. Reorders the lengths.
inline double DeviationOfLengths(std::vector<double>& lengths) {
  constexpr double kMedianPerDeviation = 1.1774;
  if (lengths.empty()) return 0;
  const auto middle = lengths.begin() + std::ssize(lengths) / 2;
  std::ranges::nth_element(lengths, middle);
  return *middle / kMedianPerDeviation;
}

// By how much less than an ordinary one an error counts in a robust adjustment, and what it costs.
struct RobustWeight {
  explicit RobustWeight(double noise) : square_limit(9 * noise * noise) {}  // three deviations

  double Of(double square) const { return 1 / (1 + square / square_limit); }
  double Cost(double square) const { return square_limit * std::log1p(square / square_limit); }

  double square_limit;
};
