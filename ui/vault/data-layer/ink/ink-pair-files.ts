import { alreadyExistsError } from "../../../../shared/fs/errors";
import { hashOf } from "../../../../shared/json/digest";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { type InkPairFileMove, type InkPairIntent, inkPairFileMoves } from "../../../records/ink/pair-intent";
import type { DataLayerInternals } from "../internals";
import { moveSynced } from "../moves/note-moves";
import { isSameEntry } from "../notes/note-names";
import { ifStill } from "../writing/replacing";

/** The texts of a note that gets another one as it moves. */
export interface RewrittenWrapper {
  readonly before: Uint8Array;
  readonly after: Uint8Array;
}

/**
 * Brings every file to its new place, wherever a crash has left them. What another program wrote meanwhile comes along, or
 * is in History.
 */
export async function carryInkPair(
  data: DataLayerInternals,
  intent: InkPairIntent,
  rewritten: RewrittenWrapper | null,
): Promise<void> {
  for (const move of inkPairFileMoves(intent)) {
    if (rewritten && move.before !== move.after) await rewrite(data, intent.noteId, move, rewritten.after);
    else await carry(data, move);
  }
}

/** Puts back what was carried, after a failure. */
export async function carryInkPairBack(
  data: DataLayerInternals,
  intent: InkPairIntent,
  rewritten: RewrittenWrapper | null,
): Promise<void> {
  for (const { from, to, before, after } of inkPairFileMoves(intent).toReversed()) {
    const back = { from: to, to: from, before: after, after: before };
    if (rewritten && before !== after) await rewrite(data, intent.noteId, back, rewritten.before);
    else await carry(data, back);
  }
}

async function carry(data: DataLayerInternals, { from, to, after }: InkPairFileMove): Promise<void> {
  const { fs } = data;
  if (from === to || !(await fs.stat(from))) return;
  if (!isSameEntry(from, to) && (await fs.stat(to))) {
    // A copy that was made, but whose source could not be removed. Anything else there is somebody's own.
    const copy = await fs.read(to);
    if ((await hashOf(copy)) !== after) throw alreadyExistsError();
    const left = await fs.read(from);
    if ((await hashOf(left)) !== after) throw alreadyExistsError();
    await fs.delete(from, await ifStill(left));
    return;
  }
  await moveSynced(data, from, to);
}

async function rewrite(
  data: DataLayerInternals,
  noteId: string,
  { from, to, before, after }: InkPairFileMove,
  bytes: Uint8Array,
): Promise<void> {
  const { fs } = data;
  const old = (await fs.stat(from)) ? await fs.read(from) : null;
  const hash = old && (await hashOf(old));
  if (from === to || isSameEntry(from, to)) {
    if (old && hash === before) {
      const condition = await ifStill(old);
      await data._mutateSynced([from], () => fs.write(from, bytes, condition));
    }
    if (from !== to && old) await fs.rename(from, to);
    return;
  }
  const isThere = (await fs.stat(to)) !== null;
  if (isThere && (await hashOf(await fs.read(to))) !== after && old) throw alreadyExistsError();
  if (!isThere) await data._mutateSynced([to], () => fs.writeNew(to, bytes));
  if (!old) return;
  if (hash !== before) await data.keepNoteVersion(noteId, decodeNoteText(old), "rename");
  const condition = await ifStill(old);
  await data._mutateSynced([from], () => fs.delete(from, condition));
}
