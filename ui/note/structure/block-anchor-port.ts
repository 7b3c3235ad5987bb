/** A piece of text put into a note's body at an offset. */
export interface BodyInsert {
  readonly offset: number;
  readonly text: string;
}

/** What a change to a body gives back, with the text to insert when there is any. */
export interface BodyMutation<T> {
  readonly value: T;
  readonly insert?: BodyInsert;
}

export interface RegisteredBodyEditOptions {
  /** The caller's revision object of the body it saw; the surface refuses the edit when it moved on. */
  readonly expectedRevision?: object;
  /** Names the change for undo, history and change notices. */
  readonly origin: string;
}

export type RegisteredBodyEditResult<T> =
  { readonly handled: true; readonly value: T } | { readonly handled: false; readonly value?: undefined };

/**
 * How a block gets its anchor, whoever owns the note's text at the moment. A "registered" body belongs to
 * an editing surface.
 */
export interface BlockAnchorPort {
  /** Runs `work` alone among all changes of the note. Search and insert happen inside one lock. */
  withMutationLock<T>(noteId: string, work: () => Promise<T>): Promise<T>;
  /** The body of the editing surface that owns the note's text, or null without one. */
  readRegisteredBody(noteId: string): string | null;
  /** Lets the owning surface run `mutate` on its current body and apply the insert as one change. */
  applyRegisteredBodyEdit<T>(
    noteId: string,
    options: RegisteredBodyEditOptions,
    mutate: (body: string) => BodyMutation<T>,
  ): Promise<RegisteredBodyEditResult<T>>;
  /** The body as it stands: the surface's, else the file's; null without a note. */
  readBody(noteId: string): Promise<string | null>;
  /** `change` runs on the body as it is then, and again when another program comes in between. */
  reviseBody(noteId: string, change: (body: string) => string): Promise<void>;
}

/** The origin under which anchors are written. */
export const BLOCK_ANCHOR_ORIGIN = "block-anchor";
