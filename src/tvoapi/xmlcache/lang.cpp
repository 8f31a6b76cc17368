/*
 * Answers which languages and features this process has, from the one shared XmlCachePrivate.
 * AddFeature puts a name into the set and hands a record to _RegisterComponent; the record's
 * destructor takes the name out again. Both recompute the digest of the whole set within the
 * locked section that changes it.
 */
#include <libaxo/axohash.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/module.h>
#include <tvoapi/xmlcache/cache.h>

namespace tvo_api {
namespace {

/// Takes a feature back when the module that announced it goes.
class DropFeature {
 public:
  explicit DropFeature(const std::string& name) : name_(name) {}
  ~DropFeature() {
    auto& cache = XmlCachePrivate::Get();
    axo_thread::SafeSection section(cache.lock);
    cache.features.erase(name_);
    Digest(cache);
  }
  // The destructor of a copy would drop the feature while the first record still lives.
  DropFeature(const DropFeature&) = delete;

  // The caller must hold cache.lock.
  static void Digest(XmlCachePrivate& cache) {
    axo_hash::Hash hash(axo_hash::htMd5);
    for (const auto& name : cache.features) hash.Update(name);
    cache.feature_hash = str::hex::Encode(hash.Str());
  }

 private:
  const std::string name_;
};

}  // namespace

void GetLangs(StringSet& langs) {
  langs = XmlCachePrivate::Get().langs;
}

void GetAllLangs(StringSet& langs) {
  langs = XmlCachePrivate::Get().all_langs;
}

std::string GetDefaultLang() {
  return XmlCachePrivate::Get().default_lang();
}

void SetDefaultLang(const std::string& lang) {
  auto& cache = XmlCachePrivate::Get();
  axo_thread::SafeSection section(cache.lock);
  cache.default_lang_ = lang;
}

void AddFeature(const std::string& name) {
  auto& cache = XmlCachePrivate::Get();
  // Declared outside the section: should something throw in there, the lock is released before the
  // record's destructor asks for it.
  std::shared_ptr<DropFeature> record;
  {
    axo_thread::SafeSection section(cache.lock);
    if (!cache.features.insert(name).second) return;
    record = std::make_shared<DropFeature>(name);
    DropFeature::Digest(cache);
  }
  _RegisterComponent(record);
}

bool HasFeature(const std::string& name) {
  if (name.empty()) return true;
  auto& cache = XmlCachePrivate::Get();
  axo_thread::SafeSection section(cache.lock);
  return cache.features.contains(name);
}

std::string GetFeatureHash() {
  auto& cache = XmlCachePrivate::Get();
  axo_thread::SafeSection section(cache.lock);
  return cache.feature_hash;
}

}  // namespace tvo_api
