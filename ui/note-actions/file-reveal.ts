import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { fileKeyOf } from "../vault/index/path-rules";
import { revealFileInFilePanel, revealFolderInFilePanel, revealItemInFilePanel } from "./window-panel";

/** Shows a file of the vault in the system's own file browser. */
export type SystemFileBrowser = (path: string) => Promise<{ readonly status: string; readonly message?: string }>;

let systemBrowser: SystemFileBrowser | null = null;

/** Only the desktop application has a way to the system's file browser; it brings it when it starts. */
export function provideSystemFileBrowser(show: SystemFileBrowser): void {
  systemBrowser = show;
}

/** Menus offer the system's file browser only where there is a way to it. */
export function systemFileBrowserAvailable(): boolean {
  return systemBrowser !== null;
}

export function showFileInSystemBrowser(path: string): Promise<boolean> {
  return attempt("Could not show file in system file browser: ", async () => {
    if (!systemBrowser) {
      throw new Error("Showing files in the system file browser is only available in the desktop app.");
    }
    if (!path) throw new Error("A vault-relative file path is required.");
    const { status, message } = await systemBrowser(path);
    if (status !== "opened") throw new Error(message || "The system didn't open it.");
  });
}

export function showFileInFilePanel(data: Pick<VaultDataLayer, "getFile">, path: string): Promise<boolean> {
  return attempt("Could not show file in Quimbel file browser: ", async () => {
    const file = data.getFile(fileKeyOf(path));
    return file ? revealFileInFilePanel(file.id) : revealItemInFilePanel(`raw:${path}`);
  });
}

/** Shows a folder, or with "" the whole vault. */
export function showFolderInFilePanel(path: string): Promise<boolean> {
  return attempt("Could not show folder in Quimbel file browser: ", () => revealFolderInFilePanel(path));
}

async function attempt(failure: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    showToast({ message: failure + messageOf(error) });
    return false;
  }
}
