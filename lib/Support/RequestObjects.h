//===- RequestObjects.h - Objects that an internal error frees ------------===//
//
// An internal error jumps out of a request without running destructors. So
// large objects, and those that refer to the IR, are created here: the clean-up
// of the recovery frame can free them in reverse order, before the stack frames
// that they may refer to are gone.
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
  /// Forgets all objects without freeing them, since they may be broken.
  void abandon() { new (&Objects) std::vector<Entry>; }

  /// Frees \p Object and all that were created after it. Does nothing if it is
  /// already freed.
  void release(const void *Object) {
    for (size_t I = Objects.size(); I-- != 0;)
      if (Objects[I].Address == Object)
        return releaseTo(I);
  }

  /// Passes the ownership of \p Object to the caller.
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
      // Removed first, so that an error in the destructor doesn't call it
      // again.
      Entry Last = Objects.back();
      Objects.pop_back();
      Last.Delete(Last.Address);
    }
  }

  std::vector<Entry> Objects;
};

} // namespace llvm

#endif // KCLC_SUPPORT_REQUESTOBJECTS_H
