import sqlite3InitModule, { type Database } from "@sqlite.org/sqlite-wasm";
import { isErrorNamed } from "../../../../shared/fs/errors";
import { SearchError, type SearchErrorCode, searchError } from "../errors";
import { HITS_PER_MESSAGE } from "../limits";
import type { SearchDocument } from "../records";
import { searchStorageFolder, searchStorageLock } from "../storage";
import type { SearchWorkerArgs, SearchWorkerReply, SearchWorkerRequest } from "./protocol";
import { isOfAnotherVersion, TextStore } from "./text-store";

const DATABASE = "/texts.sqlite";
/** Where the pool of SQLite keeps its files, below the folder that it is given. */
const POOL_FOLDER = ".opaque";
/** The files of a worker that has just been ended are free again after a moment. */
const OPEN_TRIES = 12;
const OPEN_PAUSE_MS = 100;
const IDLE_MS = 500;
const TEXTS_AT_ONCE = 200;
/** After so long the next search may as well read its texts again: for a large vault they take half of all memory. */
const REST_MS = 60_000;

/** Only workers have these handles. */
type WorkerFileHandle = FileSystemFileHandle & { createSyncAccessHandle(): Promise<{ close(): void }> };

interface Pool {
  readonly OpfsSAHPoolDb: new (name: string) => Database;
  unlink(name: string): boolean;
}

let pool: Pool | null = null;
let store: TextStore | null = null;
let isSearched = false;
const staged: SearchDocument[] = [];

// One after the other, in the order in which they come.
let tail: Promise<void> = Promise.resolve();
self.onmessage = ({ data }: MessageEvent<SearchWorkerRequest>) => {
  clearTimeout(idle);
  tail = tail.then(() => answer(data)).then(() => workWhenIdle(data.method === "expect" ? 0 : IDLE_MS));
};

let idle: ReturnType<typeof setTimeout> | undefined;

/**
 * While nothing is asked: purges the index, and where somebody searches, reads texts ahead so that the next search is
 * faster. After a while without anything to do, the worker may be ended: all that it holds stands in its file.
 */
function workWhenIdle(pause: number): void {
  clearTimeout(idle);
  idle = setTimeout(() => {
    try {
      if (store?.purge() || (isSearched && store?.warm(TEXTS_AT_ONCE))) return workWhenIdle(0);
    } catch (error) {
      // Whoever needs what failed here hears of it then.
      console.warn("[search] the index reports", error);
    }
    idle = setTimeout(() => self.postMessage({ idle: true } satisfies SearchWorkerReply), REST_MS);
  }, pause);
}

async function answer({ id, method, args }: SearchWorkerRequest): Promise<void> {
  const reply = (message: SearchWorkerReply) => self.postMessage(message);
  try {
    if (method === "open") {
      await open(args as SearchWorkerArgs<"open">);
      return reply({ id, result: null });
    }
    if (!store) throw searchError("search-not-ready");
    const result = run(store, method, args as never);
    if (method !== "query") return reply({ id, result });
    const hits = result as ReturnType<TextStore["query"]>;
    while (hits.length > HITS_PER_MESSAGE) reply({ id, hits: hits.splice(0, HITS_PER_MESSAGE) });
    reply({ id, result: hits });
  } catch (error) {
    reply({ id, error: codeOf(error) });
  }
}

function run(texts: TextStore, method: SearchWorkerRequest["method"], args: never): unknown {
  switch (method) {
    case "manifest":
      return texts.manifest((args as SearchWorkerArgs<"manifest">).after);
    case "stage":
      return void staged.push(...(args as SearchWorkerArgs<"stage">).documents);
    case "apply": {
      const { documents, removed } = args as SearchWorkerArgs<"apply">;
      return texts.apply([...staged.splice(0), ...documents], removed);
    }
    case "candidates": {
      const { rows, reset, dropped } = args as SearchWorkerArgs<"candidates">;
      return texts.setCandidates(rows, reset, dropped);
    }
    case "expect":
      isSearched = true;
      return null;
    case "query":
      isSearched = true;
      return texts.query((args as SearchWorkerArgs<"query">).expression);
    case "snippets": {
      const { expression, ids } = args as SearchWorkerArgs<"snippets">;
      return texts.snippets(expression, ids);
    }
    case "previews":
      return texts.previews((args as SearchWorkerArgs<"previews">).sources);
    case "clear":
      return texts.clear();
    default:
      throw searchError("search-worker-stopped");
  }
}

async function open({ localIdentity, workspace }: SearchWorkerArgs<"open">): Promise<void> {
  const vaultLock = searchStorageLock(localIdentity);
  await holdLock(vaultLock, { mode: "shared" });
  const directory = searchStorageFolder(localIdentity, workspace);
  // A pool that can't have all of its files deletes them, so it may only be opened when they are free.
  const takeStore = async () =>
    (await holdLock(`${vaultLock}:${workspace}`, { ifAvailable: true })) && (await isFree(directory));
  for (let tries = 1; !(await takeStore()); tries += 1) {
    if (tries === OPEN_TRIES) throw searchError("search-not-ready");
    await new Promise((resolve) => setTimeout(resolve, OPEN_PAUSE_MS));
  }
  const sqlite3 = await sqlite3InitModule();
  const options = { name: "quimbel-search", directory, initialCapacity: 4 };
  pool = (await sqlite3.installOpfsSAHPoolVfs(options)) as unknown as Pool;
  store = openStore(pool);
}

const heldLocks = new Set<string>();

/** Keeps a lock as long as this worker lives. False when somebody else has it. */
function holdLock(name: string, options: LockOptions): Promise<boolean> {
  if (heldLocks.has(name)) return Promise.resolve(true);
  return new Promise((resolve, reject) => {
    const hold = (lock: Lock | null) => {
      resolve(lock !== null);
      if (!lock) return;
      heldLocks.add(name);
      return new Promise<never>(() => {});
    };
    navigator.locks.request(name, options, hold).catch(reject);
  });
}

/** A worker that was ended lets go of its files a moment after its locks. */
async function isFree(directory: string): Promise<boolean> {
  try {
    let folder = await navigator.storage.getDirectory();
    for (const name of [...directory.split("/"), POOL_FOLDER]) folder = await folder.getDirectoryHandle(name);
    for await (const entry of folder.values()) {
      if (entry.kind === "file") (await (entry as WorkerFileHandle).createSyncAccessHandle()).close();
    }
    return true;
  } catch (error) {
    return isErrorNamed(error, "NotFoundError");
  }
}

function openStore(files: Pool): TextStore {
  const db = new files.OpfsSAHPoolDb(DATABASE);
  try {
    if (!isOfAnotherVersion(db)) return new TextStore(db);
    db.close();
  } catch (error) {
    db.close();
    if (!isDamaged(error)) throw error;
  }
  // To wipe all that a large one holds could take longer than opening may.
  files.unlink(DATABASE);
  return new TextStore(new files.OpfsSAHPoolDb(DATABASE));
}

/** A damaged store starts anew, empty, and the interface hears that its list of contents is out of date. */
function codeOf(error: unknown): SearchErrorCode {
  if (error instanceof SearchError) return error.code;
  console.warn("[search] the index reports", error);
  if (!isDamaged(error) || !pool) return "search-worker-stopped";
  try {
    store?.close();
  } catch {
    // What can't be closed properly is deleted all the same.
  }
  pool.unlink(DATABASE);
  store = openStore(pool);
  return "search-cache-changed";
}

function isDamaged(error: unknown): boolean {
  return /SQLITE_(?:CORRUPT|NOTADB)|malformed/.test(String((error as Error)?.message));
}
