import { once } from "node:events";
import { mkdir, readdir, realpath, stat } from "node:fs/promises";
import { Worker } from "node:worker_threads";
import { vaultFolderGoneError } from "../../shared/fs/errors";
import { isLeftBehind } from "../../shared/fs/node/vault-tree";
import type { VaultWriterGrant } from "../../shared/fs/types";
import { recordOf } from "./error-record";
import type { FilesParent } from "./files-process";
import { VaultFiles, type VaultFilesPorts } from "./vault-files";

export interface OpenOptions {
  /** Makes the folder where it is missing. */
  readonly create?: boolean;
  /** It was open before. Without any files it is only the place of a disk that is gone, and no vault that lost them. */
  readonly isKnown?: boolean;
  /** The number that the folder had the last time. Another one without any files is the place of a disk as well. */
  readonly lastInode?: number | undefined;
}

export interface OpenedFolder {
  /** Its real path. */
  readonly root: string;
  readonly inode: number;
}

/** What the host may call beside the methods of `VaultFiles` that take and give plain values. */
export interface AddedCalls {
  /** Comes first, and the others wait for it. */
  open(folder: string, options?: OpenOptions): Promise<OpenedFolder>;
  /** Answers when the disk does. */
  look(): Promise<void>;
  /** Events carry the number of this call. */
  watch(folder: unknown): Promise<void>;
  endWatch(id: number): Promise<void>;
  /** Whether the grant was given. It goes by the number of this call. */
  takeGrant(): Promise<boolean>;
  releaseGrant(id: number): Promise<void>;
}

/**
 * Asks in a thread of its own, where the question waits behind no other. What the disk has free is never answered from
 * memory, unlike what is known of a folder.
 */
const LOOKOUT = `
  const { parentPort, workerData } = require("node:worker_threads");
  parentPort.on("message", () => {
    try {
      require("node:fs").statfsSync(workerData);
    } catch {
      // That is an answer, too.
    }
    parentPort.postMessage(null);
  });
`;

/** A longer message would hold up every other, and the sign that the disk is there. */
const MAX_PART_BYTES = 4 * 1024 * 1024;

/** Serves the files of one folder to the host, which waits for no disk itself. */
export function serveFiles(host: FilesParent, ports: VaultFilesPorts): void {
  let opening: Promise<VaultFiles> | null = null;
  let lookout: Worker | null = null;
  const watches = new Map<number, () => void>();
  const grants = new Map<number, VaultWriterGrant>();

  const addedCalls = (id: number, files: VaultFiles | null): AddedCalls => ({
    async open(folder, options) {
      opening = realFolder(folder, options).then((root) => new VaultFiles(root, ports));
      const { root, inode } = await opening;
      return { root, inode };
    },
    async look() {
      if (!files) return;
      lookout ??= new Worker(LOOKOUT, { eval: true, execArgv: [], workerData: files.root });
      lookout.postMessage(null);
      await once(lookout, "message");
    },
    async watch(folder) {
      const end = await files?.subscribe(folder, (event) => host.send({ watch: id, event }));
      if (end) watches.set(id, end);
    },
    async endWatch(watch) {
      watches.get(watch)?.();
      watches.delete(watch);
    },
    async takeGrant() {
      const grant = await files?.acquireWriterGrant();
      if (grant) grants.set(id, grant);
      return grant !== null;
    },
    async releaseGrant(grant) {
      await grants.get(grant)?.release();
      grants.delete(grant);
    },
  });

  /** Sends a long file but for its last part. */
  const sendStart = async (id: number, bytes: Uint8Array): Promise<Uint8Array> => {
    const size = bytes.length;
    let at = 0;
    for (; size - at > MAX_PART_BYTES; at += MAX_PART_BYTES) {
      await host.send({ id, part: bytes.subarray(at, at + MAX_PART_BYTES), at, size });
    }
    return at === 0 ? bytes : bytes.subarray(at);
  };

  host.onCall(async ({ id, name, args }) => {
    try {
      const files = name === "open" ? null : await opening;
      const added = addedCalls(id, files);
      const target = (name in added ? added : files) as unknown as Record<string, (...args: unknown[]) => unknown>;
      const value = await target[name]!(...args);
      // Errors lose their names on the way.
      if (name === "readMany") await host.send({ id, value: (value as unknown[]).map(passable) });
      else await host.send({ id, value: value instanceof Uint8Array ? await sendStart(id, value) : value });
    } catch (error) {
      host.send({ id, error: recordOf(error) });
    }
  });
  host.onLeave(() => {
    lookout?.unref();
    opening?.then((files) => files.close()).catch(() => {});
  });
}

export async function realFolder(folder: string, { create, isKnown, lastInode }: OpenOptions = {}): Promise<string> {
  if (create) await mkdir(folder, { recursive: true });
  const real = await realpath(folder);
  const stats = await stat(real);
  if (!stats.isDirectory()) throw new TypeError("Vault root must be a directory.");
  const isOther = lastInode !== undefined && lastInode !== stats.ino;
  if ((isKnown || isOther) && isLeftBehind(await readdir(real))) throw vaultFolderGoneError();
  return real;
}

function passable(reading: unknown): unknown {
  return reading instanceof Error ? { failure: recordOf(reading) } : reading;
}
