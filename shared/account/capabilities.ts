/** What a client and the server of a personal vault can do, in the order in which both list it. */
export const VAULT_CAPABILITIES = {
  fileRevisions: "file-revisions-v1",
  fileRenames: "file-renames-v1",
  fileLineage: "file-lineage-v1",
  pagedCatchUp: "paged-catch-up-v1",
  inventoryPages: "inventory-pages-v1",
  normalBlobs: "normal-blobs-v1",
  /** No server accepts it: ours knows which blobs are in use. */
  normalBlobInventory: "normal-blob-inventory-v1",
  rewriteAdvisories: "rewrite-advisories-v1",
  fileUpdates: "file-updates-v1",
} as const;

/** The same for shared folders. The first is the one that every client has. */
export const SHARE_CAPABILITIES = ["share-files-v1", "share-blobs-v1", "share-presence-v1"] as const;
