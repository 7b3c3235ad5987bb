/*
 * Keeps on the device which vault folder is current and which ones were used before. Records are
 * read from the store for each call and pass through readers that check them; nothing is cached
 * here. Making, reopening and repairing a binding all end in storeBinding, which writes the
 * binding, the plain folder URI and the recent list in one put and then copies the vault key to
 * the string store. Direct access is optional: without an answer from it, a folder is still usable
 * through its grant.
 */
import { ACTIVE_VAULT_KEY, type DeviceStore, writeDeviceKey } from "../startup/device-keys";
import type { AndroidDeviceStore } from "./android-device-store";
import {
  type AndroidStorageChoice,
  type AndroidVaultBinding,
  bindingForTree,
  type DirectEligibility,
  type RecentAndroidVault,
  readBinding,
  readRecentVaults,
  readStorageChoice,
} from "./binding-records";
import type { SafPlugin } from "./saf-plugin";
import { displayNameFromSafUri, locationFromSafUri } from "./saf-uris";

/** The granted folder, where a device kept nothing else of its vault. */
export const LEGACY_ANDROID_SAF_KEY = "saf-tree-uri";
/**
 * These three keys and the legacy one lie in the same device store. Renaming one would cut a
 * device off from what it has stored.
 */
const BINDING = "vault-binding";
const RECENT = "recent-vaults";
const CHOICE = "storage-choice";
const MAX_NAME_LENGTH = 100;

/** What direct access tells of a granted folder and of its own permission. */
export interface DirectAccess {
  inspectTree(request: {
    readonly treeUri: string;
  }): Promise<{ readonly eligibility: DirectEligibility; readonly rootId?: string }>;
  permissionStatus(): Promise<{ readonly supported: boolean; readonly granted: boolean }>;
}

export interface AndroidVaultPorts {
  readonly store: AndroidDeviceStore;
  readonly strings: DeviceStore;
  /**
   * A function, as direct is, so the plugin is looked up at the time of use.
   */
  saf(): Pick<SafPlugin, "hasTreeAccess">;
  /** Null in a build without direct access. */
  direct(): DirectAccess | null;
}

/**
 * Combines the stored binding, the answer on the permission and a pending choice of backend. The
 * pending members are null when there is no choice to make.
 */
export interface AndroidStorageAccessState {
  readonly binding: AndroidVaultBinding | null;
  readonly directFeatureEnabled: boolean;
  readonly permissionSupported: boolean;
  readonly permissionGranted: boolean;
  /** The folder allows direct access, whether or not the permission is granted. */
  readonly canEnableDirect: boolean;
  readonly manualChoiceRequired: boolean;
  readonly pendingBackend: AndroidVaultBinding["backend"] | null;
  readonly pendingMessage: string | null;
}

/** The vault folders that this device knows, and which of them is open. */
export class AndroidVaultBindings {
  constructor(private readonly ports: AndroidVaultPorts) {}

  /** The vault of this device; null before a folder was chosen. */
  async peekAndroidVaultBinding(): Promise<AndroidVaultBinding | null> {
    // Reading can also write: it renews the active key, adds a missing recent entry or builds a
    // binding from the plain URI.
    const binding = readBinding(await this.ports.store.get(BINDING));
    if (binding) {
      this.rememberKey(binding);
      // A current vault that isn't in the recent list is stored again, which adds it there, with
      // the present time as its last opening.
      if (!(await this.recentOf(binding.vaultKey))) await this.persistAndroidVaultBinding(binding);
      return binding;
    }
    // Reached when there is no binding or it can't be read. As storeBinding writes this key too,
    // the folder survives a broken record.
    const treeUri = await this.ports.store.get(LEGACY_ANDROID_SAF_KEY);
    if (typeof treeUri !== "string" || treeUri === "") return null;
    const made = bindingForTree(treeUri);
    await this.persistAndroidVaultBinding(made);
    return made;
  }

