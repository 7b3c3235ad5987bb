import { createHash } from "node:crypto";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { clockOfRevision, REVISION_ID_RANDOM_LENGTH, revisionId } from "../../shared/account/revision-names";
import { randomText, type World } from "../ports";
import type { NewRevision, StoredRevision, StreamRecords } from "../records/stream-records";

export interface PutRequest {
  readonly address: string;
  /** The head that it replaces, as its author knows it. */
  readonly baseRevId: string | null;
  readonly mergeParentRevId: string | null;
  readonly clientSeq: number;
  /** A deletion has neither content nor blob. */
  readonly content: Uint8Array | null;
  /** The content goes after that of the head. */
  readonly isUpdate?: boolean;
  readonly blobHash: string | null;
  readonly meta: string;
  readonly author: string;
}

export interface MoveRequest {
  readonly fromAddress: string;
  readonly toAddress: string;
  readonly fromBaseRevId: string;
  readonly toBaseRevId: string | null;
  readonly clientSeq: number;
  readonly meta: string;
  readonly metaOfDeletion: string;
  readonly author: string;
}

export type Refusal =
  /** Another revision is the head. Undefined when there is nothing to move. */
  | { readonly status: "conflict"; readonly address: string; readonly current: StoredRevision | undefined }
  | { readonly status: "blob-missing" }
  | { readonly status: "full" };

interface Stored {
  readonly status: "stored";
  /** The same request came before. Nothing was stored now, and this is what was stored then. */
  readonly isRepeated: boolean;
}

export type PutResult = (Stored & { readonly revision: StoredRevision }) | Refusal;

export type MoveResult = (Stored & { readonly to: StoredRevision; readonly from: StoredRevision }) | Refusal;

/** Blobs are files of their own. What was deleted within the records leaves no room for them. */
export type StoragePlace = "records" | "blobs";

/**
 * What room the account of a stream and the disk have for so many bytes more. With little, people still move and
 * delete.
 */
export type RoomFor = (stream: number, bytes: number, place?: StoragePlace) => "enough" | "little" | "none";

export function isDeletion(revision: { readonly contentId: number | null; readonly blobHash: string | null }): boolean {
  return revision.contentId === null && revision.blobHash === null;
}

/**
 * What becomes of the revisions that clients send. A revision names the head that it replaces. If there is another
 * one, nothing is stored and that comes back, so that nobody's words are ever written over unseen. Each call belongs
 * into a transaction of the records.
 */
export class RevisionRules {
  constructor(
    private readonly records: StreamRecords,
    private readonly world: World,
    private readonly roomFor: RoomFor,
  ) {}

  put(stream: number, request: PutRequest): PutResult {
    const { address, baseRevId, blobHash, meta, author } = request;
    const repeatHash = hashOfRequest(author, address, request.clientSeq, meta);
    const head = this.records.head(stream, address);
    // An answer got lost on its way. The same request gets the same answer, whatever has happened since.
    const repeated = head && this.records.repeated(stream, repeatHash);
    if (repeated) return { status: "stored", isRepeated: true, revision: repeated };
    const content = request.isUpdate ? this.updated(head, request.content!) : request.content;
    // Whoever sent an update that fits nowhere sends the whole content next.
    if (!replaces(baseRevId, head) || content === undefined) return { status: "conflict", address, current: head };
    if (blobHash !== null && this.records.blobSize(stream, blobHash) === undefined) return { status: "blob-missing" };
    const room = this.roomFor(stream, content?.length ?? 0);
    const deletes = content === null && blobHash === null;
    if (room === "none" || (room === "little" && !deletes)) return { status: "full" };
    const { mergeParentRevId } = request;
    const revision = { address, parentRevId: baseRevId, mergeParentRevId, content, blobHash, meta, author, repeatHash };
    return { status: "stored", isRepeated: false, revision: this.append(stream, revision, head) };
  }

