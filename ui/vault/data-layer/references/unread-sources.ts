import { SOURCE_TOO_LARGE_MESSAGE } from "../../references/limits";
import type { ReferenceSourceRecord } from "../../references/records";
import { pathAfterMoves, planReferenceRepair, type ReferenceRepairPlan } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/moves";
import { PrivateNames } from "../workspace/private-names";
import { referencePathOf } from "./reference-sources";
import { VaultBefore } from "./vault-before";

/**
 * What a source needs that nobody could read when its files moved: its text is from before that. Null when there is
 * nothing to follow. Rejects while the file still can't be read.
 */
export async function planUnread(
  data: DataLayerInternals,
  { source: { path, noteId, format } }: ReferenceSourceRecord,
  moves: readonly FileMove[],
): Promise<ReferenceRepairPlan | null> {
  const note = noteId === undefined ? null : data.index.getNoteMeta(noteId);
  const present = (note && referencePathOf(data, note, format)) ?? pathAfterMoves(path, moves);
  const record = await look(data, present);
  if (!record) return null;
  const past = new VaultBefore(await data._referenceResolution(), [moves]);
  const names = await PrivateNames.of(data, moves);
  return planReferenceRepair(await names.without(past.recordOf(record)), moves);
}

async function look(data: DataLayerInternals, path: string): Promise<ReferenceSourceRecord | null> {
  try {
    const record = await data._referenceSources().look(path);
    // The vault knows no file that it could never read.
    if (!record && (await data.fs.stat(path))) throw new Error("The file can't be read yet");
    return record;
  } catch (error) {
    // The references of such a file are never known.
    if (error instanceof Error && error.message === SOURCE_TOO_LARGE_MESSAGE) return null;
    throw error;
  }
}
