// A search that a recogniser of the host does.
#pragma once

#include "tessal/recognizer/net/search_nodes.h"
#include "tessal/search/plugin_context.h"

namespace tessal {

class PluginNode final : public ForwardNode {
 public:
  // REQUIRES: the context of the decoder is a plugin context.
  PluginNode(const SearchNetSetup& setup, std::unique_ptr<IDecoder> decoder)
      : ForwardNode(Type::Plugin, setup, std::move(decoder), false),
        plugin_(*decoder_->BorrowContext()->QueryInterface<IPluginCtx>()),
        hearsSamples_(setup.decoderType.FindComponent(kSamples)) {}
  ~PluginNode() override { plugin_.Reset(); }

 protected:
  void Start() override;
  void Handle(const NodeCommand& command) override;
  void Finish() override;
  bool IsReadyToReport() override;
  void Report() override;

 private:
  void Cancel();

  IPluginCtx& plugin_;
  const bool hearsSamples_;
  bool hasHeard_ = false;  // samples
  bool isCancelled_ = false;
};

}  // namespace tessal
