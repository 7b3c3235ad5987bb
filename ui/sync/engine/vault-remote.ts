/*
 * Stands between the sync engine and one person's vault on the server. It seals what goes out and
 * opens what comes in with one vault key, and passes questions about shared folders to an optional
 * route table. Server frames enter through takeAnswer, which notes whether updates are accepted
 * and which paths were refused before Questions gets the frame; sealUpdate reads those notes to
 * choose between an update and the whole file. Head requests, lineages, uploads and downloads
 * share one Questions instance. historyAt joins these parts: it asks for the head, opens it and
 * adds its ancestors.
 */
import { VAULT_CAPABILITIES } from "../../../shared/account/capabilities";
import type { FileRevision, VaultClientFrame, VaultServerFrame } from "../../../shared/account/vault-frames";
import type {
  IncomingRevision,
  NewFile,
  NoteMovedOut,
  RevisionAncestor,
  SeenFile,
  Underway,
} from "../../records/sync/apply";
import { type FilePayloadMeta, updatesIn } from "../../records/sync/file-payload";
import type { ManifestStore } from "../../records/sync/manifest";
import { isSynced } from "../../records/sync/path-kinds";
import type { FileTraits, LeftShare, SecretFile, ShareRouteTable } from "../../records/sync/share-routes";
import { sinceDeletion } from "../apply/note-identity";
import { decodeRevision, sealLongContent } from "../safety/long-content";
import {
  type ContentSealOptions,
  decodeUpdate,
  encodeMovePayload,
  encodeSealedContent,
  type MovePayloadInput,
  openFileMeta,
  type SealedBytes,
  type SealedContent,
  sealContent,
  sealUpdate,
} from "../safety/payload";
import type { SuppressionReason } from "../safety/set-aside";
import { VaultWire } from "../safety/vault-wire";
import { type BlobTransfer, downloadContent, uploadContent } from "./blobs";
import { Lineages } from "./lineage";
import { Questions } from "./questions";
import {
  type ContentOfFile,
  type FileHistory,
  NO_HISTORY,
  type RevisionToSeal,
  SHARED,
  type SyncRemote,
  type UpdateOfFile,
} from "./remote";

export interface VaultRemoteOptions extends ContentSealOptions {
  readonly vaultId: string;
  readonly vaultKey: Uint8Array;
  readonly transfer: BlobTransfer;
  /** Which files a shared folder carries instead. */
  readonly routes?: Pick<ShareRouteTable, "isShareRouted" | "holds"> &
    Partial<
      Pick<
        ShareRouteTable,
        | "asksAbout"
        | "bringBackMoved"
        | "closedFolders"
        | "hasCaughtUp"
        | "hasLike"
        | "hasRoutes"
        | "holdBack"
        | "isChanging"
        | "isOpening"
        | "isOutdated"
        | "underway"
        | "isSecret"
        | "isTakenBack"
        | "isUndecided"
        | "joinMoved"
        | "makeWay"
        | "numberOf"
        | "placeOf"
        | "refuses"
        | "routeFor"
        | "sharedContent"
        | "sharedHash"
        | "wasDeletedHere"
        | "wasPublishedSince"
        | "writtenBeside"
      >
    >;
  /** Resolves once the line has taken the message. */
  send(message: VaultClientFrame | Uint8Array): Promise<void>;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
  /** Replaces the server's limit, above which sealed content goes beside the line. */
  readonly maxInlineContentLength?: number;
  /** Whether the person wants only what changed of long notes to be sent. */
  sendsUpdates?(): boolean;
  /** Replaces how long an update of so many bytes may be. */
  longestUpdateOf?(size: number): number;
}

/** Short files go whole: that takes little more, and is opened at once. */
const longestUpdateOf = (size: number) => (size < 4096 ? 0 : size / 2);
/** After so many updates a file goes whole again. */
const MAX_UPDATES = 32;

/** A person's own vault on the server, in which files are told apart by their paths. */
export class VaultRemote extends VaultWire implements SyncRemote {
  readonly addressing = "by-path";
  /**
   * Typed as boolean, where the flags below keep the literal type false, so that a subclass may
   * set it to true.
   */
  readonly isReadOnly: boolean = false;
  readonly isHeld = false;
  readonly isForNobody = false;
  /**
   * Being false, this switches withdrawals off: nextWithdrawal finds no work, hasDoubtfulNotes
   * says no, and doubtNote and resumeWithdrawals change nothing.
   */
  readonly mayWithdraw = false;
  private readonly questions: Questions;
  private readonly lineages: Lineages;
  /**
   * Stays false until a file-sync-ok frame lists the capability, so files go whole before the
   * server has said what it takes.
   */
  private takesUpdates = false;
  /** Paths at which the server has refused something. What goes there next goes whole. */
  private readonly refused = new Set<string>();

