import type { VaultFileBridge } from "../fs/vault-bridge";

/** A vault as the window knows it. Its folder's path stays in the host. */
export interface VaultSelection {
  /** Names the vault in every call; a folder that moves gets a new one. */
  readonly identity: string;
  readonly displayName: string;
}

export interface RecentVault extends VaultSelection {
  /** Milliseconds since the epoch. */
  readonly lastOpened: number;
  readonly folderName: string;
}

/** `message` may say what went wrong when the status isn't "opened". */
export interface OpenReply {
  readonly status: "opened" | "failed";
  readonly message?: string;
}

/** Which folder is the vault, and the file operations on it. */
export interface VaultBridge extends Required<VaultFileBridge> {
  /** `null` when no vault is open. */
  status(): Promise<VaultSelection | null>;
  /** Lets the user choose the vault's folder; `null` when the dialog was dismissed. */
  select(): Promise<VaultSelection | null>;
  /** Prepares the folder of a shared workspace, named by two segments; `null` when the dialog was dismissed. */
  pickSetupFolder(segments: readonly string[]): Promise<VaultSelection | null>;
  /** The next set-up folder asks again where shared files go. */
  forgetShareFolder(): Promise<void>;
  /** Makes the prepared folder the open vault. */
  activateSetupFolder(identity: string): Promise<VaultSelection>;
  cancelSetupFolder(): Promise<void>;
  listRecent(): Promise<readonly RecentVault[]>;
  activateRecent(identity: string): Promise<VaultSelection>;
  forgetRecent(identity: string): Promise<void>;
  /** Labels a recent vault; its folder keeps its name. An empty name removes the label. */
  renameRecent(identity: string, name: string): Promise<void>;
  revealRecent(identity: string): Promise<OpenReply>;
  supportsNativeDirectoryMove(identity: string): Promise<boolean>;
}
