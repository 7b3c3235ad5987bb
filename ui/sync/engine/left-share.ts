import type { ManifestEntry } from "../../records/sync/manifest";
import type { EngineInternals } from "./internals";

/** Whether somebody has just moved a file out of a folder here that is shared by now, and the server doesn't know yet. */
export function hasLeftShare({ remote }: EngineInternals, { path, serverPath }: ManifestEntry): boolean {
  return path !== null && serverPath !== null && remote.isInSharedFolder(serverPath) && !remote.isInSharedFolder(path);
}
