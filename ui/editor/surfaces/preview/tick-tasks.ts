/*
 * Builds the function that a preview calls when a task is ticked. It finds the task again in the
 * note's present body by way of the text shown, then writes the new body through the vault, with a
 * path of its own for locked notes.
 */
import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { setShownTaskDone } from "../../../note/text/task-boxes";
import type { LockedNoteOperations } from "../../../vault/data-layer/operations/locked";
import type { NoteOperations } from "../../../vault/data-layer/operations/notes";
import type { LinkData } from "../../kit/preview/ports";
import type { TickTask } from "../../kit/preview/render-blocks";

/** What ticks are written with. */
export type TaskVault = Pick<LinkData, "getFile"> &
  Partial<Pick<NoteOperations, "reviseNote"> & Pick<LockedNoteOperations, "getForEditor" | "updateFromEditor">>;

/** Ticks tasks in the note whose text is shown, whole or in part. Null where nothing can be written. */
export function tickTasksOf(vault: TaskVault | null, noteId: string, shown: string): TickTask | null {
  if (!noteId || !vault?.reviseNote) return null;
  return async (line, isDone) => {
    const tick = (body: string) => {
      const next = setShownTaskDone(body, shown, line, isDone);
      // Thrown inside the write, so a tick whose task is gone changes nothing.
      if (next === null) throw new Error("The note has changed meanwhile, and this task isn't in it any more.");
      return next;
    };
    try {
      if (vault.getFile?.(noteId)?.locked) await tickInLockedNote(vault, noteId, tick);
      else {
        await vault.reviseNote?.(noteId, "manual", (body) => {
          const next = tick(body);
          // A task that already has the wanted state gives an unchanged body, and null is handed
          // back in place of a revision.
          return next === body ? null : { body: next, isUndoStep: true };
        });
      }
    } catch (error) {
      showToast({ message: "The task could not be ticked.", detail: { label: "Why?", text: messageOf(error) } });
      // Thrown on after the toast, so that the caller learns of the failure too.
      throw error;
    }
  };
}

async function tickInLockedNote(vault: TaskVault, noteId: string, tick: (body: string) => string): Promise<void> {
  const body = (await vault.getForEditor?.(noteId))?.content;
  if (body === undefined) throw new Error("The note can't be opened.");
  await vault.updateFromEditor?.(noteId, {}, tick(body), {
    // Compares the body at the moment of writing with the one read above; otherwise a change made
    // in between would be overwritten.
    precondition(present) {
      if (present !== body) throw new Error("The note was changed at the same moment.");
    },
  });
}
