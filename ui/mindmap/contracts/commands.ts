import type { MINDMAP_ROOT_ID } from "./ids";
import type { MindmapHeadingRecord, SourceRange } from "./source";

/** Names a heading of one text. */
export interface HeadingReference {
  readonly key: string;
  /** "anchor:" and the anchor's id, or null for a heading without an anchor of its own. */
  readonly id: string | null;
  readonly blockId: string | null;
  /** The id, or the key without one. */
  readonly identity: string;
  readonly lineStart: number;
  /** Where the section ends, exclusive. */
  readonly lineEnd: number;
  readonly range: SourceRange;
}

/**
 * What the caller knows of a heading: its record or a part of it, or one of its names. All that is given must still be
 * true of one heading of the text.
 */
export type HeadingEvidence = Partial<MindmapHeadingRecord> | string;

export type MovePlacement = "before" | "after" | "child-last";

interface CommandGuards {
  /** Refuses the command when the text has another revision. */
  readonly expectedRevision?: number;
  readonly cancelled?: boolean;
}

/** One change to the tree of headings. */
export type MindmapCommand = CommandGuards &
  (
    | {
        readonly type: "create-child" | "create-sibling";
        readonly destination: HeadingEvidence | typeof MINDMAP_ROOT_ID;
        readonly title?: string;
        /** The new heading's anchor: 2 to 16 letters and digits that the note doesn't use yet. */
        readonly newBlockId: string;
      }
    | { readonly type: "delete"; readonly source: HeadingEvidence }
    | {
        readonly type: "move";
        readonly source: HeadingEvidence;
        readonly destination: HeadingEvidence | typeof MINDMAP_ROOT_ID;
        /** Left out for the root, where the section becomes the last at the top. */
        readonly placement?: MovePlacement | "root";
      }
  );

/** A command's new text, proven by reading it again. Nothing is written yet. */
export type MindmapCommandPlan =
  | {
      readonly changed: false;
      /** "no-op" when the text already is as asked; every other reason is a refusal. */
      readonly reason: string;
      readonly content: string;
      /** With "no-op", the heading itself. */
      readonly mapping?: MindmapCommandMapping;
    }
  | {
      readonly changed: true;
      readonly reason: null;
      readonly content: string;
      /** Hand it to the identity reconciler with the new text. */
      readonly mapping: MindmapCommandMapping;
      /** The heading that was created: its label is edited next. */
      readonly editTarget?: HeadingReference;
      /** What to select after a deletion; null for the root. */
      readonly focusTarget?: HeadingReference | null;
      readonly requiresConfirmation?: boolean;
    };

/** What became of the headings that a command names. */
export type MindmapCommandMapping =
  | { readonly kind: "create"; readonly created: HeadingReference }
  | { readonly kind: "delete"; readonly deleted: HeadingReference }
  | { readonly kind: "move"; readonly source: HeadingReference; readonly result: HeadingReference };

/** What became of the headings when many of them went elsewhere, or away, at once. */
export interface MindmapArrangement {
  readonly kind: "arrange";
  /** For each heading of the old text, its place among those of the new one; -1 for one that is gone. */
  readonly places: readonly number[];
}
