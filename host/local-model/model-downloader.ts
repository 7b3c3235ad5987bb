/*
 * Downloads one file of known size into a part file, resuming from the bytes already there.
 * `download` takes the offset from the part file's size, `open` follows redirects through `send`,
 * `startOf` decides where the answer's bytes belong, and `receive` appends them. Host and
 * addresses are checked anew for each redirect, before a connection is made. A failure leaves the
 * part file in place, and its length is all that the next try needs to go on.
 */
import { isAllowedDownloadHost } from "../../shared/ai/local/manifest";
import { messageOf } from "../../shared/error-message";
import { isBlockedNetworkAddress } from "../native-fetch/blocked-address";
import { checkedUrl } from "../native-fetch/native-fetch";
import {
  defaultRequest,
  defaultResolveHost,
  lookupHostname,
  type PinnedRequest,
  type PinnedResponse,
  type ResolvedAddress,
  type ResolveHost,
} from "../native-fetch/pinned-request";
import { headerValue } from "../native-fetch/response";
import { DownloadError } from "./local-model-download-error";
import type { ModelFileWriter, ModelFs } from "./local-model-fs-types";

export interface DownloadRequest {
  readonly url: string;
  /** Holds what has arrived, also between two downloads. */
  readonly partPath: string;
  /**
   * The exact length in bytes. It decides whether the file is complete, caps what is written and
   * must equal the total in a range answer.
   */
  readonly expectedSize: number;
  readonly signal: AbortSignal;
  /** Told how much of the file is there. */
  onProgress(bytes: number): void;
}

export interface ModelDownloaderPorts {
  readonly fs: Pick<ModelFs, "stat" | "openAppend">;
  readonly resolveHost?: ResolveHost;
  readonly request?: PinnedRequest;
  readonly userAgent?: () => string;
}

/**
 * Five redirects are followed; the sixth ends the download.
 */
const REDIRECT_LIMIT = 5;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/**
 * Brings one file from the public model host to the disk, and goes on where an earlier try stopped. Each try begins at
 * the file's own address: the ones that it redirects to expire.
 */
export class ModelDownloader {
  private readonly fs: ModelDownloaderPorts["fs"];
  private readonly resolveHost: ResolveHost;
  private readonly request: PinnedRequest;
  private readonly userAgent: (() => string) | undefined;

  constructor({ fs, resolveHost, request, userAgent }: ModelDownloaderPorts) {
    this.fs = fs;
    this.resolveHost = resolveHost ?? defaultResolveHost;
    this.request = request ?? defaultRequest;
    this.userAgent = userAgent;
  }

  /** Settles once the whole file is there; fails with a `DownloadError`, and what has arrived stays. */
  async download(request: DownloadRequest): Promise<number> {
    const { partPath, expectedSize, signal } = request;
    // A file that doesn't exist counts as zero bytes.
    const present = (await this.fs.stat(partPath))?.size ?? 0;
    // Only the length is compared here, and no request is made.
    if (present === expectedSize) return present;
    // A part file that is too long can't be a beginning of this file, so the download starts over
    // and `receive` empties it.
    const offset = present > expectedSize ? 0 : present;
    const response = await this.open(checkedUrl(request.url), offset, signal);
    try {
      // The `await` matters: without it `finally` would discard the response while its body was
      // still being read. `startOf` also runs inside the `try`, so a refused range releases the
      // response too.
      return await this.receive(response, startOf(response, offset, expectedSize), request);
    } finally {
      response.discard();
    }
  }

  private async open(start: URL, offset: number, signal: AbortSignal): Promise<PinnedResponse> {
    let url = start;
    for (let redirects = 0; ; redirects++) {
      const response = await this.send(url, offset, signal);
      const { statusCode: status } = response;
      const location = headerValue(response.headers, "location");
      // A redirect without a location is no redirect to follow; it falls through to `failureOf`
      // and ends as an HTTP error.
      if (REDIRECTS.has(status) && location !== "") {
        response.discard();
        if (redirects >= REDIRECT_LIMIT) throw new DownloadError("redirect-blocked", "Too many redirects.");
        // A relative location is resolved against the address that sent it, not against the first
        // one.
        url = redirectTarget(location, url);
        continue;
      }
      const failure = failureOf(status, { offset, isRedirected: redirects > 0 });
      if (!failure) return response;
      response.discard();
      throw failure;
    }
  }

  private async send(url: URL, offset: number, signal: AbortSignal): Promise<PinnedResponse> {
    throwIfCancelled(signal);
    // Checked for the first address as well as for each redirect, since both come through here.
    if (!isAllowedDownloadHost(url.hostname)) {
      throw new DownloadError("redirect-blocked", "The download redirected to a host that is not allowed.");
    }
    const userAgent = this.userAgent?.();
    let failure: unknown;
    // The addresses are tried in turn until one answers. If none does, the error of the last one
    // is reported.
    for (const address of await this.publicAddresses(url)) {
      try {
        // Without `await` a failed request would slip past this `catch`, and the next address
        // would not be tried.
        return await this.request(url, {
          address,
          accept: "application/octet-stream, */*",
          ...(userAgent && { userAgent }),
          ...(offset > 0 && { headers: { Range: `bytes=${offset}-` } }),
          signal,
        });
      } catch (error) {
        // Cancelling makes the request fail too. It must not be taken for a bad address and lead
        // to another attempt.
        throwIfCancelled(signal);
        failure = error;
      }
    }
    throw new DownloadError("network", `The download connection failed: ${messageOf(failure)}`);
  }

