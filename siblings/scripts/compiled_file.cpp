// Compiled scripts in a file:
//
//   u32 mark | u32 format | name of the engine | u32 count | scripts | u32 end mark
//   script:  u32 kind | name | MD5 of its text | u32 size | the engine's bytes
#include <array>

#include "platform/text.h"
#include "siblings/common/file_section.h"
#include "siblings/scripts/state.h"
#include "zqkrnl/strcrypt.h"

namespace siblings {

namespace {

constexpr uint32_t kMark = 0x43545053, kEndMark = 0x45545053;  // "SPTC", "SPTE"
constexpr uint32_t kFormat = 1;

using Digest = std::array<uint8_t, 16>;

Digest DigestOf(std::u16string_view text) {
  _MD5CtxS context;
  StrMD5InitV(&context);
  StrMD5UpdateV(&context, reinterpret_cast<const uint8_t*>(text.data()),
                static_cast<uint32_t>(text.size() * sizeof(char16_t)));
  Digest digest;
  StrMD5FinalV(digest.data(), &context);
  return digest;
}

std::u16string_view NameOf(const std::shared_ptr<ScriptEngine>& engine) {
  return engine ? engine->Name() : u"";
}

// Writes the compiled scripts. This and Load get copies of what the state holds, since an engine may change
// that.
ResultCode Save(_BufFileS* file, std::shared_ptr<ScriptEngine> engine, Scripts scripts) {
  SectionWriter writer(file);
  writer.Number(kMark);
  writer.Number(kFormat);
  writer.Text(NameOf(engine));
  writer.Number(static_cast<uint32_t>(scripts.size()));
  for (const auto& [key, script] : scripts) {
    std::vector<uint8_t> bytes;
    if (!script->engine->Save(script->compiled.object.get(), bytes)) return kNotSupported;
    writer.Number(static_cast<uint32_t>(key.first));
    writer.Text(script->source.name);
    writer.Write(DigestOf(script->source.text).data(), sizeof(Digest));
    writer.Bytes(bytes);
  }
  writer.Number(kEndMark);
  return writer.result();
}

ResultCode Load(_BufFileS* file, std::shared_ptr<ScriptEngine> engine,
                std::map<ScriptKey, ScriptSource> sources) {
  SectionReader reader(file);
  reader.Expect(reader.Number() == kMark && reader.Number() == kFormat && reader.Text() == NameOf(engine));
  // Every script of the program must be there: one that is missing would silently never run.
  reader.Expect(reader.Number() == sources.size());
  Scripts scripts;
  while (!sources.empty() && reader.Expect(engine != nullptr)) {
    const auto kind = static_cast<ScriptKind>(reader.Number());
    auto source = sources.extract({kind, platform::UpperCase(reader.Text())});
    Digest digest;
    reader.Read(digest.data(), digest.size());
    if (!reader.Expect(!reader.result() && source && digest == DigestOf(source.mapped().text))) break;
    const std::vector<uint8_t> bytes = reader.Bytes();
    auto script = std::make_shared<Script>(engine, CompiledScript(), std::move(source.mapped()));
    reader.Expect(!reader.result() && engine->Load(bytes, script->compiled));
    scripts.emplace(source.key(), std::move(script));
  }
  ScriptState* state = CurrentScriptState();
  if (reader.Expect(reader.Number() == kEndMark && state && state->engine == engine))
    ReplaceScripts(*state, std::nullopt, std::move(scripts));
  return reader.result();
}

}  // namespace

ResultCode SptSaveCompiledObjF(_BufFileS* file) {
  ScriptState* state = CurrentScriptState();
  return Attempt([&] { return state ? Save(file, state->engine, state->scripts) : kBadHandle; });
}

ResultCode SptLoadCompiledObjF(_BufFileS* file) {
  ScriptState* state = CurrentScriptState();
  return Attempt(
      [&]() -> ResultCode { return state ? Load(file, state->engine, state->sources) : kBadHandle; });
}

}  // namespace siblings
