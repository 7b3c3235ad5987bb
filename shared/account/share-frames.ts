/*
 * Defines the frames that client and server exchange about a shared folder, and checks them at run
 * time. A client subscribes and is accepted or rejected; then come the pages of catching up, a
 * status, and live revisions. Requests carry a `clientSeq`, which their answers repeat along with
 * the file's address. Each interface has a check made of the shared groups `address`, `scope`,
 * `request` and `write`, and two tables sort these checks by `type`, one for each direction.
 * `encodeClientFrame` asks `isShareClientFrame` before it lets a frame out.
 */
import { SHARE_CAPABILITIES } from "./capabilities";
import {
  base64UpTo,
  type Check,
  exactly,
  type FrameChecks,
  isFlag,
  isFrameOf,
  isPositive,
  isSha256,
  isText,
  isWhole,
  listOf,
  oneOf,
  optional,
  orNull,
  textUpTo,
} from "./checks";
import { ACCOUNT_LIMITS } from "./limits";
import { isShareCursor, isShareId, type ShareKeyState, type ShareRole } from "./share-records";

/*
 * The frames of a shared folder, which have no members but these. Not even names are readable: a file's address is a
 * token made of its id. Content is sealed with its address, so that a moved file is put anew.
 */

export interface ShareFileAddress {
  readonly shareSpaceId: string;
  readonly rootScopeId: string;
  readonly pathToken: string;
}

/** What a frame is about, with the generation of the key that sealed it. */
export interface ShareFileScope extends ShareFileAddress {
  /**
   * Has to be the same in a frame and in a revision that it carries; see `isOfShare`.
   */
  readonly keyGeneration: number;
}

/**
 * The base of frames about the folder as a whole. `ShareSyncRejected` and
 * `ShareKeyGenerationMismatch` don't build on it, since they have no single generation to name.
 */
interface ShareScope {
  readonly shareSpaceId: string;
  readonly keyGeneration: number;
}

/**
 * Has no `type`, because it never travels alone: pages, news, heads and conflicts carry it.
 */
export interface ShareFileRevision extends ShareFileScope {
  readonly revId: string;
  /**
   * Null when there is no revision before it. Then `mergeParentRevId` must be null, too.
   */
  readonly parentRevId: string | null;
  /**
   * The second parent of a merge, null for an ordinary revision.
   */
  readonly mergeParentRevId: string | null;
  /** Neither this nor `blobRef` for a deletion, else one of them. */
  readonly encryptedContent: string | null;
  /**
   * Names sealed bytes that are fetched separately, through a `ShareBlobDownloadRequest`.
   */
  readonly blobRef: string | null;
  readonly encryptedMeta: string;
  readonly deleted: boolean;
  /**
   * The server's count, not a time. On a page of catching up it can't be higher than the clock of
   * the page.
   */
  readonly serverClock: number;
  readonly createdAt: number;
  /** As the server knows its author. */
  readonly authorRole?: "owner" | "editor";
}

/**
 * Tells the server which revision of a file the client has already.
 */
export interface ShareKnownHead extends ShareFileAddress {
  readonly revId: string;
}

export interface ShareSyncSubscribe extends ShareScope {
  readonly type: "share-file-sync-subscribe";
  /**
   * The session is shown inside the frame, as a text of at most 1024 characters.
   */
  readonly accountSessionToken: string;
  readonly deviceId: string;
  readonly capabilities: readonly string[];
  /** Empty with a cursor. */
  readonly knownHeads: readonly ShareKnownHead[];
  /**
   * Left out on a first connection. Later it is the `nextCursor` of a stored page, or the id of a
   * live revision.
   */
  readonly resumeCursor?: string;
}

interface ShareRequest extends ShareFileScope {
  /**
   * Chosen by the client and repeated in the answer, by which the two are matched when several
   * requests are under way.
   */
  readonly clientSeq: number;
}

interface ShareWrite extends ShareRequest {
  /**
   * The revision on which the write builds, null if the client knows of none. A write that doesn't
   * fit the server's state is answered with a conflict that brings the current revision.
   */
  readonly baseRevId: string | null;
  readonly mergeParentRevId: string | null;
  /**
   * Needed for deletions as well, since they share this base.
   */
  readonly encryptedMeta: string;
}

