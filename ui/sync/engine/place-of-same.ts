import type { ManifestEntry } from "../../records/sync/manifest";
import type { SyncRemote } from "./remote";

/**
 * Where a shared folder has this very file, which the vault has at a path, or had. Without an id, its number tells which one
 * it is. Undefined if nobody can tell.
 */
export function placeOfSame(
  remote: Pick<SyncRemote, "placeInShare">,
  { file, noteId }: Pick<ManifestEntry, "file" | "noteId">,
  path: string,
): string | null | undefined {
  return noteId === null ? remote.placeInShare(path, null, file) : remote.placeInShare(path, noteId);
}
