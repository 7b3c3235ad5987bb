/*
 * Finds what a wikilink means at the moment of the call: a note, a block, a heading or an ink
 * bookmark in it, or nothing. The port first turns the link into a note id, then that note's body
 * is read and searched for the part that the link names. A failed search comes back as a `lost`
 * result that tells which step found nothing, while an error thrown by the port reaches the
 * caller.
 */
import { findBlockByAnchor } from "../structure/markdown-blocks";
import { headingFinder } from "../text/headings";
import type { WikilinkTarget } from "./records";
import { readTitleFirst } from "./wikilinks";

/** What a wikilink leads to. `stable` says that the link is bound to its note, so its title has no say. */
export type LinkTargetResolution =
  | { readonly kind: "note"; readonly noteId: string }
  | {
      readonly kind: "block";
      readonly noteId: string;
      readonly blockId: string;
      readonly text: string;
      readonly lineStart: number;
      readonly lineEnd: number;
    }
  | {
      readonly kind: "heading";
      readonly noteId: string;
      readonly heading: string;
      readonly text: string;
      readonly lineStart: number;
      readonly lineEnd: number;
    }
  | { readonly kind: "inkBookmark"; readonly noteId: string; readonly bookmarkId: string; readonly name: string }
  | { readonly kind: "lost"; readonly reason: "note" | "block" | "heading"; readonly stable: boolean };

/**
 * Passed on as they are to `resolveNoteIdForWikilink`; the lookup by title gets none of them.
 */
export interface WikilinkResolutionOptions {
  readonly sourceNoteId?: string;
  readonly targetSpec?: WikilinkTarget;
  readonly targetNoteId?: string;
}

export interface LinkTargetPort {
  resolveNoteIdForWikilink?(
    target: WikilinkTarget,
    options: WikilinkResolutionOptions,
  ): { readonly noteId: string | null; readonly stable: boolean };
  resolveNoteIdByTitle?(target: string): string | null;
  /** Whether a note or another file is called so, "#" and "^" included. */
  isLinkName?(name: string): boolean;
  /** Null for a note that isn't there. */
  readBody(noteId: string): Promise<string | null>;
  readInkBookmarks?(noteId: string): Promise<readonly { readonly id: string; readonly name: string }[] | null>;
}

export async function resolveWikilinkTarget(
  port: LinkTargetPort,
  link: WikilinkTarget,
  options: WikilinkResolutionOptions = {},
): Promise<LinkTargetResolution> {
  const target = readTitleFirst(link, (name) => port.isLinkName?.(name) ?? false);
  // The title decides only when the port lacks the first method. A null `noteId` from that method
  // is final, and its `stable` is kept for a lost link.
  const { noteId, stable } = port.resolveNoteIdForWikilink?.(target, options) ?? {
    noteId: port.resolveNoteIdByTitle?.(target.target) ?? null,
    stable: false,
  };
  const lost = (reason: "note" | "block" | "heading") => ({ kind: "lost", reason, stable }) as const;
  const body = noteId === null ? null : await port.readBody(noteId);
  // Compared with null, so a note with an empty body still counts as found.
  if (noteId === null || body === null) return lost("note");
  // A block outranks a heading: when a link has both, the heading is not tried, even if the block
  // is lost.
  if (target.block !== undefined) {
    const blockId = target.block.trim();
    const block = findBlockByAnchor(body, blockId);
    if (block) {
      const { text, lineStart, lineEnd } = block;
      return { kind: "block", noteId, blockId, text, lineStart, lineEnd };
    }
    // Read only after the body has no such block, so a block wins over a bookmark with the same
    // id.
    const bookmarks = await port.readInkBookmarks?.(noteId);
    const bookmark = bookmarks?.find(({ id }) => id === blockId);
    return bookmark ? { kind: "inkBookmark", noteId, bookmarkId: bookmark.id, name: bookmark.name } : lost("block");
  }
  if (target.heading !== undefined) {
    // Of several matches the last counts; an empty list gives undefined.
    const heading = headingFinder(body)(target.heading).at(-1);
    if (!heading) return lost("heading");
    const { text, lineStart, lineEnd } = heading;
    return { kind: "heading", noteId, heading: text, text, lineStart, lineEnd };
  }
  return { kind: "note", noteId };
}
