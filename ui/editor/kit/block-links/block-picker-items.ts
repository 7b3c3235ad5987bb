/*
 * Turns notes into a flat list of blocks to pick from, and narrows that list by words. For the
 * whole vault, a query first selects notes, then each is read and split into blocks; for a single
 * note the search is skipped. Each item carries its own prepared search text, so later filtering
 * needs neither the vault nor another scan. The query that finds notes and the one that filters
 * blocks are separate steps, and loading does only the first.
 */
import { type MarkdownBlock, scanMarkdownBlocks } from "../../../note/structure/markdown-blocks";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import type { SearchOptions } from "../../../search/engine/options";
import { searchVault } from "../../../search/engine/search-vault";
import { foldText } from "../../../search/fold-text";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { blockLabel, headingText, plainBlockText } from "./link-text";
import type { LinkableNote, LinkVault } from "./link-vault";

/** A block that can be picked. */
export interface BlockPickerItem {
  /**
   * Note id, first line, last line and place among the note's blocks, such as "a:4:4:2". The place
   * keeps keys apart even if two blocks cover the same lines.
   */
  readonly key: string;
  readonly noteId: string;
  readonly noteTitle: string;
  readonly noteSubdir: string;
  readonly block: MarkdownBlock;
  readonly label: string;
  /** The headings above it, outermost first. */
  readonly context: string;
  /**
   * The heading's level less one; 0 for blocks that aren't headings.
   */
  readonly depth: number;
  readonly kindLabel: string;
  /**
   * Title, label, context, kind and text in folded form, so a word like "quote" finds blocks by
   * their kind as well.
   */
  readonly searchText: string;
}

type FoundNote = { readonly id?: string | null; readonly private?: unknown };

/** A vault, or something like one that brings a search of its own. */
export type BlockPickerData = VaultDataLayer | SearchedNotes;

interface SearchedNotes extends LinkVault {
  search(
    query: string,
    options: { readonly limit: number; readonly signal?: AbortSignal; readonly dateContext?: unknown },
  ): Promise<readonly FoundNote[]>;
}

export interface BlockSearch {
  readonly dataModule: BlockPickerData | null;
  /** How many notes to look into. */
  readonly limit?: number | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly dateContext?: SearchOptions["dateContext"] | undefined;
}

/**
 * Limits the notes, not the blocks: one long note can still bring many items.
 */
const DEFAULT_NOTE_LIMIT = 40;

const KIND_LABELS: Readonly<Record<MarkdownBlock["kind"], string>> = {
  heading: "Heading",
  paragraph: "Paragraph",
  listItem: "List item",
  blockquote: "Quote",
};

/** The blocks of one note, or of the notes that a query finds. */
export async function loadBlockPickerItems({
  noteId = null,
  scope = "note",
  query = "",
  ...search
}: BlockSearch & {
  readonly noteId?: string | null | undefined;
  readonly scope?: "note" | "vault";
  readonly query?: string;
}): Promise<BlockPickerItem[]> {
  const data = search.dataModule;
  if (scope === "note") {
    const note = noteId === null ? null : await data?.get?.(noteId);
    return note ? blockItemsOfNote({ ...note, id: noteId! }) : [];
  }
  // The types exclude other values, but a caller without type checks would otherwise get a search
  // of the whole vault.
  if (scope !== "vault") throw new TypeError("loadBlockPickerItems: scope must be 'note' or 'vault'");
  const found = await searchBlockPickerNotes(query, search);
  const read = async (id: string) => {
    const note = await data?.get?.(id);
    return note ? blockItemsOfNote({ ...note, id }) : [];
  };
  // A note that can't be read adds no blocks and doesn't spoil the rest. The order of the found
  // notes is kept, whichever is read first.
  return (await Promise.all(found.map(({ id }) => read(id!).catch(() => [])))).flat();
}

/** The notes whose blocks are offered for a query. Private ones are never among them. */
export async function searchBlockPickerNotes(
  query: string,
  { dataModule: data, limit = DEFAULT_NOTE_LIMIT, signal, dateContext }: BlockSearch,
): Promise<readonly FoundNote[]> {
  const isOffered = ({ id, private: isPrivate }: FoundNote) => Boolean(id) && !isPrivate;
  const wanted = query.trim();
  // Without a query, the first files of the vault are offered. Filtering comes before the cut, so
  // private notes take up no places.
  if (wanted === "") return (data?.listFiles?.() ?? []).filter(isOffered).slice(0, limit);
  const options = { limit, ...(signal && { signal }), ...(dateContext && { dateContext }) };
  if (!data) return [];
  // A search that the data brings along goes before the vault's search engine.
  if ("search" in data) return (await data.search(wanted, options)).filter(isOffered).slice(0, limit);
  const { results } = await searchVault(wanted, {
    ...options,
    workspaceScope: { dataLayer: data },
    includeAssets: false,
  });
  return results.filter(isOffered).slice(0, limit);
}

export function blockItemsOfNote(note: LinkableNote & { readonly id: string }): BlockPickerItem[] {
  const { id: noteId, title: noteTitle = "Untitled", subdir: noteSubdir = "" } = note;
  // The headings that are open at the current block, with levels that rise from the outermost
  // inwards. It is carried from block to block, so the blocks must be visited in the order of the
  // text.
  const above: { readonly level: number; readonly text: string }[] = [];
  return scanMarkdownBlocks(note.content ?? "").map((block, index) => {
    const level = block.kind === "heading" ? (parseAtxHeadingLine(block.text)?.level ?? 1) : null;
    // A heading closes those of its own level and deeper. With levels 1 and 2 open, another level
    // 2 removes the old one and keeps the 1.
    while (level !== null && above.length > 0 && above.at(-1)!.level >= level) above.pop();
    // Taken before the heading itself is added, or it would stand in its own context.
    const context = above.map(({ text }) => text).join(" / ");
    const label = (level === null ? blockLabel(block) : headingText(block)) || `Line ${block.lineStart + 1}`;
    if (level !== null) above.push({ level, text: label });
    const kindLabel = KIND_LABELS[block.kind];
    return {
      key: [noteId, block.lineStart, block.lineEnd, index].join(":"),
      noteId,
      noteTitle,
      noteSubdir,
      block,
      label,
      context,
      depth: Math.max((level ?? 1) - 1, 0),
      kindLabel,
      searchText: normalizeSearchText([noteTitle, label, context, kindLabel, plainBlockText(block.text)].join(" ")),
    };
  });
}

/** Case and accents make no difference. */
export function normalizeSearchText(text: string): string {
  // Line breaks within a block become single spaces, which also lets a query be split at plain
  // spaces.
  return foldText(text).replace(/\s+/g, " ").trim();
}

/**
 * Every word must occur, in any order and also as part of a longer word. A blank query returns the
 * same array, not a copy.
 */
export function filterBlockPickerItems(items: readonly BlockPickerItem[], query: string): readonly BlockPickerItem[] {
  const terms = normalizeSearchText(query).split(" ").filter(Boolean);
  if (terms.length === 0) return items;
  return items.filter(({ searchText }) => terms.every((term) => searchText.includes(term)));
}
