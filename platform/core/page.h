#pragma once
#include <libaxo/axoxml.h>

#include <string>

namespace tvo_api {
class Authen;
class BaseConnection;
}  // namespace tvo_api

namespace core {

/// The user's menu, without what he may not use, and as the hooks on "menu" leave it.
axo_xml::Xml UserMenu(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who);

/// Puts words for people in place of the messages among a form's choices, which then are choices like the others.
void NameChoices(const axo_xml::Xml& page, const std::string& lang);

/// For a person: rows in the order that he has chosen, one page of them, with values as people read them.
void ArrangeList(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who, const axo_xml::Xml& page);

}  // namespace core
