#pragma once

#include <algorithm>
#include <atomic>
#include <cassert>
#include <memory>
#include <span>
#include <utility>

namespace lowlux::gloaming::align {

// A growable array on the heap that is cheap to copy: copies share one block until one of them is
// changed. Arrays that share a block may belong to different threads. New slots hold T{}.
template <typename T>
class CowArray {
 public:
  CowArray() = default;
  CowArray(std::initializer_list<T> items) { InsertRange(0, items); }
  CowArray(const CowArray& other) {
    if (!other.block_) {
      InsertRange(0, other);
      return;
    }
    other.block_->holders.fetch_add(1, std::memory_order_relaxed);
    block_ = other.block_;
    slots_ = other.slots_;
    size_ = other.size_;
  }
  CowArray(CowArray&& other) noexcept { swap(other); }
  CowArray& operator=(CowArray other) noexcept {
    swap(other);
    return *this;
  }
  ~CowArray() {
    if (block_ && block_->holders.fetch_sub(1, std::memory_order_acq_rel) == 1) delete block_;
  }

  static CowArray CreateWithSize(int size) {
    CowArray array;
    array.Resize(size);
    return array;
  }
  // An array in somebody else's memory, until it outgrows that. Its copies own their elements.
  static CowArray viewOf(std::span<T> items) {
    CowArray array;
    array.slots_ = items;
    array.size_ = array.capacity();
    return array;
  }

  int size() const { return size_; }
  int capacity() const { return static_cast<int>(slots_.size()); }
  bool empty() const { return size_ == 0; }
  const T* begin() const { return slots_.data(); }
  const T* end() const { return begin() + size_; }
  const T& operator[](int index) const {
    assert(0 <= index && index < size_);
    return slots_[index];
  }

  // The elements, to be changed. The span is good until the array is next copied or resized.
  std::span<T> edit() {
    Reserve(capacity());
    return slots_.first(size_);
  }

  CowArray& Assign(const CowArray& source) { return this == &source ? *this : *this = source; }
  void Release() { *this = CowArray(); }
  void Clear() { size_ = 0; }

  // Afterwards the array has room for `count` elements, and shares it with no other.
  // Also: CowArrayReserveMatrix, CowArrayReservePointMatch, CowArrayReservePoint.
  void Reserve(int count) {
    if (!isShared() && capacity() >= count) return;
    const int slots = std::max(size_, count);
    CowArray grown;
    grown.block_ = new Block{std::make_unique<T[]>(slots)};
    grown.slots_ = {grown.block_->items.get(), static_cast<std::size_t>(slots)};
    grown.size_ = size_;
    std::copy(begin(), end(), grown.slots_.begin());
    swap(grown);
  }

  void Resize(int size) {
    if (size > size_) {
      makeRoom(size);
      std::fill(slots_.begin() + size_, slots_.begin() + size, T{});
    }
    size_ = std::max(size, 0);
  }

  void Append(T item) {
    makeRoom(size_ + 1);
    slots_[size_++] = std::move(item);
  }
  void AppendRange(std::span<const T> items) { InsertRange(size_, items); }

  // Inserts elements of another array before `position`, and returns that.
  // Also: PointArrayInsert.
  int InsertRange(int position, std::span<const T> items) {
    assert(0 <= position && position <= size_);
    if (items.empty()) return position;
    const int size = size_ + static_cast<int>(items.size());
    if (isShared() || capacity() <= size) Reserve(std::max(size, nextCapacity()));
    const auto first = slots_.begin();
    std::move_backward(first + position, first + size_, first + size);
    std::ranges::copy(items, first + position);
    size_ = size;
    return position;
  }
  // A reversed pair stands for last + 1 .. first, which are inserted in ascending order.
  int InsertRange(int position, const T* first, const T* last) {
    return InsertRange(position,
                       first <= last ? std::span(first, last) : std::span(last + 1, first + 1));
  }

 private:
  struct Block {
    std::unique_ptr<T[]> items;
    std::atomic<int> holders = 1;
  };

  bool isShared() const { return block_ && block_->holders.load(std::memory_order_acquire) > 1; }
  int nextCapacity() const { return std::max(4, 2 * capacity()); }
  void makeRoom(int size) {
    Reserve(size > capacity() ? std::max(size, nextCapacity()) : capacity());
  }
  void swap(CowArray& other) noexcept {
    std::swap(block_, other.block_);
    std::swap(slots_, other.slots_);
    std::swap(size_, other.size_);
  }

  Block* block_ = nullptr;  // null when empty or a view
  std::span<T> slots_;
  int size_ = 0;
};

// The items that `keep` accepts, in their order.
template <typename T, typename Keep>
CowArray<T> filtered(const CowArray<T>& items, Keep keep) {
  CowArray<T> kept;
  for (const T& item : items) {
    if (keep(item)) kept.Append(item);
  }
  return kept;
}

}  // namespace lowlux::gloaming::align
