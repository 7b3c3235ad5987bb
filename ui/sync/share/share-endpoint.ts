import { SHARE_CAPABILITIES } from "../../../shared/account/capabilities";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type {
  ShareClientFrame,
  ShareError,
  ShareKnownHead,
  ShareOperation,
  ShareServerFrame,
  ShareSyncCatchUp,
  ShareSyncStatus,
  ShareSyncSubscribe,
} from "../../../shared/account/share-frames";
import type { ShareRole } from "../../../shared/account/share-records";
import type { FileRevision } from "../../../shared/account/vault-frames";
import { isErrorNamed } from "../../../shared/fs/errors";
import { hashOf, hashOfFile } from "../../../shared/json/digest";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { WriteQueues } from "../../../shared/write-queues";
import type { MovedFile, NewFile, NoteMovedOut, SeenFile, Underway } from "../../records/sync/apply";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import type { ConflictReview } from "../../records/sync/conflict-review";
import type { AskForDeletions } from "../../records/sync/deletions";
import type { SyncEndpoint } from "../../records/sync/endpoint";
import type { FileMark } from "../../records/sync/manifest";
import type { FileOutboxEntry } from "../../records/sync/outbox";
import type { FileTraits, LeftShare, SecretFile, ShareHoldings } from "../../records/sync/share-routes";
import {
  type DeletedFile,
  type SharedTrash,
  SharedTrashError,
  type TrashedFile,
} from "../../records/sync/shared-trash";
import { MANY_GUEST_FILES } from "../../records/sync/sync-status";
import type { KnownFile, NoteText, SharingOperations } from "../../vault/data-layer/operations/sharing";
import { SHARE_LINK_BINDINGS_PATH } from "../../vault/data-layer/vault-files";
import { noteBeside } from "../../vault/fs/classification";
import { isAccountError } from "../account/account-error";
import { noteIdIn } from "../apply/note-identity";
import type { BlobTransfer } from "../engine/blobs";
import { FileSyncEngine } from "../engine/file-sync-engine";
import type { EngineOptions, ShownFiles } from "../engine/internals";
import type { EngineProgress } from "../engine/progress";
import { LineLostError } from "../engine/questions";
import { type ContentOfFile, WithheldError } from "../engine/remote";
import { backToShared } from "./back-to-shared";
import type { ShareFileCodec } from "./file-codec";
import { ShareCodecError } from "./file-metadata";
import { GuestFiles } from "./guest-files";
import { joinProgress } from "./join-progress";
import { MountedVault } from "./mounted-vault";
import { putOutside } from "./put-outside";
import { anySays, firstKnown } from "./route-table";
import { ShareCursor } from "./share-cursor";
import { ShareLinks, type ShareLinksOptions } from "./share-links";
import { type PresentFile, SharePresence } from "./share-presence";
import { NUMBERS_IN_ROW, ShareQuestions } from "./share-questions";
import { type CarriedFile, type SeenRevision, ShareRemote, type ShareRemoteOptions } from "./share-remote";
import { ShareTrash } from "./share-trash";

/** A shared folder as it lies in this vault. */
export interface MountedRoot {
  readonly rootScopeId: string;
  /** Asked each time, since folders move. The empty path is the whole vault. */
  folder(): string;
}

export interface ShareEndpointOptions
  extends Omit<EngineOptions, "vaultId" | "send">,
    Pick<ShareLinksOptions, "describeLinks" | "takeLinks">,
    Pick<ShareRemoteOptions, "hasMovedOn" | "isOfAnother" | "livesElsewhere" | "refusalOfContent"> {
  readonly shareSpaceId: string;
  readonly keyGeneration: number;
  /** What the names of this generation's records begin with. */
  readonly stateScope: string;
  readonly codec: ShareFileCodec;
  readonly roots: readonly MountedRoot[];
  /** The same folders under the key before, while all goes out under this one. */
  readonly lastKey?: Pick<ShareEndpoint, "sharedContent" | "reveal" | "isWithOthers">;
  readonly role: ShareRole;
  /** The name under which the others see whoever works here; null until it is known. */
  memberLabel?(): string | null;
  /** Replaces the server's limit, above which sealed content goes beside the line. */
  readonly maxInlineContentLength?: number;
  readonly transfer: BlobTransfer;
  /** Resolves once the line has taken the message. */
  send(message: ShareClientFrame | Uint8Array): Promise<void>;
  /** Begins the line anew, if there is one. */
  reconnect(): void;
  /** Fails with a `WithheldError` for a file of the vault that may not go to the members. */
  admit(path: string, bytes: Uint8Array, known: KnownFile): Promise<void>;
  /** As the data layer tells them, by the paths of the vault. */
  filesShownIn: SharingOperations["filesShownIn"];
  isSecretFile(path: string, known: KnownFile): Promise<boolean>;
  /** Whether a file of the others that lies beside a note, such as a canvas, may come into the vault. */
  takesIn(path: string, bytes: Uint8Array, isByOwner: boolean): Promise<boolean>;
  /** Told of what other people have made of a file, before it is taken in. */
  onMembersText?(path: string, bytes: Uint8Array): Promise<void>;
  /** Told of a file that turns out to be private: notes in which others have written may have named it before. */
  onPrivateFile?(path: string, isByOthers: (notePath: string) => boolean): Promise<void>;
  /** Whether others have named a private file in a note. */
  isOthersWish?(path: string, changed?: NoteText): Promise<boolean>;
  /** A file isn't for the others. It lies in another folder from now on. */
  onTakenOut?(path: string, folder: string): void;
  /** Another member begins to write in a file, or no longer does. */
  onPresence?(): void;
  /** Something was deleted, or is no longer in the trash. */
  onTrash?(): void;
  /** How things stand with the key, and what this member may do. */
  onStatus?(status: Pick<ShareSyncStatus, "keyStatus" | "role">): void;
  /** The share has another key by now. */
  onNewGeneration?(keyGeneration: number): void;
}

