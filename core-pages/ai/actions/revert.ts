import { messageOf } from "../../../shared/error-message";
import { type AiActionNote, aiActionSource } from "../../../ui/ai/records/actions";
import type { HistoryVersion } from "../../../ui/vault/data-layer/operations/history";

export interface RevertData {
  deleteNote(noteId: string): Promise<void>;
  /** The newest first. */
  getVersions(noteId: string): Promise<readonly Pick<HistoryVersion, "source" | "filename">[]>;
  restoreVersion(noteId: string, filename: string): Promise<void>;
  removeProperties(noteId: string, names: readonly string[]): Promise<void>;
}

export interface RevertResult {
  readonly succeeded: number;
  readonly failed: readonly { readonly id: string; readonly title: string; readonly error: string }[];
}

/**
 * Gives notes back what they were before an action of the assistant. What they hold now stays in their History. The last
 * one comes first: where it linked to a note by a title that the action had given it, the link follows that title back.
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
      failed.push({ id, title: title || id, error: messageOf(error) });
    }
  }
  return { succeeded, failed };
}

async function restoreNote(
  actionId: string,
  noteId: string,
  added: readonly string[],
  data: RevertData,
): Promise<void> {
  const source = aiActionSource(actionId);
  const versions = await data.getVersions(noteId);
  // An action may change a note more than once. Its first version is what was there before.
  const first = [source, `canvas-${source}`].flatMap(
    (kind) => versions.findLast((version) => version.source === kind) ?? [],
  );
  if (first.length === 0) throw new Error("No snapshot found for this action");
  // A version brings back what it holds, and leaves what came since.
  if (added.length > 0) await data.removeProperties(noteId, added);
  for (const { filename } of first) await data.restoreVersion(noteId, filename);
}
