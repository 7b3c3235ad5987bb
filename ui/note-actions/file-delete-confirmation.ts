import { countOf } from "../../shared/count-of";
import { folderOf } from "../../shared/fs/paths";
import { listNames } from "../../shared/list-names";
import { othersIn } from "../editor/kit/agree-to-carry";
import { buildElement } from "../kit/build-element";
import { type ConfirmDialogOptions, showConfirmDialog } from "../kit/dialogs";
import { createIcon } from "../kit/icons";
import { openWhenLoaded } from "../kit/keep-typing";
import { type SlowWorkOptions, toastWhileSlow } from "../kit/toast";
import { isOutsideEvent } from "../note/properties/field-class";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { isWithheld } from "../vault/index/withheld";
import type { ReferenceImpact, ReferenceTarget } from "../vault/references/records";
import "./file-delete-confirmation.css";

/** A file to delete: a note by its id, any file by its path, or a name alone. */
export type DeletedItem =
  | string
  | {
      readonly id?: string;
      readonly path?: string;
      readonly title?: string;
      readonly name?: string;
      readonly filename?: string;
    };

type Items = DeletedItem | null | undefined | readonly (DeletedItem | null | undefined)[];
type DeletionVault = Pick<VaultDataLayer, "previewFileDeletion"> &
  Partial<Pick<VaultDataLayer, "getFile" | "isSecretFile" | "workspacePolicy">>;
type Impact = Pick<ReferenceImpact, "count" | "sourceCount">;

/** A check that takes longer shows that it runs. */
const CHECK_PATIENCE_MS = 150;

let isAsking = false;

/**
 * Asks before files are deleted, and tells which references would break. Only true means to delete. While one question
 * is open, another call answers false.
 */
export async function confirmFileDeletion(data: DeletionVault, items: Items): Promise<boolean> {
  const question = fileDeleteConfirmationOptions(items);
  if (!question || isAsking) return false;
  const isImported = (item: DeletedItem) =>
    typeof item === "object" && item.id !== undefined && isOutsideEvent(data.getFile?.(item.id)?.custom ?? {});
  const returning = presentItems(items).some(isImported)
    ? " Other calendars bring their events back, unless you delete them there, too."
    : "";
  const texts = { ...question, message: `${question.message}${returning}` };
  isAsking = true;
  try {
    const checking = checkReferences(data, presentItems(items), texts);
    const found = checking.then((answer) => (typeof answer === "boolean" ? null : answer));
    // A key that follows at once must not open what is to be deleted.
    return await openWhenLoaded(found, async (answer) =>
      answer
        ? showConfirmDialog({
            ...texts,
            message: `${texts.message}${answer.loss}`,
            bodyNode: createImpactNote(answer.impact),
          })
        : (await checking) === true,
    );
  } finally {
    isAsking = false;
  }
}

/** The words of the question; null when there is nothing to delete. */
export function fileDeleteConfirmationOptions(items: Items): ConfirmDialogOptions | null {
  const [first, ...others] = presentItems(items);
  if (first === undefined) return null;
  const count = others.length + 1;
  return {
    heading: count === 1 ? `Delete "${nameOf(first)}"?` : `Delete ${count} files?`,
    message: count === 1 ? "This file can be restored from Trash." : "These files can be restored from Trash.",
    confirmText: "Delete",
    cancelText: "Cancel",
    danger: true,
  };
}

/** Says that others lose the files, too, where they have their folder. */
async function describeLoss(data: DeletionVault, items: readonly DeletedItem[]): Promise<string> {
  const { workspacePolicy } = data;
  if (!workspacePolicy) return "";
  const folders = await Promise.all(items.map((item) => folderForOthers(data, item)));
  const losers = await Promise.all(
    [...new Set(folders)].map((folder) => (folder === null ? null : othersIn({ workspacePolicy }, folder))),
  );
  const others = listNames([...new Set(losers)].filter((each) => each !== null));
  if (others === "") return "";
  return ` ${others.charAt(0).toUpperCase()}${others.slice(1)} loses ${items.length === 1 ? "it" : "what lies there"}, too.`;
}

