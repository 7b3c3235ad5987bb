import type { LinkFragment, WikilinkTarget } from "../../../note/links/records";
import type {
  LinkTargetPort,
  LinkTargetResolution,
  WikilinkResolutionOptions,
} from "../../../note/links/resolve-link-target";
import type { LinkCleanupRule, UnresolvedLinkGroup } from "../../../note/links/unresolved-links";
import type { Reference } from "../../../note/properties/references";
import type { BlockAnchorPort } from "../../../note/structure/block-anchor-port";
import type { BlockLocation, EnsureAnchorOptions } from "../../../note/structure/ensure-block-anchor";
import type { MarkdownBlock } from "../../../note/structure/markdown-blocks";
import type { IndexChangeBatch } from "../../index/changes";
import type { FileKey, NoteMeta } from "../../index/records";
import type { WikilinkResolution } from "./renames";

export type LinkNeighborhoodSubject =
  | { readonly kind: "note"; readonly noteId: string }
  | {
      readonly kind: "block";
      readonly noteId: string;
      readonly blockId: string;
      /** "section": the block and, where it is a heading, all that stands below it. */
      readonly mode?: "block" | "section";
    };

export interface LinkNeighborhoodItem {
  readonly note: NoteMeta;
  readonly fragment: { readonly kind: "note" } | LinkFragment;
  readonly count: number;
  readonly types: readonly ("wikilink" | "transclusion")[];
  /** Counted from 0, in the body of the linking note; empty until the note has been read since the start. */
  readonly sourceLines: readonly number[];
}

export interface LinkNeighborhoodSide {
  readonly items: readonly LinkNeighborhoodItem[];
  readonly total: number;
  readonly truncated: boolean;
}

/** What links to a note or a block, and where its own links lead. */
export interface LinkNeighborhood {
  readonly subject: LinkNeighborhoodSubject;
  /** The note of a block. */
  readonly parent: NoteMeta | null;
  readonly incoming: LinkNeighborhoodSide;
  readonly outgoing: LinkNeighborhoodSide;
}

export interface LinkNeighborhoodOptions {
  readonly limit?: number;
  /** Only these notes may be in the answer. */
  readonly candidateNoteIds?: readonly string[];
  readonly signal?: AbortSignal;
}

/**
 * What protects words in their note, and wouldn't elsewhere: a password, that the owner alone sees them, or that they stay
 * on this device.
 */
export type WordGuard = "locked" | "private" | "kept-here";

/** A note that isn't made yet. */
export interface NewNotePlace {
  readonly folder: string;
  readonly private: boolean;
}

/** A text that goes from one note to another. */
export interface TextCarriage {
  readonly from: FileKey;
  readonly to: FileKey;
  readonly source: string;
  /** What its words may lose there, since the person has agreed. `agreeToCarry` of the editor's kit asks. */
  readonly agreed: WordGuard | null;
}

/** A text for a note that isn't made yet. */
export interface NewNoteText {
  readonly text: string;
  /** They belong into its header: words of a private note are private there, too. */
  readonly fields: { readonly private?: true };
}

export interface CarriedText {
  /** As it has to read there. */
  readonly text: string;
  /** The live blocks that the other note got. */
  readonly blockIds: readonly string[];
}

export interface MendedLinks {
  readonly changedNotes: number;
  /** False when some notes could not be written. Their links are as they were. */
  readonly isComplete: boolean;
}

