import { randomBytes } from "node:crypto";
import { accessSync, chmodSync, constants, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import path from "node:path";
import Database from "better-sqlite3";
import { messageOf } from "../../shared/error-message";
import { makeFolder } from "../../shared/fs/node/make-folder";
import { Strangers } from "./strangers";

export interface InstanceClaim {
  /** Hears each later start on the same folder. One that hears `false` waits for the release and takes over. */
  onActivate(listener: () => boolean): () => void;
  release(): void;
}

const LOCK_FILE = "instance.lock";
const ADDRESS_FILE = "instance.json";
const ANSWER = "shown";
/** Longer than the other one may take to save before it ends. */
const PATIENCE_MS = 20_000;
const PAUSE_MS = 100;
/** The least that a browser's new profile takes. */
const PROFILE_BYTES = 2 ** 20;

/**
 * Makes this process the only one on a user-data folder. Gives `null` when another one is; that one has then
 * been told to show its window. The lock belongs to the system, so a killed process leaves none behind.
 */
export async function claimInstance(userData: string): Promise<InstanceClaim | null> {
  try {
    makePrivate(userData);
  } catch (error) {
    const advice = "QUIMBEL_USER_DATA may name another folder for them.";
    throw new Error(`Quimbel can't keep its own files in ${userData}. ${messageOf(error)} ${advice}`);
  }
  const start = performance.now();
  while (performance.now() - start < PATIENCE_MS) {
    const lock = takeLock(path.join(userData, LOCK_FILE));
    if (lock) return listen(userData, lock);
    if (await activateOther(path.join(userData, ADDRESS_FILE))) return null;
    // The other one is just starting, and not listening yet, or just ending.
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
  throw new Error("Quimbel is already running, but does not answer.");
}

/** Whoever can read the lock's file can hold its lock. */
function makePrivate(folder: string): void {
  const made = makeFolder(folder, 0o700);
  accessSync(folder, constants.W_OK);
  if (made !== undefined) requireRoom(folder, made);
  try {
    chmodSync(folder, 0o700);
  } catch {
    // It belongs to somebody else, or lies on a disk that keeps no modes.
  }
}

/** Without room for its profile the browser would wait for ever. Where it has one already, it needs none. */
function requireRoom(folder: string, made: string): void {
  const probe = path.join(folder, "room.tmp");
  try {
    writeFileSync(probe, Buffer.alloc(PROFILE_BYTES));
    rmSync(probe);
  } catch (error) {
    rmSync(made, { recursive: true, force: true });
    throw error;
  }
}

function takeLock(file: string): Database.Database | null {
  const database = new Database(file, { timeout: 0 });
  try {
    // Only the lock counts. A journal beside it would need room, and a full disk must not keep anybody from their notes.
    database.exec("PRAGMA journal_mode=MEMORY; BEGIN EXCLUSIVE");
    return database;
  } catch (error) {
    database.close();
    if ((error as { code?: string }).code === "SQLITE_BUSY") return null;
    throw error;
  }
}

async function listen(userData: string, lock: Database.Database): Promise<InstanceClaim> {
  const token = randomBytes(32).toString("base64url");
  const listeners = new Set<() => boolean>();
  const server: Server = createServer((socket) => {
    let said = "";
    socket.setEncoding("utf8");
    socket.on("error", () => socket.destroy());
    socket.on("data", (text: string) => {
      said += text;
      if (said === `${token}\n`) {
        const isShown = [...listeners].map((listener) => listener()).every(Boolean);
        socket.end(isShown ? ANSWER : "");
      } else if (said.length > token.length) socket.destroy();
    });
  });
  new Strangers(server);
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
  const { port } = server.address() as { port: number };
  const file = path.join(userData, ADDRESS_FILE);
  try {
    writeFileSync(`${file}.tmp`, JSON.stringify({ port, token }), { mode: 0o600 });
    renameSync(`${file}.tmp`, file);
  } catch {
    // On a full disk a second start can't bring this window to the front, but it still finds the lock taken.
  }
  return {
    onActivate(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    release() {
      server.close();
      lock.close();
    },
  };
}

function activateOther(addressFile: string): Promise<boolean> {
  let address: { port: number; token: string };
  try {
    address = JSON.parse(readFileSync(addressFile, "utf8"));
  } catch {
    return Promise.resolve(false);
  }
  return new Promise((resolve) => {
    let answer = "";
    const socket = connect(address.port, "127.0.0.1", () => socket.write(`${address.token}\n`));
    socket.setEncoding("utf8");
    socket.setTimeout(2_000, () => socket.destroy());
    socket.on("data", (text: string) => {
      answer += text;
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve(answer === ANSWER));
  });
}
