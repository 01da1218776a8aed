/*
 * Sets up the decoders that hear speech for tables. The guest searches the context inside a table
 * and holds a lease on that table until its search data is released. The host puts such a guest
 * first and adds a search of its grammar, unless the table has a grammar inside. Both check their
 * decoders when building them, so an unsuitable one fails before any frame.
 */
#include "tessal/search/fuzzy/fuzzy_match_decoders.h"

#include <utility>

#include "tessal/platform/error.h"
#include "tessal/search/decoder_base.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/search_factory.h"
#include "tessal/tablectx/fuzzy_match_host_context.h"

namespace tessal {
namespace {

// Everything but the context is shared with the given setup, which stays unchanged.
DecoderSetup With(const DecoderSetup& setup, ICtx& context) {
  DecoderSetup part = setup;
  part.context = Ref<ICtx>(&context);
  return part;
}

// Against that, words are weighed.
void CheckAddsUpAnySpeech(const IDecoder& decoder) {
  if (dynamic_cast<const DecoderBase*>(&decoder) == nullptr) throw InternalError(0x8de5fa0b);
}

}  // namespace

FuzzyMatchGuestDP::FuzzyMatchGuestDP(const DecoderSetup& setup)
    : CompositeDecoder(setup.context), setup_(setup) {
  // Comes before the lease, as it throws for a context that is no table, and the next line relies
  // on having one.
  AddSpeechPart();
  lease_ = BorrowContext()->QueryInterface<ITableCtx>()->LeaseForSearch();
}

void FuzzyMatchGuestDP::AddSpeechPart() {
  auto* const table = BorrowContext()->QueryInterface<ITableCtx>();
  ICtx* const speech = table != nullptr ? table->BorrowSubCtx() : nullptr;
  if (speech == nullptr) throw DataError("incompatible FuzzyMatch context");
  const DecoderSetup inside = With(setup_, *speech);
  // The host grammar alone, without tables in its slots.
  const bool isHost = speech->GetKind() == CTXKIND_FUZZYMATCHHOST;
  std::unique_ptr<IDecoder> decoder =
      isHost ? std::make_unique<FSTDP>(inside) : SearchFactory().CreateDecoder(inside);
  CheckAddsUpAnySpeech(*decoder);
  // Noted as the kind it is searched as, not the one its context reports.
  AddPart(std::move(decoder), isHost ? CTXKIND_FST : speech->GetKind());
}

void FuzzyMatchGuestDP::Start(std::uint32_t firstFrame) {
  auto& table = *BorrowContext()->QueryInterface<ITableCtx>();
  // The new lease is taken before the old one is let go, so a table still leased has no gap. It
  // also comes before the sub context is compared.
  lease_ = table.LeaseForSearch();
  // Merged tables that were taken apart between two utterances have left other words.
  if (parts().front().decoder->BorrowContext() != table.BorrowSubCtx()) {
    // The guest has exactly one part, which front() relies on, so the old one must go before the
    // new one is added.
    ClearParts();
    AddSpeechPart();
  }
  // Comes last, so that a part just exchanged is started too.
  CompositeDecoder::Start(firstFrame);
}

void FuzzyMatchGuestDP::ReleaseSearchData() {
  // The parts let go of their data while the table is still leased.
  CompositeDecoder::ReleaseSearchData();
  lease_ = nullptr;
}

FuzzyMatchHostDP::FuzzyMatchHostDP(const DecoderSetup& setup) : CompositeDecoder(setup.context) {
  ICtx* const table = setup.context->QueryInterface<ICtxHostSlots>()->BorrowGuest(0);
  if (table == nullptr || table->GetKind() != CTXKIND_FUZZYMATCHGUEST) {
    throw NotSupportedError("FuzzyMatch host context must have FuzzyMatch guest context.");
  }
  // Must be added first: table() reads part 0 and grammar() part 1.
  AddPart(std::make_unique<FuzzyMatchGuestDP>(With(setup, *table)), CTXKIND_FUZZYMATCHGUEST);
  // The guest's constructor has already thrown if there were no sub context. Returning here leaves
  // one part, and grammar() gives null.
  if (table->QueryInterface<ITableCtx>()->BorrowSubCtx()->GetKind() == CTXKIND_FST) return;
  auto grammar = std::make_unique<FSTDP>(setup);
  CheckAddsUpAnySpeech(*grammar);
  AddPart(std::move(grammar), CTXKIND_FST);
}

void FuzzyMatchHostDP::Start(std::uint32_t firstFrame) {
  // Has to precede the parts: the guest's Start then leases the table and compares its sub context
  // as this call left them.
  BorrowContext()->QueryInterface<IFuzzyMatchHostCtx>()->PrepareSearch();
  CompositeDecoder::Start(firstFrame);
}

}  // namespace tessal
