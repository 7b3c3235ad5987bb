/*
 * Keeps shares, their roots and their members in the SQLite records and hands the rows out as
 * plain objects. The statements are prepared once, with the class, and column aliases such as
 * `share_id AS shareId` give rows the shape of the interfaces below. A change to a share's key,
 * its members or its `control_version` is a call of its own that triggers none of the others, so
 * the caller decides what belongs together and wraps it in one transaction.
 */
import {
  SET_BACK_GENERATIONS,
  type ShareKeyState,
  type ShareMember,
  type ShareRole,
} from "../../shared/account/share-records";
import type { RecordsDatabase } from "./database";

export interface StoredShare {
  readonly shareId: string;
  readonly userId: string;
  readonly vaultId: string;
  readonly status: ShareKeyState["status"];
  readonly generation: number;
  /** Holds what is sealed with the key of this generation. */
  readonly streamId: number;
  /**
   * Must not go down, or a number would come twice. `liftAllGenerations` sets it to the larger of
   * itself plus `SET_BACK_GENERATIONS` and the time: at 1700000000000, a share at 5 gets that
   * time, unless 5 plus the constant is more.
   */
  readonly nextGeneration: number;
  /** Of the generation that the owner fills while the key rotates. */
  readonly nextStreamId: number | null;
  readonly keyCommitment: string | null;
  /**
   * Null keeps a share out of `sharesRotatingSince`, as a comparison with NULL is never true in
   * SQL.
   */
  readonly begunAt: number | null;
  readonly controlVersion: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** How far a share is with its key. */
export type StoredKeyState = Pick<
  StoredShare,
  "status" | "generation" | "streamId" | "nextGeneration" | "nextStreamId" | "keyCommitment" | "begunAt"
>;

export interface StoredRoot {
  readonly rootId: string;
  readonly metadata: string;
  readonly isRemoved: number;
}

export interface StoredMember {
  readonly shareId: string;
  readonly userId: string;
  readonly role: ShareRole;
  readonly state: ShareMember["membershipState"];
  /** The envelope as JSON; null once the membership has ended. */
  readonly wrapping: string | null;
  readonly keyVersion: number;
  readonly fingerprint: string;
  readonly joinedAt: number;
  /**
   * This, not `state`, decides whether `members` and `sharesWith` count somebody in.
   */
  readonly endedAt: number | null;
}

/**
 * These change together, because a wrapping opens only with the key whose version and fingerprint
 * stand beside it.
 */
export type StoredMemberKey = Pick<StoredMember, "shareId" | "userId" | "wrapping" | "keyVersion" | "fingerprint">;

/** A member with what other records know about them. */
export interface KnownMember extends StoredMember {
  readonly email: string;
  /** The version of the key that the member has now. */
  readonly newestKeyVersion: number | null;
}

/** Shares, their roots and members. */
export class ShareRecords {
  private readonly statements: Statements;

