#include <tvoapi/stdconfig.h>
#include <tvocommonbase/redirect_actions.h>

namespace common_redirect_actions {
namespace {

constexpr char Playlist[] = "VideoTutorials";
constexpr char PlaylistRu[] = "VideoTutorials_ru";

}  // namespace

VideoTutorials::VideoTutorials(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : Action(name, access, parent) {
  for (const char* param : {Playlist, PlaylistRu}) axo_cf::AddParam(param, "");
}

void VideoTutorials::Execute(tvo_api::Session& ses) const {
  ses.NewNode("youtube", axo_cf::GetParam(ses.conn.lang() == "ru" ? PlaylistRu : Playlist));
}

}  // namespace common_redirect_actions