/**
 * For content that fits into the frame: 1,048,576 characters of base64, which hold 768 KiB.
 * Anything larger goes the way of `ShareBlobPut`.
 */
export interface ShareRevisionPut extends ShareWrite {
  readonly type: "share-file-revision-put";
  readonly encryptedContent: string;
}

/**
 * The last of three steps: ask with `ShareBlobUploadRequest`, send the bytes to the `uploadUrl` of
 * the answer, then put the `blobRef` that came with it. A put before the bytes have arrived has
 * nothing to refer to, for which there is the code "blob-missing".
 */
export interface ShareBlobPut extends ShareWrite {
  readonly type: "share-file-blob-put";
  readonly blobRef: string;
}

export interface ShareRevisionDelete extends ShareWrite {
  readonly type: "share-file-revision-delete";
}

/** Always answered with the code "unsupported". */
export interface ShareRevisionRename {
  readonly type: "share-file-revision-rename";
  readonly from: ShareFileAddress;
  readonly to: ShareFileAddress;
  /**
   * One generation for both addresses, which must lie in the same shared folder.
   */
  readonly keyGeneration: number;
  /**
   * Never null, unlike `toBaseRevId`: what is to be moved has to exist, while the target may be
   * new.
   */
  readonly fromBaseRevId: string;
  readonly toBaseRevId: string | null;
  readonly clientSeq: number;
  readonly encryptedMeta: string;
  readonly encryptedMetaDelete: string;
}

/**
 * Names the folder twice, in its scope and in the address. The answer is a `ShareHead`, which has
 * room for one file.
 */
export interface ShareHeadsGet extends ShareScope {
  readonly type: "share-file-heads-get";
  readonly clientSeq: number;
  /** One. */
  readonly addresses: readonly ShareFileAddress[];
}

export interface ShareBlobUploadRequest extends ShareRequest {
  readonly type: "share-file-blob-upload-request";
  readonly encryptedMeta: string;
  /**
   * Counts the sealed bytes, not the plain ones: from 1 to 268,435,456.
   */
  readonly ciphertextSize: number;
  /**
   * The SHA-256 of the sealed bytes, the same kind of hash with which `shareBlobRef` ends a
   * reference.
   */
  readonly ciphertextHash: string;
}

/**
 * Asks by revision and reference together, and the answer repeats both.
 */
export interface ShareBlobDownloadRequest extends ShareRequest {
  readonly type: "share-file-blob-download-request";
  readonly revId: string;
  readonly blobRef: string;
}

/** Who is at work on what, for the others to see. */
export interface SharePresence extends ShareScope {
  /**
   * The same frame goes in both directions, so it is in both unions and one check serves both
   * tables.
   */
  readonly type: "share-file-presence";
  readonly rootScopeId: string;
  /**
   * At most 1024 characters of base64, which is 768 bytes once decoded.
   */
  readonly encryptedPresence: string;
}

export type ShareClientFrame =
  | ShareSyncSubscribe
  | ShareRevisionPut
  | ShareBlobPut
  | ShareRevisionDelete
  | ShareRevisionRename
  | ShareHeadsGet
  | ShareBlobUploadRequest
  | ShareBlobDownloadRequest
  | SharePresence;

export interface ShareSyncAccepted extends ShareScope {
  readonly type: "share-file-sync-accepted";
  readonly capability: string;
  readonly serverClock: number;
  readonly resumeCursor?: string;
}

/**
 * Has no generation of a key, as the subscription never came about.
 */
export interface ShareSyncRejected {
  readonly type: "share-file-sync-rejected";
  readonly shareSpaceId: string;
  readonly reason: "rate-limited" | "membership-ended" | "unsupported-capability";
  /**
   * Its check takes a list of exactly one, the first of `SHARE_CAPABILITIES`.
   */
  readonly supportedCapabilities: readonly string[];
  /** A number when it is worth another try. */
  readonly retryAfterMs: number | null;
}