/** Where links lead, and the parts of notes that they can name. */
export interface LinkOperations {
  /** The Markdown file that a target names, for a link of `sourceNoteId` by its binding. */
  resolveTitle(target: string, options?: WikilinkResolutionOptions): FileKey | null;
  /** Whether a link of this text names a note or another file as it stands, "#" and "^" included. */
  isLinkName(name: string): boolean;
  resolveNoteIdForWikilink(target: WikilinkTarget, options?: WikilinkResolutionOptions): WikilinkResolution;
  /** All files that a link of this title could mean. */
  resolveAllForTitle(title: string): readonly Pick<NoteMeta, "id" | "subdir">[];
  /**
   * The shortest text by which a link leads to a Markdown file and to no other: its title, with as much of its folder
   * as it takes, or the name of its file. A file without an id goes by its `fileKeyOf`. Null when there is none.
   */
  getLinkText(fileKey: string): string | null;
  /** The files that the value of a reference property names, by their ids or by links as other programs write them. */
  readReference(value: unknown, sourceKey?: FileKey): readonly Reference[];
  /**
   * What a reference property holds for a file that is named by its key or its title: a note's id, and a link to a file
   * without one. Null when there is none.
   */
  referenceTo(name: string): string | null;
  /**
   * A Markdown link to a Markdown file, or to a heading of its own, as the wikilink that leads there: `/docs/Plan.md#goals`.
   * Null for one that leads elsewhere or to no file.
   */
  markdownLinkTarget(destination: string, options?: { readonly sourceNoteId?: string }): string | null;
  resolveWikilinkTarget(target: WikilinkTarget, options?: WikilinkResolutionOptions): Promise<LinkTargetResolution>;
  resolveBlock(noteId: string, blockId: string): Promise<MarkdownBlock | null>;
  /** The id by which links can name the block. It is written into the note when the block has none. */
  ensureBlockAnchor(noteId: string, block: BlockLocation, options?: EnsureAnchorOptions): Promise<string>;
  /**
   * Before one note goes into another: headings and blocks of one name in both get ids, and all that leads to them names
   * those.
   */
  keepPartsApart(from: FileKey, to: FileKey): Promise<void>;
  /** The wikilinks that lead to no file, by what they name. What is written most often comes first. */
  listUnresolvedLinks(): Promise<readonly UnresolvedLinkGroup[]>;
  /** Lets such links lead to notes, wherever they are written. The trash shows what that replaces with `partOf`. */
  mendUnresolvedLinks(rules: readonly LinkCleanupRule[], partOf?: IndexChangeBatch): Promise<MendedLinks>;
  getLinkNeighborhood(subject: LinkNeighborhoodSubject, options?: LinkNeighborhoodOptions): Promise<LinkNeighborhood>;

  /** What words of a note would lose in another place. Null where nobody else could read them. */
  guardLost(from: FileKey, to: FileKey | NewNotePlace): WordGuard | null;
  /** What a link by `name` in the file `source` means that would lead to `found`: others may have but a namesake of that. */
  _meantBy(source: FileKey, name: string, found: FileKey): FileKey;
  /** Whether the vault's ".quimbelignore" names a file: it goes neither to other devices nor to other people. */
  _staysOnDevice(path: string): boolean;
  /**
   * The one way of a text into another note: its links and pictures lead to the same files there, and the note gets the
   * live blocks that the text names. Fails when one can't go along, and with a `GuardLostError` where more could read it
   * and nobody has agreed. The caller writes the text.
   */
  carryText(text: string, carriage: TextCarriage): Promise<CarriedText>;
  /** The text alone, for whoever writes it in the other note's editor. */
  textForNote(text: string, carriage: Omit<TextCarriage, "source">): Promise<string>;
  /** The same for a note that isn't made yet. Links of a part into what stays behind lead back to its note. */
  textForNew(
    text: string,
    place: { readonly folder: string; readonly isPart?: boolean } & Pick<TextCarriage, "from" | "agreed">,
  ): Promise<NewNoteText>;
  /** The live blocks alone. Gives their ids. */
  carryBlocks(text: string, carriage: Omit<TextCarriage, "agreed">): Promise<readonly string[]>;

  /**
   * Changes a note's whole body, in the open editor if there is one. `change` runs again when another program comes in
   * between. `source` names the change in History, `isUndoStep` is that of `NoteRevision`.
   */
  applyStructuralBody(
    noteId: string,
    change: (body: string) => string,
    options: { readonly source: string; readonly isUndoStep?: boolean },
  ): Promise<void>;
  /** Turns block ids that are written as "^id" into hidden ones, in all notes. */
  normalizeObsidianBlockIdsInVault(): Promise<{ readonly scanned: number; readonly converted: number }>;

  _blockRefDeps(): BlockAnchorPort & LinkTargetPort;
}
