import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { mayBeSetBack } from "../../../shared/account/revision-names";
import type {
  ShareBlobDownload,
  ShareBlobUpload,
  ShareClientFrame,
  ShareFileRevision,
  ShareFileScope,
  ShareHead,
  ShareKnownHead,
  ShareServerFrame,
} from "../../../shared/account/share-frames";
import type { FileRevision } from "../../../shared/account/vault-frames";
import { toBase64 } from "../../../shared/base64";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { hashOfFile, sha256Hex } from "../../../shared/json/digest";
import type { IncomingRevision, MovedFile, RevisionAncestor } from "../../records/sync/apply";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import type { ManifestEntry, ManifestStore } from "../../records/sync/manifest";
import type { FileOutboxEntry, OutgoingPut } from "../../records/sync/outbox";
import { isMovableText } from "../../records/sync/path-kinds";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import type { FileTraits } from "../../records/sync/share-routes";
import type { TrashedFile } from "../../records/sync/shared-trash";
import { MANY_GUEST_FILES } from "../../records/sync/sync-status";
import { sidecarKindOf } from "../../vault/fs/classification";
import { refusalOfSharedName } from "../../vault/fs/share-admission";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import type { BlobTransfer } from "../engine/blobs";
import { LineLostError } from "../engine/questions";
import {
  type ContentOfFile,
  type FileHistory,
  NO_HISTORY,
  type RevisionToSeal,
  type SyncRemote,
  UnwantedRevisionError,
} from "../engine/remote";
import { earlierVersionOf } from "../engine/returned-files";
import { BlobRefusedError } from "../safety/blobs";
import { WireCapacityError } from "../safety/delivery";
import type { StoredBlob } from "../safety/file-outbox";
import { fileState } from "../safety/file-state";
import { isNewer } from "../safety/manifest-entry";
import { type DecodedFilePayload, FilePayloadError, type SealedBytes, type SealedContent } from "../safety/payload";
import type { SuppressionReason } from "../safety/set-aside";
import { encodeFrame } from "../safety/vault-wire";
import type { ShareFileCodec, ShareRevisionInput, ShareSealedRevision } from "./file-codec";
import { ShareCodecError, type ShareFileMetadata } from "./file-metadata";
import type { GuestFiles } from "./guest-files";
import { hasEarlierVersions } from "./shared-paths";

/** What can be asked over the line of a share. */
export type ShareQuestion = Extract<
  ShareClientFrame,
  {
    readonly type:
      | "share-file-heads-get"
      | "share-file-blob-upload-request"
      | "share-file-blob-download-request"
      | "share-file-revision-put"
      | "share-file-blob-put"
      | "share-file-revision-delete";
  }
>;

type WithoutNumber<Question> = Question extends ShareQuestion ? Omit<Question, "clientSeq"> : never;
/** The line gives it its number. */
export type ShareQuestionToAsk = WithoutNumber<ShareQuestion>;

export interface ShareRemoteOptions {
  readonly shareSpaceId: string;
  readonly rootScopeId: string;
  readonly keyGeneration: number;
  readonly codec: ShareFileCodec;
  readonly transfer: BlobTransfer;
  /** How the members know whoever works here. */
  memberLabel?(): string | null;
  /** Replaces the server's limit, above which sealed content goes beside the line. */
  readonly maxInlineContentLength?: number;
  isReadOnly(): boolean;
  isHeld(): boolean;
  isForNobody(): boolean;
  mayWithdraw(): boolean;
  /** Whether a path leads into another shared folder, which lies in this one here. */
  isOfAnother?(path: string): boolean;
  /** Fails with a `WithheldError` for content that may not leave this device. */
  admit(content: ContentOfFile): Promise<void>;
  /** Told of a note, or what stands beside one, that is about to leave. */
  onLeaving(content: ContentOfFile): Promise<void>;
  /** Whether a file of the others that lies beside a note may come in. */
  takesIn(path: string, bytes: Uint8Array, isByOwner: boolean): Promise<boolean>;
  /** Told of what other people have made of a file, before it is taken in. */
  onMembersText?(path: string, bytes: Uint8Array): Promise<void>;
  /**
   * Why no member could have sent such a file: it is held to the same as what leaves. Its size is asked about before its
   * content is there.
   */
  refusalOfContent(path: string, content: Uint8Array | number): ShareRefusal | null;
  /** Told of what guests bring, and asked whether it may come in. */
  readonly guestFiles: Pick<GuestFiles, "take">;
  /** Whether a file that is gone here is still somewhere else in the vault: then it was taken out of the folder. */
  livesElsewhere?(file: FileTraits): boolean;
  /** Whether somebody has moved it into another shared folder. */
  hasMovedOn?(file: MovedFile): Promise<boolean>;
  /** Called before others are told of a file for the first time, or that its owner keeps it private from now on. */
  onAudience(): void;
  /** Called for each revision that is read, and each file that is deleted here. */
  onSeen(seen: SeenRevision): void;
  /** The number of a write on the line, which all folders of the share have together. */
  clientSeqOf(entry: FileOutboxEntry): number;
  onError(error: unknown): void;
  now(): number;
  /** Fails with the line. */
  ask(question: ShareQuestionToAsk): Promise<ShareServerFrame>;
  pageTaken(page: string, isWhole: boolean): Promise<void>;
  /** Has everything come that this device doesn't have. */
  fetchAll(): Promise<void>;
}

