import type { InlineContext, MarkdownConfig } from "@lezer/markdown";

/**
 * In characters. Nobody writes a paragraph of this length, but data without line breaks gets pasted. The parser
 * compares each bracket with all before it, which would hold up the window for minutes.
 */
const LONGEST_LINKED_TEXT = 20_000;

/** Each key reads its paragraph again, letter by letter. For a picture written out as text that takes seconds. */
const LONGEST_FORMATTED_TEXT = 200_000;

/** What is of more signs than that is no text that anybody writes, and each would be drawn and compared by itself. */
const MOST_SIGNS = 4000;
const SIGN = /[[\]`*_~$=\\<!&#@^{|]/g;

/** Whether a text is full of signs that could be markup. Nothing in it is. */
export function isCrowded(text: string): boolean {
  if (text.length <= MOST_SIGNS) return false;
  let signs = 0;
  SIGN.lastIndex = 0;
  while (signs <= MOST_SIGNS && SIGN.test(text)) signs += 1;
  return signs > MOST_SIGNS;
}

export function isTooLongForLinks({ text }: Pick<InlineContext, "text">): boolean {
  return text.length > LONGEST_LINKED_TEXT;
}

/** Takes the brackets and web addresses of a text that is too long as plain text, and all of a far longer or a crowded one. */
export const longText: MarkdownConfig = {
  parseInline: [
    {
      name: "CrowdedText",
      before: "Escape",
      parse: ({ text, offset, end }, _, position) => (position === offset && isCrowded(text) ? end : -1),
    },
    {
      name: "LongText",
      before: "Link",
      parse: (context, next, position) => {
        if (context.text.length > LONGEST_FORMATTED_TEXT) return context.end;
        return isTooLongForLinks(context) && beginsLink(next) ? position + 1 : -1;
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
