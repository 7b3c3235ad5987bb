/** An open Markdown file, as the data layer works on its text. Who saves it is the editor's business. */
export interface FileBackedBodySession {
  getBody(): string;
  /** Joins the text with the file's, as read in this turn of the note. False when that has to wait for a save. */
  takeInFile(fileBody: string): boolean;
  /**
   * The file holds this now, made from `base`. What was typed since stays, and is saved. Undo takes it back only if it is a
   * step of the person's own.
   */
  applyBody(text: string, base: string, isUndoStep?: boolean): void;
  /** Takes over a change of the present text like typing, which the editor saves. */
  editBody(text: string): void;
  /** Calls once the text has what others wrote into the file. The answer ends that. */
  onTakenIn(listener: () => void): () => void;
  /** Saves nothing while `work` runs. */
  withPersistencePaused<T>(work: () => Promise<T>): Promise<T>;
}