/** What somebody has to say of a file, and where the server has it. */
export type SeenRevision = Pick<ShareFileScope, "rootScopeId" | "pathToken"> & { readonly meta: ShareFileMetadata };

/** A file by the number and the path that it keeps with the share's next key. */
export type CarriedFile = Pick<TrashedFile, "file" | "path"> &
  Partial<Pick<TrashedFile, "deletedAt" | "isEarlierVersion">>;

const EMPTY_HASH = sha256Hex("");
/** Longer files would have to travel twice once more, only to be deleted. */
const MAX_TRASHED_BYTES = 16 * 1024 * 1024;

/** One shared folder on the server. Not even names can be read there: each file has an address made of its number. */
export class ShareRemote implements SyncRemote {
  readonly addressing = "by-file";
  /** What came, by the form in which the engine knows it. */
  private readonly received = new WeakMap<
    FileRevision,
    { readonly revision: ShareFileRevision; readonly meta: ShareFileMetadata | FilePayloadError }
  >();
  /** By the numbers of their files. */
  private readonly addresses = new Map<string, Promise<string>>();

  /** The owner's account has no room for so many bytes over this line: a video is refused long before a note. */
  private noRoomFrom = Number.POSITIVE_INFINITY;

  constructor(
    private readonly options: ShareRemoteOptions,
    private readonly manifest: ManifestStore,
  ) {}

  get isReadOnly(): boolean {
    return this.options.isReadOnly();
  }

  get isHeld(): boolean {
    return this.options.isHeld();
  }

  memberLabel(): string | null {
    return this.options.memberLabel?.() ?? null;
  }

  get mayWithdraw(): boolean {
    return this.options.mayWithdraw();
  }

  get isForNobody(): boolean {
    return this.options.isForNobody();
  }

  refusalOf(path: string): SuppressionReason | null {
    return this.refusalOfName(path) && "invalid-revision";
  }

  readonly refusalOfName = refusalOfSharedName;

  isOfAnother(path: string): boolean {
    return this.options.isOfAnother?.(path) ?? false;
  }

  /** No file goes from one share to another by itself. */
  isHandedOver(): boolean {
    return false;
  }

  isInShare(): boolean {
    return false;
  }

  async numberInShare(): Promise<null> {
    return null;
  }

  async joinMoved(): Promise<false> {
    return false;
  }

  bringBackInShare(): void {}

  async sharedContent(): Promise<null> {
    return null;
  }

  async sharedHash(): Promise<null> {
    return null;
  }

  isOutdatedInShare(): boolean {
    return false;
  }

  isTakenBackInShare(): boolean {
    return false;
  }

  wasDeletedInShare(): boolean {
    return false;
  }

  wasPublishedSince(): boolean {
    return false;
  }

  underwayInShare(): null {
    return null;
  }

  readonly hasShares = false;
  readonly isShareOpening = false;

  /** What may leave here, the vault has decided. */
  isInSharedFolder(): boolean {
    return false;
  }

  areInOneShare(): boolean {
    return false;
  }

  placeInShare(): null {
    return null;
  }

