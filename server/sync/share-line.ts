/*
 * Serves one device on one generation of a share, from the acceptance through the missing pages to
 * live news. `start` sends the acceptance and the first page; each page fetches its successor once
 * it has left, and the last one makes the line live. `receive` sorts what comes in: presence goes
 * to the hub, questions are answered directly, and writes wait in the shared queue, whose results
 * are acknowledged and then published to the other lines through `tell`. The hub replaces the
 * access under way, so decisions read it when they are made.
 */
import { SHARE_CAPABILITIES } from "../../shared/account/capabilities";
import type { SocketCloseReason } from "../../shared/account/codes";
import { ACCOUNT_LIMITS, LIFETIMES } from "../../shared/account/limits";
import { hashOfShareBlob, shareBlobRef } from "../../shared/account/revision-names";
import {
  isShareClientFrame,
  type ShareBlobDownloadRequest,
  type ShareBlobUploadRequest,
  type ShareClientFrame,
  type ShareError,
  type ShareFileRevision,
  type ShareFileScope,
  type ShareHeadsGet,
  type ShareOperation,
  type SharePresence,
  type ShareRateLimited,
  type ShareServerFrame,
  type ShareSyncSubscribe,
} from "../../shared/account/share-frames";
import type { ShareKeyState, ShareRole } from "../../shared/account/share-records";
import type { Caller } from "../accounts/accounts";
import { CatchUp } from "../streams/catch-up";
import type { PutRequest, Refusal } from "../streams/revision-rules";
import type { LineContext } from "./line-context";
import type { Line, Peer } from "./peer";
import {
  rootIn,
  type ShareScope,
  type ShareWriteFrame,
  shareAuthor,
  shareSizeInFrame,
  streamAddress,
  toSharePutRequest,
  toShareRevision,
  WRITE_OPERATIONS,
} from "./share-frames";

/** What the share lets a line do. It changes under way. */
export interface ShareAccess {
  readonly role: ShareRole;
  readonly keyStatus: ShareKeyState["status"];
  /** Whether new revisions may come into the line's stream. While the key rotates, only the next one takes any. */
  readonly isWritable: boolean;
  readonly roots: ReadonlySet<string>;
}

/** A generation of a share, for one who is in it. */
export interface OpenedShare extends ShareScope {
  /**
   * The number under which records, rules and room are asked. It stays the same as long as the
   * line lives.
   */
  readonly stream: number;
  readonly caller: Caller;
}

/** All lines together. */
export interface ShareHub {
  readonly context: LineContext;
  /** How long somebody has to wait before the next revision, in milliseconds. */
  waitBeforeWrite(from: ShareLine): number;
  waitBeforePresence(from: ShareLine): number;
  /** Tells the other lines of the same generation. */
  publish(from: ShareLine, news: ShareServerFrame): void;
  /**
   * `leave` calls this without checking whether it did so before, so forgetting a line twice must
   * do no harm.
   */
  forget(line: ShareLine): void;
}

/** How long a rotation takes at least. */
const ROTATION_RETRY_MS = 5000;

type ShareRequestFrame = Exclude<ShareClientFrame, ShareSyncSubscribe | SharePresence>;

/**
 * The key type takes in each request that isn't a write, so a new kind of frame doesn't compile
 * until it has its operation here.
 */
const QUESTIONS: Readonly<Record<Exclude<ShareRequestFrame, ShareWriteFrame>["type"], ShareOperation>> = {
  "share-file-revision-rename": "rename",
  "share-file-heads-get": "head-get",
  "share-file-blob-upload-request": "blob-upload",
  "share-file-blob-download-request": "blob-download",
};

type FileRequest = Pick<ShareFileScope, "rootScopeId" | "pathToken"> & { readonly clientSeq: number };

/**
 * One device at work on one generation of a share. It gets what it lacks page by page, then how things stand with the
 * key, and from then on whatever others store. What the client is to keep to is checked here once more: others rely on
 * it.
 */
