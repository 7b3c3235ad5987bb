import { createHash, timingSafeEqual } from "node:crypto";
import type { AccountRecord, NewSession, PasswordLogin, SessionTokens } from "../../shared/account/calls";
import { isEmail } from "../../shared/account/checks";
import { normalizeEmail, readPasswordProofs, resetToken } from "../../shared/account/credentials";
import { LIFETIMES } from "../../shared/account/limits";
import { CallError } from "../call-error";
import { resetMail, type SendMail, verificationMail } from "../mail/mail";
import { randomText, type World } from "../ports";
import type { AccountRecords, StoredAccount, StoredPassword } from "../records/account-records";
import { KnownPlaces, Tries } from "./tries";

const QUARTER_HOUR = 15 * 60_000;
const HOUR = 60 * 60_000;

/** Whom a session belongs to. */
export interface Caller {
  readonly userId: string;
  readonly sessionId: string;
}

export interface AccountsOptions {
  readonly records: AccountRecords;
  readonly world: World;
  readonly sendMail: SendMail;
  /** Where people reach the server: links in e-mails lead there. */
  readonly address: string;
  /** New accounts wait until whoever runs the server lets them in. */
  readonly hasWaitlist: boolean;
  /** Whether e-mails reach people, so that they can confirm their addresses. */
  readonly hasMail: boolean;
  /** A session has ended that others may still use. */
  onSessionEnd(): void;
}

/** Who has an account here, and how they show it. Passwords never come here, only proofs of them. */
export class Accounts {
  private readonly records: AccountRecords;
  private readonly world: World;
  private readonly wrongPasswords: Tries;
  private readonly signInsFrom: Tries;
  private readonly mailsTo: Tries;
  private readonly resetsFrom: Tries;
  private readonly renewals: Tries;
  private readonly knownPlaces = new KnownPlaces();

  constructor(private readonly options: AccountsOptions) {
    this.records = options.records;
    this.world = options.world;
    this.wrongPasswords = new Tries({ most: 10, withinMs: QUARTER_HOUR }, this.world);
    this.signInsFrom = new Tries({ most: 100, withinMs: QUARTER_HOUR }, this.world);
    this.mailsTo = new Tries({ most: 5, withinMs: HOUR }, this.world);
    this.resetsFrom = new Tries({ most: 20, withinMs: HOUR }, this.world);
    // A device needs one an hour for all its windows. Each is kept for months.
    this.renewals = new Tries({ most: 60, withinMs: QUARTER_HOUR }, this.world);
  }

  register(login: PasswordLogin, from: string): NewSession {
    const email = readEmail(login.email);
    this.signInsFrom.check(from);
    this.signInsFrom.count(from);
    if (this.records.byEmail(email)) throw new CallError("email_in_use", "This address has an account already.");
    const userId = this.randomId();
    const session = this.records.transaction(() => {
      this.records.addAccount({
        userId,
        email,
        emailVerifiedAt: null,
        syncAuthorised: this.options.hasWaitlist ? 0 : 1,
        awaitsConfirmation: this.options.hasMail ? 1 : 0,
        ...this.keepPassword(login.password),
        createdAt: this.world.now(),
      });
      return this.startSession(userId);
    });
    this.knownPlaces.add(userId, from);
    this.sendVerification(userId, email);
    return session;
  }

  login(login: PasswordLogin, from: string): NewSession {
    const email = readEmail(login.email);
    this.signInsFrom.check(from);
    this.signInsFrom.count(from);
    const account = this.records.byEmail(email);
    const isKnownPlace = account !== undefined && this.knownPlaces.has(account.userId, from);
    const tried = isKnownPlace ? `${email} ${from}` : email;
    this.wrongPasswords.check(tried);
    // An address without an account takes as long as a wrong password.
    const isRight = this.isRightPassword(login.password, account ?? NOBODY);
    if (!account || !isRight) {
      this.wrongPasswords.count(tried);
      throw new CallError("login_failed", "The address or the password is wrong.");
    }
    this.knownPlaces.add(account.userId, from);
    return this.records.transaction(() => {
      const newest = Math.max(...readPasswordProofs(login.password).keys());
      if (newest > account.passwordVersion) {
        this.records.setPassword(account.userId, this.keepPassword(login.password));
      }
      return this.startSession(account.userId);
    });
  }

