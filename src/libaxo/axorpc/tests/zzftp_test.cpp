#include <libaxo/axorpc_ftp.h>
#include <libaxo/axoerr.h>
#include <iostream>
#include <gtest/gtest.h>
TEST(Z,Z){ try { axo_rpc::Ftp f("ftp://127.0.0.1:2121/","a","b",10); f.Delete("x"); std::cout<<"gone\n"; } catch(const std::exception&e){ std::cout<<"error "<<e.what()<<"\n"; } }