export class ShareLine implements Line {
  private readonly context: LineContext;
  private readonly catchUp: CatchUp;
  /**
   * Spread into outgoing frames. Spreading `share` instead would send the stream's number and the
   * caller along.
   */
  private readonly scope: ShareScope;
  private readonly deviceId: string;
  private readonly wantsPresence: boolean;
  /**
   * Goes from reading to live to ended, or straight to ended. News and changes of status are sent
   * only while live.
   */
  private state: "reading" | "live" | "ended" = "reading";

  constructor(
    private readonly hub: ShareHub,
    private readonly peer: Peer<ShareServerFrame>,
    readonly share: OpenedShare,
    private access: ShareAccess,
    { deviceId, capabilities, knownHeads, resumeCursor }: ShareSyncSubscribe,
  ) {
    this.context = hub.context;
    const { shareSpaceId, keyGeneration } = share;
    this.scope = { shareSpaceId, keyGeneration };
    this.deviceId = deviceId;
    // Capabilities are picked by their position in the list, so its order matters: the first is
    // the one accepted in `start`, the third asks for presence.
    this.wantsPresence = capabilities.includes(SHARE_CAPABILITIES[2]);
    this.catchUp = new CatchUp(share.stream, this.context);
    if (resumeCursor !== undefined) this.catchUp.resume(resumeCursor);
    // Heads become a map from address to revision, such as "r1/abc" to "v7". If a device names the
    // same file twice, the later head counts.
    this.catchUp.takeKnown(Object.fromEntries(knownHeads.map((head) => [streamAddress(head), head.revId])));
  }

  get caller(): Caller {
    return this.share.caller;
  }

  /**
   * `OpenLines` files the line under this number and looks there again to remove it, so it must
   * not change in between.
   */
  get stream(): number {
    return this.share.stream;
  }

  get isOpen(): boolean {
    return this.state !== "ended";
  }

  /**
   * To be called once: a second call would set two chains of pages going over the same `catchUp`.
   */
  start(): void {
    const serverClock = this.serverClock();
    const capability = SHARE_CAPABILITIES[0];
    this.peer.send({ type: "share-file-sync-accepted", ...this.scope, capability, serverClock });
    this.readNextPage();
  }

  /**
   * Takes a value of any shape. What isn't a valid frame, belongs to another share or subscribes
   * again ends the line, whereas a wrong key generation only gets an answer.
   */
  receive(frame: unknown): void {
    if (!this.isOpen) return;
    if (!isShareClientFrame(frame) || shareOf(frame) !== this.scope.shareSpaceId) this.end("bad_request");
    else if (frame.type === "share-file-sync-subscribe") this.end("bad_request");
    else if (frame.type === "share-file-presence") this.showPresence(frame);
    else this.answer(frame);
  }

  /** News for a device that has everything before it. One that hasn't finds it among what it still gets. */
  tell(news: ShareServerFrame): void {
    if (this.state !== "live" || (news.type === "share-file-presence" && !this.wantsPresence)) return;
    this.peer.send(news);
  }

  /** The share isn't what it was. */
  update(access: ShareAccess): void {
    // The old values have to be taken before the access is replaced. A change of roots or of
    // `isWritable` alone counts from now on but sends no status; a line still reading gets its
    // status after the last page.
    const { role, keyStatus } = this.access;
    this.access = access;
    if (this.state === "live" && (access.role !== role || access.keyStatus !== keyStatus)) this.sendStatus();
  }

  /** With each status, the owner's device looks whom it can invite. */
  remindOwner(): void {
    if (this.state === "live" && this.access.role === "owner") this.sendStatus();
  }

  end(reason: SocketCloseReason): void {
    if (!this.isOpen) return;
    // Leaving comes first, so that if closing the peer leads back here, the line is already ended
    // and nothing happens twice.
    this.leave();
    this.peer.close(reason);
  }

  /**
   * Leaves the peer as it is. Page steps that are still under way see the state and send nothing
   * more.
   */
  leave(): void {
    this.state = "ended";
    this.hub.forget(this);
  }

  private readNextPage(): void {
    this.context.turns.through(this.pageSteps(), () => this.end("server_error"));
  }