  /**
   * New tokens for an old one. The old one stays good until a new one is used, for the answer may get lost on its way.
   * If it comes back after that, two have the session, one of them a thief, and it ends for both.
   */
  refresh(refreshToken: string, from: string): SessionTokens {
    const { userId, sessionId } = this.takeToken(refreshToken, true);
    this.renewals.check(sessionId);
    this.renewals.count(sessionId);
    this.knownPlaces.add(userId, from);
    return this.records.transaction(() => {
      const session = this.records.session(sessionId)!;
      return this.addTokens(sessionId, session.generation + 1);
    });
  }

  /** Whose call this is. */
  authorise(sessionToken: string): Caller {
    return this.takeToken(sessionToken, false);
  }

  /** Whether what a session has opened may stay open. */
  isSignedIn({ sessionId }: Caller): boolean {
    return (this.records.session(sessionId)?.expiresAt ?? 0) > this.world.now();
  }

  logout({ sessionId }: Caller): void {
    this.records.transaction(() => this.records.endSession(sessionId));
  }

  me({ userId }: Caller): Omit<AccountRecord, "sharingKeyState"> {
    const { email, emailVerifiedAt, syncAuthorised } = this.account(userId);
    return { userId, email, emailVerifiedAt, syncAuthorised: syncAuthorised === 1 };
  }

  /** Refuses accounts that still wait to be let in. */
  requireSync({ userId }: Caller): void {
    if (this.account(userId).syncAuthorised === 1) return;
    throw new CallError("waitlist_pending", "This account still waits to be let in.");
  }

  /** Says the same whether or not the address has an account. */
  requestReset(address: string, from: string): void {
    const email = readEmail(address);
    this.resetsFrom.check(from);
    this.resetsFrom.count(from);
    this.mailsTo.check(email);
    this.mailsTo.count(email);
    const account = this.records.byEmail(email);
    if (!account) return;
    const token = resetToken(email, randomText(this.world, 24));
    this.addMailToken(token, account.userId, "reset", LIFETIMES.resetLink);
    this.options.sendMail(resetMail(email, this.options.address, token));
  }

  /** Gives the account. All its sessions have ended: whoever had the old password gets nothing more. */
  resetPassword(token: string, password: string, from: string): string {
    const now = this.world.now();
    return this.records.transaction(() => {
      const userId = this.records.spendMailToken(hashOf(token), "reset", now);
      if (userId === undefined) throw new CallError("not_found", "This link is no longer valid.");
      this.records.setPassword(userId, this.keepPassword(password));
      this.records.endSessions(userId);
      this.records.removeMailTokens(userId);
      // Whoever got the e-mail has the address.
      if (this.account(userId).emailVerifiedAt === null) this.records.setVerified(userId, now);
      this.knownPlaces.add(userId, from);
      return userId;
    });
  }

  requestVerification({ userId }: Caller): void {
    const { email, emailVerifiedAt } = this.account(userId);
    if (emailVerifiedAt !== null) return;
    this.mailsTo.check(email);
    this.sendVerification(userId, email);
  }

  /** The account that a link out of an e-mail is to confirm, as long as the link is good. */
  awaitingConfirmation(token: string): Pick<StoredAccount, "email" | "createdAt"> | undefined {
    const userId = this.records.mailToken(hashOf(token), "verify", this.world.now());
    return userId === undefined ? undefined : this.records.byId(userId);
  }

  /** Whoever has the address didn't make the account. The link is of no use to anybody any more. */
  disownEmail(token: string): void {
    this.records.spendMailToken(hashOf(token), "verify", this.world.now());
  }

  verifyEmail(token: string): void {
    const now = this.world.now();
    this.records.transaction(() => {
      const userId = this.records.spendMailToken(hashOf(token), "verify", now);
      if (userId === undefined) throw new CallError("not_found", "This link is no longer valid.");
      this.records.setVerified(userId, now);
    });
  }

