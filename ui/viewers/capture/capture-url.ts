/*
 * Turns an address into a classification whose `canonicalUrl` is meant to be the same for the
 * various addresses of one video or post. The text is trimmed and parsed, the host is reduced to a
 * plain form, and the rules are tried in order until one returns something other than null. A page
 * that no rule takes is known by its host, and text that is no HTTP address gets an empty `site`.
 * The classification and a time also give a default title, which is cleaned and cut like a given
 * one.
 */
import { decodeReadable } from "../../../shared/decode-readable";
import { parseYouTubeUrl } from "../../note/links/media-url";
import { localDateTimeText } from "../../records/search/date-display";
import { watchUrlOf } from "../transcripts/transcript-text";

export interface CaptureClassification {
  /** Empty for what is no web address. */
  readonly site: string;
  /**
   * For text that is no web address this is the trimmed text itself, so it may be empty or no
   * address at all.
   */
  readonly canonicalUrl: string;
  readonly contentKind: "video" | "post" | "page";
  readonly videoId?: string;
  readonly handle?: string;
  readonly statusId?: string;
  readonly postId?: string;
  /**
   * Set only for a page that no rule took, where it equals `site`.
   */
  readonly domain?: string;
}

interface Address {
  readonly url: URL;
  /** Without a leading "www.". */
  readonly host: string;
}

/**
 * Null means that the address isn't this rule's, and the next one is tried.
 */
type Rule = (address: Address) => CaptureClassification | null;

/**
 * Without `as const` the kind would widen to `string` and no longer fit `CaptureClassification`.
 */
const video = (site: string, canonicalUrl: string, videoId: string) =>
  ({ site, canonicalUrl, contentKind: "video", videoId }) as const;

/**
 * The number of a video, and the key without which nobody sees one that isn't listed. Numbers elsewhere in a path are
 * those of albums and events.
 */
const VIMEO_VIDEO = /^\/(?:video\/|channels\/[^/]+\/|groups\/[^/]+\/videos\/)?(\d+)(?![^/])(?:\/([\da-f]+)(?![^/]))?/;

/** The sites whose pages have one address by which they are known again. The first that matches decides. */
const RULES: readonly Rule[] = [
  ({ url }) => {
    const id = parseYouTubeUrl(url.href)?.videoId;
    return id ? video("youtube", watchUrlOf(encodeURIComponent(id)), id) : null;
  },
  ({ url, host }) => {
    // A path that doesn't match gives an empty array, so the parts are undefined and the check
    // below returns null.
    const [, handle, statusId] = /^\/([^/]+)\/status\/(\d+)/.exec(url.pathname) ?? [];
    if (!/^(?:mobile\.)?(?:x|twitter)\.com$/.test(host) || !handle || !statusId) return null;
    const name = decodeReadable(handle);
    const canonicalUrl = `https://x.com/${encodeURIComponent(name)}/status/${statusId}`;
    return { site: "x", canonicalUrl, contentKind: "post", handle: name, statusId };
  },
  ({ url, host }) => {
    const [, id, key = url.searchParams.get("h") ?? ""] = VIMEO_VIDEO.exec(url.pathname) ?? [];
    if (!/^(?:player\.)?vimeo\.com$/.test(host) || !id) return null;
    return video("vimeo", `https://vimeo.com/${id}${/^[\da-f]+$/.test(key) ? `/${key}` : ""}`, id);
  },
  ({ url, host }) => {
    // The short host has the identifier right after the slash, the long one after `/video/`. Other
    // hosts get no pattern and so no `id`.
    const path = host === "dailymotion.com" ? /^\/video\/([\w-]+)/ : host === "dai.ly" ? /^\/([\w-]+)/ : null;
    const id = path?.exec(url.pathname)?.[1];
    return id ? video("dailymotion", `https://www.dailymotion.com/video/${id}`, id) : null;
  },
  ({ url, host }) => {
    const [, handle, id] = /^\/@([^/]+)\/video\/(\d+)/.exec(url.pathname) ?? [];
    // Subdomains such as `m.` pass, but a host that merely ends in the same letters doesn't,
    // because a dot or the start must come before.
    if (!/(?:^|\.)tiktok\.com$/.test(host) || !handle || !id) return null;
    const name = decodeReadable(handle);
    return { ...video("tiktok", `https://www.tiktok.com/@${encodeURIComponent(name)}/video/${id}`, id), handle: name };
  },
  ({ url, host }) => {
    const isClips = host === "clips.twitch.tv";
    if (!isClips && host !== "twitch.tv") return null;
    const past = /^\/videos\/(\d+)/.exec(url.pathname)?.[1];
    if (past) return video("twitch", `https://www.twitch.tv/videos/${past}`, past);
    // On the clips host the first part of the path is the clip; on the main host it follows the
    // channel and `/clip/`.
    const clip = (isClips ? /^\/([\w-]+)/ : /^\/[^/]+\/clip\/([\w-]+)/).exec(url.pathname)?.[1];
    return clip ? video("twitch", `https://clips.twitch.tv/${clip}`, clip) : null;
  },
  ({ url, host }) => {
    const [, kind, postId] = /^\/(p|reel|tv)\/([\w-]+)/.exec(url.pathname) ?? [];
    if (!/^(?:m\.)?instagram\.com$/.test(host) || !kind || !postId) return null;
    const canonicalUrl = `https://www.instagram.com/${kind}/${postId}/`;
    return { site: "instagram", canonicalUrl, contentKind: kind === "p" ? "post" : "video", postId };
  },
  ({ url, host }) => {
    const isPost =
      /\/(?:posts|videos|reel|permalink|share\/p)\//.test(url.pathname) || url.searchParams.has("story_fbid");
    if (!/^(?:(?:m\.)?facebook\.com|fb\.com)$/.test(host) || !isPost) return null;
    // A copy, so that the caller's `url` keeps its fragment. The query stays, since `story_fbid`
    // in it can be what tells one post from another.
    const canonical = new URL(url);
    canonical.hash = "";
    const contentKind = /\/(?:videos|reel)\//.test(url.pathname) ? "video" : "post";
    return { site: "facebook", canonicalUrl: canonical.href, contentKind };
  },
];

