/*
 * Fetches the player data of a video and the caption tracks, and returns both as text with status,
 * headers and address. The player request is a POST whose deadline, redirects, content type and
 * size are checked here. A track goes through `fetchBytes`, which is given its limits, while its
 * address is checked before and after. A configured origin is passed on for the player request and
 * also widens the hosts from which tracks are accepted.
 */
import type { CaptionResponse } from "../../shared/bridge/native-fetch";
import { outsideAddress } from "../../shared/stand-in";
import { createYouTubePlayerRequest, VIDEO_PLATFORM_ORIGIN } from "../../shared/transcript-sources/player-request";
import type { NativeFetch } from "./native-fetch";
import type { CaptionClient } from "./native-fetch-ipc";
import { proxiedFetch } from "./proxied-fetch";
import { mediaType } from "./response";

const MAX_PLAYER_BYTES = 2 * 1024 * 1024;
const MAX_CAPTION_BYTES = 8 * 1024 * 1024;
const PATIENCE_MS = 15_000;
/**
 * Compared with the result of `mediaType`, so entries must be lower-case and without parameters.
 */
const ACCEPTED = ["application/json", "text/plain"];

export interface CaptionSettings {
  /** Where the platform's answers come from, if not from the platform itself. */
  readonly origin?: string;
  /** The platform's public key, where a distribution has one. */
  readonly key?: string;
}

/** Captions are asked for at QUIMBEL_CAPTIONS_ORIGIN (`https://host`), with the key QUIMBEL_CAPTIONS_KEY. */
export function readCaptionSettings(env: NodeJS.ProcessEnv): CaptionSettings {
  const { QUIMBEL_CAPTIONS_ORIGIN: origin, QUIMBEL_CAPTIONS_KEY: key } = env;
  const isOrigin = origin !== undefined && /^https:\/\/[a-z0-9.-]+$/.test(origin) && URL.canParse(origin);
  if (origin && !isOrigin) console.error("QUIMBEL_CAPTIONS_ORIGIN is ignored: it must be https://<host>.");
  // Spreading `false` or `undefined` adds nothing, so a missing setting is an absent field.
  return { ...(isOrigin && { origin }), ...(key && { key }) };
}

export interface YouTubeClientPorts extends CaptionSettings {
  readonly nativeFetch: Pick<NativeFetch, "fetchBytes">;
  readonly fetch?: typeof proxiedFetch;
  /** The local server that stands in for the web. */
  readonly standIn?: string | null;
}

/** Fetches what belongs to a video's captions, and nothing else. */
export class YouTubeNativeClient implements CaptionClient {
  constructor(private readonly ports: YouTubeClientPorts) {}

  async fetchPlayer(videoId: string): Promise<CaptionResponse> {
    const { url, params, headers, data } = createYouTubePlayerRequest(videoId, this.ports.key, this.ports.origin);
    const address = new URL(url);
    // `set` encodes the values: a key "k&1" is sent as "k%261" and can't begin another parameter.
    for (const [name, value] of Object.entries(params)) address.searchParams.set(name, value);
    const deadline = new AbortController();
    // Runs until the body has been read, not just until the headers arrive, because only `finally`
    // clears it.
    const timer = setTimeout(() => deadline.abort(new Error("YouTube player request timed out.")), PATIENCE_MS);
    try {
      const response = await (this.ports.fetch ?? proxiedFetch)(outsideAddress(address, this.ports.standIn ?? null), {
        method: "POST",
        redirect: "manual",
        headers: { ...headers, Accept: "application/json" },
        body: JSON.stringify(data),
        signal: deadline.signal,
      });
      if (response.status >= 300 && response.status < 400) {
        await response.body?.cancel();
        throw new Error("YouTube player request returned an unexpected redirect.");
      }
      // "application/json; charset=utf-8" passes, a missing header doesn't. Error statuses aren't
      // refused here: a 404 with JSON reaches the caller with its status.
      if (!ACCEPTED.includes(mediaType(response.headers.get("content-type") ?? ""))) {
        await response.body?.cancel();
        throw new Error("YouTube player request returned an unexpected content type.");
      }
      // A `Response` that was constructed, as `proxiedFetch` does behind a proxy, has an empty
      // `url`, hence the fallback to the address asked for.
      return {
        data: new TextDecoder().decode(await readWithin(response, MAX_PLAYER_BYTES)),
        status: response.status,
        headers: Object.fromEntries(response.headers),
        url: response.url || address.href,
      };
    } catch (error) {
      // Comes first, so that a timeout is reported as such whatever error the abort caused.
      if (deadline.signal.aborted) throw deadline.signal.reason;
      // All that the platform says of a broken connection is "fetch failed".
      throw error instanceof TypeError ? new Error("There is no connection to it.", { cause: error }) : error;
    } finally {
      clearTimeout(timer);
    }
  }

  async fetchTrack(url: string): Promise<CaptionResponse> {
    const { bytes, contentType, finalUrl } = await this.ports.nativeFetch.fetchBytes(this.checkCaptionUrl(url), {
      accept: ACCEPTED,
      maxBytes: MAX_CAPTION_BYTES,
      timeoutMs: PATIENCE_MS,
    });
    // A redirect may have led away from the captions.
    this.checkCaptionUrl(finalUrl);
    return {
      data: new TextDecoder().decode(bytes),
      status: 200,
      headers: { "content-type": contentType },
      url: finalUrl,
    };
  }

  private checkCaptionUrl(text: string): URL {
    const url = URL.canParse(text) ? new URL(text) : null;
    const host = url?.hostname.toLowerCase() ?? "";
    // Another origin may answer with the platform's own addresses.
    const isKnownHost = [VIDEO_PLATFORM_ORIGIN, this.ports.origin ?? VIDEO_PLATFORM_ORIGIN].some((origin) => {
      const known = new URL(origin).hostname.replace(/^www\./, "");
      return host === known || host.endsWith(`.${known}`);
    });
    // `URL` drops the default port, so an explicit ":443" passes and ":8443" fails.
    const isCaption =
      url?.protocol === "https:" &&
      isKnownHost &&
      url.pathname === "/api/timedtext" &&
      url.port === "" &&
      url.username === "" &&
      url.password === "";
    if (!url || !isCaption) throw new Error("Invalid YouTube caption URL.");
    return url;
  }
}

async function readWithin(response: Response, maxBytes: number): Promise<Uint8Array> {
  const tooLong = () => new Error(`YouTube response exceeds the ${maxBytes}-byte limit.`);
  // Only a shortcut. A missing header counts as 0 and an unreadable one as NaN, neither of which
  // exceeds the limit, so the loop below has to count for itself.
  if (Number(response.headers.get("content-length")) > maxBytes) {
    await response.body?.cancel();
    throw tooLong();
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop early cancels the rest of the answer.
  for await (const chunk of response.body ?? []) {
    length += chunk.byteLength;
    // Checked before the chunk is kept, so what is held never exceeds the limit; a body of exactly
    // `maxBytes` passes.
    if (length > maxBytes) throw tooLong();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, length);
}
