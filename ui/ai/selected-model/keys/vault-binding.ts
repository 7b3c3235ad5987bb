import { fromBase64, toBase64 } from "../../../../shared/base64";
import type { SyncHandle } from "../../../records/sync/sync-handle";
import type { SettingsOperations } from "../../../vault/data-layer/operations/settings";
import type { AiSecretPort, AiSecretStatus, AiSecretStore } from "./ai-secret-store";

export type VaultSecrets = Pick<SettingsOperations, "reviseVaultAiSecrets" | "onVaultAiSecretsChange">;
export type VaultSealing = Pick<
  SyncHandle,
  "currentVaultId" | "status" | "onStatusChange" | "encryptVaultSecret" | "decryptVaultSecret"
>;

let stopWaiting = () => {};

/**
 * Lets the keys go with the open vault when it is synced and its own key is on this device; otherwise they stay here.
 * Each call replaces what the one before it bound.
 */
export async function bindAiSecretStoreToVault(
  store: Pick<AiSecretStore, "bind" | "load">,
  sync: VaultSealing,
  vault: VaultSecrets,
): Promise<{ readonly status: AiSecretStatus | "awaiting-vault-key" }> {
  stopWaiting();
  stopWaiting = () => {};
  const status = sync.status();
  const keyIsMissing = status.kind === "idle" && status.reason === "missing-key";
  if (sync.currentVaultId() === null || keyIsMissing) {
    store.bind(null);
    await store.load();
    return { status: sync.currentVaultId() === null ? "device-local" : "awaiting-vault-key" };
  }

  store.bind(secretPort(sync, vault));
  const isOnline = () => sync.status().kind === "online";
  const loading = store.load({ migrateLocal: isOnline() });
  if (!isOnline()) {
    // Keys of this device move once others can hear of it.
    stopWaiting = sync.onStatusChange(({ kind }) => {
      if (kind !== "online") return;
      stopWaiting();
      stopWaiting = () => {};
      store.load().catch(() => {});
    });
  }
  return loading;
}

function secretPort(sync: VaultSealing, vault: VaultSecrets): AiSecretPort {
  return {
    canMigrateLocal: () => sync.status().kind === "online",
    reviseBundle: (revise) => vault.reviseVaultAiSecrets(revise),
    subscribe: (listener) => vault.onVaultAiSecretsChange(listener),
    async encrypt(name, key) {
      const plaintext = new TextEncoder().encode(key);
      try {
        return toBase64(await sync.encryptVaultSecret(contextOf(name), plaintext));
      } finally {
        plaintext.fill(0);
      }
    },
    async decrypt(name, ciphertext) {
      const sealed = fromBase64(ciphertext);
      let plaintext: Uint8Array | undefined;
      try {
        plaintext = await sync.decryptVaultSecret(contextOf(name), sealed);
        return new TextDecoder().decode(plaintext);
      } finally {
        sealed.fill(0);
        plaintext?.fill(0);
      }
    },
  };
}

/** An entry opens only under its own name. */
function contextOf(name: string): Uint8Array {
  return new TextEncoder().encode(`quimbel:ai-key:${name}`);
}
