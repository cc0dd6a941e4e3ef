// Repository blobs: the pictures and other data that modules define under a name.
//
// Where several have one name, that of the module which stands last is effective. Only effective blobs stand
// in the index of their bank; a module's list holds all of its own. Both have the newest first. A bad handle
// or bank returns null, 0 or kBadHandle. Texts and data stay the blob's.
//
// A host reads and makes their data in the repository, by SQL (db.h), in pieces of 4096 bytes:
//
//   DbOpenF(DbVltConnH(), u"SELECT BLOBDATA FROM APPBLOBDATA WHERE APPSYSTNAME='SHOP' AND MODNAME='COMMON'"
//                         u" AND LANGUE=2 AND BLOBNAME='LOGO' ORDER BY BLOBSEQNO", 0, 0, -1, &select);
//   DbExecF(select);
//   while (DbFetchF(select) == kSuccess) Append(DbColBytesP(select, 1, &size), size);
//
//   DbOpenF(DbVltConnH(), u"INSERT INTO APPBLOBDATA(APPSYSTNAME,MODNAME,LANGUE,BLOBNAME,BLOBSEQNO,BLOBDATA)"
//                         u" VALUES('SHOP','COMMON',2,'LOGO',1,:PIECE)", 0, 0, -1, &insert);
//   DbBindF(insert, u":PIECE", kFldRaw, piece, size);
//   DbExecF(insert);
//
// A new one needs a row of APPBLOB, too. Then date the module (ModChgLastModifDateF) and commit.
#pragma once

#include "zqkrnl/list.h"

struct _BufFileS;
struct _ModuleS;
struct _VltBlobS;
namespace siblings {
struct BlobTag;
}

inline constexpr uint32_t kMostVltBlobText = 80;  // of a name and of a description

// ---- The index of a bank

ZQ_API _VltBlobS* VltBlobFindH(uint32_t bank, const char16_t* name);  // without case; null gives the first
ZQ_API _VltBlobS* VltBlobFindFirstH(uint32_t bank);
ZQ_API _VltBlobS* VltBlobFindNextH(_VltBlobS* blob);
ZQ_API uint32_t VltBlobGetCountU(uint32_t bank);
ZQ_API void VltBlobDelAllV(uint32_t bank);  // also those that are not effective

// ---- The list of a module

// Finds a blob by its name, in which case counts; null gives the first.
ZQ_API _VltBlobS* VltBlobModFindH(_ModuleS* module, uint32_t bank, const char16_t* name);
ZQ_API _VltBlobS* VltBlobModFindFirstH(_ModuleS* module, uint32_t bank);
ZQ_API _VltBlobS* VltBlobModFindNextH(_VltBlobS* blob);
// Adds a blob, which takes the data over. That is freed when this returns kOutOfMemory. For a bad module or
// bank it returns 0 and no blob: the data is then still the caller's. `added` may be null.
ZQ_API ResultCode VltBlobModAddBlobF(_ModuleS* module, uint32_t bank, const char16_t* name,
                                     const char16_t* description, uint32_t language, siblings::BlobTag* data,
                                     _VltBlobS** added);
// Adds copies of all blobs of the source, up to the first failure. They share the data of their originals.
ZQ_API ResultCode VltBlobModCloneAllVltBlobF(_ModuleS* source, uint32_t source_bank, _ModuleS* target,
                                             uint32_t target_bank);

// ---- One blob

ZQ_API _VltBlobS* VltBlobValidHndH(_VltBlobS* blob);
ZQ_API const char16_t* VltBlobGetNamePsz(_VltBlobS* blob);
ZQ_API const char16_t* VltBlobGetDescPsz(_VltBlobS* blob);
ZQ_API siblings::BlobTag* VltBlobGetBlobH(_VltBlobS* blob);
ZQ_API ResultCode VltBlobDelBlobF(_VltBlobS* blob);  // with its data
// Serves property editors: row 0 is a dummy, row 1 the name; for other rows it returns kNotFound. Sizes count
// the terminator.
ZQ_API ResultCode VltBlobGetPropInfoF(_VltBlobS* blob, uint32_t row, char16_t* name, uint32_t name_size,
                                      char16_t* value, uint32_t value_size);

// ---- For the loader of modules

ZQ_API void VltBlobInitModListV(_ListHeaderS* list);
// Loads the blob of that language for each name, else that of the highest language. Null names stand for the
// module's own. Bit 0 of `flags` is the bank; bank 1 keeps the languages up to the wanted one side by side.
// Returns kAlreadyShown without the tables.
ZQ_API ResultCode VltBlobModLoadAllFromVltF(_ModuleS* module, const char16_t* system,
                                            const char16_t* module_name, uint32_t language, uint32_t flags);
// These write and read the blobs of bank 0 in a local file, whose compression they interrupt. A damaged
// record returns kAlreadyShown.
ZQ_API ResultCode VltBlobModSaveToUVltF(_ModuleS* module, _BufFileS* file);
ZQ_API ResultCode VltBlobModLoadFromUVltF(_ModuleS* module, _BufFileS* file);
