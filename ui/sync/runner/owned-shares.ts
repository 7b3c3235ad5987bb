import type { ShareSpaceDetails } from "../../../shared/account/share-records";
import { isErrorNamed } from "../../../shared/fs/errors";
import { isInFolder } from "../../../shared/fs/paths";
import { asPlainObject, jsonEqual } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import type { MovedFile } from "../../records/sync/apply";
import { OWNER_SHARES_PATH, SHARE_KEYS_PATH } from "../../records/sync/constants";
import type { AskForDeletions } from "../../records/sync/deletions";
import type { ShareHealth } from "../../records/sync/sync-status";
import { UndecidedError } from "../../vault/fs/share-admission";
import { notePath } from "../../vault/index/path-rules";
import { pathAfterMoves } from "../../vault/references/repair-plan";
import { AccountError, isAccountError } from "../account/account-error";
import { WithheldError } from "../engine/remote";
import { onSharingKeyOpened } from "../share/device-sharing-keys";
import { orWithhold } from "../share/or-withhold";
import { OwnedShareRecords } from "../share/owned-state";
import { isGivenBack, isStopping, type OwnerShareEntry, offeredNames } from "../share/owner-shares";
import { OwnerSharingError } from "../share/owner-sharing-error";
import { NO_HOLDINGS } from "../share/route-table";
import type { ShareEndpoint } from "../share/share-endpoint";
import { stopBlockers } from "../share/stop-blockers";
import { tellNames } from "../share/tell-names";
import type { ShareKeys } from "../share/workspace-metadata";
import { GoneFolders, RENAMING_MS } from "./gone-folders";
import { JoinedTrash } from "./joined-trash";
import { LeftPlaces } from "./left-places";
import { NestedShares } from "./nested-shares";
import { NewKeys } from "./new-keys";
import { type OwnerTools, ownerToolsOf } from "./owner-tools";
import { ShareClosedError, ShareConnection, type ShareConnectionOptions } from "./share-connection";
import { SharedPlaces } from "./shared-places";
import { SharesPresence } from "./shares-presence";
import type { SyncRunnerOptions } from "./sync-runner";
import type { OwnedSharesPorts, RunningShares } from "./sync-source";
import { TWINS_MS, TwinShares, type TwinSharesOptions } from "./twin-shares";
import { UnmetShares } from "./unmet-shares";

/** Whatever keeps a share from working is tried again after so long. */
const RETRY_MS = 60_000;
/** All files of a share have to leave once more to find out whether there is room for them by now. */
const FULL_RETRY_MS = 60 * 60_000;
/** The vault goes through all that it knows when shares take other files than before. It has other things to do, too. */
const REFUSALS_MS = 1000;
/** What was written where a shared folder lay until a moment ago follows it so soon. */
const LATE_LOOK_MS = 2000;
/** Where links lead is told once for all that somebody writes in this time. */
const LINKS_MS = 5000;
/** The server says when somebody who was invited has set up sharing. If that gets lost, they wait no longer than this. */
export const INVITING_MS = 5 * 60_000;

/**
 * The folders of this vault that its owner shares. Their shares carry them instead of the vault, also to the owner's other
 * devices. What `OwnerShares` says decides, whichever device has written it.
 */
