import { messageOf } from "../../../shared/error-message";
import type { NoteFrontmatter } from "../../note/text/records";
import type { NoteRevision } from "../../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** How many notes are written at the same time. */
const AT_ONCE = 8;

export interface ReviseNotesOptions {
  /** Names the change in History. */
  readonly source: string;
  readonly signal?: AbortSignal;
  readonly onProgress?: (done: number, total: number) => void;
}

export interface ReviseNotesResult {
  readonly changed: number;
  /** Notes that refused the change, or couldn't be read, and are as they were. */
  readonly failedIds: readonly string[];
  /** Why the first of them did. */
  readonly reason: string | null;
  /** Stopped before all notes were looked at. */
  readonly isStopped: boolean;
}

/** Whether all notes have what they were to get. */
export function isComplete({ isStopped, failedIds }: ReviseNotesResult): boolean {
  return !isStopped && failedIds.length === 0;
}

/** Changes many notes, each in one write: whenever this ends, a note is as it was or as it is to be. */
export async function reviseNotes(
  data: Pick<VaultDataLayer, "reviseNote">,
  noteIds: readonly string[],
  revise: (body: string, frontmatter: NoteFrontmatter) => NoteRevision | null,
  { source, signal, onProgress }: ReviseNotesOptions,
): Promise<ReviseNotesResult> {
  const total = noteIds.length;
  const failedIds: string[] = [];
  let reason: string | null = null;
  let changed = 0;
  let done = 0;
  let next = 0;
  const work = async () => {
    while (next < total && !signal?.aborted) {
      const noteId = noteIds[next++]!;
      let isChanged = false;
      try {
        await data.reviseNote(noteId, source, (body, frontmatter) => {
          const revision = revise(body, frontmatter);
          isChanged = revision !== null;
          return revision;
        });
        if (isChanged) changed += 1;
      } catch (error) {
        failedIds.push(noteId);
        reason ??= messageOf(error);
      }
      done += 1;
      onProgress?.(done, total);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, work));
  return { changed, failedIds, reason, isStopped: done < total };
}
