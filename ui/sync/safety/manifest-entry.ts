import {
  exactly,
  holding,
  isFlag,
  isPositive,
  isSha256,
  isText,
  isWhole,
  listOf,
  oneOf,
  optional,
  orNull,
} from "../../../shared/account/checks";
import { clockOfRevision } from "../../../shared/account/revision-names";
import { fileNameOf } from "../../../shared/fs/paths";
import { type FileOrigin, isCompression } from "../../records/sync/file-payload";
import type { AcceptedVersion, ManifestEntry, ServerHead, ValueClash, ValueClashes } from "../../records/sync/manifest";
import {
  type FileOutboxEntry,
  OUTBOX_BLOCKED_REASONS,
  type OutgoingMove,
  type OutgoingPut,
} from "../../records/sync/outbox";
import { isSyncConflictRecord } from "./conflict-state";

/** A file of which nothing is known but its number. */
export function newManifestEntry(file: string): ManifestEntry {
  return {
    file,
    path: null,
    serverPath: null,
    serverRevId: null,
    baseBytesRef: null,
    baseHash: null,
    baseSize: 0,
    baseCompression: "identity",
    contentHash: null,
    size: 0,
    mtime: 0,
    noteId: null,
    lastSeenAt: 0,
    lastUploadedAt: null,
    lastAppliedRemoteAt: null,
    conflict: null,
  };
}

/** What the server has there, as far as this device knows: the next revision names it as the one that it replaces. */
export function presentRevision({ serverRevId, lost }: ManifestEntry): string | null {
  return lost?.revId === serverRevId ? lost!.present : serverRevId;
}

/** The same file, as if the server had never had it. */
export function neverSent(entry: ManifestEntry): ManifestEntry {
  const { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression } = newManifestEntry(entry.file);
  const nothing: AcceptedVersion = { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression };
  return { ...entry, ...nothing, staysAt: undefined, mayBeLost: undefined };
}

/** Some programs give a file another name with each save. */
const MAX_FORMER_NAMES = 20;

/** A file that others don't see remembers what it was called wherever it gets another name or place. */
export function withFormerNames(before: ManifestEntry, next: ManifestEntry): ManifestEntry {
  const isApart = before.mark === "secret" || before.isWithdrawn === true;
  if (!isApart || before.path === null || before.path === next.path) return next;
  const names = new Set([...(next.formerNames ?? []), fileNameOf(before.path)]);
  return { ...next, formerNames: [...names].slice(-MAX_FORMER_NAMES) };
}

/** What an entry says of a file that isn't here. */
export const NOWHERE = { path: null, contentHash: null, size: 0, mtime: 0 } as const;

/** What an entry says no longer once the file holds a version from elsewhere. */
export const TAKEN_IN = {
  applying: undefined,
  mayBeLost: undefined,
  leftover: undefined,
  isWithdrawn: undefined,
  isOutdated: undefined,
  wentToShare: undefined,
} as const;

/** Whether the server has the file where it lies here, or lies where it was left on purpose. */
export function isInPlace({ path, serverPath, staysAt }: ManifestEntry): boolean {
  return path === (staysAt === undefined ? serverPath : staysAt);
}

/** Whether somebody is to say if the file stays, which was deleted elsewhere. */
export function isLeftover({ leftover, contentHash, serverRevId, conflict }: ManifestEntry): boolean {
  return leftover !== undefined && leftover.contentHash === contentHash && serverRevId === null && !conflict;
}

export type ClashingEntry = ManifestEntry & { readonly clashes: ValueClashes };

export function isClashing(entry: ManifestEntry): entry is ClashingEntry {
  return entry.clashes !== undefined;
}

/** Whether somebody is asked about values of a file. A conflict of the whole file comes first. */
export function hasOpenValues(entry: ManifestEntry): entry is ClashingEntry {
  return isClashing(entry) && !entry.conflict;
}

/** Whether the file has something to send. In a conflict it waits for a choice. */
export function isDirty(entry: ManifestEntry): boolean {
  if (entry.conflict || isLeftover(entry)) return false;
  // Another file took its place on the server: where it lives now is still to come.
  if (entry.serverRevId !== null && entry.serverPath === null) return false;
  const isGone = entry.path === null && entry.staysAt === null;
  return entry.mustSend === true || !isInPlace(entry) || (!isGone && entry.contentHash !== entry.baseHash);
}

/**
 * Whether something in a file is still for nobody else. After its folder has got a new key, only the next revision tells what the
 * others have. And as long as somebody is asked about it, they haven't said that the others are to get it.
 */
export function isStillOwn(entry: ManifestEntry): boolean {
  const isOpen = entry.conflict !== null || (entry.serverRevId !== null && entry.serverPath === null);
  return entry.isOwn === true && (isOpen || isDirty(entry));
}

/** What it holds, or held when it was agreed on last if it isn't here. */
export function lastHashOf({ contentHash, baseHash }: ManifestEntry): string | null {
  return contentHash ?? baseHash;
}