  async isRefusedInShare(): Promise<boolean> {
    return false;
  }

  isUndecidedInShare(): boolean {
    return false;
  }

  isSecretInShare(): boolean {
    return false;
  }

  writtenInShares(): readonly string[] {
    return [];
  }

  asksAboutInShare(): boolean {
    return false;
  }

  readonly closedShares: readonly string[] = [];

  makeWayInShare(): void {}

  isGivenBack(): boolean {
    return false;
  }

  holdBack(): void {}

  isChangingInShare(): boolean {
    return false;
  }

  hasShareCaughtUp(): boolean {
    return false;
  }

  followsNotes(path: string): boolean {
    return sidecarKindOf(path) !== null;
  }

  takesIn(path: string, bytes: Uint8Array, received: FileRevision): Promise<boolean> {
    return this.options.takesIn(path, bytes, this.isByOwner(received));
  }

  /** A revision as the engine takes it in. One that can't be opened gets there, too, and is set aside by name. */
  async read(revision: ShareFileRevision): Promise<FileRevision> {
    const meta = await this.options.codec.openShareMetadata(revision).catch(payloadErrorOf);
    const { shareSpaceId, pathToken, revId, parentRevId, encryptedMeta, serverClock, createdAt } = revision;
    const isOpen = !(meta instanceof FilePayloadError);
    // What lies in the share's trash is deleted for everybody who doesn't look there.
    const deleted = revision.deleted || (isOpen && meta.trashedAt !== undefined);
    const { encryptedContent, blobRef } = deleted ? NOTHING : revision;
    const received: FileRevision = {
      ...{ vaultId: shareSpaceId, path: isOpen ? meta.relativePath : unreadableName(pathToken), deviceId: "" },
      ...{ revId, parentRevId, encryptedContent, blobRef, encryptedMeta, deleted, serverClock, createdAt },
    };
    this.received.set(received, { revision, meta });
    if (isOpen) this.options.onSeen({ rootScopeId: revision.rootScopeId, pathToken, meta });
    return received;
  }

  /** The number of a file, which it has with all members. None for one that stays with whoever has it. */
  fileAt(path: string): string | undefined {
    const entry = this.manifest.at(path);
    return fileState(entry) === "kept" ? undefined : entry?.file;
  }

  /** The revisions that this device has, for a server that is to send all others. */
  async knownHeads(most: number): Promise<ShareKnownHead[]> {
    const { shareSpaceId, rootScopeId } = this.options;
    const heads: ShareKnownHead[] = [];
    const add = async (file: string, revId: string) => {
      heads.push({ shareSpaceId, rootScopeId, pathToken: await this.addressOf(file), revId });
    };
    for (const entry of this.manifest.entries()) {
      const revId = latestOf(entry);
      if (heads.length < most && revId !== null) await add(entry.file, revId);
    }
    for (const { path: file, revId, file: live } of this.manifest.heads()) {
      if (heads.length < most && live === null && !this.manifest.get(file)) await add(file, revId);
    }
    return heads;
  }

  // Sealing

  /** What is sealed of a shared file is bound to the revision before: there is nothing to do ahead of time. */
  async sealContent(file: ContentOfFile): Promise<SealedContent> {
    await this.options.admit(file);
    const { bytes } = file;
    return { content: bytes, contentHash: await hashOfFile(bytes), size: bytes.length, compression: "identity" };
  }

  async sealUpdate(): Promise<null> {
    return null;
  }

  openUpdate(): Promise<never> {
    return Promise.reject(new TypeError("Shared files come whole."));
  }

  /** Everything else goes on meanwhile, also while what the others have of the file is put into the trash. */
  async sealLongContent(file: ContentOfFile): Promise<SealedContent> {
    const content = await this.sealContent(file);
    const baseRevId = this.manifest.get(file.file)?.serverRevId ?? null;
    const replaced = { file: file.file, path: file.path, baseRevId, now: this.options.now() };
    // If the line breaks, it is tried again right before the file goes.
    await this.keepEarlierVersion(replaced, content.contentHash).catch(() => {});
    return content;
  }