export class OwnedShares implements RunningShares {
  private readonly tools: OwnerTools;
  private readonly newKeys: NewKeys;
  readonly presence: SharesPresence;
  readonly trash = new JoinedTrash(() => this.engines());
  private readonly places: SharedPlaces;
  private readonly left: LeftPlaces;
  private readonly gone: GoneFolders;
  private readonly nested: NestedShares;
  private readonly twins: TwinShares;
  private readonly unmet: UnmetShares;
  private readonly open = new Map<string, ShareConnection>();
  private readonly endings: (() => void)[] = [];
  private refreshing: Promise<void> = Promise.resolve();
  private retry: ReturnType<typeof setTimeout> | undefined;
  private retryAt = Number.POSITIVE_INFINITY;
  private entries: Readonly<Record<string, OwnerShareEntry>> = {};
  /** Those that get a new key now. */
  private readonly renewing = new Set<string>();
  /** Those that are still to get one. Something came in between. */
  private readonly unrenewed = new Set<string>();
  /** Those of them with which a person has to do something first. */
  private readonly stuck = new Map<string, ShareHealth>();
  /** Shares to which somebody is invited who has another key by now. */
  private readonly unconfirmed = new Set<string>();
  /** How often the owner has given the password that opens their sharing key. */
  private passwordsGiven = 0;
  /** Those whose key is still to come with the vault, since another device has made it. */
  private readonly keyless = new Set<string>();
  /** Those that the server didn't know at the last look. */
  private readonly unknown = new Set<string>();
  /** Folders that are known to have moved to their shares as a whole. */
  private readonly finished = new Set<string>();
  /** Shares that are ending, and that nobody but the owner is in any more. */
  private readonly closedToOthers = new Set<string>();
  /** Those whose folders others know by an old name. */
  private readonly renamed = new Set<string>();
  private refusalsPause: ReturnType<typeof setTimeout> | undefined;
  private linksTimer: ReturnType<typeof setTimeout> | undefined;
  private lateTimer: ReturnType<typeof setTimeout> | undefined;
  private isStopped = false;

  constructor(
    private readonly options: SyncRunnerOptions,
    private readonly ports: OwnedSharesPorts,
    onInvitedAnew: TwinSharesOptions["onInvitedAnew"] = () => {},
  ) {
    const { data, client, session } = options;
    this.tools = ownerToolsOf(options);
    this.places = new SharedPlaces(ports);
    this.left = new LeftPlaces({ ...ports, places: this.places, now: Date.now });
    this.unmet = new UnmetShares(ports.records, ports.localStateId);
    this.nested = new NestedShares({ ...ports, recordsOf: (shareSpaceId) => this.recordsOf(shareSpaceId) });
    this.twins = new TwinShares({ ...this.tools, now: Date.now, onInvitedAnew });
    this.gone = new GoneFolders({
      ...{ ...ports, now: Date.now, onDecision: () => this.refresh() },
      noteDeleted: async (root) => {
        const [id] = Object.entries(this.entries).find(([, { roots }]) => root in roots) ?? [];
        if (id !== undefined) await this.tools.shares.noteDeleted(id, ports.localStateId);
      },
    });
    this.presence = new SharesPresence(options, () => [...this.open.values()].map(({ endpoint }) => endpoint));
    const { keys, people, shares } = this.tools;
    this.newKeys = new NewKeys({
      ...{ client, session, keys, people },
      connected: (shareSpaceId) => this.connected(shareSpaceId),
      // Its end is none of the present key.
      connect: (shareSpaceId, keyGeneration, keys, lastKey) =>
        this.connect(shareSpaceId, keyGeneration, keys, { lastKey, onOutdated: () => {} }),
      recordsOf: (shareSpaceId) => this.recordsOf(shareSpaceId),
      rootsOf: (shareSpaceId) => Object.keys(ownValue(this.entries, shareSpaceId)?.roots ?? {}),
    });
    const inviting = setInterval(() => this.inviteWaiting([...this.open.keys()]), INVITING_MS);
    this.endings.push(
      () => clearInterval(inviting),
      data.onVaultFileChange(OWNER_SHARES_PATH, () => this.refresh()),
      data.onVaultFileChange(SHARE_KEYS_PATH, () => (this.keyless.size > 0 ? this.refresh() : this.checkKeys())),
      data.onLinkBindingsChange(() => this.tellLinksLater()),
      () => clearTimeout(this.linksTimer),
      () => clearTimeout(this.lateTimer),
      onSharingKeyOpened(() => {
        this.passwordsGiven += 1;
        if ([...this.stuck.values()].includes("needs-password")) this.refresh();
      }),
      data.followFileOperations({
        name: "shared-folders",
        plan: async ({ moves }) => {
          if (!moves.some(({ from, to }) => from !== to)) return null;
          this.keepApart((path) => pathAfterMoves(path, moves));
          return {};
        },
        // Nobody meant to share what else is there.
        planAfter: async ({ moves }) => (moves.some(({ isMerged }) => isMerged) ? null : {}),
        apply: async ({ moves }) => {
          const pathNow = (path: string) => pathAfterMoves(path, moves);
          const folders = Object.values(this.entries).flatMap(({ roots }) => Object.values(roots));
          this.places.leave(folders.map(({ sourcePath }) => sourcePath).filter((path) => pathNow(path) !== path));
          await shares.moveFolders(pathNow);
          this.noteMoved(pathNow);
        },
      }),
    );
  }

