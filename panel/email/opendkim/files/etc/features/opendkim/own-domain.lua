-- By Panvera: a message is signed only for the domain of the box that has logged in. Others go on unsigned.
local login = odkim.get_mtasymbol(ctx, "{auth_authen}") or ""
local from = odkim.get_fromdomain(ctx) or ""
if login:lower():match("^[^@]+@([^@]+)$") ~= from:lower() then
  odkim.set_result(ctx, SMFIS_ACCEPT)
end
return nil
