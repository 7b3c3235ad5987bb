/*
 * Fills the stored sync manifest with made-up files and times reading it back in two ways. One
 * goes through the manifest's own hydration, the other passes a bare cursor over the object store
 * and keeps nothing, as a lower bound to compare with. fillManifest has to finish before either
 * reading means anything.
 */
import { DeviceDatabase } from "../../../ui/platform/device-database";
import { SYNC_STATE_DATABASE, SYNC_STATE_STORE } from "../../../ui/records/sync/constants";
import type { ManifestEntry, ServerHead } from "../../../ui/records/sync/manifest";
import { newManifestEntry } from "../../../ui/sync/safety/manifest-entry";
import { StoredManifest } from "../../../ui/sync/safety/manifest-store";
import { ObjectStoreSyncStateStore } from "../../../ui/sync/safety/state-store";
import { type Passage, timed } from "./timed";

const HASH = "0123456789abcdef".repeat(4);

/** A shared folder's server tells no paths: there, each file's number is its address. */
async function fillManifest(count: number, isShare = false): Promise<void> {
  const files = new Map<string, ManifestEntry>();
  const heads = new Map<string, ServerHead>();
  for (let index = 0; index < count; index++) {
    const file = crypto.randomUUID();
    const path = `Folder ${index % 100}/Note ${index}.md`;
    const revId = `${index}-0123456789abcdef`;
    const hashes = { baseHash: HASH, contentHash: HASH, baseBytesRef: HASH };
    // The fresh entry comes first, so that the hashes, paths and revision replace its initial
    // values.
    files.set(file, { ...newManifestEntry(file), ...hashes, path, serverPath: path, serverRevId: revId, noteId: file });
    if (!isShare) heads.set(path, { path, revId, file });
  }
  // The key "v" must be the one that readManifest uses.
  await new StoredManifest(new ObjectStoreSyncStateStore(), "v").write({ files, heads });
}

async function readManifest(): Promise<Passage> {
  return timed(() => new StoredManifest(new ObjectStoreSyncStateStore(), "v").hydrate());
}

async function passCursor(): Promise<Passage> {
  const database = new DeviceDatabase(SYNC_STATE_DATABASE, SYNC_STATE_STORE);
  return timed(() =>
    database.run<void>("readonly", (store, resolve) => {
      const request = store.openCursor();
      // Each continue() fires this handler again with the next record. After the last one, or at
      // once in an empty store, the result is null and the run ends.
      request.onsuccess = () => (request.result ? request.result.continue() : resolve());
    }),
  );
}

Object.assign(globalThis, { fillManifest, readManifest, passCursor });
