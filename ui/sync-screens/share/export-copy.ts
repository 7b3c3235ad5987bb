/*
 * Lets the person pick a folder, writes the open shared folder into it, and turns the outcome into
 * one line of text with the count of copied files and the reasons for those left out.
 */
import { isErrorNamed } from "../../../shared/fs/errors";
import type { SyncController } from "../../sync/runner/sync-controller";
import { copyLocalCopyTo, type LocalCopyExport } from "../../sync/share/local-copy";
import { FsAccessFs } from "../../vault/adapters/fs-access-fs";

type FolderPicker = (options: { readonly mode: "readwrite" }) => Promise<FileSystemDirectoryHandle>;

const MAX_NAMED = 5;

/** Copies the open shared folder to where the person wants it. Gives what became of that; empty when they cancelled. */
export async function exportCopy(sync: Pick<SyncController, "deps" | "flushLiveDocs">): Promise<string> {
  const { showDirectoryPicker: pick } = window as { showDirectoryPicker?: FolderPicker };
  if (!pick) throw new Error("Folder export is unavailable in this browser");
  try {
    // Browsers open this picker only shortly after a click or key press, so it comes before any
    // other waiting.
    const folder = await pick.call(window, { mode: "readwrite" });
    // Open documents must reach the files first, or the copy would lack the latest edits.
    await sync.flushLiveDocs();
    return describe(folder.name, await copyLocalCopyTo(sync.deps.storage.fs, new FsAccessFs(folder)));
  } catch (error) {
    if (isErrorNamed(error, "AbortError")) return "";
    throw error;
  }
}

function describe(folder: string, { filesCopied, collisions, failures }: LocalCopyExport): string {
  const done = `${filesCopied === 1 ? "1 file is" : `${filesCopied.toLocaleString()} files are`} in “${folder}” now.`;
  const left = [...collisions, ...failures];
  if (left.length === 0) return done;
  // With 7 files left over, 5 are named and “, and 2 more” follows.
  const named = left.slice(0, MAX_NAMED).map(({ path, reason }) => `${path} (${reason})`);
  const more = left.length > MAX_NAMED ? `, and ${(left.length - MAX_NAMED).toLocaleString()} more` : "";
  return `${done} Not copied: ${named.join(", ")}${more}.`;
}
