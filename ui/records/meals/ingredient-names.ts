/*
 * Reduces ingredient names to a form that can be compared, and changes the last word of a name
 * between singular and plural. Comparing folds case and accents first, since the word lists and
 * plural rules expect lower case; the functions for single phrases keep the writing of the other
 * words.
 */
import { withPlainLinks } from "../../note/text/plain-links";

/** Words before a name that don't change what is bought. */
const LEADING_WORDS = new Set("a an the of some few extra large small medium big whole".split(" "));
/**
 * Dropped wherever they stand, unlike the leading words, which go only from the front.
 */
const FILLER_WORDS = new Set(
  "fresh freshly finely roughly coarsely thinly thickly diced sliced peeled organic ripe".split(" "),
);

/**
 * The text by which ingredients are told apart: "Large onions" and "onion" have the same. Names in any script
 * have one.
 */
export function canonicalIngredientName(value: unknown): string {
  // Combining marks are kept because some scripts need them; pieces without a letter or digit,
  // such as a lone dash, are dropped.
  let words = foldText(withPlainLinks(String(value ?? "")))
    .replace(/[^\p{L}\p{M}\p{N}\s-]+/gu, " ")
    .split(/\s+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word));
  // The last word stays even if it is in the list, so a name like "some" doesn't become empty.
  while (words.length > 1 && LEADING_WORDS.has(words[0]!)) words.shift();
  // A name made up of filler words alone keeps them.
  if (words.some((word) => !FILLER_WORDS.has(word))) words = words.filter((word) => !FILLER_WORDS.has(word));
  // Only the last word loses its plural: "brussels sprouts" becomes "brussels sprout".
  return [...words.slice(0, -1), ...words.slice(-1).map(singularOf)].join(" ");
}

/** In lower case and without accents. */
export function foldText(text: string): string {
  // Decomposing splits "é" into "e" and a mark that can be removed; composing again rejoins what
  // else was split, such as Korean syllables.
  return text
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .normalize("NFC");
}

/** Plurals that no rule gets right. */
const SINGULARS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    leaves: "leaf",
    loaves: "loaf",
    halves: "half",
    cookies: "cookie",
    brownies: "brownie",
    smoothies: "smoothie",
    pies: "pie",
    chillies: "chilli",
    chilies: "chili",
    quiches: "quiche",
    brioches: "brioche",
    ceviches: "ceviche",
    molasses: "molasses",
  }),
);

/** The singular of a word in lower case. */
export function singularOf(word: string): string {
  // Looked up before the rules, which would make "cooky" of "cookies" and "leave" of "leaves".
  const known = SINGULARS.get(word);
  if (known !== undefined) return known;
  if (/[^aeiou]ies$/.test(word)) return `${word.slice(0, -3)}y`;
  // "tomatoes" loses two letters here; the next rule would leave "tomatoe".
  if (/(?:sh|ch|x|ss|zz|tz|[^aeiou]o)es$/.test(word)) return word.slice(0, -2);
  // Leaves "asparagus", "glass" and words of up to three letters alone.
  return /[^s]s$/.test(word) && !/(?:us|is)$/.test(word) && word.length > 3 ? word.slice(0, -1) : word;
}

export function pluralizeLastWord(name: string): string {
  return changeLastWord(name, (word) => {
    const lower = word.toLowerCase();
    // Taken for a plural already.
    if (lower.endsWith("s")) return word;
    if (/[^aeiou]y$/.test(lower)) return `${word.slice(0, -1)}ies`;
    if (lower.endsWith("leaf")) return `${word.slice(0, -1)}ves`;
    return word + (/(?:tomato|potato|sh|ch|x|z)$/.test(lower) ? "es" : "s");
  });
}

export function singularizeLastWord(phrase: string): string {
  const last = phrase.trim().split(/\s+/).at(-1)!;
  const singular = singularOf(last.toLowerCase());
  // An empty phrase also returns here, so the first letter read below exists.
  if (singular === last.toLowerCase()) return phrase;
  const isCapital = last[0] !== last[0]!.toLowerCase();
  return changeLastWord(phrase, () => (isCapital ? singular[0]!.toUpperCase() + singular.slice(1) : singular));
}

function changeLastWord(phrase: string, change: (word: string) => string): string {
  const words = phrase.trim().split(/\s+/);
  const last = words.pop()!;
  return last === "" ? "" : [...words, change(last)].join(" ");
}
