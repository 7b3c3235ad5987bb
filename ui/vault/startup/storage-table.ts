import type { PlatformKind, StorageKind } from "./ports";

/** A kind of storage, loaded only by the builds that use it. */
export interface StorageTableEntry {
  applies(platform: PlatformKind): boolean;
  load(): Promise<StorageKind>;
}

/** The first entry that applies opens the vault. */
export const VAULT_STORAGE_TABLE: readonly StorageTableEntry[] = [
  {
    applies: (platform) => platform === "desktop",
    load: async () => (await import("./desktop-storage")).desktopStorage,
  },
  {
    applies: (platform) => platform === "android",
    load: async () => (await import("./android-storage")).androidStorage,
  },
  {
    applies: (platform) => platform === "ios",
    load: async () => (await import("./ios-storage")).iosStorage,
  },
  {
    applies: (platform) => platform === "browser",
    load: async () => (await import("./browser-storage")).browserStorage,
  },
];
