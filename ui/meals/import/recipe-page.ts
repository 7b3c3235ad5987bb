/*
 * Turns an address somebody typed into a recipe draft. The address is normalized, the page fetched
 * and parsed, and its JSON-LD blocks are searched for a recipe, which is checked, given absolute
 * image addresses and handed to the preview operation. A refused address, a failed download and a
 * page without a usable recipe end in a RecipeUrlImportError, whose code tells them apart. When a
 * parsed page has no usable recipe, the error also carries the page's text and source, so that a
 * caller can offer another way.
 */
import { isParsedSoon } from "../../../shared/html-embed/parsing-work";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import type { RecipeDraft, RecipeImportOperations, RecipeSource } from "../../vault/meals/contracts/recipe-draft";
import { findRecipeObject } from "../../vault/meals/operations/recipe-import/structured-recipe";
import { validateRecipePayload } from "../../viewers/capture/recipe-payload";
import { fetchRecipePage } from "./native-fetch";

const MAX_PAGE_TEXT = 30_000;

export interface PageSource {
  readonly url: string;
  readonly site: string;
}

/** Why no recipe came from an address, with what the page has instead. */
export class RecipeUrlImportError extends Error {
  override readonly name = "RecipeUrlImportError";

  constructor(
    readonly code: "invalid-url" | "fetch-failed" | "no-recipe",
    message: string,
    readonly pageText = "",
    readonly source: PageSource | null = null,
  ) {
    super(message);
  }
}

/** The address as it is asked for: always over an encrypted connection. */
export function normalizeRecipePageUrl(text: string): string {
  const refuse = (message: string) => new RecipeUrlImportError("invalid-url", message);
  const typed = text.trim();
  if (typed === "") throw refuse("Paste the address of a recipe page.");
  const url = URL.parse(/^[a-z][a-z\d+.-]*:/i.test(typed) ? typed : `https://${typed}`);
  if (!url) throw refuse("That is not a web address.");
  if (url.protocol === "http:") url.protocol = "https:";
  if (url.protocol !== "https:" || !url.hostname.includes(".")) throw refuse("That is not a web page address.");
  return url.href;
}

const NO_CONTENT = "script, style, noscript, template, svg, nav, header, footer, aside, form";

/** What a person reads on the page. Takes everything else out of the document. */
export function pageTextForExtraction(page: Document): string {
  // This changes the document it is given, scripts included, so anything else wanted from the page
  // must be read before.
  for (const element of page.querySelectorAll(NO_CONTENT)) element.remove();
  // With a selector list the first match in document order wins, not the first selector.
  const content = page.querySelector("main, article, [role=main]") ?? page.body;
  // The order matters: blanks are collapsed first, then those around line breaks go, so that lines
  // of blanks count as empty when three or more breaks shrink to two. The cut comes last and so
  // measures the tidied text.
  return (content?.textContent ?? "")
    .replace(/[ \t\f\v\u00a0]+/g, " ")
    .replace(/(?<! ) *\r?\n */g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim()
    .slice(0, MAX_PAGE_TEXT);
}

export interface RecipePage {
  readonly recipe: PlainObject | null;
  readonly source: PageSource;
  readonly text: string;
}

/** Reads a page as data: nothing of it is loaded or run. */
export function readRecipePage(html: string, address: string): RecipePage {
  const page = new DOMParser().parseFromString(html, "text/html");
  // Each parsed block is wrapped in an array because flatMap unwraps one level: a block that is
  // itself a list stays one entry, and a broken one adds none.
  const blocks = [...page.querySelectorAll('script[type="application/ld+json" i]')].flatMap(({ textContent }) => {
    try {
      // Many sites break lines within their texts, which no reader of JSON takes.
      return [JSON.parse((textContent ?? "").replace(/[\u0000-\u001f]+/g, " ")) as unknown];
    } catch {
      return [];
    }
  });
  const named = page.querySelector('meta[property="og:site_name"]')?.getAttribute("content")?.trim();
  const site = named || new URL(address).hostname.replace(/^www\./, "");
  return { recipe: findRecipeObject(blocks), source: { url: address, site }, text: pageTextForExtraction(page) };
}

export interface RecipeUrlImportPorts {
  readonly data: Pick<RecipeImportOperations, "previewRecipeImport">;
  readonly fetchPage?: typeof fetchRecipePage;
}

/** The recipe of a page in the web, as it would be created. */
export async function importRecipeFromUrl(
  typed: string,
  { data, fetchPage = fetchRecipePage }: RecipeUrlImportPorts,
): Promise<{ readonly draft: RecipeDraft; readonly source: RecipeSource }> {
  const address = normalizeRecipePageUrl(typed);
  const { html, url } = await fetchPage(address).catch((error: unknown) => {
    throw downloadError(error);
  });
  // Checked before the page is parsed, so this error has no page text to go on with.
  if (!isParsedSoon(html)) throw new RecipeUrlImportError("no-recipe", "This page is too complex to be read.");
  const { recipe: found, source, text } = readRecipePage(html, url || address);
  const recipe = checkedRecipe(found);
  if (!recipe) throw new RecipeUrlImportError("no-recipe", "This page has no structured recipe data.", text, source);
  const image = recipe.image === undefined ? {} : { image: absoluteImages(recipe.image, source.url) };
  const draft = data.previewRecipeImport({ kind: "schema-org", objects: [{ ...recipe, ...image }], source });
  return { draft, source };
}

function downloadError(error: unknown): RecipeUrlImportError {
  const status = /HTTP (\d+)/.exec(error instanceof Error ? error.message : "")?.[1];
  return new RecipeUrlImportError(
    "fetch-failed",
    status === undefined
      ? "The page could not be downloaded. Check the address and your connection."
      : `The site refused the request (HTTP ${status}).`,
  );
}

function checkedRecipe(found: PlainObject | null): PlainObject | null {
  // A recipe that fails validation counts as none, so the caller still gets the page text.
  try {
    // What readers say of a popular recipe can be longer than any recipe may be.
    return found && validateRecipePayload({ ...found, review: undefined, comment: undefined });
  } catch {
    return null;
  }
}

/** Pictures are often named by their place on the site. */
function absoluteImages(value: unknown, page: string): unknown {
  if (typeof value === "string") {
    if (/^https?:\/\//i.test(value)) return value;
    // "/soup.jpg" is resolved from the root of the page's host. A value that ends up with another
    // scheme, such as data:, is given back as it was.
    const url = URL.parse(value, page);
    return url && /^https?:$/.test(url.protocol) ? url.href : value;
  }
  if (Array.isArray(value)) return value.map((item) => absoluteImages(item, page));
  if (!isPlainObject(value)) return value;
  // Of an image object just these two keys are resolved, and each may again hold a string, a list
  // or an object. Other fields are copied as they are.
  const addresses = Object.entries(value).filter(([key]) => key === "url" || key === "contentUrl");
  return { ...value, ...Object.fromEntries(addresses.map(([key, url]) => [key, absoluteImages(url, page)])) };
}
