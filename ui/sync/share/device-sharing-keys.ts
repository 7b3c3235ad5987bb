import type { SyncStateStore } from "../../records/sync/state-store";

/** An account's opened sharing key, so that its password is asked for once on each device. */
export interface DeviceSharingKey {
  readonly keyVersion: number;
  readonly fingerprint: string;
  readonly publicKeySpkiB64: string;
  /** It can be used here, and never be read. */
  readonly privateKey: CryptoKey;
}

const SCOPE = "sharing-device-keys";

const listeners = new Set<() => void>();

/** Hears that a sharing key was opened on this device. What waited for its password can go on. */
export function onSharingKeyOpened(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The sharing keys that were opened on this device, by their accounts. */
export class DeviceSharingKeys {
  constructor(private readonly state: Pick<SyncStateStore, "get" | "write">) {}

  async get(userId: string): Promise<DeviceSharingKey | null> {
    return ((await this.state.get(SCOPE, userId)) as DeviceSharingKey | undefined) ?? null;
  }

  async put(userId: string, key: DeviceSharingKey): Promise<void> {
    await this.state.write(SCOPE, new Map([[userId, key]]));
    for (const listener of [...listeners]) listener();
  }

  delete(userId: string): Promise<void> {
    return this.state.write(SCOPE, new Map([[userId, undefined]]));
  }
}
