import { isPlainObject } from "../../../../shared/json/values";
import type { SecretStore } from "../../../platform/secrets/secret-store";
import type { IStateStore } from "../../../platform/state-store";
import type { PluginSecretStorageState } from "../../../records/plugin-api/method-values";
import type { SettingsDeclaration } from "../../../records/plugin-api/settings";
import type { SyncHandle } from "../../../records/sync/sync-handle";
import { PluginHostError } from "../../contracts/errors";
import { ScopedVault } from "../scoped-vault";
import {
  PluginSecretService,
  type SecretOwner,
  type SecretPresence,
  type SecretSyncChoice,
  UNAVAILABLE,
} from "./secret-service";

export type SecretSync = Pick<
  SyncHandle,
  "currentVaultId" | "status" | "onStatusChange" | "encryptVaultSecret" | "decryptVaultSecret"
>;

export interface PluginSecretControllerPorts {
  readonly deviceSecrets: SecretStore;
  readonly stateStore: IStateStore;
  readonly sync: SecretSync;
}

const CHOICE_KEY = "plugin-secrets";

/** The secrets of plug-ins in whichever vault is open. They outlast each service: one comes with every vault and key. */
export class PluginSecretController {
  private readonly declared = new Map<string, readonly string[]>();
  private readonly listeners = new Set<() => void>();
  private service: PluginSecretService | null = null;
  private binding: Promise<void> = Promise.resolve();
  /** Rises with every binding. What belongs to an earlier one counts no more. */
  private turn = 0;
  private stopFollowingSync = () => {};

  constructor(private readonly ports: PluginSecretControllerPorts) {}

  /** To be called whenever another vault is open. The answer tells where its secrets are kept. */
  async bindToVault(): Promise<PluginSecretStorageState> {
    this.turn += 1;
    this.stopFollowingSync();
    this.stopFollowingSync = () => {};
    this.service?.dispose();
    this.service = null;
    this.binding = this.open(ScopedVault.current(), this.turn);
    await this.binding;
    return this.getStorageState();
  }

  private async open(vault: ScopedVault | null, turn: number): Promise<void> {
    const { sync, deviceSecrets, stateStore } = this.ports;
    if (vault) {
      const choice = readChoice(await stateStore.get(vault.identity, CHOICE_KEY));
      if (turn !== this.turn) return;
      const hasKey = isKeyHere(sync);
      const service = new PluginSecretService({
        vaultIdentity: vault.identity,
        deviceSecrets,
        bundle: {
          read: () => vault.run((data) => data.getVaultPluginSecrets()),
          update: (name, record) => vault.run((data) => data.updateVaultPluginSecretRecord(name, record)),
          subscribe: (listener) => vault.listen((data) => data.onVaultPluginSecretsChange(listener)),
        },
        sealing: hasKey
          ? {
              encrypt: (context, plaintext) => sync.encryptVaultSecret(context, plaintext),
              decrypt: (context, sealed) => sync.decryptVaultSecret(context, sealed),
            }
          : null,
        choice,
        saveChoice: (next) => stateStore.put(vault.identity, CHOICE_KEY, next),
      });
      this.service = service;
      service.subscribe(() => this.tell());
      for (const [pluginId, keys] of this.declared) service.declare(pluginId, keys);
      const follow = () => {
        if (turn !== this.turn) return;
        if (isKeyHere(sync) === hasKey) service.setOnline(sync.status().kind === "online");
        else this.bindToVault().catch((error: unknown) => console.warn("[plugins] secrets are unavailable:", error));
      };
      this.stopFollowingSync = sync.onStatusChange(follow);
      follow();
    }
    this.tell();
  }

  getStorageState(): PluginSecretStorageState {
    return this.service?.getStorageState() ?? UNAVAILABLE;
  }

  /** Hears whenever a secret or the place of secrets may have changed. */
  subscribe(listener: () => void): () => void {
    // One of its own for each call, so that the same function can listen twice.
    const call = () => listener();
    this.listeners.add(call);
    return () => this.listeners.delete(call);
  }

  /** Names the secrets of a plug-in that runs: they move with the vault. */
  declare(pluginId: string, settings: SettingsDeclaration | null | undefined): void {
    const keys = (settings?.sections ?? []).flatMap(({ fields }) =>
      fields.flatMap(({ type, key }) => (type === "secret" ? [key] : [])),
    );
    if (keys.length === 0) return;
    this.declared.set(pluginId, keys);
    this.service?.declare(pluginId, keys);
  }

  /** Whether any plug-in that has run keeps secrets. */
  hasDeclarations(): boolean {
    return this.declared.size > 0;
  }

  async inspect(pluginId: string, key: string): Promise<SecretPresence> {
    return (await this.requireService()).inspect(pluginId, key);
  }

  /** All that are set, also of plug-ins that are gone. */
  async list(): Promise<readonly SecretOwner[]> {
    return (await this.requireService()).list();
  }

  /** Lends the bytes of a secret to the host. Null when it isn't set. */
  async withSecret<T>(pluginId: string, key: string, work: (secret: Uint8Array) => Promise<T>): Promise<T | null> {
    return (await this.requireService()).withSecret(pluginId, key, work);
  }

  async put(pluginId: string, key: string, value: Uint8Array): Promise<void> {
    await (await this.requireService()).put(pluginId, key, value);
  }

  async remove(pluginId: string, key: string): Promise<void> {
    await (await this.requireService()).remove(pluginId, key);
  }

  async setSyncEnabled(syncEnabled: boolean): Promise<void> {
    await (await this.requireService()).setSyncEnabled(syncEnabled);
  }

  private async requireService(): Promise<PluginSecretService> {
    let binding: Promise<void>;
    do {
      ({ binding } = this);
      await binding;
    } while (binding !== this.binding);
    if (this.service) return this.service;
    throw new PluginHostError("workspace-unavailable", "Plugin secrets are kept only in your own vault.");
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

/** Whether secrets can be sealed for the vault with which the folder is synced. */
function isKeyHere(sync: SecretSync): boolean {
  const status = sync.status();
  return sync.currentVaultId() !== null && !(status.kind === "idle" && status.reason === "missing-key");
}

function readChoice(stored: unknown): SecretSyncChoice {
  const { syncEnabled, setHere, known } = isPlainObject(stored) ? stored : {};
  const texts = (list: unknown) => (Array.isArray(list) ? list.filter((name) => typeof name === "string") : []);
  return { syncEnabled: syncEnabled !== false, setHere: texts(setHere), known: texts(known) };
}
