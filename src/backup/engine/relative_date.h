#pragma once
#include <libaxo/axodate.h>
#include <libaxo/axosession.h>

#include <string>

/// How long ago something was, in the user's language: "3 days, 5 hours ago".
namespace backup_engine {

/// A text of the request's page; empty when there is none.
std::string GetMsg(const axo_session::BaseSession& ses, const std::string& name);

/// The plural form that goes with a number: "f1" for 1, "f2" for 2 to 4, "f3" for all others.
std::string num2form(int number);

/// "3 days"; empty for 0.
std::string NumAndWord(const axo_session::BaseSession& ses, int number, const std::string& unit);

std::string RelativeDateTime(const axo_session::BaseSession& ses, const axo_date::AccurateDateTime& date);

}  // namespace backup_engine