interface SyncedRoot {
  readonly rootScopeId: string;
  readonly vault: MountedVault;
  readonly remote: ShareRemote;
  readonly engine: FileSyncEngine;
}

/** What went wrong with a write for good, or until its author has another role. */
const LONG_DELAY_MS = ACCOUNT_LIMITS.maxShareDelayMs;
const WRITES: readonly ShareOperation[] = ["put", "delete", "blob-put"];
/** Files of the trash on their way to the share's next key. Each is in memory as a whole. */
const CARRIED_AT_ONCE = 8;
/** How long after it was found that a file has to stay here the trash is searched for what that held. */
const TIDY_MS = 500;

/**
 * The folders of one share on this device, over one line and with one key. Each has an engine of its own: a file that goes
 * from one to another is deleted there and new here, as for everybody who has only one of them.
 */
export class ShareEndpoint implements SyncEndpoint, ShareHoldings, Omit<SharedTrash, "onChange"> {
  private readonly roots: readonly SyncedRoot[];
  private readonly cursor: ShareCursor;
  private readonly questions: ShareQuestions;
  private readonly presence: SharePresence;
  private readonly links: ShareLinks | null;
  private readonly trash: ShareTrash;
  private readonly guestFiles: GuestFiles;
  /** Revisions are opened one after the other, so that they stay in the server's order. */
  private readonly frames = new WriteQueues();
  /** Grows with each line: what an older one brought comes again. */
  private line = 0;
  private isConnected = false;
  private role: ShareRole;
  private isGivenBack = false;
  private isOnHold = false;
  private mustTidy = false;
  private isTidying = false;
  private isTidyingSoon = false;

  constructor(private readonly options: ShareEndpointOptions) {
    const { roots, state, stateScope, role } = options;
    this.role = role;
    // The numbers of their writes depend on the order.
    const ordered = roots.toSorted((a, b) => (a.rootScopeId < b.rootScopeId ? -1 : 1));
    this.cursor = new ShareCursor(
      state,
      stateScope,
      ordered.map(({ rootScopeId }) => rootScopeId),
    );
    this.questions = new ShareQuestions(options);
    this.guestFiles = new GuestFiles(state, stateScope);
    this.presence = new SharePresence({ ...options, onChange: () => options.onPresence?.() });
    this.trash = new ShareTrash({
      ...options,
      remoteOf: (rootScopeId) => this.rootOf(rootScopeId)?.remote,
      bringBack: (file, bytes) => this.bringBack(file, bytes),
      isReturned: (file) => this.isReturned(file),
      onNoteReturned: async (note, text) => {
        const root = this.rootOf(note.rootScopeId);
        if (root?.engine.isPrivateAgain(note)) await this.hideDeleted(root, [text]);
      },
      onChange: () => options.onTrash?.(),
    });
    this.roots = ordered.map((root, index) => this.open(root, index));
    const [first] = ordered;
    this.links = first ? new ShareLinks({ ...options, ...first, ask: this.questions.ask }) : null;
  }

  /** Links lead elsewhere than before: the members are told, or this one asks. */
  refreshLinks(): void {
    if (this.isConnected && this.links && !this.isHeld) this.untilNextLine(this.links.refresh());
  }

  /** Nobody waits for it: the next line begins it anew. */
  private untilNextLine(work: Promise<void>): void {
    work.catch((error: unknown) => {
      if (!(error instanceof LineLostError)) this.options.onError(error);
    });
  }

  look(paths: readonly string[]): void {
    for (const { vault, engine } of this.roots) {
      // Of the whole vault nobody may know more than that something changed.
      const isAll = (path: string) => path === "" || path === vault.outside("");
      const inside = paths.flatMap((path) => (isAll(path) ? "" : (vault.inside(path) ?? [])));
      if (inside.length > 0) engine.look(inside);
    }
  }

  /** Tells the others that somebody writes in a file of the vault. */
  showWriting(path: string): void {
    const file = this.fileAt(path);
    if (file && this.isConnected && !this.isReadOnly && !this.isHeld)
      void this.presence.tell(file).catch(this.options.onError);
  }

  /** The names of the others who write in a file of the vault now. */
  editorsOf(path: string): readonly string[] {
    const file = this.fileAt(path);
    return file ? this.presence.editorsOf(file) : [];
  }

  async settled(): Promise<void> {
    await Promise.all(this.roots.map(({ engine }) => engine.settled()));
  }

  /** Resolves once this device has whatever the server had sent by now. Fails with the line. */
  async hearOut(): Promise<void> {
    await this.roots[0]?.remote.hear();
    await this.frames.run("", async () => {});
  }

  async sealKept(): Promise<void> {
    for (const { engine } of this.roots) await engine.sealKept();
  }

