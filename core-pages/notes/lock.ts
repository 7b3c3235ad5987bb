/*
 * Offers three actions around a note's lock. Which of them are available is worked out from the
 * vault at each call, so a lock that is set or removed elsewhere counts without building the
 * actions again.
 */
import { isBuiltinNoteType } from "../../ui/note/types/builtins";
import { declaredTypeOfMeta } from "../../ui/note/types/type-names";
import { shellCommands } from "../../ui/shell/commands";
import { lockNoteWithDialogs, removeNoteLockWithDialogs } from "../../ui/shell/locked-notes/locked-note-actions";
import type { NoteExtraFactory } from "./contracts";

/** Seals the note behind a password, closes it, and makes an ordinary note of it again. */
export const createLock: NoteExtraFactory = ({ noteId, data }) => {
  const meta = () => data.getFile(noteId);
  const isLocked = () => meta()?.locked === true;
  const canBeLocked = () => {
    const note = meta();
    const type = note && declaredTypeOfMeta(note);
    const isOwn = data.workspacePolicy.kind === "personal";
    // A plain note or a type that isn't built in qualifies, and only in a personal workspace. A
    // missing type is refused first, which the assertion relies on.
    return isOwn && Boolean(type) && !note?.locked && (type === "note" || !isBuiltinNoteType(type!));
  };
  return {
    actions: [
      {
        label: "Lock now",
        icon: "lock",
        inBar: true,
        isAvailable: isLocked,
        // Run without a target: this note's id plays no part in the command.
        run: () => void shellCommands.get("lock-locked-notes")?.run({ target: null }),
      },
      {
        label: "Lock note…",
        icon: "lock",
        isAvailable: canBeLocked,
        run: () => void lockNoteWithDialogs(noteId, { data }),
      },
      {
        label: "Remove lock…",
        icon: "unlock",
        isAvailable: isLocked,
        run: () => void removeNoteLockWithDialogs(noteId, { data }),
      },
    ],
    dispose() {},
  };
};
