/*
 * Checks a factory that makes objects of registered classes by a string key and hands an object
 * out again once its holders have let it go. The derived factory registers its classes in its
 * constructor, so each instance starts with the same two. One class has a second base in front, so
 * a pointer mistaken for the object's own address would break the call of Name().
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axofactory.h>

namespace {

struct Handler {
  virtual ~Handler() = default;
  virtual std::string Name() const = 0;
  int uses = 0;
};
struct Other {
  virtual ~Other() = default;
  int filler = 0;
};
// The family's base is not the first one: its address differs from the object's.
struct First : Other, Handler {
  std::string Name() const override { return "first"; }
};
struct Second : Handler {
  std::string Name() const override { return "second"; }
};

struct Handlers : axo_factory::Factory<Handler> {
  Handlers() {
    Register<First>("1.0");
    Register<Second>("1.2");
  }
};

TEST(Factory, HandsOutTheObjectGivenBackLast) {
  Handlers handlers;
  auto a = handlers.Get("1.0"), b = handlers.Get("1.0");
  EXPECT_NE(a, b);
  EXPECT_EQ(a->Name() + handlers.Get("1.2")->Name(), "firstsecond");
  a->uses = 7;
  Handler* last = a.get();
  b.reset();
  a.reset();
  // The temporary pointer gives the object back at the end of this line, so the next Get finds it
  // again, with its 7 uses.
  EXPECT_EQ(handlers.Get("1.0").get(), last);
  EXPECT_EQ(handlers.Get("1.0")->uses, 7);
}

TEST(Factory, KnowsItsClasses) {
  Handlers handlers;
  EXPECT_EQ(handlers.Index("1.2"), 1);
  EXPECT_EQ(testkit::Caught([&] { handlers.Register<First>("1.0"); }), "Duplicate class");
  EXPECT_EQ(testkit::Caught([&] { handlers.Get("2.0"); }), "Uregistered class");
  EXPECT_EQ(testkit::Caught([&] { handlers.Index("2.0"); }), "Unregistered class");
}

}  // namespace
