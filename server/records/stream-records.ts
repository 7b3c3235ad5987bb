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

export interface NewRevision extends Omit<StoredRevision, "clock" | "revId"> {
  readonly repeatHash: Uint8Array;
}

/** What every revision takes besides its content, so that no number of small ones is free. */
const REVISION_BYTES = 1024;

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

  head(stream: number, address: string): StoredRevision | undefined {
    return this.statements.head.get(stream, address);
  }

  revision(stream: number, clock: number): StoredRevision | undefined {
    return this.statements.revision.get(stream, clock);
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

  /**
   * Adds a revision, which becomes the head in place of `replaced`. Its id is made of its clock, which comes after all
   * others of the stream.
   */
  append(
    stream: number,
    revision: NewRevision,
    replaced: StoredRevision | undefined,
    revIdAt: (clock: number) => string,
  ): StoredRevision {
    const { address, parentRevId, mergeParentRevId, contentId, blobHash, meta, author, createdAt, repeatHash } =
      revision;
    const clock = this.statements.nextClock.get(REVISION_BYTES, stream);
    if (clock === undefined) throw new Error("There is no such stream.");
    const revId = revIdAt(clock);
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
    // What moves is taken up at its new place before the old one lets go of it.
    if (contentId !== null) this.statements.takeContent.run(contentId);
    if (blobHash !== null) this.statements.takeBlob.run(stream, blobHash);
    if (replaced && replaced.contentId !== null) this.statements.leaveContent.run(createdAt, replaced.contentId);
    if (replaced && replaced.blobHash !== null) this.statements.leaveBlob.run(createdAt, stream, replaced.blobHash);
    return { clock, revId, address, parentRevId, mergeParentRevId, contentId, blobHash, meta, author, createdAt };
  }

  /** Sealed bytes for a revision that comes in the same transaction. */
  addContent(stream: number, bytes: Uint8Array): number {
    this.statements.addBytes.run(bytes.length, stream);
    return Number(this.statements.addContent.run(stream, bytes).lastInsertRowid);
  }

  content(contentId: number): Buffer | undefined {
    return this.statements.content.get(contentId);
  }

  contentSize(contentId: number): number | undefined {
    return this.statements.contentSize.get(contentId);
  }

  /** The size of a blob whose file is on the disk. */
  blobSize(stream: number, hash: string): number | undefined {
    return this.statements.blobSize.get(stream, hash);
  }

  /** Makes a blob known whose file is on the disk. Nothing has it yet. */
  addBlob(stream: number, hash: string, size: number, now: number): void {
    if (this.statements.addBlob.run(stream, hash, size, now).changes > 0) this.statements.addBytes.run(size, stream);
  }

  /** What all streams of the stream's owner take. */
  usedBytes(stream: number): number {
    return this.statements.usedBytes.get(stream) ?? 0;
  }

  clock(stream: number): { readonly clock: number; readonly liftedAt: number | null } | undefined {
    return this.statements.clock.get(stream);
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
    head: database.prepare<[number, string], StoredRevision>(
      `SELECT ${COLUMNS} FROM heads JOIN revisions USING (stream_id, clock)
        WHERE stream_id = ? AND heads.address = ?`,
    ),
    revision: database.prepare<[number, number], StoredRevision>(
      `SELECT ${COLUMNS} FROM revisions WHERE stream_id = ? AND clock = ?`,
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
      "INSERT OR REPLACE INTO heads (stream_id, address, clock) VALUES (?, ?, ?)",
    ),
    takeContent: database.prepare<[number]>(
      "UPDATE contents SET heads = heads + 1, unused_since = NULL WHERE content_id = ?",
    ),
    leaveContent: database.prepare<[number, number]>(
      "UPDATE contents SET heads = heads - 1, unused_since = iif(heads = 1, ?, NULL) WHERE content_id = ?",
    ),
    takeBlob: database.prepare<[number, string]>(
      "UPDATE blobs SET heads = heads + 1, unused_since = NULL WHERE stream_id = ? AND hash = ?",
    ),
    leaveBlob: database.prepare<[number, number, string]>(
      "UPDATE blobs SET heads = heads - 1, unused_since = iif(heads = 1, ?, NULL) WHERE stream_id = ? AND hash = ?",
    ),
    addContent: database.prepare<[number, Uint8Array]>(
      "INSERT INTO contents (stream_id, heads, bytes) VALUES (?, 0, ?)",
    ),
    content: database.prepare<[number], Buffer>("SELECT bytes FROM contents WHERE content_id = ?").pluck(),
    contentSize: database.prepare<[number], number>("SELECT length(bytes) FROM contents WHERE content_id = ?").pluck(),
    blobSize: database
      .prepare<[number, string], number>("SELECT size FROM blobs WHERE stream_id = ? AND hash = ?")
      .pluck(),
    addBlob: database.prepare<[number, string, number, number]>(
      "INSERT OR IGNORE INTO blobs (stream_id, hash, size, heads, unused_since) VALUES (?, ?, ?, 0, ?)",
    ),
    addBytes: database.prepare<[number, number]>("UPDATE streams SET used_bytes = used_bytes + ? WHERE stream_id = ?"),
    usedBytes: database
      .prepare<[number], number>(
        "SELECT sum(used_bytes) FROM streams WHERE user_id = (SELECT user_id FROM streams WHERE stream_id = ?)",
      )
      .pluck(),
    clock: database.prepare<[number], { clock: number; liftedAt: number | null }>(
      "SELECT clock, lifted_at AS liftedAt FROM streams WHERE stream_id = ?",
    ),
    liftClock: database.prepare<[number, number, number]>(
      "UPDATE streams SET clock = max(clock, ?), lifted_at = ? WHERE stream_id = ?",
    ),
  };
}
