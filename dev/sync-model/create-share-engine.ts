import { ROOT } from "../../server/test-shares";
import type { ShareKeyState, ShareRole } from "../../shared/account/share-records";
import type { ShareRouteState } from "../../ui/records/sync/share-routes";
import { createVaultEngine, type FileSyncEngine } from "../../ui/sync/engine/file-sync-engine";
import type { EngineOptions } from "../../ui/sync/engine/internals";
import type { EngineProgress } from "../../ui/sync/engine/progress";
import { WithheldError } from "../../ui/sync/engine/remote";
import { createShareFileCodec } from "../../ui/sync/share/file-codec";
import { joinProgress } from "../../ui/sync/share/join-progress";
import { OwnedShareRecords } from "../../ui/sync/share/owned-state";
import { createShareRouteTable } from "../../ui/sync/share/route-table";
import { ShareEndpoint, type ShareEndpointOptions } from "../../ui/sync/share/share-endpoint";
import { stopBlockers } from "../../ui/sync/share/stop-blockers";
import { refusalOfSharedName } from "../../ui/vault/fs/share-admission";
import { handwriting } from "./create-engine";
import type { EnginePorts, ModelEngine, ModelSync } from "./engine";
import { SHARE, ShareServer } from "./servers";

/** What one run has of the share besides its files. */
class ShareWorld {
  /** The number of the key that each device has. It knows that before it starts. */
  readonly keys = new Map<string, number>();
  /** The owner's device that gives the share its next key. */
  renewing: string | null = null;

  constructor(readonly server: ShareServer) {}
}

let world: ShareWorld;

function createShareServer(...names: readonly string[]): ShareServer {
  return enter(new ShareServer(names));
}

function enter(server: ShareServer): ShareServer {
  world = new ShareWorld(server);
  return server;
}

const keyOf = (keyGeneration: number) => new Uint8Array(32).fill(8 + (keyGeneration % 100));
const ROOTS = [ROOT, "root-2"];
/** While something is awaited that no line tells of. */
const LOOK_MS = 500;
const RETRY_MS = 60_000;
/** The server drops a key then with which nobody has gone on. */
const IDLE_MS = 60 * 60_000;

/** Longer notes go beside the line, and with them most pictures. */
const MAX_INLINE_CONTENT_LENGTH = 120;

interface SharePorts
  extends EnginePorts,
    Pick<EngineOptions, "onProgress" | "before">,
    Pick<ShareEndpointOptions, "hasMovedOn" | "livesElsewhere"> {
  /** The shared folder. */
  readonly folder?: string;
  /** There is another one. Such a share never gets another key. */
  readonly second?: string | undefined;
  readonly role?: ShareRole;
  onStatus?(status: { readonly role: ShareRole }): void;
  /** Whether the owner has stopped sharing. Then it gets no other key. */
  isStopping?(): boolean;
  /** Whether the vault has the folder again by now. */
  isGivenBack?(): boolean;
  /** The share gets another key. Until it is open again, nobody can tell what it has. */
  onClose?(): void;
  onReopened?(): void;
  /** Once that is known. */
  readonly ready?: () => Promise<void>;
}

/** A vault that lies in a shared folder as a whole, for the same people. */
export class ModelShareEngine implements ModelEngine {
  private endpoint: ShareEndpoint | null = null;
  /** Fills the share under its next key. */
  private next: { readonly endpoint: ShareEndpoint; readonly keyGeneration: number } | null = null;
  private keyStatus: ShareKeyState["status"] | null = null;
  private isConnected = false;
  private lines = 0;
  private isChangingKey = false;
  private isRenewing = false;
  /** Had the key before the present one. No line is its own any more. */
  private ended: ShareEndpoint | null = null;
  private readonly records: OwnedShareRecords;
  opened: Promise<ShareEndpoint>;

  constructor(private readonly ports: SharePorts) {
    this.records = new OwnedShareRecords(ports.state, ports.deviceId, SHARE);
    this.opened = this.open();
  }

  get isSettled(): boolean {
    return this.endpoint?.isSettled ?? false;
  }

