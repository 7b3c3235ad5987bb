import type { SearchIndexStatus } from "./records";
import { SearchIndex } from "./search-index";
import { clearSearchIndexStorage } from "./storage";
import { SearchWorkerClient } from "./worker-client";

/** The full-text index of this window's vault. */
export const searchIndex = new SearchIndex({
  createStore: (localIdentity, workspace) =>
    typeof Worker === "undefined" ? null : new SearchWorkerClient(localIdentity, workspace),
});

// The same for pages and services, which need not know the object.

export function getSearchIndexStatus(): SearchIndexStatus {
  return searchIndex.getStatus();
}

/** Hears every status from now on. The answer removes the listener. */
export function onSearchIndexStatus(listener: (status: SearchIndexStatus) => void): () => void {
  return searchIndex.onStatus(listener);
}

export function pauseSearchIndex(paused: boolean): void {
  searchIndex.pause(paused);
}

/** For a place where people search, once it opens: the index has its texts at hand when the first words are typed. */
export function expectSearch(): void {
  searchIndex.expectQuery();
}

/** Brings the index up to date after a failure. Fails when it can't be done now either. */
export function retrySearchIndex(): Promise<void> {
  return searchIndex.retry();
}

/** Empties the index and fills it anew. */
export function rebuildSearchIndex(): Promise<void> {
  return searchIndex.rebuild();
}

/** The tags in a note's text, without "#", and its mentions, with "@"; undefined while the note isn't indexed. */
export function getNoteInlineTags(noteId: string): ReadonlySet<string> | undefined {
  return searchIndex.getInlineTags(noteId);
}

/** Deletes what this device keeps of a vault's texts, by the vault's local identity. */
export function forgetSearchCache(localIdentity: string): Promise<void> {
  return clearSearchIndexStorage(localIdentity);
}
