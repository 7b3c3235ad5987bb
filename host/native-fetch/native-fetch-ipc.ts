/*
 * Answers the interface's requests for images, recipe pages and captions over the host's channels.
 * Each request passes the same gate, which checks the sender and the number of arguments, before
 * the work for its channel checks the argument itself. Images and pages go through `fetchBytes`
 * with fixed limits, so the caller chooses only the URL; captions go to a separate client.
 * Failures reach the caller as rejections.
 */
import { NATIVE_FETCH_IPC } from "../../shared/bridge/channels";
import type { CaptionRequest, CaptionResponse, FetchedImage, FetchedPage } from "../../shared/bridge/native-fetch";
import { isPlainObject } from "../../shared/json/values";
import type { ChannelEvent, HostChannels } from "../platform/ports";
import type { FetchOptions, NativeFetch } from "./native-fetch";
import { decodeHtml } from "./response";

/** Asks the video platform for what belongs to a video's captions. */
export interface CaptionClient {
  fetchPlayer(videoId: string): Promise<CaptionResponse>;
  fetchTrack(url: string): Promise<CaptionResponse>;
}

export interface NativeFetchIpcOptions {
  readonly channels: HostChannels;
  readonly nativeFetch: Pick<NativeFetch, "fetchBytes">;
  /** Null where nothing fetches captions. */
  readonly youtube: CaptionClient | null;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
}

const IMAGE: FetchOptions = {
  // No SVG: it could hold scripts.
  accept: ["image/png", "image/jpeg", "image/gif", "image/webp", "image/bmp", "image/avif"],
  maxBytes: 16 * 1024 * 1024,
  timeoutMs: 4000,
};

const PAGE: FetchOptions = {
  accept: ["text/html", "application/xhtml+xml"],
  maxBytes: 5 * 1024 * 1024,
  timeoutMs: 20_000,
};

/**
 * Anchored at both ends, so the whole id must consist of 6 to 64 letters, digits, underscores or
 * hyphens. Nothing that would have a meaning in a URL, such as "/" or "&", gets through.
 */
const VIDEO_ID = /^[\w-]{6,64}$/;

/** Lets the interface have three kinds of things from the web, each within limits of its own. */
export function registerNativeFetchIpc(options: NativeFetchIpcOptions): { dispose(): void } {
  const { channels, nativeFetch, youtube, isTrustedSender } = options;
  // Removes by channel name, whichever registration set the handler. It also runs before
  // registering, so that a repeated registration replaces the earlier handlers.
  const dispose = () => {
    for (const channel of Object.values(NATIVE_FETCH_IPC)) channels.removeHandler(channel);
  };
  const answer = (channel: string, work: (argument: unknown) => Promise<object>) =>
    channels.handle(channel, async (event, ...args) => {
      // Comes first, so a sender that isn't trusted starts no work and learns nothing about its
      // arguments.
      if (!isTrustedSender(event)) throw new Error("Untrusted native fetch request.");
      if (args.length !== 1) throw new TypeError("Unexpected native fetch arguments.");
      // Freezes the reply object alone; the bytes inside it stay writable.
      return Object.freeze(await work(args[0]));
    });

  dispose();
  answer(NATIVE_FETCH_IPC.image, async (url): Promise<FetchedImage> => {
    const { bytes, contentType } = await nativeFetch.fetchBytes(textOf(url, "Image URL"), IMAGE);
    return { bytes, contentType };
  });
  answer(NATIVE_FETCH_IPC.recipePage, async (url): Promise<FetchedPage> => {
    const { bytes, finalUrl } = await nativeFetch.fetchBytes(textOf(url, "Recipe page URL"), PAGE);
    // The URL is the one that answered after redirects, which may differ from the one asked for.
    return { html: decodeHtml(bytes), url: finalUrl };
  });
  answer(NATIVE_FETCH_IPC.youtubeCaptions, async (argument) => {
    // Checked before the client is looked at, so a malformed request gets the same error whether
    // or not captions can be fetched.
    const request = captionRequest(argument);
    if (!youtube) throw new Error("Captions can't be fetched here.");
    return request.kind === "player" ? youtube.fetchPlayer(request.videoId) : youtube.fetchTrack(request.url);
  });
  return Object.freeze({ dispose });
}

function captionRequest(value: unknown): CaptionRequest {
  // Exactly two keys: a player request that also carries a `url` has three and is refused. What
  // passes is copied into a new object, never handed on as it came.
  if (isPlainObject(value) && Object.keys(value).length === 2) {
    const { kind, videoId, url } = value;
    if (kind === "player" && typeof videoId === "string" && VIDEO_ID.test(videoId)) return { kind, videoId };
    // A track request without `url` falls through to the general error, while one with `url: 3` is
    // told that the URL must be text.
    if (kind === "track" && "url" in value) return { kind, url: textOf(url, "YouTube caption URL") };
  }
  throw new TypeError("Invalid YouTube caption request.");
}

function textOf(value: unknown, name: string): string {
  if (typeof value !== "string") throw new TypeError(`${name} must be text.`);
  return value;
}