  async sealRevision(revision: RevisionToSeal, content: SealedContent | null) {
    const { file, path, baseRevId, now, withdrawn } = revision;
    if (withdrawn || (content && baseRevId === null)) this.options.onAudience();
    const isNote = isMarkdownPath(path) || sidecarKindOf(path) !== null;
    const note = content && isNote ? await bytesOf(content.content) : null;
    if (note) await this.options.onLeaving({ file, path, bytes: note });
    if (content) await this.keepEarlierVersion(revision, content.contentHash);
    const gone = content || withdrawn ? undefined : this.manifest.get(file);
    const last = gone ? await this.deletedContent(gone, path, baseRevId) : null;
    const sealed = await this.seal({
      ...{ file, path, parentRevId: baseRevId, createdAt: now },
      bytes: content ? await bytesOf(content.content) : last,
      ...((last || withdrawn) && { trashedAt: now, trashReason: "deleted" as const }),
    });
    const { contentHash, originalSize: size, compression } = sealed.meta;
    if (last) this.options.onSeen({ ...(await this.scopeOf(file)), meta: sealed.meta });
    return { encryptedContent: sealed.content, encryptedMeta: sealed.encryptedMeta, contentHash, size, compression };
  }

  /** What the server has of a file that somebody has deleted. Null if they have moved it out of the folder. */
  private async deletedContent(
    gone: ManifestEntry,
    from: string,
    baseRevId: string | null,
  ): Promise<Uint8Array | null> {
    const { options } = this;
    const { file, noteId, baseHash, inode } = gone;
    if (options.livesElsewhere?.({ ...gone, number: file })) return null;
    const moved = { file, noteId, from, inode, ...(baseHash !== null && { baseHash }) };
    if (await options.hasMovedOn?.({ ...moved, base: null })) return null;
    const base = await this.lastContent(gone, baseRevId);
    // It may have changed since, there.
    const isText = base !== null && noteId === null && isMovableText(from);
    return isText && (await options.hasMovedOn?.({ ...moved, base })) ? null : base;
  }

  /**
   * Puts what the others have of a file into the trash before it is replaced. Some programs write a file every minute:
   * one version of each day is kept.
   */
  private async keepEarlierVersion({ file, path, baseRevId, now }: RevisionToSeal, contentHash: string): Promise<void> {
    const entry = this.manifest.get(file);
    if (!entry || baseRevId === null || entry.baseHash === contentHash || !hasEarlierVersions(path)) return;
    const version = earlierVersionOf(file, now);
    try {
      if (await this.headOf(version)) return;
      const bytes = await this.lastContent(entry, baseRevId);
      if (bytes) await this.putCarried({ file: version, path, deletedAt: now, isEarlierVersion: true }, bytes);
    } catch (error) {
      if (error instanceof LineLostError) throw error;
      // What is new must not wait for what is old. Whoever may only read by now is told when that is to go.
      const isRefused = error instanceof BlobRefusedError || (error instanceof OtherAnswerError && error.isForbidden);
      if (!isRefused) this.options.onError(error);
    }
  }

  /** What the server has of a file that goes from its place here. Null if it is too long to be kept. */
  private async lastContent({ file, baseSize }: ManifestEntry, baseRevId: string | null): Promise<Uint8Array | null> {
    if (baseSize >= this.noRoomFrom || baseSize > MAX_TRASHED_BYTES || baseRevId === null) return null;
    const head = await this.headOf(file);
    return head?.revId === baseRevId ? this.contentIfReadable(head) : null;
  }

  /**
   * Files of the others that have not gone along to the share's next key by themselves: something else has their names
   * here, nobody has chosen a version, or what is here may not leave. With `deletedToo` also those that are gone here.
   */
  filesMissingIn(next: ShareRemote, deletedToo: boolean): readonly CarriedFile[] {
    return [...this.manifest.entries()].flatMap(({ file, path, staysAt, serverPath, conflict }) => {
      const isDeleted = !deletedToo && path === null && staysAt !== null && !conflict?.remote;
      return serverPath === null || isDeleted || next.hasSent(file) ? [] : [{ file, path: serverPath }];
    });
  }

  private hasSent(file: string): boolean {
    const { serverRevId = null } = this.manifest.get(file) ?? {};
    return serverRevId !== null && serverRevId !== CARRIED_REVISION;
  }