/** When this device has agreed with the server on a file last, by its own clock. */
export function agreedAt({ lastUploadedAt, lastAppliedRemoteAt }: ManifestEntry): number {
  return Math.max(lastUploadedAt ?? 0, lastAppliedRemoteAt ?? 0);
}

/** Whether two records may be about one file, as far as the storage's numbers tell. Some storages have none. */
export function mayBeOneFile(one: Pick<ManifestEntry, "inode">, other: Pick<ManifestEntry, "inode">): boolean {
  return one.inode === undefined || other.inode === undefined || one.inode === other.inode;
}

/** Whether a revision came after the one that was accepted last. One that isn't the server's never did. */
export function isNewer(revId: string, than: string | null): boolean {
  const clock = clockOfRevision(revId);
  return clock !== null && (than === null || clock > (clockOfRevision(than) ?? -1));
}

const isTime = (value: unknown) => typeof value === "number" && Number.isFinite(value);
const isPath = (value: unknown) => isText(value) && value !== "";
const isTrue = oneOf(true);

const ACCEPTED_MEMBERS = {
  serverPath: orNull(isPath),
  staysAt: optional(orNull(isPath)),
  serverRevId: orNull(isPath),
  baseBytesRef: orNull(isSha256),
  baseHash: orNull(isSha256),
  baseSize: isWhole,
  baseCompression: isCompression,
} as const;

const areClashes = exactly<ValueClashes>({
  id: isText,
  values: listOf(exactly<ValueClash>({ member: listOf(isText), localBytesRef: isSha256, presentBytesRef: isSha256 })),
  seenHash: orNull(isSha256),
});

export const isManifestEntry = holding<ManifestEntry>({
  ...ACCEPTED_MEMBERS,
  file: isPath,
  path: orNull(isPath),
  contentHash: orNull(isSha256),
  size: isWhole,
  mtime: isTime,
  changedAt: optional(isTime),
  inode: optional(isTime),
  noteId: orNull(isText),
  lastSeenAt: isTime,
  lastUploadedAt: orNull(isTime),
  lastAppliedRemoteAt: orNull(isTime),
  conflict: orNull(isSyncConflictRecord),
  clashes: optional(areClashes),
  applying: optional(
    holding<NonNullable<ManifestEntry["applying"]>>({ ...ACCEPTED_MEMBERS, contentHash: orNull(isSha256) }),
  ),
  settles: optional(exactly<NonNullable<ManifestEntry["settles"]>>({ report: isPath, sections: listOf(isText) })),
  mustSend: optional(isTrue),
  lost: optional(exactly<NonNullable<ManifestEntry["lost"]>>({ revId: isPath, present: isPath })),
  mayBeLost: optional(isTrue),
  keptApart: optional(isTrue),
  leftover: optional(exactly<NonNullable<ManifestEntry["leftover"]>>({ revId: isPath, contentHash: isSha256 })),
  isMeantGone: optional(isTrue),
  wentToShare: optional(isTrue),
  isOwn: optional(isTrue),
  isWithdrawn: optional(isTrue),
  isOutdated: optional(isTrue),
  mark: optional(oneOf("secret", "shared")),
  doubt: optional(oneOf("hidden", "noted", "gone", "shown")),
  formerNames: optional(listOf(isText)),
  isByOthers: optional(isTrue),
  made: optional(exactly<FileOrigin>({ at: isTime, by: optional(orNull(isText)) })),
});

export const isServerHead = holding<ServerHead>({
  path: isPath,
  revId: isPath,
  file: orNull(isPath),
  isDeleted: optional(isTrue),
  isWithdrawn: optional(isTrue),
  left: optional(isPath),
  leftTo: optional(isPath),
});

const OUTBOX_MEMBERS = {
  file: isPath,
  clientSeq: isPositive,
  encryptedMeta: isPath,
  attempts: isWhole,
  nextAttemptAt: isTime,
  createdAt: isTime,
  blockedReason: optional(oneOf(...OUTBOX_BLOCKED_REASONS)),
} as const;

const isOutgoingPut = holding<OutgoingPut>({
  ...OUTBOX_MEMBERS,
  kind: oneOf("put"),
  path: isPath,
  baseRevId: orNull(isPath),
  deleted: isFlag,
  moved: optional(oneOf("share")),
  trashed: optional(isTrue),
  withdrawn: optional(isTrue),
  blobRef: optional(isPath),
  blobSize: optional(isPositive),
  contentHash: orNull(isSha256),
  size: isWhole,
  compression: isCompression,
  secret: optional(isTrue),
  settles: optional(listOf(isText)),
  baseBytesRef: orNull(isSha256),
});
const isOutgoingMove = holding<OutgoingMove>({
  ...OUTBOX_MEMBERS,
  kind: oneOf("move"),
  fromPath: isPath,
  toPath: isPath,
  fromBaseRevId: isPath,
  toBaseRevId: orNull(isPath),
  encryptedMetaDelete: isPath,
});

export function isOutboxEntry(value: unknown): value is FileOutboxEntry {
  return isOutgoingPut(value) || isOutgoingMove(value);
}