  /** Another device may have moved a folder as well: then it is to follow that one from where it lies now. */
  private noteMoved(pathNow: (path: string) => string): void {
    const note = async () => {
      if (await this.places.noteMoved(pathNow)) this.refresh();
    };
    this.refreshing = this.refreshing.then(note).catch((error) => this.tryAgain(error));
  }

  /** Opens what is shared now, and ends what no longer is. To be called once the vault itself is up to date. */
  refresh(): void {
    clearTimeout(this.retry);
    this.retryAt = Number.POSITIVE_INFINITY;
    this.checkKeys();
    this.refreshing = this.refreshing.then(() => this.update()).catch((error) => this.tryAgain(error));
  }

  /** Of all shares that are connected now. */
  engines(): readonly ShareEndpoint[] {
    return [...this.open.values()].map(({ endpoint }) => endpoint);
  }

  health(): Readonly<Record<string, ShareHealth>> {
    const healthOf = (id: string): ShareHealth => {
      const health = this.open.get(id)?.health ?? "offline";
      const isCalm = health === "online" && this.unconfirmed.has(id);
      return (
        this.stuck.get(id) ?? (this.surroundsAnother(id) ? "around-another" : isCalm ? "invitation-waits" : health)
      );
    };
    return Object.fromEntries(Object.keys(this.entries).map((id) => [id, healthOf(id)]));
  }

  private surroundsAnother(shareSpaceId: string): boolean {
    const own = Object.values(this.entries[shareSpaceId]!.roots).map(({ sourcePath }) => sourcePath);
    return this.nested.foldersIn(shareSpaceId).some((folder) => !own.includes(folder));
  }

  finishMoves(): void {
    for (const [id, entry] of Object.entries(this.entries)) if (isStopping(entry)) this.finishStopping(id);
    for (const { shareSpaceId, rootScopeId, state } of this.ports.routes.routes()) {
      const key = `${shareSpaceId}/${rootScopeId}`;
      const isDone = state === "moving-in" && this.open.get(shareSpaceId)?.endpoint.isSettled;
      if (!isDone || this.finished.has(key)) continue;
      this.finished.add(key);
      this.tools.shares.finishMove(shareSpaceId, rootScopeId).catch((error: unknown) => console.warn("[sync]", error));
    }
  }

  /** Leaves the folders of a share whose last words are here to the vault, and ends it once that has all of their files. */
  private finishStopping(shareSpaceId: string): void {
    if (!this.hasAllOf(shareSpaceId) || this.finished.has(shareSpaceId)) return;
    this.finished.add(shareSpaceId);
    const end = async () => {
      const isCarried = this.twins.successorOf(shareSpaceId) !== null;
      if (!isCarried && !isGivenBack(this.entries[shareSpaceId]!)) {
        await this.tools.shares.giveBack(shareSpaceId);
        this.finished.delete(shareSpaceId);
        return;
      }
      const hasVaultAll = isCarried || (await this.ports.vaultSettled());
      if (this.isStopped) return;
      // Others may have written meanwhile: that comes first.
      if (hasVaultAll && this.hasAllOf(shareSpaceId)) await this.tools.end(shareSpaceId);
      else this.finished.delete(shareSpaceId);
    };
    end().catch((error: unknown) => {
      this.finished.delete(shareSpaceId);
      this.tryAgain(error);
    });
  }

  /**
   * Ends a share whose folder its owner has deleted for everybody, as soon as there is something new in it. Until then, whoever
   * comes still hears that the files are gone.
   */
  private async finishDeleting(shareSpaceId: string): Promise<void> {
    const [entry, endpoint] = [this.entries[shareSpaceId]!, this.open.get(shareSpaceId)?.endpoint];
    const isDeleted = entry.deletedOn !== undefined && !isStopping(entry);
    if (!isDeleted || !endpoint?.isSettled || this.finished.has(shareSpaceId)) return;
    if (!endpoint.progress().withheldFiles.some(({ reason }) => reason === "deleted-folder")) return;
    this.finished.add(shareSpaceId);
    try {
      const isDeletedHere = entry.deletedOn === this.ports.localStateId;
      const hasNotedAll = await this.gone.hasNotedAll(entry, this.recordsOf(shareSpaceId), isDeletedHere);
      if (hasNotedAll && endpoint.isSettled) await this.tools.shares.stop(shareSpaceId);
    } finally {
      this.finished.delete(shareSpaceId);
    }
  }

