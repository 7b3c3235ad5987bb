/*
 * Opens a modal that lists the deleted files of one folder, with buttons to restore or purge them
 * where the two permission flags allow it. `load` fetches and filters the list and redraws it when
 * the answer differs from the last one drawn; `act` runs the work of a pressed button and then
 * loads again. Both send their requests through `asking`, whose count, together with the offline
 * flag, decides whether the status line speaks of waiting. Changes in the trash lead to another
 * `load` after a short delay, and both subscriptions end themselves when they are called after the
 * dialog has closed.
 */
import { fileNameOf, folderOf, isInFolder } from "../../../shared/fs/paths";
import { buildElement, shownText } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createModalShell } from "../../kit/modal-shell";
import { type DeletedFile, type SharedTrash, SharedTrashError } from "../../records/sync/shared-trash";
import { confirmSharingChange } from "./ask";
import { shareRow } from "./people-list";
import { WAITING_FOR_SYNC } from "./stop-progress";
import "../dialogs.css";
import "./share.css";

export interface DeletedFilesOptions {
  readonly trash: SharedTrash;
  /** In the vault. */
  readonly folder: string;
  readonly folderName: string;
  readonly canRestore: boolean;
  readonly canPurge: boolean;
  /** Tells now and after each change whether the server is away. Gives the way to end that. */
  followLine(listener: (isOffline: boolean) => void): () => void;
}

/** Much may be deleted at once. */
const TOGETHER_MS = 100;
const NOT_LISTED = "Deleted files could not be listed. Try again.";

/** Shows what was deleted from a shared folder, and brings it back. */
export function openDeletedFiles(options: DeletedFilesOptions): void {
  const { trash, folder, folderName, canRestore, canPurge } = options;
  const shell = createModalShell({ testIdPrefix: "share-trash" });
  shell.titleEl.textContent = shownText(`Deleted from ${folderName}`);
  const list = buildElement("ul", { class: "kit-list share-people", "aria-label": "Deleted files" });
  const status = buildElement("p", { class: "sync-dialog-hint", role: "status" });

  // What is asked of a server that is away waits until it is back.
  let underway = 0;
  let isOffline = false;
  // The status line also carries results and errors, so the waiting text is cleared only while it
  // is still the text shown.
  const tellWhatWaits = () => {
    if (isOffline && underway > 0) status.textContent = WAITING_FOR_SYNC;
    else if (status.textContent === WAITING_FOR_SYNC) status.textContent = "";
  };
  // Counts down in `finally`, so a failed request stops counting as well. A load and a button's
  // work can overlap; then the waiting text goes when the last of them ends or the line is back.
  const asking = async <T>(question: Promise<T>): Promise<T> => {
    underway += 1;
    tellWhatWaits();
    try {
      return await question;
    } finally {
      underway -= 1;
      tellWhatWaits();
    }
  };

  // A failed load leaves this and the rows untouched, so the old list stays usable above the
  // error.
  let shown = "";
  const load = async () => {
    try {
      const files = (await asking(trash.listDeleted())).filter(({ path }) => isInFolder(path, folder));
      if (status.textContent === NOT_LISTED) status.textContent = "";
      // Who is about to press a button keeps it.
      if (shown === JSON.stringify(files)) return;
      shown = JSON.stringify(files);
      const nothing = buildElement("li", { class: "share-nobody", text: "Nothing has been deleted." });
      list.replaceChildren(...(files.length > 0 ? files.map(row) : [nothing]));
    } catch {
      status.textContent = NOT_LISTED;
    }
  };
  const act = async (button: HTMLButtonElement, work: () => Promise<void>, done: string) => {
    const label = button.textContent;
    button.disabled = true;
    button.textContent = "Working…";
    // Must come before `asking`, which may write the waiting text at once; clearing later would
    // wipe that out.
    status.textContent = "";
    try {
      await asking(work());
      status.textContent = done;
    } catch (error) {
      const isKnown = error instanceof SharedTrashError;
      status.textContent = isKnown ? error.message : "That could not be done. Try again.";
    } finally {
      button.disabled = false;
      button.textContent = label;
    }
    await load();
  };

  const row = ({ ref, path, deletedAt, isEarlierVersion = false }: DeletedFile): HTMLElement => {
    const name = fileNameOf(path);
    // With the folder “Projects” and a file in “Projects/In”, the slice starts at 9 and leaves
    // “In”. For a file directly in the folder nothing is left, and the row drops the separator,
    // too.
    const place = folder === "" ? folderOf(path) : folderOf(path).slice(folder.length + 1);
    const date = new Date(deletedAt).toLocaleDateString(undefined, { dateStyle: "medium" });
    const restore = createButton({
      label: isEarlierVersion ? "Use this version" : "Restore",
      small: true,
      attributes: { "aria-label": isEarlierVersion ? `Use this version of ${name}` : `Restore ${name}` },
      onClick: () => act(restore, () => trash.restoreDeleted(ref), `${name} is back in ${folderName}.`),
    });
    const purge = createButton({
      label: "Delete permanently",
      small: true,
      kind: "quiet",
      attributes: { "aria-label": `Delete ${name} permanently` },
      onClick: async () => {
        const isSure = await confirmSharingChange({
          heading: `Delete ${name} permanently?`,
          message: "It is removed for everyone this folder is shared with, and cannot be restored from here.",
          confirmText: "Delete permanently",
        });
        if (isSure) await act(purge, () => trash.purgeDeleted(ref), `${name} was deleted permanently.`);
      },
    });
    const acts = canPurge && buildElement("div", { class: "share-person-acts" }, purge);
    const what = isEarlierVersion ? `Earlier version, replaced ${date}` : `Deleted ${date}`;
    return shareRow(name, `${what}${place && ` · ${place}`}`, canRestore && restore, acts);
  };

  const note = "Deleted files stay here for 30 days. Anyone who can edit this folder can restore them.";
  shell.body.append(buildElement("p", { class: "sync-dialog-hint", text: note }), list, status);
  const close = createButton({ label: "Close", onClick: () => shell.close() });
  shell.footer.append(close);
  close.focus();
  // The first call may come before `stopLine` is assigned. It is read only once the shell is
  // closed, which can't be so yet.
  const stopLine = options.followLine((isAway) => {
    if (shell.isClosed()) return stopLine();
    isOffline = isAway;
    tellWhatWaits();
  });
  void load();
  // What was deleted a moment ago is on its way there.
  let isDue = false;
  const stopFollowing = trash.onChange(() => {
    if (shell.isClosed()) return stopFollowing();
    if (isDue) return;
    isDue = true;
    setTimeout(() => {
      // Reset before loading, so that a change during the load sets a new timer. Changes at 0, 30
      // and 90 ms share the load at 100; one at 120 gets its own at 220.
      isDue = false;
      void load();
    }, TOGETHER_MS);
  });
}