  /**
   * Reads one page in steps, with others getting turns in between. The access or the state may
   * therefore change halfway, which is why both are looked at afresh.
   */
  private *pageSteps(): Generator<void, void> {
    const { changes, isLast } = yield* this.catchUp.next<ShareFileRevision>({
      maxRevisions: ACCOUNT_LIMITS.maxShareCatchUpRevisions,
      maxBytes: ACCOUNT_LIMITS.maxCatchUpPageBytes,
      render: (revision) => {
        // Revisions under a root that isn't shared now are left out of the page.
        if (!this.access.roots.has(rootIn(revision.address))) return null;
        const change = toShareRevision(this.context.records, this.scope, revision);
        // With 4000 characters of content, 200 of meta and a path token of 40, this counts 1024 +
        // 4000 + 200 + 240 = 5464 bytes.
        return { change, bytes: shareSizeInFrame(change) };
      },
    });
    // The line may have ended while the page was being read.
    if (!this.isOpen) return;
    const page = { revisions: changes, nextCursor: this.catchUp.cursor, done: isLast, serverClock: this.serverClock() };
    // The next page is read only after this one has left, so a slow device has no more than one
    // page waiting in memory. The line can end in the meantime, hence the second look.
    const sent = isLast ? undefined : () => this.isOpen && this.readNextPage();
    this.peer.send({ type: "share-file-sync-catch-up", ...this.scope, ...page }, sent);
    if (!isLast) return;
    // Nobody had a turn since the last look at the heads, so that nothing falls in between.
    this.state = "live";
    this.sendStatus();
  }

  private answer(frame: ShareRequestFrame): void {
    const operation = operationOf(frame);
    const { keyGeneration, clientSeq } = frame;
    const { shareSpaceId, keyGeneration: activeKeyGeneration } = this.scope;
    // If the line is on generation 3 and the frame says 4, the answer has 4 as requested and 3 as
    // active, and the line stays open. Active means this line's generation, which for an owner
    // during a rotation can be the next one.
    if (keyGeneration !== activeKeyGeneration) {
      const generations = { requestedKeyGeneration: keyGeneration, activeKeyGeneration };
      const type = "share-file-key-generation-mismatch";
      this.peer.send({ type, shareSpaceId, operation, clientSeq, ...generations });
    } else if (isWrite(frame)) this.write(frame);
    else {
      // What came before is answered before.
      this.context.writes.flush();
      this.peer.send(this.answerTo(frame));
    }
  }

  /**
   * There is no default case, so that a new kind of question is a compile error until it is
   * answered.
   */
  private answerTo(frame: Exclude<ShareRequestFrame, ShareWriteFrame>): ShareServerFrame {
    switch (frame.type) {
      case "share-file-revision-rename":
        return this.refusal("rename", frame.clientSeq, "unsupported");
      case "share-file-heads-get":
        return this.headOf(frame);
      case "share-file-blob-upload-request":
        return this.offerUpload(frame);
      case "share-file-blob-download-request":
        return this.offerDownload(frame);
    }
  }

  /**
   * The wait is looked at before the request, so a guest beyond the allowance is told to wait even
   * when the blob reference is wrong. The request is null only for a blob put whose reference
   * isn't of this share.
   */
  private write(frame: ShareWriteFrame): void {
    const operation = WRITE_OPERATIONS[frame.type];
    const { clientSeq } = frame;
    const request = toSharePutRequest(frame, shareAuthor(this.access.role, this.caller.userId, this.deviceId));
    const wait = this.waitBeforeWrite();
    if (wait > 0) this.peer.send(this.delay(operation, clientSeq, wait));
    else if (!request) this.peer.send(this.refusal(operation, clientSeq, "blob-missing"));
    else {
      // The size is that of the decoded content, so deletions and blob puts count as 0. The frame
      // is kept by the closures until the queue gets to it.
      this.context.writes.add({
        line: this,
        size: request.content?.length ?? 0,
        store: () => this.store(frame, request),
        refuse: () => this.peer.send(this.refusal(operation, clientSeq, "storage-full")),
      });
    }
  }

  /** What the owner shares may be as much as it likes. */
  private waitBeforeWrite(): number {
    return this.access.role === "owner" ? 0 : this.hub.waitBeforeWrite(this);
  }

