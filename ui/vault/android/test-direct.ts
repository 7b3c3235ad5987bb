/*
 * Imitates the plugin for direct access over a test disk. The methods of `plugin` do the work on
 * the disk; each but addListener is then wrapped, so that the call is recorded and its errors
 * carry a code as those of a bridge do. Tests send changes through `listeners` and read the
 * requests from `calls`.
 */
import type { VaultFsStat, VaultWriterGrant } from "../../../shared/fs/types";
import { sha256Hex } from "../../../shared/json/digest";
import type { DirectChange, DirectStoragePlugin } from "./direct-plugin";
import type { TestDisk } from "./test-saf";

export const ROOT_ID = "root-1";

export interface TestDirect extends DirectStoragePlugin {
  readonly listeners: Set<(change: DirectChange) => void>;
  /** Every call, with what it carried. */
  readonly calls: (readonly [operation: string, request: Readonly<Record<string, unknown>>])[];
}

/** What direct access to Android's shared storage does, over other files. */
export function createTestDirect(disk: TestDisk): TestDirect {
  const listeners: TestDirect["listeners"] = new Set();
  const calls: TestDirect["calls"] = [];
  const statOf = ({ kind, size, modifiedAt }: VaultFsStat) => ({ kind, size, lastModified: modifiedAt });
  // Reads the file again after a write, so the hash and size tell what is stored and not what was
  // sent.
  const writtenAt = async (path: string) => {
    const bytes = await disk.read(path);
    return { sha256: sha256Hex(bytes), size: bytes.length, lastModified: (await disk.stat(path))?.modifiedAt ?? 0 };
  };
  const listed = async (path: string) => {
    const entries = [];
    for await (const entry of disk.list(path)) entries.push({ path: entry.path, ...statOf(entry) });
    return entries;
  };
  const requireHash = (bytes: Uint8Array, expected: string) => {
    if (sha256Hex(bytes) !== expected) throw new Error("The content has another hash");
  };
  const plugin: DirectStoragePlugin = {
    inspectTree: async () => ({ eligibility: "eligible", rootId: ROOT_ID }),
    permissionStatus: async () => ({ supported: true, granted: true }),
    openPermissionSettings: async () => {},
    beginRootProof: async () => ({ proofToken: "proof" }),
    endRootProof: async () => {},
    activateRoot: async () => ({ state: "available" }),
    probeRootHealth: async () => ({ state: "available" }),
    async acquireWriterGrant() {
      const grant = (await disk.acquireWriterGrant?.()) ?? null;
      // A refused request leaves the earlier grant in place, so it can still be released. The
      // answer then has null as its grantId.
      held = grant ?? held;
      return { version: 1, grantId: grant && "grant-1" };
    },
    releaseWriterGrant: async () => held?.release(),
    listDir: async ({ path }) => ({ entries: await listed(path) }),
    listDirs: async ({ paths }) => ({
      results: await Promise.all(paths.map(async (path) => ({ path, entries: await listed(path) }))),
    }),
    async readFile({ path, maxBytes = Number.POSITIVE_INFINITY }) {
      const bytes = await disk.read(path);
      // The code is set here because a plain Error has no entry in `codes`; the wrapper below
      // passes it on. A file of exactly `maxBytes` is still read.
      if (bytes.length > maxBytes) throw Object.assign(new Error("too large"), { code: "read-limit" });
      return { data: Buffer.from(bytes).toString("base64") };
    },
    async writeFile({ path, data, createOnly }) {
      const bytes = Buffer.from(data, "base64");
      await (createOnly ? disk.writeNew(path, bytes) : disk.rawWrite(path, bytes));
    },
    async commitVerifiedWrite({ tempPath, destinationPath, expectedSha256 }) {
      // Checked before the rename, so content with another hash leaves the destination as it was
      // and the temporary file in its place.
      requireHash(await disk.read(tempPath), expectedSha256);
      await disk.rename(tempPath, destinationPath);
      return { ...(await writtenAt(destinationPath)), publishAttempts: 1 };
    },
    async copyVerifiedFile({ sourcePath, destinationPath, expectedSha256 }) {
      const bytes = await disk.read(sourcePath);
      // The source is checked before the destination is touched, and the same bytes are then
      // written, without reading the source again.
      requireHash(bytes, expectedSha256);
      await disk.write(destinationPath, bytes);
      return writtenAt(destinationPath);
    },
    hashFile: ({ path }) => writtenAt(path),
    async deletePath({ path, recursive }) {
      // The disk has separate calls for files and folders. A path that doesn't exist goes to the
      // one for files, whose error is then told.
      const isFolder = (await disk.stat(path))?.kind === "dir";
      await (isFolder ? disk.deleteDir(path, { recursive: recursive === true }) : disk.delete(path));
    },
    mkdir: ({ path }) => disk.mkdir(path),
    async rename({ oldPath, newPath }) {
      const isFolder = (await disk.stat(oldPath))?.kind === "dir";
      await (isFolder ? disk.renameDir(oldPath, newPath) : disk.rename(oldPath, newPath));
    },
    async stat({ path }) {
      const stat = await disk.stat(path);
      // A missing file is an answer without an entry, not an error.
      return stat ? { entry: statOf(stat) } : {};
    },
    async statManyExact({ paths }) {
      const look = async (path: string) => {
        const stat = await disk.stat(path);
        // Here a missing file gets an observation of its own, so there is one for each asked path,
        // in the same order.
        return stat ? { path, ...statOf(stat) } : { path, kind: "absent" as const };
      };
      return { observations: await Promise.all(paths.map(look)) };
    },
    addListener(_event, listener) {
      listeners.add(listener);
      return { remove: () => listeners.delete(listener) };
    },
    startObserving: async () => {},
    stopObserving: async () => {},
  };
  // Declared after the methods that use it, which is fine because none of them runs before
  // createTestDirect has got this far.
  let held: VaultWriterGrant | null = null;
  const codes: Readonly<Record<string, string>> = {
    NotFoundError: "not-found",
    AlreadyExistsError: "already-exists",
  };
  // addListener stays as it is: wrapped, it would return a promise in place of the handle, and be
  // recorded among the calls.
  const told = Object.entries(plugin).map(([name, call]) => [
    name,
    name === "addListener"
      ? call
      : async (request: Readonly<Record<string, unknown>>) => {
          // Recorded before the call is made, so that failing calls are in the list, too.
          calls.push([name, request]);
          try {
            return await (call as (request: unknown) => Promise<unknown>)(request);
          } catch (error) {
            // The name of the error is looked up first, then its own code is used, and "failed" is
            // the last resort. A NotFoundError becomes "not-found", a file that is too large keeps
            // "read-limit", and a wrong hash gives "failed".
            const { name: kind, message, code } = error as Error & { code?: unknown };
            throw Object.assign(new Error(message), {
              code: codes[kind] ?? (typeof code === "string" ? code : "failed"),
            });
          }
        },
  ]);
  return Object.assign(Object.fromEntries(told) as DirectStoragePlugin, { listeners, calls });
}