  /** Makes a folder that the person has just granted the vault. */
  async createAndroidVaultBindingForTree(treeUri: string): Promise<AndroidVaultBinding> {
    if (treeUri === "") throw new TypeError("Android tree URI is required");
    const inspected = await this.inspect(treeUri);
    // What the inspection found is laid over the basic binding. An empty answer leaves the direct
    // members out altogether.
    const binding = { ...bindingForTree(treeUri), ...inspected };
    await this.storeBinding(binding, { isOpened: true });
    return binding;
  }

  private async inspect(treeUri: string): Promise<Partial<AndroidVaultBinding>> {
    try {
      const answer = await this.ports.direct()?.inspectTree({ treeUri });
      if (!answer) return {};
      return {
        directEligibility: answer.eligibility,
        ...(answer.rootId !== undefined && { directRootId: answer.rootId }),
      };
    } catch {
      // The folder can be used all the same.
      return {};
    }
  }

  /** Stores a binding as the current one, without saying that the person opened it. */
  persistAndroidVaultBinding(binding: AndroidVaultBinding): Promise<void> {
    return this.storeBinding(binding, { isOpened: false });
  }

  private async storeBinding(given: AndroidVaultBinding, { isOpened }: { isOpened: boolean }): Promise<void> {
    // Checked with the same reader that peekAndroidVaultBinding uses, before anything is written.
    const binding = readBinding(given);
    if (!binding) throw new TypeError("Invalid Android vault binding");
    const recent = await this.recent();
    // Matched by vault key, so opening a known folder again updates its entry instead of adding a
    // second.
    const known = recent.find((entry) => entry.binding.vaultKey === binding.vaultKey);
    // The random key of an entry stays the same for as long as the entry exists, and so does its
    // custom name; the display name is derived from the URI anew. The time changes on an opening,
    // or when the vault wasn't known: a known vault that is merely persisted keeps its old time.
    const entry: RecentAndroidVault = {
      version: 1,
      key: known?.key ?? crypto.randomUUID(),
      displayName: displayNameFromSafUri(binding.selectionUri),
      ...(known?.customName !== undefined && { customName: known.customName }),
      binding,
      lastOpened: known && !isOpened ? known.lastOpened : Date.now(),
    };
    // The new entry goes first and the old one with the same vault key is filtered out, so the
    // list holds this vault once.
    await this.ports.store.put({
      [BINDING]: binding,
      [LEGACY_ANDROID_SAF_KEY]: binding.selectionUri,
      [RECENT]: [entry, ...recent.filter((other) => other.binding.vaultKey !== binding.vaultKey)],
      // Whoever opens a folder has chosen.
      ...(isOpened && { [CHOICE]: undefined }),
    });
    // Comes after the put, so a failed write leaves the earlier active key in place.
    this.rememberKey(binding);
  }

  private rememberKey({ vaultKey }: AndroidVaultBinding): void {
    writeDeviceKey(this.ports.strings, ACTIVE_VAULT_KEY, vaultKey);
  }

  async listRecentAndroidVaults() {
    // Sorted by time, latest first, whatever the stored order is. The copy keeps the sort from
    // changing the list that was read.
    const entries = [...(await this.recent())].sort((a, b) => b.lastOpened - a.lastOpened);
    return entries.map(({ key, displayName, customName, binding, lastOpened }) => {
      // Left out of the result when no location can be told from the URI, so callers don't see a
      // null.
      const location = locationFromSafUri(binding.selectionUri);
      return {
        key,
        vaultKey: binding.vaultKey,
        displayName: customName ?? displayName,
        folderName: displayName,
        ...(location !== null && { location }),
        lastOpened,
      };
    });
  }

  async renameRecentAndroidVault(key: string, name: string): Promise<void> {
    const recent = await this.recent();
    // Takes the old custom name off first, so that a blank new name leaves none and the folder's
    // name shows again.
    const { customName: _, ...entry } = requireEntry(recent, key);
    // Trimmed before it is cut: a name of 120 characters between spaces keeps its first 100.
    const customName = name.trim().slice(0, MAX_NAME_LENGTH);
    const renamed = customName === "" ? entry : { ...entry, customName };
    await this.ports.store.put({ [RECENT]: recent.map((other) => (other.key === key ? renamed : other)) });
  }

