#include "search/fuzzy/fuzzy_match_decoders.h"

#include <utility>

#include "platform/error.h"
#include "search/decoder_base.h"
#include "search/fst/fst_decoder.h"
#include "search/search_factory.h"
#include "tablectx/table_ctx.h"

namespace tessal {
namespace {

DecoderSetup With(const DecoderSetup& setup, ICtx& context) {
  DecoderSetup part = setup;
  part.context = Ref<ICtx>(&context);
  return part;
}

}  // namespace

FuzzyMatchGuestDP::FuzzyMatchGuestDP(const DecoderSetup& setup) : CompositeDecoder(setup.context) {
  auto* const table = setup.context->QueryInterface<ITableCtx>();
  ICtx* const speech = table != nullptr ? table->BorrowSubCtx() : nullptr;
  if (speech == nullptr) throw DataError("incompatible FuzzyMatch context");
  const DecoderSetup inside = With(setup, *speech);
  // The grammar of a host alone, without tables in its slots.
  const bool isHost = speech->GetKind() == CTXKIND_FUZZYMATCHHOST;
  std::unique_ptr<IDecoder> decoder =
      isHost ? std::make_unique<FSTDP>(inside) : SearchFactory().CreateDecoder(inside);
  // Words are weighed against any speech, and only these add it up.
  if (dynamic_cast<DecoderBase*>(decoder.get()) == nullptr) throw InternalError(0x8de5fa0b);
  AddPart(std::move(decoder), isHost ? CTXKIND_FST : speech->GetKind());
}

}  // namespace tessal
