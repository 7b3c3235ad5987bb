import { ACTIVE_VAULT_KEY, type DeviceStore, readDeviceKey, writeDeviceKey } from "./device-keys";

/** The vault of one page. Each tab of a browser may have another one, and opens its own again when it is loaded anew. */
export class PageVault {
  private open: string | null = null;

  constructor(
    /** What only this tab sees, also after it was loaded anew. */
    private readonly tab: DeviceStore,
    private readonly device: DeviceStore,
  ) {}

  /**
   * Under this key the device keeps what it knows of the page's vault. It is empty for the notes in a browser's own storage,
   * and before there is a vault.
   */
  get key(): string {
    return this.open ?? this.next;
  }

  /** The vault that is to open: while another one is open, after the page was loaded anew. */
  get next(): string {
    return this.ofTab ?? readDeviceKey(this.device, ACTIVE_VAULT_KEY) ?? "";
  }

  /** The vault that this tab had before it was loaded anew, or has chosen since. Null where the device's counts. */
  get ofTab(): string | null {
    return readDeviceKey(this.tab, ACTIVE_VAULT_KEY);
  }

  /** The next page of this tab opens this vault, as do new tabs. What the present one keeps still goes to its own. */
  choose(key: string): void {
    this.stayWith(key);
    writeDeviceKey(this.device, ACTIVE_VAULT_KEY, key || null);
  }

  /** The same for this tab alone. */
  stayWith(key: string): void {
    writeDeviceKey(this.tab, ACTIVE_VAULT_KEY, key);
  }

  /** Neither the next page of this tab nor new tabs look for a vault that the device has forgotten. */
  forget(key: string): void {
    for (const store of [this.tab, this.device]) {
      if (readDeviceKey(store, ACTIVE_VAULT_KEY) === key) writeDeviceKey(store, ACTIVE_VAULT_KEY, null);
    }
  }

  /** From now on the page has the vault that was chosen for it, whatever is chosen next. */
  hold(): void {
    this.open = this.next;
  }
}

export const pageVault = new PageVault(globalThis.sessionStorage, globalThis.localStorage);

/** Tells the vaults of this device apart, for what the interface keeps for each. */
export function activeVaultKey(): string {
  return pageVault.key;
}