  async stop(): Promise<void> {
    this.setConnected(false);
    this.questions.end();
    await Promise.all(this.roots.map(({ engine }) => engine.stop()));
  }

  /** Whether nothing leaves from here. */
  get isReadOnly(): boolean {
    return this.role === "viewer" || this.isGivenBack;
  }

  /** Leaves the folders to the vault. What others still send comes in. */
  giveBack(): void {
    this.isGivenBack = true;
    // What somebody is asked about here is for the vault to ask from now on.
    for (const { engine } of this.roots) engine.letGo();
  }

  /** Whether nothing new leaves for now, since somebody may have the share's key who is no longer in it. */
  get isHeld(): boolean {
    return this.isOnHold;
  }

  hold(isHeld: boolean): void {
    if (isHeld === this.isOnHold) return;
    this.isOnHold = isHeld;
    this.hurry();
    this.refreshLinks();
  }

  /** Whether everybody has what lies here, and this device what others have. */
  get isSettled(): boolean {
    const { pendingLocal, pendingRemote } = this.progress();
    return this.isConnected && pendingLocal + pendingRemote === 0;
  }

  /** Whether nothing more leaves from here, apart from files that this device can't read. */
  get hasSentAll(): boolean {
    return this.roots.every(({ engine }) => engine.progress().pendingLocal <= engine.countUnreadable());
  }

  hurry(): void {
    for (const { engine } of this.roots) engine.hurry();
  }

  async readPart(part: number): Promise<void> {
    for (const { engine } of this.roots) await engine.readPart(part);
  }

  /** Of all folders together. */
  progress(): EngineProgress {
    const { conflicts, ...progress } = joinProgress(
      this.roots.map(({ vault, engine }) => ({ ...engine.progress(), outside: (path) => vault.outside(path) })),
    );
    return { ...progress, conflicts: conflicts.map((conflict) => ({ ...conflict, isShared: true })) };
  }

  holds(path: string, isHere: boolean): boolean {
    const at = this.find(path);
    return at?.engine.hasSettled(at.path, isHere) ?? false;
  }

  hasLike(file: FileTraits): boolean {
    return this.roots.some(({ engine }) => engine.hasLike(file));
  }

  async hasMovedHere(file: MovedFile, besides = ""): Promise<boolean> {
    for (const { vault, engine } of this.roots) {
      if (vault.inside(besides) !== null) continue;
      if (await engine.hasMovedHere({ ...file, from: vault.elsewhere(file.from) })) return true;
    }
    return false;
  }

  async numberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null> {
    for (const { vault, engine } of this.roots) {
      const number = await engine.numberOf(vault.inside(path) ?? "", noteId, seen);
      if (number !== null) return number;
    }
    return null;
  }

  async joinMoved(note: NoteMovedOut, besides = ""): Promise<boolean> {
    for (const { vault, engine } of this.roots) {
      if (vault.inside(besides) !== null) continue;
      const isJoined = note.isFromShare
        ? vault.withOther(note.from, (from) => engine.joinMoved({ ...note, from }))
        : engine.joinMoved({ ...note, from: vault.inside(note.from) ?? "" });
      if (await isJoined) return true;
    }
    return false;
  }

  bringBackMoved(file: string): void {
    for (const { engine } of this.roots) engine.bringBackMoved(file);
  }

  placeOf(path: string, noteId: string | null, file?: string): string | null {
    for (const { vault, engine } of this.roots) {
      const place = engine.placeOf(vault.inside(path), noteId, file);
      if (place !== null) return vault.outside(place);
    }
    return null;
  }

  refused(path: string): boolean {
    const at = this.find(path);
    // What lies beside a private note is private, too.
    return at !== null && [at.path, noteBeside(at.path)].some((file) => at.engine.isWithheld(file));
  }

  isUndecided(path: string, contentHash: string): boolean {
    const at = this.find(path);
    return at?.engine.isUndecided(at.path, contentHash) ?? false;
  }

  refuses(path: string, bytes: Uint8Array): Promise<boolean> {
    const isWithheld = (error: unknown) => error instanceof WithheldError;
    return this.options.admit(path, bytes, this.known(path)).then(() => false, isWithheld);
  }

  markAt(path: string): FileMark | undefined {
    const at = this.find(path);
    return at?.engine.markAt(at.path);
  }

  /** Of a share, the vault's own line tells what stays here. */
  async takeIgnoreRules(): Promise<void> {}

  async keepSecret(path: string, contentHash?: string): Promise<void> {
    const at = this.find(path);
    await at?.engine.keepSecret(at.path, contentHash);
  }

  async leaveName(path: string, contentHash: string): Promise<boolean> {
    const at = this.find(path);
    return at ? at.engine.leaveName(at.path, contentHash) : false;
  }

  async reveal(path: string): Promise<void> {
    const at = this.find(path);
    await at?.engine.reveal(at.path);
    // The vault's engine asks at once what the share says.
    await this.options.before?.reveal(path);
  }

  isSecret(path: string): boolean {
    const at = this.find(path);
    return at?.engine.isSecret(at.path) ?? false;
  }

  writtenBeside(file: NewFile): readonly string[] {
    return this.roots.flatMap(({ vault, engine }) => engine.writtenBeside(file).map((path) => vault.outside(path)));
  }

