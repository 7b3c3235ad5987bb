/*
 * Keeps vaults and their pairing codes in the SQLite records, through statements that are prepared
 * once with the class. A code is stored by its hash with a number of uses and an expiry, and
 * spending it yields the id of its vault, with which the vault can then be looked up. Removing a
 * vault also clears its codes and calendar rows, in several statements that the caller has to put
 * in one transaction if they are to succeed or fail together.
 */
import type { RecordsDatabase } from "./database";

export interface StoredVault {
  readonly vaultId: string;
  readonly userId: string;
  readonly name: string;
  readonly keyHash: string;
  /** The vault's key as its passphrase opens it. */
  readonly wrappedKey: string;
  readonly kdfParams: string;
  readonly salt: string;
  readonly streamId: number;
  readonly createdAt: number;
}

/**
 * `wrappedKey` opens only with the parameters and salt it was made with, so `setWrapping` replaces
 * all three in one UPDATE.
 */
export type StoredWrapping = Pick<StoredVault, "wrappedKey" | "kdfParams" | "salt">;

/** Vaults and the codes with which further devices get their sealed keys. */
export class VaultRecords {
  private readonly statements: Statements;

  constructor(database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  vault(vaultId: string): StoredVault | undefined {
    return this.statements.vault.get(vaultId);
  }

  /**
   * Oldest first; the id settles the order of vaults made at the same time.
   */
  vaultsOf(userId: string): readonly StoredVault[] {
    return this.statements.vaultsOf.all(userId);
  }

  addVault(vault: StoredVault): void {
    this.statements.addVault.run(vault);
  }

  rename(vaultId: string, name: string): void {
    this.statements.rename.run(name, vaultId);
  }

  setWrapping(vaultId: string, wrapping: StoredWrapping): void {
    this.statements.setWrapping.run({ ...wrapping, vaultId });
  }

  removeVault(vaultId: string): void {
    // What refers to the vault goes before the vault itself. Its stream is left alone, so read
    // `streamId` beforehand if it is to be disowned.
    this.statements.removeCodes.run(vaultId);
    for (const statement of this.statements.removeCalendars) statement.run(vaultId);
    this.statements.removeVault.run(vaultId);
  }

  addPairingCode(codeHash: Uint8Array, vaultId: string, uses: number, expiresAt: number): void {
    this.statements.addCode.run(codeHash, vaultId, uses, expiresAt);
  }

  removePairingCodes(vaultId: string): void {
    this.statements.removeCodes.run(vaultId);
  }

  /** The vault of a code that is still good. It has one use less from now on. */
  spendPairingCode(codeHash: Uint8Array, now: number): string | undefined {
    // Check and decrement are one UPDATE, so a last use can't be spent twice. A code with 1 use
    // left drops to 0 and returns its vault; the next call matches no row and returns undefined. A
    // code whose `expires_at` equals `now` has already expired.
    return this.statements.spendCode.get(codeHash, now);
  }

  removeExpired(now: number): void {
    // Takes used-up codes as well as expired ones. `spendPairingCode` refuses both anyway, so this
    // only frees room and may run at any time.
    this.statements.removeSpentCodes.run(now);
  }
}

type Statements = ReturnType<typeof prepareStatements>;

const VAULT = `vault_id AS vaultId, user_id AS userId, name, key_hash AS keyHash, wrapped_key AS wrappedKey,
  kdf_params AS kdfParams, salt, stream_id AS streamId, created_at AS createdAt`;

function prepareStatements(database: RecordsDatabase) {
  return {
    vault: database.prepare<[string], StoredVault>(`SELECT ${VAULT} FROM vaults WHERE vault_id = ?`),
    vaultsOf: database.prepare<[string], StoredVault>(
      `SELECT ${VAULT} FROM vaults WHERE user_id = ? ORDER BY created_at, vault_id`,
    ),
    addVault: database.prepare<[StoredVault]>(
      `INSERT INTO vaults (vault_id, user_id, name, key_hash, wrapped_key, kdf_params, salt, stream_id, created_at)
        VALUES (@vaultId, @userId, @name, @keyHash, @wrappedKey, @kdfParams, @salt, @streamId, @createdAt)`,
    ),
    rename: database.prepare<[string, string]>("UPDATE vaults SET name = ? WHERE vault_id = ?"),
    setWrapping: database.prepare<[StoredWrapping & { readonly vaultId: string }]>(
      `UPDATE vaults SET wrapped_key = @wrappedKey, kdf_params = @kdfParams, salt = @salt WHERE vault_id = @vaultId`,
    ),
    removeVault: database.prepare<[string]>("DELETE FROM vaults WHERE vault_id = ?"),
    removeCalendars: ["calendar_events", "calendar_sources", "calendar_rules", "calendar_vaults"].map((table) =>
      database.prepare<[string]>(`DELETE FROM ${table} WHERE vault_id = ?`),
    ),
    addCode: database.prepare<[Uint8Array, string, number, number]>(
      "INSERT INTO pairing_codes (code_hash, vault_id, uses_left, expires_at) VALUES (?, ?, ?, ?)",
    ),
    removeCodes: database.prepare<[string]>("DELETE FROM pairing_codes WHERE vault_id = ?"),
    spendCode: database
      .prepare<[Uint8Array, number], string>(
        `UPDATE pairing_codes SET uses_left = uses_left - 1 WHERE code_hash = ? AND uses_left > 0 AND expires_at > ?
          RETURNING vault_id`,
      )
      .pluck(),
    removeSpentCodes: database.prepare<[number]>("DELETE FROM pairing_codes WHERE uses_left = 0 OR expires_at <= ?"),
  };
}
