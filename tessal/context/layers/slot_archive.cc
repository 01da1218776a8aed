// The stored form is a stream with a section for each guest, which holds the whole stream of that
// context, and the section of the slots:
//
//     slots = nbrSlots:u32 nbrGuests:u32 guest:u32* (name 0:u8)*
//
// with an index of a guest, or 0xFFFFFFFF, and a name for each slot. The slots "a" and "b" with one
// guest are
//
//     02 00 00 00  01 00 00 00   00 00 00 00  00 00 00 00   61 00 62 00
#include "tessal/context/layers/slot_archive.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

#include "tessal/context/guest_fst_ctx.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kArchiveVersion = 0x10000;
constexpr SectionId kArchiveInfoSection = 0x490d5723;
constexpr SectionId kGuestSection = 0x490d5a6b;
constexpr StreamVersion kGuestVersion = 0xFFFFFFFF;  // the guest's stream has its own
constexpr std::uint32_t kNoGuest = 0xFFFFFFFF;
constexpr std::uint32_t kMaxGuests = 0xFFFF;

}  // namespace

SlotArchive SlotArchive::FromStream(const BlockStreamReader& owner, SectionId section,
                                    const CtxLoader& load) {
  SlotArchive archive;
  const auto stream = owner.OpenSubStream(section, 0);
  if (!stream) return archive;
  stream->CheckType(kSlotArchiveStream, kArchiveVersion, "Wrong Buffer Type");
  constexpr char kNoInfo[] = "SlotArchive info table section not found in buffer";
  const auto info = stream->FetchSection(kArchiveInfoSection, 0, kArchiveVersion);
  if (!info || info->empty()) throw DataError(kNoInfo);

  ByteReader in(info->bytes(), "Corrupted SlotArchive info table section");
  const std::uint32_t nbrSlots = in.U32();
  const std::uint32_t nbrGuests = in.U32() & kMaxGuests;
  std::vector<std::uint32_t> guestOf;
  in.ReadArray<std::uint32_t>(nbrSlots, guestOf);
  for (std::uint32_t i = 0; i < nbrSlots; ++i) {
    in.Check(guestOf[i] == kNoGuest || guestOf[i] < nbrGuests);
    std::string& name = archive.slots.emplace_back().name;
    while (const char letter = static_cast<char>(in.U8())) name += letter;
  }

  for (std::uint32_t i = 0; i < nbrGuests; ++i) {
    const auto guest = stream->OpenSubStream(kGuestSection, i);
    if (!guest) throw DataError("Context data for prefilled slot not found in buffer");
    archive.guests.push_back(load(*guest));
  }
  for (std::uint32_t i = 0; i < nbrSlots; ++i) {
    if (guestOf[i] != kNoGuest) archive.slots[i].guest = archive.guests[guestOf[i]];
  }
  return archive;
}

void SlotArchive::Archive(BlockStreamWriter& owner, SectionId section) const {
  std::vector<Ref<ICtx>> stored = guests;
  ByteWriter guestOf;
  ByteWriter names;
  for (const Slot& slot : slots) {
    auto index = kNoGuest;
    if (slot.guest) {
      const auto found = std::ranges::find(stored, slot.guest);
      index = static_cast<std::uint32_t>(found - stored.begin());
      if (found == stored.end()) stored.push_back(slot.guest);
    }
    guestOf.U32(index);
    names.Bytes(AsBytes(slot.name.c_str(), slot.name.size() + 1));
  }
  if (stored.size() > kMaxGuests) throw LimitError("Too many guest contexts");
  ByteWriter info;
  info.U32(static_cast<std::uint32_t>(slots.size()));
  info.U32(static_cast<std::uint32_t>(stored.size()));
  info.Bytes(guestOf.bytes());
  info.Bytes(names.bytes());

  MemoryResource* const memory = std::pmr::new_delete_resource();
  BlockStreamWriter stream(owner.BeginSubStream(section, kArchiveVersion), memory,
                           kSlotArchiveStream, kArchiveVersion);
  stream.WriteSection(kArchiveInfoSection, kArchiveVersion, info.bytes());
  for (const Ref<ICtx>& guest : stored) {
    auto* const archivable = guest->QueryInterface<IGuestFstCtx>();
    if (archivable == nullptr) throw NotSupportedError("Slot context is not archivable");
    BlockStreamWriter nested(stream.BeginSubStream(kGuestSection, kGuestVersion), memory);
    archivable->ArchiveGuest(nested);
    nested.Close();
    stream.EndSection();
  }
  stream.Close();
  owner.EndSection();
}

}  // namespace tessal
