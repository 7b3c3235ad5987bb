import { EncryptedKeyValueStore } from "../../../platform/secrets/encrypted-key-value-store";
import type { ReadApiKey } from "../../../records/ai/providers";
import type { SyncHandle } from "../../../records/sync/sync-handle";
import { readDeviceKey, writeDeviceKey } from "../../../vault/startup/device-keys";
import { listAiProviders } from "../provider-registry";
import { type AiKeyStorage, AiSecretStore } from "./ai-secret-store";
import { bindAiSecretStoreToVault, type VaultSecrets } from "./vault-binding";

const KEY_SYNC_KEY = "quimbel-ai-key-sync";

const secrets = new EncryptedKeyValueStore();
let store: AiSecretStore | null = null;
let starting: Promise<void> | null = null;

/** The window's keys. Nothing is opened before somebody asks for it. */
export function aiSecretStore(): AiSecretStore {
  store ??= new AiSecretStore({
    secrets,
    strings: localStorage,
    keySync: {
      get: () => readDeviceKey(localStorage, KEY_SYNC_KEY) !== "off",
      set: (on) => writeDeviceKey(localStorage, KEY_SYNC_KEY, on ? null : "off"),
    },
    usualNames: [...listAiProviders().flatMap(({ id, isLocal }) => (isLocal ? [] : [id])), "deepl", "azure"],
  });
  return store;
}

/** Settles once this device's keys are in memory. Whoever reads a key because of something the user did need not wait. */
export function startApiKeys(): Promise<void> {
  starting ??= aiSecretStore()
    .start()
    .catch(async (error: unknown) => {
      // The next one who needs a key tries anew.
      starting = null;
      await secrets.close();
      throw error;
    });
  return starting;
}

export const readApiKey: ReadApiKey = (name) => aiSecretStore().read(name);

/** Keeps the key of a provider or translator ("deepl", "azure"); an empty one removes it. */
export async function setAiApiKey(name: string, key: string): Promise<AiKeyStorage> {
  await startApiKeys().catch(() => {});
  return aiSecretStore().set(name, key);
}

export async function clearAiApiKeys(): Promise<AiKeyStorage> {
  await startApiKeys().catch(() => {});
  return aiSecretStore().clear();
}

export function onApiKeysChange(listener: () => void): () => void {
  return aiSecretStore().onChange(listener);
}

/** Where keys go now, for who shows that. */
export function getAiKeyStorageState(): {
  readonly enabled: boolean;
  readonly mode: AiKeyStorage["storage"];
  /** Whether there is a vault that keys could go with. */
  readonly isVaultSynced: boolean;
} {
  const keys = aiSecretStore();
  return { enabled: keys.isKeySyncOn(), mode: keys.storage, isVaultSynced: keys.isBound };
}

/** For each vault that opens. */
export async function bindApiKeysToVault(sync: SyncHandle, vault: VaultSecrets) {
  await startApiKeys();
  return bindAiSecretStoreToVault(aiSecretStore(), sync, vault);
}