/** Pages come one after another, unasked. Live revisions start after the one that is `done`. */
export interface ShareSyncCatchUp extends ShareScope {
  readonly type: "share-file-sync-catch-up";
  readonly revisions: readonly ShareFileRevision[];
  /**
   * The `resumeCursor` of a later connection that is to go on after this page. It is the id of a revision, so that the
   * id of any live revision serves as well, once all before it are stored.
   */
  readonly nextCursor: string | null;
  /**
   * While this is false, `nextCursor` can't be null, so that a connection which breaks off between
   * two pages can be resumed.
   */
  readonly done: boolean;
  readonly serverClock: number;
}

/**
 * A live revision, with no `clientSeq` because it answers no request.
 */
export interface ShareRevisionNews extends ShareScope {
  readonly type: "share-file-revision";
  readonly revision: ShareFileRevision;
}

export interface ShareHead extends ShareRequest {
  readonly type: "share-file-head";
  /**
   * Null when the file has no revision. One that is there must have the very address of the frame.
   */
  readonly revision: ShareFileRevision | null;
}

export interface ShareRevisionAck extends ShareRequest {
  readonly type: "share-file-revision-ack";
  /**
   * The id of the revision that the write became. The write itself carries none, so the client
   * learns it here.
   */
  readonly revId: string;
}

export interface ShareRevisionConflict extends ShareRequest {
  readonly type: "share-file-revision-conflict";
  /**
   * Never null, unlike in `ShareHead`: there is no conflict without a revision to conflict with.
   */
  readonly current: ShareFileRevision;
}

export interface ShareBlobUpload extends ShareRequest {
  readonly type: "share-file-blob-upload";
  readonly blobRef: string;
  readonly uploadUrl: string;
  /**
   * A span and not a point in time, so the clocks of server and client needn't agree.
   */
  readonly expiresInMs: number;
}

export interface ShareBlobDownload extends ShareRequest {
  readonly type: "share-file-blob-download";
  readonly revId: string;
  readonly blobRef: string;
  readonly downloadUrl: string;
  /**
   * Lets the client know before the download how many sealed bytes to expect.
   */
  readonly ciphertextSize: number;
  readonly expiresInMs: number;
}

/** Comes after the last page, and whenever one of its members has changed. */
export interface ShareSyncStatus extends ShareScope {
  readonly type: "share-file-sync-status";
  /**
   * Taken from `ShareKeyState`, but the check in `SERVER_FRAMES` lists the values by hand: a new
   * status has to be added there as well.
   */
  readonly keyStatus: ShareKeyState["status"];
  readonly role: ShareRole;
}

/** How answers name the request that they belong to. */
export const SHARE_OPERATIONS = [
  "put",
  "delete",
  "blob-put",
  "rename",
  "head-get",
  "blob-upload",
  "blob-download",
] as const;
/**
 * Follows from the list, which the checks use, too, so a new operation is added in one place.
 */
export type ShareOperation = (typeof SHARE_OPERATIONS)[number];

export const SHARE_ERROR_CODES = [
  "forbidden",
  "unknown-root",
  "stale-head",
  "blob-missing",
  "storage-full",
  "unsupported",
] as const;

export interface ShareError extends ShareScope {
  readonly type: "share-file-error";
  readonly operation: ShareOperation;
  /**
   * Null for an error that can't be tied to one request. `ShareRateLimited` always names its
   * request.
   */
  readonly clientSeq: number | null;
  readonly code: (typeof SHARE_ERROR_CODES)[number];
}

export interface ShareRateLimited extends ShareScope {
  readonly type: "share-file-rate-limited";
  readonly operation: ShareOperation;
  readonly clientSeq: number;
  readonly retryAfterMs: number;
}

export interface ShareKeyGenerationMismatch {
  readonly type: "share-file-key-generation-mismatch";
  readonly shareSpaceId: string;
  /**
   * The one frame that can also be about subscribing, which has no `clientSeq`. That is why
   * "subscribe" is added here and isn't among `SHARE_OPERATIONS`.
   */
  readonly operation: ShareOperation | "subscribe";
  /** Null for "subscribe". */
  readonly clientSeq: number | null;
  readonly requestedKeyGeneration: number;
  /**
   * The generation that the server holds to be current. It always differs from the requested one,
   * or the frame would be refused as senseless.
   */
  readonly activeKeyGeneration: number;
}

