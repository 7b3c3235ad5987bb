/*
 * Lets the device's biometric prompt stand in for the locked-notes password. The key itself goes
 * to the plug-in, while the device store gets only a marker with the key's id. `enable` writes
 * both, `unlock` fetches the key and gives it to the vault, and `disable` removes both. The marker
 * decides whether anything is enrolled, and it counts as enabled only while its id is that of the
 * vault's present key. One instance is shared and made on first request.
 */
import { fromBase64, toBase64 } from "../../../shared/base64";
import { isPlainObject } from "../../../shared/json/values";
import { getMobileShell } from "../../platform/mobile/mobile-shell";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { requireVaultData } from "../../vault/data-layer/workspace-scope";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

/** Keeps a key behind the device's own prompt, where the device can. */
export interface LockerBiometricPlugin {
  isAvailable(): Promise<{ readonly available: boolean }>;
  store(request: { readonly keyId: string; readonly key: string }): Promise<unknown>;
  /** Fails with the code "cancelled" when the person dismisses the prompt. */
  retrieve(request: { readonly keyId: string; readonly title: string }): Promise<{ readonly key: string }>;
  clear(request: object): Promise<unknown>;
}

type LockerData = Pick<VaultDataLayer, "getLockerStatus" | "exportLockerKey" | "unlockLockerWithKey">;

export interface BiometricPorts {
  readonly plugin: LockerBiometricPlugin | null;
  readonly store: DeviceStore;
  data(): LockerData;
}

const MARKER_KEY = "quimbel-locked-notes-biometric";

/** Opens locked notes by a fingerprint or a face in place of the password. */
export class LockerBiometricUnlock {
  constructor(private readonly ports: BiometricPorts) {}

  /**
   * A missing plug-in and one that fails both count as not supported.
   */
  async isSupported(): Promise<boolean> {
    try {
      return (await this.ports.plugin?.isAvailable())?.available === true;
    } catch {
      return false;
    }
  }

  isEnabled(): boolean {
    const keyId = this.enrolledKey();
    // A marker left from another vault or an earlier key doesn't match, so the password is asked
    // for instead.
    return this.ports.plugin !== null && keyId !== null && keyId === this.ports.data().getLockerStatus().keyId;
  }

  async enable(): Promise<void> {
    const { plugin, store, data } = this.ports;
    const { state, keyId } = data().getLockerStatus();
    if (!plugin || state !== "unlocked" || keyId === null) {
      throw new Error("Unlock your locked notes with the password first.");
    }
    const key = data().exportLockerKey();
    try {
      await plugin.store({ keyId, key: toBase64(key) });
    } finally {
      // The key's bytes are overwritten whether or not the plug-in took them.
      key.fill(0);
    }
    // Written only after the plug-in has stored the key. If that fails, the error reaches the
    // caller and no new marker points to a key that isn't there.
    writeDeviceKey(store, MARKER_KEY, JSON.stringify({ keyId }));
  }

  async disable(): Promise<void> {
    // The marker goes first, so unlocking this way is off even if the plug-in then fails to clear
    // its key.
    writeDeviceKey(this.ports.store, MARKER_KEY, null);
    await this.ports.plugin?.clear({}).catch(() => {});
  }

  async unlock({ title = "Unlock locked notes" }: { readonly title?: string } = {}): Promise<boolean> {
    const { plugin, data } = this.ports;
    const keyId = this.enrolledKey();
    if (!plugin || keyId === null) return false;
    let key: Uint8Array | null = null;
    try {
      key = fromBase64((await plugin.retrieve({ keyId, title })).key);
      await data().unlockLockerWithKey(key);
      return true;
    } catch (error) {
      // A dismissed prompt keeps the enrolment for next time. Any other failure, such as a key
      // that the vault refuses, ends it, so that the person isn't prompted in vain again.
      if ((error as { code?: unknown } | null)?.code !== "cancelled") await this.disable();
      return false;
    } finally {
      // Still null when the prompt or the decoding failed.
      key?.fill(0);
    }
  }

  /** The device holds the key still, but whoever changes a password wants everybody to enter the new one. */
  async handlePasswordChanged(): Promise<void> {
    if (this.enrolledKey() !== null) await this.disable();
  }

  /**
   * Null for a missing marker, for broken JSON and for JSON of another shape, so callers needn't
   * tell these apart.
   */
  private enrolledKey(): string | null {
    try {
      const marker: unknown = JSON.parse(readDeviceKey(this.ports.store, MARKER_KEY) ?? "null");
      const keyId = isPlainObject(marker) ? marker["keyId"] : null;
      return typeof keyId === "string" ? keyId : null;
    } catch {
      return null;
    }
  }
}

/**
 * Undefined until first asked for, then null if this device has no plug-in. Both answers are kept.
 */
let unlock: LockerBiometricUnlock | null | undefined;

/** Null on every device but those whose build has the plug-in. */
export function getLockerBiometricUnlock(): LockerBiometricUnlock | null {
  if (unlock !== undefined) return unlock;
  const shell = getMobileShell();
  const plugin =
    shell?.platform === "android"
      ? (shell.plugins?.["LockerBiometric"] as LockerBiometricPlugin | undefined)
      : undefined;
  unlock = plugin
    ? new LockerBiometricUnlock({
        plugin,
        store: localStorage,
        // Looked up at each call, because this instance is kept while the open vault may change.
        data() {
          return requireVaultData();
        },
      })
    : null;
  return unlock;
}
