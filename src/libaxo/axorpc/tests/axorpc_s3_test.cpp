/*
 * Tests the S3 client in two ways. Against the S3Storage fixture it stores, lists, fetches and
 * deletes files, with a separate curl client to confirm the results. Against a scripted service it
 * meets answers that are endless, cut short or contradictory. Every client is built from a token
 * made by S3::GetToken, and an error comes either as an exception or, from CreateBucket and
 * GetBucketsList, as a text that is empty on success.
 */
#include <kit/caught.h>
#include <kit/s3.h>
#include <kit/service.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axostream.h>

#include <sstream>

using axo_rpc::S3;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;
using testkit::Caught;
using testkit::S3Storage;
using testkit::Service;
using Names = std::vector<std::string>;

namespace {

const testkit::Needs packages(S3Storage::Packages);

std::string Token(const std::string& bucket, const std::string& model = "urlpath") {
  return S3::GetToken("tester", "testing", bucket, model, S3Storage::Address);
}

Names List(S3& storage, const std::string& path) {
  Names names;
  storage.List(path, names);
  return names;
}

std::string Get(S3& storage, const std::string& path) {
  std::ostringstream out;
  storage.Get(path, out);
  return out.str();
}

void Put(S3& storage, const std::string& path, const std::string& text) {
  std::istringstream in(text);
  EXPECT_EQ(storage.Put(path, in), 200);
}

/// What another client sees.
std::string Fetch(const std::string& request) {
  // The header carries the SHA-256 of an empty body, since the request is a GET that sends none.
  return testkit::Shell(S3Storage::Curl + "-H x-amz-content-sha256:$(printf '' | sha256sum | cut -d' ' -f1) " +
                        testkit::Quote(S3Storage::Address + "/" + request))
      .text;
}

TEST_F(S3Storage, KeepsFilesUnderAnyNameAndAddress) {
  for (const auto& [bucket, model] : {std::pair("one", "urlpath"), {"two", "subdomain"}}) {
    EXPECT_EQ(S3(Token(bucket, model)).CreateBucket(), "");
    S3 storage(Token(bucket, model));
    storage.MkPath("/bob/2026");
    // The large file is 12 MiB and three letters. If it is sent in parts of whole MiB, a short
    // last one remains, and "end" shows that it was kept and stands in its place.
    const std::string name = "a b~c+d%2D&ä?=.tgz", large = std::string(12 << 20, 'x') + "end";
    Put(storage, "/bob/2026/" + name, "text");
    Put(storage, "bob/2026/large", large);
    Put(storage, "bob/2026/empty", "");
    Put(storage, "bob/2026/sub/deep", "deep");
    EXPECT_THAT(List(storage, "/"), ElementsAre("bob"));
    EXPECT_THAT(List(storage, "/bob/2026"), UnorderedElementsAre(name, "large", "empty", "sub"));
    // A file's own path lists nothing, not even the file.
    EXPECT_THAT(List(storage, "bob/2026/large"), ElementsAre());
    EXPECT_EQ(Get(storage, "/bob/2026/" + name), "text");
    EXPECT_TRUE(Get(storage, "bob/2026/large") == large);
    EXPECT_EQ(Get(storage, "bob/2026/empty"), "");
    EXPECT_EQ(Fetch(std::string(bucket) + "/bob/2026/sub/deep"), "deep") << "another client agrees";

    std::ostringstream out;
    EXPECT_EQ(Caught([&] { storage.Get("bob/missing", out); }), "amazon NoSuchKey");
    EXPECT_EQ(out.str(), "") << "an error's text is no file";
    storage.Delete("bob/2026/sub/deep");
    // Neither deleting what isn't there nor RmDir with an empty path may throw or touch anything:
    // the three other files are still listed below.
    storage.Delete("bob/missing");
    storage.RmDir("");
    EXPECT_THAT(List(storage, "bob/2026"), UnorderedElementsAre(name, "large", "empty"));
    storage.RmDir("/bob/2026/");
    EXPECT_THAT(List(storage, "bob"), ElementsAre());
  }
  Names buckets;
  EXPECT_EQ(S3(Token("")).GetBucketsList(buckets), "");
  EXPECT_THAT(buckets, UnorderedElementsAre("one", "two"));
  // A wrong secret is reported in the returned text and doesn't throw.
  EXPECT_THAT(S3(S3::GetToken("tester", "wrong", "", "", S3Storage::Address)).GetBucketsList(buckets),
              HasSubstr("SignatureDoesNotMatch:"));
}

TEST_F(S3Storage, AFileThatBreaksOffIsNotStored) {
  EXPECT_EQ(S3(Token("half")).CreateBucket(), "");
  S3 storage(Token("half"));
  struct : std::streambuf {
    // Gives seven pieces of 1 MiB and throws at the eighth, when an upload in parts may already
    // have begun.
    int_type underflow() override {
      if (++pieces > 7) throw std::runtime_error("bad sector");
      setg(text.data(), text.data(), text.data() + text.size());
      return text[0];
    }
    std::string text = std::string(1 << 20, 'x');
    int pieces = 0;
  } damaged;
  std::istream unreadable(&damaged);
  axo_stream::InStream missing("missing");
  for (std::istream* in : {&unreadable, static_cast<std::istream*>(&missing)})
    EXPECT_EQ(Caught([&] { storage.Put("file", *in); }), "rpc query");
  EXPECT_THAT(List(storage, ""), ElementsAre());
  // Parts of an unfinished upload don't show in a list of files, so the uploads are asked for
  // separately. The first matcher makes sure that the answer is such a list, as an error text
  // would hold no <Upload> either.
  EXPECT_THAT(Fetch("half?uploads="), testing::AllOf(HasSubstr("<ListMultipartUploads"), Not(HasSubstr("<Upload>"))));
}

/// What the real one doesn't do when it is asked.
TEST(S3Client, TakesNoHalfAnswerForAWholeOne) {
  // The handler reads these variables at each request, so the test picks the service's behaviour
  // by changing pages and breaks between calls.
  int listed = 0, deleted = 0, completed = 0;
  bool breaks = false;
  std::string pages = "endless", asked;
  const Service service([&](const Service::Request& request) -> Service::Answer {
    const auto has = [&](const char* word) { return request.target.find(word) != std::string::npos; };
    asked += request.method + " " + request.target + "\n";
    // Buckets with a time in which nothing can be deleted refuse files without it.
    EXPECT_EQ(request.headers.contains("content-md5"), request.method == "PUT" || !request.body.empty()) << asked;
    if (has("?location")) return {"<LocationConstraint>EU</LocationConstraint>"};
    if (has("?delete")) {
      ++deleted;
      size_t keys = 0;
      for (size_t at = 0; (at = request.body.find("<Key>", at)) != std::string::npos; ++at) ++keys;
      EXPECT_LE(keys, 1000U);
      return {"<DeleteResult/>"};
    }
    if (has("list-type=2")) {
      ++listed;
      std::string keys;
      // A page of 700 names starts at listed * 1000, so two pages don't overlap: the first has
      // 1000 to 1699, the second 2000 to 2699. "wide" makes each name over 1000 letters long, and
      // "long" sends a single one of 7 MiB.
      for (int i = 0; i < (pages == "endless" ? 10'000 : 700); ++i)
        keys += "<Contents><Key>dir/" + std::to_string(listed * 1000 + i) +
                std::string(pages == "wide" ? 1000 : 0, 'x') + "</Key></Contents>";
      if (pages == "long") keys = "<Contents><Key>dir/" + std::string(7 << 20, 'x') + "</Key></Contents>";
      // "lost" says that there is more but gives no token to ask for it. "two" has a second page
      // only while listed counts from zero, so the test resets it before each use.
      const bool more = pages == "endless" || pages == "wide" || pages == "long" || (pages == "two" && listed == 1) ||
                        pages == "lost";
      return {"<ListBucketResult>" + keys + "<IsTruncated>" + (more ? "true" : "false") + "</IsTruncated>" +
              (more && pages != "lost" ? "<NextContinuationToken>a+b/c=</NextContinuationToken>" : "") +
              "</ListBucketResult>"};
    }
    if (has("?uploads")) return {"<R><UploadId>id/1</UploadId></R>"};
    if (has("partNumber") && breaks) throw std::runtime_error("the service has gone");
    if (has("partNumber")) return {"", 200, {{"ETag", "\"tag\""}}};
    if (request.method == "POST") {
      ++completed;
      // The upload is refused in the body alone, so the client has to read the answer to notice.
      return {"<Error><Code>InternalError</Code><Message>Try again</Message></Error>"};
    }
    return {"", 204};
  });
  S3 storage(S3::GetToken("key", "secret", "b", "urlpath", service.Address()));
  Names names;
  for (const char* kind : {"endless", "wide", "lost", "long"}) {
    pages = kind, names.clear();
    EXPECT_EQ(Caught([&] { storage.List("dir", names); }), "amazon list") << kind;
    EXPECT_LE(names.size(), 111'000U) << "they would fill the memory";
    size_t size = 0;
    for (const std::string& name : names) size += name.size();
    // A limit on the count alone would let through few but very long names, so their total length
    // is held to 8 MiB as well.
    EXPECT_LE(size, 8U << 20) << kind;
  }
  pages = "two", listed = 0, names.clear();
  storage.List("dir", names);
  EXPECT_EQ(names.size(), 1400U);
  // The token "a+b/c=" must come back encoded. A bare plus could be read as a space, and the
  // service would not know its own token.
  EXPECT_THAT(asked, HasSubstr("?continuation-token=a%2Bb%2Fc%3D&delimiter=%2F&list-type=2&prefix=dir%2F\n"));
  listed = 0;
  storage.RmDir("dir");
  // One request takes at most 1000 keys, so 1400 need two, whether they are sent page by page or
  // as 1000 and 400.
  EXPECT_EQ(deleted, 2);

  asked.clear();
  std::istringstream in("text");
  EXPECT_EQ(Caught([&] { storage.Put("file", in); }), "amazon InternalError") << "its status was 200";
  EXPECT_EQ(completed, 1);
  EXPECT_THAT(asked, testing::EndsWith("DELETE /b/file?uploadId=id%2F1\n")) << "nobody pays for the parts";
  breaks = true;
  std::istringstream again("text");
  EXPECT_EQ(Caught([&] { storage.Put("file", again); }), "rpc query");
  // The part never arrived, so the upload must not be completed: the count stays at the one from
  // the Put before.
  EXPECT_EQ(completed, 1);
  asked.clear();
  // The first client has already asked for the location of this bucket. A second one for the same
  // bucket must do without any request, so the answer outlives a single object.
  S3 second(S3::GetToken("key", "secret", "b", "urlpath", service.Address()));
  EXPECT_EQ(asked, "") << "the region is known";
}

TEST(S3Client, ReadsNoAnswerThatFillsTheMemory) {
  // The blanks are 9 MiB of text with hardly any elements, while these 200,000 elements take only
  // 800,000 bytes. A limit on the length alone would let the second answer through.
  std::string elements;
  for (int i = 0; i < 200'000; ++i) elements += "<a/>";
  for (const std::string& more : {std::string(9 << 20, ' '), elements}) {
    const Service service([&](const Service::Request&) -> Service::Answer {
      return {"<R><Bucket><Name>one</Name></Bucket>" + more + "</R>"};
    });
    Names buckets;
    S3 storage(S3::GetToken("key", "secret", "", "urlpath", service.Address()));
    EXPECT_NE(Caught([&] { storage.GetBucketsList(buckets); }), "nothing");
    // The bucket's name stands ahead of the excess, but nothing from a refused answer may reach
    // the caller.
    EXPECT_THAT(buckets, ElementsAre());
  }
}

TEST(S3Client, TakesNoEndlessAddress) {
  const std::string service = "http://127.0.0.1:1/" + std::string(5000, 'a');
  // The error names the value and is not the "rpc query" of a failed request, so the address is
  // refused for its length.
  EXPECT_EQ(Caught([&] { S3(S3::GetToken("key", "secret", "bucket", "urlpath", service)); }), "value url");
}

}  // namespace
