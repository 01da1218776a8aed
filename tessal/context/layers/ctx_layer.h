// The chain between the data of a grammar and those who search it.
//
// A context doesn't show its network, its words and its grammar information as they were loaded. It
// shows them through layers, each of which changes one thing. The innermost link is the context's
// own data, the outermost is what everybody sees:
//
//   what is searched
//     CtxLayerGuestMerge    puts other grammars beside this one
//     CtxLayerRules         switches rules on and off
//     CtxLayerFields        lets recognitions begin and end at fields
//     CtxLayerHostSlots     puts other grammars into slots
//     CtxLayerPatch         lays an update over the network
//     CtxLayerIdSet         compiles a network of words, and finds its states in the result
//     CtxLayerScore         scales weights
//   what was loaded
//
// What a link shows is one value, CtxView, made from that of the link below. When something
// changes, the change travels outward: each layer makes its view anew as far as the change concerns
// it, and the context hears of it last.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/context/guest_fst_ctx.h"
#include "tessal/fst/compiler/compiler.h"
#include "tessal/platform/logger.h"

namespace tessal {

// What changed in a link. Layers make anew what they derived from it.
using CtxChanges = std::uint32_t;
inline constexpr CtxChanges kFstChanged = 0x01;  // its states may have other ids
inline constexpr CtxChanges kExtInfoChanged = 0x02;
inline constexpr CtxChanges kLookupChanged = 0x04;
inline constexpr CtxChanges kFieldInfoChanged = 0x08;
inline constexpr CtxChanges kKindChanged = 0x10;
inline constexpr CtxChanges kHmmDictChanged = 0x20;  // also: there are more words, or fewer
inline constexpr CtxChanges kStateChanged = 0x80;    // only which parts of the network are in use
inline constexpr CtxChanges kAllChanged = 0xFF;

class CtxLink {
 public:
  virtual ~CtxLink() = default;
  CtxLink(const CtxLink&) = delete;
  CtxLink& operator=(const CtxLink&) = delete;

  const CtxView& view() const noexcept { return view_; }

  virtual std::optional<std::string> FetchString(std::uint32_t word) = 0;
  virtual CtxUserId GetUserId(std::uint32_t word) = 0;

  // A link that can't begin a use undoes what it did for it.
  virtual void BeginUse(CtxUse use) = 0;
  virtual void EndUse(CtxUse use) noexcept = 0;
  // Whether `ctx` stands in this grammar, at any depth.
  virtual bool Contains(const ICtx& ctx) const = 0;

  // Needs no memory, so that it can always be taken back.
  virtual void SetParam(ParamId id, ParamValue value) = 0;
  // Call it before a search begins: guests may have changed, and what was copied of the network is
  // made anew if anything has.
  virtual void RefreshGuests() = 0;
  // As those of IGuestFstCtx.
  virtual std::uint32_t GetSearchCacheSize() const = 0;
  virtual std::uint64_t CountChanges() const = 0;
  virtual std::uint64_t CountResets() const = 0;
  virtual void ListFollowers(ParamId id, std::vector<GuestParam>& found) const = 0;
  // As ICtx::QueryInterface.
  virtual void* QueryInterface(InterfaceId id) = 0;

  // The link below has changed.
  virtual void NotifyChange(CtxChanges changes) = 0;

  // The next outer link hears of changes from now on.
  void SetOuter(CtxLink* outer) noexcept { outer_ = outer; }

 protected:
  CtxLink() = default;
  void TellOuter(CtxChanges changes) {
    if (outer_ != nullptr) outer_->NotifyChange(changes);
  }

  CtxView view_;

 private:
  CtxLink* outer_ = nullptr;
};

// The base of all layers: leaves everything to the link below.
//
// After its construction a layer gets a first NotifyChange(kAllChanged), by which it builds itself.
class CtxLayer : public CtxLink {
 public:
  // REQUIRES: the link lives longer than this layer.
  explicit CtxLayer(CtxLink& inner) : inner_(inner) { inner.SetOuter(this); }

  std::optional<std::string> FetchString(std::uint32_t word) override {
    return inner_.FetchString(word);
  }
  CtxUserId GetUserId(std::uint32_t word) override { return inner_.GetUserId(word); }
  void BeginUse(CtxUse use) override { inner_.BeginUse(use); }
  void EndUse(CtxUse use) noexcept override { inner_.EndUse(use); }
  bool Contains(const ICtx& ctx) const override { return inner_.Contains(ctx); }
  void SetParam(ParamId id, ParamValue value) override { inner_.SetParam(id, value); }
  void RefreshGuests() override { inner_.RefreshGuests(); }
  std::uint32_t GetSearchCacheSize() const override { return inner_.GetSearchCacheSize(); }
  std::uint64_t CountChanges() const override { return inner_.CountChanges(); }
  std::uint64_t CountResets() const override { return inner_.CountResets(); }
  void ListFollowers(ParamId id, std::vector<GuestParam>& found) const override {
    inner_.ListFollowers(id, found);
  }
  void* QueryInterface(InterfaceId id) override { return inner_.QueryInterface(id); }

  // When this layer or one outside can't follow the change, all of them are as they were.
  void NotifyChange(CtxChanges changes) final {
    const std::function<void()> undo = MakeUndo(changes);
    CtxView shown = view_;
    try {
      CtxView view = inner_.view();
      changes = Rebuild(changes, view);
      view_ = std::move(view);
      TellOuter(changes);
    } catch (...) {
      view_ = std::move(shown);
      undo();
      throw;
    }
  }

 protected:
  // `view` is what the link below shows: puts this layer's own things in. Those that `changes`
  // concern are made anew. Returns what has changed for the links outside.
  virtual CtxChanges Rebuild(CtxChanges changes, CtxView& view) = 0;
  // What takes back all that Rebuild may do for these changes: see Restoring.
  virtual std::function<void()> MakeUndo(CtxChanges changes) = 0;

  // Gives the fields of a layer the values back that they have now.
  template <class... Fields>
  static std::function<void()> Restoring(Fields&... fields) {
    return [&fields..., kept = std::make_shared<std::tuple<Fields...>>(fields...)] {
      std::tie(fields...) = std::move(*kept);
    };
  }

  CtxLink& inner() const noexcept { return inner_; }

 private:
  CtxLink& inner_;
};

// What layers ask of the context that owns them.
class ICtxLayerOwner {
 public:
  virtual ~ICtxLayerOwner() = default;
  virtual ICtx& AsCtx() = 0;
  // By how much the weights of the grammar count; 128: as they are.
  virtual std::int32_t ComputeScoreFactor() = 0;
  // The weights have changed. Other changes travel outward through the links.
  virtual void NoteChange() noexcept = 0;
  virtual Ref<fst::FSTCompiler> CompileSyntaxFst(Ref<fst::FST> grammar,
                                                 Ref<const fst::Transcriptions> transcriptions) = 0;
  // Throws a StateError while the context is searched, or stands in another one.
  virtual void CheckCanChangeGrammar() const = 0;
  // Null: nobody listens.
  virtual EventLogger* logger() const = 0;
};

}  // namespace tessal
