/*
 * Fetches a resource over HTTPS within limits on its type, its size and the total time.
 * `fetchBytes` checks the request and sets one deadline; `follow` then goes from redirect to
 * redirect, and for each hop `send` looks the host up, has its addresses tested and connects to
 * one of them. The answer that is no redirect goes to `receive`, which judges the headers before
 * it reads the body. Whoever drops a response without reading it must discard it, as its
 * connection would otherwise stay open.
 */
import { isBlockedNetworkAddress } from "./blocked-address";
import {
  defaultRequest,
  defaultResolveHost,
  lookupHostname,
  type PinnedRequest,
  type PinnedResponse,
  type ResolvedAddress,
  type ResolveHost,
} from "./pinned-request";
import { contentTypeMatches, headerValue, mediaType, readBody } from "./response";

export interface FetchOptions {
  /** Content types, such as "text/html" or "image/*". */
  readonly accept: string | readonly string[];
  readonly maxBytes: number;
  /** For everything together, redirects included. */
  readonly timeoutMs: number;
}

export interface FetchResult {
  readonly bytes: Uint8Array;
  /** Without parameters. */
  readonly contentType: string;
  /** Where the answer came from in the end. */
  readonly finalUrl: string;
}

export interface NativeFetchPorts {
  readonly resolveHost?: ResolveHost;
  readonly request?: PinnedRequest;
  readonly redirectLimit?: number;
}

const DEFAULT_REDIRECT_LIMIT = 5;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
export const USER_AGENT = "Mozilla/5.0 (compatible; Quimbel)";

/**
 * Fetches from the public web alone. Each address is looked up, tested and then held for the connection, redirects
 * included, so no name can lead to this machine or the network around it.
 */
export class NativeFetch {
  private readonly resolveHost: ResolveHost;
  private readonly request: PinnedRequest;
  private readonly redirectLimit: number;

  constructor(ports: NativeFetchPorts = {}) {
    this.resolveHost = ports.resolveHost ?? defaultResolveHost;
    this.request = ports.request ?? defaultRequest;
    this.redirectLimit = ports.redirectLimit ?? DEFAULT_REDIRECT_LIMIT;
  }

  async fetchBytes(address: string | URL, options: FetchOptions): Promise<FetchResult> {
    const url = checkedUrl(address);
    validateOptions(options);
    const deadline = new AbortController();
    const timer = setTimeout(
      () => deadline.abort(new Error(`${url.hostname} took too long to answer.`)),
      options.timeoutMs,
    );
    try {
      // The lookup of a name isn't given the signal, so aborting alone wouldn't end a wait for it.
      // The race does, and it also takes up a later failure of `follow`, which then isn't reported
      // as unhandled.
      return await Promise.race([this.follow(url, options, deadline.signal), rejectedBy(deadline.signal)]);
    } catch (error) {
      // What an aborted connection says of itself tells nobody that time was up.
      throw deadline.signal.aborted ? deadline.signal.reason : error;
    } finally {
      // A timer left running would keep the process alive until the time is up.
      clearTimeout(timer);
    }
  }

  private async follow(start: URL, options: FetchOptions, signal: AbortSignal): Promise<FetchResult> {
    let url = start;
    // Ends only by returning or throwing. `redirects` counts those already followed: with a limit
    // of 5, the sixth request is still sent, and the fetch fails if that one is redirected too.
    for (let redirects = 0; ; redirects++) {
      const response = await this.send(url, [options.accept].flat().join(", "), signal);
      const location = headerValue(response.headers, "location");
      // A redirect status without a target goes on to `receive`, which refuses it like other
      // answers outside 200 to 299.
      if (!REDIRECTS.has(response.statusCode) || location === "") return receive(url, response, options, signal);
      response.discard();
      if (redirects >= this.redirectLimit) throw new Error(`${start.hostname} redirects too often.`);
      // The target gets the same checks as the first URL, so a redirect can't lead to plain HTTP.
      // Its host is looked up and tested in the next round.
      url = checkedUrl(location, url);
    }
  }