  /** Whether nothing is lost with a share that nobody writes in any more. */
  private hasAllOf(shareSpaceId: string): boolean {
    const share = this.open.get(shareSpaceId);
    if (!share || !this.closedToOthers.has(shareSpaceId)) return false;
    const { endpoint, keyStatus } = share;
    const progress = endpoint.progress();
    // While its key is being replaced, the share takes nothing from here.
    const isTakingNothing = keyStatus === "rotating" || endpoint.isHeld;
    const isSettled = isTakingNothing ? progress.pendingRemote === 0 : endpoint.isSettled;
    return isSettled && stopBlockers(progress).length === 0;
  }

  /** Two shares that carry the same files would answer each other for ever. `pathAfter` gives a path after a move. */
  private keepApart(pathAfter: (path: string) => string): void {
    const folders = Object.values(this.entries).flatMap(({ roots }) =>
      Object.values(roots).map(({ sourcePath: now }) => ({ now, later: pathAfter(now) })),
    );
    const isNewlyInside = folders.some((one) =>
      folders.some((other) => one !== other && isInFolder(one.later, other.later) && !isInFolder(one.now, other.now)),
    );
    if (isNewlyInside) throw new OwnerSharingError("share-in-share");
  }

  suspend(): void {
    for (const { line } of this.open.values()) line.suspend();
  }

  resume(): void {
    for (const { line } of this.open.values()) line.resume();
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    clearTimeout(this.retry);
    clearTimeout(this.refusalsPause);
    for (const end of this.endings.splice(0)) end();
    await this.refreshing;
    const closing = [...this.open.keys()].map((id) => this.close(id));
    await Promise.all([...closing, this.newKeys.stop()]);
  }

  private async update(): Promise<void> {
    // Once the vault is here, this is called again.
    if (this.isStopped || (await this.unmet.areComing())) return;
    const document = await this.tools.shares.read();
    const wereInside = [...this.open.keys()].map((id) => [id, this.nested.foldersIn(id)] as const);
    // Before the first file gets there, or is left behind.
    const moved = await this.places.findMoved(document);
    await this.left.note(document, moved);
    this.nested.replace(document);
    this.twins.replace(document);
    // What waited there may go to the others now, or come from them, and rests for minutes otherwise.
    for (const [id, folders] of wereInside) if (!jsonEqual(folders, this.nested.foldersIn(id))) await this.close(id);
    await this.places.follow(moved, (id) => this.close(id));
    await this.followLate();
    // Two engines that write the same files would answer each other.
    for (const [id, { endpoint }] of this.open) {
      const entry = ownValue(document.spaces, id);
      if (entry && isGivenBack(entry)) endpoint.giveBack();
    }
    // The owner's other devices have to hear of that before what it does to the vault's files.
    if (this.ports.routes.replace(document)) this.ports.hurryVault();
    for (const [id, entry] of Object.entries(document.spaces)) {
      const before = ownValue(this.entries, id);
      if (before && offeredNames(before) !== offeredNames(entry)) this.renamed.add(id);
    }
    const ended = Object.entries(this.entries).filter(([id]) => !(id in document.spaces));
    this.entries = document.spaces;
    for (const id of this.renamed) if (this.open.has(id)) void this.tellNames(id);
    const wanted = Object.keys(this.entries);
    // The owner may have confirmed a key just now.
    this.inviteWaiting([...this.unconfirmed], true);
    for (const id of [...this.open.keys()]) if (!wanted.includes(id)) await this.close(id);
    await this.removeDeleted(ended.map(([, entry]) => entry));
    for (const id of this.unrenewed) {
      this.unrenewed.delete(id);
      // Those that are only about to be opened say so themselves.
      if (!this.open.has(id)) continue;
      this.stuck.delete(id);
      this.renewKey(id);
    }
    for (const id of wanted) if (!this.open.has(id)) await this.start(id).catch((error) => this.cannotStart(id, error));
    for (const id of wanted.filter((id) => isStopping(this.entries[id]!))) {
      await this.closeToOthers(id);
      this.finishStopping(id);
    }
    if (!(await this.twins.join())) this.tryAgain(new Error("Two devices have shared one folder."), TWINS_MS);
  }

