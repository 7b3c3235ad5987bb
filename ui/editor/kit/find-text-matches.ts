import type { TextRange } from "./contracts/view-modes";

/** Where a text stands in another, as it is written; matches never overlap. */
export function findTextMatches(
  text: string,
  query: string,
  { caseSensitive = false }: { readonly caseSensitive?: boolean } = {},
): TextRange[] {
  const searched = caseSensitive ? text : foldCase(text);
  const wanted = caseSensitive ? query : foldCase(query);
  const matches: TextRange[] = [];
  if (wanted === "") return matches;
  for (let from = searched.indexOf(wanted); from >= 0; from = searched.indexOf(wanted, from + wanted.length)) {
    matches.push({ from, to: from + wanted.length });
  }
  return matches;
}

/** The text in lower case, each character where it was: "İ" becomes two characters, which would move the rest. */
function foldCase(text: string): string {
  const lower = text.toLowerCase();
  if (lower.length === text.length) return lower;
  return Array.from(text, (character) => {
    const folded = character.toLowerCase();
    return folded.length === character.length ? folded : character;
  }).join("");
}
