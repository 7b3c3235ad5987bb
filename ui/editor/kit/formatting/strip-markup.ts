/** Highlighted text, with the colour that may follow it. */
const HIGHLIGHT = /==((?:[^=]|=(?!=))+)==(?:<!--quimbel-highlight:[^<>]*-->)?/g;

/** Each pair of signs with the text between them, the longest signs first, and the end of such a pair. */
const PAIRS: readonly (readonly [pair: RegExp, end: RegExp])[] = [
  [/\*\*\*(?=\S)(.+?)(?<=\S)\*\*\*/g, /(?<=\S)\*\*\*/g],
  [/\*\*(?=\S)(.+?)(?<=\S)\*\*/g, /(?<=\S)\*\*/g],
  [/~~(?=\S)(.+?)(?<=\S)~~/g, /(?<=\S)~~/g],
  [/\*(?=[^\s*])(.+?)(?<=[^\s*])\*/g, /(?<=[^\s*])\*/g],
  [/(?<!\w)__(?=\S)(.+?)(?<=\S)__(?!\w)/g, /(?<=\S)__(?!\w)/g],
  [/(?<!\w)_(?=[^\s_])(.+?)(?<=[^\s_])_(?!\w)/g, /(?<=[^\s_])_(?!\w)/g],
];
/** Nobody writes more signs around each other. */
const MAX_DEPTH = 10;

/** What stands in code and in the addresses of links is no markup. */
const VERBATIM = /(?<!`)(`+)(?!`)([^`]+)\1|!?\[\[[^[\]]*\]\]|!?\[[^[\]]*\]\([^()]*(?:\([^()]*\)[^()]*)*\)/g;

/** A text without bold, italic, strikethrough, highlight and code signs. Links stay links. */
export function stripInlineMarkup(text: string): string {
  const kept: string[] = [];
  // Each stands as one character that no note holds while the signs around it go.
  let stripped = text.replace(VERBATIM, (whole, ticks, code) => {
    kept.push(ticks === undefined ? whole : code);
    return "\uE000";
  });
  for (let depth = 0, before = ""; before !== stripped && depth < MAX_DEPTH; depth += 1) {
    before = stripped;
    stripped = stripped.replace(HIGHLIGHT, "$1").split("\n").map(stripLine).join("\n");
  }
  return stripped.replace(/\uE000/g, () => kept.shift() ?? "");
}

/** Behind the last end of a pair none begins, and each beginning there would be followed to the end of the line. */
function stripLine(line: string): string {
  return PAIRS.reduce((text, [pair, end]) => {
    const last = [...text.matchAll(end)].at(-1);
    const until = last ? last.index + last[0].length : 0;
    return until === 0 ? text : text.slice(0, until).replace(pair, "$1") + text.slice(until);
  }, line);
}