  /**
   * What the others have of a file now; null where nobody can read it. A server that was set back may have lost the version about
   * which somebody is asked here, and `keptVersion` gives that as far as this device has it.
   */
  async presentContentOf(file: string, keptVersion: () => Promise<Uint8Array | null>): Promise<Uint8Array | null> {
    const head = await this.headOf(file);
    const { conflict } = this.manifest.get(file) ?? {};
    const isLost = conflict?.remote && (!head || isNewer(conflict.remoteRevId, head.revId));
    return (isLost && (await keptVersion())) || (head && this.contentIfReadable(head));
  }

  /**
   * Has the share's next key open the last revision of a file that this device can't take in. Whatever it could give out
   * there itself was older.
   */
  async carryNewestTo(next: ShareRemote, file: string): Promise<void> {
    const head = await this.headOf(file);
    const bytes = head && (await this.contentIfReadable(head));
    if (!bytes) return;
    const { relativePath: path, trashedAt: deletedAt } = await this.options.codec.openShareMetadata(head);
    const known = this.manifest.get(file);
    const older = known ? await next.headOf(file) : null;
    // An earlier attempt got this far, and what came after that has it all.
    if (older && older.parentRevId !== null) return;
    await next.putCarried({ file, path, ...(deletedAt !== undefined && { deletedAt }) }, bytes, older?.revId);
    await next.manifest.write(() => {
      const entry = next.manifest.get(file);
      // What was written here meanwhile is to be joined with it, and not to be replaced.
      const isChanged = known && entry && entry.baseHash !== known.baseHash;
      return isChanged ? { files: new Map([[file, { ...entry, baseBytesRef: null, baseHash: null }]]) } : {};
    });
  }

  private contentIfReadable(revision: ShareFileRevision): Promise<Uint8Array | null> {
    return this.contentOf(revision).catch((error: unknown) => {
      if (error instanceof ShareCodecError || error instanceof BlobRefusedError) return null;
      throw error;
    });
  }

  noteIdOf(file: string): string | null | undefined {
    return this.manifest.get(file)?.noteId;
  }

  /** What a revision holds, also one of a file in the trash. */
  async contentOf(revision: ShareFileRevision): Promise<Uint8Array | null> {
    const blob = revision.blobRef === null ? null : await this.fetch(revision);
    if (blob === undefined) return null;
    const encryptedContent = blob ? await bytesOf(blob) : revision.encryptedContent;
    return (await this.options.codec.decodeShareRevision({ ...revision, encryptedContent })).bytes;
  }

  /** What the server has of a file that is in the trash; null for any other. */
  async trashedHeadOf(file: string): Promise<ShareFileRevision | null> {
    const head = await this.headOf(file);
    if (!head || head.deleted) return null;
    return (await this.options.codec.openShareMetadata(head)).trashedAt === undefined ? null : head;
  }

  /** Resolves once the server has answered. There is no such file. */
  async hear(): Promise<void> {
    await this.headOf(EMPTY_HASH);
  }

  /** Takes a file out of the trash for good. False if it isn't there. */
  async purge(file: string): Promise<boolean> {
    const head = await this.trashedHeadOf(file);
    if (!head) return false;
    const parents = { baseRevId: head.revId, mergeParentRevId: null };
    const { relativePath } = await this.options.codec.openShareMetadata(head);
    const { encryptedMeta } = await this.seal({ file, path: relativePath, parentRevId: head.revId, bytes: null });
    const write = { ...(await this.scopeOf(file)), ...parents, encryptedMeta };
    const answer = await this.options.ask({ type: "share-file-revision-delete", ...write });
    // Another device may have done so just now.
    const isDone = answer.type === "share-file-revision-conflict" && !(await this.trashedHeadOf(file));
    if (!isDone) expected(answer, "share-file-revision-ack");
    return true;
  }

