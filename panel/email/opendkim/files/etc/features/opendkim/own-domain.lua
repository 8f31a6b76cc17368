-- By Panvera: a message is signed only for the domain of the box that has logged in, or for the one as which it sends: the
-- mail server has seen that this is no other account's. Others go on unsigned. The same for an address that the two could
-- read apart: with a backslash before its last "@", that is a part of the name to Sendmail.
local function domain(address)
  return (address or ""):lower():match('^<?[^%s@\\"(),:;<>]+@([%w.-]+)>?$') or ""
end
local from = (odkim.get_fromdomain(ctx) or ""):lower()
local login = domain(odkim.get_mtasymbol(ctx, "{auth_authen}"))
if login == "" or (login ~= from and domain(odkim.get_envfrom(ctx)) ~= from) then
  odkim.set_result(ctx, SMFIS_ACCEPT)
end
return nil
