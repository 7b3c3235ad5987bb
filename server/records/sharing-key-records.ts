import type { RecordsDatabase } from "./database";

export interface StoredSharingKey {
  readonly userId: string;
  readonly keyVersion: number;
  readonly fingerprint: string;
  /** The bundle as JSON. Its private half is sealed with the account's password. */
  readonly bundle: string;
  /** 1 once the password that opened it was replaced. */
  readonly isLost: number;
  readonly createdAt: number;
}

/** The key pair of each account with which it takes part in shared folders. */
export class SharingKeyRecords {
  private readonly statements: Statements;

  constructor(database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  key(userId: string): StoredSharingKey | undefined {
    return this.statements.key.get(userId);
  }

  /** Takes the place of the account's older one. */
  put(key: StoredSharingKey): void {
    this.statements.put.run(key);
  }

  markLost(userId: string): void {
    this.statements.markLost.run(userId);
  }

  remove(userId: string): void {
    this.statements.remove.run(userId);
  }
}

type Statements = ReturnType<typeof prepareStatements>;

function prepareStatements(database: RecordsDatabase) {
  return {
    key: database.prepare<[string], StoredSharingKey>(
      `SELECT user_id AS userId, key_version AS keyVersion, fingerprint, bundle, is_lost AS isLost,
        created_at AS createdAt FROM sharing_keys WHERE user_id = ?`,
    ),
    put: database.prepare<[StoredSharingKey]>(
      `INSERT OR REPLACE INTO sharing_keys (user_id, key_version, fingerprint, bundle, is_lost, created_at)
        VALUES (@userId, @keyVersion, @fingerprint, @bundle, @isLost, @createdAt)`,
    ),
    markLost: database.prepare<[string]>("UPDATE sharing_keys SET is_lost = 1 WHERE user_id = ?"),
    remove: database.prepare<[string]>("DELETE FROM sharing_keys WHERE user_id = ?"),
  };
}