  /** Whether nothing would be lost with the share. */
  get hasAll(): boolean {
    return this.isSettled && stopBlockers(this.endpoint!.progress()).length === 0;
  }

  get withheld(): readonly string[] {
    return this.endpoint?.progress().withheldFiles.map(({ path }) => path) ?? [];
  }

  look(paths: readonly string[]): void {
    void this.opened.then((endpoint) => endpoint.look(paths));
    this.next?.endpoint.look(paths);
  }

  async buildSubscribe() {
    return [await (await this.opened).buildSubscribe("token")];
  }

  progress = (): EngineProgress => this.endpoint!.progress();

  conflicts: ModelEngine["conflicts"] = () => this.endpoint?.progress().conflicts ?? [];

  inspectConflict: ModelEngine["inspectConflict"] = async (...conflict) =>
    (await this.opened).inspectConflict(...conflict);

  resolveConflict: ModelEngine["resolveConflict"] = async (request) => (await this.opened).resolveConflict(request);

  async keepSecret(path: string, contentHash: string): Promise<void> {
    await (await this.opened).keepSecret(path, contentHash);
  }

  setConnected(isConnected: boolean): void {
    this.isConnected = isConnected;
    this.lines += 1;
    this.keyStatus = null;
    this.endpoint?.setConnected(isConnected);
    if (!isConnected) this.next?.endpoint.setConnected(false);
  }

  handleServerMessage: ModelEngine["handleServerMessage"] = (frame) => {
    const { next, endpoint } = this;
    if (frame.type === "share-file-key-generation-mismatch" && frame.requestedKeyGeneration === next?.keyGeneration) {
      // The server was set back, and knows nothing of it.
      this.lines += 1;
    } else if ("keyGeneration" in frame && frame.keyGeneration === next?.keyGeneration) next.endpoint.receive(frame);
    else endpoint?.receive(frame as never);
  };

  private get folders(): readonly string[] {
    const { folder = "", second } = this.ports;
    return second === undefined ? [folder] : [folder, second];
  }

  private get keyGeneration(): number {
    return world.keys.get(this.ports.deviceId) ?? 1;
  }

  private async open(): Promise<ShareEndpoint> {
    await this.ports.ready?.();
    this.endpoint = await this.createEndpoint(this.keyGeneration, (status) => {
      this.keyStatus = status.keyStatus;
      this.ports.onStatus?.(status);
      if (status.role === "owner" && status.keyStatus !== "active") void this.renewKey();
    });
    if (this.ports.isGivenBack?.()) this.endpoint.giveBack();
    return this.endpoint;
  }

  private async createEndpoint(
    keyGeneration: number,
    onStatus: ShareEndpointOptions["onStatus"],
  ): Promise<ShareEndpoint> {
    const { ports, records } = this;
    const codec = await createShareFileCodec(keyOf(keyGeneration), { randomBytes: ports.randomBytes });
    return new ShareEndpoint({
      ...ports,
      ...{ handwriting, codec, shareSpaceId: SHARE, keyGeneration, stateScope: records.scopeOf(keyGeneration) },
      role: ports.role ?? "editor",
      roots: this.folders.map((folder, index) => ({ rootScopeId: ROOTS[index]!, folder: () => folder })),
      admit: async (path, bytes, known) => {
        const refusal = await ports.refusalOf(path, bytes, this.folders, known);
        if (refusal) throw new WithheldError(refusal);
      },
      isSecretFile: (path, known) => ports.isSecretFile(path, this.folders, known),
      takesIn: async () => true,
      refusalOfContent: () => null,
      onError: (error) => {
        // While the key is replaced, no earlier version of a file can be kept, and whoever asks the last one hears that.
        const isExpected = /share-file-rate-limited|Sync has ended/.test(String(error));
        if (!isExpected) ports.onError(error);
      },
      maxInlineContentLength: MAX_INLINE_CONTENT_LENGTH,
      onStatus,
      onNewGeneration: (active) => {
        if (keyGeneration === this.keyGeneration) void this.takeKey(active);
      },
    });
  }

