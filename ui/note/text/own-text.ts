/**
 * A copy that stands alone. A part cut from a string holds on to the whole of it, so an index made of such
 * parts would keep every body of the vault in memory.
 */
export function ownText(text: string): string {
  return [text.slice(0, 1), text.slice(1)].join("");
}