  asksAbout(conflictId: string, report: string): boolean {
    const at = this.find(report);
    return at?.engine.asksAbout(conflictId, at.path) ?? false;
  }

  makeWay(path: string, file: SecretFile | null): void {
    const at = this.find(path);
    at?.engine.makeWay(at.path, file);
  }

  fileMeantBy(note: string, path: string): string | null {
    const [from, to] = [this.find(note), this.find(path)];
    if (!from || from.engine !== to?.engine) return null;
    const found = to.engine.fileMeantBy(from.path, to.path);
    return found === null ? null : to.vault.outside(found);
  }

  namesInNotes(path: string): readonly string[] {
    const at = this.find(path);
    return at ? at.engine.namesInNotes(at.path).map((name) => at.vault.outside(name)) : [];
  }

  /** What the question who may see a file has to know besides. Paths are those of the vault. */
  private known(path: string): KnownFile {
    const at = this.find(path);
    const mark = at?.engine.markAt(at.path) ?? (this.options.before?.isSecret(path) ? "secret" : undefined);
    // Under a new key, all goes out anew that the others have.
    const sharedContent = async () =>
      (await this.sharedContent(path)) ?? (await this.options.lastKey?.sharedContent(path)) ?? null;
    const { isByOthers, isWithOthers } = this;
    return { mark, isByOthers, isWithOthers, isNew: at?.engine.isNew(at.path) ?? true, sharedContent };
  }

  /** Under a new key, all are sent anew that the others have. */
  readonly isWithOthers = (path: string, noteId: string): boolean => {
    const at = this.find(path);
    const isKnown = at?.engine.isWithOthers(at.path, noteId) === true;
    return isKnown || this.options.lastKey?.isWithOthers(path, noteId) === true;
  };

  private readonly isByOthers = (note: string): boolean => {
    const at = this.find(note);
    return at?.engine.isByOthers(at.path) ?? false;
  };

  async sharedContent(path: string | null, file?: string, left?: LeftShare): Promise<Uint8Array | null> {
    const at = path === null ? null : this.find(path);
    for (const { engine } of path === null ? this.roots : at ? [at] : []) {
      const bytes = await (left ? engine.contentBefore(file!, left) : engine.acceptedContent(at?.path ?? null, file));
      if (bytes) return bytes;
    }
    return null;
  }

  async sharedHash(path: string, file: string): Promise<string | null> {
    const at = this.find(path);
    return (await at?.engine.acceptedHash(at.path, file)) ?? null;
  }

  isOutdated(file: string, contentHash?: string): boolean | undefined {
    return anySays(this.roots, ({ engine }) => engine.isOutdated(file, contentHash));
  }

  isTakenBack(path: string, file: string): boolean {
    const at = this.find(path);
    return at?.engine.wasTakenBack(at.path, file) ?? false;
  }

  wasDeletedHere(path: string, file: string, contentHash?: string): boolean {
    return this.find(path)?.engine.wasDeletedHere(file, this.isGivenBack ? contentHash : undefined) ?? false;
  }

  wasPublishedSince(file: string, time: number): boolean {
    return this.roots.some(({ engine }) => engine.wasPublishedSince(file, time));
  }

  underway(file: string): Underway | null {
    return firstKnown(this.roots, ({ engine }) => engine.underway(file));
  }

  async backToShared(path: string): Promise<void> {
    for (const { vault: folder, engine } of this.roots) {
      const inside = folder.inside(path);
      if (inside === null) continue;
      const shared = await engine.acceptedContent(inside);
      const copy = shared && { vault: this.options.vault, folder, path: inside, shared };
      const isBack = copy && (await backToShared(copy, (...place) => this.options.onTakenOut?.(...place)));
      // It was deleted here, or this device no longer knows what the others have.
      if (!isBack) await engine.giveBack(inside);
      engine.look([inside]);
    }
  }

  holdBack(path: string): void {
    const at = this.find(path);
    at?.engine.holdBack(at.path);
  }

  isChanging(path: string | null): boolean {
    if (path === null) return this.roots.some(({ engine }) => engine.isChanging(null));
    const at = this.find(path);
    return at?.engine.isChanging(at.path) ?? false;
  }

  async listDeleted(): Promise<readonly DeletedFile[]> {
    const files = await this.trash.list();
    return files.flatMap((file) => {
      const { ref, path, deletedAt, size, isEarlierVersion } = file;
      const root = this.isReturned(file) ? undefined : this.rootOf(file.rootScopeId);
      const what = { ref, deletedAt, size, ...(isEarlierVersion && { isEarlierVersion }) };
      return root ? [{ ...what, path: root.vault.outside(path) }] : [];
    });
  }

  private isReturned(file: TrashedFile): boolean {
    return file.isPrivate === true || this.rootOf(file.rootScopeId)?.engine.hasReturned(file) === true;
  }

  /** Whoever comes later finds nothing in the trash that is back, or private by now. */
  private async tidyTrash(): Promise<void> {
    this.mustTidy = this.role === "owner";
    if (this.isTidying) return;
    this.isTidying = true;
    try {
      while (this.mustTidy) {
        this.mustTidy = false;
        await this.trash.purgeReturned();
      }
    } finally {
      this.isTidying = false;
    }
  }

