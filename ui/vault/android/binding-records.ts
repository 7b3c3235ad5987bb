import { isPlainObject } from "../../../shared/json/values";

export type AndroidBackend = "saf" | "direct-shared";

const ELIGIBILITIES = ["eligible", "unsupported-api", "unsupported-provider", "unsupported-tree"] as const;
export type DirectEligibility = (typeof ELIGIBILITIES)[number];

/** Which folder is the vault on this device, and which way leads to its files. */
export interface AndroidVaultBinding {
  readonly version: 1;
  readonly backend: AndroidBackend;
  /** Stays the same whichever way leads to the files. */
  readonly vaultKey: string;
  /** The folder as the person granted it. */
  readonly selectionUri: string;
  /** The folder as direct access knows it. */
  readonly directRootId?: string;
  readonly directEligibility?: DirectEligibility;
}

export interface RecentAndroidVault {
  readonly version: 1;
  readonly key: string;
  /** The folder's name. */
  readonly displayName: string;
  /** The person's name for the vault. */
  readonly customName?: string;
  readonly binding: AndroidVaultBinding;
  readonly lastOpened: number;
}

/** What the person must decide before the vault opens again: a switch of access broke off half way. */
export interface AndroidStorageChoice {
  readonly version: 1;
  readonly backend: AndroidBackend;
  readonly message: string;
}

const MAX_MESSAGE_LENGTH = 512;

export function bindingForTree(treeUri: string): AndroidVaultBinding {
  return { version: 1, backend: "saf", vaultKey: `saf:${treeUri}`, selectionUri: treeUri };
}

/** Null for anything that isn't a binding. */
export function readBinding(value: unknown): AndroidVaultBinding | null {
  if (!isPlainObject(value) || value.version !== 1 || !isBackend(value.backend)) return null;
  const { backend, vaultKey, selectionUri, directRootId, directEligibility } = value;
  if (!isFilled(vaultKey) || !isFilled(selectionUri)) return null;
  if (backend === "direct-shared" && typeof directRootId !== "string") return null;
  if (directEligibility !== undefined && !ELIGIBILITIES.includes(directEligibility as DirectEligibility)) return null;
  return Object.freeze({
    version: 1,
    backend,
    vaultKey,
    selectionUri,
    ...(typeof directRootId === "string" && { directRootId }),
    ...(directEligibility !== undefined && { directEligibility: directEligibility as DirectEligibility }),
  });
}

/** The entries that can be read; the others are left out one by one. */
export function readRecentVaults(value: unknown): RecentAndroidVault[] {
  return (Array.isArray(value) ? value : []).flatMap((entry: unknown) => {
    if (!isPlainObject(entry) || entry.version !== 1) return [];
    const { key, displayName, customName, lastOpened } = entry;
    const binding = readBinding(entry.binding);
    if (!isFilled(key) || !isFilled(displayName) || !binding || !Number.isFinite(lastOpened)) return [];
    const name = isFilled(customName) && { customName };
    return [{ version: 1, key, displayName, ...name, binding, lastOpened: lastOpened as number }];
  });
}

export function readStorageChoice(value: unknown): AndroidStorageChoice | null {
  if (!isPlainObject(value) || value.version !== 1 || !isBackend(value.backend) || !isFilled(value.message))
    return null;
  return storageChoice(value.backend, value.message);
}

export function storageChoice(backend: AndroidBackend, message: string): AndroidStorageChoice {
  return { version: 1, backend, message: message.slice(0, MAX_MESSAGE_LENGTH) };
}

function isBackend(value: unknown): value is AndroidBackend {
  return value === "saf" || value === "direct-shared";
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
