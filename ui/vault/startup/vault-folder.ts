/** Sent on the window after a folder was chosen; `detail.handle` is the browser's handle of it, or null. */
export const VAULT_FOLDER_CHANGED = "quimbel:vault-folder-changed";

/** Sent on the window when the vault's storage, which was out of reach, can be used again. */
export const VAULT_STORAGE_RECOVERED = "quimbel:vault-storage-recovered";

/** What `establish` has to tell of the workspace that it built. */
export interface EstablishedWorkspace {
  readonly display: { readonly name: string };
}

/** A workspace that stands in a folder of its own and waits to be switched to. */
export interface VaultFolderChoice<T> {
  readonly result: T;
  /** How the folder is found again. */
  readonly record: { readonly kind: "android" | "desktop" | "browser"; readonly key: string };
  /** Makes the folder the vault; the caller reloads the window. */
  activate(): Promise<void>;
}
