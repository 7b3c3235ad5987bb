import { type InlineParser, type MarkdownConfig, parser, Strikethrough } from "@lezer/markdown";

const SPACE = /\s/;
const WORD = /[\p{L}\p{N}]/u;
/** With what no words begin, and with what none end. */
const ENDING = /[\p{Pe}\p{Pf}.,;:!?…。，、；：！？]/u;
const BEGINNING = /[\p{Ps}\p{Pi}]/u;

/** What signs such as `**` can do where they stand. */
export interface FormatSigns {
  readonly opens: boolean;
  readonly closes: boolean;
}

/**
 * Reads the signs between two places of a text. They touch the words that they format, and underscores within a word
 * are part of it. Unlike in the standard, what ends in a colon or a bracket may go on without a blank: language models
 * write `**Name:**value`, and some languages have no blanks between words.
 */
export function readFormatSigns(text: string, from: number, to: number): FormatSigns {
  const sign = text[from]!;
  return {
    opens: belongs(text[to], text[from - 1], sign, ENDING),
    closes: belongs(text[from - 1], text[to], sign, BEGINNING),
  };
}

/** Whether the words that begin or end with a character belong to the signs beside it, rather than those behind them. */
function belongs(char: string | undefined, other: string | undefined, sign: string, unlike: RegExp): boolean {
  if (char === undefined || SPACE.test(char)) return false;
  return !WORD.test(other ?? "") || (sign !== "_" && !unlike.test(char));
}

type InlineParse = InlineParser["parse"];
const { inlineNames, inlineParsers } = parser as unknown as {
  readonly inlineNames: readonly string[];
  readonly inlineParsers: readonly InlineParse[];
};

/** The editor's text is formatted by the same signs as all others. */
export const formatSigns: MarkdownConfig = {
  parseInline: [
    readingSigns("Emphasis", inlineParsers[inlineNames.indexOf("Emphasis")]!),
    readingSigns("Strikethrough", (Strikethrough as { parseInline: readonly InlineParser[] }).parseInline[0]!.parse),
  ],
};

/** The parser finds the signs, and keeps what they can do without publishing it. */
function readingSigns(name: string, parse: InlineParse): InlineParser {
  return {
    name,
    parse(context, next, position) {
      const end = parse(context, next, position);
      if (end < 0) return end;
      const { parts } = context as unknown as { readonly parts: readonly { side: number }[] };
      const { opens, closes } = readFormatSigns(context.text, position - context.offset, end - context.offset);
      parts.at(-1)!.side = (opens ? 1 : 0) | (closes ? 2 : 0);
      return end;
    },
  };
}