  /**
   * What has to stay here may be back from the trash, and never leave again. As the application starts, many such files are
   * found one after the other: one look is enough for them all.
   */
  private tidySoon(): void {
    const { setTimer = setTimeout } = this.options;
    if (this.role !== "owner" || this.isTidyingSoon) return;
    this.isTidyingSoon = true;
    setTimer(() => {
      this.isTidyingSoon = false;
      if (this.isConnected) this.untilNextLine(this.tidyTrash());
    }, TIDY_MS);
  }

  restoreDeleted(ref: string): Promise<void> {
    return this.trash.restore(ref);
  }

  purgeDeleted(ref: string): Promise<void> {
    return this.trash.purge(ref);
  }

  /** Has the share's next key open what others have and this device doesn't, or may no longer send. */
  async carryAbsentTo(next: ShareEndpoint): Promise<void> {
    for (const { rootScopeId, remote, engine } of this.roots) {
      const after = next.rootOf(rootScopeId)?.remote;
      if (!after) continue;
      const carry = async (file: CarriedFile) => {
        const bytes = await remote.presentContentOf(file.file, () => engine.keptVersionOf(file.file));
        if (bytes) await after.putCarried(file, bytes);
      };
      const missing = remote.filesMissingIn(after, engine.hasUndecidedDeletions);
      for (const file of missing) await carry(file).catch(this.unlessUnsealable);
      for (const file of engine.passedOver()) {
        await remote.carryNewestTo(after, file).catch((error: unknown) => {
          if (error instanceof LineLostError) throw error;
          // A file that nobody can fetch must not keep the old key in use.
          this.options.onError(error);
        });
      }
    }
  }

  /**
   * The same for what was deleted under this one, as far as it can be had. Nobody may write meanwhile: several files go at
   * once, and another try goes on where the line broke.
   */
  async carryTrashTo(next: ShareEndpoint): Promise<void> {
    const nameOf = ({ rootScopeId, file }: TrashedFile) => `${rootScopeId}/${file}`;
    const carried = new Set((await next.trash.list()).map(nameOf));
    let cut: unknown;
    const carry = async (file: TrashedFile) => {
      if (cut || carried.has(nameOf(file))) return;
      try {
        const bytes = await this.trash.read(file);
        if (bytes) await next.rootOf(file.rootScopeId)?.remote.putCarried(file, bytes);
      } catch (error) {
        if (error instanceof LineLostError || isAccountError(error, "AccountTransportError")) cut = error;
        else this.options.onError(error);
      }
    };
    await runWithConcurrency(await this.trash.list(), CARRIED_AT_ONCE, carry);
    if (cut) throw cut;
  }

  /** No member keeps the others from a new key by a file that can't be sealed anew. */
  private readonly unlessUnsealable = (error: unknown) => {
    if (!(error instanceof ShareCodecError)) throw error;
    this.options.onError(error);
  };

  /** Whether a file may not leave as it is, by its path in one of the folders. */
  isWithheld(rootScopeId: string, path: string): boolean {
    return this.rootOf(rootScopeId)?.engine.isWithheld(path) ?? false;
  }

  async inspectConflict(path: string, conflictId: string, isWhole?: boolean): Promise<ConflictReview> {
    const at = this.find(path);
    return at ? at.engine.inspectConflict(at.path, conflictId, isWhole) : { state: "cleared" };
  }

  async resolveConflict(request: ConflictResolutionRequest): Promise<ConflictResolutionResult> {
    const at = this.find(request.path);
    if (!at) return { ...request, kind: "no-longer-active" };
    return { ...(await at.engine.resolveConflict({ ...request, path: at.path })), path: request.path };
  }

  async retryQuarantinedRevision(path: string): Promise<void> {
    const at = this.find(path);
    if (!at) return;
    const isUnwanted = at.engine
      .progress()
      .quarantinedRevisions.some((revision) => revision.path === at.path && revision.problem === MANY_GUEST_FILES);
    if (isUnwanted) await this.guestFiles.allowMore();
    await at.engine.retryQuarantinedRevision(at.path);
    // Another file may have the name, and the server was asked for that one.
    await this.fetchAll();
  }

  /** Has everything come that this device doesn't have. */
  private async fetchAll(): Promise<void> {
    await this.cursor.forget();
    this.options.reconnect();
  }

  async dismissQuarantinedRevision(path: string): Promise<void> {
    const at = this.find(path);
    await at?.engine.dismissQuarantinedRevision(at.path);
  }

  async retryUploads(): Promise<void> {
    await Promise.all(this.roots.map(({ engine }) => engine.retryUploads()));
  }

  /** What goes first over a new line. */
  async buildSubscribe(accountSessionToken: string): Promise<ShareSyncSubscribe> {
    const { shareSpaceId, keyGeneration, deviceId } = this.options;
    // Records that aren't read yet know no heads.
    const wanted = await Promise.all(this.roots.map(({ engine }) => engine.wantsSetAside()));
    if (wanted.includes(true)) await this.cursor.forget();
    const resumeCursor = await this.cursor.read();
    return {
      ...{ type: "share-file-sync-subscribe", shareSpaceId, keyGeneration, accountSessionToken, deviceId },
      capabilities: SHARE_CAPABILITIES,
      knownHeads: resumeCursor === null ? await this.knownHeads() : [],
      ...(resumeCursor !== null && { resumeCursor }),
    };
  }

