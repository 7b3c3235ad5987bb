import type { PlanningKey } from "../../note/types/builtins";
import type { HabitFields, NoteMeta } from "./records";

/** A folder as the file panel shows it. Every call builds a new tree, which belongs to the caller. */
export interface FolderTreeNode {
  /** Empty for the vault's root. */
  readonly name: string;
  readonly path: string;
  readonly children: FolderTreeNode[];
  readonly files: FolderTreeFile[];
}

export interface FolderTreeFile {
  readonly name: string;
  readonly path: string;
  readonly modifiedAt: number;
}

/** One folder, just looked at. */
export interface FolderListingResult {
  /** Without what lies in the folders inside it. */
  readonly node: FolderTreeNode;
  readonly exists: boolean;
  /** What the index learned by it, sorted. */
  readonly changedPaths: readonly string[];
}

/** An absent or empty list lets everything through. */
export interface NoteListFilter {
  readonly types?: readonly string[];
  /** Notes with at least one of these, in whichever letter case. */
  readonly tags?: readonly string[];
  /** Folders, with all that lies in them. */
  readonly paths?: readonly string[];
}

type RowFields =
  "title" | "created" | "updated" | "mealPlanning" | Exclude<PlanningKey, "attendees"> | keyof HabitFields;

/** A note, or a Markdown file that isn't one yet, in a list that follows the vault. */
export interface NoteListRow extends Pick<NoteMeta, RowFields | "drawingFile" | "inkFile"> {
  /** Of a bare file "bare:" and its path. */
  readonly id: string;
  readonly type: string;
  readonly tags: NonNullable<NoteMeta["tags"]>;
  readonly custom: NonNullable<NoteMeta["custom"]>;
  readonly subdir: string;
  readonly _bare?: true;
  readonly bareRef?: Pick<NoteMeta, "subdir" | "filename">;
}
