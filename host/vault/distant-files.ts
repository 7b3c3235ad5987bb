import { isVaultFolderGoneError, vaultFolderGoneError } from "../../shared/fs/errors";
import type { FileReading, VaultWatchEvent, VaultWriterGrant } from "../../shared/fs/types";
import { errorOf } from "./error-record";
import type { FilesCall, FilesProcess, FromFiles } from "./files-process";
import type { AddedCalls, OpenedFolder, OpenOptions } from "./serve-files";
import type { ServedFiles } from "./vault-files";

/** Nearly every call is over by then. */
const LOOK_MS = 1_000;
/** Then a disk that doesn't tell of its state counts as gone, until it does. */
const PATIENCE_MS = 5_000;
/** A folder that is being opened may lie on a disk that has to spin up first. */
const OPENING_MS = 15_000;
/** How long a process has to live for the next one to be as welcome as the first. */
const CALM_MS = 60_000;
/** Until the next process starts. Twice as long after each that died early. */
const REST_MS = 500;
const MAX_REST_MS = 60_000;

type PlainCalls = Omit<ServedFiles, "root" | "inode" | "isSilent" | "subscribe" | "acquireWriterGrant" | "close">;

/**
 * Only what changes nothing can be given up: a write may still arrive, and its caller must know. Last words are passed on
 * also while the disk is gone, since their window won't come again.
 */
type Kind = "read" | "change" | "last";

const PLAIN_CALLS: Record<keyof PlainCalls, Kind> = {
  list: "read",
  walk: "read",
  read: "read",
  readBounded: "read",
  readMany: "read",
  summarizeMany: "read",
  summarizeAhead: "read",
  stat: "read",
  statMany: "read",
  resolveShownItem: "read",
  resolveExternallyOpenableFile: "read",
  write: "change",
  writeNew: "change",
  mkdir: "change",
  allowWriting: "change",
  delete: "change",
  deleteDir: "change",
  rename: "change",
  renameDir: "change",
  writeLastWords: "last",
};

/**
 * The files of a folder that may stop answering, served by a process of their own: a call to such a disk holds up a whole
 * thread, or all that wait for one, and none can be taken back. Another takes the place of one that dies. `onSilence` is
 * called each time the folder falls silent.
 */
export async function openDistantFiles(
  folder: string,
  startProcess: () => FilesProcess,
  onSilence: () => void,
  options?: OpenOptions,
): Promise<ServedFiles> {
  const calls = new Calls(startProcess, onSilence);
  const late = setTimeout(() => calls.end(), OPENING_MS);
  const opened = await calls
    .open(folder, options)
    .catch((error) => {
      calls.end();
      // Whoever opens a vault may have another one open, and must not take this for that.
      throw isVaultFolderGoneError(error) ? new Error("That folder doesn't answer.") : error;
    })
    .finally(() => clearTimeout(late));
  const plain = Object.entries(PLAIN_CALLS).map(([name, kind]) => [
    name,
    (...args: unknown[]) => calls.ask(name as keyof PlainCalls, args, kind),
  ]);
  return {
    ...(Object.fromEntries(plain) as PlainCalls),
    ...opened,
    get isSilent() {
      return calls.isSilent;
    },
    async readMany(paths) {
      const readings = (await calls.ask("readMany", [paths], "read")) as (FileReading | Failure | null)[];
      return readings.map((reading) => (reading && "failure" in reading ? errorOf(reading.failure) : reading));
    },
    subscribe: (path, listener) => calls.watch(path, listener),
    acquireWriterGrant: () => calls.takeGrant(),
    close: () => calls.close(),
  };
}

interface Failure {
  readonly failure: Parameters<typeof errorOf>[0];
}

type CallName = keyof PlainCalls | keyof AddedCalls;

interface Waiting {
  readonly kind: Kind;
  readonly call: FilesCall;
  /** A long file, as far as it has come. */
  bytes?: Uint8Array;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

interface Watch {
  readonly folder: unknown;
  readonly listener: (event: VaultWatchEvent) => void;
}

class Calls {
  /** `null` while none runs. */
  private process: FilesProcess | null = null;
  private startedAt = 0;
  private restMs = REST_MS;
  private rest: NodeJS.Timeout | undefined;
  /** The folder's real path, once it was opened. */
  private root: string | null = null;
  /** The process has opened the folder, and holds what it is to hold there. */
  private isServed = false;
  /** The disk owes an answer. */
  private isLate = false;
  private readonly waiting = new Map<number, Waiting>();
  private readonly watches = new Map<number, Watch>();
  private readonly grants = new Set<number>();
  private lastId = 0;
  private isLooking = false;
  private isClosed = false;
  private hasEnded = false;

  constructor(
    private readonly startProcess: () => FilesProcess,
    private readonly onSilence: () => void,
  ) {}

  get isSilent(): boolean {
    return this.isLate || !this.isServed;
  }

  async open(folder: string, options?: OpenOptions): Promise<OpenedFolder> {
    this.start();
    const opened = (await this.send("open", [folder, options], "change")) as OpenedFolder;
    this.isServed = true;
    this.root = opened.root;
    return opened;
  }

  async ask(name: CallName, args: readonly unknown[], kind: Kind, id = ++this.lastId): Promise<unknown> {
    if (this.isSilent && kind !== "last") throw vaultFolderGoneError();
    const answer = this.send(name, args, kind, id);
    this.lookAfter();
    return answer;
  }

