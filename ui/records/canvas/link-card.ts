import { decodeReadable } from "../../../shared/decode-readable";

// Link cards: which player or picture an address gets, and what a card without a title is called.

const VIDEO_HOSTS = /^(?:(?:www|m|music)\.)?(?:youtube\.com|youtube-nocookie\.com)$|^youtu\.be$/;

/** Who serves an address: "youtube" for videos that play inside their card, "web" for any other page. */
export function providerForUrl(url: string): "youtube" | "web" {
  return VIDEO_HOSTS.test(parseUrl(url)?.hostname ?? "") ? "youtube" : "web";
}

/** The title of a new link card: the host and path of its address, as far as they say something. */
export function titleForUrl(url: string): string {
  const parsed = parseUrl(url);
  if (!parsed?.hostname) return url;
  const path = parsed.pathname.replace(/\/$/, "");
  return `${parsed.hostname.replace(/^www\./, "")}${decodeReadable(path)}`;
}

function parseUrl(url: string): URL | null {
  return URL.canParse(url) ? new URL(url) : null;
}
