/*
 * Tests file and socket streams and the readers built on them: GetLine forwards, BackReader from
 * the end of a file, and _FindFirst in a sorted one. The file tests write a small file into the
 * working directory, open it and compare lines, positions and states. Errors matter as much as
 * data here: a full disk, an unreadable page and a lost peer must each be noticed.
 */
#include <fcntl.h>
#include <kit/testkit.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axostream_misc.h>
#include <sys/socket.h>

#include <sstream>
#include <thread>

using axo_stream::GetLine;
using axo_stream::InStream;
using axo_stream::OutStream;
using axo_stream::Stream;
using std::ios;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

std::pair<ResHandle, ResHandle> SocketPair() {
  int ends[2];
  EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  return {ends[0], ends[1]};
}

TEST(OutStream, WritesAsItsModeSays) {
  // ios::out alone keeps the old content and writes over its start, unlike std::ofstream; only
  // ios::trunc empties the file.
  const struct {
    ios::openmode mode;
    const char* text;
  } cases[] = {{ios::out, "new text"}, {ios::out | ios::app, "old textnew"}, {ios::out | ios::trunc, "new"}};
  for (const auto& c : cases) {
    WriteFile("file", "old text");
    // The stream is a temporary that ends with this statement, so its text is in the file before
    // it is read back.
    OutStream("file", c.mode) << "new";
    EXPECT_EQ(ReadFile("file"), c.text);
  }
}

TEST(OutStream, TellsThatTheDiskIsFull) {
  OutStream full("/dev/full", ios::out);
  full << "text";
  // A short text may wait in the buffer, so the error has to be visible after Close at the latest.
  full.Close();
  EXPECT_TRUE(full.bad());
}

TEST(InStream, FindsItsPlaceWhileItReadsAhead) {
  std::string text;
  for (int i = 0; i < 3000; ++i) text += str::Str(long{i}) + "\n";
  WriteFile("lines", text);
  InStream in("lines");
  std::string line;
  for (int i = 0; i < 2000; ++i) ASSERT_TRUE(GetLine(in, line));
  const auto place = in.tellg();
  // 2000 lines, 0 to 1999, have been read, so the position is the start of "2000", however far the
  // buffer has read ahead.
  EXPECT_EQ(place, static_cast<long>(text.find("\n2000\n") + 1));
  // The lines here have 5 bytes each, so the steps lead back to "1999" and to "1000", one close by
  // and one far off.
  for (const long back : {-5, -5000}) {
    in.seekg(back, ios::cur);
    GetLine(in, line);
    EXPECT_EQ(line, text.substr(long(place) + back, text.find('\n', long(place) + back) - long(place) - back));
    in.seekg(place);
  }
  GetLine(in, line);
  EXPECT_EQ(line, "2000");
}

TEST(InStream, OfAMissingFileIsClosed) {
  InStream in("missing");
  std::string line = "old";
  EXPECT_FALSE(in.IsOpen());
  EXPECT_FALSE(GetLine(in, line));
  EXPECT_EQ(line, "");
}

TEST(GetLine, LeavesOutWhatHasNoEndYet) {
  std::istringstream in("\n\na\n\nb\nhalf");
  std::string line, all;
  while (GetLine(in, line, '\n', true)) all += line + ",";
  EXPECT_EQ(all, "a,b,");
  EXPECT_EQ(line, "");
}

// A configuration that is read short would be written back short.
TEST(GetLine, DoesNotTakeAReadErrorForTheEnd) {
  InStream in("/proc/self/mem");  // its first page can't be read
  std::string line;
  ASSERT_TRUE(in.IsOpen());
  EXPECT_THROW(GetLine(in, line), ios::failure);
}

TEST(Stream, TalksOverASocketThatStaysOpen) {
  const auto [ours, theirs] = SocketPair();
  // A structured binding is copied into a capture of its own here, as C++17 does not let a lambda
  // capture one directly.
  std::thread peer([theirs = theirs] {
    Stream stream(Stream::Socket{theirs}, ios::in | ios::out);
    std::string line;
    while (GetLine(stream, line)) stream << line << "!\n" << std::string(200000, 'x') << std::flush;
  });
  Stream stream(Stream::Socket{ours}, ios::in | ios::out);
  std::string line, body(200000, '\0');
  for (const char* word : {"one", "two"}) {
    // Without the flush the word could stay in the buffer while both sides wait for each other.
    stream << word << "\n" << std::flush;
    ASSERT_TRUE(GetLine(stream, line));
    EXPECT_EQ(line, std::string(word) + "!");
    stream.read(body.data(), body.size());
    EXPECT_EQ(body, std::string(200000, 'x'));
  }
  // Has to come before the join: the peer's loop ends only when its GetLine finds no more input.
  stream.Close();
  peer.join();
  // On a closed descriptor fcntl returns -1, which has every bit set. So this checks both that the
  // socket is still open and that it blocks.
  EXPECT_EQ(fcntl(ours, F_GETFL) & O_NONBLOCK, 0);
}

