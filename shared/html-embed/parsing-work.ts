/** A browser opens them anew in each block that follows, until they are closed. */
const FORMATTING = new Set("a b big code em font i nobr s small strike strong tt u".split(" "));
/** They have no end, or end where the next one begins. */
const SHORT = new Set(
  (
    "area base br col embed hr img input link meta param source track wbr p li dt dd tr td th thead tbody tfoot " +
    "option optgroup colgroup rp rt html head body"
  ).split(" "),
);
/** In elements made: looking through those that are open takes less. */
const COST_OF_OPEN_ELEMENT = 1 / 50;
/** Half a second. Large pages take a tenth. */
const MOST = 500_000;

/**
 * Whether a browser gets done with a page that it parses in the window itself. Elements that stay open make each one
 * that follows more expensive, and some of them multiply.
 */
export function isParsedSoon(html: string): boolean {
  const open = new Map<string, number>();
  let formatting = 0;
  let others = 0;
  let work = 0;
  for (const [, slash, written = ""] of html.matchAll(/<(\/?)([a-z][^\s/><]*)/gi)) {
    work += 1 + formatting + others * COST_OF_OPEN_ELEMENT;
    if (work > MOST) return false;
    const name = written.toLowerCase();
    const isOpen = (open.get(name) ?? 0) > 0;
    if (SHORT.has(name) || (slash && !isOpen)) continue;
    const step = slash ? -1 : 1;
    open.set(name, (open.get(name) ?? 0) + step);
    if (FORMATTING.has(name)) formatting += step;
    else others += step;
  }
  return true;
}