  /** Gives the server a file that it had under the share's former key, in the trash or not. */
  async putCarried(
    { file, path, deletedAt, isEarlierVersion }: CarriedFile,
    bytes: Uint8Array,
    baseRevId: string | null = null,
  ): Promise<void> {
    const trashReason = isEarlierVersion ? "replaced" : "deleted";
    const trash = deletedAt !== undefined && ({ trashedAt: deletedAt, trashReason } as const);
    const { content, encryptedMeta, meta } = await this.seal({ file, path, parentRevId: baseRevId, bytes, ...trash });
    const scope = await this.scopeOf(file);
    const write = { ...scope, baseRevId, mergeParentRevId: null, encryptedMeta };
    const answer = await this.options.ask(
      this.travelsAsBlob(path, content!.length)
        ? {
            type: "share-file-blob-put",
            ...write,
            blobRef: (await this.upload({ file, encryptedMeta }, content!)).blobRef,
          }
        : { type: "share-file-revision-put", ...write, encryptedContent: toBase64(content!) },
    );
    this.requireRoom(answer);
    // An earlier attempt may have got this far.
    if (answer.type !== "share-file-revision-conflict") expected(answer, "share-file-revision-ack");
    this.options.onSeen({ ...scope, meta });
    if (deletedAt !== undefined) return;
    // What this device has of the file came after that: it is no version of somebody else.
    await this.manifest.write(() => {
      const entry = this.manifest.get(file);
      const agreed = { serverPath: path, serverRevId: CARRIED_REVISION, baseHash: meta.contentHash };
      return entry?.serverRevId === null ? { files: new Map([[file, { ...entry, ...agreed }]]) } : {};
    });
  }

  private seal({
    file,
    path,
    ...revision
  }: Pick<ShareRevisionInput, "parentRevId" | "bytes" | "createdAt" | "trashedAt" | "trashReason"> & {
    readonly file: string;
    readonly path: string;
  }): Promise<ShareSealedRevision> {
    const { codec, shareSpaceId, rootScopeId, keyGeneration } = this.options;
    const editedBy = this.memberLabel();
    const { at: fileCreatedAt, by: createdBy = editedBy } = this.manifest.get(file)?.made ?? { by: null };
    return codec.sealShareRevision({
      ...{ shareSpaceId, rootScopeId, keyGeneration, mergeParentRevId: null, relativePath: path, fileId: file },
      ...revision,
      ...(fileCreatedAt !== undefined && { fileCreatedAt }),
      ...(createdBy !== null && { createdBy }),
      ...(editedBy !== null && { editedBy }),
    });
  }

  sealMove(): Promise<never> {
    return Promise.reject(new TypeError("A shared file moves with a revision of its own."));
  }

  isByOwner(received: FileRevision): boolean {
    return this.origin(received).revision.authorRole === "owner";
  }

  /** Before anything else of a revision is fetched or opened, it is held to what members may send. */
  async openMeta(received: FileRevision): Promise<FilePayloadMeta> {
    const { revision, meta } = this.origin(received);
    const { fileId: file, createdAt, fileCreatedAt, createdBy = null } = meta;
    if (!received.deleted) await this.requireSize(revision, meta);
    // What lies in the trash tells what was deleted.
    const isPurged = received.deleted && meta.trashedAt === undefined;
    const nothing = { file, createdAt, contentHash: EMPTY_HASH, size: 0, compression: "identity" } as const;
    if (isPurged) return nothing;
    // There is nothing in the trash. Members of older versions take it for deleted.
    if (meta.deleted) return { ...nothing, ...(this.isByOwner(received) && { withdrawn: true }) };
    return {
      ...{ file, createdAt, contentHash: meta.contentHash, size: meta.originalSize, compression: meta.compression },
      ...(fileCreatedAt !== undefined && { made: { at: fileCreatedAt, by: createdBy } }),
    };
  }

  async openRevision(received: FileRevision, content: string | SealedBytes | null): Promise<DecodedFilePayload> {
    const meta = await this.openMeta(received);
    if (received.deleted) return { bytes: null, meta };
    const encryptedContent = typeof content === "string" || !content ? content : await bytesOf(content);
    const { revision, meta: known } = this.origin(received);
    const opened = await this.options.codec
      .decodeShareRevision({ ...revision, encryptedContent }, known)
      .catch((error: unknown) => Promise.reject(payloadErrorOf(error)));
    const refusal = opened.bytes && this.options.refusalOfContent(opened.relativePath, opened.bytes);
    if (refusal) throw new FilePayloadError("content-validate", refusal);
    const isOwn = this.options.mayWithdraw() && this.isByOwner(received);
    if (opened.bytes && !isOwn) await this.options.onMembersText?.(opened.relativePath, opened.bytes);
    return { bytes: opened.bytes, meta };
  }