export type ShareServerFrame =
  | ShareSyncAccepted
  | ShareSyncRejected
  | ShareSyncCatchUp
  | ShareRevisionNews
  | ShareHead
  | ShareRevisionAck
  | ShareRevisionConflict
  | ShareBlobUpload
  | ShareBlobDownload
  | ShareSyncStatus
  | ShareError
  | ShareRateLimited
  | ShareKeyGenerationMismatch
  | SharePresence;

const isMeta = base64UpTo(ACCOUNT_LIMITS.maxShareMetaLength);
const isContent = base64UpTo(ACCOUNT_LIMITS.maxShareContentLength);
const isField = textUpTo(ACCOUNT_LIMITS.maxSubscribeFieldLength);
/**
 * Serves for waits and for the life of addresses alike. The bound is inclusive, and
 * `LIFETIMES.blobGrant` lies exactly on it: 3,600,000 passes and 3,600,001 doesn't. A longer grant
 * would need a higher `maxShareDelayMs`, or clients would refuse the frame.
 */
const isDelay = (value: unknown) => isWhole(value) && value <= ACCOUNT_LIMITS.maxShareDelayMs;
const isCiphertextSize = (value: unknown) => isPositive(value) && value <= ACCOUNT_LIMITS.maxShareBlobBytes;
/**
 * The scheme is tested apart, because `URL.canParse` alone would also take such as `data:` or
 * `file:`.
 */
const isGrantUrl = (value: unknown) => isText(value) && /^https?:\/\//.test(value) && URL.canParse(value);

const address = { shareSpaceId: isShareId, rootScopeId: isShareId, pathToken: isShareId };
/**
 * `type` is only checked to be a text here. Which type it is gets decided by the table in which
 * the check stands, so whoever calls an exported check directly must have looked at the type
 * before.
 */
const scope = { type: isText, shareSpaceId: isShareId, keyGeneration: isPositive };
/**
 * Both groups bring `shareSpaceId` with the same check, so the order of the spreads doesn't
 * matter.
 */
const request = { ...scope, ...address, clientSeq: isWhole };
const write = {
  ...request,
  baseRevId: orNull(isShareId),
  mergeParentRevId: orNull(isShareId),
  encryptedMeta: isMeta,
};

const isAddress = exactly<ShareFileAddress>(address);

/**
 * Compares all three parts, as a `pathToken` names a file only within its root and folder.
 */
export function isSameShareAddress(a: ShareFileAddress, b: ShareFileAddress): boolean {
  return a.shareSpaceId === b.shareSpaceId && a.rootScopeId === b.rootScopeId && a.pathToken === b.pathToken;
}

/** A merge has two parents, and they differ. */
function areParents(parent: string | null, mergeParent: string | null): boolean {
  // Without a merge parent any parent will do, even null. With one, `("a", "b")` passes, while
  // `(null, "b")` and `("a", "a")` don't.
  return mergeParent === null || (parent !== null && parent !== mergeParent);
}

/**
 * The same rule for writes, where the first parent is called `baseRevId`.
 */
const hasParents = ({ baseRevId, mergeParentRevId }: ShareWrite) => areParents(baseRevId, mergeParentRevId);

/**
 * Beyond the members, a revision can't be its own parent, and its content must fit `deleted`. The
 * sum counts the places that hold content: an inline note gives 1 + 0 and a blob 0 + 1, both right
 * for a living file; a deletion needs 0 + 0. Content and blob together give 2, which is refused
 * either way.
 */
export const isShareFileRevision: Check<ShareFileRevision> = exactly<ShareFileRevision>(
  {
    ...address,
    keyGeneration: isPositive,
    revId: isShareId,
    parentRevId: orNull(isShareId),
    mergeParentRevId: orNull(isShareId),
    encryptedContent: orNull(isContent),
    blobRef: orNull(isShareCursor),
    encryptedMeta: isMeta,
    deleted: isFlag,
    serverClock: isWhole,
    createdAt: isWhole,
    authorRole: optional(oneOf("owner", "editor")),
  },
  ({ revId, parentRevId, mergeParentRevId, encryptedContent, blobRef, deleted }) =>
    areParents(parentRevId, mergeParentRevId) &&
    revId !== parentRevId &&
    revId !== mergeParentRevId &&
    Number(encryptedContent !== null) + Number(blobRef !== null) === (deleted ? 0 : 1),
);