/** What a web address leads to, and the address by which that is known. */
export function classifyCaptureUrl(text: string): CaptureClassification {
  const trimmed = typeof text === "string" ? text.trim() : "";
  const url = parseHttpUrl(trimmed);
  if (!url) return { site: "", canonicalUrl: trimmed, contentKind: "page" };
  const host = url.hostname.toLowerCase().replace(/^www\./, "");
  for (const rule of RULES) {
    const found = rule({ url, host });
    if (found) return found;
  }
  return { site: host, canonicalUrl: url.href, contentKind: "page", domain: host };
}

export function parseHttpUrl(text: unknown): URL | null {
  const url = typeof text === "string" && URL.canParse(text) ? new URL(text) : null;
  return url && /^https?:$/.test(url.protocol) ? url : null;
}

/** A name for something that brought none. */
export function defaultCaptureTitle(found: CaptureClassification, time: Date): string {
  const when = captureTimeText(time);
  const { site, videoId, handle, statusId, contentKind, domain } = found;
  // A YouTube video or an X post is named by its own identifier, so its title doesn't change with
  // the time. The others get the time to tell them apart.
  if (site === "youtube" && videoId) return cleanTitle(`YouTube ${videoId}`);
  if (site === "x" && statusId) return cleanTitle(`X post${handle ? ` @${handle}` : ""} ${statusId}`);
  if (site && contentKind !== "page") return cleanTitle(`${site} ${contentKind} ${when}`);
  return cleanTitle(`${domain || "Shared text"} ${when}`);
}

/** "2026-05-01 14.05": a file can be called that everywhere. */
export function captureTimeText(time: Date): string {
  // Each `replace` changes the first match only, which is enough for a text with one "T" and one
  // colon. Windows allows no colon in a file name.
  return localDateTimeText(time).replace("T", " ").replace(":", ".");
}

const MAX_TITLE = 160;

/** One line without control characters, of a length that a title may have. */
export function cleanTitle(text: unknown, maxLength = MAX_TITLE): string {
  if (typeof text !== "string") return "";
  const line = text
    .normalize("NFC")
    .replace(/[\p{Cc}\s]+/gu, " ")
    .trim();
  // Spreading counts code points, so the cut can't split a surrogate pair. The second trim removes
  // a space that the cut may leave at the end.
  return [...line].slice(0, maxLength).join("").trim();
}
