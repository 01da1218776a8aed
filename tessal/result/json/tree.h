// The JSON form of a result as a tree of keys and arrays, made while it is read.
//
// A result tells its root object. What stands in an array of objects is made when a reader gets
// there, so a reader that stops early costs little, and a long list is never in memory twice. Texts
// and keys are views: what they point to must outlive the tree.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>
#include <variant>
#include <vector>

namespace tessal {

struct JSONItem;

// An array of objects or of arrays.
struct JSONItems {
  std::size_t size = 0;
  std::function<JSONItem(std::size_t index)> make;  // called once for each, in order
};

struct JSONArray {
  std::string_view key;  // empty for an array in an array
  std::variant<JSONItems, std::vector<std::uint32_t>, std::vector<std::string_view>> content;
};

template <class Value>
struct JSONPair {
  std::string_view key;
  Value value;

  friend bool operator==(const JSONPair&, const JSONPair&) = default;
};

// It is read in this order.
struct JSONObject {
  std::vector<JSONPair<std::string_view>> strings;
  std::vector<JSONPair<std::uint32_t>> numbers;
  std::vector<JSONArray> arrays;
};

struct JSONItem : std::variant<JSONObject, JSONArray> {
  using variant::variant;
};

}  // namespace tessal