  /** Gives what is to be said once the revision is on the disk. */
  private store(frame: ShareWriteFrame, request: PutRequest): () => void {
    // What the share lets its members do may have changed since the frame came.
    const objection = this.objectionTo(WRITE_OPERATIONS[frame.type], frame);
    // Refusals are also handed back as a function rather than sent here, so that the queue decides
    // when each answer goes out.
    if (objection) return () => this.peer.send(objection);
    const result = this.context.rules.put(this.stream, request);
    if (result.status !== "stored") return () => this.peer.send(this.refusalOf(frame, result));
    const { revision, isRepeated } = result;
    return () => {
      this.peer.send({ type: "share-file-revision-ack", ...this.fileOf(frame), revId: revision.revId });
      // A put that was sent again gets its acknowledgement again, but the others aren't told a
      // second time.
      if (isRepeated) return;
      // What a device has made itself isn't among what it still gets.
      if (this.state !== "live") this.catchUp.takeOwn(revision);
      // The text from the frame is used again, which saves reading and encoding the content. For
      // other writes it must be null and not undefined, since undefined would make
      // `toShareRevision` read the records.
      const content = frame.type === "share-file-revision-put" ? frame.encryptedContent : null;
      const news = toShareRevision(this.context.records, this.scope, revision, content);
      this.hub.publish(this, { type: "share-file-revision", ...this.scope, revision: news });
    };
  }

  /** Why this member can't write here now; undefined when they can. */
  private objectionTo(
    operation: ShareOperation,
    { rootScopeId, clientSeq }: FileRequest,
  ): ShareError | ShareRateLimited | undefined {
    const { role, roots, isWritable } = this.access;
    if (role === "viewer") return this.refusal(operation, clientSeq, "forbidden");
    if (!roots.has(rootScopeId)) return this.refusal(operation, clientSeq, "unknown-root");
    // A rotation passes, so the device is told to come back in 5000 ms instead of getting an
    // error.
    if (!isWritable) return this.delay(operation, clientSeq, ROTATION_RETRY_MS);
    return undefined;
  }

  /**
   * A conflict carries the current revision, so the device needs no further question to see what
   * it collided with. Of the other refusals, "full" becomes "storage-full" and the rest
   * "blob-missing".
   */
  private refusalOf(frame: ShareWriteFrame, refusal: Refusal): ShareServerFrame {
    if (refusal.status !== "conflict") {
      const code = refusal.status === "full" ? "storage-full" : "blob-missing";
      return this.refusal(WRITE_OPERATIONS[frame.type], frame.clientSeq, code);
    }
    const current = toShareRevision(this.context.records, this.scope, refusal.current!);
    return { type: "share-file-revision-conflict", ...this.fileOf(frame), current };
  }

  /**
   * Only the root is checked, so viewers may ask too. A file without a head is answered with a
   * null revision, not with an error.
   */
  private headOf({ clientSeq, addresses }: ShareHeadsGet): ShareServerFrame {
    const file = { ...addresses[0]!, clientSeq };
    if (!this.access.roots.has(file.rootScopeId)) return this.refusal("head-get", clientSeq, "unknown-root");
    const head = this.context.records.head(this.stream, streamAddress(file));
    const revision = head ? toShareRevision(this.context.records, this.scope, head) : null;
    return { type: "share-file-head", ...this.fileOf(file), revision };
  }

  /**
   * Passes the same objections as a put. A guest's allowance is asked here and once more for the
   * put that later names the blob.
   */
  private offerUpload(frame: ShareBlobUploadRequest): ShareServerFrame {
    const { ciphertextHash: hash, ciphertextSize: size, clientSeq } = frame;
    const { stream, caller, context } = this;
    const { shareSpaceId } = this.scope;
    const objection = this.objectionTo("blob-upload", frame);
    if (objection) return objection;
    const wait = this.waitBeforeWrite();
    if (wait > 0) return this.delay("blob-upload", clientSeq, wait);
    if (context.roomFor(stream, size, "blobs") !== "enough")
      return this.refusal("blob-upload", clientSeq, "storage-full");
    // The grant comes last, so that a refused request leaves none behind. It carries the size for
    // which room was just looked up.
    const uploadUrl = context.grants.grant({ kind: "upload", stream, hash, size, caller, shareSpaceId });
    const offer = { blobRef: shareBlobRef(shareSpaceId, hash), uploadUrl, expiresInMs: LIFETIMES.blobGrant };
    return { type: "share-file-blob-upload", ...this.fileOf(frame), ...offer };
  }