  /** A share needs its folder until it ends. One that was deleted for everybody goes then, if there is nothing new in it. */
  private async removeDeleted(ended: readonly OwnerShareEntry[]): Promise<void> {
    for (const { roots } of ended.filter(({ deletedOn }) => deletedOn !== undefined)) {
      for (const { sourcePath } of Object.values(roots))
        await this.ports.vault.fs.deleteDir(sourcePath).catch(() => {});
    }
  }

  /** What is still written where a shared folder was follows it, too. */
  private async followLate(): Promise<void> {
    clearTimeout(this.lateTimer);
    const { before } = this.ports;
    const isMore = await this.left.follow(
      (folder) => this.nested.listAround(folder),
      (path) => before.expects(path),
    );
    if (!isMore || this.isStopped) return;
    this.lateTimer = setTimeout(() => {
      this.refreshing = this.refreshing.then(() => this.followLate()).catch((error) => this.tryAgain(error));
    }, LATE_LOOK_MS);
  }

  /** An older server may keep the old names until the next key. */
  private async tellNames(shareSpaceId: string, known?: ShareSpaceDetails): Promise<void> {
    this.renamed.delete(shareSpaceId);
    try {
      const details = known ?? (await this.tools.people.details(shareSpaceId));
      const entry = ownValue(this.entries, shareSpaceId);
      if (!entry || isStopping(entry)) return;
      const isNew = await tellNames({ ...this.options, ...this.tools }, details, entry.roots);
      if (isNew) await this.tools.people.renewInvites(shareSpaceId);
    } catch (error) {
      if (isAccountError(error, "AccountTransportError")) this.renamed.add(shareSpaceId);
      console.warn("[sync] a shared folder keeps its old name for others", error);
    }
  }

  /** However long it takes until a share can end: the others get nothing new from now on. */
  private async closeToOthers(shareSpaceId: string): Promise<void> {
    if (this.closedToOthers.has(shareSpaceId) || !this.open.has(shareSpaceId)) return;
    try {
      await this.tools.people.removeEverybody(shareSpaceId);
      this.closedToOthers.add(shareSpaceId);
    } catch (error) {
      this.tryAgain(error);
    }
  }

  private async start(shareSpaceId: string): Promise<void> {
    const [entry, known] = [this.entries[shareSpaceId]!, this.recordsOf(shareSpaceId)];
    const isDeletedHere = entry.deletedOn === this.ports.localStateId && !isStopping(entry);
    if (isDeletedHere && (await this.gone.areDeletedAgain(entry, known))) {
      return this.tools.shares.stop(shareSpaceId);
    }
    if (!(await this.gone.areHere(entry, known))) {
      this.stuck.set(shareSpaceId, "folder-gone");
      this.ports.onProgress();
      return this.tryAgain(new Error("The folder isn’t in the vault."), RENAMING_MS);
    }
    if (this.stuck.get(shareSpaceId) === "folder-gone") this.stuck.delete(shareSpaceId);
    const details = await this.tools.people.details(shareSpaceId).catch((error: unknown) => {
      if (isAccountError(error, "AccountNotFoundError")) return null;
      throw error;
    });
    if (this.isStopped) return;
    if (!details) return this.endUnknown(shareSpaceId);
    this.unknown.delete(shareSpaceId);
    // The key may come at this very moment.
    this.keyless.add(shareSpaceId);
    await this.tools.people.requireKey(details);
    this.keyless.delete(shareSpaceId);
    const { activeGeneration: keyGeneration, status } = details.shareSpace.keyState;
    const needsNewKey = await this.tools.people.needsNewKey(shareSpaceId, keyGeneration);
    // Else whoever was removed would go on reading and writing there.
    if (needsNewKey && !isStopping(this.entries[shareSpaceId]!)) {
      await this.newKeys.requirePossible(details.shareSpace);
    }
    const roots = Object.keys(this.entries[shareSpaceId]!.roots);
    const records = this.recordsOf(shareSpaceId);
    await records.takeUp(keyGeneration, roots);
    await this.unmet.meet(shareSpaceId, records, keyGeneration, roots);
    const share = await this.connect(shareSpaceId, keyGeneration, this.tools.keys.on(shareSpaceId));
    if (isGivenBack(this.entries[shareSpaceId]!)) share.endpoint.giveBack();
    share.endpoint.hold(needsNewKey);
    this.open.set(shareSpaceId, share);
    this.stuck.delete(shareSpaceId);
    this.ports.routes.setHoldings(shareSpaceId, share.endpoint);
    void share.endpoint.sealKept();
    void this.tellNames(shareSpaceId, details);
    if (needsNewKey || status !== "active") this.renewKey(shareSpaceId);
  }

