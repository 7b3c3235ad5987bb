import { moveWords, type TypingPlace } from "../note-session/half-typed";
import type { SearchView } from "./contract/view";

/** Names a view as its host does. Those in the text of a note have only their queries. */
export function typingPlaceOf({ config, options }: Pick<SearchView, "config" | "options">, what: string): TypingPlace {
  const { noteId, searchNodeId, searchNodeKey, viewStateStorageKey } = options;
  const name = searchNodeId ?? searchNodeKey ?? viewStateStorageKey ?? config.query;
  return { at: JSON.stringify([what, viewStateStorageKey, name]), noteId };
}

/** A view in the text of a note has another query, and what somebody was filling in there stays with it. */
export function followQuery(noteId: string, before: string, after: string): void {
  for (const what of ["row", "source"]) {
    const placeOf = (query: string) => ({ at: JSON.stringify([what, undefined, query]), noteId });
    moveWords(placeOf(before), placeOf(after));
  }
}