  /** Tries the addresses of a host one after the other until one answers. */
  private async send(url: URL, accept: string, signal: AbortSignal): Promise<PinnedResponse> {
    const addresses = await this.publicAddresses(url);
    let failure: unknown;
    for (const address of addresses) {
      signal.throwIfAborted();
      try {
        // Hands over the very address that was tested. Looking the name up again here could give
        // another one. An HTTP error counts as an answer too, so it ends the search.
        return await this.request(url, {
          address,
          accept,
          userAgent: USER_AGENT,
          headers: { "Accept-Encoding": "identity" },
          signal,
        });
      } catch (error) {
        // Only the last failure is told. It is set whenever the loop runs out, because
        // `publicAddresses` doesn't return an empty list.
        failure = error;
      }
    }
    throw failure;
  }

  private async publicAddresses(url: URL): Promise<readonly ResolvedAddress[]> {
    const hostname = lookupHostname(url);
    const addresses = await this.resolveHost(hostname).catch((cause: unknown) => {
      throw new Error(`${hostname} could not be found.`, { cause });
    });
    if (addresses.length === 0) throw new Error(`${hostname} could not be found.`);
    // One inner address among public ones is no accident.
    if (addresses.some(({ address }) => isBlockedNetworkAddress(address))) {
      throw new Error(`${hostname} is not on the public internet.`);
    }
    return addresses;
  }
}

/**
 * The first refusal that applies is the one told: status, then content type, then encoding. An
 * HTML page with status 404 is thus reported as HTTP 404. All three come before the body is read.
 */
async function receive(
  url: URL,
  response: PinnedResponse,
  { accept, maxBytes }: FetchOptions,
  signal: AbortSignal,
): Promise<FetchResult> {
  const contentType = headerValue(response.headers, "content-type");
  const encoding = headerValue(response.headers, "content-encoding").toLowerCase();
  const refusal =
    response.statusCode < 200 || response.statusCode > 299
      ? `${url.hostname} answered with HTTP ${response.statusCode}.`
      : !contentTypeMatches(contentType, accept)
        ? `${url.hostname} sent ${mediaType(contentType) || "something unnamed"}, which is not what was asked for.`
        : encoding !== "" && encoding !== "identity"
          ? `${url.hostname} sent its answer compressed, which was not asked for.`
          : null;
  if (refusal) {
    response.discard();
    throw new Error(refusal);
  }
  const bytes = await readBody(response, maxBytes, signal);
  return { bytes, contentType: mediaType(contentType), finalUrl: url.href };
}

/**
 * Listens for the event alone and would wait forever on a signal that was aborted earlier. The
 * caller therefore has to call it before the timer can fire.
 */
function rejectedBy(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
  });
}

/** A copy of the URL, or an error that says why it isn't fetched. A redirect may name its target relative to `base`. */
export function checkedUrl(input: string | URL, base?: URL): URL {
  let url: URL;
  try {
    url = new URL(input, base);
  } catch {
    throw new Error("Native fetch requires a valid HTTPS URL.");
  }
  if (url.protocol !== "https:") throw new Error("Native fetch permits HTTPS URLs only.");
  if (url.username !== "" || url.password !== "") throw new Error("Native fetch does not permit URL credentials.");
  return url;
}

export function validateOptions({ accept, maxBytes, timeoutMs }: FetchOptions): void {
  const types: readonly unknown[] = [accept].flat();
  // The length needs its own test, since `every` is true for an empty list.
  if (types.length === 0 || !types.every((type) => typeof type === "string" && type.trim() !== "")) {
    throw new TypeError("Native fetch requires at least one accepted content type.");
  }
  for (const [name, value] of Object.entries({ maxBytes, timeoutMs })) {
    // Refuses fractions, NaN and Infinity along with zero and negative numbers, so no limit can be
    // switched off by an odd value.
    if (!Number.isSafeInteger(value) || value < 1) {
      throw new TypeError(`Native fetch ${name} must be a positive safe integer.`);
    }
  }
}