  private async requireSize(
    { revId, authorRole }: ShareFileRevision,
    { fileId, relativePath, originalSize }: ShareFileMetadata,
  ): Promise<void> {
    const refusal = this.options.refusalOfContent(relativePath, originalSize);
    if (refusal) throw new FilePayloadError("metadata-validate", refusal);
    if (authorRole === "owner") return;
    const growth = originalSize - (this.manifest.get(fileId)?.baseSize ?? 0);
    if (!(await this.options.guestFiles.take({ revId, growth }))) throw new UnwantedRevisionError(MANY_GUEST_FILES);
  }

  /**
   * The server takes a revision only after the last one of its file, and tells no more about the way there. But the one
   * before is sealed with it: an old revision that is given out as a new one follows nothing of what came since. And a server
   * that was set back may have lost what this device knows before somebody else wrote.
   */
  async lineageOf({ revId, parentRevId, meta }: IncomingRevision): Promise<readonly RevisionAncestor[]> {
    const { serverRevId = null, baseHash = null } = this.manifest.get(meta.file) ?? {};
    if (serverRevId === null || !isNewer(revId, serverRevId)) return [];
    const isLost = parentRevId !== serverRevId && mayBeSetBack(serverRevId, revId);
    const follows = !isLost && !isNewer(serverRevId, parentRevId ?? CARRIED_REVISION);
    return follows ? [{ revId: serverRevId, contentHash: baseHash }] : [];
  }

  /** The server tells no more than the last one. */
  async historyAt(): Promise<FileHistory> {
    return NO_HISTORY;
  }

  // The line

  travelsAsBlob(_path: string, size: number): boolean {
    const { maxInlineContentLength = ACCOUNT_LIMITS.maxShareContentLength } = this.options;
    return 4 * Math.ceil(size / 3) > maxInlineContentLength;
  }

  async encode(entry: FileOutboxEntry, content: Uint8Array | null): Promise<Uint8Array> {
    if (entry.kind === "move") throw new TypeError("A shared file moves with a revision of its own.");
    const { baseRevId, encryptedMeta, blobRef, deleted, trashed } = entry;
    const clientSeq = this.options.clientSeqOf(entry);
    const write = { ...(await this.scopeOf(entry.file)), clientSeq, baseRevId, mergeParentRevId: null, encryptedMeta };
    if (deleted && !trashed) return encodeFrame({ type: "share-file-revision-delete", ...write });
    if (blobRef !== undefined) return encodeFrame({ type: "share-file-blob-put", ...write, blobRef });
    return encodeFrame({ type: "share-file-revision-put", ...write, encryptedContent: content && toBase64(content) });
  }

  async upload(
    { file, encryptedMeta }: Pick<OutgoingPut, "file" | "encryptedMeta">,
    content: SealedBytes,
  ): Promise<StoredBlob> {
    const bytes = await bytesOf(content);
    if (bytes.length > ACCOUNT_LIMITS.maxShareBlobBytes) throw new WireCapacityError("field-too-large");
    const answer = await this.options.ask({
      ...{ type: "share-file-blob-upload-request", ...(await this.scopeOf(file)), encryptedMeta },
      ...{ ciphertextSize: bytes.length, ciphertextHash: await hashOfFile(bytes) },
    });
    this.requireRoom(answer, bytes.length);
    const { uploadUrl, blobRef } = expected<ShareBlobUpload>(answer, "share-file-blob-upload");
    await this.options.transfer.upload(uploadUrl, bytes);
    return { blobRef, blobSize: bytes.length };
  }

  async download(received: FileRevision): Promise<SealedBytes | undefined> {
    return this.fetch(this.origin(received).revision);
  }

  private async fetch(revision: ShareFileRevision): Promise<SealedBytes | undefined> {
    const { shareSpaceId, rootScopeId, pathToken, keyGeneration, revId, blobRef } = revision;
    const scope = { shareSpaceId, rootScopeId, pathToken, keyGeneration };
    const answer = await this.options.ask({
      ...{ type: "share-file-blob-download-request", ...scope, revId, blobRef: blobRef! },
    });
    if (answer.type === "share-file-error") {
      if (answer.code === "stale-head") return undefined;
      throw new BlobRefusedError("blobUnavailable");
    }
    const { downloadUrl } = expected<ShareBlobDownload>(answer, "share-file-blob-download");
    return this.options.transfer.download(downloadUrl);
  }

