/*
 * Stands in for the host's end of the vault channels, on top of a given file port. Operations pass
 * through one wrapper, which records the call, compares the identity, runs the work on the port
 * and turns a failure into an error with a described message. Writer grants and subscriptions are
 * kept in maps until they are given back. Watch batches take another way: a test pushes them
 * straight to the registered listeners, and the port has no part in it.
 */
import { packReadings } from "../../../shared/bridge/packed-readings";
import type { VaultFileBridge, VaultWatchBatch } from "../../../shared/bridge/vault";
import { writeVaultErrorRecord } from "../../../shared/bridge/vault-error";
import { PathIdentityError } from "../../../shared/fs/errors";
import type { IVaultFs, VaultFsEntry, VaultWatchEvent, VaultWriterGrant } from "../../../shared/fs/types";
import { writeAndLook, writeNewAndLook } from "../../../shared/fs/write-and-look";

export interface MemoryVaultBridge extends VaultFileBridge {
  /** Every call so far, as its name and arguments. */
  readonly calls: readonly (readonly [operation: string, ...args: unknown[]])[];
  /** The subscriptions that still run, with the folders they watch. */
  readonly subscriptions: ReadonlyMap<number, string>;
  /** Pushes one batch, as the host does once files have settled. */
  push(subscriptionId: number, events: readonly VaultWatchEvent[], identity?: string): void;
}

/** The host's side of the vault channels over any port, for tests: it checks the identity and describes failures. */
export function createMemoryVaultBridge(fs: IVaultFs, identity: string): MemoryVaultBridge {
  const calls: [string, ...unknown[]][] = [];
  const subscriptions = new Map<number, string>();
  const listeners = new Set<(batch: VaultWatchBatch) => void>();
  const grants = new Map<string, VaultWriterGrant>();
  // Grants and subscriptions share this counter: after "grant-1" the next subscription is 2.
  let lastId = 0;

  /** A call as the channel carries it: values arrive as copies, and of an error only the message. */
  function served<Args extends unknown[], Reply>(operation: string, serve: (...args: Args) => Promise<Reply>) {
    return async (calledIdentity: string, ...args: Args): Promise<Reply> => {
      // Recorded before the identity is compared, so refused calls are listed too. The arguments
      // kept here are the caller's own objects, not copies.
      calls.push([operation, calledIdentity, ...args]);
      try {
        // For the vault "v", "v#writer:grant-1" splits into "v" and "grant-1" and passes while
        // that grant is held. A plain "v" needs no grant.
        const [vault, grantId] = calledIdentity.split("#writer:");
        if (vault !== identity || (grantId !== undefined && !grants.has(grantId))) {
          throw new Error("The vault selection changed; discard this stale filesystem session.");
        }
        // Copying both ways keeps caller and port from sharing an object, such as a byte array
        // that is changed later. A value that can't be cloned fails inside the `try` and is
        // described like other failures.
        return structuredClone(await serve(...structuredClone(args)));
      } catch (error) {
        throw new Error(`Error in quimbel:vault:${operation}: ${describeFailure(error)}`);
      }
    };
  }

  return {
    calls,
    subscriptions,
    push(subscriptionId, events, from = identity) {
      // Going through a copy lets listeners sign on or off during a push without changing this
      // round. The subscription isn't looked up, so listeners must go by its id themselves.
      for (const listener of [...listeners]) listener({ identity: from, subscriptionId, events });
    },
    acquireWriterGrant: served("acquireWriterGrant", async () => {
      // A port without writer grants answers null, and no id is used up.
      const grant = await fs.acquireWriterGrant?.();
      if (!grant) return null;
      const grantId = `grant-${++lastId}`;
      grants.set(grantId, grant);
      return grantId;
    }),
    releaseWriterGrant: served("releaseWriterGrant", async (grantId: string) => {
      // The id is forgotten after the release has succeeded; if that fails, it stays valid. An
      // unknown id changes nothing.
      await grants.get(grantId)?.release();
      grants.delete(grantId);
    }),
    list: served("list", (folder, options) => collect(fs.list(folder, options))),
    walk: served("walk", (root) => collect(fs.walk(root))),
    read: served("read", (path) => fs.read(path)),
    readBounded: served("readBounded", (path, maxBytes) => fs.readBounded(path, maxBytes)),
    readMany: served("readMany", async (paths) => {
      const readAlone = async (path: string) => {
        try {
          return { bytes: await fs.readBounded(path, 64 * 1024) };
        } catch (error) {
          // A failure becomes a value here, so one unreadable path doesn't fail the whole batch.
          return error instanceof RangeError ? null : describeFailure(error);
        }
      };
      const readings = await fs.readMany?.(paths);
      // Paths for which the port gave no reading are read alone. The replies keep the order of
      // `paths`, whichever read ends first.
      return packReadings(await Promise.all(paths.map((path, index) => readings?.[index] ?? readAlone(path))));
    }),
    summarizeMany: served("summarizeMany", async (paths) => {
      const summaries = await fs.summarizeMany?.(paths);
      return summaries ? new TextEncoder().encode(JSON.stringify(summaries)) : null;
    }),
    writeNew: served("writeNew", (path, bytes) => writeNewAndLook(fs, path, bytes)),
    write: served("write", (path, bytes, options) => writeAndLook(fs, path, bytes, options)),
    allowWriting: served("allowWriting", async () => {}),
    keepLastWords: served("keepLastWords", async () => {}),
    delete: served("delete", (path, condition) => fs.delete(path, condition)),
    mkdir: served("mkdir", (path) => fs.mkdir(path)),
    deleteDir: served("deleteDir", (path, options) => fs.deleteDir(path, options)),
    supportsNativeDirectoryMove: served("supportsNativeDirectoryMove", async () => fs.supportsNativeDirectoryMove()),
    rename: served("rename", (from, to, options) => fs.rename(from, to, options)),
    renameDir: served("renameDir", (from, to) => fs.renameDir(from, to)),
    stat: served("stat", (path) => fs.stat(path)),
    statMany: served("statMany", async (paths) => [...(await fs.statMany(paths))]),
    subscribe: served("subscribe", async (root: string) => {
      subscriptions.set(++lastId, root);
      return lastId;
    }),
    unsubscribe: served("unsubscribe", async (subscriptionId: number) => {
      subscriptions.delete(subscriptionId);
    }),
    onWatchBatch(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/**
 * An async iterable can't be cloned for the reply, an array can. If the listing fails midway, the
 * entries gathered so far are dropped.
 */
async function collect(entries: AsyncIterable<VaultFsEntry>): Promise<VaultFsEntry[]> {
  const collected: VaultFsEntry[] = [];
  for await (const entry of entries) collected.push(entry);
  return collected;
}

function describeFailure(error: unknown): string {
  // A numeric `code`, as a DOMException has, is left out below; only text is passed on.
  const { name, message, code } = error as Error & { code?: unknown };
  return writeVaultErrorRecord({
    name,
    message,
    ...(typeof code === "string" && { code }),
    ...(error instanceof PathIdentityError && {
      identity: { operation: error.operation, requestedPath: error.requestedPath, actualPath: error.actualPath },
    }),
  });
}
