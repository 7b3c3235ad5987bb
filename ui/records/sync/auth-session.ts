/** The signed-in account of this device. Times are milliseconds since the epoch, by this device's clock. */
export interface AuthSession {
  readonly userId: string;
  readonly sessionToken: string;
  readonly refreshToken: string;
  readonly expiresAt: number;
  readonly refreshExpiresAt: number;
  /** As the person typed it. Missing where they signed in before devices remembered it. */
  readonly email?: string;
  /** By which this device knows the account's password again, with little doubt, and nobody finds out what it is. */
  readonly passwordMark?: string;
}

/** Keeps the one session that all windows share. */
export interface AuthSessionStore {
  getSession(): Promise<AuthSession | null>;
  saveSession(session: AuthSession): Promise<void>;
  clearSession(): Promise<void>;
  /** Runs the work unless another session took this one's place, and tells whether it ran. */
  ifStillCurrent(session: AuthSession, work: () => Promise<void>): Promise<boolean>;
  /** A token that is good for now, refreshed if need be. */
  requireValidSession(): Promise<string>;
  /** Makes a call with such a token, and once more with a new one if the server finds it too old. */
  withSession<T>(call: (token: string) => Promise<T>): Promise<T>;
  onChange(listener: () => void): () => void;
}
