import { SET_BACK_LIFT } from "../../shared/account/revision-names";
import type { RecordsDatabase } from "./database";

/** One version of what lies at an address: a path of a vault, or a file of a share. */
export interface StoredRevision {
  readonly clock: number;
  readonly revId: string;
  readonly address: string;
  readonly parentRevId: string | null;
  readonly mergeParentRevId: string | null;
  /** A deletion has neither a content nor a blob. */
  readonly contentId: number | null;
  readonly blobHash: string | null;
  readonly meta: string;
  /** The device that sent it. */
  readonly author: string;
  readonly createdAt: number;
}

export interface NewRevision extends Omit<StoredRevision, "clock" | "revId" | "contentId"> {
  /** New sealed bytes, or what another head has. */
  readonly content: Uint8Array | { readonly contentId: number } | null;
  readonly repeatHash: Uint8Array;
}

/** A head goes, or gets something else. */
export const LEAVE_CONTENT =
  "UPDATE contents SET heads = heads - 1, unused_since = iif(heads = 1, ?, NULL) WHERE content_id = ?";
export const LEAVE_BLOB =
  "UPDATE blobs SET heads = heads - 1, unused_since = iif(heads = 1, ?, NULL) WHERE stream_id = ? AND hash = ?";

/** What every revision takes besides its content at least, so that no number of small ones is free. */
export const REVISION_BYTES = 1024;
/** The same in the records. Its address stands there twice. */
export const BYTES_OF_REVISION = `max(${REVISION_BYTES}, 2 * octet_length(address) + octet_length(meta))`;

function bytesOfRevision({ address, meta }: Pick<StoredRevision, "address" | "meta">): number {
  return Math.max(REVISION_BYTES, 2 * Buffer.byteLength(address) + Buffer.byteLength(meta));
}

/** No stream gets as many revisions in a millisecond: clocks that go on from here come after all that were ever given. */
export function clockAt(now: number): number {
  return now * 1000;
}

const COLUMNS = `clock, rev_id AS revId, revisions.address, parent_rev_id AS parentRevId, merge_parent_rev_id AS mergeParentRevId,
  content_id AS contentId, blob_hash AS blobHash, meta, author, created_at AS createdAt`;

/**
 * Streams of revisions and what they hold. A stream has one order, and one newest revision at each address, its head.
 * What belongs together is written in one `transaction`.
 */
export class StreamRecords {
  private readonly statements: Statements;