  setConnected(isConnected: boolean): void {
    this.line += 1;
    this.isConnected = isConnected;
    this.cursor.restart();
    if (!isConnected) this.questions.lineLost();
    if (!isConnected) this.presence.clear();
    if (!isConnected) this.links?.lineLost();
    for (const { engine } of this.roots) engine.setConnected(isConnected);
  }

  receive(frame: ShareServerFrame): void {
    if (this.questions.take(frame)) return;
    const { line } = this;
    const isCurrent = () => this.isConnected && this.line === line;
    void this.frames.run("", async () => {
      if (isCurrent()) await this.take(frame, isCurrent).catch(this.options.onError);
    });
  }

  private async take(frame: ShareServerFrame, isCurrent: () => boolean): Promise<void> {
    const { shareSpaceId: vaultId } = this.options;
    switch (frame.type) {
      case "share-file-sync-catch-up":
        return this.takePage(frame, isCurrent);
      case "share-file-revision": {
        const root = this.rootOf(frame.revision.rootScopeId);
        const revision = await root?.remote.read(frame.revision);
        if (!revision || !isCurrent()) return;
        if (isAboutLinks(revision)) {
          // Two devices of the owner would correct each other.
          if (this.options.takeLinks) this.refreshLinks();
        } else root!.engine.handleServerMessage({ type: "file-revision", vaultId, revision });
        return;
      }
      case "share-file-revision-ack": {
        const { revId, clientSeq } = frame;
        const answer = {
          type: "file-revision-ack",
          vaultId,
          path: "",
          revId,
          clientSeq: this.localSeq(clientSeq),
        } as const;
        return this.rootOf(frame.rootScopeId)?.engine.handleServerMessage(answer);
      }
      case "share-file-revision-conflict": {
        const root = this.rootOf(frame.rootScopeId);
        const current = await root?.remote.read(frame.current);
        if (!current || !isCurrent()) return;
        const place = { vaultId, path: current.path, clientSeq: this.localSeq(frame.clientSeq) };
        return root!.engine.handleServerMessage({ type: "file-revision-conflict", ...place, current });
      }
      case "share-file-presence":
        return this.presence.take(frame);
      case "share-file-error":
        return this.writeRefused(frame);
      case "share-file-rate-limited":
        return this.delayed(frame.clientSeq, frame.retryAfterMs);
      case "share-file-sync-status":
        this.role = frame.role;
        if (this.role === "viewer") for (const { engine } of this.roots) engine.beginReading();
        // What could not leave until now may.
        this.hurry();
        this.options.onStatus?.(frame);
        return;
      case "share-file-key-generation-mismatch":
        this.options.onNewGeneration?.(frame.activeKeyGeneration);
        return;
    }
  }

  private async takePage(page: ShareSyncCatchUp, isCurrent: () => boolean): Promise<void> {
    const { shareSpaceId: vaultId } = this.options;
    const catchUpId = this.cursor.begin(page.nextCursor);
    const read = await Promise.all(
      page.revisions.map(async (revision) => {
        const root = this.rootOf(revision.rootScopeId);
        return root && { root, revision: await root.remote.read(revision) };
      }),
    );
    if (!isCurrent()) return;
    for (const root of this.roots) {
      const revisions = read.flatMap((item) =>
        item?.root === root && !isAboutLinks(item.revision) ? [item.revision] : [],
      );
      const counts = { totalChanges: revisions.length, resumeCursor: "" };
      root.engine.handleServerMessage({ type: "file-sync-catch-up", vaultId, catchUpId, revisions, ...counts });
      if (!page.done) continue;
      const nothing = { changes: [], missingLocal: [], capabilities: [] };
      root.engine.handleServerMessage({ type: "file-sync-ok", vaultId, ...nothing });
    }
    if (!page.done) return;
    this.refreshLinks();
    if (this.role === "owner") this.untilNextLine(this.trash.purgeOld());
    this.untilNextLine(this.tidyTrash());
  }

  private writeRefused({ operation, clientSeq, code }: ShareError): void {
    if (clientSeq === null || !WRITES.includes(operation)) return;
    const { shareSpaceId: vaultId } = this.options;
    if (code === "forbidden") {
      // The server may say only later that the owner has changed what this member may do.
      this.role = "viewer";
      const refusal = { type: "put-forbidden", clientSeq: this.localSeq(clientSeq) } as const;
      this.rootOfSeq(clientSeq)?.engine.handleServerMessage(refusal);
      return;
    }
    if (code !== "storage-full" && code !== "blob-missing") {
      this.delayed(clientSeq, LONG_DELAY_MS);
      return;
    }
    const answer = { type: "error", vaultId, message: code, path: "", clientSeq: this.localSeq(clientSeq) } as const;
    const known = code === "storage-full" ? "storageFull" : "blobMissing";
    const root = this.rootOfSeq(clientSeq);
    if (code === "storage-full") root?.remote.refusedForRoom();
    root?.engine.handleServerMessage({ ...answer, code: known });
  }

  private delayed(clientSeq: number, retryAfterMs: number): void {
    const answer = { type: "put-delayed", clientSeq: this.localSeq(clientSeq), retryAfterMs } as const;
    this.rootOfSeq(clientSeq)?.engine.handleServerMessage(answer);
  }

