import type { ManifestEntry } from "../../records/sync/manifest";
import { isInPlace } from "../safety/manifest-entry";
import type { EngineInternals } from "./internals";

/**
 * Whether somebody has just moved a file out of a folder here that is shared by now, and the server doesn't know yet. One that
 * another device has moved there may still lie outside, since something else has its name.
 */
export function hasLeftShare({ remote }: EngineInternals, entry: ManifestEntry): boolean {
  const { path, serverPath } = entry;
  if (path === null || serverPath === null || isInPlace(entry)) return false;
  return remote.isInSharedFolder(serverPath) && !remote.isInSharedFolder(path);
}
