/** What the translation services answer. `translate` makes the translation, so that a test can tell what came in. */
export type Translate = (text: string, from: string, to: string) => string;

/**
 * "Kot" becomes "cat", whatever the languages; an unlisted "Haus" from "de" to "en" becomes "Haus
 * (de–en)", which shows the languages that arrived.
 */
export const translateForDemo: Translate = (text, from, to) => WORDS[text.toLowerCase()] ?? `${text} (${from}–${to})`;

const WORDS: Readonly<Record<string, string>> = {
  dom: "house",
  kot: "cat",
  książka: "book",
  morze: "sea",
  okno: "window",
  pies: "dog",
};

/**
 * Both services offer this one list; DeepL's answer also divides it into sources and targets.
 */
const LANGUAGES = ["cs", "de", "en", "en-GB", "en-US", "es", "fr", "it", "pl", "pt-BR", "pt-PT", "uk"];

export interface ServiceReply {
  readonly status: number;
  readonly body: unknown;
}

export function answerDeepL(path: string, key: string, body: string, translate: Translate): ServiceReply {
  // The key is checked before the path, so even the list of languages needs one here, unlike in
  // `answerAzure`.
  if (!key) return { status: 403, body: { message: "Forbidden" } };
  if (path.includes("/languages")) {
    // These can only be targets, and plain "en" can only be a source; "pl", for example, is both.
    const regional = new Set(["en-GB", "en-US", "pt-BR", "pt-PT"]);
    return {
      status: 200,
      body: LANGUAGES.map((lang) => ({
        lang,
        usable_as_source: !regional.has(lang),
        usable_as_target: lang !== "en",
      })),
    };
  }
  // The body is form-encoded. Only the first `text` is translated, and a missing field becomes "".
  const form = new URLSearchParams(body);
  const [text, from, to] = ["text", "source_lang", "target_lang"].map((name) => form.get(name) ?? "");
  return { status: 200, body: { translations: [{ text: translate(text!, from!, to!) }] } };
}

export function answerAzure(path: string, key: string, body: string, translate: Translate): ServiceReply {
  // Answered ahead of the key check, so the list can be had without a key.
  if (path.startsWith("/languages")) {
    const translation = Object.fromEntries(LANGUAGES.map((code) => [code, { name: code }]));
    return { status: 200, body: { translation } };
  }
  if (!key) return { status: 401, body: { error: { code: 401000, message: "The request is not authorized." } } };
  // `path` has no host, and `URL` needs some base to parse it; only the query is used.
  const query = new URL(path, "http://azure").searchParams;
  // The body is a JSON array of which the first element alone is translated.
  const [{ Text: text }] = JSON.parse(body);
  const to = query.get("to") ?? "";
  return { status: 200, body: [{ translations: [{ text: translate(text, query.get("from") ?? "", to), to }] }] };
}
