/*
 * Seals and opens secrets under the synced vault's key. The two exported functions differ only in
 * the envelope call they pass to one shared helper, which looks the key up anew for each operation
 * and fails before any work when there is no vault or no key.
 */
import type { SecretStore } from "../../platform/secrets/secret-store";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import { VAULT_KEY_ENTRY } from "../account/constants";

type Work = (key: Uint8Array) => Promise<Uint8Array>;

/** Runs work with the key of the synced vault, which is forgotten afterwards. */
async function withVaultKey(secrets: SecretStore, vaultId: string | null, work: Work): Promise<Uint8Array> {
  if (vaultId === null) throw new Error("No synced vault is active");
  const key = await secrets.get(VAULT_KEY_ENTRY + vaultId);
  if (!key) throw new Error("The vault passphrase is required before AI keys can sync");
  try {
    // The await matters: a bare return would run the finally block at once and zero the key while
    // the work may still be reading it.
    return await work(key);
  } finally {
    key.fill(0);
  }
}

export function encryptVaultSecret(
  secrets: SecretStore,
  vaultId: string | null,
  context: Uint8Array,
  plaintext: Uint8Array,
): Promise<Uint8Array> {
  return withVaultKey(secrets, vaultId, (key) => sealEnvelope(key, plaintext, context));
}

export function decryptVaultSecret(
  secrets: SecretStore,
  vaultId: string | null,
  context: Uint8Array,
  sealed: Uint8Array,
): Promise<Uint8Array> {
  return withVaultKey(secrets, vaultId, (key) => openEnvelope(key, sealed, context));
}