  /** Goes on with the key that the share has by now. */
  private async takeKey(keyGeneration: number): Promise<void> {
    const { ports, records } = this;
    const before = this.keyGeneration;
    if (before === keyGeneration || this.isChangingKey) return;
    if (keyGeneration < before && !world.server.isOfOwner(ports.deviceId)) {
      // The server was set back. Until the owner has made another key, there is none for this device.
      await this.pause(RETRY_MS);
      if (this.isConnected && before === this.keyGeneration) await this.subscribe(await this.opened);
      return;
    }
    this.isChangingKey = true;
    const change = async () => {
      ports.onClose?.();
      this.ended = this.endpoint;
      await this.endpoint!.stop();
      for (const generation of [before, keyGeneration]) {
        await this.untilStored(() => records.takeUp(generation, [ROOT]));
      }
      world.keys.set(ports.deviceId, keyGeneration);
      this.isChangingKey = false;
      return this.open();
    };
    this.opened = change();
    await this.opened;
    ports.onReopened?.();
    if (this.isConnected) await this.subscribe(await this.opened);
  }

  private async subscribe(endpoint: ShareEndpoint): Promise<void> {
    await this.ports.send(await endpoint.buildSubscribe("token"));
    if (endpoint !== this.ended) endpoint.setConnected(this.isConnected);
  }

  /** Gives the server all files of the share under its next key, as the owner's device does. */
  private async renewKey(): Promise<void> {
    const { deviceId, isStopping, setTimer } = this.ports;
    if (this.isRenewing) return;
    if (isStopping?.() || (world.renewing !== null && world.renewing !== deviceId)) {
      setTimer(() => this.keyStatus === "rotating" && world.server.dropRotation(), IDLE_MS);
      return;
    }
    this.isRenewing = true;
    world.renewing = deviceId;
    const { records, keyGeneration: present } = this;
    const hasCaughtUp = () => this.endpoint!.progress().pendingRemote === 0;
    try {
      await this.until(hasCaughtUp);
      // Another device has made one meanwhile. Nobody hears any more under the key before it.
      if (world.server.activeGeneration !== present) {
        world.renewing = null;
        return;
      }
      const keyGeneration = world.server.beginRotation();
      await this.until(() => this.keyStatus === "rotating" && hasCaughtUp());
      const isWithheld = (root: string, path: string) => this.endpoint!.isWithheld(root, path);
      await this.untilStored(() => records.beginStaging(present, keyGeneration, "key", [ROOT], isWithheld));
      const next = await this.createEndpoint(keyGeneration, () => {});
      this.next = { endpoint: next, keyGeneration };
      await this.subscribe(next);
      await next.settled();
      await this.until(() => next.isSettled || next.hasSentAll);
      await this.endpoint!.carryAbsentTo(next);
      await this.endpoint!.carryTrashTo(next);
      await this.untilStored(() => records.markStaged(keyGeneration));
      await next.stop();
      this.next = null;
      world.server.completeRotation(keyGeneration);
      world.renewing = null;
    } catch {
      // The line broke, or the disk. It begins anew, as after an hour.
      await this.next?.endpoint.stop();
      this.next = null;
      if (this.isConnected) world.server.dropRotation();
      this.ports.setTimer(() => {
        if (this.keyStatus !== null && this.keyStatus !== "active") void this.renewKey();
      }, RETRY_MS);
    } finally {
      this.isRenewing = false;
    }
  }

  /** Fails with the line, and if it takes too long. */
  private async until(isReady: () => boolean): Promise<void> {
    const { lines } = this;
    const end = this.ports.now() + RETRY_MS;
    while (!isReady()) {
      await this.pause();
      if (!this.isConnected || this.lines !== lines) throw new Error("The line broke.");
      if (this.ports.now() > end) throw new Error("Something waits.");
    }
  }

  private async untilStored(work: () => Promise<void>): Promise<void> {
    for (;;) {
      try {
        return await work();
      } catch {
        await this.pause();
      }
    }
  }

  private pause(ms = LOOK_MS): Promise<void> {
    return new Promise((resolve) => void this.ports.setTimer(resolve, ms));
  }
}

