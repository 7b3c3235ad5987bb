/** Each pair of signs with the text between them, the longest signs first. */
const PAIRS: readonly RegExp[] = [
  /==((?:[^=]|=(?!=))+)==(?:<!--quimbel-highlight:[^<>]*-->)?/g,
  /\*\*\*(?=\S)(.+?)(?<=\S)\*\*\*/g,
  /\*\*(?=\S)(.+?)(?<=\S)\*\*/g,
  /~~(?=\S)(.+?)(?<=\S)~~/g,
  /\*(?=[^\s*])(.+?)(?<=[^\s*])\*/g,
  /(?<!\w)__(?=\S)(.+?)(?<=\S)__(?!\w)/g,
  /(?<!\w)_(?=[^\s_])(.+?)(?<=[^\s_])_(?!\w)/g,
];

/** What stands in code and in the addresses of links is no markup. */
const VERBATIM = /(`+)([^`]+)\1|!?\[\[[^\]]*\]\]|!?\[[^\]]*\]\([^)]*\)/g;

/** A text without bold, italic, strikethrough, highlight and code signs. Links stay links. */
export function stripInlineMarkup(text: string): string {
  const kept: string[] = [];
  // Each stands as one character that no note holds while the signs around it go.
  let stripped = text.replace(VERBATIM, (whole, ticks, code) => {
    kept.push(ticks === undefined ? whole : code);
    return "\uE000";
  });
  for (let before = ""; before !== stripped; ) {
    before = stripped;
    for (const pair of PAIRS) stripped = stripped.replace(pair, "$1");
  }
  return stripped.replace(/\uE000/g, () => kept.shift() ?? "");
}
