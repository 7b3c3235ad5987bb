import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { ProviderError } from "./provider-error";

const ANSWER_MS = 30_000;
const MAX_ANSWER_BYTES = 10 * 1024 * 1024;
/** Of one reading. Providers that never end are left in the end. */
const MAX_REQUESTS = 300;
const MAX_READING_BYTES = 128 * 1024 * 1024;

/** Fetches an answer that neither takes forever nor fills the memory. */
export async function fetchBounded(
  address: string | URL,
  init: RequestInit = {},
): Promise<{ readonly response: Response; readonly bytes: Uint8Array<ArrayBuffer> }> {
  const late = AbortSignal.timeout(ANSWER_MS);
  const signal = init.signal ? AbortSignal.any([init.signal, late]) : late;
  // A token must not be carried on to wherever an answer leads.
  const response = await fetch(address, { ...init, signal, redirect: "error" });
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    length += part.length;
    if (length > MAX_ANSWER_BYTES) throw new ProviderError("provider-answer-invalid");
    parts.push(part);
  }
  return { response, bytes: new Uint8Array(Buffer.concat(parts)) };
}

export interface ProviderRequestOptions {
  /** Below it lies everything that may be asked for. Whatever else an answer names gets no token. */
  readonly apiAddress: string;
  readonly signal: AbortSignal;
  /** A token that is still good, or a new one in place of one that was refused. */
  accessToken(refused?: string): Promise<string>;
}

/** The requests of one reading of a provider's calendars. */
export class ProviderRequests {
  private readonly asked = new Set<string>();
  private length = 0;

  constructor(private readonly options: ProviderRequestOptions) {}

  get apiAddress(): string {
    return this.options.apiAddress;
  }

  /** Asks for an address that an answer may have named. */
  async get(address: string, headers: Readonly<Record<string, string>> = {}): Promise<PlainObject> {
    if (!address.startsWith(`${this.apiAddress}/`) || this.asked.has(address)) {
      throw new ProviderError("provider-answer-invalid");
    }
    this.asked.add(address);
    if (this.asked.size > MAX_REQUESTS || this.length > MAX_READING_BYTES)
      throw new ProviderError("calendar-too-large");
    const token = await this.options.accessToken();
    const first = await this.send(address, headers, token);
    const answer =
      first.response.status === 401 ? await this.send(address, headers, await this.options.accessToken(token)) : first;
    this.length += answer.bytes.length;
    if (!answer.response.ok) throw errorOf(answer.response, answer.bytes);
    const value = parse(answer.bytes);
    if (isPlainObject(value)) return value;
    throw new ProviderError("provider-answer-invalid");
  }

  private async send(address: string, headers: Readonly<Record<string, string>>, token: string) {
    const { signal } = this.options;
    const init = { signal, headers: { ...headers, Accept: "application/json", Authorization: `Bearer ${token}` } };
    return fetchBounded(address, init).catch((cause: unknown) => {
      signal.throwIfAborted();
      throw cause instanceof ProviderError ? cause : new ProviderError("provider-unavailable", null, { cause });
    });
  }
}

function errorOf(response: Response, bytes: Uint8Array): ProviderError {
  const { status } = response;
  const seconds = Number(response.headers.get("Retry-After") ?? Number.NaN);
  const retryAfterMs = seconds > 0 ? Math.min(seconds, 24 * 3600) * 1000 : null;
  if (status === 410) return new ProviderError("cursor-gone");
  if (status === 401) return new ProviderError("reauthorization-required");
  // One provider says so with a status that also means something else.
  const isTooOften = status === 403 && /rateLimitExceeded|quotaExceeded/i.test(Buffer.from(bytes).toString("latin1"));
  if (status === 429 || isTooOften) return new ProviderError("provider-rate-limited", retryAfterMs);
  if (status === 403 || status === 404) return new ProviderError("calendar_access_removed");
  return new ProviderError(status >= 500 ? "provider-unavailable" : "provider-answer-invalid", retryAfterMs);
}

function parse(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(Buffer.from(bytes).toString("utf8"));
  } catch {
    return undefined;
  }
}