  private sendVerification(userId: string, email: string): void {
    this.mailsTo.count(email);
    const token = randomText(this.world, 24);
    this.addMailToken(token, userId, "verify", LIFETIMES.verificationLink);
    this.options.sendMail(verificationMail(email, this.options.address, token));
  }

  private addMailToken(token: string, userId: string, purpose: "reset" | "verify", lifetime: number): void {
    this.records.addMailToken({ tokenHash: hashOf(token), userId, purpose, expiresAt: this.world.now() + lifetime });
  }

  private account(userId: string): StoredAccount {
    const account = this.records.byId(userId);
    if (!account) throw new CallError("session_invalid", "This account doesn't exist any more.");
    return account;
  }

  private startSession(userId: string): NewSession {
    const sessionId = this.randomId();
    this.records.addSession({ sessionId, userId, generation: 0, expiresAt: 0 });
    return { userId, ...this.addTokens(sessionId, 0) };
  }

  private addTokens(sessionId: string, generation: number): SessionTokens {
    const now = this.world.now();
    const expiresAt = now + LIFETIMES.session;
    const refreshExpiresAt = now + LIFETIMES.refreshToken;
    const [sessionToken, secret] = [randomText(this.world, 32), randomText(this.world, 32)];
    // Says of which session it was, also when it has been replaced and forgotten.
    const refreshToken = `${sessionId}.${secret}`;
    const common = { sessionId, generation };
    this.records.addToken({ ...common, tokenHash: hashOf(sessionToken), isRefresh: 0, expiresAt });
    this.records.addToken({ ...common, tokenHash: hashOf(refreshToken), isRefresh: 1, expiresAt: refreshExpiresAt });
    this.records.prolongSession(sessionId, refreshExpiresAt);
    return { sessionToken, refreshToken, expiresAt, refreshExpiresAt, now };
  }

  private takeToken(text: string, isRefresh: boolean): Caller {
    const token = this.records.token(hashOf(text));
    const session = token && this.records.session(token.sessionId);
    const isGood = token && session && token.expiresAt > this.world.now() && (token.isRefresh === 1) === isRefresh;
    if (!token && isRefresh) this.endStolenSession(text);
    if (!isGood) throw new CallError("session_invalid", "Please sign in again.");
    if (token.generation > session.generation) {
      this.records.transaction(() => this.records.confirmGeneration(session.sessionId, token.generation));
    }
    return { userId: session.userId, sessionId: session.sessionId };
  }

  /** Nobody but a holder of its tokens knows a session's id. */
  private endStolenSession(replacedToken: string): void {
    const [sessionId = "", secret] = replacedToken.split(".");
    if (secret === undefined || !this.records.session(sessionId)) return;
    this.records.transaction(() => this.records.endSession(sessionId));
    this.options.onSessionEnd();
  }

  private keepPassword(password: string): StoredPassword {
    const proofs = readPasswordProofs(password);
    const passwordVersion = Math.max(...proofs.keys());
    const passwordSalt = this.world.randomBytes(16);
    return { passwordVersion, passwordSalt, passwordHash: saltedHash(passwordSalt, proofs.get(passwordVersion)!) };
  }

  private isRightPassword(password: string, stored: StoredPassword): boolean {
    const proof = readPasswordProofs(password).get(stored.passwordVersion) ?? "";
    return timingSafeEqual(saltedHash(stored.passwordSalt, proof), stored.passwordHash);
  }

  private randomId(): string {
    return randomText(this.world, 15);
  }
}

const NOBODY: StoredPassword = {
  passwordVersion: 1,
  passwordSalt: new Uint8Array(16),
  passwordHash: new Uint8Array(32),
};

function readEmail(text: string): string {
  const email = normalizeEmail(text);
  if (!isEmail(email)) throw new CallError("email_invalid", "This is no e-mail address.");
  return email;
}

function hashOf(token: string): Buffer {
  return createHash("sha256").update(token).digest();
}

/** A proof is as good as random, so that one fast hash keeps it. */
function saltedHash(salt: Uint8Array, proof: string): Buffer {
  return createHash("sha256").update(salt).update(proof).digest();
}