TEST(Stream, SurvivesAPeerThatWentAway) {
  auto [ours, theirs] = SocketPair();
  Stream stream(Stream::Socket{ours}, ios::in | ios::out);
  theirs.Close();
  // Writing to a socket whose peer is gone raises SIGPIPE by default, which would end the whole
  // test program.
  stream << "text" << std::flush;
  EXPECT_TRUE(stream.bad());
}

struct Line {
  std::string text;
  // What BackReader::GetState said after this line: 0 for a whole line, 1 at the start of the
  // file, 2 for a line cut to the maximum, 4 at the size limit.
  int state;
  bool operator==(const Line&) const = default;
  // Keeps failure messages short, as some lines have 300000 characters.
  friend void PrintTo(const Line& line, std::ostream* out) { *out << line.text.substr(0, 20) << " " << line.state; }
};

TEST(BackReader, DeliversTheTailOfALog) {
  const std::string wide(5000, 'w'), wider(300000, 'v');
  const struct {
    std::string text;
    long max;
    bool skip;
    // How many bytes at the end of the file may be read; -1 sets no limit. With 10 the last line
    // loses its first letter and gets state 4. With 11 it is whole, and the state turns to 4 only
    // on the next call.
    long limit;
    std::vector<Line> lines;
    // The state after the call that found no more lines.
    int last;
  } cases[] = {
      {"", 100, false, -1, {}, 0},
      {"a\nb", 100, false, -1, {{"b", 0}, {"a", 1}}, 1},
      {"a\nb\n", 100, false, -1, {{"", 0}, {"b", 0}, {"a", 1}}, 1},
      {"\n\na\n\n\nb\n", 100, true, -1, {{"b", 0}, {"a", 0}}, 1},
      {"\na", 100, false, -1, {{"a", 0}, {"", 1}}, 1},
      {"a\n" + wide + "\nb\n", 100, true, -1, {{"b", 0}, {std::string(100, 'w'), 2}, {"a", 1}}, 1},
      {"a\n" + wider + "\nb\n", 400000, true, -1, {{"b", 0}, {wider, 0}, {"a", 1}}, 1},
      {"klmnopqrst\nabcdefghij\n", 100, true, 10, {{"bcdefghij", 4}}, 4},
      {"klmnopqrst\nabcdefghij\n", 100, true, 11, {{"abcdefghij", 0}}, 4},
      {"a\nb\n", 100, true, 1000, {{"b", 0}, {"a", 1}}, 1},
  };
  for (const auto& c : cases) {
    WriteFile("log", c.text);
    InStream in("log");
    axo_stream::BackReader reader(in);
    if (c.limit >= 0) reader.SetFileSizeLimit(c.limit);
    std::vector<Line> lines;
    // The state belongs to the latest call, so it is taken before the next line is read.
    for (std::string line; reader.GetLine(line, '\n', c.max, c.skip);) lines.push_back({line, reader.GetState()});
    EXPECT_EQ(lines, c.lines) << c.text.substr(0, 40) << " " << c.limit;
    EXPECT_EQ(reader.GetState(), c.last) << c.text.substr(0, 40) << " " << c.limit;
  }
}

struct Number : axo_stream::BaseFindCondition {
  explicit Number(long wanted) : wanted(wanted) {}
  // Negative while the line comes before the wanted number, 0 on a match, positive after it.
  int Compare(const std::string& line) const override {
    const long number = str::Int(line);
    return number < wanted ? -1 : number > wanted;
  }
  long wanted;
};

TEST(FindFirst, StopsAtTheFirstLineThatIsNotBefore) {
  std::string even = "\n\n";
  // Two empty lines follow each multiple of ten, so the search also lands on lines that hold no
  // number.
  for (long i = 2; i <= 4000; i += 2) even += str::Str(i) + (i % 10 ? "\n" : "\n\n\n");
  WriteFile("sorted", even);
  InStream in("sorted");
  for (long wanted = 0; wanted <= 4001; ++wanted) {
    const auto [line, place] = axo_stream::_FindFirst(in, Number(wanted), '\n');
    // The wanted number rounded up to an even one, and at least 2: 0 gives 2, 7 gives 8, and 4001
    // gives 4002, which is not in the file.
    const long first = std::max(2L, (wanted + 1) / 2 * 2);
    ASSERT_EQ(line, first > 4000 ? "" : str::Str(first)) << wanted;
    // 0 means the wanted line itself, 1 a later one, and -1 that there is none.
    ASSERT_EQ(place, first > 4000 ? -1 : first > wanted) << wanted;
    // The stream is left at the start of the line found, or at 0 if there was none.
    ASSERT_EQ(in.tellg(), static_cast<long>(first > 4000 ? 0 : even.find("\n" + line + "\n") + 1));
  }
}

}  // namespace
