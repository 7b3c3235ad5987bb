import { messageOf } from "../../../shared/error-message";
import { type AiActionNote, aiActionSource, aiResultSource } from "../../../ui/records/ai/actions";
import type { HistoryVersion, VersionChange } from "../../../ui/vault/data-layer/operations/history";
import type { NoteMeta } from "../../../ui/vault/index/records";
import { ChangedMeanwhileError, carryChange } from "../context/carry-change";
import { carryCanvasChange, readStored } from "../tools/canvas-tool";

export interface RevertData {
  /** Nothing for a note that isn't there. */
  getFile(noteId: string): unknown;
  deleteNote(noteId: string): Promise<void>;
  /** The newest first. */
  getVersions(noteId: string): Promise<readonly Pick<HistoryVersion, "source" | "filename">[]>;
  readVersionText(noteId: string, filename: string): Promise<string>;
  restoreVersion(noteId: string, filename: string, how?: VersionChange | "with-records"): Promise<void>;
  reviseCanvas(noteId: string, revise: (stored: unknown) => unknown): Promise<void>;
  removeProperties(noteId: string, names: readonly string[]): Promise<void>;
}

export interface RevertResult {
  readonly succeeded: number;
  readonly failed: readonly { readonly id: string; readonly title: string; readonly error: string }[];
}

/**
 * Takes back what an action of the assistant changed, and leaves what was written since. What notes hold now stays in
 * their History. The last one comes first: where it linked to a note by a title that the action had given it, the link
 * follows that title back.
 */
export async function revertAiAction(
  actionId: string,
  notes: readonly AiActionNote[],
  data: RevertData,
): Promise<RevertResult> {
  let succeeded = 0;
  const failed: { id: string; title: string; error: string }[] = [];
  for (const { id, title, op, added = [] } of [...notes].reverse()) {
    try {
      if (op === "create") await data.deleteNote(id);
      else await restoreNote(actionId, id, added, data);
      succeeded += 1;
    } catch (error) {
      const isGone = !data.getFile(id);
      if (isGone && op === "create") {
        succeeded += 1;
        continue;
      }
      const isWrittenIn = error instanceof ChangedMeanwhileError;
      failed.push({ id, title: title || id, error: isWrittenIn ? WRITTEN_IN : isGone ? GONE : messageOf(error) });
    }
  }
  return { succeeded, failed };
}

/** Those of the notes that an action created and that were changed since: taken back, all of it goes to the trash. */
export function changedSinceCreated(
  notes: readonly AiActionNote[],
  getFile: (noteId: string) => Pick<NoteMeta, "created" | "updated"> | null | undefined,
): readonly AiActionNote[] {
  return notes.filter(({ id, op }) => {
    const file = op === "create" ? getFile(id) : null;
    return file && file.updated !== file.created;
  });
}

const GONE = "This note is no longer there. If it was deleted, restore it from the Trash first.";
const WRITTEN_IN =
  "What the assistant wrote was changed since, so it stays. The note's History has what was there before.";

async function restoreNote(
  actionId: string,
  noteId: string,
  added: readonly string[],
  data: RevertData,
): Promise<void> {
  const source = aiActionSource(actionId);
  const versions = [...(await data.getVersions(noteId))].reverse();
  const [ofText, ofCanvas] = ["", "canvas-"].map((kind) => changesOf(versions, kind, source)) as [Change[], Change[]];
  if (ofText.length + ofCanvas.length === 0) throw new Error("No snapshot found for this action");
  // A version brings back what it holds, and leaves what came since.
  const isKnown = ofText.length > 0 && ofText.every(isWhole);
  if (added.length > 0 && !isKnown) await data.removeProperties(noteId, added);
  await takeBack(ofText, ({ before, after }) =>
    data.restoreVersion(noteId, before, after === undefined ? "with-records" : { from: after, carry: carryChange }),
  );
  await takeBack(ofCanvas, async ({ before, after }) => {
    if (after === undefined) return data.restoreVersion(noteId, before);
    const read = async (name: string) => readStored(JSON.parse(await data.readVersionText(noteId, name)));
    const [from, to] = [await read(after), await read(before)];
    return data.reviseCanvas(noteId, (stored) => carryCanvasChange(from, to, readStored(stored)));
  });
}

/** The versions of a note before and after one write of the assistant. */
interface Change {
  readonly before: string;
  /** Missing after a crash, and in actions of long ago. */
  readonly after?: string;
}

const isWhole = ({ after }: Change) => after !== undefined;

/** An action may change a note more than once. The versions come with the oldest first, and so do the changes. */
function changesOf(
  versions: readonly Pick<HistoryVersion, "source" | "filename">[],
  kind: string,
  source: string,
): Change[] {
  const changes: Change[] = [];
  for (const version of versions) {
    const last = changes.at(-1);
    const isOpen = last !== undefined && !isWhole(last);
    if (version.source === kind + source && !isOpen) changes.push({ before: version.filename });
    else if (version.source === kind + aiResultSource(source) && isOpen) {
      changes[changes.length - 1] = { ...last, after: version.filename };
    }
  }
  return changes;
}

/** Where nobody knows what one of the changes was, the first version comes back as a whole. */
async function takeBack(changes: readonly Change[], restore: (change: Change) => Promise<void>): Promise<void> {
  const known = changes.every(isWhole) ? [...changes].reverse() : [{ before: changes[0]!.before }];
  for (const change of known) await restore(change);
}