  private async cannotStart(shareSpaceId: string, error: unknown): Promise<void> {
    this.tryAgain(error);
    if (error instanceof OwnerSharingError && WAITING_FOR_OWNER[error.code] === "key-refused") {
      this.stuck.set(shareSpaceId, "key-refused");
      this.ports.onProgress();
    }
    const entry = this.entries[shareSpaceId]!;
    // Without the share's key, nothing but the vault can carry the folders.
    const isLeft = isStopping(entry) && !isGivenBack(entry) && isErrorNamed(error, "OwnerSharingError");
    if (isLeft) await this.tools.shares.giveBack(shareSpaceId);
    // The vault waits to hear what the share has of its files, and must not do so for ever. A server that can't tell just
    // now may tell at the next try: without the share, what was deleted there would come back.
    if (isGivenBack(entry) && !(error instanceof AccountError))
      this.ports.routes.setHoldings(shareSpaceId, NO_HOLDINGS);
  }

  /** The server has no such share. */
  private async endUnknown(shareSpaceId: string): Promise<void> {
    // Another device has ended it, and what it wrote is still to come, or was cut short.
    if (isStopping(this.entries[shareSpaceId]!)) return this.tools.end(shareSpaceId);
    // Nobody meant it to end: the server was set back. Without the vault, nothing would carry its files any more.
    if (this.unknown.has(shareSpaceId)) return this.tools.shares.giveBack(shareSpaceId);
    this.unknown.add(shareSpaceId);
    this.tryAgain(new Error("The server doesn’t know this shared folder."));
  }

  /** Asks for people who have set up sharing since the owner named them, or for everybody who waits. */
  private inviteWaiting(shares: readonly string[], isForAll = false): void {
    for (const id of shares) {
      const entry = ownValue(this.entries, id);
      const people = entry && !isStopping(entry) ? Object.values(entry.people) : [];
      if (!people.some(({ fingerprint }) => isForAll || fingerprint === undefined)) continue;
      this.tools.people
        .deliverPendingInvites(id)
        .then((withNewKey) => this.noteUnconfirmed(id, withNewKey.length > 0))
        .catch((error: unknown) => console.warn("[sync]", error));
    }
  }

  private noteUnconfirmed(shareSpaceId: string, isSo: boolean): void {
    if (this.unconfirmed.has(shareSpaceId) === isSo) return;
    if (isSo) this.unconfirmed.add(shareSpaceId);
    else this.unconfirmed.delete(shareSpaceId);
    this.ports.onProgress();
  }

  private recordsOf(shareSpaceId: string): OwnedShareRecords {
    return new OwnedShareRecords(this.ports.records, this.ports.localStateId, shareSpaceId);
  }

