import { clockOfRevision } from "../../shared/account/revision-names";
import type { RecordsDatabase } from "./database";
import { BYTES_OF_REVISION, LEAVE_BLOB, LEAVE_CONTENT } from "./stream-records";

/** Rows that one step is about. */
const STEP = 200;
/** Contents may be long, and the database reads each as it goes: nobody is answered meanwhile. */
const CONTENT_STEP = 10;
/** A step that has removed so much is over. */
const STEP_BYTES = 8 * 1024 * 1024;

/** How a history was followed so far, from its newest revision back. */
interface HistoryWalk {
  readonly stream: number;
  next: string | null;
  age: number;
  readonly authors: Set<string>;
}

/** Takes away what nobody needs any more, in small steps, between which others get their turns. */
export class CleanupRecords {
  private readonly statements: Statements;

  constructor(private readonly database: RecordsDatabase) {
    this.statements = prepareStatements(database);
  }

  /** Contents that no head has had since some time. */
  *removeContents(unusedSince: number): Generator<void, void> {
    const { unusedContents, removeContent, giveBytes } = this.statements;
    yield* this.whileFull(() => {
      const contents = unusedContents.all(unusedSince, CONTENT_STEP);
      for (const { id, stream, size } of contents) {
        removeContent.run(id);
        giveBytes.run(size, stream);
      }
      return contents.length;
    }, CONTENT_STEP);
  }

  /** The same of blobs. Their files go once their records are gone. */
  *removeBlobs(unusedSince: number): Generator<void, void> {
    const { unusedBlobs } = this.statements;
    yield* this.whileFull(() => this.takeBlobs(unusedBlobs.all(unusedSince, STEP)));
  }

  /** What the account of a stream has replaced before these times, in all of its streams. */
  *removeReplaced(
    stream: number,
    before: { readonly contents: number; readonly blobs: number },
  ): Generator<void, void> {
    const { streamsOfSame, replacedBlobs } = this.statements;
    for (const own of streamsOfSame.all(stream)) {
      for (let last: number | null = 0; last !== null; ) {
        const after: number = last;
        last = this.database.transaction(() => this.removeContentsAfter(own, after, before.contents)).immediate();
        yield;
      }
      yield* this.whileFull(() => this.takeBlobs(replacedBlobs.all(own, before.blobs, STEP)));
    }
  }

  /**
   * Long histories but for their last revisions, and but for the last one of each device, which answers a request that
   * comes again.
   */
  *shortenHistories(keep: number): Generator<void, void> {
    const { longHistory, countHistory } = this.statements;
    for (let history = longHistory.get(); history; history = longHistory.get()) {
      const { stream, address, revId } = history;
      const walk: HistoryWalk = { stream, next: revId, age: 0, authors: new Set() };
      yield* this.whileFull(() => this.shorten(walk, keep));
      countHistory.run(keep, stream, address);
    }
  }

  /** What lay in folders that are no longer shared, while others of the same share still are. */
  *removeUnsharedFiles(now: number): Generator<void, void> {
    const { unsharedFolders, filesIn, removeHead, leaveContent, leaveBlob } = this.statements;
    for (const { stream, root } of unsharedFolders.all()) {
      yield* this.whileFull(() => {
        // The sign after the slash is a zero.
        const files = filesIn.all(stream, `${root}/`, `${root}0`, STEP);
        for (const { address, contentId, blobHash } of files) {
          removeHead.run(stream, address);
          if (contentId !== null) leaveContent.run(now, contentId);
          if (blobHash !== null) leaveBlob.run(now, stream, blobHash);
        }
        return files.length;
      });
    }
  }

  /** Streams that are nobody's, with all they hold. */
  *removeStreams(): Generator<void, void> {
    const { nobodysStream, emptyStream, removeStream } = this.statements;
    for (let stream = nobodysStream.get(); stream !== undefined; stream = nobodysStream.get()) {
      for (const { rows, most } of emptyStream) yield* this.whileFull(() => rows.run(stream!, most).changes, most);
      removeStream.run(stream);
    }
  }

  /** Goes through some contents of a stream. Gives the last one, or null when there are no more. */
  private removeContentsAfter(stream: number, after: number, unusedSince: number): number | null {
    const { contentsAfter, removeContent, giveBytes } = this.statements;
    const contents = contentsAfter.all(stream, after, STEP);
    let removed = 0;
    for (const content of contents) {
      if (content.unusedSince === null || content.unusedSince >= unusedSince) continue;
      removeContent.run(content.id);
      giveBytes.run(content.size, stream);
      removed += content.size;
      if (removed >= STEP_BYTES) return content.id;
    }
    return contents.length < STEP ? null : contents.at(-1)!.id;
  }

  private takeBlobs(
    blobs: readonly { readonly stream: number; readonly hash: string; readonly size: number }[],
  ): number {
    const { removeBlob, giveBytes } = this.statements;
    for (const { stream, hash, size } of blobs) {
      removeBlob.run(stream, hash);
      giveBytes.run(size, stream);
    }
    return blobs.length;
  }

