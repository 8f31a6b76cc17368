#pragma once
#include <libaxo/reshandle.h>

#include <cstddef>
#include <functional>
#include <istream>
#include <memory>
#include <ostream>
#include <streambuf>
#include <string>

namespace axo_proc {

/// The caller's ends of the pipes to a child. Whichever of them is waited for, the others go on: what the child writes
/// meanwhile is kept. So neither side can block the other, however much goes both ways. A child that has written half a
/// gigabyte which nobody has read is an error, an axo_err::System.
class Pipes {
 public:
  Pipes() : out(*this), err(*this), in(*this) {}
  Pipes(const Pipes&) = delete;
  Pipes& operator=(const Pipes&) = delete;

  /// Make a pipe, keep the caller's end and return the child's. Throw axo_err::System "pipe".
  class Reader : public std::streambuf {
   public:
    explicit Reader(Pipes& pipes) : pipes_(pipes) {}
    ResHandle Open();
    /// Takes the end of a pipe that somebody else made.
    void Adopt(const ResHandle& handle);
    bool IsOpen() const { return bool(handle_); }
    /// What came and nobody read.
    std::string TakeRest();
    /// Throws away what came and closes the child's output.
    void Drop();
    std::istream stream{this};
    bool made = false;

   protected:
    int_type underflow() override;

   private:
    friend Pipes;
    bool Fill();

    Pipes& pipes_;
    ResHandle handle_;
    std::string text_;
  };

  class Writer : public std::streambuf {
   public:
    explicit Writer(Pipes& pipes) : pipes_(pipes) {}
    ResHandle Open();
    bool IsOpen() const { return bool(handle_); }
    /// Ends the child's input after it has taken all that was written.
    void Close();
    /// Ends it now.
    void Drop();
    /// Writes what the child takes without waiting. False when something is left; a child that has closed its input
    /// leaves nothing.
    bool Push();
    std::ostream stream{this};
    bool made = false;

   protected:
    int_type overflow(int_type c) override;
    int sync() override;

   private:
    friend Pipes;
    bool Flush();

    Pipes& pipes_;
    ResHandle handle_;
    std::unique_ptr<char[]> storage_;
    std::ptrdiff_t sent_ = 0;  // of what stands in the storage
    bool broken_ = false;
  };

  /// Waits until one of the child's outputs came or ended, the process of the pidfd ended, the child can take input (if
  /// asked for) or the time is over. Whether anything came.
  bool Wait(int pidfd, int milliseconds, bool for_input = false);

  /// Asked while a stream waits: whether the child's time is over. Then nothing more is waited for.
  std::function<bool()> is_over = [] { return false; };

  Reader out;
  Reader err;
  Writer in;
};

}  // namespace axo_proc
