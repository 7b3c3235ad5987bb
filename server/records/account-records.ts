/*
 * Keeps accounts, sessions, session tokens and e-mail tokens in the database, through statements
 * that are prepared once for each AccountRecords. A session belongs to an account, and its tokens
 * belong to the session, so removal goes from the tokens upwards. Times are compared with a `now`
 * that the caller passes in; no clock is read here. Methods that run several statements don't open
 * a transaction themselves, except removeExpired, so callers put them into transaction() where
 * they must hold together.
 */
import type { RecordsDatabase } from "./database";

export interface StoredAccount {
  readonly userId: string;
  readonly email: string;
  /**
   * Null while the address isn't confirmed; setVerified writes the moment.
   */
  readonly emailVerifiedAt: number | null;
  /** 1 when it may sync, 0 while it waits to be let in. */
  readonly syncAuthorised: number;
  /** 1 while nobody has confirmed that the account is theirs, where the server can ask. It has little room until then. */
  readonly awaitsConfirmation: number;
  readonly passwordVersion: number;
  readonly passwordSalt: Uint8Array;
  readonly passwordHash: Uint8Array;
  readonly createdAt: number;
}

/**
 * These three change together, since a hash can be checked only with the salt and the version it
 * was made with.
 */
export type StoredPassword = Pick<StoredAccount, "passwordVersion" | "passwordSalt" | "passwordHash">;

export interface StoredSession {
  readonly sessionId: string;
  readonly userId: string;
  /** The newest generation of tokens that was ever used. */
  readonly generation: number;
  /**
   * The session is over once `now` reaches this value, not just when it has passed it.
   */
  readonly expiresAt: number;
}

export interface StoredToken {
  readonly tokenHash: Uint8Array;
  readonly sessionId: string;
  /**
   * 1 for a refresh token. confirmGeneration removes just this kind.
   */
  readonly isRefresh: number;
  readonly generation: number;
  readonly expiresAt: number;
}

/**
 * These words are stored in the `purpose` column as they are. If one were renamed, tokens already
 * stored under it would no longer be found.
 */
export type MailPurpose = "reset" | "verify";

export interface StoredMailToken {
  readonly tokenHash: Uint8Array;
  readonly userId: string;
  readonly purpose: MailPurpose;
  readonly expiresAt: number;
}

/** Accounts, their sessions, and the tokens that went out by e-mail. Of tokens only hashes are kept. */
export class AccountRecords {
  private readonly statements: Statements;

