import { messageOf } from "../../../shared/error-message";
import { fileNameOf, folderOf } from "../../../shared/fs/paths";
import { WriteQueues } from "../../../shared/write-queues";
import { showConfirmDialog } from "../../kit/dialogs";
import { showToast, type ToastOptions } from "../../kit/toast";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readEmailNotePlan } from "./email-readers";
import type { EmailNotePlan, PlannedAttachment } from "./note-plan";

export type EmailConversionVault = Pick<
  VaultDataLayer,
  | "readFile"
  | "getFile"
  | "statFile"
  | "saveNewAsset"
  | "isSecretFile"
  | "create"
  | "deleteVaultFile"
  | "listTrash"
  | "restoreTrashEntry"
>;

export interface EmailConversionOptions {
  readonly vault: EmailConversionVault;
  readonly openNote?: ((noteId: string) => void) | undefined;
  readonly confirm?: typeof showConfirmDialog;
  readonly toast?: (options: ToastOptions) => unknown;
  readonly readPlan?: (path: string, bytes: Uint8Array) => Promise<EmailNotePlan>;
}

export type EmailConversionResult =
  { readonly status: "created" | "restored" | "existing"; readonly noteId: string } | { readonly status: "failed" };

/** Conversions of one message take turns, so that the second finds the note of the first. */
const conversions = new WriteQueues();

/**
 * Makes a note of an e-mail file, once: later conversions, also of a copy, open that note, and bring it back from the trash. Says itself what became of
 * it. The file stays unless the person sends it to the trash.
 */
export async function convertEmailFileToNote(
  path: string,
  options: EmailConversionOptions,
): Promise<EmailConversionResult> {
  const { vault, openNote, toast = showToast, readPlan = readEmailNotePlan } = options;
  let plan: EmailNotePlan;
  try {
    plan = await readPlan(path, await vault.readFile(path));
  } catch (error) {
    toast({ message: `Could not read this email: ${messageOf(error)}` });
    return { status: "failed" };
  }
  const { noteId } = plan;
  let status: "created" | "restored" | "existing";
  try {
    status = await conversions.run(noteId, () => createNote(vault, path, plan));
  } catch (error) {
    toast({ message: `Could not convert this email: ${messageOf(error)}` });
    return { status: "failed" };
  }
  if (status === "existing") {
    const action = openNote && { action: { label: "Open", onClick: () => openNote(noteId) } };
    toast({ message: "This email has already been converted to a note.", ...action });
  } else if (status === "restored") {
    toast({ message: "This email had been converted before. Its note is back from the trash." });
  } else {
    const unsaved = describeUnsaved(plan.skipped.length);
    await offerTrash(path, `“${plan.title}” was created.${unsaved}`, options);
    toast({ message: unsaved ? `Email converted.${unsaved}` : "Email converted to a note." });
  }
  openNote?.(noteId);
  return { status, noteId };
}

async function createNote(vault: EmailConversionVault, path: string, plan: EmailNotePlan) {
  const { noteId } = plan;
  if (vault.getFile(noteId)) return "existing";
  // Two notes of one id would share a place in the trash, and the words of the first would make room there.
  const trashed = (await vault.listTrash()).find(({ kind, id }) => kind === "note-trash" && id === noteId);
  if (trashed) {
    await vault.restoreTrashEntry(trashed);
    return "restored";
  }
  // What only private notes show stays as private.
  const fields = (await vault.isSecretFile(path)) ? { ...plan.fields, private: true } : plan.fields;
  for (const attachment of plan.attachments) await saveAttachment(vault, path, attachment);
  await vault.create("email", fields, plan.body, folderOf(path), "email-import");
  return "created";
}

/** A conversion that failed halfway has left files behind, which the next one finds equal. */
async function saveAttachment(
  vault: EmailConversionVault,
  emailPath: string,
  { path, bytes }: PlannedAttachment,
): Promise<void> {
  if (!(await vault.statFile(path))) return vault.saveNewAsset(path, bytes, emailPath);
  if (!sameBytes(await vault.readFile(path), bytes)) throw new Error(`An attachment already exists at ${path}.`);
}

async function offerTrash(path: string, outcome: string, options: EmailConversionOptions): Promise<void> {
  const { vault, confirm = showConfirmDialog, toast = showToast } = options;
  const name = fileNameOf(path);
  const confirmed = await confirm({
    heading: "Email converted to a note",
    message: `${outcome} Keep ${name}, or move it to Trash?`,
    confirmText: "Move to Trash",
    cancelText: "Keep file",
    danger: true,
  });
  if (!confirmed) return;
  try {
    await vault.deleteVaultFile(path);
  } catch (error) {
    toast({ message: `The note was created, but ${name} could not be moved to Trash: ${messageOf(error)}` });
  }
}

/** The message has the only copy of these: whoever may throw it away has to know. */
function describeUnsaved(count: number): string {
  return count === 0 ? "" : ` ${count} attachment${count === 1 ? " was" : "s were"} not saved.`;
}
