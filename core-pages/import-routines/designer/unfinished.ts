import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import type { ImportRoutine } from "../../../ui/import/routines/routine";
import { leftWords, type TypingPlace } from "../../../ui/note-session/half-typed";
import { createRoutineDraft, type RoutineDraft } from "../draft/draft";

/** A routine that somebody was setting up when they went elsewhere. */
export interface UnfinishedRoutine {
  /** As it was stored then; null for a new one. */
  readonly routine: ImportRoutine | null;
  readonly draft: RoutineDraft;
  readonly hasChosenIdentity: boolean;
  readonly step: number;
}

/** One routine is set up at a time. */
export const UNFINISHED_PLACE: TypingPlace = { at: "import-routine" };

export function readUnfinishedRoutine(): UnfinishedRoutine | null {
  const text = leftWords(UNFINISHED_PLACE);
  const { routine, draft, hasChosenIdentity, step } = asPlainObject(JSON.parse(text ?? "null"));
  if (!isPlainObject(draft)) return null;
  return {
    routine: isPlainObject(routine) ? (routine as unknown as ImportRoutine) : null,
    // An earlier version may have known less.
    draft: { ...createRoutineDraft([]), ...draft },
    hasChosenIdentity: hasChosenIdentity === true,
    step: typeof step === "number" ? step : 1,
  };
}