  private async knownHeads(): Promise<ShareKnownHead[]> {
    const heads: ShareKnownHead[] = [];
    for (const { remote } of this.roots) {
      heads.push(...(await remote.knownHeads(ACCOUNT_LIMITS.maxKnownHeads - heads.length)));
    }
    return heads;
  }

  private open(root: MountedRoot, index: number): SyncedRoot {
    const { options, questions, cursor } = this;
    const { rootScopeId } = root;
    const vault = new MountedVault(
      options.vault,
      () => root.folder(),
      (file) => void this.guestFiles.replaced(file).catch(options.onError),
    );
    const { before, isPersonal, noteOf, askForDeletions, askForLeftovers } = options;
    const outside = (paths: readonly string[]) => paths.map((path) => vault.outside(path));
    const ofVault = {
      ...(askForDeletions && {
        askForDeletions: (...[paths, , signal]: Parameters<AskForDeletions>) =>
          askForDeletions(outside(paths), { folder: root.folder(), isGone: false }, signal),
      }),
      ...(askForLeftovers && { askForLeftovers: (paths: readonly string[]) => askForLeftovers(outside(paths)) }),
      ...(before && { before: vault.seenFrom(before) }),
      ...(isPersonal && { isPersonal: (path: string) => isPersonal(vault.outside(path)) }),
      ...(noteOf && { noteOf: (path: string) => vault.inside(noteOf(vault.outside(path)) ?? "") }),
    };
    const admit = async (content: ContentOfFile) => {
      const { file, path, bytes } = content;
      if (ofVault.before?.isIgnored(path)) throw new WithheldError("kept-here");
      const isCopyOfSecret = async () => (await engine.isCopyOfSecret(content)) || this.isPrivateOutside(content);
      const sentBefore = () => engine.acceptedContent(path, file);
      const known = { ...this.known(vault.outside(path)), isCopyOfSecret, sentBefore };
      // First, since one that is private itself is taken back from whoever has it, and a copy of such a note isn't.
      await options.admit(vault.outside(path), bytes, known);
      const noteId = noteIdIn(path, bytes);
      // The others have this one. A private copy of it that lies elsewhere stays there, and takes nothing from them.
      if (noteId !== null && this.isWithOthers(vault.outside(path), noteId)) return;
      for (const files of [engine, ofVault.before]) {
        if (await files?.isPrivateElsewhere(file, path, noteId)) throw new WithheldError("duplicate-note-identity");
      }
    };
    const ports = {
      ...options,
      rootScopeId,
      isReadOnly: () => this.isReadOnly,
      isHeld: () => this.isHeld,
      isForNobody: () => this.role === "viewer",
      mayWithdraw: () => this.role === "owner",
      isOfAnother: (path: string) => options.isOfAnother?.(vault.outside(path)) ?? false,
      hasMovedOn: async ({ from, ...file }: MovedFile) => {
        const moved = { ...file, from: vault.outside(from), since: engine.goneSince(file.file) };
        return (await options.hasMovedOn?.(moved)) === true;
      },
      admit: async (content: ContentOfFile) => {
        const isWithdrawn = engine.isWithdrawn(content.file);
        await admit(content).catch(async (error: unknown) => {
          // It was taken back for the same reason.
          const isKnown = isWithdrawn && this.role === "owner" && error instanceof WithheldError;
          if (isKnown) await engine.settleWithdrawal(content.file);
          throw error;
        });
        // The owner's other devices may hear only later that it is private.
        if (isWithdrawn) throw new WithheldError("withdrawn");
      },
      onLeaving: (content: ContentOfFile) => engine.revealShown(content),
      takesIn: (path: string, ...revision: [Uint8Array, boolean]) => options.takesIn(vault.outside(path), ...revision),
      onMembersText: async (path: string, bytes: Uint8Array) => {
        // Members have nothing here that others could name but their private files.
        if (this.role !== "owner" && !engine.isSecret(null)) return;
        await options.onMembersText?.(vault.outside(path), bytes).catch((error: unknown) => {
          console.warn("[sync] what others name in a note could not be noted", error);
        });
      },
      guestFiles: this.guestFiles,
      clientSeqOf: ({ clientSeq }: FileOutboxEntry) => clientSeq * NUMBERS_IN_ROW + index,
      ask: questions.ask,
      onAudience: () => this.untilNextLine(this.tidyTrash()),
      onSeen: (seen: SeenRevision) => {
        this.trash.see(seen, remotes[0]?.noteIdOf(seen.meta.fileId));
        if (seen.meta.trashedAt !== undefined) this.tidySoon();
      },
      pageTaken: (page: string, isWhole: boolean) => cursor.taken(page, isWhole),
      fetchAll: () => this.fetchAll(),
    };
    const remotes: ShareRemote[] = [];
    const isOwnVault = options.role === "owner";
    const putOutsideFolder = (path: string) =>
      putOutside({ vault: options.vault, folder: vault, path, isOwnVault }, (...place) =>
        options.onTakenOut?.(...place),
      );
    const engine: FileSyncEngine = new FileSyncEngine(
      {
        ...options,
        ...ofVault,
        vaultId: `${options.stateScope}:${rootScopeId}`,
        vault,
        putOutside: putOutsideFolder,
        onWithheld: (path, reason) => {
          this.tidySoon();
          if (path === null || reason !== "private-asset") return;
          const isByOthers = (note: string) => engine.isKnownByOthers(vault.inside(note) ?? "");
          options.onPrivateFile?.(vault.outside(path), isByOthers).catch(options.onError);
        },
        shownFiles: this.shownFiles(rootScopeId, vault),
        hasPlaceOutside: () => vault.outside("") !== "",
      },
      (manifest) => {
        remotes.push(new ShareRemote(ports, manifest));
        return remotes[0]!;
      },
    );
    return { rootScopeId, vault, remote: remotes[0]!, engine };
  }

