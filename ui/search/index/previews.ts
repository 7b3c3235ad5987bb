/*
 * Finds the first words of notes in the cheapest place that has them, for lists that show many at
 * once. What is found for a known revision goes into a map of previews that belongs to the index,
 * so a later call can answer from memory. A revision that no longer matches makes an entry
 * useless, without anybody having to remove it.
 */
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { assertWorkspaceScopeCurrent } from "../../vault/data-layer/workspace-scope";
import { withSearchTimeout } from "./errors";
import { searchIndex } from "./installed";
import { MAX_CACHED_PREVIEWS, PREVIEW_READ_CONCURRENCY } from "./limits";
import { buildPreviewText } from "./preview-text";
import type { SearchIndex } from "./search-index";

interface PreviewOptions {
  readonly includePrivate?: boolean;
  readonly signal?: AbortSignal;
}

/** The preview of a note if it is known already, for the first look at a list. */
export function peekPreviewText(data: VaultDataLayer, noteId: string): string | undefined {
  const known = searchIndex.shownPreviews.get(noteId);
  return known && known.revision === data.getSearchRevision(noteId) ? known.text : undefined;
}

/** The first words of notes by their ids: from memory, else from the index, else from the files. */
export async function loadNotePreviewTexts(
  data: VaultDataLayer,
  noteIds: readonly string[],
  { includePrivate = false, signal }: PreviewOptions = {},
  index: Pick<SearchIndex, "owner" | "texts" | "previews" | "shownPreviews"> = searchIndex,
): Promise<Record<string, string>> {
  // Checked again after the waits, so that a vault closed meanwhile ends the call before its texts
  // are taken in.
  const held = { dataLayer: data };
  const cache = index.shownPreviews;
  const found = new Map<string, string>();
  const missing = new Map<string, string>();
  const take = (id: string, revision: string, text: string) => {
    found.set(id, text);
    // Deleting first moves the note to the end of the map. The first key is then the one taken
    // longest ago, and it goes when there are more than 5,000.
    cache.delete(id);
    cache.set(id, { revision, text });
    const [oldest] = cache.keys();
    if (oldest !== undefined && cache.size > MAX_CACHED_PREVIEWS) cache.delete(oldest);
  };
  await data.readSearchRevisions();
  assertWorkspaceScopeCurrent(held);
  for (const id of new Set(noteIds)) {
    const revision = isShown(data, id, includePrivate) ? data.getSearchRevision(id) : null;
    if (revision === null) continue;
    const known = cache.get(id);
    const written = index.texts.get({ id, revision });
    if (known?.revision === revision) take(id, revision, known.text);
    else if (written) take(id, revision, buildPreviewText(written.content));
    else missing.set(id, revision);
  }
  // The index may not be open yet, or belong to another vault.
  if (missing.size > 0 && index.owner === data) {
    // A failure, a timeout or an abort leaves these notes in the missing ones. After an abort, the
    // readers below then throw.
    const sources = [...missing].map(([id, revision]) => ({ id, revision }));
    // Without the index the files are read.
    const indexed = await withSearchTimeout(index.previews(sources), signal).catch(() => []);
    assertWorkspaceScopeCurrent(held);
    for (const { id, text } of indexed) {
      take(id, missing.get(id) ?? "", text);
      missing.delete(id);
    }
  }
  // All readers draw from this one iterator, so no note is read twice.
  const waiting = missing.entries();
  const read = async () => {
    for (const [id, revision] of waiting) {
      signal?.throwIfAborted();
      // A note that can't be read in time is left out of the answer, and the others go on.
      const body = await withSearchTimeout(data.readNoteBody(id, { backgroundIo: true }), signal).catch(() => null);
      assertWorkspaceScopeCurrent(held);
      if (body === null || !isShown(data, id, includePrivate)) continue;
      const text = buildPreviewText(body);
      // If the note changed during the reading, it isn't certain which revision these words belong
      // to. They are shown but not kept.
      if (data.getSearchRevision(id) === revision) take(id, revision, text);
      else found.set(id, text);
    }
  };
  await Promise.all(Array.from({ length: PREVIEW_READ_CONCURRENCY }, read));
  return Object.fromEntries(found);
}

function isShown(data: VaultDataLayer, noteId: string, includePrivate: boolean): boolean {
  const meta = data.getFile(noteId);
  return meta !== null && !meta.locked && (includePrivate || !meta.private);
}
