//===- RequestObjects.h - What a request frees, however it ends -*- C++ -*-===//
//
// An internal error leaves a request without running the destructors of its
// stack frames. Whatever is too big to lose, or refers to the IR, is therefore
// made here: the recovery clean-up frees it in reverse order, while those
// frames are still whole.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_SUPPORT_REQUESTOBJECTS_H
#define KCLC_SUPPORT_REQUESTOBJECTS_H

#include "llvm/ADT/STLExtras.h"
#include <memory>
#include <new>
#include <vector>

namespace llvm {

class RequestObjects {
public:
  RequestObjects() = default;
  RequestObjects(const RequestObjects &) = delete;
  RequestObjects &operator=(const RequestObjects &) = delete;
  ~RequestObjects() { clear(); }

  template <typename T, typename... Arguments> T &make(Arguments &&...Args) {
    return own(std::make_unique<T>(std::forward<Arguments>(Args)...));
  }

  template <typename T> T &own(std::unique_ptr<T> Object) {
    T &Result = *Object;
    Objects.push_back({nullptr, [](void *P) { delete static_cast<T *>(P); }});
    Objects.back().Address = Object.release();
    return Result;
  }

  void clear() { releaseTo(0); }
  /// Leaves everything where it is, because its state is not known.
  void abandon() { new (&Objects) std::vector<Entry>; }

  /// Frees \p Object and all that was made after it. Does nothing when it is
  /// gone already.
  void release(const void *Object) {
    for (size_t I = Objects.size(); I-- != 0;)
      if (Objects[I].Address == Object)
        return releaseTo(I);
  }

  /// Leaves \p Object to the caller.
  template <typename T> std::unique_ptr<T> disown(T &Object) {
    llvm::erase_if(Objects,
                   [&](const Entry &E) { return E.Address == &Object; });
    return std::unique_ptr<T>(&Object);
  }

private:
  struct Entry {
    void *Address;
    void (*Delete)(void *);
  };

  void releaseTo(size_t Size) {
    while (Objects.size() > Size) {
      // Off the list first: an error in a destructor must not call it again.
      Entry Last = Objects.back();
      Objects.pop_back();
      Last.Delete(Last.Address);
    }
  }

  std::vector<Entry> Objects;
};

} // namespace llvm

#endif // KCLC_SUPPORT_REQUESTOBJECTS_H
