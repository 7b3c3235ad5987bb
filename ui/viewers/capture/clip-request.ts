/*
 * Checks an untyped request from a web clipper and plans a note from it. `buildClipNote` validates
 * first, so a bad request throws a `CaptureRequestError` before anything is planned, and the rest
 * works on typed, normalized values. The checks run in a fixed order and stop at the first
 * failure, which decides the code that is reported. The result is only a plan; nothing is stored
 * here.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type CaptureNotePlan, type CaptureOptions, REQUEST_ID, withoutEmpty } from "./capture-notes";
import { CaptureRequestError } from "./capture-request-error";
import {
  type CaptureClassification,
  classifyCaptureUrl,
  cleanTitle,
  defaultCaptureTitle,
  parseHttpUrl,
} from "./capture-url";
import { validateRecipePayload } from "./recipe-payload";

export const CLIPPER_VERSION = 1;
const MODES = ["page", "article", "selection", "bookmark", "recipe"] as const;
/**
 * Counted in UTF-8 bytes, not in characters.
 */
const MAX_MARKDOWN_BYTES = 2 * 1024 * 1024;
const MAX_SITE = 80;

export interface ValidatedClip {
  readonly version: number;
  readonly id: string;
  readonly mode: (typeof MODES)[number];
  readonly capturedAt: string;
  readonly title: string;
  /**
   * Null in every mode but "recipe", even if the request brings a recipe.
   */
  readonly recipe: PlainObject | null;
  readonly source: {
    readonly url: string;
    readonly site: string;
    readonly title: string;
    readonly author: string;
    /**
     * An ISO time in UTC, or empty where the page gave no readable date.
     */
    readonly publishedAt: string;
  };
  readonly markdown: string;
  readonly classification: CaptureClassification;
}

export interface ClipNotePlan extends CaptureNotePlan {
  readonly recipe: PlainObject | null;
  /**
   * Null exactly when `recipe` is null.
   */
  readonly recipeSource: Readonly<Record<string, string>> | null;
}

/** Checks what a web clipper hands over. Every refusal says why. */
export function validateClipRequest(request: unknown): ValidatedClip {
  // As it returns `never`, it can follow `??` without widening the type. The `return` before the
  // other calls lets the compiler narrow the values checked.
  const refuse = (code: ConstructorParameters<typeof CaptureRequestError>[0]): never => {
    throw new CaptureRequestError(code);
  };
  if (!isPlainObject(request)) return refuse("invalid-request");
  const { version, id, mode: wanted, capturedAt, title: given, markdown: text, recipe } = request;
  // A missing source becomes an empty object, so it is refused as an invalid address instead of
  // failing on a property of undefined.
  const source = isPlainObject(request.source) ? request.source : {};
  if (version !== CLIPPER_VERSION) return refuse("unsupported-version");
  if (typeof id !== "string" || !REQUEST_ID.test(id)) return refuse("invalid-id");
  const mode = MODES.find((each) => each === wanted) ?? refuse("invalid-mode");
  // `new Date(null)` would be a valid day in 1970. Turning all but strings into "" makes them
  // invalid dates, which the next line refuses.
  const time = new Date(typeof capturedAt === "string" ? capturedAt : "");
  if (Number.isNaN(time.getTime())) return refuse("invalid-timestamp");
  const url = parseHttpUrl(source.url) ?? refuse("invalid-url");
  if (typeof text !== "string") return refuse("invalid-markdown");
  const markdown = normalizeMarkdown(text);
  // Measured after normalizing, so the limit applies to the text that goes into the note.
  if (new TextEncoder().encode(markdown).length > MAX_MARKDOWN_BYTES) return refuse("clip-too-large");
  const classification = classifyCaptureUrl(url.href);
  const sourceTitle = cleanTitle(source.title);
  // The clip's own title comes first, then the page's, then one made from site and time. The
  // recipe is checked last, so its errors show only when all else has passed.
  return {
    version: CLIPPER_VERSION,
    id,
    mode,
    capturedAt: time.toISOString(),
    title: cleanTitle(given) || sourceTitle || defaultCaptureTitle(classification, time),
    recipe: mode === "recipe" ? validateRecipePayload(recipe) : null,
    source: {
      url: classification.canonicalUrl || url.href,
      site: classification.site || cleanTitle(source.site, MAX_SITE),
      title: sourceTitle,
      author: cleanTitle(source.author),
      publishedAt: dateOf(source.publishedAt),
    },
    markdown,
    classification,
  };
}

/** Plans the note for a page that was clipped in a browser. */
export function buildClipNote(request: unknown, { settings }: Pick<CaptureOptions, "settings"> = {}): ClipNotePlan {
  const { id, title, capturedAt, mode, source, markdown, classification, recipe } = validateClipRequest(request);
  // A YouTube address goes under `video` and its empty `sourceUrl` is dropped; other video sites
  // keep `sourceUrl`.
  const isVideo = classification.site === "youtube";
  const site = source.site || classification.site;
  const fields = withoutEmpty({
    id,
    title,
    sharedAt: capturedAt,
    sourceSite: site,
    captureMode: mode,
    sourceUrl: isVideo ? "" : source.url,
    sourceTitle: source.title,
    sourceAuthor: source.author,
    sourcePublishedAt: source.publishedAt,
    video: isVideo ? source.url : "",
  });
  // Without Markdown the body is the address alone, with no blank lines after it. `sourceUrl` is
  // set here for YouTube too, though the field of that name is left out.
  return {
    title,
    fields,
    body: [source.url, markdown].filter(Boolean).join("\n\n"),
    sourceUrl: source.url,
    classification,
    subdir: settings?.general.inboxFolder ?? "",
    recipe,
    recipeSource: recipe && withoutEmpty({ url: source.url, site, author: source.author }),
  };
}

function normalizeMarkdown(text: string): string {
  // Line breaks must be unified before control characters go, or a lone carriage return would
  // vanish and join two lines. The doubly negated class removes control characters except tab,
  // newline and the range U+0080 to U+009F.
  return text
    .normalize("NFC")
    .replace(/\r\n?/g, "\n")
    .replace(/[^\P{Cc}\t\n\u0080-\u009F]/gu, "")
    .trim();
}

/** The day of a date that a page gives in any common form; what is no date is left out. */
function dateOf(value: unknown): string {
  const time = new Date(typeof value === "string" ? value : "");
  return Number.isNaN(time.getTime()) ? "" : time.toISOString();
}