  private offerDownload(frame: ShareBlobDownloadRequest): ShareServerFrame {
    const { revId, blobRef, rootScopeId, clientSeq } = frame;
    const { stream, caller, context } = this;
    const { shareSpaceId } = this.scope;
    if (!this.access.roots.has(rootScopeId)) return this.refusal("blob-download", clientSeq, "unknown-root");
    const head = context.records.head(stream, streamAddress(frame));
    // With the head at v7, a request for v6 is stale. A file that has no head ends here as well,
    // because undefined equals no revision.
    if (head?.revId !== revId) return this.refusal("blob-download", clientSeq, "stale-head");
    const hash = hashOfShareBlob(shareSpaceId, blobRef);
    // The blob has to be the one of this head. Otherwise naming a current revision would be enough
    // to get a blob that belongs to a different file of the stream.
    const size = hash !== null && head.blobHash === hash ? context.records.blobSize(stream, hash) : undefined;
    // A null hash already leaves the size undefined; it is tested as well so that the compiler
    // knows the hash is a string below.
    if (hash === null || size === undefined) return this.refusal("blob-download", clientSeq, "blob-missing");
    const downloadUrl = context.grants.grant({ kind: "download", stream, hash, size, caller, shareSpaceId });
    const offer = { revId, blobRef, downloadUrl, ciphertextSize: size, expiresInMs: LIFETIMES.blobGrant };
    return { type: "share-file-blob-download", ...this.fileOf(frame), ...offer };
  }

  /** Too many notices are left out: the next one says the same. */
  private showPresence(frame: SharePresence): void {
    const isKnown = frame.keyGeneration === this.scope.keyGeneration && this.access.roots.has(frame.rootScopeId);
    // The allowance is asked only for notices that could go out, so those for another generation
    // or root don't use it up. Dropped notices get no answer.
    if (isKnown && this.hub.waitBeforePresence(this) === 0) this.hub.publish(this, frame);
  }

  private sendStatus(): void {
    const { keyStatus, role } = this.access;
    this.peer.send({ type: "share-file-sync-status", ...this.scope, keyStatus, role });
  }

  private refusal(operation: ShareOperation, clientSeq: number, code: ShareError["code"]): ShareError {
    return { type: "share-file-error", ...this.scope, operation, clientSeq, code };
  }

  private delay(operation: ShareOperation, clientSeq: number, retryAfterMs: number): ShareRateLimited {
    return { type: "share-file-rate-limited", ...this.scope, operation, clientSeq, retryAfterMs };
  }

  /**
   * Picks the fields one by one, so that an answer doesn't send the frame's content or meta back.
   */
  private fileOf({ rootScopeId, pathToken, clientSeq }: FileRequest) {
    return { ...this.scope, rootScopeId, pathToken, clientSeq };
  }

  private serverClock(): number {
    // A stream without a clock in the records counts as 0.
    return this.context.records.clock(this.stream)?.clock ?? 0;
  }
}

/** Every frame is about one share. */
function shareOf(frame: ShareClientFrame): string {
  // A rename has its addresses nested, so the share is read from the one it starts from.
  if (frame.type === "share-file-revision-rename") return frame.from.shareSpaceId;
  return frame.shareSpaceId;
}

function isWrite(frame: ShareRequestFrame): frame is ShareWriteFrame {
  // The table decides what goes through the write queue: a type entered there is a write, and
  // others are treated as questions.
  return Object.hasOwn(WRITE_OPERATIONS, frame.type);
}

function operationOf(frame: ShareRequestFrame): ShareOperation {
  return isWrite(frame) ? WRITE_OPERATIONS[frame.type] : QUESTIONS[frame.type];
}
