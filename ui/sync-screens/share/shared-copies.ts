import { isErrorNamed } from "../../../shared/fs/errors";
import { fileNameOf, folderOf, joinPath, utf8Length } from "../../../shared/fs/paths";
import { syncedFileKind } from "../../records/sync/path-kinds";
import type { SyncReview } from "../../sync/runner/sync-runner";
import type { StopBlocker } from "../../sync/share/stop-blockers";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { asAnotherNote } from "../keep-both";

const MAX_NAME_BYTES = 240;

/**
 * Ends the conflicts that keep a share open: the owner's versions stay in their places, and those of the share get files
 * of their own beside them. Versions that can't be read stay where they are.
 */
export async function keepSharedCopies(
  review: SyncReview,
  data: Pick<VaultDataLayer, "writeFileNew">,
  blockers: readonly StopBlocker[],
): Promise<void> {
  for (const { path, conflictId } of blockers) {
    if (conflictId === undefined) continue;
    const conflict = await review.inspectConflict(path, conflictId, true);
    if (conflict.state !== "active") continue;
    const { content } = conflict.incoming;
    if (content.availability === "unavailable") {
      throw new Error(`The share’s version of ${fileNameOf(path)} couldn’t be fetched. Try again in a minute.`);
    }
    if (content.availability === "available") {
      const bytes = syncedFileKind(path) === "note" ? asAnotherNote(content.bytes, "shared copy") : content.bytes;
      await data.writeFileNew(sharedCopyPath(path, conflictId), bytes, path).catch((error: unknown) => {
        // An earlier attempt got this far: no other two versions have that name.
        if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
      });
    }
    const { kind } = await review.resolveConflict({ path, conflictId, resolution: "keep-local" });
    if (kind !== "resolved" && kind !== "no-longer-active") {
      throw new Error(`Both versions of ${fileNameOf(path)} are kept, but sharing couldn’t end yet. Try again.`);
    }
  }
  const nameless = blockers.find(({ isNameTaken }) => isNameTaken);
  if (nameless) {
    throw new Error(`Rename your own ${fileNameOf(nameless.path)}, so that the shared one can come here first.`);
  }
  if (blockers.some(({ conflictId }) => conflictId === undefined)) {
    throw new Error("What couldn’t be read can be tried again in Settings → Sync. Dismiss it there to end without it.");
  }
}

/** Beside the file, under a name that every storage takes. */
export function sharedCopyPath(path: string, conflictId: string): string {
  const name = fileNameOf(path);
  const dot = name.lastIndexOf(".");
  const [stem, extension] = dot < 0 ? [name, ""] : [name.slice(0, dot), name.slice(dot)];
  const suffix = ` (shared copy ${conflictId.slice(0, 8)})${extension}`;
  let room = MAX_NAME_BYTES - utf8Length(suffix);
  let kept = "";
  for (const character of stem) {
    room -= utf8Length(character);
    if (room < 0) break;
    kept += character;
  }
  return joinPath(folderOf(path), kept + suffix);
}
