import type { InlineContext, MarkdownConfig } from "@lezer/markdown";

/**
 * In characters. Nobody writes a paragraph of this length, but data without line breaks gets pasted. The parser
 * compares each bracket with all before it, which would hold up the window for minutes.
 */
const LONGEST_LINKED_TEXT = 20_000;

/** Each key reads its paragraph again, letter by letter. For a picture written out as text that takes seconds. */
const LONGEST_FORMATTED_TEXT = 200_000;

/** In runs of signs such as "**". The parser compares each with all before it, too. */
const MOST_EMPHASIS = 2000;

const crowded = new WeakMap<InlineContext, boolean>();

function isCrowded(context: InlineContext): boolean {
  let found = crowded.get(context);
  if (found === undefined) {
    found = context.text.length > MOST_EMPHASIS && (context.text.match(/[*_~]+/g)?.length ?? 0) > MOST_EMPHASIS;
    crowded.set(context, found);
  }
  return found;
}

export function isTooLongForLinks({ text }: Pick<InlineContext, "text">): boolean {
  return text.length > LONGEST_LINKED_TEXT;
}

/** Takes the brackets and web addresses of a text that is too long as plain text, and all of a far longer one. */
export const longText: MarkdownConfig = {
  parseInline: [
    {
      name: "LongText",
      before: "Link",
      parse: (context, next, position) => {
        if (context.text.length > LONGEST_FORMATTED_TEXT) return context.end;
        return isTooLongForLinks(context) && beginsLink(next) ? position + 1 : -1;
      },
    },
    {
      name: "CrowdedEmphasis",
      before: "Emphasis",
      parse: (context, next, position) => {
        if (!EMPHASIS.includes(next) || !isCrowded(context)) return -1;
        let end = position;
        while (context.char(end) === next) end += 1;
        return end;
      },
    },
    {
      // From each blank, the parser would look through all that follow for the end of the line.
      name: "Blanks",
      before: "HardBreak",
      parse: (context, next, position) => {
        let end = position;
        if (next === BLANK) while (context.char(end) === BLANK) end += 1;
        return end > position && context.char(end) !== LINE_FEED ? end : -1;
      },
    },
  ],
};

/** A bracket, or a letter or digit with which an address may begin. */
function beginsLink(char: number): boolean {
  return /[\w[\]!]/.test(String.fromCharCode(char)) && char !== UNDERSCORE;
}

const LINE_FEED = 10;
const BLANK = 32;
const UNDERSCORE = 95;
const EMPHASIS = [42, UNDERSCORE, 126];
