import { filledTextUpTo, isFlag, isPositive, isSha256, isText, isWhole, oneOf } from "../../../shared/account/checks";
import { isShareId } from "../../../shared/account/share-records";
import {
  MAX_COMPONENT_BYTES,
  MAX_PATH_BYTES,
  normalizeVaultPath,
  portableComponentProblem,
  utf8Length,
} from "../../../shared/fs/paths";
import { isPlainObject } from "../../../shared/json/values";

export type ShareCodecErrorCode =
  | "invalid-input"
  | "invalid-path"
  | "invalid-metadata"
  | "tombstone-mismatch"
  | "size-limit"
  | "compression-failed"
  | "decompression-failed"
  | "authentication-failed"
  | "generation-mismatch"
  | "token-mismatch"
  | "content-size-mismatch"
  | "content-hash-mismatch"
  | "codec-closed";

/** Why something of a shared folder can't be sealed, or isn't what a member sealed for this place. */
export class ShareCodecError extends Error {
  override readonly name = "ShareCodecError";

  constructor(
    readonly code: ShareCodecErrorCode,
    cause?: unknown,
  ) {
    super(`A shared file can't be sealed or opened: ${code}.`, cause === undefined ? undefined : { cause });
  }
}

/** Where a revision belongs. It opens nowhere else. */
export interface ShareRevisionContext {
  readonly shareSpaceId: string;
  readonly rootScopeId: string;
  readonly keyGeneration: number;
  readonly parentRevId: string | null;
  readonly mergeParentRevId: string | null;
}

/** Why a file lies in the share's trash: somebody deleted it, or it is an earlier version of another file. */
export type ShareTrashReason = "deleted" | "replaced";

/** What a revision tells the members of its file. The server can't read it. */
export interface ShareFileMetadata {
  readonly version: number;
  readonly relativePath: string;
  /** Stays with the file wherever it goes, unless it is made of its path ("p:…"). The file's address is made of it. */
  readonly fileId: string;
  readonly fileCreatedAt?: number;
  readonly createdBy?: string;
  readonly editedBy?: string;
  readonly trashedAt?: number;
  readonly trashReason?: ShareTrashReason;
  readonly contentHash: string;
  readonly originalSize: number;
  readonly compression: "gzip" | "identity";
  readonly createdAt: number;
  readonly deleted: boolean;
  readonly keyGeneration: number;
}

/** Who works on which file, for the others to see. */
export interface SharePresenceNews {
  readonly fileId: string;
  readonly editing: boolean;
  readonly at: number;
  readonly by?: string;
}

// Sealed records lie on servers for years: versions, names of members and their order stay.

const LEGACY_VERSION = 1;
export const METADATA_VERSION = 2;
const MAX_FILE_ID_LENGTH = 4200;
const MAX_MEMBER_LABEL_LENGTH = 64;
const QUOTES_LENGTH = 2;
const PATH_ID = "p:";

const BASE_KEYS = [
  "version",
  "relativePath",
  "contentHash",
  "originalSize",
  "compression",
  "createdAt",
  "deleted",
  "keyGeneration",
] as const;
const IDENTITY_KEYS = ["fileCreatedAt", "createdBy", "editedBy", "trashedAt", "trashReason"] as const;

const isFilledId = filledTextUpTo(MAX_FILE_ID_LENGTH);
/** Whoever changes, deletes or carries on a file seals its id anew: one that leaves no room for more would stay for ever. */
const isFileId = (value: unknown) =>
  isFilledId(value) && utf8Length(JSON.stringify(value)) <= MAX_FILE_ID_LENGTH + QUOTES_LENGTH;
const isMemberLabel = filledTextUpTo(MAX_MEMBER_LABEL_LENGTH);

const CHECKS: Readonly<Record<string, (value: unknown) => boolean>> = {
  version: oneOf(LEGACY_VERSION, METADATA_VERSION),
  relativePath: isText,
  fileId: isFileId,
  fileCreatedAt: isWhole,
  createdBy: isMemberLabel,
  editedBy: isMemberLabel,
  trashedAt: isWhole,
  trashReason: oneOf("deleted", "replaced"),
  contentHash: isSha256,
  originalSize: isWhole,
  compression: oneOf("gzip", "identity"),
  createdAt: isWhole,
  deleted: isFlag,
  keyGeneration: isPositive,
};

