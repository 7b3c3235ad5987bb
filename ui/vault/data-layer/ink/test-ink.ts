/*
 * Makes what tests of handwriting need: a vault in memory with a writer for ink, ids and requests
 * that are the same on every run, and a reading that throws unless the ink is ready.
 */
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { createEmptyInkSheet } from "../../../records/ink/ink-document";
import type { InkSheet } from "../../../records/ink/types";
import { createSourceWriteRuntime } from "../../source-writes/source-write-runtime";
import type { InkCreationRequest, InkSourceSnapshot } from "../operations/ink";
import { openTestVault, type TestVault } from "../test-vault";

/** A vault in which handwriting can be written. */
export async function openInkVault(
  files: ConstructorParameters<typeof MemoryVaultFs>[0] | MemoryVaultFs = {},
  deps: Parameters<typeof openTestVault>[1] = {},
) {
  // A given file system is used as it is, so a test can keep hold of it or open it again.
  const fs = files instanceof MemoryVaultFs ? files : new MemoryVaultFs(files);
  const runtime = await createSourceWriteRuntime(fs, "test");
  // The writer and the storage identity come after `deps` and win over what a test gives for them.
  return openTestVault(fs, { ...deps, inkWriteOwner: runtime!.localWriter, inkStorageIdentity: "test" });
}

/** A UUID that tests can tell by its number. */
export function inkId(number: number): string {
  // `inkId(100)` ends in `000000000100`: the number fills the last twelve digits.
  return `00000000-0000-4000-8000-${`${number}`.padStart(12, "0")}`;
}

export function inkRequest(given: Partial<InkCreationRequest> = {}): InkCreationRequest {
  // Taken out first, so that the default sheet has the id of the note that was asked for. What is
  // given is spread last and replaces any default, the sheet included.
  const noteId = given.noteId ?? inkId(1);
  const initialSheet = createEmptyInkSheet({ id: noteId, paragraphId: "p", styleId: "pen" });
  return { operationId: inkId(100), noteId, title: "Ink", subdir: "", createdAt: 0, initialSheet, ...given };
}

/** The same page with another height of its rows. */
export function editedSheet(sheet: InkSheet, lineHeight: number): InkSheet {
  // Copies the sheet and its page, so the sheet passed in keeps its own height and can be compared
  // with the result.
  return { ...sheet, page: { ...sheet.page, lineHeight } };
}

export async function readReadyInk({ data }: TestVault, noteId = inkId(1)): Promise<InkSourceSnapshot> {
  // Throwing on other statuses also narrows the type, so tests get at the snapshot's fields
  // directly.
  const result = await data.readInk(noteId);
  if (result.status !== "ready") throw new Error(`The handwriting is ${result.status}`);
  return result;
}
