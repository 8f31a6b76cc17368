/*
 * Checks without any server how messages are written and read. Most tests build a Message with its
 * setters, turn it into text with Str, parse that text with a new Message and compare the two;
 * others start from handwritten, nested or damaged texts. Parts makes one string of all texts and
 * files in a message, so that a single comparison covers types, character sets, names and
 * contents.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axoemail.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <random>

using axo_email::EmailFile;
using axo_email::EmailMsg;
using axo_email::Message;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testkit::Caught;

namespace {

std::string Repeat(int times, const std::string& text) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

// What came in a message, one piece a line.
std::string Parts(const Message& message) {
  // Texts come before files here, whatever their order in the message.
  std::vector<EmailMsg> texts;
  std::vector<EmailFile> files;
  message.GetEmailMsgList(texts);
  message.GetEmailFileList(files);
  std::string all;
  for (const auto& text : texts) all += text.type + ": " + text.text + "\n";
  for (const auto& file : files) all += file.name + " = " + file.data + "\n";
  return all;
}

TEST(Subject, IsCutIntoWordsOfWholeCharacters) {
  const auto word = [](const std::string& text) { return "=?utf-8?B?" + str::base64::Encode(text) + "?="; };
  // A word takes up to 44 bytes: they make 60 characters of base64, and 72 with the frame, while
  // the standard allows 75. The Cyrillic letter has two bytes and the smile four, so both can
  // straddle that limit.
  const std::string x44(44, 'x'), ya22 = Repeat(22, "я"), smile = "😀";
  // "x" and 22 Cyrillic letters are 45 bytes, and a cut after 44 would split the last letter. So
  // the first word ends after 21 of them, at 43 bytes, and the last letter gets its own word. The
  // last word is set off by two spaces, the others by one.
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"Hello", word("Hello")},
      {x44, word(x44)},
      {x44 + "x", word(x44) + "  " + word("x")},
      {x44 + x44 + "yz", word(x44) + " " + word(x44) + "  " + word("yz")},
      {"x" + ya22, word("x" + ya22.substr(0, 42)) + "  " + word("я")},
      {x44.substr(1) + smile, word(x44.substr(1)) + "  " + word(smile)},
  };
  for (const auto& [text, header] : cases) {
    EXPECT_EQ(axo_email::MakeValidSubject(text), header);
    EXPECT_EQ(Message().SetSubject(text).Subject(), text);
    EXPECT_EQ(Message(Message().SetSubject(text).Str()).Subject(), text) << "once it was folded";
  }
}

TEST(Message, WritesWhatItWasGiven) {
  Message letter;
  letter.SetFrom("Old <old@a.zz>")
      .SetFrom("Panel <panel@a.zz>")
      .SetTo("Zoe Q. <zoe@b.zz>")
      .AddTo("Team: t1@b.zz, t2@b.zz;");
  // A Reply-To without addresses is no error and writes no field, whereas AddTo refuses the same
  // text in the next test.
  letter.SetCc("cc@b.zz").SetBcc("hidden@b.zz").AddReplyTo(",").SetSender("Boss", "boss@a.zz");
  letter.AddInReplyTo("1@a").SetReferences({"2@a", "3@a"}).SetMessageId("4@a").SetSubject("Hello");
  // The second X-B replaces the first. Its line end becomes a space, so the rest can't pass for a
  // field of its own. The fields come out by name, X-A first.
  letter.AddOptional("X-B", "old").AddOptional("X-B", "1\r\nX-Evil: 2").AddOptional("X-A", "3");
  letter.AddTextMsg("Good\nday", "text/plain");
  // The hidden recipient is missing from the text, though Bcc still returns it below.
  EXPECT_EQ(letter.Str(),
            "From: Panel <panel@a.zz>\r\nSender: Boss <boss@a.zz>\r\n"
            "To: \"Zoe Q.\" <zoe@b.zz>, Team: t1@b.zz, t2@b.zz;\r\nCc: cc@b.zz\r\nMessage-ID: <4@a>\r\n"
            "In-Reply-To: <1@a>\r\nReferences: <2@a> <3@a>\r\nSubject: =?utf-8?B?SGVsbG8=?=\r\n"
            "X-A: 3\r\nX-B: 1 X-Evil: 2\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=\"utf-8\"\r\n"
            "Content-Transfer-Encoding: base64\r\n\r\nR29vZApkYXk=\r\n");
  // The members of a group are not among these addresses.
  EXPECT_THAT(letter.To(true), ElementsAre("zoe@b.zz"));
  EXPECT_THAT(letter.To(false), ElementsAre("Zoe Q. <zoe@b.zz>"));
  EXPECT_THAT(letter.Bcc(true), ElementsAre("hidden@b.zz"));
  EXPECT_EQ(letter.Sender(), "Boss <boss@a.zz>");
  EXPECT_EQ(letter.Optional("X-C"), "");
}

TEST(Message, RefusesWhatCannotBeSent) {
  Message letter;
  letter.SetTo("to@a.zz");
  // A failed AddTo keeps the earlier recipients, but a failed SetTo has already emptied the list.
  EXPECT_EQ(Caught([&] { letter.AddTo(","); }), "email mailimf_address_list_add_parse");
  EXPECT_THAT(letter.To(true), ElementsAre("to@a.zz"));
  EXPECT_EQ(Caught([&] { letter.SetTo(","); }), "email mailimf_address_list_add_parse");
  EXPECT_THAT(letter.To(true), ElementsAre());
  EXPECT_EQ(Caught([&] { letter.AddTextMsg("text", ""); }), "value content_type");
  // The file is opened when the text is made, so a missing one goes unnoticed until Str.
  letter.AddFileMsg("missing.pdf", "application/pdf");
  EXPECT_EQ(Caught([&] { letter.Str(); }), "file open_r");
}

TEST(Message, ReadsWhatItWrote) {
  // Starts with a byte that UTF-8 doesn't allow and a lone dot on a line, which would end a letter
  // in SMTP. From 65'536 on i * i wraps around, which is well defined for unsigned numbers.
  std::string bytes = "\xff\r\n.\r\n";
  for (unsigned i = 0; i < 100'000; ++i) bytes += static_cast<char>(i * i % 251);
  testkit::WriteFile("folder/data.bin", bytes);
  Message letter;
  letter.SetFrom("a@a.zz").SetTo("b@b.zz").AddTextMsg("Grüße\n", "text/plain").AddTextMsg("<b>x</b>", "text/html");
  letter.AddFileMsg("folder/data.bin", "application/octet-stream").AddFileMsg("folder/data.bin", "a/b", "own \"name\"");
  // No id was set, so Str has to supply one, and the second call must keep it.
  const auto first = letter.Str(), second = letter.Str();
  EXPECT_FALSE(letter.MessageId().empty());
  for (const auto& text : {first, second}) {
    const Message read(text);
    EXPECT_EQ(read.MessageId(), letter.MessageId());
    EXPECT_EQ(Parts(read), Parts(letter));
    EXPECT_EQ(Parts(read),
              "text/plain; charset=\"utf-8\": Grüße\n\ntext/html; charset=\"utf-8\": <b>x</b>\ndata.bin = " + bytes +
                  "\nown \"name\" = " + bytes + "\n");
    // Writing and reading once more must change nothing.
    EXPECT_EQ(Parts(Message(read.Str())), Parts(read));
  }
}

TEST(Message, ReadsThoseOfOthers) {
  // The outer boundary is "b 1" and the inner one is "b". "--b 1" would also match the inner mark,
  // so the outer level has to be cut first. The last byte is added outside the raw string, where
  // escapes work, and is a Cyrillic letter in koi8-r.
  const Message message(str::Replace(R"(Return-Path: <x@x.zz>
Date: Mon, 1 Jan 2024 10:00:00 +0000
From: =?iso-8859-1?Q?J=F6rg?= <joerg@a.zz>
To: one@b.zz, Group: two@b.zz;, "Three" <three@b.zz>
Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?= from
 here
X-One:   first 
X-One:  second
MIME-Version: 1.0
Content-Type: multipart/mixed; boundary="b 1"

This is no part.
--b 1
Content-Type: multipart/alternative; boundary=b

--b

plain =C3
--b
Content-Type: text/html; charset=UTF-8
Content-Transfer-Encoding: quoted-printable

gr=C3=BCn
--b--
--b 1
Content-Type: image/png

no name
--b 1
Content-Type: text/csv; name="=?utf-8?B?w7wuY3N2?="
Content-Transfer-Encoding: base64

YSxi
--b 1
Content-Type: application/pdf
Content-Disposition: attachment; filename="../dir/c.pdf"

--b 10
%PDF
--b 1
Content-Type: message/rfc822

Subject: inner
X-One: inner
Content-Type: text/plain; charset=koi8-r

)"
                                     "\xF0\n--b 1--\nAfter.",
                                     "\n", "\r\n"));
  EXPECT_THAT(message.To(true), ElementsAre("one@b.zz", "three@b.zz"));
  EXPECT_EQ(message.Subject(), "Grüße from here");
  // The value went from "first" to "second" and then to that of the enclosed message.
  EXPECT_THAT(message.Optional(), ElementsAre(testing::Pair("X-One", "inner")));
  // The nameless image is in neither list, the folders are gone from c.pdf, and "--b 10" is still
  // part of that file.
  EXPECT_EQ(Parts(message),
            "text/plain: plain =C3\ntext/html; charset=\"UTF-8\": grün\ntext/plain; charset=\"koi8-r\": П\n"
            "ü.csv = a,b\nc.pdf = --b 10\r\n%PDF\n");
  EXPECT_EQ(Parts(Message("no message, only a text")), "");
}

TEST(Message, SurvivesHostileTexts) {
  // Each of the 5000 levels has its own boundary and lies within the one before, far beyond the
  // depth that the parser follows.
  std::string nested;
  for (int i = 0; i < 5000; ++i)
    nested += str::Format("Content-Type: multipart/mixed; boundary=b%d\r\n\r\n--b%d\r\n", i, i);
  // Above all, none of these may exhaust the stack. The second text has 3'200'000 bytes, so the
  // limit also rules out that it comes back whole.
  for (const auto& text : {nested, Repeat(100'000, "Content-Type: message/rfc822\r\n\r\n"),
                           "To: " + Repeat(1'000'000, "(a") + " b@b.zz\r\n\r\n"})
    EXPECT_EQ(Parts(Message(text)).size() > 3'000'000, false);

  const auto good = Message()
                        .SetFrom("Panel <panel@a.zz>")
                        .SetTo("b@b.zz")
                        .SetSubject("Hello")
                        .AddTextMsg("a", "text/plain")
                        .AddTextMsg("b", "text/html")
                        .Str();
  // The fixed seed gives the same damaged texts on every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    auto bad = good;
    // Three rounds erase up to 9 bytes each and two overwrite one, so the text can't become empty
    // and the remainder by its size is defined.
    for (int n = 0; n < 5; ++n) {
      const size_t at = random() % bad.size();
      // The 13 characters are line ends, signs with a meaning in headers, a zero byte and one that
      // is not UTF-8.
      if (n % 2)
        bad[at] = "\r\n:;=\"<>(?-\0\xff"[random() % 13];
      else
        bad.erase(at, random() % 10);
    }
    const Message message(bad);
    // The results don't matter; no call may crash or throw.
    Parts(message);
    message.Subject();
  }
}

}  // namespace