export const isShareFileRevisionPut = exactly<ShareRevisionPut>({ ...write, encryptedContent: isContent }, hasParents);
export const isShareFileBlobPut = exactly<ShareBlobPut>({ ...write, blobRef: isShareCursor }, hasParents);
/**
 * Takes `write` as it is: a deletion has no member for content.
 */
export const isShareFileRevisionDelete = exactly<ShareRevisionDelete>(write, hasParents);
/**
 * Both addresses must be in one folder and differ in root or token. A rename is checked in full
 * although it is always refused, so that its answer can name a valid `clientSeq`.
 */
export const isShareFileRevisionRename = exactly<ShareRevisionRename>(
  {
    type: isText,
    from: isAddress,
    to: isAddress,
    keyGeneration: isPositive,
    fromBaseRevId: isShareId,
    toBaseRevId: orNull(isShareId),
    clientSeq: isWhole,
    encryptedMeta: isMeta,
    encryptedMetaDelete: isMeta,
  },
  ({ from, to }) => from.shareSpaceId === to.shareSpaceId && !isSameShareAddress(from, to),
);

const isPresence = exactly<SharePresence>({
  ...scope,
  rootScopeId: isShareId,
  encryptedPresence: base64UpTo(ACCOUNT_LIMITS.maxPresenceLength),
});

/**
 * Sorted by `type`: a new frame needs its interface, a place in the union and an entry here.
 * `listOf` sets only the upper bound, which is why asking for heads tests the length again, so
 * that an empty list is refused.
 */
const CLIENT_FRAMES: FrameChecks<ShareClientFrame> = {
  "share-file-sync-subscribe": exactly<ShareSyncSubscribe>({
    ...scope,
    accountSessionToken: isField,
    deviceId: isField,
    capabilities: listOf(textUpTo(ACCOUNT_LIMITS.maxCapabilityLength), ACCOUNT_LIMITS.maxCapabilities),
    knownHeads: listOf(exactly<ShareKnownHead>({ ...address, revId: isShareId }), ACCOUNT_LIMITS.maxKnownHeads),
    resumeCursor: optional(isShareCursor),
  }),
  "share-file-revision-put": isShareFileRevisionPut,
  "share-file-blob-put": isShareFileBlobPut,
  "share-file-revision-delete": isShareFileRevisionDelete,
  "share-file-revision-rename": isShareFileRevisionRename,
  "share-file-heads-get": exactly<ShareHeadsGet>(
    { ...scope, clientSeq: isWhole, addresses: listOf(isAddress, 1) },
    ({ addresses }) => addresses.length === 1,
  ),
  "share-file-blob-upload-request": exactly<ShareBlobUploadRequest>({
    ...request,
    encryptedMeta: isMeta,
    ciphertextSize: isCiphertextSize,
    ciphertextHash: isSha256,
  }),
  "share-file-blob-download-request": exactly<ShareBlobDownloadRequest>({
    ...request,
    revId: isShareId,
    blobRef: isShareCursor,
  }),
  "share-file-presence": isPresence,
};

/**
 * The generation must match exactly: a frame of generation 3 can't carry a revision sealed under
 * 2. After a change of key, old revisions can't simply be passed on under the new number.
 */
function isOfShare(frame: ShareScope, revision: ShareFileRevision): boolean {
  return revision.shareSpaceId === frame.shareSpaceId && revision.keyGeneration === frame.keyGeneration;
}

/**
 * For answers about one file. It keeps a client from storing a revision under another file's
 * address.
 */
function isOfFile(frame: ShareFileScope, revision: ShareFileRevision): boolean {
  return isOfShare(frame, revision) && isSameShareAddress(frame, revision);
}

/**
 * Many entries also compare members with each other. A rejection has a delay exactly when its
 * reason is "rate-limited". A page at clock 40 fails as a whole if one of its revisions has clock
 * 41, since later catching up would rest on a wrong clock. A mismatch lacks a `clientSeq` exactly
 * when it is about "subscribe".
 */
