/*
 * Translates a text through DeepL, over a transport that can be exchanged: `fetch` by default, or
 * the bridge of the desktop's host. `translate` checks privacy and the key, settles both language
 * codes, sends a form-encoded body and takes the first translation from the answer. The codes are
 * matched against the service's list, or against the fixed tables when the memo yields none. Both
 * transports take the same description of an operation, so the translator itself deals with no
 * addresses or headers.
 */
import { describeDeepLRequest } from "../../../shared/ai/deepl-request";
import { messageOf } from "../../../shared/error-message";
import { isPlainObject } from "../../../shared/json/values";
import { normalizeLanguageCode } from "../../note/locale/languages";
import { outsideUrl } from "../../platform/outside";
import type { ReadApiKey } from "../../records/ai/providers";
import {
  PRIVATE_TRANSLATION_REFUSAL,
  type TranslationRequest,
  type TranslationResult,
  type Translator,
} from "../../records/ai/translation";
import { isAbortError } from "../selected-model/ai-provider-error";
import { expiringMemo, LANGUAGE_LIST_LIFETIMES } from "./expiring-memo";
import { failWithResponse, readJsonBody, type ServiceResponse } from "./http";
import { type LanguageLists, listedCode, requestedLanguages } from "./languages";

const SERVICE = "DeepL";

/**
 * Resolves for refusals by the service too: the translator looks at `ok` itself. `body` is given
 * only for "translate".
 */
export interface DeepLTransport {
  request(request: {
    readonly operation: "languages" | "translate";
    readonly apiKey: string;
    readonly body?: string;
    readonly signal?: AbortSignal | undefined;
  }): Promise<ServiceResponse>;
}

export interface DeepLOptions {
  readonly fetchFn?: typeof fetch;
  readonly readApiKey: ReadApiKey;
  /** Takes the requests where a page may not send them itself. */
  readonly transport?: DeepLTransport | null;
  readonly now?: () => number;
}

/** What DeepL calls some languages, where the usual code says something else. */
const SOURCE_ALIASES = { no: "nb", nn: "nb", fil: "tl" };
/**
 * Serves twice: as preferred variants when there is a list, and as plain replacements when there
 * is none. Without a list "en" becomes "en-US" and is sent as "EN-US".
 */
const TARGET_VARIANTS = { en: "en-US", pt: "pt-PT", zh: "zh-Hans", no: "nb", fil: "tl" };

export class DeepLTranslator implements Translator {
  private readonly transport: DeepLTransport;
  /**
   * Takes the API key as its argument because the request for the list needs one.
   */
  private readonly languageLists: (apiKey: string) => Promise<LanguageLists | null>;

  constructor(private readonly options: DeepLOptions) {
    // Null and undefined both lead to `fetch`, so the result of `desktopDeepLTransport` can be
    // passed in as it is.
    this.transport = options.transport ?? fetchTransport(options.fetchFn ?? ((...args) => fetch(...args)));
    this.languageLists = expiringMemo((apiKey) => this.fetchLanguages(apiKey), LANGUAGE_LIST_LIFETIMES, options.now);
  }

  async translate(request: TranslationRequest): Promise<TranslationResult> {
    // Comes before the languages are asked for, so a private text causes no request at all.
    if (request.private) throw new Error(PRIVATE_TRANSLATION_REFUSAL);
    const apiKey = this.options.readApiKey("deepl");
    if (!apiKey) throw new Error("No DeepL key is set. Open Settings → AI to add one.");
    const languages = requestedLanguages(request);
    const lists = await this.languageLists(apiKey);
    const [source, target] = lists
      ? [
          listedCode(SERVICE, "source", { languages, lists }, { aliases: SOURCE_ALIASES }),
          listedCode(SERVICE, "target", { languages, lists }, { preferredVariants: TARGET_VARIANTS }),
        ]
      : [unlistedSource(languages.source), unlistedTarget(languages.target)];

    // Both codes go out in upper case, whichever way they were found. The sentence around the text
    // is sent as context, and an empty one is left out.
    const body = new URLSearchParams({
      text: request.text,
      source_lang: source.toUpperCase(),
      target_lang: target.toUpperCase(),
      ...(request.sentence && { context: request.sentence }),
    }).toString();
    const { signal } = request;
    const response = await this.transport
      .request({ operation: "translate", apiKey, body, signal })
      .catch((error: unknown) => {
        // The signal is checked besides the error because the desktop transport rejects with the
        // signal's reason, which can be any value.
        if (signal?.aborted || isAbortError(error)) throw error;
        throw new Error(`DeepL translation network error: ${messageOf(error)}`);
      });
    if (!response.ok) await failWithResponse(response, SERVICE, { languages, secret: apiKey });
    const { translations } = (await readJsonBody(response, SERVICE)) as { translations?: { text?: unknown }[] };
    const text = translations?.[0]?.text;
    const translation = typeof text === "string" ? text.trim() : "";
    if (translation === "") throw new Error("DeepL returned an unexpected response.");
    return { translation, from: languages.source, to: languages.target };
  }

