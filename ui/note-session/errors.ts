export type NoteSessionAcquisitionKind = "missing-note" | "authorization" | "policy" | "unexpected";

const ACQUISITION_MESSAGES: Readonly<Partial<Record<NoteSessionAcquisitionKind, string>>> = {
  "missing-note": "The note no longer exists.",
  authorization: "The note is not authorized for editing in this workspace.",
  policy: "Workspace policy prevented the note from being opened.",
};

/** Why a note can't be opened, or why it lost its file. */
export class NoteSessionAcquisitionError extends Error {
  override readonly name = "NoteSessionAcquisitionError";
  readonly code: string;

  constructor(
    readonly kind: NoteSessionAcquisitionKind,
    cause: unknown,
  ) {
    super(ACQUISITION_MESSAGES[kind] ?? "The note could not be opened.", { cause });
    this.code = `note-session.${kind}`;
  }
}

/** Use of a lease after its release, or an acquisition that was called off. */
export class NoteSessionReleasedError extends Error {
  override readonly name = "NoteSessionReleasedError";
  readonly code = "note-session.released";

  constructor() {
    super("This note is no longer open here.");
  }
}

export class NoteSessionReadOnlyError extends Error {
  override readonly name = "NoteSessionReadOnlyError";
  readonly code = "note-session.read-only";

  /** "storage-switch", or the reason of the session's authority. */
  constructor(readonly reason: string | null) {
    super("This note can't be changed now.");
  }
}

export class NoteSessionRevisionError extends Error {
  override readonly name = "NoteSessionRevisionError";
  readonly code = "note-session.revision-changed";
  readonly reason = "revision-changed";

  constructor() {
    super("The note has changed meanwhile.");
  }
}

export class NoteSessionUnsupportedError extends Error {
  override readonly name = "NoteSessionUnsupportedError";
  readonly code = "note-session.unsupported";

  constructor(readonly capability: "shared-text transactions" | "scoped edits") {
    super(`This note session has no ${capability}.`);
  }
}

/** The edit is in the note, though something after it failed. Never repeat it. */
export class NoteSessionMutationCommittedError extends Error {
  override readonly name = "NoteSessionMutationCommittedError";
  readonly code = "note-session.mutation-committed";
  readonly committed = true;

  constructor(cause: unknown) {
    super("The edit was made, but a step after it failed.", { cause });
  }
}

export type NoteBodyHistoryErrorReason = "released" | "group-open" | "no-such-group" | "read-only" | "invalidated";

const HISTORY_MESSAGES: Readonly<Record<NoteBodyHistoryErrorReason, string>> = {
  released: "This undo history has ended.",
  "group-open": "A group of edits is still open.",
  "no-such-group": "This group of edits is not open.",
  "read-only": "This note can't be changed now.",
  invalidated: "The note changed in a way that can't be undone here.",
};

/** `code` is "note-body-history." and the reason. */
export class NoteBodyHistoryError extends Error {
  override readonly name = "NoteBodyHistoryError";
  readonly code: string;

  constructor(
    readonly reason: NoteBodyHistoryErrorReason,
    /** Why an invalidated history became so. */
    readonly invalidationReason: string | null = null,
  ) {
    super(HISTORY_MESSAGES[reason]);
    this.code = `note-body-history.${reason}`;
  }
}

/** The file holds a text that the session hasn't seen: it has to take it in before it saves. */
export class NoteFileChangedError extends Error {
  override readonly name = "NoteFileChangedError";
  readonly code = "note-session.file-changed";

  constructor(readonly content: string) {
    super("The note's file was changed by another program.");
  }
}

/** Another program has put a note that others may see where a private one was. */
export class NoteReplacedError extends Error {
  override readonly name = "NoteReplacedError";
  readonly code = "note-session.replaced";

  constructor() {
    super("Another program has put a different note in its place, which isn’t private.");
  }
}
