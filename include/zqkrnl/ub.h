// Undo buffer: a linear history of byte records (transactions) in one block of fixed size.
//
// The current index tells how many records are done: 0 when everything is undone. Undo and redo only move it.
// A new record takes the place of all records after the current one; where the ring has no room for it, the
// oldest records go. A buffer belongs to the thread of its owner.
//
// Every function returns kBadHandle for a bad handle, and kNotFound when it needs a current record and there
// is none.
#pragma once

#include "zqkrnl/base.h"

struct UndoBuffer;

// Makes a buffer with a ring of at least 8 bytes; a record takes its length and 8 bytes more. Returns null
// without memory.
ZQ_API UndoBuffer* UbCreateBufH(uint32_t ring_size);
ZQ_API ResultCode UbFreeBufF(UndoBuffer** buffer);  // wipes the block and sets the caller's pointer to null
ZQ_API ResultCode UbResetF(UndoBuffer* buffer);     // forgets all records

ZQ_API uint32_t UbGetNbOfTransU(UndoBuffer* buffer);
ZQ_API uint32_t UbGetCurTransNdxU(UndoBuffer* buffer);
// Sets the current index: that many records count as done. Returns kNotFound for an index above the number of
// records.
ZQ_API ResultCode UbSetCurTransNdxF(UndoBuffer* buffer, uint32_t index);

// Adds a record. Returns kOutOfMemory when it could never fit: nothing changes then.
ZQ_API ResultCode UbAddNewTransF(UndoBuffer* buffer, uint32_t length, const void* data);
// Lengthens the current record; kBadParameter when records follow it, kOutOfMemory when it could never fit.
ZQ_API ResultCode UbAppendToCurTransF(UndoBuffer* buffer, uint32_t length, const void* data);

// These read and change the data of the current record. They return kBadParameter for bytes outside it.
ZQ_API ResultCode UbGetCurTransDataSizeF(UndoBuffer* buffer, uint32_t* size);
ZQ_API ResultCode UbReadCurTransDataF(UndoBuffer* buffer, uint32_t offset, uint32_t length,
                                      void* destination);
ZQ_API ResultCode UbWriteOverCurTransDataF(UndoBuffer* buffer, uint32_t offset, uint32_t length,
                                           const void* source);

// Every result may be null. `undo_bytes` and `redo_bytes`: what the records up to the current one and those
// after it take. `wrapped`: 1 when the oldest record does not lie at the start of the ring, or there is none.
ZQ_API ResultCode UbGetStatsF(UndoBuffer* buffer, uint32_t* ring_size, uint32_t* usable_size, uint32_t* count,
                              uint32_t* undo_bytes, uint32_t* redo_bytes, uint32_t* wrapped);

// A backup is the whole buffer as one block of bytes, which can be kept anywhere.
ZQ_API ResultCode UbGetBackupSizeF(UndoBuffer* buffer, uint32_t* size);
// Writes the backup. Returns kBadParameter unless `size` is what UbGetBackupSizeF gives.
ZQ_API ResultCode UbBackupBufF(UndoBuffer* buffer, uint32_t size, void* destination);
// Makes a new buffer from a backup. Returns kBadParameter when the size is none of a backup, kAlreadyShown
// without memory (the user has been told). Returns kBadHandle when the bytes are no sound backup: the caller
// then gets a block that no function here accepts, and frees it with MemFreeF.
ZQ_API ResultCode UbRestoreBufF(UndoBuffer** buffer, uint32_t size, const void* source);