  private connect(
    shareSpaceId: string,
    keyGeneration: number,
    keys: ShareKeys,
    next?: Pick<ShareConnectionOptions, "lastKey" | "onOutdated">,
  ): Promise<ShareConnection> {
    const { vault, handwriting, records, baseKey, localStateId, onProgress, askForDeletions } = this.ports;
    const { before, livesElsewhere, onTakenOut, askForLeftovers } = this.ports;
    let wasBusy = false;
    const roots = Object.keys(ownValue(this.entries, shareSpaceId)?.roots ?? {});
    const folderOf = (rootScopeId: string) => ownValue(this.entries, shareSpaceId)!.roots[rootScopeId]!.sourcePath;
    const { data } = this.options;
    const isDeleted = () => ownValue(this.entries, shareSpaceId)?.deletedOn !== undefined;
    return ShareConnection.open({
      ...this.options,
      ...this.presence.options,
      ...this.trash.options,
      ...{
        vault,
        handwriting,
        state: records,
        baseKey,
        deviceId: localStateId,
        shareSpaceId,
        keyGeneration,
        keys,
        onProgress: () => {
          onProgress();
          this.followWithheld();
          const entry = ownValue(this.entries, shareSpaceId);
          if (entry && isStopping(entry)) this.finishStopping(shareSpaceId);
          else if (entry) this.finishDeleting(shareSpaceId).catch((error: unknown) => this.tryAgain(error));
          if (!this.open.get(shareSpaceId)?.endpoint.isSettled) {
            wasBusy = true;
            return;
          }
          // There may be other links than before.
          if (wasBusy) this.tellLinksLater();
          wasBusy = false;
          this.ports.onSettled();
        },
        askForDeletions: async (...about: Parameters<AskForDeletions>) =>
          this.gone.takeConsent(roots) ? "delete" : askForDeletions(...about),
        askForLeftovers: (paths: readonly string[]) => askForLeftovers(paths, roots.map(folderOf)[0]),
        isInOlderCopy: this.ports.isOlderCopy(),
        before,
        livesElsewhere,
        hasMovedOn: (file: MovedFile) => this.ports.routes.hasMovedOn(file),
        onTakenOut,
        isPersonal: (path: string) => this.options.data.isPersonalInbox(path),
      },
      roots: roots.map((rootScopeId) => ({ rootScopeId, folder: () => folderOf(rootScopeId) })),
      isOfAnother: (path) => this.nested.isOfAnother(shareSpaceId, path),
      admit: async (path, bytes, known) => {
        if (isDeleted()) throw new WithheldError("deleted-folder");
        if (await this.nested.hasAnother(shareSpaceId, path, bytes)) throw new WithheldError("of-another-share");
        if (this.left.has(path)) throw new UndecidedError("A shared folder was here until a moment ago.");
        await orWithhold(data.prepareOwnerSharePublication(path, bytes, roots.map(folderOf), known));
      },
      filesShownIn: (...note) => data.filesShownIn(...note),
      noteOf: (path) => data.findNoteOf(path),
      isSecretFile: (path, known) => data.isSecretFile(path, roots.map(folderOf), known),
      takesIn: (path, bytes, isByOwner) =>
        this.options.data.acceptsFromMember(path, bytes, roots.map(folderOf), isByOwner),
      isOthersWish: (...file) => data.isOthersWish(...file),
      onPrivateFile: (...file) => data.heedPrivateFile(...file),
      onMembersText: (path, bytes) => data.heedMembersText(path, bytes),
      describeLinks: async () => {
        if (isDeleted()) return new TextEncoder().encode("{}");
        const { document } = await this.options.data.buildOwnerShareScopeLinkProjection(roots.map(folderOf));
        const links = Object.entries(document).filter(([, link]) => !this.isLinkOfAnother(shareSpaceId, link));
        return new TextEncoder().encode(JSON.stringify(Object.fromEntries(links)));
      },
      role: "owner",
      stateScope: this.recordsOf(shareSpaceId).scopeOf(keyGeneration),
      refusals: REFUSALS,
      onLine: () => onProgress(),
      onStatus: ({ keyStatus }) => {
        onProgress();
        if (keyStatus === "rotation-required") this.renewKey(shareSpaceId);
        // Also whoever was invited with a key that has been replaced since.
        else if (keyStatus === "active") this.inviteWaiting([shareSpaceId], true);
      },
      onOutdated: () => void this.close(shareSpaceId).then(() => this.refresh()),
      ...next,
      onFolderGone: () => void this.close(shareSpaceId).then(() => this.refresh()),
    });
  }

  /** Whether a link begins or ends in a shared folder that lies in one of this share. */
  private isLinkOfAnother(shareSpaceId: string, link: unknown): boolean {
    const { sourceNoteId, target } = asPlainObject(link);
    return [sourceNoteId, asPlainObject(target)["noteId"]].some((noteId) => {
      const note = typeof noteId === "string" ? this.options.data.getFile(noteId) : null;
      return note !== null && this.nested.isOfAnother(shareSpaceId, notePath(note));
    });
  }

