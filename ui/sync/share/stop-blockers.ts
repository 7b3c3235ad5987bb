import type { EngineProgress } from "../engine/progress";

/** A file that keeps a share from ending once its owner has stopped it. */
export interface StopBlocker {
  readonly path: string;
  /** Missing for a version of the others that can't be used here: there is nothing to choose from. */
  readonly conflictId?: string;
  /** It isn't here yet, since another file has its name. */
  readonly isNameTaken?: true;
}

/** What a person has to look at before nothing that others wrote is lost with the share. */
export function stopBlockers({
  conflicts = [],
  quarantinedRevisions = [],
  takenNames = [],
}: Partial<Pick<EngineProgress, "conflicts" | "quarantinedRevisions" | "takenNames">>): readonly StopBlocker[] {
  return [
    // Of two values, the others' are there already.
    ...conflicts.filter(({ values }) => !values),
    ...quarantinedRevisions.map(({ path }) => ({ path })),
    ...takenNames.map((path) => ({ path, isNameTaken: true }) as const),
  ];
}