  private async publicAddresses(url: URL): Promise<readonly ResolvedAddress[]> {
    const addresses = await this.resolveHost(lookupHostname(url)).catch((error: unknown) => {
      throw new DownloadError("network", `The download host could not be resolved: ${messageOf(error)}`);
    });
    if (addresses.length === 0) throw new DownloadError("network", "The download host could not be resolved.");
    // A single blocked address refuses the whole host instead of being skipped. The request is
    // then given an address from this checked list.
    if (addresses.some(({ address }) => isBlockedNetworkAddress(address))) {
      throw new DownloadError("redirect-blocked", "The download host resolved to a blocked address.");
    }
    return addresses;
  }

  private async receive(response: PinnedResponse, start: number, request: DownloadRequest): Promise<number> {
    const { partPath, expectedSize, signal, onProgress } = request;
    // Starting at 0 empties the file. That covers a server which ignores the range and sends
    // everything: the old bytes go before the new ones come.
    const file = await this.fs.openAppend(partPath, { truncate: start === 0 }).catch((error: unknown) => {
      throw new DownloadError("storage", `The download file could not be opened: ${messageOf(error)}`);
    });
    let total = start;
    try {
      for await (const chunk of response.body) {
        throwIfCancelled(signal);
        const bytes = typeof chunk === "string" ? new TextEncoder().encode(chunk) : chunk;
        // Checked before writing, so the file doesn't grow past the expected size. With 10 bytes
        // expected and 10 written, an eleventh raises the error and the 10 stay.
        if (total + bytes.byteLength > expectedSize) {
          throw new DownloadError("size-exceeded", "The download is larger than the expected size.");
        }
        await write(file, bytes);
        total += bytes.byteLength;
        // Told after the write, and counted from the start of the file: resuming at 4, the first
        // single byte reports 5.
        onProgress(total);
      }
    } catch (error) {
      // Errors that already have a code pass unchanged, such as a full disk from `write`. What
      // remains came from the connection, or from cancelling it, so the signal is asked first.
      if (error instanceof DownloadError) throw error;
      throwIfCancelled(signal);
      throw new DownloadError("network", `The download was interrupted: ${messageOf(error)}`);
    } finally {
      await file.close().catch(() => {});
    }
    // A body can end early without an error. The bytes stay, and the next try asks for the rest.
    if (total !== expectedSize) {
      throw new DownloadError("incomplete", "The download ended before the whole file arrived.");
    }
    return total;
  }
}

/** Where in the file the answer begins. */
function startOf({ statusCode, headers }: PinnedResponse, offset: number, expectedSize: number): number {
  // A 200 carries the whole file even when a range was asked for, so its bytes belong at 0.
  if (statusCode === 200) {
    // A missing length reads as 0 and passes; `receive` still counts the bytes.
    if (Number(headerValue(headers, "content-length")) > expectedSize) {
      throw new DownloadError("size-exceeded", "The server announced a larger file than expected.");
    }
    return 0;
  }
  // With offset 4 and size 10, `bytes 4-9/10` fits. A header that doesn't match, such as one with
  // `*` for the total, leaves both values undefined. They become NaN, which equals nothing, so it
  // is refused.
  const [, start, total] = /^bytes (\d+)-\d+\/(\d+)$/.exec(headerValue(headers, "content-range").trim()) ?? [];
  if (Number(start) !== offset || Number(total) !== expectedSize) {
    throw new DownloadError("bad-range", "The server answered with an unexpected byte range.");
  }
  return offset;
}

/**
 * Gives null when the body can be used. A 206 counts only if a range was asked for, which is when
 * the offset is above 0.
 */
function failureOf(
  status: number,
  { offset, isRedirected }: { readonly offset: number; readonly isRedirected: boolean },
): DownloadError | null {
  if (status === 200 || (status === 206 && offset > 0)) return null;
  if (status === 206) {
    return new DownloadError("bad-range", "The server sent a partial response to a full request.");
  }
  if (status === 416 && offset > 0) {
    return new DownloadError("bad-range", "The partial file does not match the server.");
  }
  // An address that was redirected to has expired; the next try gets a fresh one.
  const retryable = status === 408 || status === 429 || status >= 500 || (status === 403 && isRedirected);
  return new DownloadError("http-error", `The download server answered HTTP ${status}.`, { status, retryable });
}

function redirectTarget(location: string, from: URL): URL {
  try {
    return checkedUrl(location, from);
  } catch {
    throw new DownloadError("redirect-blocked", "The download redirected to an unsafe URL.");
  }
}

/**
 * Gives disk errors their own code here, because `receive` would otherwise report them as an
 * interrupted connection.
 */
async function write(file: ModelFileWriter, bytes: Uint8Array): Promise<void> {
  try {
    await file.write(bytes);
  } catch (error) {
    throw new DownloadError("storage", `The download file could not be written: ${messageOf(error)}`);
  }
}

function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new DownloadError("cancelled", "Cancelled.");
}
