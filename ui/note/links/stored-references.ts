/** In characters. The browser parses this many in a few milliseconds. */
const PART = 100_000;

const HEAD = '{"links":[';
/**
 * Between two records, or at the end of a text that another one follows. Within a text, signs of quotation are escaped,
 * and one behind a comma begins a text.
 */
const BETWEEN_LINKS = /\},\{"kind":|(?<![\\,:[])","/g;
const REST_OF_TEXT = /(?:[^"\\]|\\.)*"/y;

/** Parses the stored references of a note, those of a long one part by part. Throws a SyntaxError where they are damaged. */
export function* parseReferences(text: string): Generator<void, unknown, void> {
  if (!text.startsWith(HEAD)) return JSON.parse(text);
  const links: unknown[] = [];
  let from = HEAD.length;
  for (let comma = nextComma(text, from + PART); comma > 0; comma = nextComma(text, from + PART)) {
    const part = JSON.parse(`[${text.slice(from, comma)}]`) as unknown[];
    for (const link of part) links.push(link);
    from = comma + 1;
    yield;
  }
  const rest = JSON.parse(HEAD + text.slice(from)) as { readonly links: readonly unknown[] };
  return links.length === 0 ? rest : { ...rest, links: links.concat(rest.links) };
}

/** The next comma between two links of the list, from a place on; 0 when none is found. */
function nextComma(text: string, from: number): number {
  BETWEEN_LINKS.lastIndex = from;
  for (let found = BETWEEN_LINKS.exec(text); found; found = BETWEEN_LINKS.exec(text)) {
    if (found[0].startsWith("}")) return found.index + 1;
    REST_OF_TEXT.lastIndex = found.index + 3;
    // Within a record of the list, the name of a value comes next.
    if (REST_OF_TEXT.test(text) && text[REST_OF_TEXT.lastIndex] !== ":") return found.index + 1;
  }
  return 0;
}
