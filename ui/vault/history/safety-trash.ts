/*
 * Lists the copies in a trash folder and files retired conflict reports into the sync trash. A
 * report's file name is derived from its time, conflict and path, so archiving the same report
 * again leads to the same file, which the verified copy then recognizes instead of writing twice.
 * Bad input comes back as a failure value, while errors of a listing reach whoever iterates.
 */
import { validateVaultRelativePath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { hashOf } from "../../../shared/json/digest";
import { CONFLICT_ID_PATTERN, conflictReportArchiveId } from "../../records/history/conflict-report";
import { SYNC_TRASH_FOLDER } from "../../records/history/constants";
import { formatSafetyTrashEntryName, isEntryFolder } from "../../records/history/trash-name";
import { isTime } from "../../records/history/version-name";
import { type CopyFailure, copyFailure, createVerifiedCopy } from "./verified-copy";

export interface ListedSafetyTrashEntry {
  readonly path: string;
  /** Relative to the trash folder; `parseSafetyTrashEntryName` reads it. */
  readonly name: string;
  readonly size: number;
  readonly modifiedAt: number;
}

/** Every kept copy in a trash folder. A missing folder fails, as any listing does. */
export async function* listSafetyTrashEntries(fs: IVaultFs, folder: string): AsyncGenerator<ListedSafetyTrashEntry> {
  // `folder` must come without a closing slash: for "a/trash", the entry "a/trash/x/y.md" gets the
  // name "x/y.md".
  const nameOf = (entry: VaultFsEntry) => entry.path.slice(folder.length + 1);
  // Folders are set aside and walked after the first listing has ended, so files directly in the
  // trash folder come first. Folders that `isEntryFolder` does not accept are skipped with their
  // content.
  const entryFolders: string[] = [];
  for await (const entry of fs.list(folder)) {
    if (entry.kind === "file") yield listed(entry, nameOf(entry));
    else if (isEntryFolder(nameOf(entry))) entryFolders.push(entry.path);
  }
  for (const path of entryFolders) {
    for await (const entry of fs.list(path, { recursive: true })) {
      if (entry.kind === "file") yield listed(entry, nameOf(entry));
    }
  }
}

export interface RetiredConflictReport {
  readonly reportPath: string;
  readonly conflictId: string;
  readonly createdAtMs: number;
  readonly bytes: Uint8Array;
}

export type ConflictReportArchiveResult = { readonly kind: "created" | "already-present" } | CopyFailure;

/** Keeps a conflict report whose conflict is over. */
export async function archiveConflictReport(
  fs: IVaultFs,
  report: RetiredConflictReport,
): Promise<ConflictReportArchiveResult> {
  // A null report becomes an empty object and fails the checks below instead of throwing.
  const { reportPath, conflictId, createdAtMs, bytes } = (report ?? {}) as Partial<RetiredConflictReport>;
  if (
    typeof conflictId !== "string" ||
    !CONFLICT_ID_PATTERN.test(conflictId) ||
    !reportPath ||
    validateVaultRelativePath(reportPath) === null ||
    !isTime(createdAtMs) ||
    !(bytes instanceof Uint8Array)
  ) {
    return copyFailure("invalid-input");
  }
  // A copy of its own, because the hashing and writing below are asynchronous: if the caller
  // reused its buffer meanwhile, the hash and the written bytes would no longer match.
  const content = bytes.slice();
  let name: string;
  try {
    name = formatSafetyTrashEntryName({
      version: "sync-conflict-report-v1",
      timestamp: createdAtMs,
      conflictReportId: conflictReportArchiveId(conflictId, reportPath),
      originalPath: reportPath,
    });
  } catch {
    return copyFailure("invalid-input");
  }
  const sha256 = await hashOf(content);
  const copy = await createVerifiedCopy(fs, `${SYNC_TRASH_FOLDER}/${name}`, content, `sha256:${sha256}`);
  if (copy.kind !== "failure") return { kind: copy.kind === "created" ? "created" : "already-present" };
  // The name follows from the report itself, so another try would meet the same limit. Hence this
  // "write-failed" is not retryable, unlike the one that `copyFailure` builds.
  return copy.code === "name-too-long" ? { kind: "failure", code: "write-failed", retryable: false } : copy;
}

function listed({ path, size, modifiedAt }: VaultFsEntry, name: string): ListedSafetyTrashEntry {
  // A storage that tells no size is listed with 0, so 0 does not prove an empty file.
  return { path, name, size: size ?? 0, modifiedAt };
}
