/*
 * Marks a vault as given over to validations, and refuses to work on one without that mark. A
 * claim needs the exact confirmation text and writes the marker file; later calls read the marker
 * back before they change anything.
 */
import type { IVaultFs } from "../../../../shared/fs/types";
import { readRecord, VALIDATION_FOLDER } from "./requests";

const MARKER_PATH = `${VALIDATION_FOLDER}/.quimbel-storage-owner-v1.json`;
const MARKER = { version: 1, kind: "android-direct-storage-validation" };
const SYNC_BINDING_PATH = ".quimbel/sync-binding.json";
const CONFIRMATION = "fill this empty folder with test files";

/** Fails unless the vault was given to validations: they fill and change it as they like. */
export async function requireDisposableStorage(fs: IVaultFs): Promise<void> {
  // Bytes that aren't UTF-8, or text that isn't JSON, throw here, so a damaged marker never counts
  // as consent.
  const text = new TextDecoder("utf-8", { fatal: true }).decode(await fs.read(MARKER_PATH));
  const { version, kind } = readRecord(JSON.parse(text), "storage owner marker", ["version", "kind"]);
  if (version !== MARKER.version || kind !== MARKER.kind) {
    throw new Error("Android storage validation ownership marker is invalid.");
  }
}

export async function requireUnsynced(fs: IVaultFs): Promise<void> {
  if (await fs.stat(SYNC_BINDING_PATH)) {
    throw new Error("Isolated Android validation cannot run in a synced vault.");
  }
}

/** Gives an empty vault to validations, once and for all. */
export async function claimDisposableStorage(fs: IVaultFs, request: unknown) {
  const { version, confirmation } = readRecord(request, "storage ownership request", ["version", "confirmation"]);
  if (version !== 1 || confirmation !== CONFIRMATION) {
    throw new Error("Explicit disposable-storage confirmation is required.");
  }
  const alreadyOwned = (await fs.stat(MARKER_PATH)) !== null;
  // A vault with a marker skips the check for other files, so a claim can be repeated after
  // validations have filled it.
  if (!alreadyOwned) {
    const isOther = async () => {
      // Looks at the top level, where the app's own folder and the validation folder may already
      // exist. A sync binding still rules the vault out.
      for await (const { path } of fs.list("")) if (path !== ".quimbel" && path !== VALIDATION_FOLDER) return true;
      return (await fs.stat(SYNC_BINDING_PATH)) !== null;
    };
    if (await isOther()) throw new Error("The selected folder is not an empty disposable validation vault.");
    await fs.write(MARKER_PATH, new TextEncoder().encode(JSON.stringify(MARKER)));
  }
  // Also checks a marker that was there before, since its mere existence says nothing about its
  // contents.
  await requireDisposableStorage(fs);
  return { version: 1, owned: true, alreadyOwned };
}
