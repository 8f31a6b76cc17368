/*
 * Ties a descriptor to a shared Record, whose destructor closes it when the last copy lets go.
 */
#include <libaxo/reshandle.h>
#include <unistd.h>

#include <stdexcept>

struct ResHandle::Record {
  explicit Record(int number) : fd(number) {}
  Record(const Record&) = delete;
  ~Record() { close(fd); }

  const int fd;
};

ResHandle::ResHandle(int fd) {
  if (fd != BadHandle) record_ = std::make_shared<Record>(fd);
}

ResHandle& ResHandle::operator=(const ResHandle& other) {
  if (*this != other) record_ = other.record_;
  return *this;
}

ResHandle& ResHandle::operator=(int fd) {
  // A second Record for the number already held would close it while the first still counts on it.
  if (*this != fd) *this = ResHandle(fd);
  return *this;
}

ResHandle::operator int() const {
  if (!record_) throw std::invalid_argument("INVALID HANDLE");
  return record_->fd;
}

int ResHandle::fd() const {
  return record_ ? record_->fd : BadHandle;
}
