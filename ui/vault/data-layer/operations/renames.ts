import type { LinkRewritePort, LinkRewriteProgress } from "../../../note/links/ports";
import type { LinkTargetSpec, WikilinkTarget } from "../../../note/links/records";
import type { NewNames } from "../../../records/search/new-names";
import type { IndexChangeBatch } from "../../index/changes";

export interface RenameOptions {
  readonly progress?: LinkRewriteProgress;
  /** Notes whose links stay as they are. */
  readonly skipSources?: ReadonlySet<string>;
  /**
   * Whether links in notes that others see follow, although they tell these people new names of what they don't have. Without it,
   * nobody has asked the owner, who hears then which stayed as they were.
   */
  readonly tellsOthers?: boolean;
}

/** How a rename or a move tells of itself when it is part of a larger change. */
export interface RenameContext {
  /** The caller commits it. */
  readonly changeSet?: IndexChangeBatch;
  readonly bodyChanged?: boolean;
  readonly origin?: string;
  readonly recordVaultChange?: boolean;
  readonly changedKeys?: readonly string[];
}

export interface WikilinkResolution {
  readonly noteId: string | null;
  /** The link is bound to its note, whatever titles say. */
  readonly stable: boolean;
}

/** Whose searches follow. */
export interface SearchRenameScope {
  /** Whether those in a file do. Where the change was made elsewhere, most have followed there. */
  readonly mayFollow?: (path: string) => boolean;
  /** Also in notes that others see, who read new names there then. */
  readonly tellsOthers?: boolean | undefined;
}

/** A query with the name under which people know what asks it. */
export interface StoredQuery {
  readonly place: string;
  readonly query: string;
}

/** Renames, links and their bindings. */
export interface RenameOperations {
  /**
   * Gives all that is stored of searches the new names: Saved Views, the Tasks page, import routines, properties, and what
   * notes and canvases show. Resolves once it has; `onSearchesLeft` hears of those that can't follow. Not for the turn of a
   * note or a document.
   */
  renameInSearches(names: NewNames, scope?: SearchRenameScope): Promise<void>;
  /** All that these searches ask. In a large vault, those in notes are missing until it is known which have any. */
  listSearchQueries(): Promise<readonly StoredQuery[]>;
  /**
   * Renames a note. The caller has the note's turn; links of other notes follow after it, through
   * `_afterLockedWrite`.
   */
  _renameCore(noteId: string, newTitle: string, options?: RenameOptions, context?: RenameContext): Promise<void>;
  /** How link maintenance reads and writes notes. With a batch, the caller commits it. */
  _refactorDeps(changeOrigin?: string, changeSet?: IndexChangeBatch): LinkRewritePort;
  _resolveWikilinkNoteId(
    target: WikilinkTarget,
    options?: { readonly targetNoteId?: string; readonly sourceNoteId?: string; readonly targetSpec?: LinkTargetSpec },
  ): WikilinkResolution;
  /**
   * The Markdown file that a link of a file means: a note by its id, one without an id by its `fileKeyOf`. The source
   * is named alike.
   */
  _resolveLinkedFile(source: string, target: WikilinkTarget): string | null;
  /**
   * Every body that the data layer writes passes through here. With what was `saved` before, it changes only lines that
   * stood there: in others, somebody may be typing still.
   */
  _normalizeBlockIdsForWrite(body: string, saved?: string): string;
  /**
   * A note's body has changed on the disk: headings that were renamed are renamed in other notes' links too, unless
   * the change came from such a run itself. Where that has to wait for a scan or a move, it answers at once and the
   * links follow later. Not to be called in a turn of any note's queue.
   */
  _followHeadingRenames(noteId: string, oldBody: string, newBody: string, origin?: string): Promise<void>;
  /**
   * To be called before a note of this title is there. What it gives keeps links that name the title on the notes
   * they lead to now, once the new note is there; null when no link names it. Of a note that comes back, links that are
   * older than its deletion are left alone: they have meant it.
   */
  _prepareCreateDisambiguation(
    title: string,
    goneSince?: number,
  ): Promise<((progress?: LinkRewriteProgress) => Promise<void>) | null>;
}
