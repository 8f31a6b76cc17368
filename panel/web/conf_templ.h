#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace tvo_api {
class Session;
}

/// The simple kind of template: a text with places such as __NAME__, filled once and never merged.
namespace web {

/// Makes a missing file from a template, as a job. The places are the request's parameters in upper case, __LISTEN_ON__
/// and __HOSTNAME__. False, and nothing done, when the file is there or the template is blank.
bool ProcessConfTempl(const std::string& source, const std::string& target, const tvo_api::Session& ses);

/// Fills the places of one line; the keys are whole places, with their underscores. What was put in isn't read again.
void ProcessConfString(std::string& line, const StringMap& params);

/// Fills the place between two positions and returns the length of its value; 0 also when the place stays.
size_t ReplaceParameter(const StringMap& params, std::string& line, size_t from, size_t to);

}  // namespace web