  /** Goes some revisions back. Gives how many there were. */
  private shorten(walk: HistoryWalk, keep: number): number {
    const { revision, removeRevision, giveBytes } = this.statements;
    let removed = 0;
    let seen = 0;
    for (; seen < STEP && walk.next !== null; seen++) {
      const clock = clockOfRevision(walk.next);
      const found = clock === null ? undefined : revision.get(walk.stream, clock);
      if (clock === null || found?.revId !== walk.next) break;
      if (walk.age >= keep && walk.authors.has(found.author)) removed += removeRevision.get(walk.stream, clock) ?? 0;
      walk.age += 1;
      walk.authors.add(found.author);
      walk.next = found.parentRevId;
    }
    giveBytes.run(removed, walk.stream);
    return seen;
  }

  /** Repeats a step, each time in a transaction of its own, until it finds less to do than it could. */
  private *whileFull(step: () => number, most = STEP): Generator<void, void> {
    while (this.database.transaction(step).immediate() === most) yield;
  }
}

type Statements = ReturnType<typeof prepareStatements>;

function prepareStatements(database: RecordsDatabase) {
  return {
    unusedContents: database.prepare<[number, number], { id: number; stream: number; size: number }>(
      `SELECT content_id AS id, stream_id AS stream, length(bytes) AS size FROM contents
        WHERE unused_since < ? LIMIT ?`,
    ),
    removeContent: database.prepare<[number]>("DELETE FROM contents WHERE content_id = ?"),
    unusedBlobs: database.prepare<[number, number], { stream: number; hash: string; size: number }>(
      "SELECT stream_id AS stream, hash, size FROM blobs WHERE unused_since < ? LIMIT ?",
    ),
    streamsOfSame: database
      .prepare<[number], number>(
        "SELECT stream_id FROM streams WHERE user_id = (SELECT user_id FROM streams WHERE stream_id = ?)",
      )
      .pluck(),
    contentsAfter: database.prepare<[number, number, number], { id: number; size: number; unusedSince: number | null }>(
      `SELECT content_id AS id, length(bytes) AS size, unused_since AS unusedSince FROM contents
        WHERE stream_id = ? AND content_id > ? ORDER BY content_id LIMIT ?`,
    ),
    replacedBlobs: database.prepare<[number, number, number], { stream: number; hash: string; size: number }>(
      `SELECT stream_id AS stream, hash, size FROM blobs
        WHERE stream_id = ? AND was_used = 1 AND unused_since < ? LIMIT ?`,
    ),
    removeBlob: database.prepare<[number, string]>("DELETE FROM blobs WHERE stream_id = ? AND hash = ?"),
    giveBytes: database.prepare<[number, number]>(
      "UPDATE streams SET used_bytes = max(0, used_bytes - ?) WHERE stream_id = ?",
    ),
    longHistory: database.prepare<[], { stream: number; address: string; revId: string }>(
      `SELECT stream_id AS stream, heads.address, rev_id AS revId FROM heads JOIN revisions USING (stream_id, clock)
        WHERE heads.revisions > 600 LIMIT 1`,
    ),
    revision: database.prepare<[number, number], { revId: string; parentRevId: string | null; author: string }>(
      "SELECT rev_id AS revId, parent_rev_id AS parentRevId, author FROM revisions WHERE stream_id = ? AND clock = ?",
    ),
    // A client may have named the head of another file as the one that it replaced.
    removeRevision: database
      .prepare<[number, number], number>(
        `DELETE FROM revisions WHERE stream_id = ? AND clock = ?
          AND NOT EXISTS (SELECT 1 FROM heads WHERE stream_id = revisions.stream_id AND clock = revisions.clock)
          RETURNING ${BYTES_OF_REVISION}`,
      )
      .pluck(),
    countHistory: database.prepare<[number, number, string]>(
      "UPDATE heads SET revisions = ? WHERE stream_id = ? AND address = ?",
    ),
    unsharedFolders: database.prepare<[], { stream: number; root: string }>(
      `SELECT stream_id AS stream, root_id AS root FROM share_roots JOIN shares USING (share_id) WHERE is_removed = 1`,
    ),
    filesIn: database.prepare<
      [number, string, string, number],
      { address: string; contentId: number | null; blobHash: string | null }
    >(
      `SELECT heads.address, content_id AS contentId, blob_hash AS blobHash
        FROM heads JOIN revisions USING (stream_id, clock)
        WHERE stream_id = ? AND heads.address > ? AND heads.address < ? LIMIT ?`,
    ),
    removeHead: database.prepare<[number, string]>("DELETE FROM heads WHERE stream_id = ? AND address = ?"),
    leaveContent: database.prepare<[number, number]>(LEAVE_CONTENT),
    leaveBlob: database.prepare<[number, number, string]>(LEAVE_BLOB),
    nobodysStream: database.prepare<[], number>("SELECT stream_id FROM streams WHERE user_id IS NULL LIMIT 1").pluck(),
    emptyStream: ["contents", "blobs", "heads", "revisions"].map((table) => ({
      rows: database.prepare<[number, number]>(`DELETE FROM ${table} WHERE stream_id = ? LIMIT ?`),
      most: table === "contents" ? CONTENT_STEP : STEP,
    })),
    removeStream: database.prepare<[number]>("DELETE FROM streams WHERE stream_id = ?"),
  };
}
