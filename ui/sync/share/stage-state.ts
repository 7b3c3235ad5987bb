import { STATE_KEYS } from "../records/constants";
import type { ManifestEntry } from "../records/manifest";
import type { SyncStateStore } from "../records/state-store";
import { isManifestEntry } from "../safety/manifest-entry";

/**
 * Lets a folder go out under a new key as the files that its members know: each keeps its number, and all have to be
 * sent. What was begun there before begins anew.
 */
export async function stageShareState(state: SyncStateStore, from: string, to: string): Promise<void> {
  const files = new Map<string, unknown>();
  for await (const [key] of state.entries(to, "")) files.set(key, undefined);
  for await (const [key, value] of state.entries(from, STATE_KEYS.file)) {
    if (isManifestEntry(value) && value.path !== null) files.set(key, unsent(value));
  }
  await state.write(to, files);
}

function unsent({ conflict: _, settles: __, mustSend: ___, applying: ____, ...entry }: ManifestEntry): ManifestEntry {
  return { ...entry, conflict: null, serverPath: null, serverRevId: null, baseBytesRef: null, baseHash: null };
}