const SERVER_FRAMES: FrameChecks<ShareServerFrame> = {
  "share-file-sync-accepted": exactly<ShareSyncAccepted>({
    ...scope,
    capability: isText,
    serverClock: isWhole,
    resumeCursor: optional(isShareCursor),
  }),
  "share-file-sync-rejected": exactly<ShareSyncRejected>(
    {
      type: isText,
      shareSpaceId: isShareId,
      reason: oneOf("rate-limited", "membership-ended", "unsupported-capability"),
      supportedCapabilities: listOf(oneOf(SHARE_CAPABILITIES[0]), 1),
      retryAfterMs: orNull(isDelay),
    },
    ({ reason, supportedCapabilities, retryAfterMs }) =>
      supportedCapabilities.length === 1 && (retryAfterMs !== null) === (reason === "rate-limited"),
  ),
  "share-file-sync-catch-up": exactly<ShareSyncCatchUp>(
    {
      ...scope,
      revisions: listOf(isShareFileRevision, ACCOUNT_LIMITS.maxShareCatchUpRevisions),
      nextCursor: orNull(isShareCursor),
      done: isFlag,
      serverClock: isWhole,
    },
    (page) =>
      (page.done || page.nextCursor !== null) &&
      page.revisions.every((revision) => isOfShare(page, revision) && revision.serverClock <= page.serverClock),
  ),
  "share-file-revision": exactly<ShareRevisionNews>({ ...scope, revision: isShareFileRevision }, (news) =>
    isOfShare(news, news.revision),
  ),
  "share-file-head": exactly<ShareHead>(
    { ...request, revision: orNull(isShareFileRevision) },
    (head) => head.revision === null || isOfFile(head, head.revision),
  ),
  "share-file-revision-ack": exactly<ShareRevisionAck>({ ...request, revId: isShareId }),
  "share-file-revision-conflict": exactly<ShareRevisionConflict>(
    { ...request, current: isShareFileRevision },
    (conflict) => isOfFile(conflict, conflict.current),
  ),
  "share-file-blob-upload": exactly<ShareBlobUpload>({
    ...request,
    blobRef: isShareCursor,
    uploadUrl: isGrantUrl,
    expiresInMs: isDelay,
  }),
  "share-file-blob-download": exactly<ShareBlobDownload>({
    ...request,
    revId: isShareId,
    blobRef: isShareCursor,
    downloadUrl: isGrantUrl,
    ciphertextSize: isCiphertextSize,
    expiresInMs: isDelay,
  }),
  "share-file-sync-status": exactly<ShareSyncStatus>({
    ...scope,
    keyStatus: oneOf("active", "rotation-required", "rotating"),
    role: oneOf("owner", "editor", "viewer"),
  }),
  "share-file-error": exactly<ShareError>({
    ...scope,
    operation: oneOf(...SHARE_OPERATIONS),
    clientSeq: orNull(isWhole),
    code: oneOf(...SHARE_ERROR_CODES),
  }),
  "share-file-rate-limited": exactly<ShareRateLimited>({
    ...scope,
    operation: oneOf(...SHARE_OPERATIONS),
    clientSeq: isWhole,
    retryAfterMs: isDelay,
  }),
  "share-file-key-generation-mismatch": exactly<ShareKeyGenerationMismatch>(
    {
      type: isText,
      shareSpaceId: isShareId,
      operation: oneOf("subscribe", ...SHARE_OPERATIONS),
      clientSeq: orNull(isWhole),
      requestedKeyGeneration: isPositive,
      activeKeyGeneration: isPositive,
    },
    ({ operation, clientSeq, requestedKeyGeneration, activeKeyGeneration }) =>
      (clientSeq === null) === (operation === "subscribe") && requestedKeyGeneration !== activeKeyGeneration,
  ),
  "share-file-presence": isPresence,
};

/**
 * What a client may send. It says nothing about the size of the message, which `encodeClientFrame`
 * measures first.
 */
export function isShareClientFrame(value: unknown): value is ShareClientFrame {
  return isFrameOf(CLIENT_FRAMES, value);
}

/**
 * What a client may receive. Once it returns true, the value can be told apart by `type`, and the
 * rules between members hold as well.
 */
export function isShareServerMessage(value: unknown): value is ShareServerFrame {
  return isFrameOf(SERVER_FRAMES, value);
}