  private tellLinksLater(): void {
    this.linksTimer ??= setTimeout(() => {
      this.linksTimer = undefined;
      for (const { endpoint } of this.open.values()) endpoint.refreshLinks();
    }, LINKS_MS);
  }

  private followWithheld(): void {
    if (this.refusalsPause !== undefined || this.isStopped) return;
    const files = this.engines().flatMap((engine) => engine.progress().withheldFiles.map(({ path }) => path));
    if (!this.ports.routes.setRefused(files)) return;
    this.refusalsPause = setTimeout(() => {
      this.refusalsPause = undefined;
      this.followWithheld();
    }, REFUSALS_MS);
  }

  /** Nothing new leaves under a key that somebody may have who was removed, on whichever device, whatever the server says. */
  private checkKeys(): void {
    for (const [id, { endpoint, keyGeneration }] of this.open) {
      const check = async () => {
        const needsNewKey = await this.tools.people.needsNewKey(id, keyGeneration);
        endpoint.hold(needsNewKey);
        if (needsNewKey) this.renewKey(id);
      };
      check().catch((error: unknown) => console.warn("[sync]", error));
    }
  }

  /** Somebody has left, or has another sharing key. */
  private renewKey(shareSpaceId: string): void {
    const entry = ownValue(this.entries, shareSpaceId);
    if (entry && isStopping(entry)) return;
    if (this.renewing.has(shareSpaceId)) return;
    this.renewing.add(shareSpaceId);
    const { passwordsGiven } = this;
    void this.newKeys.make(shareSpaceId).then(async (result) => {
      this.renewing.delete(shareSpaceId);
      if (this.isStopped) return;
      if (result.status === "paused") {
        // It was given while the new key was being made.
        const isGiven = result.errorCode === "password-required" && passwordsGiven !== this.passwordsGiven;
        if (isGiven) return this.renewKey(shareSpaceId);
        this.unrenewed.add(shareSpaceId);
        // Nothing leaves until it has its key.
        if (result.cause instanceof ShareClosedError) return this.refresh();
        const health = WAITING_FOR_OWNER[result.errorCode];
        if (health) {
          this.stuck.set(shareSpaceId, health);
          this.ports.onProgress();
        }
        if (health === "key-refused") await this.close(shareSpaceId);
        // Only the owner can confirm a key, and says so in the list of people.
        const rest = health === "no-room" ? FULL_RETRY_MS : Math.max(RETRY_MS, result.retryAfterMs ?? 0);
        if (health !== "paused") this.tryAgain(result.cause, rest);
        return;
      }
      await this.close(shareSpaceId);
      this.refresh();
    });
  }

  private connected(shareSpaceId: string): ShareConnection {
    const share = this.open.get(shareSpaceId);
    if (!share) throw new ShareClosedError();
    return share;
  }

  private async close(shareSpaceId: string): Promise<void> {
    const share = this.open.get(shareSpaceId);
    this.open.delete(shareSpaceId);
    this.ports.routes.setHoldings(shareSpaceId, null);
    await share?.stop();
  }

  private tryAgain(error: unknown, milliseconds = RETRY_MS): void {
    if (this.isStopped) return;
    console.warn("[sync] a shared folder has to wait", error);
    const at = Date.now() + milliseconds;
    // Another share needs it sooner.
    if (this.retryAt <= at) return;
    clearTimeout(this.retry);
    this.retryAt = at;
    this.retry = setTimeout(() => this.refresh(), at - Date.now());
  }
}

/** What keeps a share from a new key until a person does something. */
const WAITING_FOR_OWNER: Readonly<Record<string, ShareHealth | undefined>> = {
  "member-key-unconfirmed": "paused",
  "share-has-no-room": "no-room",
  "password-required": "needs-password",
  "new-key-refused": "key-refused",
  "share-key-replaced": "key-refused",
};

const REFUSALS = {
  not_found: "This folder is no longer shared.",
  membership_ended: "This folder is no longer shared.",
  key_changed: "The shared folder has a new key.",
};
