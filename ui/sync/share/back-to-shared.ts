import { isErrorNamed } from "../../../shared/fs/errors";
import { joinPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseClashBlocks, textBehindMarker } from "../../records/editor/clash-blocks";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { numberedPath } from "../apply/free-path";
import type { MountedVault } from "./mounted-vault";
import { unsharedFolder } from "./put-outside";

export interface ChangedCopy {
  readonly vault: SyncedVault;
  /** The shared folder, as it lies in that vault. */
  readonly folder: MountedVault;
  /** By its path in the folder. */
  readonly path: string;
  /** What the others have. */
  readonly shared: Uint8Array;
}

/**
 * Puts the others' version in the place of one that was changed here for nobody else. That lies beside the folder from
 * then on, and `onMoved` hears where. False if the file isn't there.
 */
export async function backToShared(copy: ChangedCopy, onMoved: (path: string, folder: string) => void) {
  const { vault, folder, path, shared } = copy;
  const place = folder.outside(path);
  const beside = unsharedFolder(folder.outside(""));
  return vault.inTurn([place], async (open) => {
    const onDisk = await readOrNull(vault.fs, place);
    if (!onDisk) return false;
    const editor = open.get(place);
    const own = ownVersion(editor?.getCurrentBytes() ?? onDisk, shared);
    for (let number = 1; ; number += 1) {
      const to = joinPath(beside, numberedPath(path, number));
      try {
        await vault.fs.writeNew(to, own);
      } catch (error) {
        if (isErrorNamed(error, "AlreadyExistsError") || isErrorNamed(error, "PathIdentityError")) continue;
        throw error;
      }
      await vault.fs.write(place, shared, { replaces: { size: onDisk.length, sha256: await hashOf(onDisk) } });
      editor?.applyMergedBytes(shared);
      await vault.changed([{ kind: "upsert", path: place, bytes: shared }]);
      onMoved(to, beside);
      return true;
    }
  });
}

/** The text without what the others wrote in the same lines, which only they still need to have there. */
export function ownVersion(bytes: Uint8Array, shared: Uint8Array): Uint8Array {
  const [text, theirs] = [decodeUtf8(bytes), decodeUtf8(shared)];
  if (text === null || theirs === null) return bytes;
  const lines = text.split("\n");
  const dropped = new Set<number>();
  const drop = (from: number, to: number) => {
    for (let line = from; line < to; line += 1) dropped.add(line);
  };
  for (const { startLine, otherLine, endLine } of parseClashBlocks(lines)) {
    const isTheirs = (from: number, to: number) => theirs.includes(lines.slice(from, to).join("\n"));
    const [first, second] = [isTheirs(startLine + 1, otherLine), isTheirs(otherLine + 1, endLine)];
    // Nobody can tell whose they are: both stay, with their marks.
    if (first === second) continue;
    drop(startLine, first ? otherLine + 1 : startLine + 1);
    drop(first ? endLine : otherLine, endLine + 1);
    const behind = textBehindMarker(lines[endLine]!);
    if (behind !== "") {
      lines[endLine] = behind;
      dropped.delete(endLine);
    }
  }
  if (dropped.size === 0) return bytes;
  return new TextEncoder().encode(lines.filter((_, index) => !dropped.has(index)).join("\n"));
}
