/*
 * Adds to the imitated folder plugin calls that compare a SHA-256 before they write, for one file
 * and for batches. In a batch, begin picks a temp path for each item, stage fills that temp file,
 * and commit or abort finds the item again by its ID. Commits and copies share one helper, which
 * hashes the source before it touches the destination, and they answer with what is then read back
 * from the destination.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { tempName } from "../../../shared/fs/temp-names";
import { sha256Hex } from "../../../shared/json/digest";
import type { SafBatchPlugin } from "./saf-plugin";
import { documentUri, type TestDisk, type TestSaf } from "./test-saf";

/** The same granted folder in a newer shell, which checks what it writes. It copies in place, too. */
export function addVerifiedWrites(saf: TestSaf, disk: TestDisk): TestSaf & SafBatchPlugin {
  // The hash and size come from the stored bytes, not from what was meant to be written. A path
  // that stat doesn't find gets 0 as its time.
  const writtenAt = async (path: string) => {
    const bytes = await disk.read(path);
    const lastModified = (await disk.stat(path))?.modifiedAt ?? 0;
    return {
      name: fileNameOf(path),
      uri: documentUri(path),
      sha256: sha256Hex(bytes),
      size: bytes.length,
      lastModified,
    };
  };
  // On a mismatch this throws before the write, so the destination keeps its old bytes. The temp
  // file stays too, because the commits delete it only after this has returned.
  const copy = async (from: string, to: string, expectedSha256: string) => {
    const bytes = await disk.read(from);
    if (sha256Hex(bytes) !== expectedSha256) throw new Error("hash mismatch");
    await disk.rawWrite(to, bytes);
  };
  // Filled by begin under item-0, item-1 and so on, in the order of the request, so a later batch
  // takes over these IDs.
  const staged = new Map<string, { readonly path: string; readonly tempPath: string; readonly sha256: string }>();
  const itemOf = (itemId: string) => {
    const item = staged.get(itemId);
    if (!item) throw new Error("item not found");
    return item;
  };
  // This extends the given object instead of a copy, so its listeners and isObserved stay shared
  // with whoever already holds it.
  return Object.assign(saf, {
    hashFile: ({ path }: { path: string }) => writtenAt(path),
    async commitVerifiedWrite(request: { tempPath: string; destinationPath: string; expectedSha256: string }) {
      await copy(request.tempPath, request.destinationPath, request.expectedSha256);
      await disk.delete(request.tempPath);
      return writtenAt(request.destinationPath);
    },
    async copyVerifiedFile(request: { sourcePath: string; destinationPath: string; expectedSha256: string }) {
      await copy(request.sourcePath, request.destinationPath, request.expectedSha256);
      return writtenAt(request.destinationPath);
    },
    // An absent path gets an observation of its own, so the answers match the paths one to one and
    // in the same order.
    async statManyExact({ paths }: { paths: readonly string[] }) {
      const look = async (path: string) => {
        const stat = await disk.stat(path);
        return stat
          ? { path, kind: stat.kind, size: stat.size, lastModified: stat.modifiedAt }
          : { path, kind: "absent" as const };
      };
      return { observations: await Promise.all(paths.map(look)) };
    },
    getVerifiedWriteBatchCapability: async () => ({ version: 1, maxItems: 3, maxBytes: 20 }),
    async beginVerifiedWriteBatch(request: { items: readonly { path: string; expectedSha256: string }[] }) {
      // Only the names are settled here; no temp file exists until its item is staged.
      const items = request.items.map(({ path, expectedSha256: sha256 }, index) => {
        const tempPath = tempName(path);
        staged.set(`item-${index}`, { path, tempPath, sha256 });
        return { path, tempPath, itemId: `item-${index}` };
      });
      return { version: 1, sessionId: "session", items, diagnostics: { elapsedMs: 1, parentResolveCount: 1 } };
    },
    async stageVerifiedWriteBatchItem({ itemId, data }: { itemId: string; data: string }) {
      await disk.rawWrite(itemOf(itemId).tempPath, Buffer.from(data, "base64"));
      return {};
    },
    async commitVerifiedWriteBatchItem({ itemId }: { itemId: string }) {
      const { path, tempPath, sha256 } = itemOf(itemId);
      await copy(tempPath, path, sha256);
      await disk.delete(tempPath);
      return writtenAt(path);
    },
    async abortVerifiedWriteBatchItem({ itemId }: { itemId: string }) {
      await disk.delete(itemOf(itemId).tempPath);
      return {};
    },
    closeVerifiedWriteBatch: async () => ({}),
  });
}
