import type { WikilinkTarget } from "../../../note/links/records";
import type { BlockLocation } from "../../../note/structure/ensure-block-anchor";
import type { InkSheet } from "../../../records/ink/types";
import type { AssetMeta, NoteMeta } from "../../../vault/index/records";

/** What is read of a note to link to it. */
export interface LinkableNote {
  readonly id?: string;
  readonly title?: string | undefined;
  readonly subdir?: string;
  readonly type?: string;
  readonly content?: string | null;
}

/** What writing links asks of the vault. Every operation may be missing, as in plug-ins and in tests. */
export interface LinkVault {
  get?(noteId: string): Promise<LinkableNote | null>;
  listFiles?(): readonly Pick<
    NoteMeta,
    "id" | "title" | "type" | "subdir" | "filename" | "lastModified" | "private" | "custom"
  >[];
  getFile?(noteId: string): Pick<NoteMeta, "private"> | null | undefined;
  listAssets?(): Promise<readonly AssetMeta[]>;
  listHtmlFiles?(): Promise<readonly AssetMeta[]>;
  /** Rises with every change of the vault. */
  getSourceGeneration?(): number;
  resolveAllForTitle?(title: string): readonly Pick<NoteMeta, "id" | "subdir">[];
  /** The shortest text by which a link leads to this Markdown file and to no other. */
  getLinkText?(fileKey: string): string | null;
  ensureBlockAnchor?(noteId: string, block: BlockLocation): Promise<string>;
  /** Lets a link of this text lead to the note, whatever others are called. */
  setLinkBindingNoteTarget?(sourceNoteId: string, target: WikilinkTarget, noteId: string): Promise<unknown> | unknown;
  readInk?(noteId: string): Promise<ReadInkBookmarks>;
}

/** The handwriting of a note, as far as its bookmarks go. */
export interface ReadInkBookmarks {
  readonly status: string;
  readonly sheet?: Pick<InkSheet, "bookmarks">;
}
