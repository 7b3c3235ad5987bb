/**
 * Gives each way an edit can fail its own class and a fixed `code`, so that callers needn't read
 * the message. `replace` throws the first two before it writes anything, and the third when the
 * lease reports the edit as made or the text already holds it.
 */
export class ProjectionReadOnlyError extends Error {
  override readonly name = "ProjectionReadOnlyError";
  readonly code = "note-projection.read-only";

  constructor(readonly reason: string | null) {
    super("This part of the note can't be changed now.");
  }
}

export class StaleProjectionRevisionError extends Error {
  override readonly name = "StaleProjectionRevisionError";
  readonly code = "note-projection.stale-revision";

  constructor(
    readonly expected: unknown,
    readonly current: number,
  ) {
    super("The note has changed meanwhile.");
  }
}

/** The edit is in the note, though something after it failed. Never repeat it. */
export class ProjectionMutationCommittedError extends Error {
  override readonly name = "ProjectionMutationCommittedError";
  readonly code = "note-projection.mutation-committed";
  readonly committed = true;

  constructor(cause: unknown) {
    super("The edit was made, but a step after it failed.", { cause });
  }
}
