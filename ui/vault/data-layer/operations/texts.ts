import type { NoteFrontmatter } from "../../../note/text/records";
import type { SharedBodyAccess } from "../../../records/sync/synced-vault";
import type { IndexChangeBatch } from "../../index/changes";
import type { FileKey } from "../../index/records";
import type { FileBackedBodySession } from "../notes/body-sessions";
import type { NoteRevision, UpdateOptions } from "./notes";

/**
 * Makes a new text of what a note holds, and again when another program comes in between. Null leaves the note as it
 * is.
 */
export type TextChange = (body: string, frontmatter: NoteFrontmatter) => NoteRevision | null;

/** Who changes a text, and what else belongs to the change. */
export interface TextAuthor extends Pick<UpdateOptions, "skipSnapshot"> {
  /** Names the change in the feed, and in History without a `source`. */
  readonly origin: string | undefined;
  readonly source?: string;
  readonly sessionId?: string | undefined;
  /** Whoever made it commits it. */
  readonly batch?: IndexChangeBatch | undefined;
  /** What the caller read a while ago. It counts only if nothing can have changed since. */
  readonly preloadedNote?: UpdateOptions["preloadedNote"] | undefined;
}

/**
 * The text of a Markdown file as it is at present: in its file, or with what is typed in the editor that has it open,
 * whoever saves that. Nobody else needs to know which.
 */
export interface PresentText {
  readonly isOpen: boolean;
  /** The body as people see it; null when there is none to read. */
  read(): Promise<string | null>;
  /** Changes the text in the note's turn. An open editor takes the change over. */
  revise(change: TextChange, by: TextAuthor): Promise<void>;
  /** Runs work while no editor saves the text. It comes before the note's turn: never pause within one. */
  pause<T>(work: () => Promise<T>): Promise<T>;
  /** Changes the text as if it were typed: the editor saves it. False when no editor has it. */
  retype(change: (body: string) => string): boolean;
  /** In the turn, while paused: the body that the file would hold if the editor saved now, given the one it holds. */
  join(fileBody: string): string;
  /**
   * In the same turn: the file holds `body` now, which was made from `base`. What was typed since stays. Undo in an editor
   * takes back only what its caller calls a step.
   */
  written(body: string, base: string, isUndoStep?: boolean): void;
}

export interface TextOperations {
  /**
   * To be asked anew after every wait: an editor may have opened or closed the file. As long as none did, an open text
   * is the same object. What is typed in a locked note is nobody's business: it goes from its editor into its sealed file.
   */
  _text(key: FileKey): PresentText;
  /** For whoever has the note's turn, and has paused its text before. */
  _reviseInTurn(noteId: string, change: TextChange, by: TextAuthor): Promise<void>;
  /** The body of a Markdown file as people see it, with what is being typed. Null without one that can be read. */
  readText(key: FileKey): Promise<string | null>;
  /** The text of a file that is open in an editor, with what was just typed. Null for any other. */
  getOpenBody(key: FileKey): string | null;
  /**
   * Hears when an editor has taken in what others wrote into its file. The vault tells of that change earlier, while
   * `readText` still gives the text from before.
   */
  onTextTakenIn(listener: (key: FileKey) => void): () => void;
  /** The files that editors have open, without locked notes. */
  _openTexts(): readonly FileKey[];
  /** Also for a locked note. */
  _isOpenInEditor(key: FileKey): boolean;
  /** Tells of an editor that has the file open. The answer takes it away again. */
  registerFileBackedReferenceSession(key: FileKey, session: FileBackedBodySession): () => void;
  /**
   * Runs work while nobody else here writes these files, and gives it the texts that editors have open, by path. Its
   * caller has no turn, and waits for none within.
   */
  inFileTurns<T>(
    paths: readonly string[],
    work: (open: ReadonlyMap<string, SharedBodyAccess>) => Promise<T>,
  ): Promise<T>;
}
