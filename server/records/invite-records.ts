/*
 * Stores invitations to shares in two tables: those made out to an account, with a wrapping, and
 * pending ones that know only an email address. An invitation can go back from the first table to
 * the second under the same id when its wrapping is no longer of use. Expiry is never written as a
 * state; the queries for open and pending invitations compare the expiry time with the moment they
 * are given. Expired rows therefore stay until removeExpired is called.
 */
import type { InviteeRole, PendingShareInvite, ShareSpaceInvite } from "../../shared/account/share-records";
import type { RecordsDatabase } from "./database";

export interface StoredInvite {
  readonly inviteId: string;
  readonly shareId: string;
  readonly inviteeId: string;
  readonly role: InviteeRole;
  /** It is open until this is another than "pending", or until it expires. */
  readonly state: Exclude<ShareSpaceInvite["state"], "expired">;
  /** The envelope as JSON. */
  readonly wrapping: string;
  readonly sealedNote: string | null;
  /**
   * Open means strictly later than now: with 1000 here, the invitation is open at 999 and over at
   * 1000.
   */
  readonly expiresAt: number;
  readonly createdAt: number;
  /**
   * Set by resolve, together with the state.
   */
  readonly resolvedAt: number | null;
}

/** An invitation with the address that it went to. */
export interface KnownInvite extends StoredInvite {
  /**
   * Read from the account at each query and not kept with the invitation, so it is the address
   * that the account has now.
   */
  readonly email: string;
}

/** Invitations to shares, also those that wait for the invited person to have a key. */
export class InviteRecords {
  private readonly statements: Statements;

