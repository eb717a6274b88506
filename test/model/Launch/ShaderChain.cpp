//===- ShaderChain.cpp - Run shaders that waves execute in turn -----------===//

#include "ShaderChain.h"
#include "Chip/TargetFeatures.h"
#include <map>
#include <memory>
#include <set>

using namespace model;

//===----------------------------------------------------------------------===//
// Registers between shaders
//===----------------------------------------------------------------------===//

static std::string getRegister(const ShaderSymbol &S) {
  const unsigned Component = S.Register;
  return (S.IsHalf ? "hr" : "r") + std::to_string(Component / 4) + "." +
         "xyzw"[Component % 4];
}

/// Returns an error message if two inputs have the same register.
static std::string checkInputs(const Shader &S) {
  std::set<std::pair<bool, unsigned>> Taken;
  for (const ShaderSymbol &Input : S.Inputs)
    for (unsigned C = Input.FirstInUse;
         !Input.IsInterpolated && C < Input.NumComponents; ++C)
      if (!Taken.insert({Input.IsHalf, Input.Register + C}).second)
        return Input.Name + " has the same register as another input";
  return "";
}

/// Returns the symbol with the name of \p S, or null.
static const ShaderSymbol *find(llvm::ArrayRef<ShaderSymbol> Symbols,
                                const ShaderSymbol &S) {
  const auto *Found = llvm::find_if(
      Symbols, [&](const ShaderSymbol &Other) { return Other.Name == S.Name; });
  return Found == Symbols.end() ? nullptr : Found;
}

/// Returns an error message if the records of the two shaders disagree.
static std::string checkRecords(const Shader &From, const Shader &To) {
  for (const ShaderSymbol &Input : To.Inputs) {
    const std::string Reads = To.File + " reads " + Input.Name;
    const ShaderSymbol *Source = find(From.Outputs, Input);
    if (!Source)
      Source = find(From.Inputs, Input);
    if (!Source)
      return Reads + ", which " + From.File + " doesn't declare";
    if (Source->Usage != Input.Usage)
      return Reads + " with usage " + std::to_string(Input.Usage) + ", but " +
             From.File + " declares " + std::to_string(Source->Usage);
    if (Source->NumComponents < Input.NumComponents)
      return Reads + " with more components than in " + From.File;
    if (getRegister(*Source) != getRegister(Input))
      return Reads + " from " + getRegister(Input) + ", but " + From.File +
             " has it in " + getRegister(*Source);
  }
  return "";
}

//===----------------------------------------------------------------------===//
// Waves
//===----------------------------------------------------------------------===//

namespace {
/// A wave of the group, which executes the shaders in turn.
class ChainedWave {
public:
  ChainedWave(llvm::ArrayRef<Shader *> Chain, const GroupLanes &Lanes,
              unsigned Number, GlobalMemory &Memory,
              std::vector<uint8_t> &Local, llvm::raw_ostream *Trace);

  void setInputs(GetInput Input);
  /// Runs until the last shader ends or all lanes wait at a barrier. Returns a
  /// description of a fault, or an empty string.
  std::string run();
  bool isDone() const { return HasEnded; }
  void leaveBarrier() { W->leaveBarrier(); }
  /// The shader and instruction at which the wave waits.
  std::pair<unsigned, uint32_t> getBarrier() const {
    return {Position, W->position()};
  }
  void getOutputs(SetOutput Output) const;

private:
  /// Creates the wave for the current shader.
  std::unique_ptr<Wave> createWave() const;
  /// Returns the lanes that execute the current shader.
  LaneMask getLanes() const;
  std::string startNext();
  std::string describe(const std::string &Problem) const;

  const llvm::ArrayRef<Shader *> Chain;
  const GroupLanes &Lanes;
  const unsigned Number, First, Count; ///< First and Count are lanes.
  GlobalMemory &Memory;
  std::vector<uint8_t> &Local;
  llvm::raw_ostream *const Trace;
  unsigned Position = 0; ///< Of the current shader.
  bool HasEnded = false;
  std::unique_ptr<Wave> W;
  /// The initial registers of the current shader's inputs, by name, component
  /// and lane.
  std::map<std::tuple<std::string, unsigned, unsigned>, uint32_t> Initial;
};
} // namespace

ChainedWave::ChainedWave(llvm::ArrayRef<Shader *> Chain,
                         const GroupLanes &Lanes, unsigned Number,
                         GlobalMemory &Memory, std::vector<uint8_t> &Local,
                         llvm::raw_ostream *Trace)
    : Chain(Chain), Lanes(Lanes), Number(Number), First(Number * Lanes.PerWave),
      Count(std::min(Lanes.PerWave, Lanes.Count - First)), Memory(Memory),
      Local(Local), Trace(Trace), W(createWave()) {}

std::unique_ptr<Wave> ChainedWave::createWave() const {
  auto Result = std::make_unique<Wave>(Chain[Position]->P, Memory, Local,
                                       Number, Count, Latencies(), Trace);
  Result->setLanes(getLanes());
  return Result;
}

LaneMask ChainedWave::getLanes() const {
  LaneMask Mask = 0;
  for (unsigned L = 0; L < Count; ++L)
    if (!Lanes.Executes || Lanes.Executes(Position, First + L))
      Mask |= LaneMask(1) << L;
  return Mask;
}

