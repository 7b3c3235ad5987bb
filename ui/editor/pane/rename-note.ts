import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { showToast } from "../../kit/toast";
import type { RenameOptions } from "../../vault/data-layer/operations/renames";
import { askAboutNotes, linksToRetitled } from "./ask-to-tell";
import { openRenameProgress, openRenameWait } from "./rename-progress";

export interface RenameVault {
  getMeta(noteId: string): {
    readonly title: string;
    readonly private?: boolean;
    readonly subdir: string;
    readonly filename: string;
  } | null;
  rename(noteId: string, title: string, options?: RenameOptions): Promise<unknown>;
  /** Resolves once all links are known. Right after a start, that takes a while in a large vault. */
  whenLinksKnown?(): Promise<void>;
  countRenameLinkUpdates(noteId: string, title: string): number | Promise<number>;
  /** How many notes would tell people the new title who don't have this one, as they link to it. */
  countTellingNotes(noteId: string, title: string): Promise<number>;
}

/** Up to this many links are rewritten before anybody could read how far it is. */
const QUIET_UPDATES = 20;
/** A shorter wait needs no word. */
const QUIET_WAIT_MS = 500;

/** Gives a note another title, and lets the links to it follow. */
export async function renameNoteWithLinkUpdates(vault: RenameVault, noteId: string, newTitle: string): Promise<void> {
  const meta = vault.getMeta(noteId);
  const oldTitle = meta?.title ?? "";
  if (!meta || oldTitle === newTitle) {
    await vault.rename(noteId, newTitle);
    return;
  }
  if (!(await untilLinksKnown(vault, newTitle))) return;
  const telling = await vault.countTellingNotes(noteId, newTitle);
  const options = telling > 0 ? await askAboutNotes(telling, linksToRetitled(meta.private === true, newTitle)) : {};
  if (!options) return;
  const count = await vault.countRenameLinkUpdates(noteId, newTitle);
  if (count <= QUIET_UPDATES) {
    await vault.rename(noteId, newTitle, options);
    // Right after a start, more links may have been found meanwhile.
    tellRenamed(oldTitle, newTitle, await vault.countRenameLinkUpdates(noteId, newTitle));
    return;
  }

  const progress = openRenameProgress({ total: count, oldTitle, newTitle });
  const labelOf = (sourceId: string) => {
    const source = vault.getMeta(sourceId);
    return source ? [source.subdir, source.filename].filter(Boolean).join("/") : sourceId;
  };
  try {
    await vault.rename(noteId, newTitle, {
      ...options,
      progress: {
        onStart: (total) => progress.setTotal(total),
        onProgress: (done, sourceId) => progress.update(done, labelOf(sourceId)),
        shouldCancel: () => progress.cancelRequested(),
      },
    });
  } catch (error) {
    progress.close();
    showToast({ message: `Rename failed: ${messageOf(error)}`, duration: 8000 });
    throw error;
  }
  if (progress.cancelRequested()) {
    progress.showCancelled();
    return;
  }
  progress.close();
  tellRenamed(oldTitle, newTitle, await vault.countRenameLinkUpdates(noteId, newTitle));
}

/** False when the note keeps its title after all. */
async function untilLinksKnown(vault: RenameVault, newTitle: string): Promise<boolean> {
  const known = vault.whenLinksKnown?.().then(() => true) ?? true;
  const patience = new Promise<null>((resolve) => setTimeout(resolve, QUIET_WAIT_MS, null));
  if (await Promise.race([known, patience])) return true;
  const wait = openRenameWait(newTitle);
  try {
    return await Promise.race([known, wait.stopped.then(() => false)]);
  } finally {
    wait.close();
  }
}

function tellRenamed(oldTitle: string, newTitle: string, count: number): void {
  const links = count > 0 ? ` and updated ${countOf(count, "incoming link")}` : "";
  showToast({ message: `Renamed "${oldTitle}" to "${newTitle}"${links}.`, duration: 5000 });
}
