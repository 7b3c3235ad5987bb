/*
 * Translates a text through the REST interface of Azure Translator. `translate` turns down private
 * requests and a missing key before anything is sent, fits the two languages to the service's
 * list, posts the text and takes the first translation from the answer. The list comes from
 * `fetchLanguages` by way of a memo kept per instance; when the memo yields null, the requested
 * codes are sent as they are.
 */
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
import { failWithResponse, readJsonBody } from "./http";
import { type LanguageLists, listedCode, requestedLanguages } from "./languages";

const SERVICE = "Azure Translator";
const ORIGIN = "https://api.cognitive.microsofttranslator.com";

export interface AzureOptions {
  readonly fetchFn?: typeof fetch;
  readonly readApiKey: ReadApiKey;
  readonly readRegion?: () => string;
  readonly now?: () => number;
}

export class AzureTranslator implements Translator {
  private readonly fetchFn: typeof fetch;
  /**
   * The argument is a constant key for the memo: the list is fetched without an API key, so one
   * entry serves all calls.
   */
  private readonly languageLists: (name: "azure") => Promise<LanguageLists | null>;

  constructor(private readonly options: AzureOptions) {
    // The arrow function matters: the global `fetch` called as a method of this object would get
    // the wrong `this`, which browsers reject.
    this.fetchFn = options.fetchFn ?? ((...args) => fetch(...args));
    this.languageLists = expiringMemo(() => this.fetchLanguages(), LANGUAGE_LIST_LIFETIMES, options.now);
  }

  async translate(request: TranslationRequest): Promise<TranslationResult> {
    // Has to stay first, so that a private text causes no request, not even the one for the
    // languages.
    if (request.private) throw new Error(PRIVATE_TRANSLATION_REFUSAL);
    const apiKey = this.options.readApiKey("azure");
    if (!apiKey) throw new Error("No Azure Translator key is set. Open Settings → AI to add one.");
    const languages = requestedLanguages(request);
    const lists = await this.languageLists("azure");
    const source = lists ? listedCode(SERVICE, "source", { languages, lists }) : languages.source;
    const target = lists ? listedCode(SERVICE, "target", { languages, lists }) : languages.target;

    const query = new URLSearchParams({ "api-version": "3.0", from: source, to: target });
    // A region that is missing or blank after trimming leaves the header out altogether.
    const region = this.options.readRegion?.().trim();
    const { signal } = request;
    // A redirect makes the request fail instead of being followed, so the key and the text go to
    // no other address.
    const response = await this.fetchFn(outsideUrl(`${ORIGIN}/translate?${query}`), {
      method: "POST",
      headers: {
        "Ocp-Apim-Subscription-Key": apiKey,
        "Content-Type": "application/json",
        ...(region && { "Ocp-Apim-Subscription-Region": region }),
      },
      body: JSON.stringify([{ Text: request.text }]),
      redirect: "error",
      signal: signal ?? null,
    }).catch((error: unknown) => {
      // An abort passes through unchanged, so callers can tell it from a lost connection. The
      // signal is looked at too because an abort with a reason of its own need not reject with an
      // `AbortError`.
      if (signal?.aborted || isAbortError(error)) throw error;
      throw new Error(`Azure Translator network error: ${messageOf(error)}`);
    });
    // Has to end in an error, since the lines below read the body as a success.
    if (!response.ok) await failWithResponse(response, SERVICE, { languages, secret: apiKey });
    // The answer holds one entry for each text sent, and only one was sent. A missing, non-string
    // or blank text ends in the same error.
    const [first] = (await readJsonBody(response, SERVICE)) as { translations?: { text?: unknown }[] }[];
    const text = first?.translations?.[0]?.text;
    const translation = typeof text === "string" ? text.trim() : "";
    if (translation === "") throw new Error("Azure Translator returned an unexpected response.");
    // Reports the languages as requested, not the codes that were matched for the service.
    return { translation, from: languages.source, to: languages.target };
  }

  private async fetchLanguages(): Promise<LanguageLists> {
    const url = `${ORIGIN}/languages?api-version=3.0&scope=translation`;
    const response = await this.fetchFn(outsideUrl(url), { headers: { "Accept-Language": "en" } });
    if (!response.ok) await failWithResponse(response, SERVICE);
    const { translation } = (await readJsonBody(response, SERVICE)) as { translation?: unknown };
    if (!isPlainObject(translation)) throw new Error("Azure Translator returned invalid language capabilities.");
    // Codes that can't be normalized are dropped, as `flatMap` turns their empty array into
    // nothing. The one list serves both directions.
    const codes = Object.keys(translation).flatMap((code) => normalizeLanguageCode(code) ?? []);
    if (codes.length === 0) throw new Error("Azure Translator returned empty language capabilities.");
    return { source: codes, target: codes };
  }
}