/** Three people, each with one device. */
export const shareSync: ModelSync = {
  newcomers: { "device-3": "dora" },
  knowsNotesByIds: true,
  travels: (path) => refusalOfSharedName(path) === null,
  createServer: () => createShareServer("anna", "bert", "cleo"),
  createEngine: (ports) => new ModelShareEngine(ports),
};

/** What each member may do, as their device was told last. */
const roles = new Map<string, ShareRole>();

/** The same, where some may only read for a while. */
export const readersSync: ModelSync = {
  ...shareSync,
  createServer: () => {
    roles.clear();
    return createShareServer("anna", "bert", "cleo");
  },
  createEngine(ports) {
    const engine = new ModelShareEngine({
      ...ports,
      // The application begins anew with each role, and so with the next key, too.
      get role() {
        return roles.get(ports.deviceId) ?? "editor";
      },
      onStatus: (status) => void roles.set(ports.deviceId, status.role),
    });
    return Object.defineProperty(engine, "isReader", { get: () => roles.get(ports.deviceId) === "viewer" });
  },
};

/** What each device of the owner has in its vault about the share. It reads that when it starts. */
const documents = new Map<string, ShareDocument>();

/** "ended" once the vault has forgotten the share. */
type ShareDocument = ShareRouteState | "stopping" | "ended";

const shareOf = (folders: readonly string[], route: ShareRouteState) => {
  const roots = folders.map((sourcePath, index) => [ROOTS[index]!, { sourcePath, name: "All", route }] as const);
  return { spaces: { [SHARE]: { name: "All", people: {}, roots: Object.fromEntries(roots) } } };
};

const hasEnded = () => [...documents.values()].includes("ended");
const isGivenBack = () => [...documents.values()].includes("moving-out");

/** A vault of two devices, which its owner shares some day. */
class ModelOwnerEngine implements ModelEngine {
  private readonly routes = createShareRouteTable();
  private readonly vault: FileSyncEngine;
  private share: ModelShareEngine | null = null;
  private isConnected = false;

  constructor(
    private readonly ports: EnginePorts,
    private readonly folder = "",
    /** At the next rest after it began. */
    private readonly stopsSharing = false,
    private readonly second?: string,
  ) {
    if (this.document === "ended" || (this.document && hasEnded()))
      this.routes.replace(shareOf(this.folders, "shared"));
    else if (this.document) this.openShare();
    const { routes } = this;
    this.vault = createVaultEngine({ ...ports, routes, handwriting, maxInlineContentLength: 60 });
    routes.onChange((places) => this.vault.reconsider(places));
  }

  private get folders(): readonly string[] {
    return this.second === undefined ? [this.folder] : [this.folder, this.second];
  }

  private get document() {
    return documents.get(this.ports.deviceId);
  }

  get hasGivenBack(): boolean {
    return this.document === "moving-out";
  }

  /** All devices that are there have given the folder back. Others hear of it from the vault, once they are back. */
  endSharing(): void {
    documents.set(this.ports.deviceId, "ended");
    this.share = null;
    this.routes.setHoldings(SHARE, null);
    this.routes.replace({ spaces: {} });
  }

  private takeDocument(document: ShareDocument): void {
    documents.set(this.ports.deviceId, document);
    if (document === "moving-out") void this.share?.opened.then((endpoint) => endpoint.giveBack());
    this.routes.replace(shareOf(this.folders, document === "moving-out" ? document : "moving-in"));
  }

  beginSharing(): void {
    const { ports } = this;
    if (hasEnded()) return;
    if (this.share) {
      if (this.stopsSharing && this.document === "moving-in") this.takeDocument("stopping");
      this.letGo();
      return;
    }
    // A new computer hears what holds by now.
    documents.set(ports.deviceId, isGivenBack() ? "moving-out" : "moving-in");
    const share = this.openShare();
    if (!this.isConnected) return;
    void share.buildSubscribe().then(async ([frame]) => {
      await ports.send(frame!);
      share.setConnected(this.isConnected);
    });
  }

  look(paths: readonly string[]): void {
    this.vault.look(paths);
    this.share?.look(paths);
  }

  async buildSubscribe(vaultKey: string) {
    const frames = await this.vault.buildSubscribe(vaultKey);
    return this.share ? [...frames, ...(await this.share.buildSubscribe())] : frames;
  }

