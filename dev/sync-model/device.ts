import { TEST_VAULT_KEY } from "../../server/test-core";
import { type MemoryFsStep, MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { isMarkdownPath } from "../../shared/fs/paths";
import { isTempFile } from "../../shared/fs/temp-names";
import { sha256Hex } from "../../shared/json/digest";
import { isSynced } from "../../ui/records/sync/path-kinds";
import type { ShareRefusal } from "../../ui/records/sync/share-refusals";
import type { SyncStateStore } from "../../ui/records/sync/state-store";
import { MemorySyncStateStore } from "../../ui/sync/safety/memory-state-store";
import { checkNoteAdmission } from "../../ui/vault/fs/admission";
import type { CreateEngine, EnginePorts, ModelEngine, ModelServer, ServerFrame } from "./engine";
import { IndexedVault } from "./indexed-vault";
import { ModelLine } from "./line";
import { PlainVault } from "./plain-vault";
import { Life, type Scheduler } from "./scheduler";
import { asProcess } from "./still-platform";

/** Whoever has sealed something here with a key can't use the very same on the real platform. */
const VAULT_KEY = new Uint8Array(TEST_VAULT_KEY);

export interface DeviceOptions {
  readonly name: string;
  /** Whose it is. */
  readonly owner: string;
  readonly foldsCase: boolean;
  /** How far its clock is off. */
  readonly clockError: number;
  /** The whole application runs on it. */
  readonly isIndexed: boolean;
  /** With each start, the versions are gone with which merges begin. */
  readonly isForgetful: boolean;
  /** Only what changed of a note leaves. */
  readonly sendsUpdates: boolean;
  /** Pictures of private notes are added in the application, and not by another program. */
  readonly isPasting: boolean;
  /** Its disk is much faster than any line. */
  readonly isSwift: boolean;
  readonly files: Readonly<Record<string, string>>;
  readonly createEngine: CreateEngine;
  readonly scheduler: Scheduler;
  readonly server: ModelServer;
  /** Told of frames and the like, for whoever wants to see them. */
  trace?(line: string): void;
  /** Told of what an engine must never throw. */
  fail(error: unknown): void;
  readonly onTaken?: NonNullable<EnginePorts["onTaken"]>;
}

/** What the model's disks throw. */
class StorageFault extends Error {}

interface Process {
  readonly life: Life;
  readonly engine: ModelEngine;
  readonly application: IndexedVault | null;
}

/** What is wrong with a device's storage until it is mended. */
export type StorageTrouble =
  /** Nothing can be written. */
  | "full"
  /** Another program holds some files, which nobody else can read or write. */
  | "busy";

const READING = new Set(["list", "read", "stat"]);

/** A person's computer: what is on its disks, and the application while it runs. */
export class ModelDevice {
  /** The files as other programs see them: whatever they do is done at once. */
  readonly disk: MemoryVaultFs;
  private readonly state = new MemorySyncStateStore();
  private process: Process | null = null;
  private line: ModelLine | null = null;
  private drawn = 0;
  private createdIds = 0;
  /** How many steps of the storage are left before one fails. */
  private hadFault = false;
  private faultIn = Number.POSITIVE_INFINITY;
  private trouble: StorageTrouble | null = null;
  private wasReader = false;

  constructor(readonly options: DeviceOptions) {
    const { foldsCase } = options;
    this.disk = new MemoryVaultFs(options.files, { caseFolding: foldsCase, now: this.now });
    this.disk.watch((path) => {
      const { process } = this;
      if (!process) return;
      const { application, life, engine } = process;
      this.soon(life, () => engine.look([path]));
      if (application) this.soon(life, () => void asProcess(life, () => application.fileChanged(path)).catch(() => {}));
    });
  }

  /** What the system tells of its disk comes as fast as that answers. */
  private soon(life: Life, run: () => void): void {
    const { scheduler, isSwift } = this.options;
    if (isSwift) scheduler.addQuick(life, run);
    else scheduler.add(life, run);
  }

  get name(): string {
    return this.options.name;
  }

  get owner(): string {
    return this.options.owner;
  }

  get isRunning(): boolean {
    return this.process !== null;
  }

  /** Whether the application may not know of the last thing that it has done, or can't store it in a moment. */
  get isConfused(): boolean {
    return !this.process || this.hadFault || this.faultIn !== Number.POSITIVE_INFINITY;
  }

  /** Whether its storage refuses a step soon, or has done so, whatever that was about. */
  get isFailing(): boolean {
    return this.faultIn !== Number.POSITIVE_INFINITY;
  }

  /** Whether the application can't store anything, not even what it knows. */
  get isFull(): boolean {
    return this.trouble === "full";
  }

  /** Whether whoever works there may only read, and knows it. */
  get isReader(): boolean {
    return this.process?.engine.isReader ?? this.wasReader;
  }

  get isConnected(): boolean {
    return this.line !== null;
  }

  start(): void {
    if (this.process) return;
    const { scheduler, createEngine, server, name, isForgetful, isSwift, onTaken } = this.options;
    if (isForgetful) this.state.forget(server.vaultId, "base-");
    const life = new Life();
    const turn = () => (isSwift ? scheduler.quickTurnOf(life) : scheduler.turnOf(life));
    const step = async ({ operation, path }: Pick<MemoryFsStep, "operation" | "path">) => {
      await turn();
      this.faultIn -= 1;
      if (this.faultIn !== 0 && !this.refuses(operation, path)) return;
      this.hadFault = true;
      throw new StorageFault();
    };
    const fs = this.disk.restart();
    fs.beforeStep = step;
    const application = this.options.isIndexed
      ? asProcess(life, () => new IndexedVault(fs, this.now, this.createId))
      : null;
    const engine = createEngine({
      vaultId: server.vaultId,
      deviceId: name,
      vaultKey: VAULT_KEY,
      vault: application ?? new PlainVault(fs),
      state: withSteps(this.state, step, turn),
      send: async (message) => this.line?.send(message),
      reconnect: () => {
        if (!this.line) return;
        this.disconnect();
        scheduler.add(life, () => this.connect());
      },
      transfer: {
        upload: (address, bytes) => this.transfer(life, () => server.takeBlob(address, bytes)),
        download: (address) => this.transfer(life, () => server.giveBlob(address)),
      },
      now: this.now,
      setTimer: (work, ms) => scheduler.setTimer(life, work, ms),
      clearTimer: (timer) => scheduler.clearTimer(timer),
      randomBytes: (count) => this.draw(count),
      sendsUpdates: () => this.options.sendsUpdates,
      refusalOf: async (path, bytes, ...more) =>
        application ? application.refusalOf(path, bytes, ...more) : refusalOfHeader(path, bytes),
      filesShownIn: async (...note) => (application ? application.filesShownIn(...note) : new Map()),
      isSecretFile: async (...file) => (application ? application.isSecretFile(...file) : false),
      onError: (error) => {
        if (!(error instanceof StorageFault)) this.options.fail(error);
      },
      ...(onTaken && { onTaken }),
    });
    this.process = { life, engine, application };
  }

  /** The application ends in the middle of whatever it does. */
  kill(): void {
    this.disconnect();
    this.wasReader = this.isReader;
    if (this.process) this.process.life.isOver = true;
    this.process = null;
  }

  connect(): void {
    const { process } = this;
    if (!process || this.line) return;
    const { scheduler, server } = this.options;
    const life = new Life();
    const take = (frame: ServerFrame) => {
      Promise.resolve(process.engine.handleServerMessage(frame)).catch(this.options.fail);
    };
    const line = new ModelLine(scheduler, server, life, take, (direction, frame) =>
      this.options.trace?.(`${this.name} ${direction} ${JSON.stringify(frame, shorten)}`),
    );
    this.line = line;
    const isCurrent = () => this.line === line;
    void process.engine
      .buildSubscribe(server.credential)
      .then((frames) => {
        if (!isCurrent()) return;
        line.open(frames);
        process.engine.setConnected(true);
      })
      .catch(this.options.fail);
  }

  disconnect(): void {
    const { line } = this;
    this.line = null;
    line?.cut();
    this.process?.engine.setConnected(false);
  }

  /** Somebody types a line into an open note. Resolves once it is saved; false when the note can't be opened. */
  async type(path: string, line: string): Promise<boolean> {
    const { life, application } = this.process ?? {};
    return life && application ? asProcess(life, () => application.type(path, line)) : false;
  }

  /** The same letter by letter, before these words. */
  async typeBefore(path: string, words: string, text: string): Promise<boolean> {
    const { life, application } = this.process ?? {};
    return life && application ? asProcess(life, () => application.typeBefore(path, words, text)) : false;
  }

  /**
   * Does something once the application knows that a new file is this person's alone, as before it stores a picture of a
   * private note. At once where another program adds these.
   */
  onceSecret(path: string, text: string, work: (isKnown: boolean) => void): void {
    const { life, application, engine } = this.process ?? {};
    if (!this.options.isPasting || !life || !application || !engine?.keepSecret) {
      work(false);
      return;
    }
    const keep = () => engine.keepSecret!(path, sha256Hex(text));
    // Where the storage fails, nothing is added.
    void asProcess(life, keep).then(
      () => work(true),
      () => {},
    );
  }

  get hasEditor(): boolean {
    return this.process?.application != null;
  }

  get engine(): ModelEngine | null {
    return this.process?.engine ?? null;
  }

  /**
   * What the application does when it has run for a minute: it deletes what one that was killed had left on its way to a
   * file. Tells whether there was any.
   */
  async clearLeftovers(): Promise<boolean> {
    const leftovers = Object.keys(this.disk.texts()).filter(isTempFile);
    for (const path of leftovers) await this.disk.delete(path);
    return leftovers.length > 0;
  }

  /** The storage refuses one of its next steps. */
  failStorageIn(steps: number): void {
    this.faultIn = steps;
  }

  /** From now on, or never more. */
  setTrouble(trouble: StorageTrouble | null): void {
    this.trouble = trouble;
  }

  private refuses(operation: string, path: string): boolean {
    // Nobody else knows of what is on its way to a file.
    const isHeld = /^[^.].*a\./i.test(path) && !isTempFile(path);
    if (this.trouble === "busy") return isHeld && operation !== "list" && operation !== "stat";
    return this.trouble === "full" && !READING.has(operation);
  }

  /** Takes its time, and fails with the line. */
  private async transfer<T>(life: Life, work: () => Promise<T>): Promise<T> {
    const { line } = this;
    const { scheduler } = this.options;
    for (let turns = Math.floor(scheduler.random() * 10); turns >= 0; turns -= 1) await scheduler.turnOf(life);
    if (!line || this.line !== line) throw new StorageFault();
    return work();
  }

  /** All files that travel, by their path. */
  files(): Record<string, string> {
    return Object.fromEntries(Object.entries(this.disk.texts()).filter(([path]) => isSynced(path)));
  }

  readonly now = (): number => Math.floor(this.options.scheduler.now() + this.options.clockError);

  private readonly createId = (): string => {
    this.createdIds += 1;
    return `${this.name}-${this.createdIds}`;
  };

  /** Each device draws others, and the same ones in each run. */
  private draw(count: number): Uint8Array {
    this.drawn += 1;
    const bytes = new Uint8Array(count);
    const text = new TextEncoder().encode(`${this.drawn} ${this.name}`);
    bytes.set(text.subarray(0, count));
    return bytes;
  }
}

/** All that an application without an index can tell. */
function refusalOfHeader(path: string, bytes: Uint8Array): ShareRefusal | null {
  const admission = isMarkdownPath(path) ? checkNoteAdmission(bytes) : { ok: true as const };
  return admission.ok ? null : admission.code;
}

function shorten(name: string, value: unknown): unknown {
  if (name === "encryptedContent" || name === "encryptedMeta") return value === null ? null : "…";
  return ["vaultId", "vaultKey", "capabilities", "createdAt", "accountSessionToken"].includes(name) ? undefined : value;
}

/** State that may fail or be cut off before each of its changes, and be cut off after it. */
function withSteps(
  state: SyncStateStore,
  step: (what: Pick<MemoryFsStep, "operation" | "path">) => Promise<void>,
  pause: () => Promise<void>,
): SyncStateStore {
  return {
    async get(scope, key) {
      await step(READ);
      return state.get(scope, key);
    },
    async *entries(scope, prefix) {
      await step(READ);
      yield* state.entries(scope, prefix);
    },
    async write(scope, changes) {
      await step({ operation: "write", path: "" });
      await state.write(scope, changes);
      await pause();
    },
  };
}

const READ = { operation: "read", path: "" };

/** Whether a device that folds letter case can't have both: the names of one folder or file are spelled in two ways. */
export function areAlike(path: string, other: string): boolean {
  const [parts, others] = [path.split("/"), other.split("/")];
  const differing = parts.findIndex((part, index) => part !== others[index]);
  return differing >= 0 && parts[differing]!.toLowerCase() === others[differing]?.toLowerCase();
}
