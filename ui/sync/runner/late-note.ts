import { isFileChangedError } from "../../../shared/fs/errors";
import { folderOf } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { noteIdIn } from "../apply/note-identity";
import { mergeBeside } from "../merge/merge-beside";
import { removeIfEmpty } from "../safety/empty-folders";

export interface LateNote {
  /** Where somebody went on writing in the note. */
  readonly path: string;
  /** Where it has gone. */
  readonly place: string;
}

/** Has a note take up what was still written where it lay before, which then goes. False for any other file. */
export async function joinLateNote(
  vault: SyncedVault,
  handwriting: HandwritingMerger,
  { path, place }: LateNote,
): Promise<boolean> {
  const { fs } = vault;
  const joining = vault.inTurn([path, place], async (open) => {
    const [late, onDisk] = [await readOrNull(fs, path), await readOrNull(fs, place)];
    // Programs that replace a text empty its file first. The next look finds the rest.
    if (late?.length === 0 && onDisk) return true;
    const noteId = late && noteIdIn(path, late);
    if (!late || !onDisk || noteId === null || noteId !== noteIdIn(place, onDisk)) return false;
    const text = open.get(place);
    const present = text?.getCurrentBytes() ?? onDisk;
    // Nobody knows any more what both began with.
    const versions = { path: place, base: new Uint8Array(), isBaseUnknown: true, ours: late, theirs: present };
    const merged = await mergeBeside(versions, handwriting);
    if (merged.kind === "conflict") return false;
    const reason = { source: "sync-remote", reason: "clean-replacement", retention: "history-only" } as const;
    await vault.keep({ path: place, bytes: present, ...reason });
    await fs.write(place, merged.bytes, { replaces: await versionOf(onDisk) });
    text?.applyMergedBytes(merged.bytes);
    await fs.delete(path, { replaces: await versionOf(late) });
    await vault.changed([
      { kind: "upsert", path: place, bytes: merged.bytes },
      { kind: "delete", path },
    ]);
    await removeIfEmpty(fs, folderOf(path));
    return true;
  });
  return joining.catch((error: unknown) => {
    // Somebody is still writing there. The next look finds it again.
    if (isFileChangedError(error)) return true;
    throw error;
  });
}

const versionOf = async (bytes: Uint8Array) => ({ size: bytes.length, sha256: await hashOf(bytes) });
