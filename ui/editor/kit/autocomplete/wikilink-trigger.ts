/*
 * Finds the wikilink being typed at the caret and reports its start, its query and whether it
 * embeds.
 */
import type { EditorState } from "@codemirror/state";
import { extractWikilinks } from "../../../note/links/wikilinks";
import type { WikilinkTrigger } from "../contracts/autocomplete-menu";
import { typedBeforeCaret } from "./typed-text";

/** An open "[[" and what follows it up to the caret. A finished link has none. */
export function matchWikilinkTrigger(state: EditorState): WikilinkTrigger | null {
  const before = typedBeforeCaret(state);
  const match = before?.includes("[[") ? /(!?)\[\[([^[\]\r\n]*)$/.exec(before) : null;
  if (!before || !match) return null;
  const { head } = state.selection.main;
  const offset = before.length;
  const { text } = state.doc.lineAt(head);
  // The quick test for "]]" spares most lines the parsing. Both ends of a finished link count as
  // inside it.
  if (text.includes("]]") && extractWikilinks(text).some(({ start, end }) => start <= offset && offset <= end)) {
    return null;
  }
  const query = match[2]!;
  // In "![[ab" with the caret at 5, from is 5 - 2 - 2 = 1, so the "!" stays outside.
  return { from: head - query.length - 2, query, embed: match[1] === "!" };
}