  constructor(database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  invite(inviteId: string): KnownInvite | undefined {
    // Gives the invitation whatever its state and also after its expiry, so the caller has to
    // check both before acting on it.
    return this.statements.invite.get(inviteId);
  }

  openInvitesOf(shareId: string, now: number): readonly KnownInvite[] {
    // The oldest first, unlike openInvitesFor.
    return this.statements.openInvitesOf.all(shareId, now);
  }

  /** The newest first. */
  openInvitesFor(inviteeId: string, now: number, limit: number): readonly KnownInvite[] {
    return this.statements.openInvitesFor.all(inviteeId, now, limit);
  }

  addInvite(invite: StoredInvite): void {
    // Everything is stored as given, including the state and the times.
    this.statements.addInvite.run(invite);
  }

  resolve(inviteId: string, state: StoredInvite["state"], now: number): void {
    // Writes without looking at the present state: a second call would replace the first answer
    // and its time. Callers make sure beforehand that the invitation is still open.
    this.statements.resolve.run(state, now, inviteId);
  }

  /** An invitation whose key is an old one is sent anew by the owner's device, like one that waits. */
  postpone({ inviteId, shareId, email, role, expiresAt, createdAt }: KnownInvite): void {
    // The wrapping, the note and the account's id are dropped with the row; the address is what
    // leads to the person from here on. Deleting and putting are two writes, so the caller needs a
    // transaction around them if a failure in between must not lose the invitation.
    this.statements.removeInvite.run(inviteId);
    // The id and both times are kept, so waiting anew does not prolong the invitation.
    this.putPending({ pendingInviteId: inviteId, shareSpaceId: shareId, email, role, expiresAt, createdAt });
  }

  pendingOf(shareId: string, now: number): readonly PendingShareInvite[] {
    // The aliases in the query turn the columns into the field names of the shared type, which
    // differ from those of StoredInvite.
    return this.statements.pendingOf.all(shareId, now);
  }

  /** The shares whose owners wait for somebody to have a key. */
  sharesAwaiting(email: string, now: number): readonly string[] {
    return this.statements.sharesAwaiting.all(email, now).map(({ shareId }) => shareId);
  }

  /** Takes the place of one for the same address. */
  putPending(invite: PendingShareInvite): void {
    // The old row goes as a whole, so the role, the expiry and the id are those of the new
    // invitation.
    this.statements.putPending.run(invite);
  }

  removePending(shareId: string, pendingId: string): void {
    // Both ids must match: the id of an invitation to another share removes nothing.
    this.statements.removePending.run(shareId, pendingId);
  }

  removePendingFor(shareId: string, email: string): void {
    this.statements.removePendingFor.run(shareId, email);
  }

  removeAllOf(shareId: string): void {
    // One statement for each of the two tables, so open, answered and waiting invitations all go.
    for (const statement of this.statements.removeAllOf) statement.run(shareId);
  }

  /** What was over some time ago. */
  removeExpired(before: number): void {
    // Goes by the expiry alone, whatever the state, and includes the given moment: with 1000, a
    // row that expires at 1000 goes and one at 1001 stays.
    for (const statement of this.statements.removeExpired) statement.run(before);
  }
}

type Statements = ReturnType<typeof prepareStatements>;

/**
 * The inner join means that an invitation whose account is gone is not found by these queries.
 * Both tables have a created_at, which is why that column is named with its table here and
 * wherever it sorts.
 */
const INVITES = `SELECT invite_id AS inviteId, share_id AS shareId, invitee_id AS inviteeId, role, state, wrapping,
  sealed_note AS sealedNote, expires_at AS expiresAt, share_invites.created_at AS createdAt, resolved_at AS resolvedAt,
  email FROM share_invites JOIN accounts ON accounts.user_id = invitee_id`;

/**
 * Table names cannot be bound as parameters, so the last two entries prepare one statement per
 * table from a fixed list. A further table of invitations would have to join both lists.
 */
function prepareStatements(database: RecordsDatabase) {
  return {
    invite: database.prepare<[string], KnownInvite>(`${INVITES} WHERE invite_id = ?`),
    openInvitesOf: database.prepare<[string, number], KnownInvite>(
      `${INVITES} WHERE share_id = ? AND state = 'pending' AND expires_at > ? ORDER BY share_invites.created_at`,
    ),
    openInvitesFor: database.prepare<[string, number, number], KnownInvite>(
      `${INVITES} WHERE invitee_id = ? AND state = 'pending' AND expires_at > ?
        ORDER BY share_invites.created_at DESC LIMIT ?`,
    ),
    addInvite: database.prepare<[StoredInvite]>(
      `INSERT INTO share_invites (invite_id, share_id, invitee_id, role, state, wrapping, sealed_note, expires_at,
        created_at, resolved_at) VALUES (@inviteId, @shareId, @inviteeId, @role, @state, @wrapping, @sealedNote,
        @expiresAt, @createdAt, @resolvedAt)`,
    ),
    resolve: database.prepare<[string, number, string]>(
      "UPDATE share_invites SET state = ?, resolved_at = ? WHERE invite_id = ?",
    ),
    removeInvite: database.prepare<[string]>("DELETE FROM share_invites WHERE invite_id = ?"),

    pendingOf: database.prepare<[string, number], PendingShareInvite>(
      `SELECT pending_id AS pendingInviteId, share_id AS shareSpaceId, email, role, expires_at AS expiresAt,
        created_at AS createdAt FROM pending_invites WHERE share_id = ? AND expires_at > ? ORDER BY created_at`,
    ),
    sharesAwaiting: database.prepare<[string, number], { readonly shareId: string }>(
      "SELECT share_id AS shareId FROM pending_invites WHERE email = ? AND expires_at > ?",
    ),
    putPending: database.prepare<[PendingShareInvite]>(
      `INSERT OR REPLACE INTO pending_invites (pending_id, share_id, email, role, expires_at, created_at)
        VALUES (@pendingInviteId, @shareSpaceId, @email, @role, @expiresAt, @createdAt)`,
    ),
    removePending: database.prepare<[string, string]>(
      "DELETE FROM pending_invites WHERE share_id = ? AND pending_id = ?",
    ),
    removePendingFor: database.prepare<[string, string]>(
      "DELETE FROM pending_invites WHERE share_id = ? AND email = ?",
    ),

    removeAllOf: ["share_invites", "pending_invites"].map((table) =>
      database.prepare<[string]>(`DELETE FROM ${table} WHERE share_id = ?`),
    ),
    removeExpired: ["share_invites", "pending_invites"].map((table) =>
      database.prepare<[number]>(`DELETE FROM ${table} WHERE expires_at <= ?`),
    ),
  };
}
