import { isVaultFolderGoneError, vaultFolderGoneError } from "../../shared/fs/errors";
import type { FileReading, VaultWatchEvent, VaultWriterGrant } from "../../shared/fs/types";
import { errorOf } from "./error-record";
import type { FilesProcess } from "./files-process";
import type { AddedCalls } from "./serve-files";
import type { ServedFiles } from "./vault-files";

/** Nearly every call is over by then. */
const LOOK_MS = 1_000;
/** Then a disk that doesn't tell of its state counts as gone, until it does. */
const PATIENCE_MS = 5_000;
/** A folder that is being opened may lie on a disk that has to spin up first. */
const OPENING_MS = 15_000;

type PlainCalls = Omit<ServedFiles, "root" | "isSilent" | "subscribe" | "acquireWriterGrant" | "close">;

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
 * thread, or all that wait for one, and none can be taken back. `onSilence` is called each time the folder falls silent.
 */
export async function openDistantFiles(
  folder: string,
  process: FilesProcess,
  onSilence: () => void,
): Promise<ServedFiles> {
  const calls = new Calls(process, onSilence);
  const late = setTimeout(() => calls.end(), OPENING_MS);
  const root = await calls
    .ask("open", [folder], "change")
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
    root: root as string,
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
  /** A long file, as far as it has come. */
  bytes?: Uint8Array;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

class Calls {
  isSilent = false;
  private readonly waiting = new Map<number, Waiting>();
  private readonly watches = new Map<number, (event: VaultWatchEvent) => void>();
  private lastId = 0;
  private isLooking = false;
  private isClosed = false;
  private hasEnded = false;

  constructor(
    private readonly process: FilesProcess,
    private readonly onSilence: () => void,
  ) {
    process.onMessage((message) => {
      if ("watch" in message) return this.watches.get(message.watch)?.(message.event);
      const caller = this.waiting.get(message.id);
      if ("part" in message) {
        if (caller) caller.bytes ??= new Uint8Array(message.size);
        caller?.bytes?.set(message.part, message.at);
        return;
      }
      this.waiting.delete(message.id);
      if ("error" in message) caller?.reject(errorOf(message.error));
      else caller?.resolve(caller.bytes ? withEnd(caller.bytes, message.value as Uint8Array) : message.value);
      this.leaveOnceDone();
    });
    process.onExit(() => this.end());
  }

  async ask(name: CallName, args: readonly unknown[], kind: Kind, id = ++this.lastId): Promise<unknown> {
    if (this.isSilent && kind !== "last") throw vaultFolderGoneError();
    const answer = this.send(name, args, kind, id);
    this.lookAfter();
    return answer;
  }

  async watch(folder: unknown, listener: (event: VaultWatchEvent) => void): Promise<() => void> {
    const id = ++this.lastId;
    this.watches.set(id, listener);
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
    return {
      release: async () => {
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
    this.leaveOnceDone();
  }

  /** The process is gone, or is given up. */
  end(): void {
    this.hasEnded = true;
    this.process.leave();
    for (const { reject } of this.waiting.values()) reject(vaultFolderGoneError());
    this.waiting.clear();
  }

  private send(name: CallName, args: readonly unknown[], kind: Kind, id = ++this.lastId): Promise<unknown> {
    if (this.hasEnded) return Promise.reject(vaultFolderGoneError());
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { kind, resolve, reject });
      this.process.call({ id, name, args });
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
      this.isSilent = false;
    }
    this.isLooking = false;
  }

  private fallSilent(): void {
    this.isSilent = true;
    for (const [id, { kind, reject }] of this.waiting) {
      if (kind !== "read") continue;
      this.waiting.delete(id);
      reject(vaultFolderGoneError());
    }
    this.onSilence();
  }

  private leaveOnceDone(): void {
    if (this.isClosed && this.waiting.size === 0) this.process.leave();
  }
}

function withEnd(bytes: Uint8Array, end: Uint8Array): Uint8Array {
  bytes.set(end, bytes.length - end.length);
  return bytes;
}