  async askForHead(path: string, file = this.manifest.head(path)?.file): Promise<FileRevision | null> {
    const revision = file == null ? null : await this.headOf(file);
    return revision && this.read(revision);
  }

  fetchUnknown(): Promise<void> {
    return this.options.fetchAll();
  }

  /** What the server has of a file now. */
  async headOf(file: string): Promise<ShareFileRevision | null> {
    const { keyGeneration, ...address } = await this.scopeOf(file);
    const { shareSpaceId } = address;
    const answer = await this.options.ask({
      ...{ type: "share-file-heads-get", shareSpaceId, keyGeneration, addresses: [address] },
    });
    return expected<ShareHead>(answer, "share-file-head").revision;
  }

  acknowledge(page: string, isWhole: boolean): Promise<void> {
    return this.options.pageTaken(page, isWhole);
  }

  /** Whatever answers a question never gets as far as the engine. */
  takeAnswer(): boolean {
    return false;
  }

  lineLost(): void {
    this.noRoomFrom = Number.POSITIVE_INFINITY;
  }

  private requireRoom(answer: ShareServerFrame, size = 0): void {
    if (answer.type !== "share-file-error" || answer.code !== "storage-full") return;
    this.refusedForRoom(size);
    throw new BlobRefusedError("blobLimitExceeded");
  }

  /** What is deleted from now on can't be kept for anybody, but for what is much shorter. */
  refusedForRoom(size = 0): void {
    // What is sealed is a little longer than the file was.
    this.noRoomFrom = Math.min(this.noRoomFrom, size / 2);
  }

  private origin(received: FileRevision): { readonly revision: ShareFileRevision; readonly meta: ShareFileMetadata } {
    const origin = this.received.get(received);
    if (!origin) throw new TypeError("This revision came from elsewhere.");
    const { revision, meta } = origin;
    if (meta instanceof FilePayloadError) throw meta;
    return { revision, meta };
  }

  private async scopeOf(file: string): Promise<ShareFileScope> {
    const { shareSpaceId, rootScopeId, keyGeneration } = this.options;
    return { shareSpaceId, rootScopeId, pathToken: await this.addressOf(file), keyGeneration };
  }

  private addressOf(file: string): Promise<string> {
    const known = this.addresses.get(file) ?? this.options.codec.tokenForFileId(file, this.options.rootScopeId);
    this.addresses.set(file, known);
    return known;
  }
}

/** What a file is called whose name nobody here can open. */
function unreadableName(pathToken: string): string {
  return `Unreadable file ${pathToken.slice(0, 8)}`;
}

const NOTHING = { encryptedContent: null, blobRef: null };

function latestOf({ conflict, serverRevId }: ManifestEntry): string | null {
  return conflict?.remoteRevId ?? serverRevId;
}

async function bytesOf(content: SealedBytes): Promise<Uint8Array<ArrayBuffer>> {
  return content instanceof Blob ? new Uint8Array(await content.arrayBuffer()) : (content as Uint8Array<ArrayBuffer>);
}

class OtherAnswerError extends Error {
  constructor(
    private readonly answer: ShareServerFrame,
    type: ShareServerFrame["type"],
  ) {
    super(`The server gave ${answer.type} for ${type}.`);
  }

  get isForbidden(): boolean {
    return this.answer.type === "share-file-error" && this.answer.code === "forbidden";
  }
}

function expected<Answer extends ShareServerFrame>(answer: ShareServerFrame, type: Answer["type"]): Answer {
  if (answer.type !== type) throw new OtherAnswerError(answer, type);
  return answer as Answer;
}

/** What can't be opened now never can: it is set aside, and the rest goes on. */
function payloadErrorOf(error: unknown): FilePayloadError {
  if (!(error instanceof ShareCodecError)) throw error;
  const isAboutContent = error.code.startsWith("content-") || error.code === "decompression-failed";
  return new FilePayloadError(isAboutContent ? "content-validate" : "metadata-validate", error.code, error);
}
