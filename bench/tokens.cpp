// A configuration file of 1 MB cut into tokens: at least 50 MB/s, which is 20 ms.
#include <benchmark/benchmark.h>
#include <libaxo/axotoken.h>

#include <sstream>

using namespace axo_token;

static void ReadConfiguration(benchmark::State& state) {
  std::string text;
  // Whole blocks are added until the limit is reached, so the text is slightly longer than
  // 1,000,000 bytes.
  for (int site = 0; text.size() < 1'000'000; ++site) {
    text += "<VirtualHost 192.0.2.1:80>\n  # Site " + std::to_string(site) + "\n  ServerName www" +
            std::to_string(site) +
            ".example.com\n  DocumentRoot \"/var/www/user/data/www/site\"\n"
            "  CustomLog /var/www/httpd-logs/access.log combined\n</VirtualHost>\n";
  }
  const auto rules = std::make_shared<Params>();
  rules->Add(new CharToken(" \t\r\n", Token::ttDelimiter));
  rules->Add(new CharToken(">", Token::ttText));
  rules->Add(new Comment("#", "\n", false));
  rules->Add(new Quotes('"', true, true, false));

  for (auto _ : state) {
    // A stream that has been read is at its end, so each iteration needs a new one; copying the
    // text into it is timed too. The rules are shared.
    std::istringstream stream(text);
    Tokenizer tokens(rules, stream);
    while (!tokens.Eof(false)) tokens.GetToken(false);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<long>(text.size()));
}

BENCHMARK(ReadConfiguration)->Unit(benchmark::kMillisecond);