  private async fetchLanguages(apiKey: string): Promise<LanguageLists> {
    const response = await this.transport.request({ operation: "languages", apiKey });
    if (!response.ok) await failWithResponse(response, SERVICE, { secret: apiKey });
    const entries: unknown = await readJsonBody(response, SERVICE);
    if (!Array.isArray(entries)) throw new Error("DeepL returned invalid language capabilities.");
    // Takes the entries whose flag is exactly `true` and whose code can be normalized. An entry
    // for "en-US" with only `usable_as_target` set ends up in the target list alone.
    const usable = (name: string) =>
      entries.flatMap((entry) => {
        const code = isPlainObject(entry) && entry[name] === true ? normalizeLanguageCode(entry["lang"]) : null;
        return code ?? [];
      });
    const lists = { source: usable("usable_as_source"), target: usable("usable_as_target") };
    // One empty direction is enough to refuse the whole answer, since a translation needs a code
    // from each list.
    if (lists.source.length === 0 || lists.target.length === 0) {
      throw new Error("DeepL returned empty language capabilities.");
    }
    return lists;
  }
}

// Without a list the service itself decides; these are the forms that it usually takes.

function unlistedSource(code: string): string {
  // Region and script are cut off before the lookup: "pt-BR" becomes "pt", and "nn-NO" becomes
  // "nn" and then "nb". A malformed code makes `Intl.Locale` throw.
  const language = new Intl.Locale(code).language;
  return (SOURCE_ALIASES as Readonly<Record<string, string>>)[language] ?? language;
}

function unlistedTarget(code: string): string {
  // Looks up the whole code, unlike the source: "pt" becomes "pt-PT", but "pt-BR" has no entry and
  // keeps its region.
  return (TARGET_VARIANTS as Readonly<Record<string, string>>)[code] ?? code;
}

function fetchTransport(fetchFn: typeof fetch): DeepLTransport {
  return {
    // The signal is split off because it belongs to the `fetch` call and not to the description of
    // the request.
    request({ signal, ...request }) {
      const { url, init } = describeDeepLRequest(request);
      // These fields stand after `init` and so win over it: redirects fail whatever the
      // description says.
      return fetchFn(outsideUrl(url), { ...init, redirect: "error", signal: signal ?? null });
    },
  };
}

/** Lets the desktop's host ask, since DeepL answers no page of a browser. Null elsewhere. */
export function desktopDeepLTransport(): DeepLTransport | null {
  // Looked up when the function is called, so the bridge has to be in place by then.
  const bridge = globalThis.quimbelNative?.deepl;
  if (!bridge) return null;
  return {
    async request({ signal, ...request }) {
      // A signal that is already aborted fires no further event, so without this check the
      // listener below would never run and the request would still go out.
      signal?.throwIfAborted();
      // Rejects on an abort and otherwise stays pending for good, which leaves the outcome of the
      // race to the bridge.
      const stopped = new Promise<never>((_resolve, reject) => {
        signal?.addEventListener("abort", () => reject(signal.reason), { once: true });
      });
      // The bridge is given no signal, so an abort ends the waiting on this side only.
      return Promise.race([bridge.request(request), stopped]);
    },
  };
}
