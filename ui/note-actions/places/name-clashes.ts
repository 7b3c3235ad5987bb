import { splitPath } from "../../../shared/fs/paths";
import { buildElement } from "../../kit/build-element";
import { showConfirmDialog } from "../../kit/dialogs";
import { findDeleted } from "../../vault/data-layer/moves/making-way";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { baseNameOf } from "../../vault/index/path-rules";

export type ClashVault = Pick<
  VaultDataLayer,
  "findMoveConflicts" | "getFile" | "rename" | "reviseNote" | "renameVaultFile" | "listTrash" | "restoreTrashEntry"
>;

/** How many clashes the question names. */
const NAMED_CLASHES = 5;

/** What to do with notes whose names are taken in the folder: undefined when there are none, null to call it off. */
export async function confirmNameClashes(
  vault: Pick<VaultDataLayer, "findMoveConflicts">,
  keys: readonly string[],
  folder: string,
): Promise<"replace" | "keep-both" | undefined | null> {
  let names: string[];
  try {
    const clashes = await vault.findMoveConflicts(keys, folder);
    names = clashes.map(({ filename }) => baseNameOf(filename));
  } catch (error) {
    // The move itself checks again, and replaces nothing that it wasn't told to.
    console.error("[file-panel] Failed to check for name clashes:", error);
    return undefined;
  }
  if (names.length === 0) return undefined;
  const where = splitPath(folder).filename || "the vault root";
  const answer = await showConfirmDialog<"keep-both">(
    names.length === 1
      ? {
          heading: `“${names[0]}” already exists`,
          message: `A note with this name is already in ${where}.`,
          confirmText: "Replace",
          cancelText: "Cancel",
          danger: true,
          extraChoices: [{ text: "Keep both", value: "keep-both" }],
          safeChoice: "keep-both",
        }
      : {
          heading: `${names.length} names already exist`,
          message: `${names.length} of the ${new Set(keys).size} files you are moving clash with files in ${where} or with each other. Your choice applies to all of them. Replace moves the existing notes to the trash.`,
          bodyNode: buildElement("ul", { class: "fp-conflict-list" }, [
            names.slice(0, NAMED_CLASHES).map((name) => buildElement("li", { text: name })),
            names.length > NAMED_CLASHES && buildElement("li", { text: `and ${names.length - NAMED_CLASHES} more` }),
          ]),
          confirmText: "Replace all",
          cancelText: "Cancel",
          danger: true,
          extraChoices: [{ text: "Keep both for all", value: "keep-both" }],
          safeChoice: "keep-both",
        },
  );
  if (answer === false) return null;
  return answer === true ? "replace" : answer;
}

/** Whoever sees links to these notes and files has read the old names in them before. */
const KNOWN = { tellsOthers: true };

/** A file that is no note: where it was, and where it is now. */
export type FileWay = readonly [was: string, now: string];

/**
 * To be called before a move. The answer undoes what that did beside moving, and is called once everything is back in
 * its folder: it gets its old name again, and the notes that were replaced come out of the trash.
 */
export async function rememberNames(
  vault: ClashVault,
  keys: readonly string[],
  folder: string,
  onConflict: "replace" | "keep-both" | undefined,
): Promise<(files: readonly FileWay[]) => Promise<void>> {
  const clashes = onConflict ? await vault.findMoveConflicts(keys, folder) : [];
  const titleOf = (id: string) => vault.getFile(id)?.title;
  const titles = clashes.map(({ item }) => ({ id: item, title: titleOf(item) }));
  const replaced =
    onConflict === "replace"
      ? clashes.flatMap(({ occupantId, withinSelection }) => (occupantId && !withinSelection ? [occupantId] : []))
      : [];
  return async (files) => {
    for (const [was, now] of files) {
      const { filename } = splitPath(was);
      if (splitPath(now).filename !== filename) await vault.renameVaultFile(now, filename, KNOWN);
    }
    for (const { id, title } of titles) {
      const now = titleOf(id);
      if (now === undefined || title === undefined || now === title) continue;
      await vault.rename(id, title, KNOWN);
      // Other programs write titles with blanks around them.
      if (titleOf(id) !== title) await vault.reviseNote(id, "undo-move", () => ({ fields: { title } }));
    }
    const trash = replaced.length > 0 ? await vault.listTrash() : [];
    for (const key of replaced) {
      const entry = findDeleted(trash, key);
      if (entry) await vault.restoreTrashEntry(entry);
    }
  };
}
