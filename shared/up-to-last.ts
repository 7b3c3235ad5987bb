/**
 * Changes a text up to the last of the marks that end what is searched. Nothing behind it can match, and to look there
 * from every beginning would take forever.
 */
export function upToLast(endMark: string, text: string, change: (part: string) => string): string {
  const found = text.lastIndexOf(endMark);
  const end = found < 0 ? 0 : found + endMark.length;
  return end === 0 ? text : change(text.slice(0, end)) + text.slice(end);
}

/** A text without its comments. One that nobody closes is none. */
export function withoutComments(text: string, inPlace: (comment: string) => string = () => ""): string {
  return upToLast("-->", text, (part) => part.replace(/<!--[\s\S]*?-->/g, inPlace));
}
