import { fileNameOf } from "../../../shared/fs/paths";

export type MediaUrl =
  | {
      readonly type: "youtube";
      readonly id: string;
      /** Seconds from the video's beginning. */
      readonly start: number;
      readonly url: string;
    }
  | { readonly type: "tweet"; readonly id: string; readonly url: string }
  | { readonly type: "external-image"; readonly url: string };

const IMAGE_EXTENSIONS: readonly string[] = ["png", "jpg", "jpeg", "gif", "webp", "bmp", "avif"];
/** What the address of a picture has somewhere, so that those without it needn't be taken apart. */
export const PICTURE_NAME = new RegExp(`\\.(?:${IMAGE_EXTENSIONS.join("|")})(?![a-z\\d-])`, "i");
const POST_HOSTS: readonly string[] = ["x.com", "mobile.x.com", "twitter.com", "mobile.twitter.com"];
const VIDEO_HOSTS: readonly string[] = ["youtube.com", "m.youtube.com", "music.youtube.com"];
const SHORT_VIDEO_HOST = "youtu.be";
const VIDEO_ID = /^[\w-]{6,}$/;

/** What a pasted or typed address shows when it is embedded; null for anything else. */
export function classifyMediaUrl(text: string): MediaUrl | null {
  const url = text.trim();
  const video = parseYouTubeUrl(url);
  if (video) return { type: "youtube", id: video.videoId, start: video.start, url };
  const address = parseWebAddress(url);
  if (!address) return null;
  const [account, kind, post = ""] = address.pathname.slice(1).split("/");
  if (POST_HOSTS.includes(hostOf(address)) && account && kind === "status" && /^\d+$/.test(post)) {
    return { type: "tweet", id: post, url };
  }
  return isImageName(address.pathname) ? { type: "external-image", url } : null;
}

/** Whether the address of a file in the vault is that of an image. */
export function isVaultImagePath(text: string): boolean {
  const path = text.trim();
  return path !== "" && !/^https?:\/\//i.test(path) && isImageName(path.replace(/[?#].*$/s, ""));
}

/** The video that an address leads to, and where in it. */
export function parseYouTubeUrl(text: string): { readonly videoId: string; readonly start: number } | null {
  const address = parseWebAddress(text);
  if (!address) return null;
  const host = hostOf(address);
  const [first = "", second = ""] = address.pathname.slice(1).split("/");
  const start = readSeconds(address.searchParams.get("t") ?? address.searchParams.get("start"));
  if (host === SHORT_VIDEO_HOST) return VIDEO_ID.test(first) ? { videoId: first, start } : null;
  if (!VIDEO_HOSTS.includes(host)) return null;
  const watched = address.searchParams.get("v") ?? "";
  if (VIDEO_ID.test(watched)) return { videoId: watched, start };
  return ["shorts", "embed", "live"].includes(first) && VIDEO_ID.test(second) ? { videoId: second, start: 0 } : null;
}

/** "90", "1m30s" and "1h2m3s" all name a moment. */
function readSeconds(text: string | null): number {
  if (!text) return 0;
  if (/^\d+$/.test(text)) return Number(text);
  const [, hours = 0, minutes = 0, seconds = 0] = /^(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s)?$/.exec(text) ?? [];
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);
}

function parseWebAddress(text: string): URL | null {
  const address = URL.parse(text.trim());
  return address && /^https?:$/.test(address.protocol) ? address : null;
}

function hostOf({ hostname }: URL): string {
  return hostname.toLowerCase().replace(/^www\./, "");
}

function isImageName(path: string): boolean {
  const name = fileNameOf(path);
  const dot = name.lastIndexOf(".");
  return dot >= 0 && IMAGE_EXTENSIONS.includes(name.slice(dot + 1).toLowerCase());
}