  constructor(private readonly database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  /** Writes all or nothing. It is on the disk when this returns. */
  transaction<Result>(work: () => Result): Result {
    // `immediate` takes the write lock at the start, so work that reads first and writes later
    // doesn't find another writer in between. The work has to be synchronous, because the
    // transaction ends when it returns; if it throws, everything is rolled back.
    return this.database.transaction(work).immediate();
  }

  byEmail(email: string): StoredAccount | undefined {
    return this.statements.byEmail.get(email);
  }

  byId(userId: string): StoredAccount | undefined {
    return this.statements.byId.get(userId);
  }

  addAccount(account: StoredAccount): void {
    this.statements.addAccount.run(account);
  }

  setPassword(userId: string, password: StoredPassword): void {
    // Sessions and e-mail tokens stay as they are. Whoever wants them gone after a new password
    // calls endSessions and removeMailTokens as well.
    this.statements.setPassword.run({ ...password, userId });
  }

  setVerified(userId: string, now: number): void {
    // Also ends the wait for confirmation, but leaves the permission to sync as it was.
    this.statements.setVerified.run(now, userId);
  }

  authoriseSync(userId: string): void {
    // Ends the wait for confirmation too, although `emailVerifiedAt` stays as it was, possibly
    // null.
    this.statements.authoriseSync.run(userId);
  }

  /** The account's vaults are another's to take away. */
  removeAccount(userId: string): void {
    // What refers to the account goes first and the account last, so that no session, e-mail token
    // or calendar connection is left without its owner.
    this.endSessions(userId);
    this.statements.removeMailTokens.run(userId);
    this.statements.removeCalendarConnections.run(userId);
    this.statements.removeAccount.run(userId);
  }

  session(sessionId: string): StoredSession | undefined {
    return this.statements.session.get(sessionId);
  }

  addSession(session: StoredSession): void {
    this.statements.addSession.run(session);
  }

  endSession(sessionId: string): void {
    // Tokens are found by their session id, so they go before the session does.
    this.statements.removeTokens.run(sessionId);
    this.statements.removeSession.run(sessionId);
  }

  endSessions(userId: string): void {
    // `all` has read the ids to the end before the first one is deleted, so the deletions don't
    // disturb the reading.
    for (const sessionId of this.statements.sessionsOf.all(userId)) this.endSession(sessionId);
  }

  /** Of all accounts, and the links that went out by e-mail. */
  endAllSessions(): void {
    for (const statement of this.statements.removeAllSessions) statement.run();
  }

  token(tokenHash: Uint8Array): StoredToken | undefined {
    // Gives expired tokens and those of older generations as well. Unlike with mailToken, the
    // caller has to compare `expiresAt` and `generation`.
    return this.statements.token.get(tokenHash);
  }

  addToken(token: StoredToken): void {
    this.statements.addToken.run(token);
  }

  /** The tokens of a generation were used: the refresh tokens before it end. */
  confirmGeneration(sessionId: string, generation: number): void {
    // With generation 3, the refresh tokens of 1 and 2 go, and those of 3 stay. Other tokens of
    // older generations stay until they expire or the session ends. The number is written without
    // a comparison, so a lower one would set the session back.
    this.statements.setGeneration.run(generation, sessionId);
    this.statements.removeOlderRefreshTokens.run(sessionId, generation);
  }

  prolongSession(sessionId: string, expiresAt: number): void {
    // Moves the end of the session only; its tokens keep their own. The value is taken as given,
    // even if it is earlier than the old one.
    this.statements.prolongSession.run(expiresAt, sessionId);
  }

  addMailToken(token: StoredMailToken): void {
    // Earlier tokens of the same account stay good beside the new one, unless removeMailTokens is
    // called first.
    this.statements.addMailToken.run(token);
  }

  /** Whose a token is, as long as it is good. */
  mailToken(tokenHash: Uint8Array, purpose: MailPurpose, now: number): string | undefined {
    // Only looks, so the same token can be asked about again. Unknown, expired and meant for
    // another purpose all give undefined alike.
    return this.statements.mailToken.get(tokenHash, purpose, now);
  }

  /** Gives a token that is still good, and ends it. */
  spendMailToken(tokenHash: Uint8Array, purpose: MailPurpose, now: number): string | undefined {
    // Finding and deleting are one statement, so of two attempts with the same token just one gets
    // the user id. A token tried for the wrong purpose isn't spent.
    return this.statements.spendMailToken.get(tokenHash, purpose, now);
  }

  removeMailTokens(userId: string): void {
    // Takes those of both purposes.
    this.statements.removeMailTokens.run(userId);
  }

  removeExpired(now: number): void {
    // The disk is flushed once, not for each of them.
    this.transaction(() => {
      // Expired sessions go first and take their tokens along, even those that would have lasted
      // longer. The next statement then finds expired tokens of sessions that live on. At `now`
      // 1000, a row that expires at 1000 goes; mailToken wouldn't have accepted it either, as it
      // asks for more than `now`.
      for (const sessionId of this.statements.expiredSessions.all(now)) this.endSession(sessionId);
      this.statements.removeExpiredTokens.run(now);
      this.statements.removeExpiredMailTokens.run(now);
    });
  }
}

type Statements = ReturnType<typeof prepareStatements>;

/**
 * The aliases have to match the fields of StoredAccount. Rows come back with these names as keys,
 * and the compiler doesn't compare the SQL with the type.
 */
const ACCOUNT = `user_id AS userId, email, email_verified_at AS emailVerifiedAt, sync_authorised AS syncAuthorised,
  awaits_confirmation AS awaitsConfirmation, password_version AS passwordVersion, password_salt AS passwordSalt, password_hash AS passwordHash,
  created_at AS createdAt`;

function prepareStatements(database: RecordsDatabase) {
  // Statements with pluck give the bare value of their first column instead of a row, which is why
  // their result type is a string. The `?` are filled by position, so the order of the arguments
  // above has to follow the SQL; names with `@` are taken from the fields of one object.
  return {
    byEmail: database.prepare<[string], StoredAccount>(`SELECT ${ACCOUNT} FROM accounts WHERE email = ?`),
    byId: database.prepare<[string], StoredAccount>(`SELECT ${ACCOUNT} FROM accounts WHERE user_id = ?`),
    addAccount: database.prepare<[StoredAccount]>(
      `INSERT INTO accounts (user_id, email, email_verified_at, sync_authorised, awaits_confirmation, password_version,
        password_salt, password_hash, created_at) VALUES (@userId, @email, @emailVerifiedAt, @syncAuthorised,
        @awaitsConfirmation, @passwordVersion, @passwordSalt, @passwordHash, @createdAt)`,
    ),
    setPassword: database.prepare<[StoredPassword & { readonly userId: string }]>(
      `UPDATE accounts SET password_version = @passwordVersion, password_salt = @passwordSalt,
        password_hash = @passwordHash WHERE user_id = @userId`,
    ),
    setVerified: database.prepare<[number, string]>(
      "UPDATE accounts SET email_verified_at = ?, awaits_confirmation = 0 WHERE user_id = ?",
    ),
    authoriseSync: database.prepare<[string]>(
      "UPDATE accounts SET sync_authorised = 1, awaits_confirmation = 0 WHERE user_id = ?",
    ),
    removeCalendarConnections: database.prepare<[string]>("DELETE FROM calendar_connections WHERE user_id = ?"),
    removeAccount: database.prepare<[string]>("DELETE FROM accounts WHERE user_id = ?"),

    session: database.prepare<[string], StoredSession>(
      `SELECT session_id AS sessionId, user_id AS userId, generation, expires_at AS expiresAt FROM sessions
        WHERE session_id = ?`,
    ),
    sessionsOf: database.prepare<[string], string>("SELECT session_id FROM sessions WHERE user_id = ?").pluck(),
    expiredSessions: database
      .prepare<[number], string>("SELECT session_id FROM sessions WHERE expires_at <= ?")
      .pluck(),
    addSession: database.prepare<[StoredSession]>(
      `INSERT INTO sessions (session_id, user_id, generation, expires_at)
        VALUES (@sessionId, @userId, @generation, @expiresAt)`,
    ),
    setGeneration: database.prepare<[number, string]>("UPDATE sessions SET generation = ? WHERE session_id = ?"),
    prolongSession: database.prepare<[number, string]>("UPDATE sessions SET expires_at = ? WHERE session_id = ?"),
    removeSession: database.prepare<[string]>("DELETE FROM sessions WHERE session_id = ?"),

    removeAllSessions: ["session_tokens", "sessions", "mail_tokens"].map((table) =>
      database.prepare<[]>(`DELETE FROM ${table}`),
    ),

    token: database.prepare<[Uint8Array], StoredToken>(
      `SELECT token_hash AS tokenHash, session_id AS sessionId, is_refresh AS isRefresh, generation,
        expires_at AS expiresAt FROM session_tokens WHERE token_hash = ?`,
    ),
    addToken: database.prepare<[StoredToken]>(
      `INSERT INTO session_tokens (token_hash, session_id, is_refresh, generation, expires_at)
        VALUES (@tokenHash, @sessionId, @isRefresh, @generation, @expiresAt)`,
    ),
    removeTokens: database.prepare<[string]>("DELETE FROM session_tokens WHERE session_id = ?"),
    removeOlderRefreshTokens: database.prepare<[string, number]>(
      "DELETE FROM session_tokens WHERE session_id = ? AND is_refresh = 1 AND generation < ?",
    ),
    removeExpiredTokens: database.prepare<[number]>("DELETE FROM session_tokens WHERE expires_at <= ?"),

    addMailToken: database.prepare<[StoredMailToken]>(
      `INSERT INTO mail_tokens (token_hash, user_id, purpose, expires_at)
        VALUES (@tokenHash, @userId, @purpose, @expiresAt)`,
    ),
    mailToken: database
      .prepare<[Uint8Array, MailPurpose, number], string>(
        "SELECT user_id FROM mail_tokens WHERE token_hash = ? AND purpose = ? AND expires_at > ?",
      )
      .pluck(),
    spendMailToken: database
      .prepare<[Uint8Array, MailPurpose, number], string>(
        "DELETE FROM mail_tokens WHERE token_hash = ? AND purpose = ? AND expires_at > ? RETURNING user_id",
      )
      .pluck(),
    removeMailTokens: database.prepare<[string]>("DELETE FROM mail_tokens WHERE user_id = ?"),
    removeExpiredMailTokens: database.prepare<[number]>("DELETE FROM mail_tokens WHERE expires_at <= ?"),
  };
}
