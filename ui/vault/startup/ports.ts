import type { IVaultFs, IVaultWatcher, StorageAvailability } from "../../../shared/fs/types";
import type { AndroidDeviceStore } from "../android/android-device-store";
import type { AndroidVaultBinding } from "../android/binding-records";
import type { AndroidStorageRuntime } from "../android/storage-runtime-state";
import type { AndroidVaultBindings } from "../android/vault-bindings";
import type { VaultStorageConfig } from "./storage-config";

/** The build the interface runs in. */
export type PlatformKind = "desktop" | "browser" | "android" | "ios";

/** The vault folder as the desktop host keeps it. */
export interface DesktopVaultPort {
  /** The selected vault, or null when none is. */
  status(): Promise<DesktopVaultSelection | null>;
  /** Lets the person choose a folder; null when they cancel. */
  select(): Promise<DesktopVaultSelection | null>;
  createAdapters(): Promise<{ selection: DesktopVaultSelection; fs: IVaultFs; watcher: IVaultWatcher }>;
}

export interface DesktopVaultSelection {
  readonly identity: string;
}

/** The vault folder as a plain browser keeps it. */
export interface BrowserVaultPort {
  /** Whether the notes are to live in the browser's private storage. */
  isPrivateStorageRequested(): boolean;
  isPrivateStorageActive(): boolean;
  openPrivateStorageVaultFolder(): Promise<FileSystemDirectoryHandle>;
  /** The chosen folder, if it may be used without asking. */
  getGrantedVaultFolder(): Promise<FileSystemDirectoryHandle | null>;
  getActiveVaultKey(): string | null;
  /** Whether the person lets the application use a folder. May ask them once more. */
  isAllowed(folder: FileSystemDirectoryHandle): Promise<boolean>;
  /** Hears which entries are left out because no path leads to them. */
  onUnreachable(paths: readonly string[]): void;
}

/** The vault folders of an Android device. */
export interface AndroidVaultPort {
  readonly store: AndroidDeviceStore;
  readonly bindings: AndroidVaultBindings;
  readonly runtime: AndroidStorageRuntime;
  /** Hears which folder the vault is opened from. */
  onOpening(binding: AndroidVaultBinding): Promise<void>;
  /** Hears which entries are left out because no path leads to them. */
  onUnreachable(paths: readonly string[]): void;
}

/** The stages of start-up that opening a storage reports. */
export type StorageStage = "storage" | "adapters" | "seed";

/** What a kind of storage may use to find its vault. */
export interface StorageKindPorts {
  /** Null on builds without a desktop host. */
  desktopVault(): DesktopVaultPort | null;
  /** Only where there is no desktop host. */
  loadBrowserVault?(): Promise<BrowserVaultPort>;
  /** Only on Android. */
  loadAndroidVault?(): Promise<AndroidVaultPort>;
  /** Asks for a vault folder; fails with an abort error when the person cancels. */
  requestVaultFolder(): Promise<void>;
  reportStage(stage: StorageStage): void;
}

export type StorageOpening =
  | { readonly status: "ready"; readonly config: VaultStorageConfig }
  | { readonly status: "no-vault" }
  /** With an adapter, the storage is asked again until it is back. */
  | { readonly status: "unavailable"; readonly availability: StorageAvailability; readonly fs?: IVaultFs };

/** One way of keeping a vault: a folder of the desktop, a folder the browser was given, and so on. */
export interface StorageKind {
  /** Looks for the vault without asking the person anything. */
  open(ports: StorageKindPorts): Promise<StorageOpening>;
  /** As `open`, but asks for a folder when none is chosen. */
  connect(ports: StorageKindPorts): Promise<StorageOpening>;
}

/** What opening, resting and closing ask of the data layer. */
export interface ManagedDataLayer {
  /** Starts the full scan of the vault that start-up put off. */
  triggerDeferredScan(): void;
  /** Keeps the text of an interrupted write whose note is elsewhere by now. False for a note that never came to be. */
  keepLeftover?(path: string): Promise<boolean>;
  suspendForAppBackground(): Promise<void>;
  resumeFromAppBackground(): Promise<void>;
  /** Final for this instance. */
  shutdown(): Promise<void>;
}
