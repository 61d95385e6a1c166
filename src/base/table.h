#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>

namespace lowlux {

// The first row of a table whose `field` equals `key`; null when there is none.
template <typename Row, std::size_t kCount, typename Field, typename Key>
constexpr const Row* findRow(const Row (&table)[kCount], Field field, const Key& key) {
  const Row* found = std::ranges::find(table, key, field);
  return found == std::end(table) ? nullptr : found;
}

}  // namespace lowlux