  /**
   * Preparing compiles the SQL, so the tables must exist by now, also `accounts` and
   * `sharing_keys`, which the member queries join.
   */
  constructor(database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  share(shareId: string): StoredShare | undefined {
    return this.statements.share.get(shareId);
  }

  addShare(share: StoredShare): void {
    this.statements.addShare.run(share);
  }

  /** With its roots and members. */
  removeShare(shareId: string): void {
    // The share's streams are not touched. Whoever wants to disown them has to read their ids from
    // the share before its row goes.
    for (const statement of this.statements.removeShare) statement.run(shareId);
  }

  sharesOwnedBy(userId: string): readonly StoredShare[] {
    return this.statements.sharesOwnedBy.all(userId);
  }

  allShares(): readonly string[] {
    return this.statements.allShares.all();
  }

  /** The shares that somebody is in, in the order of their ids. */
  sharesWith(userId: string, afterShareId: string, limit: number): readonly StoredShare[] {
    // Pages by id: with shares a, b and c and a limit of 2, the first page is a and b, and passing
    // b as `afterShareId` gives c. It goes by member rows, so owning a share is not enough to find
    // it here.
    return this.statements.sharesWith.all(userId, afterShareId, limit);
  }

  /** Shares whose key began to change before some time, and hasn't yet. */
  sharesRotatingSince(before: number): readonly StoredShare[] {
    return this.statements.sharesRotatingSince.all(before);
  }

  setKeyState(shareId: string, state: StoredKeyState): void {
    // Overwrites all seven columns, so pass on the values that stay the same as well. `shareId`
    // comes last in the spread so that no property of `state` can take its place.
    // `control_version` and `updated_at` stay as they are until `countChange`.
    this.statements.setKeyState.run({ ...state, shareId });
  }

  /** The records were set back: keys that were made since have numbers that must not come again. */
  liftAllGenerations(now: number): void {
    // Milliseconds, so that they go on as far again once the same copy is restored a moment later.
    this.statements.liftAllGenerations.run(SET_BACK_GENERATIONS, now);
  }

  /** Members see another share than before. */
  countChange(shareId: string, now: number): void {
    // SQLite adds the 1 itself, so nobody has to read the version first. The time comes before the
    // id because the placeholders stand in that order.
    this.statements.countChange.run(now, shareId);
  }

  /** Removed ones, too, for as long as the stream holds what was in them. */
  roots(shareId: string): readonly StoredRoot[] {
    return this.statements.roots.all(shareId);
  }

  putRoot(shareId: string, rootId: string, metadata: string): void {
    // Replaces the whole row and leaves out `is_removed`, which falls back to 0. A root that was
    // marked as removed is therefore present again after this.
    this.statements.putRoot.run(shareId, rootId, metadata);
  }

  markRootRemoved(shareId: string, rootId: string): void {
    this.statements.markRootRemoved.run(shareId, rootId);
  }

  forgetRemovedRoots(shareId: string): void {
    // Call it once the stream with the removed roots' files is no longer the share's, since these
    // rows are what still tells that an id was taken.
    this.statements.forgetRemovedRoots.run(shareId);
  }

  /** A member, also one whose membership has ended. */
  member(shareId: string, userId: string): KnownMember | undefined {
    return this.statements.member.get(shareId, userId);
  }

  /** Those whose membership hasn't ended. */
  members(shareId: string): readonly KnownMember[] {
    // People who joined in the same millisecond are ordered by id, so the list comes out the same
    // each time.
    return this.statements.members.all(shareId);
  }

  putMember(member: StoredMember): void {
    // There is one row for each share and user, so somebody who joins again overwrites their ended
    // membership, including its `joinedAt` and `endedAt`.
    this.statements.putMember.run(member);
  }

  setMemberKey(key: StoredMemberKey): void {
    // Doesn't look at `ended_at`. Call it for current members only, because an ended membership
    // must keep a null wrapping.
    this.statements.setMemberKey.run(key);
  }

  setRole(shareId: string, userId: string, role: ShareRole): void {
    this.statements.setRole.run(role, shareId, userId);
  }

  endMembership(shareId: string, userId: string, state: "removed" | "left", now: number): void {
    // The wrapping goes in the same UPDATE that sets the end, so no ended row is left holding the
    // key. The row itself stays, and `member` still finds it.
    this.statements.endMembership.run(state, now, shareId, userId);
  }
}

type Statements = ReturnType<typeof prepareStatements>;

/**
 * `share_id` and `user_id` carry the table's name because `sharesWith` joins `share_members`,
 * which has both columns too. There, `userId` is still the share's owner and not the member.
 */
const SHARE = `shares.share_id AS shareId, shares.user_id AS userId, vault_id AS vaultId, status, generation,
  stream_id AS streamId, next_generation AS nextGeneration, next_stream_id AS nextStreamId,
  key_commitment AS keyCommitment, begun_at AS begunAt, control_version AS controlVersion, created_at AS createdAt,
  updated_at AS updatedAt`;

/**
 * The LEFT JOIN keeps members who have no sharing key now; their `newestKeyVersion` is null. If
 * the member row says version 2 and `sharing_keys` says 3, the wrapping was made for an older key.
 * The join with `accounts` is an inner one, so a member without an account isn't found.
 */
const MEMBERS = `SELECT share_id AS shareId, user_id AS userId, role, state, wrapping,
  share_members.key_version AS keyVersion, share_members.fingerprint, joined_at AS joinedAt, ended_at AS endedAt, email,
  sharing_keys.key_version AS newestKeyVersion
  FROM share_members JOIN accounts USING (user_id) LEFT JOIN sharing_keys USING (user_id)`;

function prepareStatements(database: RecordsDatabase) {
  return {
    share: database.prepare<[string], StoredShare>(`SELECT ${SHARE} FROM shares WHERE share_id = ?`),
    addShare: database.prepare<[StoredShare]>(
      `INSERT INTO shares (share_id, user_id, vault_id, status, generation, stream_id, next_generation, next_stream_id,
        key_commitment, begun_at, control_version, created_at, updated_at) VALUES (@shareId, @userId, @vaultId, @status,
        @generation, @streamId, @nextGeneration, @nextStreamId, @keyCommitment, @begunAt, @controlVersion, @createdAt,
        @updatedAt)`,
    ),
    removeShare: ["shares", "share_roots", "share_members"].map((table) =>
      database.prepare<[string]>(`DELETE FROM ${table} WHERE share_id = ?`),
    ),
    sharesOwnedBy: database.prepare<[string], StoredShare>(`SELECT ${SHARE} FROM shares WHERE user_id = ?`),
    allShares: database.prepare<[], string>("SELECT share_id FROM shares").pluck(),
    sharesWith: database.prepare<[string, string, number], StoredShare>(
      `SELECT ${SHARE} FROM share_members JOIN shares USING (share_id)
        WHERE share_members.user_id = ? AND share_members.share_id > ? AND ended_at IS NULL
        ORDER BY share_members.share_id LIMIT ?`,
    ),
    sharesRotatingSince: database.prepare<[number], StoredShare>(`SELECT ${SHARE} FROM shares WHERE begun_at <= ?`),
    setKeyState: database.prepare<[StoredKeyState & { readonly shareId: string }]>(
      `UPDATE shares SET status = @status, generation = @generation, stream_id = @streamId,
        next_generation = @nextGeneration, next_stream_id = @nextStreamId, key_commitment = @keyCommitment,
        begun_at = @begunAt WHERE share_id = @shareId`,
    ),
    liftAllGenerations: database.prepare<[number, number]>(
      "UPDATE shares SET next_generation = max(next_generation + ?, ?)",
    ),
    countChange: database.prepare<[number, string]>(
      "UPDATE shares SET control_version = control_version + 1, updated_at = ? WHERE share_id = ?",
    ),

    roots: database.prepare<[string], StoredRoot>(
      "SELECT root_id AS rootId, metadata, is_removed AS isRemoved FROM share_roots WHERE share_id = ?",
    ),
    putRoot: database.prepare<[string, string, string]>(
      "INSERT OR REPLACE INTO share_roots (share_id, root_id, metadata) VALUES (?, ?, ?)",
    ),
    markRootRemoved: database.prepare<[string, string]>(
      "UPDATE share_roots SET is_removed = 1 WHERE share_id = ? AND root_id = ?",
    ),
    forgetRemovedRoots: database.prepare<[string]>("DELETE FROM share_roots WHERE share_id = ? AND is_removed = 1"),

    member: database.prepare<[string, string], KnownMember>(`${MEMBERS} WHERE share_id = ? AND user_id = ?`),
    members: database.prepare<[string], KnownMember>(
      `${MEMBERS} WHERE share_id = ? AND ended_at IS NULL ORDER BY joined_at, user_id`,
    ),
    putMember: database.prepare<[StoredMember]>(
      `INSERT OR REPLACE INTO share_members (share_id, user_id, role, state, wrapping, key_version, fingerprint,
        joined_at, ended_at) VALUES (@shareId, @userId, @role, @state, @wrapping, @keyVersion, @fingerprint, @joinedAt,
        @endedAt)`,
    ),
    setMemberKey: database.prepare<[StoredMemberKey]>(
      `UPDATE share_members SET wrapping = @wrapping, key_version = @keyVersion, fingerprint = @fingerprint
        WHERE share_id = @shareId AND user_id = @userId`,
    ),
    setRole: database.prepare<[string, string, string]>(
      "UPDATE share_members SET role = ? WHERE share_id = ? AND user_id = ?",
    ),
    endMembership: database.prepare<[string, number, string, string]>(
      "UPDATE share_members SET state = ?, ended_at = ?, wrapping = NULL WHERE share_id = ? AND user_id = ?",
    ),
  };
}
