/*
 * Holds the in-memory store to the shared contract, with a new, empty store from each factory
 * call.
 */
import { testFileStoreContract } from "./file-store-contract.ts";
import { MemoryFileStore } from "./memory-file-store.ts";

testFileStoreContract(async () => new MemoryFileStore());
