// Lets the memory of containers go. One that is only cleared keeps it.
#pragma once

namespace tessal {

template <class... Containers>
void GiveBack(Containers&... containers) noexcept {
  ((containers = Containers()), ...);
}

}  // namespace tessal