  progress = (): EngineProgress => {
    const parts = [this.vault, ...(this.share ? [this.share] : [])];
    return joinProgress(parts.map((part) => ({ ...part.progress(), outside: (path: string) => path })));
  };

  conflicts: ModelEngine["conflicts"] = () => [...this.vault.conflicts(), ...(this.share?.conflicts() ?? [])];

  inspectConflict: ModelEngine["inspectConflict"] = (path, conflictId) =>
    this.whoAsks(conflictId).inspectConflict(path, conflictId);

  resolveConflict: ModelEngine["resolveConflict"] = (request) =>
    this.whoAsks(request.conflictId).resolveConflict(request);

  private whoAsks(conflictId: string | undefined): Pick<ModelEngine, "inspectConflict" | "resolveConflict"> {
    return this.vault.conflicts().some((conflict) => conflict.conflictId === conflictId) ? this.vault : this.share!;
  }

  async keepSecret(path: string, contentHash: string): Promise<void> {
    if (!this.share) return;
    await this.vault.keepSecret(path, contentHash);
    await this.share.keepSecret(path, contentHash);
  }

  setConnected(isConnected: boolean): void {
    this.isConnected = isConnected;
    this.vault.setConnected(isConnected);
    this.share?.setConnected(isConnected);
  }

  handleServerMessage: ModelEngine["handleServerMessage"] = (frame) => {
    if (frame.type.startsWith("share-")) return this.share?.handleServerMessage(frame);
    // It comes before whatever the vault has of the folder again.
    if (this.document === "stopping" && isGivenBack()) this.takeDocument("moving-out");
    this.vault.handleServerMessage(frame as never);
    // Shares open once the vault is up to date.
    if (frame.type === "file-sync-ok") void this.vault.settled().then(() => this.showHoldings());
  };

  private isUpToDate = false;

  private showHoldings(): void {
    this.isUpToDate = true;
    if (hasEnded()) {
      this.endSharing();
      return;
    }
    void this.share?.opened.then((endpoint) => {
      this.routes.setHoldings(SHARE, endpoint);
      this.letGo();
    });
  }

  private letGo(): void {
    // Nobody asks a share before that what it doesn't take.
    if (this.isUpToDate) this.routes.setRefused(this.share?.withheld ?? []);
    if (this.share?.isSettled && this.vault.leaving > 0) this.vault.letGo();
    if (this.document === "stopping" && this.isUpToDate && this.share?.hasAll) this.takeDocument("moving-out");
  }