  async watch(folder: unknown, listener: (event: VaultWatchEvent) => void): Promise<() => void> {
    const id = ++this.lastId;
    this.watches.set(id, { folder, listener });
    try {
      await this.ask("watch", [folder], "change", id);
    } catch (error) {
      this.watches.delete(id);
      throw error;
    }
    return () => {
      if (this.watches.delete(id)) this.send("endWatch", [id], "change").catch(() => {});
    };
  }

  async takeGrant(): Promise<VaultWriterGrant | null> {
    const id = ++this.lastId;
    if (!(await this.ask("takeGrant", [], "change", id))) return null;
    this.grants.add(id);
    return {
      release: async () => {
        this.grants.delete(id);
        const released = this.send("releaseGrant", [id], "read").catch((error) => {
          if (!this.isSilent && !this.hasEnded) throw error;
        });
        // Once the disk answers again, this comes before whatever is asked for later.
        if (!this.isSilent) await released;
      },
    };
  }

  close(): void {
    for (const id of this.watches.keys()) this.send("endWatch", [id], "change").catch(() => {});
    this.watches.clear();
    this.isClosed = true;
    this.endOnceDone();
  }

  /** The process is given up, and none comes after it. */
  end(): void {
    this.hasEnded = true;
    clearTimeout(this.rest);
    this.process?.leave();
    this.refuse(["read", "change", "last"]);
  }

  private start(): void {
    const process = this.startProcess();
    this.process = process;
    this.startedAt = performance.now();
    process.onMessage((message) => this.receive(message));
    process.onExit(() => {
      if (this.process === process) this.loseProcess();
    });
  }

  private receive(message: FromFiles): void {
    if ("watch" in message) {
      this.watches.get(message.watch)?.listener(message.event);
      return;
    }
    const caller = this.waiting.get(message.id);
    if ("part" in message) {
      if (caller) caller.bytes ??= new Uint8Array(message.size);
      caller?.bytes?.set(message.part, message.at);
      return;
    }
    this.waiting.delete(message.id);
    if ("error" in message) caller?.reject(errorOf(message.error));
    else caller?.resolve(caller.bytes ? withEnd(caller.bytes, message.value as Uint8Array) : message.value);
    this.endOnceDone();
  }

  /** Somebody has killed it, or there wasn't enough memory. What it was at may kill the next one as well. */
  private loseProcess(): void {
    this.process = null;
    this.isServed = false;
    this.refuse(["read", "change"]);
    if (this.root === null) this.end();
    this.endOnceDone();
    if (this.hasEnded) return;
    this.onSilence();
    const isCalm = performance.now() - this.startedAt > CALM_MS;
    this.restMs = isCalm ? REST_MS : Math.min(this.restMs * 2, MAX_REST_MS);
    this.rest = setTimeout(() => this.replaceProcess(), this.restMs);
  }

  /** The new process does what it is asked for here in this order, also when this one is gone by then. */
  private replaceProcess(): void {
    clearTimeout(this.rest);
    this.start();
    const { process } = this;
    const opened = [this.send("open", [this.root, { isKnown: true }], "change")];
    for (const id of this.grants) opened.push(this.send("takeGrant", [], "change", id));
    const watched = [...this.watches].map(async ([id, { folder, listener }]) => {
      await this.send("watch", [folder], "change", id);
      // Nobody has seen what happened meanwhile.
      listener({ type: "modified", path: String(folder) });
    });
    for (const { kind, call } of this.waiting.values()) if (kind === "last") process?.call(call);
    const served = Promise.all(opened).then((answers) => {
      // Somebody else has become the writer.
      if (answers.includes(false)) throw vaultFolderGoneError();
      this.isServed = true;
    });
    Promise.all([served, ...watched]).catch(() => process?.leave());
  }

  private send(name: CallName, args: readonly unknown[], kind: Kind, id = ++this.lastId): Promise<unknown> {
    if (this.hasEnded || (!this.process && kind !== "last")) return Promise.reject(vaultFolderGoneError());
    return new Promise((resolve, reject) => {
      const call = { id, name, args };
      this.waiting.set(id, { kind, call, resolve, reject });
      if (this.process) this.process.call(call);
      else this.replaceProcess();
    });
  }

  /** While somebody waits for an answer, sees whether the disk still gives any. */
  private async lookAfter(): Promise<void> {
    if (this.isLooking) return;
    this.isLooking = true;
    while (this.waiting.size > 0) {
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
      if (this.waiting.size === 0) break;
      const late = setTimeout(() => this.fallSilent(), PATIENCE_MS);
      // Also a failure is an answer.
      await this.send("look", [], "change").catch(() => {});
      clearTimeout(late);
      this.isLate = false;
    }
    this.isLooking = false;
  }

  private fallSilent(): void {
    this.isLate = true;
    this.refuse(["read"]);
    this.onSilence();
  }

  private refuse(kinds: readonly Kind[]): void {
    for (const [id, { kind, reject }] of this.waiting) {
      if (!kinds.includes(kind)) continue;
      this.waiting.delete(id);
      reject(vaultFolderGoneError());
    }
  }

  private endOnceDone(): void {
    if (this.isClosed && this.waiting.size === 0) this.end();
  }
}

function withEnd(bytes: Uint8Array, end: Uint8Array): Uint8Array {
  bytes.set(end, bytes.length - end.length);
  return bytes;
}
