/*
 * Creates the nodes of a search network and equips their decoders with the same frames, scores and
 * audio type. Each node keeps a reference to the setup stored here, so the network must outlive
 * its nodes and can't be copied.
 */
#include "tessal/recognizer/net/search_net.h"

#include <utility>

#include "tessal/recognizer/net/plugin_node.h"

namespace tessal {

// The prefetcher goes into the network's own copy of the setup, where the nodes made later find
// it. Without scores there is nothing to compute ahead.
SearchNet::SearchNet(const SearchNetSetup& setup, bool prefetches) : setup_(setup) {
  if (prefetches && setup_.scores != nullptr) {
    prefetcher_ = setup_.services->CreatePrefetcher(*setup_.scores);
    setup_.prefetcher = prefetcher_.get();
  }
}

DecoderSetup SearchNet::SetupFor(Ref<ICtx> context) const {
  DecoderSetup decoder;
  decoder.context = std::move(context);
  decoder.audioType = setup_.decoderType;
  decoder.scores = setup_.scores;
  decoder.frames = setup_.frames;
  return decoder;
}

Ref<DecoderNode> SearchNet::MakeContextNode(Ref<ICtx> context) {
  std::unique_ptr<IDecoder> decoder = setup_.services->CreateDecoder(SetupFor(context));
  // Asked before the decoding strategy, so a plugin context gets its own node whatever its
  // strategy says.
  if (context->UsesKindNetwork()) return Make<PluginNode>(std::move(decoder));
  if (context->GetDecodingStrategy() != 0) return Make<BackwardNode>(std::move(decoder));
  return Make<ForwardNode>(std::move(decoder));
}

Ref<PhoneLoopNode> SearchNet::MakePhoneLoopNode(AcMod& model) {
  // A phone loop searches no grammar: the model takes the place of the context.
  DecoderSetup decoder = SetupFor(nullptr);
  decoder.model = &model;
  std::unique_ptr<IPhoneLoop> loop = setup_.services->CreatePhoneLoop(decoder);
  return loop ? Make<PhoneLoopNode>(std::move(loop)) : nullptr;
}

Ref<SearchNode> SearchNet::MakeResultNode(const SecondPassWanted& wanted, std::uint32_t frame) {
  return Make<ResultNode>(wanted, frame);
}

Ref<SearchNode> SearchNet::MakeSecondPassNode(const SecondPassReady& ready,
                                              std::uint32_t endFrame) {
  return Make<SecondPassNode>(setup_.services->CreateDecoder(SetupFor(ready.context)),
                              ready.searched, endFrame);
}

Ref<SearchNode> SearchNet::MakeAdaptNode(Ref<AcMod> model, const NBestHypothesis& hypothesis,
                                         bool delivers, bool adapts) {
  Ref<ICtx> words = setup_.services->CreateAlignmentContext(std::move(model), hypothesis);
  if (!words) return nullptr;
  return Make<AdaptNode>(setup_.services->CreateDecoder(SetupFor(std::move(words))),
                         hypothesis.endFrame, delivers, adapts);
}

}  // namespace tessal
