import type { LinkIndex } from "../../note/links/ports";
import type { BacklinkEntry, LinkedNoteMeta } from "../../note/links/records";

/** The open vault, as far as the lines of its backlinks are concerned. */
export interface BacklinkVault<Meta extends LinkedNoteMeta = LinkedNoteMeta> {
  readonly links: Pick<LinkIndex<Meta>, "listBacklinks" | "listFragmentBacklinks" | "indexingOf" | "indexNoteLinks">;
  get(noteId: string): Promise<{ readonly content: string } | null>;
  isReadable(noteId: string): boolean;
}

export interface BacklinkRefreshOptions {
  /** For the backlinks of one block. */
  readonly blockId?: string;
  /** Looks only into this note. */
  readonly sourceId?: string;
  readonly signal?: AbortSignal;
}

/**
 * The backlinks of a note with the lines they stand in. After a start only their number is known; the notes whose
 * lines are missing are read here. Empty when the caller gives up or the vault changes.
 */
export async function refreshBacklinkOccurrences<Meta extends LinkedNoteMeta>(
  activeVault: () => BacklinkVault<Meta> | null,
  noteId: string,
  { blockId, sourceId, signal }: BacklinkRefreshOptions = {},
): Promise<BacklinkEntry<Meta>[]> {
  const vault = activeVault();
  if (!vault) return [];
  const { links } = vault;
  const list = () =>
    blockId === undefined ? links.listBacklinks(noteId) : links.listFragmentBacklinks(noteId, "block", blockId);
  const isCancelled = () => signal?.aborted || activeVault() !== vault;

  for (const { source, occurrences, count } of list()) {
    if (isCancelled()) return [];
    if ((sourceId !== undefined && source.id !== sourceId) || occurrences.length >= count) continue;
    const isWanted = () => !isCancelled() && vault.isReadable(noteId) && vault.isReadable(source.id);
    await readLinkLines(vault, source.id, isWanted);
  }
  return isCancelled() ? [] : list();
}

/** Finds the lines in which a note's links stand. After a start, they are known only of notes that changed since. */
export async function readLinkLines(
  { links, get }: { readonly links: Pick<LinkIndex, "indexingOf" | "indexNoteLinks"> } & Pick<BacklinkVault, "get">,
  sourceId: string,
  isWanted: () => boolean,
): Promise<void> {
  const known = links.indexingOf(sourceId);
  // Other notes still get their lines.
  const note = await get(sourceId).catch(() => null);
  if (note && links.indexingOf(sourceId) === known && isWanted()) links.indexNoteLinks(sourceId, note.content);
}