/** The folder in which others have a file, if it is shared. Null for what nobody else has anyway. */
async function folderForOthers(data: DeletionVault, item: DeletedItem): Promise<string | null> {
  if (typeof item === "string") return null;
  const note = item.id === undefined ? null : data.getFile?.(item.id);
  if (note) return isWithheld(note) ? null : note.subdir;
  if (item.path === undefined) return null;
  // While nobody can tell, they may well have it.
  const isSecret = await data.isSecretFile?.(item.path).catch(() => false);
  return isSecret ? null : folderOf(item.path);
}

/** One line about the references that would lead nowhere. */
export function fileDeleteImpactTitle(impact: Impact | null | undefined): string {
  if (!impact) return "Couldn’t check references";
  const { count, sourceCount } = impact;
  return count > 0
    ? `${countOf(count, "reference")} in ${countOf(sourceCount, "other file")} will break`
    : "No references found";
}

/** Says that a deletion is running, once it takes a while. */
export function withDeletionProgress<T>(
  task: (signal: AbortSignal) => Promise<T>,
  { message = "Deleting…", ...options }: SlowWorkOptions & { readonly message?: string } = {},
): Promise<T> {
  return toastWhileSlow(message, task, options);
}

/** Whether to delete, if somebody has decided that before the check was done. */
type CheckAnswer = { readonly impact: Impact | null; readonly loss: string } | boolean;

async function checkReferences(
  data: DeletionVault,
  items: readonly DeletedItem[],
  texts: ConfirmDialogOptions,
): Promise<CheckAnswer> {
  const orElse = <T>(fallback: T) => {
    return (error: unknown) => {
      console.warn("What the deletion of files breaks couldn't be checked:", error);
      return fallback;
    };
  };
  const check = Promise.all([
    previewDeletion(data, items).catch(orElse(null)),
    describeLoss(data, items).catch(orElse("")),
  ]).then(([impact, loss]): CheckAnswer => ({ impact, loss }));
  let timer: ReturnType<typeof setTimeout> | undefined;
  const patience = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), CHECK_PATIENCE_MS);
  });
  const early = await Promise.race([check, patience]);
  clearTimeout(timer);
  if (early) return early;

  const checked = new AbortController();
  const question: Promise<CheckAnswer> = showConfirmDialog<true>({
    ...texts,
    message: "Checking which other files link to it…",
    confirmText: "Checking…",
    confirmDisabled: true,
    extraChoices: [{ text: "Delete without checking", value: true }],
    signal: checked.signal,
  });
  const answer = await Promise.race([check, question]);
  checked.abort();
  return answer;
}

async function previewDeletion(data: DeletionVault, items: readonly DeletedItem[]): Promise<Impact | null> {
  const targets = items.flatMap((item): ReferenceTarget[] => {
    if (typeof item === "string") return [];
    if (item.id) return [{ kind: "note", id: item.id }];
    return item.path ? [{ kind: "path", path: item.path }] : [];
  });
  return targets.length === items.length ? data.previewFileDeletion(targets) : null;
}

function createImpactNote(impact: Impact | null): HTMLElement {
  const isHarmless = impact?.count === 0;
  return buildElement(
    "p",
    { class: isHarmless ? "file-delete-impact" : "file-delete-impact file-delete-impact--warning" },
    !isHarmless && createIcon("warning", 16),
    fileDeleteImpactTitle(impact),
  );
}

function presentItems(items: Items): DeletedItem[] {
  const list = Array.isArray(items) ? items : [items];
  return list.filter((item) => item !== null && item !== undefined);
}

function nameOf(item: DeletedItem): string {
  const name = typeof item === "string" ? item : item.title || item.name || item.filename || item.path;
  return name?.trim() || "Untitled";
}