void ChainedWave::setInputs(GetInput Input) {
  for (const ShaderSymbol &S : Chain[0]->Inputs)
    for (unsigned C = S.FirstInUse; !S.IsInterpolated && C < S.NumComponents;
         ++C)
      for (unsigned L = 0; L < Count; ++L) {
        const uint32_t Bits = S.encode(Input(S, C, First + L));
        Initial[{S.Name, C, L}] = Bits;
        S.write(*W, C, L, Bits);
      }
  Chain[0]->preloadPixels(*W);
}

/// Names the shader if there are several.
std::string ChainedWave::describe(const std::string &Problem) const {
  return (Chain.size() > 1 ? Chain[Position]->File + ": " : "") + Problem;
}

/// Continues with the next shader, whose inputs stay in their registers.
std::string ChainedWave::startNext() {
  if (W->leftForNext() != getLanes())
    return describe("ends in some lanes without chsh");
  const Shader &From = *Chain[Position], &To = *Chain[Position + 1];
  const std::string Overwrites = describe("overwrites ");
  const auto Before = std::exchange(Initial, {});
  ++Position;
  std::unique_ptr<Wave> Next = createWave();
  for (const ShaderSymbol &S : To.Inputs)
    for (unsigned C = 0; C < S.NumComponents; ++C)
      for (unsigned L = 0; L < Count; ++L) {
        const llvm::Optional<uint32_t> Bits = S.read(*W, C, L);
        if (!Bits)
          continue;
        const auto Kept = Before.find({S.Name, C, L});
        if (!find(From.Outputs, S) &&
            (Kept == Before.end() || Kept->second != *Bits))
          return Overwrites + S.Name + ", which " + To.File + " reads";
        Initial[{S.Name, C, L}] = *Bits;
        S.write(*Next, C, L, *Bits);
      }
  Next->continueFrom(*W);
  W = std::move(Next);
  return "";
}

std::string ChainedWave::run() {
  constexpr uint64_t MaxSteps = 1 << 20;
  for (;;) {
    W->run(MaxSteps);
    if (!W->fault().Reason.empty())
      return describe(toString(Chain[Position]->P.Code[W->fault().Position]) +
                      ": " + W->fault().Reason);
    if (W->isWaiting())
      return "";
    if (!W->isDone())
      return describe("does not end");
    Chain[Position]->Cycles += W->cycles();
    ++Chain[Position]->Cycles.Waves;
    if (Position + 1 == Chain.size() || (getLanes() && !W->leftForNext())) {
      HasEnded = true;
      return "";
    }
    const std::string Problem = startNext();
    if (!Problem.empty())
      return Problem;
  }
}

void ChainedWave::getOutputs(SetOutput Output) const {
  // The shader may only start the next one in some waves.
  if (Position + 1 != Chain.size())
    return;
  const LaneMask Executing = getLanes();
  for (const ShaderSymbol &S : Chain.back()->Outputs)
    for (unsigned C = 0; C < S.NumComponents; ++C)
      for (unsigned L = 0; L < Count; ++L)
        if (const llvm::Optional<uint32_t> Bits = S.read(*W, C, L);
            Bits && (Executing >> L & 1) && !W->isDiscarded(L))
          Output(S, C, First + L, S.decode(*Bits));
}

//===----------------------------------------------------------------------===//
// Groups
//===----------------------------------------------------------------------===//

/// Runs all waves to their end. They wait for each other at barriers.
static std::string
runTogether(llvm::ArrayRef<std::unique_ptr<ChainedWave>> Waves) {
  for (;;) {
    const ChainedWave *Waiting = nullptr;
    for (const auto &W : Waves) {
      const std::string Problem = W->isDone() ? "" : W->run();
      if (!Problem.empty())
        return Problem;
      if (W->isDone())
        continue;
      if (Waiting && Waiting->getBarrier() != W->getBarrier())
        return "waves wait at different barriers";
      Waiting = W.get();
    }
    if (!Waiting)
      return "";
    for (const auto &W : Waves)
      if (!W->isDone())
        W->leaveBarrier();
  }
}

std::string model::runChain(llvm::ArrayRef<Shader *> Chain,
                            const GroupLanes &Lanes, GetInput Input,
                            SetOutput Output, GlobalMemory &Memory,
                            llvm::raw_ostream *Trace) {
  std::string Problem;
  for (unsigned N = 0; N < Chain.size() && Problem.empty(); ++N) {
    Chain[N]->preload(Memory);
    Problem = checkInputs(*Chain[N]);
    if (N && Problem.empty())
      Problem = checkRecords(*Chain[N - 1], *Chain[N]);
  }
  if (!Problem.empty())
    return Problem;
  // Not zeros, to detect missing initialisation.
  std::vector<uint8_t> Local(getTargetFeatureValue(KV_LOCAL_MEMORY_SIZE), 0xCD);
  std::vector<std::unique_ptr<ChainedWave>> Waves;
  for (unsigned N = 0; N * Lanes.PerWave < Lanes.Count; ++N) {
    Waves.push_back(
        std::make_unique<ChainedWave>(Chain, Lanes, N, Memory, Local, Trace));
    Waves.back()->setInputs(Input);
  }
  Problem = runTogether(Waves);
  for (const auto &W : Waves)
    if (Problem.empty())
      W->getOutputs(Output);
  return Problem;
}
