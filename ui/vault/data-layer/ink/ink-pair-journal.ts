/*
 * Keeps the record by which a move, deletion or restoration of an ink note outlives a crash. Each
 * operation has a folder named by its id, with the intent and, where the note's text changes, its
 * bytes before and after. InkPairs saves the record before it moves any file, reads it to resume,
 * and clears it when the change is finished or undone.
 */
import { hashOf } from "../../../../shared/json/digest";
import { INK_LIMITS } from "../../../records/ink/constants";
import { InkFileOperationError } from "../../../records/ink/errors";
import { type InkPairIntent, MAX_PAIR_INTENT_BYTES, parseInkPairIntent } from "../../../records/ink/pair-intent";
import type { DataLayerInternals } from "../internals";
import { STATE_FOLDER } from "../vault-files";
import { readFileExactly } from "../writing/exact-files";
import type { RewrittenWrapper } from "./ink-pair-files";

export const INK_PAIR_PENDING = `${STATE_FOLDER}/ink-pairs/pending`;

type Files = Pick<DataLayerInternals, "fs">;

const folderOf = (operationId: string) => `${INK_PAIR_PENDING}/${operationId}`;

export async function saveInkPairIntent(
  { fs }: Files,
  intent: InkPairIntent,
  rewritten: RewrittenWrapper | null,
): Promise<void> {
  const folder = folderOf(intent.operationId);
  // Needed only when the text changes. Otherwise both wrapper hashes in the intent are equal, and
  // reading takes that equality as the sign that there are no such files.
  if (rewritten) {
    await fs.write(`${folder}/wrapperBefore.bytes`, rewritten.before);
    await fs.write(`${folder}/wrapperAfter.bytes`, rewritten.after);
  }
  // Last: without it, nothing was begun.
  await fs.write(`${folder}/intent.json`, new TextEncoder().encode(JSON.stringify(intent)));
}

/** Null when nothing was begun. */
export async function readInkPairIntent(
  { fs }: Files,
  operationId: string,
  check: () => void,
): Promise<{ readonly intent: InkPairIntent; readonly rewritten: RewrittenWrapper | null } | null> {
  const folder = folderOf(operationId);
  const bytes = await readFileExactly(fs, `${folder}/intent.json`, MAX_PAIR_INTENT_BYTES, check);
  if (!bytes) return null;
  const intent = parseInkPairIntent(bytes);
  // The folder name and the id inside have to agree, or the change would be finished under an id
  // that is not its own.
  if (intent.operationId !== operationId) throw new InkFileOperationError("operation-conflict");
  const { wrapperBefore, wrapperAfter } = intent.hashes;
  if (wrapperBefore === wrapperAfter) return { intent, rewritten: null };
  // These bytes may be written out as the note itself, so they must match the hash in the intent.
  // A missing file counts like an altered one.
  const readText = async (name: string, hash: string) => {
    const text = await readFileExactly(fs, `${folder}/${name}.bytes`, INK_LIMITS.bytes, check);
    if (!text || (await hashOf(text)) !== hash) throw new InkFileOperationError("operation-conflict");
    return text;
  };
  const before = await readText("wrapperBefore", wrapperBefore);
  return { intent, rewritten: { before, after: await readText("wrapperAfter", wrapperAfter) } };
}

/** What is left of a finished operation harms nobody. */
export async function clearInkPairIntent({ fs }: Files, operationId: string): Promise<void> {
  await fs.deleteDir(folderOf(operationId), { recursive: true }).catch(() => {});
}