  private openShare(): ModelShareEngine {
    const vaultOf = () => this.vault;
    const share = new ModelShareEngine({
      ...this.ports,
      folder: this.folder,
      second: this.second,
      // As in the application, which needn't ask the server whose folder it is.
      role: "owner",
      onProgress: () => this.letGo(),
      isStopping: () => this.document !== "moving-in" && this.document !== "shared",
      isGivenBack: () => this.document === "moving-out",
      onClose: () => this.routes.setHoldings(SHARE, null),
      onReopened: () => {
        if (this.isUpToDate) this.showHoldings();
      },
      before: {
        get passedClashes() {
          return vaultOf().passedClashes;
        },
        numberOf: (...file) => this.vault.numberOf(...file),
        recallGiven: (file) => this.vault.recallGiven(file),
        joinMoved: (...note) => this.vault.joinMoved(...note),
        bringBackMoved: (...note) => this.vault.bringBackMoved(...note),
        bring: (...move) => this.vault.bring(...move),
        isLeftOutside: (...file) => this.vault.isLeftOutside(...file),
        awaitNews: (...news) => this.vault.awaitNews(...news),
        agreedOn: (...version) => this.vault.agreedOn(...version),
        isIgnored: (path) => this.vault.isIgnored(path),
        isMovedBack: (...note) => this.vault.isMovedBack(...note),
        isPrivateAway: (noteId) => this.vault.isPrivateAway(noteId),
        isNotePrivateOutside: (noteId) => this.vault.isNotePrivateOutside(noteId),
        expects: (path) => this.vault.expects(path),
        isOutside: (...note) => this.vault.isOutside(...note),
        findWritten: (note) => this.vault.findWritten(note),
        isLooking: () => this.vault.isLooking(),
        underway: (file) => this.vault.underway(file),
        isSecret: (path) => this.vault.isSecret(path),
        isBornSecret: (...file) => this.vault.isBornSecret(...file),
        writtenBeside: (file) => this.vault.writtenBeside(file),
        asksAbout: (...section) => this.vault.asksAbout(...section),
        placesWith: (contentHash) => this.vault.placesWith(contentHash),
        takeMark: (path) => this.vault.takeMark(path),
        reveal: (path) => this.vault.reveal(path),
        hideSuccessor: (path) => this.vault.hideSuccessor(path),
        isPrivatePlace: (path) => this.vault.isPrivatePlace(path),
        followMove: (...move) => this.vault.followMove(...move),
        letGo: (file) => this.vault.letGo(file),
        keepShared: (...version) => this.vault.keepShared(...version),
        hasFromShare: (...version) => this.vault.hasFromShare(...version),
        isPrivateElsewhere: (...file) => this.vault.isPrivateElsewhere(...file),
        isOtherFile: (...file) => this.vault.isOtherFile(...file),
        filesOutside: () => this.vault.filesOutside(),
      },
      livesElsewhere: (file) => this.vault.hasLike(file),
      hasMovedOn: (file) => this.routes.hasMovedOn(file),
      // It opens only then in the application, too.
      ready: () => Promise.resolve().then(() => this.vault.started),
    });
    this.share = share;
    this.takeDocument(this.document ?? "moving-in");
    if (this.isUpToDate) this.showHoldings();
    return share;
  }
}

const DORAS = "device-4";
const OWNERS_NEWCOMERS = { "device-3": "anna", [DORAS]: "dora" };

/** An owner with two devices, and somebody else. */
export const ownerSync: ModelSync = {
  ...shareSync,
  sharesVault: true,
  newcomers: OWNERS_NEWCOMERS,
  createServer: () => {
    documents.clear();
    return createShareServer("anna", "anna", "bert");
  },
  createEngine: (ports) =>
    ["device-2", DORAS].includes(ports.deviceId) ? new ModelShareEngine(ports) : new ModelOwnerEngine(ports),
};

/** An owner with three devices, who shares one folder of their vault. Nobody else is there yet. */
export const folderSync: ModelSync = {
  knowsNotesByIds: true,
  createServer: () => {
    documents.clear();
    return createShareServer("anna", "anna", "anna");
  },
  createEngine: (ports) =>
    ports.deviceId === DORAS ? new ModelShareEngine({ ...ports, folder: "F" }) : new ModelOwnerEngine(ports, "F"),
  newcomers: OWNERS_NEWCOMERS,
  movesMeetChanges: true,
  sharesVault: true,
  // A folder that is gone isn't shared any more.
  files: { "F/.DS_Store": "" },
};

/** The same, until its owner shares the folder no longer. */
export const stoppingSync: ModelSync = {
  ...folderSync,
  stopsSharing: true,
  newcomers: { "device-3": "anna" },
  createEngine: (ports) => new ModelOwnerEngine(ports, "F", true),
};

/** An owner with two devices, who shares one folder of their vault with somebody. */
export const guestSync: ModelSync = {
  ...folderSync,
  createServer: () => {
    documents.clear();
    return createShareServer("anna", "anna", "bert");
  },
  createEngine: (ports) =>
    ports.deviceId === "device-2" ? new ModelShareEngine({ ...ports, folder: "F" }) : new ModelOwnerEngine(ports, "F"),
};

/** The same with two shared folders. */
export const twoFoldersSync: ModelSync = {
  ...guestSync,
  files: { "F/.DS_Store": "", "G/.DS_Store": "" },
  createServer: () => {
    documents.clear();
    return enter(new ShareServer(["anna", "anna", "bert"], ROOTS));
  },
  createEngine: (ports) =>
    ports.deviceId === "device-2"
      ? new ModelShareEngine({ ...ports, folder: "F", second: "G" })
      : new ModelOwnerEngine(ports, "F", false, "G"),
};
