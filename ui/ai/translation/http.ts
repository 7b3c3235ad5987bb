/*
 * Turns answers of translation services into values or errors, whoever fetched them.
 * `readJsonBody` takes answers that succeeded and `failWithResponse` those that were refused. Both
 * get the body through `bodyOf` and `parsed`, so a body that can't be read or isn't JSON ends in
 * an ordinary error of the service.
 */
import { isPlainObject } from "../../../shared/json/values";

/** An answer of a translation service, from the browser's client or another one. */
export interface ServiceResponse {
  readonly ok: boolean;
  readonly status: number;
  readonly statusText: string;
  /** The body, where the client has read it already. */
  readonly data?: unknown;
  text?(): Promise<string>;
}

export type Side = "source" | "target";
export interface LanguagePair {
  readonly source: string;
  readonly target: string;
}

export function unsupportedLanguage(service: string, side: Side, code: string): Error {
  return new Error(`${service} does not support "${code}" as a ${side} language.`);
}

/** The body of a successful answer. */
export async function readJsonBody(response: ServiceResponse, service: string): Promise<object> {
  // A failed read counts as null and ends in the same error as a body that isn't JSON. An array
  // passes, being an object.
  const body = parsed(await bodyOf(response).catch(() => null));
  if (typeof body !== "object" || body === null) throw new Error(`${service} returned an unexpected response.`);
  return body;
}

/** Fails with what a service said about a request that it refused. `secret` never stands in the message. */
export async function failWithResponse(
  response: ServiceResponse,
  service: string,
  { languages, secret = "" }: { readonly languages?: LanguagePair; readonly secret?: string } = {},
): Promise<never> {
  const { status, statusText } = response;
  const said = refusalMessage(await bodyOf(response).catch(() => ""));
  const message = secret === "" ? said : said.replaceAll(secret, "…");
  if (status === 400 && languages) {
    for (const side of ["source", "target"] as const) {
      // For "source" this matches "Value for 'source_lang' not supported.", as long as no full
      // stop comes in between.
      const refused = new RegExp(`${side}[_\\s]*lang(?:uage)?[^.]*not supported`, "i");
      if (refused.test(message)) throw unsupportedLanguage(service, side, languages[side]);
    }
  }
  throw new Error(`${service} translation failed (${status}): ${message || statusText}`);
}

function refusalMessage(body: unknown): string {
  const value = parsed(body);
  const { message, error } = isPlainObject(value) ? value : {};
  // The first that isn't empty wins, so {"error":{"code":1}} is reported as {"code":1}.
  const said = [message, isPlainObject(error) ? error["message"] : undefined, error].find((one) => Boolean(one));
  if (said === undefined) return typeof body === "string" ? body : JSON.stringify(body ?? "");
  return typeof said === "string" ? said : JSON.stringify(said);
}

async function bodyOf(response: ServiceResponse): Promise<unknown> {
  // An own `data` counts even when it is empty, and `text` isn't called then.
  return Object.hasOwn(response, "data") ? response.data : await response.text?.();
}

function parsed(body: unknown): unknown {
  if (typeof body !== "string") return body;
  try {
    const value: unknown = JSON.parse(body);
    // JSON inside a JSON string is parsed once more.
    return typeof value === "string" ? JSON.parse(value) : value;
  } catch {
    return null;
  }
}
