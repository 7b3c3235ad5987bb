/*
 * Keeps folder handles and vault records in two Maps that live as long as the returned object, so
 * a test starts with an empty database.
 */
import type { KnownVaultRecord, VaultHandleDatabase } from "./vault-handle-database";

/** For tests: a folder's handle has methods, which only a browser's database can store. */
export function memoryHandleDatabase(): VaultHandleDatabase {
  const handles = new Map<string, FileSystemDirectoryHandle>();
  const vaults = new Map<string, KnownVaultRecord>();
  return {
    getHandle: async (key) => handles.get(key) ?? null,
    putHandle: async (key, handle) => void handles.set(key, handle),
    deleteHandle: async (key) => void handles.delete(key),
    // A new array, so listKnownVaults can sort it in place without reordering the map.
    listVaults: async () => [...vaults.values()],
    getVault: async (key) => vaults.get(key) ?? null,
    putVault: async (record) => void vaults.set(record.key, record),
    deleteVault: async (key) => void vaults.delete(key),
  };
}
