/** An open note whose editor saves to the file by itself. */
export interface FileBackedBodySession {
  getBody(): string;
  /** Joins the text with the file's, as read in this turn of the note. False when that has to wait for a save. */
  takeInFile?(fileBody: string): boolean;
  /**
   * Takes over what the file holds now. What was typed since `base`, the body it was made from, stays. Without one that
   * is the last `getBody`, which after any wait may have been somebody else's.
   */
  applyBody(text: string, base?: string): void;
  /** Takes over a change of the last `getBody` that the session saves itself, like typing. */
  editBody?(text: string): void;
  /** The session saves nothing while `work` runs. */
  withPersistencePaused<T>(work: () => Promise<T>): Promise<T>;
  /** This body is on the disk now. */
  markPersisted?(text: string): void;
}
