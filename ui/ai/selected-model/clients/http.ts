import { messageOf } from "../../../../shared/error-message";
import { isPlainObject } from "../../../../shared/json/values";
import { outsideUrl } from "../../../platform/outside";
import type { ModelRequest } from "../../../records/ai/chat";
import { AiProviderError, isAbortError, kindOfStatus } from "../ai-provider-error";

/** What the clients get: everything but the provider, which is theirs. */
export type ClientRequest = Omit<ModelRequest, "provider">;

export interface JsonPost {
  readonly provider: string;
  readonly url: string;
  /** The key among them. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: object;
  readonly apiKey: string;
  readonly signal: AbortSignal | undefined;
}

/** Sends a request to a provider. Whatever isn't a successful answer fails. */
export async function postJson({ provider, url, headers, body, apiKey, signal }: JsonPost): Promise<Response> {
  let response: Response;
  try {
    response = await fetch(outsideUrl(url), {
      method: "POST",
      headers: { "content-type": "application/json", ...headers },
      body: JSON.stringify(body),
      // The key would go along to wherever the redirect leads.
      redirect: "error",
      signal: signal ?? null,
    });
  } catch (error) {
    throw networkFailure(error, provider, signal);
  }
  return response.ok ? response : readErrorResponse(response, provider, apiKey);
}

/** The failure of a connection as its caller gets it; being cancelled stays what it is. */
export function networkFailure(cause: unknown, provider: string, signal: AbortSignal | undefined): unknown {
  if (signal?.aborted || isAbortError(cause)) return cause;
  return new AiProviderError(`Network error: ${messageOf(cause)}`, { provider, kind: "network", cause });
}

/** Fails with what a provider said about a request that it refused. `secret` never stands in the message. */
export async function readErrorResponse(response: Response, provider: string, secret = ""): Promise<never> {
  const text = await response.text().catch(() => "");
  const said = errorMessage(text) || response.statusText;
  const message = secret === "" ? said : said.replaceAll(secret, "…");
  const { status } = response;
  throw new AiProviderError(`API error ${status}: ${message}`, { provider, status, kind: kindOfStatus(status) });
}

function errorMessage(text: string): string {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    // The page of a server in between says less than its status.
    return text.trimStart().startsWith("<") ? "" : text;
  }
  // Some answer with a list of one.
  const first = Array.isArray(body) ? body[0] : body;
  const error = isPlainObject(first) ? first["error"] : undefined;
  const message = (isPlainObject(error) ? error["message"] : undefined) ?? error ?? text;
  return typeof message === "string" ? message : JSON.stringify(message);
}

/** The whole body of an answer that isn't streamed. `maker` is the provider's name in the sentence of a failure. */
export async function readWholeAnswer(
  response: Response,
  { provider, maker, signal }: { provider: string; maker: string; signal: AbortSignal | undefined },
): Promise<Readonly<Record<string, unknown>>> {
  const text = await response.text().catch((error: unknown) => {
    throw networkFailure(error, provider, signal);
  });
  try {
    const body: unknown = JSON.parse(text);
    return isPlainObject(body) ? body : {};
  } catch (cause) {
    throw new AiProviderError(`Invalid ${maker} response: ${messageOf(cause)}`, { provider, cause });
  }
}