  /** Makes an earlier vault the current one. The caller ends what works on the open one before. */
  async activateRecentAndroidVault(key: string): Promise<AndroidVaultBinding> {
    const { binding } = requireEntry(await this.recent(), key);
    const saf = this.ports.saf();
    // The method can be absent from the plugin. Access can't be checked then, so the person is
    // asked to grant the folder again.
    if (!saf.hasTreeAccess) {
      throw new Error(
        "This Android app version cannot reopen saved vaults. Choose “Open another folder…” to grant access again.",
      );
    }
    // A failed question counts as no access. The binding is stored after this check, so a refusal
    // leaves the current vault as it was.
    const access = await saf.hasTreeAccess({ treeUri: binding.selectionUri }).catch(() => null);
    if (!access?.available) {
      throw new Error(
        "Access to this folder is no longer available. Choose “Open another folder…” to grant access again.",
      );
    }
    await this.storeBinding(binding, { isOpened: true });
    return binding;
  }

  async forgetRecentAndroidVault(key: string): Promise<void> {
    // Has to come before the list is read, because it may add the open vault to that list.
    const open = await this.peekAndroidVaultBinding();
    const recent = await this.recent();
    const entry = recent.find((other) => other.key === key);
    // Forgetting an unknown key does nothing, whereas renaming or activating one throws.
    if (!entry) return;
    // Compares the vault keys of the bindings; the key passed in merely identifies the entry in
    // the list.
    if (entry.binding.vaultKey === open?.vaultKey) throw new Error("The currently open vault cannot be forgotten.");
    await this.ports.store.put({ [RECENT]: recent.filter((other) => other !== entry) });
  }

  async findRecentAndroidVaultName(vaultKey: string): Promise<string | null> {
    const entry = await this.recentOf(vaultKey);
    // The name a person gave wins over the folder's name; null means that the vault isn't in the
    // list.
    return entry?.customName ?? entry?.displayName ?? null;
  }

  async findRecentAndroidVaultKey(vaultKey: string): Promise<string | null> {
    return (await this.recentOf(vaultKey))?.key ?? null;
  }

  async getAndroidStorageAccessState(): Promise<AndroidStorageAccessState> {
    const binding = await this.peekAndroidVaultBinding();
    const choice = await this.storageChoice();
    const direct = this.ports.direct();
    // No direct access and a failed question both end up as not supported and not granted, so the
    // state can still be told.
    const permission = await direct?.permissionStatus().catch(() => null);
    // The folder has to be marked eligible and have a root ID; one without the other isn't enough.
    const isEligible = binding?.directEligibility === "eligible" && Boolean(binding.directRootId);
    return {
      binding,
      directFeatureEnabled: direct !== null,
      permissionSupported: permission?.supported === true,
      permissionGranted: permission?.granted === true,
      canEnableDirect: permission?.supported === true && isEligible,
      manualChoiceRequired: choice !== null,
      pendingBackend: choice?.backend ?? null,
      pendingMessage: choice?.message ?? null,
    };
  }

  /** While there is a choice to make, the vault stays closed. */
  async androidStorageChoiceRequired(): Promise<boolean> {
    return (await this.storageChoice()) !== null;
  }

  async putStorageChoice(choice: AndroidStorageChoice | null): Promise<void> {
    // Null becomes undefined, the same value with which opening a vault clears the choice.
    await this.ports.store.put({ [CHOICE]: choice ?? undefined });
  }

  private async storageChoice(): Promise<AndroidStorageChoice | null> {
    return readStorageChoice(await this.ports.store.get(CHOICE));
  }

  private async recent(): Promise<RecentAndroidVault[]> {
    return readRecentVaults(await this.ports.store.get(RECENT));
  }

  private async recentOf(vaultKey: string): Promise<RecentAndroidVault | null> {
    return (await this.recent()).find((entry) => entry.binding.vaultKey === vaultKey) ?? null;
  }
}

/**
 * For calls that can't go on without the entry, such as when a list on screen is older than the
 * stored one.
 */
function requireEntry(recent: readonly RecentAndroidVault[], key: string): RecentAndroidVault {
  const entry = recent.find((other) => other.key === key);
  if (!entry) throw new Error("That vault is no longer in the recent list.");
  return entry;
}
