import type { VaultFsStat } from "../../../../shared/fs/types";
import type { DataLayerInternals } from "../internals";
import { probeNoteFile } from "../notes/note-names";
import { STATE_FOLDER } from "../vault-files";
import { listStateRecords } from "../writing/state-records";

const RENAMES_FOLDER = `${STATE_FOLDER}/renames`;

/** A note that is being written under another name, where both files are there for a moment. */
interface RunningRename {
  readonly noteId: string;
  readonly from: string;
  readonly to: string;
  /** What the old file was then. Once it is anything else, it isn't ours to remove. */
  readonly size: number;
  readonly modifiedAt: number;
}

/** Runs a rename so that a crash in the middle of it doesn't leave the note twice. */
export async function withRenameRecord(
  data: DataLayerInternals,
  { noteId, from, to }: Pick<RunningRename, "noteId" | "from" | "to">,
  { size, modifiedAt }: Pick<VaultFsStat, "size" | "modifiedAt">,
  rename: () => Promise<void>,
): Promise<void> {
  const record: RunningRename = { noteId, from, to, size, modifiedAt };
  const path = `${RENAMES_FOLDER}/${crypto.randomUUID()}.json`;
  await data.fs.writeNew(path, new TextEncoder().encode(JSON.stringify(record)));
  try {
    await rename();
  } finally {
    // One that stays does no harm: the old file is gone, or it is another one.
    await data.fs.delete(path).catch(() => {});
  }
}

/** Removes the old files of renames that a crash interrupted. Their texts are in History. */
export async function finishInterruptedRenames(data: DataLayerInternals): Promise<void> {
  for (const path of await listStateRecords(data, RENAMES_FOLDER)) {
    const record = await readRecord(data, path);
    if (record) await removeOldFile(data, record);
    await data.fs.delete(path);
  }
}

async function removeOldFile({ fs }: DataLayerInternals, record: RunningRename): Promise<void> {
  const { noteId, from, to, size, modifiedAt } = record;
  const old = await fs.stat(from);
  if (old?.size !== size || old.modifiedAt !== modifiedAt) return;
  const [before, after] = [await probeNoteFile(fs, from), await probeNoteFile(fs, to)];
  if (before.id === noteId && after.id === noteId) await fs.delete(from);
}

async function readRecord({ fs }: DataLayerInternals, path: string): Promise<RunningRename | null> {
  try {
    const record: Partial<RunningRename> = JSON.parse(new TextDecoder().decode(await fs.read(path)));
    const { noteId, from, to } = record;
    const isWhole = [noteId, from, to].every((text) => typeof text === "string" && text !== "") && from !== to;
    return isWhole ? (record as RunningRename) : null;
  } catch {
    return null;
  }
}