export function checkShareRevisionContext(context: ShareRevisionContext): void {
  const { shareSpaceId, rootScopeId, keyGeneration, parentRevId, mergeParentRevId } = context;
  const isParent = (value: unknown) => value === null || isShareId(value);
  const isValid =
    isShareId(shareSpaceId) &&
    isShareId(rootScopeId) &&
    isPositive(keyGeneration) &&
    isParent(parentRevId) &&
    isParent(mergeParentRevId) &&
    (mergeParentRevId === null || (parentRevId !== null && parentRevId !== mergeParentRevId));
  if (!isValid) throw new ShareCodecError("invalid-input");
}

/**
 * Lets pass what can stand below a shared folder on any device, but for names that only some systems reserve. Such a file
 * is set aside where it can't be stored.
 */
export function validateSharePath(path: unknown, allowEmpty = false): asserts path is string {
  const isValid =
    isText(path) &&
    (path === ""
      ? allowEmpty
      : path === normalizeVaultPath(path) && utf8Length(path) <= MAX_PATH_BYTES && path.split("/").every(isShareName));
  if (!isValid) throw new ShareCodecError("invalid-path");
}

function isShareName(name: string): boolean {
  const problem = portableComponentProblem(name);
  return name !== "" && utf8Length(name) <= MAX_COMPONENT_BYTES && (!problem || problem === "reserved-device-name");
}

/** The id of a file that is known by its path alone. */
export function fileIdOfPath(relativePath: string): string {
  return PATH_ID + relativePath;
}

/** The path of which a file's id is made; null for ids that stay when the file moves. */
export function pathOfFileId(fileId: string): string | null {
  if (!fileId.startsWith(PATH_ID)) return null;
  const path = fileId.slice(PATH_ID.length);
  validateSharePath(path);
  return path;
}

/** Whether what an author tells of a file is of the right form. */
export function checkIdentity(metadata: Partial<ShareFileMetadata>): void {
  const { fileId, trashedAt, trashReason } = metadata;
  const isValid =
    IDENTITY_KEYS.every((key) => metadata[key] === undefined || CHECKS[key]!(metadata[key])) &&
    (trashedAt === undefined) === (trashReason === undefined) &&
    (fileId === undefined || isFileId(fileId));
  if (!isValid) throw new ShareCodecError("invalid-input");
}

/** Reads what a member sealed. A record with members that this version doesn't know isn't believed at all. */
export function parseShareFileMetadata(bytes: Uint8Array): ShareFileMetadata {
  const value = parseRecord(bytes);
  const isCurrent = value["version"] === METADATA_VERSION;
  const keys = isCurrent
    ? [...BASE_KEYS, "fileId", ...IDENTITY_KEYS.filter((key) => Object.hasOwn(value, key))]
    : BASE_KEYS;
  const isValid =
    holdsExactly(value, keys) &&
    keys.every((key) => CHECKS[key]!(value[key])) &&
    Object.hasOwn(value, "trashedAt") === Object.hasOwn(value, "trashReason");
  if (!isValid) throw new ShareCodecError("invalid-metadata");
  const metadata = value as unknown as ShareFileMetadata;
  validateSharePath(metadata.relativePath);
  const fileId = isCurrent ? metadata.fileId : fileIdOfPath(metadata.relativePath);
  pathOfFileId(fileId);
  return inOrder({ ...metadata, fileId });
}

/** The record with its members in the order in which they are sealed. */
export function inOrder(metadata: ShareFileMetadata): ShareFileMetadata {
  const { version, relativePath, fileId } = metadata;
  const { contentHash, originalSize, compression, createdAt, deleted, keyGeneration } = metadata;
  const identity = IDENTITY_KEYS.filter((key) => metadata[key] !== undefined).map((key) => [key, metadata[key]]);
  return {
    ...{ version, relativePath, fileId },
    ...(Object.fromEntries(identity) as Partial<ShareFileMetadata>),
    ...{ contentHash, originalSize, compression, createdAt, deleted, keyGeneration },
  };
}

export function isPresenceNews(value: unknown): value is SharePresenceNews {
  if (!isPlainObject(value)) return false;
  const { fileId, editing, at, by } = value;
  const keys = ["fileId", "editing", "at", ...(by === undefined ? [] : ["by"])];
  return (
    holdsExactly(value, keys) &&
    isFileId(fileId) &&
    isFlag(editing) &&
    isWhole(at) &&
    (by === undefined || isMemberLabel(by))
  );
}

export function parseRecord(bytes: Uint8Array): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    if (isPlainObject(value)) return value;
  } catch (error) {
    throw new ShareCodecError("invalid-metadata", error);
  }
  throw new ShareCodecError("invalid-metadata");
}

function holdsExactly(value: Record<string, unknown>, keys: readonly string[]): boolean {
  return Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}