  private shownFiles(rootScopeId: string, vault: MountedVault): ShownFiles {
    const { lastKey = null } = this.options;
    return {
      lastKey: lastKey && {
        acceptedContent: (file) => lastKey.sharedContent(null, file),
        reveal: (path) => lastKey.reveal(vault.outside(path)),
      },
      shownIn: async (path, text) => {
        const files = await this.options.filesShownIn(vault.outside(path), text);
        return new Map(
          [...files].flatMap(([place, isPicture]) => {
            const inside = vault.inside(place);
            return inside === null ? [] : [[inside, isPicture] as const];
          }),
        );
      },
      isOthersWish: async (path, changed) => {
        const text = changed && { ...changed, path: vault.outside(changed.path) };
        return (await this.options.isOthersWish?.(vault.outside(path), text)) === true;
      },
      // Members, too, may go on showing what they have had.
      // One that no note shows is its owner's, too: they may have deleted the private note that did.
      isShownToOthers: async (path) =>
        !(await this.options.isSecretFile(vault.outside(path), { isCopyOfSecret: async () => true })),
      hideDeleted: (texts) => this.hideDeleted({ rootScopeId, vault }, texts),
      isPrivate: (path) => this.options.isSecretFile(vault.outside(path), this.known(vault.outside(path))),
    };
  }

  /** Takes out of the trash what these texts of a private note show, and no note for others does. */
  private async hideDeleted(
    { rootScopeId, vault }: Pick<SyncedRoot, "rootScopeId" | "vault">,
    texts: readonly Uint8Array[],
  ): Promise<void> {
    await this.trash.hideNamedIn(texts, async (file) => {
      if (file.rootScopeId !== rootScopeId) return false;
      return this.options.isSecretFile(vault.outside(file.path), { isCopyOfSecret: async () => true });
    });
    this.tidySoon();
  }

  /** Whether private notes alone show the same file elsewhere in the vault, or did until another program moved it here. */
  private async isPrivateOutside({ bytes, contentHash }: ContentOfFile): Promise<boolean> {
    const { before, isSecretFile } = this.options;
    if (!before || bytes.length === 0) return false;
    for (const place of before.placesWith(contentHash ?? (await hashOfFile(bytes)))) {
      if (this.find(place) === null && (await isSecretFile(place, { isByOthers: this.isByOthers }))) return true;
    }
    return false;
  }

  private async bringBack({ rootScopeId, path, isEarlierVersion }: TrashedFile, bytes: Uint8Array): Promise<void> {
    const { vault, engine } = this.rootOf(rootScopeId)!;
    await vault.inTurn([path], async () => {
      const isReplacing = isEarlierVersion && (await vault.fs.stat(path))?.kind === "file";
      const writing = isReplacing ? replaceFile(vault, path, bytes) : vault.fs.writeNew(path, bytes);
      await writing.catch((error: unknown) => {
        const isTaken = isErrorNamed(error, "AlreadyExistsError") || isErrorNamed(error, "PathIdentityError");
        throw isTaken ? new SharedTrashError("restore-path-taken") : error;
      });
      await vault.changed([{ kind: "upsert", path, bytes }]);
    });
    engine.look([path]);
  }

  /** The engine that has a file of the vault, with the file's path there. */
  private find(path: string): (Pick<SyncedRoot, "vault" | "engine"> & { readonly path: string }) | null {
    for (const { vault, engine } of this.roots) {
      const inside = vault.inside(path);
      if (inside !== null) return { vault, engine, path: inside };
    }
    return null;
  }

  private fileAt(path: string): PresentFile | null {
    for (const { rootScopeId, vault, remote } of this.roots) {
      const inside = vault.inside(path);
      const fileId = inside === null ? undefined : remote.fileAt(inside);
      if (fileId !== undefined) return { rootScopeId, fileId };
    }
    return null;
  }

  private rootOf(rootScopeId: string): SyncedRoot | undefined {
    return this.roots.find((root) => root.rootScopeId === rootScopeId);
  }

  private rootOfSeq(clientSeq: number): SyncedRoot | undefined {
    return this.roots[clientSeq % NUMBERS_IN_ROW];
  }

  private localSeq(clientSeq: number): number {
    return Math.floor(clientSeq / NUMBERS_IN_ROW);
  }
}

/** What the file holds now goes into the trash of this device first. */
async function replaceFile(vault: MountedVault, path: string, bytes: Uint8Array): Promise<void> {
  const present = await vault.fs.read(path);
  const why = { source: "share-restore", reason: "replaced by an earlier version" };
  await vault.keep({ path, bytes: present, ...why, retention: "safety-trash" });
  await vault.fs.write(path, bytes, { replaces: { size: present.length, sha256: await hashOf(present) } });
}

/** Where links lead lies in no folder. */
function isAboutLinks({ path }: FileRevision): boolean {
  return path === SHARE_LINK_BINDINGS_PATH;
}