  /** Moves what lies at one address to another, and leaves a deletion behind. */
  move(stream: number, request: MoveRequest): MoveResult {
    const { fromAddress, toAddress, fromBaseRevId, clientSeq, meta, metaOfDeletion, author } = request;
    const toHash = hashOfRequest(author, toAddress, clientSeq, meta);
    const fromHash = hashOfRequest(author, fromAddress, clientSeq, metaOfDeletion);
    const repeatedTo = this.records.repeated(stream, toHash);
    const repeatedFrom = this.records.repeated(stream, fromHash);
    if (repeatedTo && repeatedFrom) {
      return { status: "stored", isRepeated: true, to: repeatedTo, from: repeatedFrom };
    }
    const from = this.records.head(stream, fromAddress);
    if (!from || from.revId !== fromBaseRevId || isDeletion(from)) {
      return { status: "conflict", address: fromAddress, current: from };
    }
    const to = this.records.head(stream, toAddress);
    if (!replaces(request.toBaseRevId, to)) return { status: "conflict", address: toAddress, current: to };
    if (this.roomFor(stream, 0) === "none") return { status: "full" };
    const common = { parentRevId: fromBaseRevId, mergeParentRevId: null, author };
    const { contentId, blobHash } = from;
    const content = contentId === null ? null : { contentId };
    const moved = { ...common, address: toAddress, content, blobHash, meta, repeatHash: toHash };
    const left = { ...common, address: fromAddress, content: null, blobHash: null, meta: metaOfDeletion };
    return {
      status: "stored",
      isRepeated: false,
      to: this.append(stream, moved, to),
      from: this.append(stream, { ...left, repeatHash: fromHash }, from),
    };
  }

  /** The way back from a revision, newest first, up to and with the one to stop at. */
  ancestors(stream: number, revId: string, stopAt: string | null, limit: number): readonly StoredRevision[] {
    const ancestors: StoredRevision[] = [];
    let next = this.find(stream, revId)?.parentRevId ?? null;
    while (next !== null && ancestors.length < limit) {
      const ancestor = this.find(stream, next);
      if (!ancestor) break;
      ancestors.push(ancestor);
      if (ancestor.revId === stopAt) break;
      next = ancestor.parentRevId;
    }
    return ancestors;
  }

  /** A revision that this server gave and still has. */
  find(stream: number, revId: string): StoredRevision | undefined {
    const clock = clockOfRevision(revId);
    const revision = clock === null ? undefined : this.records.revision(stream, clock);
    return revision?.revId === revId ? revision : undefined;
  }

  /** The content of a head with what comes after it. Undefined where nothing can. */
  private updated(head: StoredRevision | undefined, update: Uint8Array): Uint8Array | undefined {
    const before = head && head.contentId !== null ? this.records.content(head.contentId) : undefined;
    return before && before.length + update.length <= LONGEST_UPDATED ? Buffer.concat([before, update]) : undefined;
  }

  private append(
    stream: number,
    revision: Omit<NewRevision, "createdAt">,
    replaced: StoredRevision | undefined,
  ): StoredRevision {
    const random = randomText(this.world, (REVISION_ID_RANDOM_LENGTH * 6) / 8);
    const createdAt = this.world.now();
    return this.records.append(stream, { ...revision, createdAt }, replaced, (clock) => revisionId(clock, random));
  }
}

/** All of it has to fit into a frame, as base64. */
const LONGEST_UPDATED = (ACCOUNT_LIMITS.maxInlineContentLength / 4) * 3;

/**
 * An address without a head takes any base: the server may have lost what it had there. A deletion is a head like any
 * other, and whoever didn't know of it learns of it first.
 */
function replaces(baseRevId: string | null, head: StoredRevision | undefined): boolean {
  return head === undefined || head.revId === baseRevId;
}

function hashOfRequest(author: string, address: string, clientSeq: number, meta: string): Uint8Array {
  const request = JSON.stringify([author, address, clientSeq, meta]);
  return createHash("sha256").update(request).digest().subarray(0, 16);
}
