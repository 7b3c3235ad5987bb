import { openingElsewhere } from "../../shared/asset-viewer-registry/open-elsewhere";
import {
  type ExternalFileOpenAdapter,
  type ExternalOpenResult,
  normalizeAnswer,
  registerExternalFileOpenAdapter,
} from "./external-file-open";

/** How the open vault's folder is reached on Android. */
export interface AndroidVaultFolder {
  readonly backend: "saf" | "direct-shared" | (string & {});
  /** The address of the folder tree that the person chose. */
  readonly selectionUri?: string | null;
  /** The right to a folder of the shared storage. */
  readonly directRootId?: string | null;
}

interface AndroidFileOpener {
  openVaultFile?(request: Readonly<Record<string, unknown>>): Promise<unknown>;
}

/** The system's side, by the kind of storage. Loaded when a file is first opened. */
export interface AndroidStoragePlugins {
  saf(): AndroidFileOpener | Promise<AndroidFileOpener>;
  direct(): AndroidFileOpener | Promise<AndroidFileOpener>;
}

export function createAndroidExternalFileOpenAdapter(
  folder: AndroidVaultFolder,
  plugins: AndroidStoragePlugins,
): ExternalFileOpenAdapter {
  return {
    async openFile(path): Promise<ExternalOpenResult> {
      const { mimeType } = openingElsewhere(path);
      if (!mimeType) return failed("This kind of file cannot be opened in another app.");
      const isDirect = folder.backend === "direct-shared";
      if (isDirect && !folder.directRootId) return failed("Direct folder access is not ready.");
      const plugin = await (isDirect ? plugins.direct() : plugins.saf());
      if (typeof plugin?.openVaultFile !== "function") {
        return failed("This version of the app cannot open files in other apps.");
      }
      const root = isDirect ? { rootId: folder.directRootId } : { treeUri: folder.selectionUri };
      return normalizeAnswer(async () => plugin.openVaultFile?.({ ...root, path, mimeType }));
    },
  };
}

let unbind = () => {};

/** To be called for each vault that opens: its files are reached in another way than those of the last. */
export function bindAndroidExternalFileOpen(folder: AndroidVaultFolder, plugins: AndroidStoragePlugins): void {
  unbind();
  unbind = registerExternalFileOpenAdapter(createAndroidExternalFileOpenAdapter(folder, plugins));
}

export function unbindAndroidExternalFileOpen(): void {
  unbind();
  unbind = () => {};
}

function failed(message: string): ExternalOpenResult {
  return { status: "failed", message };
}