  constructor(
    private readonly options: VaultRemoteOptions,
    manifest: ManifestStore,
  ) {
    // Held in a local variable first, because `this` can't be used before super() and the upload
    // callback needs the same instance that takeAnswer feeds later.
    const questions = new Questions(options);
    super({ ...options, uploadBlob: (path, blob) => uploadContent({ ...options, questions }, path, blob) });
    this.questions = questions;
    this.lineages = new Lineages(options, manifest, questions);
  }

  /**
   * The kind of path is checked first: one that isn't synced is invalid even if a share routes it.
   * Null means that nothing here speaks against the path.
   */
  refusalOf(path: string): SuppressionReason | null {
    if (!isSynced(path)) return "invalid-revision";
    return this.options.routes?.isShareRouted(path) ? "moved-to-share" : null;
  }

  refusalOfName(): null {
    return null;
  }

  isHandedOver(path: string, isHere: boolean): boolean {
    return this.options.routes?.holds(path, isHere) ?? false;
  }

  isInShare(path: string, file: FileTraits): boolean {
    return this.options.routes?.hasLike?.(path, file) ?? false;
  }

  async numberInShare(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null> {
    return (await this.options.routes?.numberOf?.(path, noteId, seen)) ?? null;
  }

  /**
   * The fallback covers a missing table or method. It looks at the promise and not at its result,
   * so a promise that resolves to undefined reaches the caller as undefined, unlike in
   * numberInShare, which awaits first.
   */
  async joinMoved(note: NoteMovedOut): Promise<boolean | undefined> {
    return this.options.routes?.joinMoved?.(note) ?? false;
  }

  bringBackInShare(file: string): void {
    this.options.routes?.bringBackMoved?.(file);
  }

  async sharedContent(path: string | null, file?: string, left?: LeftShare): Promise<Uint8Array | null> {
    return (await this.options.routes?.sharedContent?.(path, file, left)) ?? null;
  }

  async sharedHash(path: string, file: string): Promise<string | null> {
    return (await this.options.routes?.sharedHash?.(path, file)) ?? null;
  }

  /**
   * Has no fallback to false: without a route table the answer is undefined, which a caller can
   * tell apart from a definite no. placeInShare likewise keeps undefined apart from null.
   */
  isOutdatedInShare(file: string, contentHash?: string): boolean | undefined {
    return this.options.routes?.isOutdated?.(file, contentHash);
  }

  isTakenBackInShare(path: string, file: string): boolean {
    return this.options.routes?.isTakenBack?.(path, file) ?? false;
  }

  wasDeletedInShare(path: string, file: string, contentHash?: string): boolean {
    return this.options.routes?.wasDeletedHere?.(path, file, contentHash) ?? false;
  }

  wasPublishedSince(file: string, time: number): boolean {
    return this.options.routes?.wasPublishedSince?.(file, time) ?? false;
  }

  underwayInShare(file: string): Underway | null {
    return this.options.routes?.underway?.(file) ?? null;
  }

  get hasShares(): boolean {
    return this.options.routes?.hasRoutes ?? false;
  }

  /**
   * A route that is moving out no longer counts as shared here, and isGivenBack is true for just
   * that state. So a path with a route gets a yes from one of the two, and a path without a route
   * from neither.
   */
  isInSharedFolder(path: string): boolean {
    const route = this.options.routes?.routeFor?.(path);
    return route != null && route.state !== "moving-out";
  }

  areInOneShare(path: string, other: string): boolean {
    const [share, others] = [path, other].map((each) => this.options.routes?.routeFor?.(each)?.shareSpaceId);
    // Two paths without a route both give undefined and would compare as equal; the first check
    // keeps them from passing for one share.
    return share !== undefined && share === others;
  }

  placeInShare(...file: Parameters<SyncRemote["placeInShare"]>): string | null | undefined {
    return this.options.routes?.placeOf?.(...file);
  }

  async isRefusedInShare(path: string, bytes: Uint8Array): Promise<boolean> {
    return (await this.options.routes?.refuses?.(path, bytes)) ?? false;
  }

  isUndecidedInShare(path: string, contentHash: string): boolean {
    return this.options.routes?.isUndecided?.(path, contentHash) ?? false;
  }

  isSecretInShare(path: string): boolean {
    return this.options.routes?.isSecret?.(path) ?? false;
  }

  writtenInShares(file: NewFile): readonly string[] {
    return this.options.routes?.writtenBeside?.(file) ?? [];
  }

  asksAboutInShare(conflictId: string, report: string): boolean {
    return this.options.routes?.asksAbout?.(conflictId, report) ?? false;
  }

  get closedShares(): readonly string[] {
    return this.options.routes?.closedFolders?.() ?? [];
  }

  makeWayInShare(path: string, file: SecretFile | null): void {
    this.options.routes?.makeWay?.(path, file);
  }

  holdBack(path: string): void {
    this.options.routes?.holdBack?.(path);
  }

  isChangingInShare(path: string | null): boolean {
    return this.options.routes?.isChanging?.(path) ?? false;
  }

  hasShareCaughtUp(path: string): boolean {
    return this.options.routes?.hasCaughtUp?.(path) ?? false;
  }

  isGivenBack(path: string): boolean {
    return this.options.routes?.routeFor?.(path)?.state === "moving-out";
  }

  get isShareOpening(): boolean {
    return this.options.routes?.isOpening?.() ?? false;
  }

  followsNotes(): boolean {
    return false;
  }

  async takesIn(): Promise<boolean> {
    return true;
  }

  /**
   * The path is taken out before sealing. It goes into the revision's place instead, which
   * sealRevision builds.
   */
  sealContent({ path: _, ...content }: ContentOfFile): Promise<SealedContent> {
    const { vaultKey, vaultId } = this.options;
    return sealContent(vaultKey, { vaultId, ...content }, this.options);
  }

  /**
   * Null tells the caller to send the whole file. The cheap checks come first, so `before`, which
   * has to fetch the earlier version, is awaited only when an update is still possible.
   */
  async sealUpdate({ file, path, bytes, compression, before }: UpdateOfFile): Promise<SealedContent | null> {
    // sendsUpdates is called apart from its options object, as send is in acknowledge, so neither
    // may rely on `this`.
    const { vaultKey, vaultId, sendsUpdates } = this.options;
    if (!this.takesUpdates || !sendsUpdates?.() || this.refused.has(path)) return null;
    // By the default rule, 4095 bytes give 0 and the file goes whole, while 10000 bytes allow an
    // update of up to 5000.
    const most = (this.options.longestUpdateOf ?? longestUpdateOf)(bytes.length);
    // With 31 updates counted in `compression` one more may follow; at 32 the file goes whole.
    const last = updatesIn(compression) < MAX_UPDATES && most > 0 ? await before() : null;
    return last && sealUpdate(vaultKey, { vaultId, file, bytes, compression, before: last, most }, this.options);
  }

  /**
   * The revision must carry its content inline, since the assertion checks nothing at run time.
   * `before` has to be the content that the update was made from.
   */
  openUpdate({ vaultId, encryptedContent }: FileRevision, meta: FilePayloadMeta, before: Uint8Array) {
    return decodeUpdate(this.options.vaultKey, { vaultId, meta, before, content: encryptedContent! });
  }

  sealLongContent({ file, bytes }: ContentOfFile): Promise<SealedContent> {
    const { vaultKey, vaultId } = this.options;
    return sealLongContent(vaultKey, { vaultId, file, bytes }, this.options);
  }

  /**
   * Null content stands for a deletion and is marked as such in the place, next to the path and
   * the parent revision.
   */
  sealRevision({ path, baseRevId, ...revision }: RevisionToSeal, content: SealedContent | null) {
    const { vaultKey, vaultId } = this.options;
    const place = { vaultId, path, parentRevId: baseRevId, deleted: content === null };
    return encodeSealedContent(vaultKey, { place, ...revision }, content, this.options);
  }

  sealMove(move: Omit<MovePayloadInput, "vaultId">) {
    const { vaultKey, vaultId } = this.options;
    return encodeMovePayload(vaultKey, { vaultId, ...move }, this.options);
  }

  isByOwner(): boolean {
    return true;
  }

  openMeta(received: FileRevision) {
    return openFileMeta(this.options.vaultKey, received, received.encryptedMeta);
  }

  openRevision(received: FileRevision, content: string | SealedBytes | null) {
    return decodeRevision(this.options.vaultKey, received, content, received.encryptedMeta);
  }

  lineageOf(revision: IncomingRevision): Promise<readonly RevisionAncestor[]> {
    return this.lineages.of(revision);
  }

  /**
   * Lists run from the head back to the oldest known revision, and one index means the same
   * revision in versions, revIds and inShare. For a deleted r3 after r2 and r1, versions are
   * [null, hash of r2, hash of r1], unless one of them was moved.
   */
  async historyAt(path: string): Promise<FileHistory> {
    const head = await this.askForHead(path);
    if (!head) return NO_HISTORY;
    const meta = await this.openMeta(head);
    const ancestors = await this.lineages.whole({ ...head, meta });
    const { revId, parentRevId, deleted } = head;
    // The head gets the same shape as its ancestors. Its hash is set to null for a deletion,
    // whatever its meta holds, because later steps recognise deletions by that.
    const steps = [{ ...meta, revId, parentRevId, contentHash: deleted ? null : meta.contentHash }, ...ancestors];
    const versions = steps.map(({ contentHash, moved }) => (moved ? SHARED : contentHash));
    const revIds = steps.map((step) => step.revId);
    const inShare = steps.map((step) => step.inShare ?? []);
    const after = afterShare(steps);
    // An oldest step that still names a parent shows that the lineage doesn't reach the beginning.
    // The head is in the list, so there is a last step.
    const isCutShort = steps.at(-1)!.parentRevId !== null;
    // Spreading false adds nothing, so a deleted head leaves the result without a `file`.
    const present = !head.deleted && { file: meta.file };
    // The newest deletion decides, even if the file has come back since. Without a deletion this
    // is false.
    const isMoved = steps.find(({ contentHash }) => contentHash === null)?.movedTo !== undefined;
    return { versions, revIds, inShare, isCutShort, isMoved, ...present, ...(after !== undefined && { after }) };
  }

  /**
   * Meant for revisions whose content lies beside the line: blobRef must be set, and nothing here
   * checks it.
   */
  download({ path, revId, blobRef }: FileRevision): Promise<SealedBytes | undefined> {
    return downloadContent({ ...this.options, questions: this.questions }, { path, revId, blobRef: blobRef! });
  }

  askForHead(path: string): Promise<FileRevision | null> {
    return this.questions.askForHead(path);
  }

  acknowledge(catchUpId: string): Promise<void> {
    const { vaultId, send } = this.options;
    return send({ type: "file-sync-catch-up-ack", vaultId, catchUpId });
  }

  /**
   * The notes are updated before Questions sees the frame, so whoever is waiting for the answer
   * already finds them current. A conflict makes the next content at that path go whole, and an
   * acknowledgement lifts this.
   */
  takeAnswer(frame: VaultServerFrame): boolean {
    // Each such frame replaces the earlier answer, so a server that no longer lists the capability
    // turns updates off again.
    if (frame.type === "file-sync-ok") this.takesUpdates = frame.capabilities.includes(VAULT_CAPABILITIES.fileUpdates);
    else if (frame.type === "file-revision-conflict") this.refused.add(frame.path);
    else if (frame.type === "file-revision-ack") this.refused.delete(frame.path);
    return this.questions.take(frame);
  }

  /**
   * What is known about refusals and updates outlasts the line; later frames change it.
   */
  lineLost(): void {
    this.questions.lineLost();
  }
}

/** What the last file that these revisions brought followed in a shared folder. */
function afterShare(steps: readonly RevisionAncestor[]): string | undefined {
  // Skips deletions at the top to reach the newest revision with content. If there is none, the
  // list stays empty and the result is undefined.
  const present = steps.findIndex(({ contentHash }) => contentHash !== null);
  const versions = present < 0 ? [] : steps.slice(present);
  const first = sinceDeletion(versions).at(-1);
  // A server that was set back has lost the first one. What the next one followed has never been in the folder.
  const isFirst = first?.parentRevId === null || first !== versions.at(-1);
  // Take hashes [h3, h2, null, h1] and a run since the deletion of h3 and h2: h2 isn't the last of
  // the list, so its `after` counts although it has a parent. Without the two older steps, h2
  // would be last with a parent, and the result undefined.
  return isFirst ? first?.after : undefined;
}