  constructor(private readonly database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  /** Writes all or nothing. It is on the disk when this returns. */
  transaction<Result>(work: () => Result): Result {
    return this.database.transaction(work).immediate();
  }

  /** One more stream, which takes its owner's room. */
  createStream(userId: string): number {
    return Number(this.statements.createStream.run(userId).lastInsertRowid);
  }

  /** Nobody has the stream any more. What it holds is taken away by and by. */
  disown(stream: number): void {
    this.statements.disown.run(stream);
  }

  /** Whose room a stream takes; null for one that nobody has any more. */
  accountOf(stream: number): string | null {
    return this.statements.accountOf.get(stream) ?? null;
  }

  head(stream: number, address: string): StoredRevision | undefined {
    return this.statements.head.get(stream, address);
  }

  revision(stream: number, clock: number): StoredRevision | undefined {
    return this.statements.revision.get(stream, clock);
  }

  newest(stream: number): StoredRevision | undefined {
    return this.statements.newest.get(stream);
  }

  /** The revision that was made of the same request, if there is one. */
  repeated(stream: number, repeatHash: Uint8Array): StoredRevision | undefined {
    return this.statements.repeated.get(stream, repeatHash);
  }

  /** The clocks of heads after `clock`, in their order. */
  headClocks(stream: number, clock: number, limit: number): readonly number[] {
    return this.statements.headClocks.all(stream, clock, limit);
  }

  countHeads(stream: number, afterClock: number): number {
    return this.statements.countHeads.get(stream, afterClock) ?? 0;
  }

  /** Addresses after `after` at which something lies, in their order. */
  livePaths(stream: number, after: string, limit: number): readonly string[] {
    return this.statements.livePaths.all(stream, after, limit);
  }

  /**
   * Adds a revision, which becomes the head in place of `replaced`. Its id is made of its clock, which comes after all
   * others of the stream.
   */
  append(
    stream: number,
    { content, repeatHash, ...revision }: NewRevision,
    replaced: StoredRevision | undefined,
    revIdAt: (clock: number) => string,
  ): StoredRevision {
    const { address, parentRevId, mergeParentRevId, blobHash, meta, author, createdAt } = revision;
    const newBytes = content instanceof Uint8Array ? content.length : 0;
    const clock = this.statements.nextClock.get(bytesOfRevision(revision) + newBytes, stream);
    if (clock === undefined) throw new Error("There is no such stream.");
    const revId = revIdAt(clock);
    const contentId = this.takeContent(stream, content);
    this.statements.addRevision.run(
      stream,
      clock,
      revId,
      address,
      parentRevId,
      mergeParentRevId,
      contentId,
      blobHash,
      meta,
      author,
      createdAt,
      repeatHash,
    );
    this.statements.setHead.run(stream, address, clock);
    if (blobHash !== null) this.statements.takeBlob.run(stream, blobHash);
    // Last, for what moves was taken up at its new place by now.
    if (replaced && replaced.contentId !== null) this.statements.leaveContent.run(createdAt, replaced.contentId);
    if (replaced && replaced.blobHash !== null) this.statements.leaveBlob.run(createdAt, stream, replaced.blobHash);
    return { ...revision, clock, revId, contentId };
  }

  content(contentId: number): Buffer | undefined {
    return this.statements.content.get(contentId);
  }

  /** The size of a blob whose file is on the disk. */
  blobSize(stream: number, hash: string): number | undefined {
    return this.statements.blobSize.get(stream, hash);
  }

  /**
   * Makes a blob known whose file is on the disk. Nothing has it yet. The stream may have gone while it came, and then
   * nothing ever will.
   */
  addBlob(stream: number, hash: string, size: number, now: number): void {
    if (this.statements.addBlob.run(hash, size, now, stream).changes > 0) this.statements.addBytes.run(size, stream);
  }

  /**
   * What all streams of the stream's owner take. One that a share is to have with its next key replaces the present one,
   * and only one of them counts: an account that is full must still be able to keep out whoever has left, and nobody's
   * notes are refused while a large folder gets a new key.
   */
  usedBytes(stream: number): number {
    return this.statements.usedBytes.get(stream, stream) ?? 0;
  }

  /** Whether the stream belongs to an account that nobody has confirmed yet. */
  awaitsConfirmation(stream: number): boolean {
    return this.statements.awaitsConfirmation.get(stream) !== undefined;
  }

  /** What all such accounts take together, and what somebody has left behind: they could do that again and again. */
  unconfirmedBytes(): number {
    return this.statements.unconfirmedBytes.get() ?? 0;
  }

  /** Whether a share is to have the stream with its next key. */
  isNext(stream: number): boolean {
    return this.statements.isNext.get(stream) !== undefined;
  }

  private takeContent(stream: number, content: NewRevision["content"]): number | null {
    if (content === null) return null;
    if (content instanceof Uint8Array) return Number(this.statements.addContent.run(stream, content).lastInsertRowid);
    this.statements.takeContent.run(content.contentId);
    return content.contentId;
  }

  clock(stream: number): { readonly clock: number; readonly liftedAt: number | null } | undefined {
    return this.statements.clock.get(stream);
  }

  /** The records were set back. What was stored after the copy was made has clocks that must not come again. */
  liftAllClocks(now: number): void {
    this.statements.liftAllClocks.run(SET_BACK_LIFT, clockAt(now));
  }

  allBlobs(): readonly { readonly stream: number; readonly hash: string }[] {
    return this.statements.allBlobs.all();
  }

  /** The file of a blob is gone, and takes no room any more. */
  forgetBlob(stream: number, hash: string): void {
    this.statements.addBytes.run(-(this.blobSize(stream, hash) ?? 0), stream);
    this.statements.forgetBlob.run(stream, hash);
  }

  /** Lets all further revisions come after `clock`. */
  liftClock(stream: number, clock: number, now: number): void {
    this.statements.liftClock.run(clock, now, stream);
  }
}

type Statements = ReturnType<typeof prepareStatements>;

function prepareStatements(database: RecordsDatabase) {
  return {
    createStream: database.prepare<[string]>("INSERT INTO streams (user_id) VALUES (?)"),
    disown: database.prepare<[number]>("UPDATE streams SET user_id = NULL WHERE stream_id = ?"),
    accountOf: database.prepare<[number], string | null>("SELECT user_id FROM streams WHERE stream_id = ?").pluck(),
    head: database.prepare<[number, string], StoredRevision>(
      `SELECT ${COLUMNS} FROM heads JOIN revisions USING (stream_id, clock)
        WHERE stream_id = ? AND heads.address = ?`,
    ),
    revision: database.prepare<[number, number], StoredRevision>(
      `SELECT ${COLUMNS} FROM revisions WHERE stream_id = ? AND clock = ?`,
    ),
    newest: database.prepare<[number], StoredRevision>(
      `SELECT ${COLUMNS} FROM revisions WHERE stream_id = ? ORDER BY clock DESC LIMIT 1`,
    ),
    repeated: database.prepare<[number, Uint8Array], StoredRevision>(
      `SELECT ${COLUMNS} FROM revisions WHERE stream_id = ? AND repeat_hash = ?`,
    ),
    headClocks: database
      .prepare<[number, number, number], number>(
        "SELECT clock FROM heads WHERE stream_id = ? AND clock > ? ORDER BY clock LIMIT ?",
      )
      .pluck(),
    countHeads: database
      .prepare<[number, number], number>("SELECT count(*) FROM heads WHERE stream_id = ? AND clock > ?")
      .pluck(),
    livePaths: database
      .prepare<[number, string, number], string>(
        `SELECT heads.address FROM heads JOIN revisions USING (stream_id, clock)
          WHERE stream_id = ? AND heads.address > ? AND (content_id IS NOT NULL OR blob_hash IS NOT NULL)
          ORDER BY heads.address LIMIT ?`,
      )
      .pluck(),
    nextClock: database
      .prepare<[number, number], number>(
        "UPDATE streams SET clock = clock + 1, used_bytes = used_bytes + ? WHERE stream_id = ? RETURNING clock",
      )
      .pluck(),
    addRevision: database.prepare<unknown[]>(
      `INSERT INTO revisions (stream_id, clock, rev_id, address, parent_rev_id, merge_parent_rev_id, content_id,
        blob_hash, meta, author, created_at, repeat_hash) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ),
    setHead: database.prepare<[number, string, number]>(
      `INSERT INTO heads (stream_id, address, clock) VALUES (?, ?, ?)
        ON CONFLICT DO UPDATE SET clock = excluded.clock, revisions = revisions + 1`,
    ),
    takeContent: database.prepare<[number]>(
      "UPDATE contents SET heads = heads + 1, unused_since = NULL WHERE content_id = ?",
    ),
    leaveContent: database.prepare<[number, number]>(LEAVE_CONTENT),
    takeBlob: database.prepare<[number, string]>(
      "UPDATE blobs SET heads = heads + 1, unused_since = NULL, was_used = 1 WHERE stream_id = ? AND hash = ?",
    ),
    leaveBlob: database.prepare<[number, number, string]>(LEAVE_BLOB),
    addContent: database.prepare<[number, Uint8Array]>(
      "INSERT INTO contents (stream_id, heads, bytes) VALUES (?, 1, ?)",
    ),
    content: database.prepare<[number], Buffer>("SELECT bytes FROM contents WHERE content_id = ?").pluck(),
    blobSize: database
      .prepare<[number, string], number>("SELECT size FROM blobs WHERE stream_id = ? AND hash = ?")
      .pluck(),
    addBlob: database.prepare<[string, number, number, number]>(
      `INSERT OR IGNORE INTO blobs (stream_id, hash, size, heads, unused_since, was_used)
        SELECT stream_id, ?, ?, 0, ?, 0 FROM streams WHERE stream_id = ?`,
    ),
    addBytes: database.prepare<[number, number]>("UPDATE streams SET used_bytes = used_bytes + ? WHERE stream_id = ?"),
    usedBytes: database
      .prepare<[number, number], number>(
        `SELECT sum(used_bytes) FROM streams AS own WHERE user_id = (SELECT user_id FROM streams WHERE stream_id = ?)
          AND NOT EXISTS (SELECT 1 FROM shares WHERE user_id = own.user_id AND next_stream_id IS NOT NULL
            AND own.stream_id = iif(next_stream_id = ?, stream_id, next_stream_id))`,
      )
      .pluck(),
    awaitsConfirmation: database
      .prepare<[number], number>(
        "SELECT 1 FROM streams JOIN accounts USING (user_id) WHERE stream_id = ? AND awaits_confirmation = 1",
      )
      .pluck(),
    unconfirmedBytes: database
      .prepare<[], number>(
        `SELECT (SELECT ifnull(sum(used_bytes), 0) FROM streams WHERE user_id IS NULL) + ifnull(sum(used_bytes), 0)
          FROM accounts JOIN streams USING (user_id) WHERE awaits_confirmation = 1`,
      )
      .pluck(),
    isNext: database.prepare<[number], number>("SELECT 1 FROM shares WHERE next_stream_id = ?").pluck(),
    clock: database.prepare<[number], { clock: number; liftedAt: number | null }>(
      "SELECT clock, lifted_at AS liftedAt FROM streams WHERE stream_id = ?",
    ),
    liftAllClocks: database.prepare<[number, number]>("UPDATE streams SET clock = max(clock + ?, ?)"),
    allBlobs: database.prepare<[], { stream: number; hash: string }>("SELECT stream_id AS stream, hash FROM blobs"),
    forgetBlob: database.prepare<[number, string]>("DELETE FROM blobs WHERE stream_id = ? AND hash = ?"),
    liftClock: database.prepare<[number, number, number]>(
      "UPDATE streams SET clock = max(clock, ?), lifted_at = ? WHERE stream_id = ?",
    ),
  };
}
