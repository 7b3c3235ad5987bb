import { isPlainObject } from "../json/values";
import {
  type Check,
  type FrameChecks,
  filledTextUpTo,
  holding,
  isFlag,
  isFrameOf,
  isId,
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
import { BLOB_ERROR_CODES, type BlobErrorCode, PUT_ERROR_CODES, type PutErrorCode } from "./codes";
import { ACCOUNT_LIMITS } from "./limits";

/*
 * The frames of a personal vault. Each is one JSON object in one message of the socket at `/sync`. All that a file
 * holds, and what is said about it, is sealed under the vault's key; the server sees its path.
 */

/** One version of one file. */
export interface FileRevision {
  readonly vaultId: string;
  readonly path: string;
  readonly revId: string;
  /** What its author replaced, exactly as the author named it. Both revisions of a move name the file's last one. */
  readonly parentRevId: string | null;
  readonly mergeParentRevId?: string | null;
  /** Neither this nor `blobRef` for a deletion, else one of them. */
  readonly encryptedContent: string | null;
  /** The content comes after the parent's. Only live revisions come so, and only to devices that know of updates. */
  readonly isUpdate?: boolean;
  readonly blobRef?: string | null;
  readonly encryptedMeta: string;
  readonly deleted: boolean;
  readonly deviceId: string;
  /** The vault's revisions have one order: each has a larger clock than all before it. */
  readonly serverClock: number;
  readonly createdAt: number;
}

export interface FileAncestor {
  readonly revId: string;
  readonly parentRevId: string | null;
  readonly encryptedMeta: string;
  readonly deleted: boolean;
}

/** Paths with the revisions that a device has. Made without a prototype, or a file named `__proto__` gets lost. */
export type KnownRevisions = Readonly<Record<string, string | null>>;

/** The first frame of a socket. It may come in several pages, each with a part of `known` and `suppressed`. */
export interface FileSyncSubscribe {
  readonly type: "file-sync-subscribe";
  readonly vaultId: string;
  /** As `vaultCredential` makes it of the vault's key, which never leaves the device. */
  readonly vaultKey: string;
  readonly deviceId: string;
  readonly capabilities: readonly string[];
  readonly catchUpPageSize?: number;
  /** Null asks for the path's newest revision, whichever it is. */
  readonly known: KnownRevisions;
  /** Revisions that this device can't take. */
  readonly suppressed: KnownRevisions;
  /** Of the last page that was applied whole. `known` and `suppressed` are empty then. */
  readonly resumeCursor?: string;
  readonly clientRunId?: string;
  readonly clientBuild?: string;
  readonly clientSurface?: string;
  readonly storageAdapter?: string;
  readonly accountSessionToken?: string;
  readonly inventoryPage?: { readonly index: number; readonly final: boolean };
}

/** Asks for the next page. */
export interface FileSyncCatchUpAck {
  readonly type: "file-sync-catch-up-ack";
  readonly vaultId: string;
  readonly catchUpId: string;
}

export interface FileRevisionPut {
  readonly type: "file-revision-put";
  readonly vaultId: string;
  readonly path: string;
  readonly baseRevId: string | null;
  readonly clientSeq: number;
  readonly encryptedContent: string | null;
  /** The server puts the content after that of the head. One that it can't put there is a conflict. */
  readonly isUpdate?: boolean;
  readonly blobRef?: string | null;
  readonly blobSize?: number;
  readonly encryptedMeta: string;
  readonly deleted: boolean;
}

/** Moves what the server has at one path to another, in one step. */
export interface FileRevisionRename {
  readonly type: "file-revision-rename";
  readonly vaultId: string;
  readonly fromPath: string;
  readonly toPath: string;
  readonly fromBaseRevId: string;
  readonly toBaseRevId: string | null;
  readonly clientSeq: number;
  readonly encryptedMeta: string;
  /** Of the deletion that stays at the old path. */
  readonly encryptedMetaDelete: string;
}

export interface FileHeadsGet {
  readonly type: "file-heads-get";
  readonly vaultId: string;
  readonly paths: readonly string[];
}

export interface FileRevisionLineageGet {
  readonly type: "file-revision-lineage-get";
  readonly vaultId: string;
  readonly requestId: string;
  readonly path: string;
  readonly headRevId: string;
  readonly stopAtRevId: string | null;
}

export interface BlobUploadRequest {
  readonly type: "blob-upload-request";
  readonly vaultId: string;
  /** The file's path. */
  readonly fileId: string;
  /** Of the sealed bytes. */
  readonly hash: string;
  readonly size: number;
}

export interface BlobDownloadRequest {
  readonly type: "blob-download-request";
  readonly vaultId: string;
  readonly fileId: string;
  readonly revId: string;
  readonly blobRef: string;
}

/** Answered at once, so that a client notices a dead line. Browsers hide the pings of the socket itself. */
export interface Ping {
  readonly type: "ping";
}

export type VaultClientFrame =
  | FileSyncSubscribe
  | FileSyncCatchUpAck
  | FileRevisionPut
  | FileRevisionRename
  | FileHeadsGet
  | FileRevisionLineageGet
  | BlobUploadRequest
  | BlobDownloadRequest
  | Ping;

/** A page of what is new to the device, oldest first. Its cursor is kept once the page is applied. */
export interface FileSyncCatchUp {
  readonly type: "file-sync-catch-up";
  readonly vaultId: string;
  readonly catchUpId: string;
  readonly revisions: readonly FileRevision[];
  /** Of all pages together, for showing progress. */
  readonly totalChanges: number;
  readonly resumeCursor: string;
}

/** The device has all there is. From here on it gets each revision as it comes, and the cursor is dropped. */
export interface FileSyncOk {
  readonly type: "file-sync-ok";
  readonly vaultId: string;
  /** Everything new, for devices that take no pages. */
  readonly changes: readonly FileRevision[];
  /** Paths whose known revisions the server lost, as after a restored backup. Their files go up again. */
  readonly missingLocal: readonly string[];
  /** What both sides can do. */
  readonly capabilities: readonly string[];
}

/** The revision is on the server's disk. */
export interface FileRevisionAck {
  readonly type: "file-revision-ack";
  readonly vaultId: string;
  readonly path: string;
  readonly clientSeq: number;
  readonly revId: string;
}

/** Nothing was stored: the path has another revision than the one that was to be replaced. */
export interface FileRevisionConflict {
  readonly type: "file-revision-conflict";
  readonly vaultId: string;
  readonly path: string;
  readonly clientSeq: number;
  /** Null when a file that was to be moved isn't there. */
  readonly current: FileRevision | null;
}

export interface FileRevisionRenameAck {
  readonly type: "file-revision-rename-ack";
  readonly vaultId: string;
  readonly clientSeq: number;
  readonly fromPath: string;
  readonly toPath: string;
  readonly fromRevId: string;
  readonly toRevId: string;
}

export interface FileHead {
  readonly type: "file-head";
  readonly vaultId: string;
  readonly path: string;
  readonly revision: FileRevision | null;
}

/** The way back from a revision, without it: newest first, up to and with the one to stop at. */
export interface FileRevisionLineage {
  readonly type: "file-revision-lineage";
  readonly vaultId: string;
  readonly requestId: string;
  readonly path: string;
  readonly headRevId: string;
  readonly ancestors: readonly FileAncestor[];
}

export interface BlobUploadResponse {
  readonly type: "blob-upload-response";
  readonly vaultId: string;
  readonly fileId: string;
  readonly uploadUrl: string;
  readonly blobRef: string;
}

export interface BlobDownloadResponse {
  readonly type: "blob-download-response";
  readonly vaultId: string;
  readonly blobRef: string;
  readonly downloadUrl: string;
}

/** What another socket put, whichever device it belongs to. */
export interface FileRevisionNews {
  readonly type: "file-revision";
  readonly vaultId: string;
  readonly revision: FileRevision;
}

export interface FileRevisionRenamed {
  readonly type: "file-revision-renamed";
  readonly vaultId: string;
  readonly toRevision: FileRevision;
  readonly fromRevision: FileRevision;
}

/** Several devices keep replacing each other's versions of the same files. */
export interface FileRewriteAdvisory {
  readonly type: "file-rewrite-advisory";
  readonly vaultId: string;
  readonly incidentId: string;
  readonly detectedAt: number;
  readonly reason: "high-rate-alternating-writers";
  readonly revisionCount: number;
  readonly uniquePathCount: number;
  readonly uniqueSourceCount: number;
}

/** A put or a move that can't be stored now. */
export interface PutError {
  readonly type: "error";
  readonly vaultId: string;
  readonly code: PutErrorCode;
  readonly message: string;
  readonly path: string;
  readonly clientSeq: number;
}

export interface BlobError {
  readonly type: "error";
  readonly vaultId: string;
  readonly code: BlobErrorCode;
  readonly message: string;
  readonly fileId: string;
  readonly blobRef: string;
}

export interface Pong {
  readonly type: "pong";
}

export type VaultServerFrame =
  | FileSyncCatchUp
  | FileSyncOk
  | FileRevisionAck
  | FileRevisionConflict
  | FileRevisionRenameAck
  | FileHead
  | FileRevisionLineage
  | BlobUploadResponse
  | BlobDownloadResponse
  | FileRevisionNews
  | FileRevisionRenamed
  | FileRewriteAdvisory
  | PutError
  | BlobError
  | Pong;

const isWireId = filledTextUpTo(ACCOUNT_LIMITS.maxWireIdLength);
const isMeta = filledTextUpTo(ACCOUNT_LIMITS.maxEncryptedMetaLength);
const isContent = filledTextUpTo(ACCOUNT_LIMITS.maxInlineContentLength);
const isBlobRef = filledTextUpTo(ACCOUNT_LIMITS.maxBlobRefLength);
const isSubscribeField = textUpTo(ACCOUNT_LIMITS.maxSubscribeFieldLength);

/**
 * Whether the server passes a path on. Looser than what a device can store: that each device decides by itself. What
 * leads out of the vault, or names one file in two ways, is refused on both sides.
 */
export function isRelayPath(value: unknown): value is string {
  return (
    isWireId(value) &&
    !/[\u0000-\u001f\u007f\\]/.test(value) &&
    value.split("/").every((part) => part !== "" && part !== "." && part !== "..")
  );
}

export const isCapabilities = listOf(textUpTo(ACCOUNT_LIMITS.maxCapabilityLength), ACCOUNT_LIMITS.maxCapabilities);

interface Content {
  readonly deleted: boolean;
  readonly encryptedContent: string | null;
  readonly isUpdate?: boolean;
  readonly blobRef?: string | null;
}

/** A deletion holds nothing, and everything else is either in the frame or in a blob. Updates are always in the frame. */
function hasOneContent({ deleted, encryptedContent, isUpdate, blobRef }: Content): boolean {
  const places = Number(encryptedContent !== null) + Number(typeof blobRef === "string");
  if (isUpdate && encryptedContent === null) return false;
  return places === (deleted ? 0 : 1);
}

export const isFileRevision: Check<FileRevision> = holding<FileRevision>(
  {
    vaultId: isText,
    path: isRelayPath,
    revId: isWireId,
    parentRevId: orNull(isWireId),
    mergeParentRevId: optional(orNull(isWireId)),
    encryptedContent: orNull(isText),
    isUpdate: optional(isFlag),
    blobRef: optional(orNull(isBlobRef)),
    encryptedMeta: isText,
    deleted: isFlag,
    deviceId: isText,
    serverClock: isWhole,
    createdAt: isWhole,
  },
  hasOneContent,
);

function isKnownRevisions(value: unknown): value is KnownRevisions {
  return isPlainObject(value) && Object.values(value).every(orNull(isWireId));
}

const CLIENT_FRAMES: FrameChecks<VaultClientFrame> = {
  "file-sync-subscribe": holding<FileSyncSubscribe>({
    type: isText,
    vaultId: isId,
    vaultKey: isSubscribeField,
    deviceId: filledTextUpTo(ACCOUNT_LIMITS.maxSubscribeFieldLength),
    capabilities: isCapabilities,
    catchUpPageSize: optional(isPositive),
    known: isKnownRevisions,
    suppressed: isKnownRevisions,
    resumeCursor: optional(isWireId),
    clientRunId: optional(isSubscribeField),
    clientBuild: optional(isSubscribeField),
    clientSurface: optional(isText),
    storageAdapter: optional(isText),
    accountSessionToken: optional(isSubscribeField),
    inventoryPage: optional(
      holding<{ index: number; final: boolean }>({
        index: (index) => isWhole(index) && index <= ACCOUNT_LIMITS.maxInventoryPageIndex,
        final: isFlag,
      }),
    ),
  }),
  "file-sync-catch-up-ack": holding<FileSyncCatchUpAck>({ type: isText, vaultId: isId, catchUpId: isWireId }),
  "file-revision-put": holding<FileRevisionPut>(
    {
      type: isText,
      vaultId: isId,
      path: isRelayPath,
      baseRevId: orNull(isWireId),
      clientSeq: isWhole,
      encryptedContent: orNull(isContent),
      isUpdate: optional(isFlag),
      blobRef: optional(orNull(isBlobRef)),
      blobSize: optional(isPositive),
      encryptedMeta: isMeta,
      deleted: isFlag,
    },
    hasOneContent,
  ),
  "file-revision-rename": holding<FileRevisionRename>(
    {
      type: isText,
      vaultId: isId,
      fromPath: isRelayPath,
      toPath: isRelayPath,
      fromBaseRevId: isWireId,
      toBaseRevId: orNull(isWireId),
      clientSeq: isWhole,
      encryptedMeta: isMeta,
      encryptedMetaDelete: isMeta,
    },
    ({ fromPath, toPath }) => fromPath !== toPath,
  ),
  "file-heads-get": holding<FileHeadsGet>(
    { type: isText, vaultId: isId, paths: listOf(isRelayPath, ACCOUNT_LIMITS.maxHeadsPerRequest) },
    ({ paths }) => paths.length > 0,
  ),
  "file-revision-lineage-get": holding<FileRevisionLineageGet>({
    type: isText,
    vaultId: isId,
    requestId: isWireId,
    path: isRelayPath,
    headRevId: isWireId,
    stopAtRevId: orNull(isWireId),
  }),
  "blob-upload-request": holding<BlobUploadRequest>({
    type: isText,
    vaultId: isId,
    fileId: isRelayPath,
    hash: isSha256,
    size: isPositive,
  }),
  "blob-download-request": holding<BlobDownloadRequest>({
    type: isText,
    vaultId: isId,
    fileId: isRelayPath,
    revId: isWireId,
    blobRef: isBlobRef,
  }),
  ping: holding<Ping>({ type: isText }),
};

const isPutError = holding<PutError>({
  type: isText,
  vaultId: isText,
  code: oneOf(...PUT_ERROR_CODES),
  message: isText,
  path: isRelayPath,
  clientSeq: isWhole,
});
const isBlobError = holding<BlobError>({
  type: isText,
  vaultId: isText,
  code: oneOf(...BLOB_ERROR_CODES),
  message: isText,
  fileId: isRelayPath,
  blobRef: isText,
});

export const isFileRevisionLineage: Check<FileRevisionLineage> = holding<FileRevisionLineage>({
  type: oneOf("file-revision-lineage"),
  vaultId: isText,
  requestId: isWireId,
  path: isRelayPath,
  headRevId: isWireId,
  ancestors: listOf(
    holding<FileAncestor>({
      revId: isWireId,
      parentRevId: orNull(isWireId),
      encryptedMeta: isText,
      deleted: isFlag,
    }),
    ACCOUNT_LIMITS.maxLineageAncestors,
  ),
});

export const isFileHeadMessage: Check<FileHead> = holding<FileHead>(
  { type: oneOf("file-head"), vaultId: isText, path: isRelayPath, revision: orNull(isFileRevision) },
  ({ vaultId, path, revision }) => revision === null || (revision.vaultId === vaultId && revision.path === path),
);

const areRevisions = listOf(isFileRevision);

function isOfVault(vaultId: string): (revision: FileRevision) => boolean {
  return (revision) => revision.vaultId === vaultId;
}

const SERVER_FRAMES: FrameChecks<VaultServerFrame> = {
  "file-sync-catch-up": holding<FileSyncCatchUp>(
    {
      type: isText,
      vaultId: isText,
      catchUpId: isWireId,
      revisions: areRevisions,
      totalChanges: isWhole,
      resumeCursor: isWireId,
    },
    ({ vaultId, revisions }) => revisions.every(isOfVault(vaultId)),
  ),
  "file-sync-ok": holding<FileSyncOk>(
    {
      type: isText,
      vaultId: isText,
      changes: areRevisions,
      missingLocal: listOf(isRelayPath),
      capabilities: isCapabilities,
    },
    ({ vaultId, changes }) => changes.every(isOfVault(vaultId)),
  ),
  "file-revision-ack": holding<FileRevisionAck>({
    type: isText,
    vaultId: isText,
    path: isRelayPath,
    clientSeq: isWhole,
    revId: isWireId,
  }),
  "file-revision-conflict": holding<FileRevisionConflict>(
    { type: isText, vaultId: isText, path: isRelayPath, clientSeq: isWhole, current: orNull(isFileRevision) },
    ({ vaultId, path, current }) => current === null || (current.vaultId === vaultId && current.path === path),
  ),
  "file-revision-rename-ack": holding<FileRevisionRenameAck>({
    type: isText,
    vaultId: isText,
    clientSeq: isWhole,
    fromPath: isRelayPath,
    toPath: isRelayPath,
    fromRevId: isWireId,
    toRevId: isWireId,
  }),
  "file-head": isFileHeadMessage,
  "file-revision-lineage": isFileRevisionLineage,
  "blob-upload-response": holding<BlobUploadResponse>({
    type: isText,
    vaultId: isText,
    fileId: isRelayPath,
    uploadUrl: isText,
    blobRef: isBlobRef,
  }),
  "blob-download-response": holding<BlobDownloadResponse>({
    type: isText,
    vaultId: isText,
    blobRef: isBlobRef,
    downloadUrl: isText,
  }),
  "file-revision": holding<FileRevisionNews>(
    { type: isText, vaultId: isText, revision: isFileRevision },
    ({ vaultId, revision }) => revision.vaultId === vaultId,
  ),
  "file-revision-renamed": holding<FileRevisionRenamed>(
    { type: isText, vaultId: isText, toRevision: isFileRevision, fromRevision: isFileRevision },
    ({ vaultId, toRevision, fromRevision }) =>
      [toRevision, fromRevision].every(isOfVault(vaultId)) && !toRevision.deleted && fromRevision.deleted,
  ),
  "file-rewrite-advisory": holding<FileRewriteAdvisory>({
    type: isText,
    vaultId: isText,
    incidentId: isText,
    detectedAt: isWhole,
    reason: oneOf("high-rate-alternating-writers"),
    revisionCount: isPositive,
    uniquePathCount: isPositive,
    uniqueSourceCount: isPositive,
  }),
  error: (value): value is PutError | BlobError => isPutError(value) || isBlobError(value),
  pong: holding<Pong>({ type: isText }),
};

export function isVaultClientFrame(value: unknown): value is VaultClientFrame {
  return isFrameOf(CLIENT_FRAMES, value);
}

export function isVaultServerFrame(value: unknown): value is VaultServerFrame {
  return isFrameOf(SERVER_FRAMES, value);
}
