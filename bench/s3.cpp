// A file of 200 MB to an S3 service that checks signatures: at most 1.5 times `sha256sum` and `curl -T`.
#include <benchmark/benchmark.h>
#include <kit/s3.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axostream.h>

namespace {

using testkit::S3Storage;

const testkit::Needs packages(S3Storage::Packages);

std::string Token() {
  return axo_rpc::S3::GetToken("tester", "testing", "one", "urlpath", S3Storage::Address);
}

// The digest goes into a header, so the file is read in full once before curl reads it again to
// send it.
void Curl(benchmark::State& state) {
  for (auto _ : state)
    testkit::Must("digest=$(sha256sum large | cut -d' ' -f1); " + S3Storage::Curl +
                  "-T large -H \"x-amz-content-sha256: $digest\" " + S3Storage::Address + "/one/curl");
}

// The storage is set up once, outside the timing. The file is opened anew in each pass, as a
// stream that was read stands at its end.
void Client(benchmark::State& state) {
  axo_rpc::S3 storage(Token());
  for (auto _ : state) {
    axo_stream::InStream file("large");
    storage.Put("client", file);
  }
}

BENCHMARK(Curl)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);
BENCHMARK(Client)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(5);

// The benchmarks above are merely registered; they run here, once the file and the bucket they use
// exist.
TEST_F(S3Storage, Upload) {
  testkit::Must("head -c 200000000 /dev/urandom >large");
  ASSERT_EQ(axo_rpc::S3(Token()).CreateBucket(), "");
  benchmark::RunSpecifiedBenchmarks();
}

}  // namespace
