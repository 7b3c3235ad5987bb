/*
 * Takes the destinations in the order given and returns at the first usable picture, so a video
 * can only win once the loop has run to its end.
 */
import { joinPath, normalizePathSegments, splitPath } from "../../../shared/fs/paths";
import { parseLocalLinkDestination } from "../../note/links/link-destinations";
import type { LinkDestination } from "../../note/links/records";
import { extensionOf } from "../fs/classification";

const PICTURES = new Set(["apng", "avif", "bmp", "gif", "jpeg", "jpg", "png", "svg", "webp"]);
const VIDEO_PAGE = /^https?:\/\/(?:(?:www\.|m\.|music\.)?youtube\.com|youtu\.be)\//i;

/** The picture that stands for a note in cards: its first one, else the first video that it links to. */
export function pickNoteCover(
  destinations: readonly Pick<LinkDestination, "kind" | "destination">[],
  notePath: string,
): string | null {
  let video: string | null = null;
  for (const { kind, destination } of destinations) {
    if (kind === "markdown-link" && VIDEO_PAGE.test(destination)) video ??= destination;
    // A wiki image is returned as written, only trimmed: no folder is resolved here.
    if (kind === "wiki-image" && isPicture(destination.trim())) return destination.trim();
    if (kind !== "markdown-image") continue;
    const local = parseLocalLinkDestination(destination);
    if (!local || !isPicture(local.path)) continue;
    // For a note in `a/b`, `./x.png` is joined to `a/b`, while `x.png` is taken as it stands.
    const isBesideNote = !local.root && local.path.startsWith(".");
    const path = normalizePathSegments(isBesideNote ? joinPath(splitPath(notePath).subdir, local.path) : local.path);
    // A path that normalises to nothing doesn't end the search.
    if (path !== "") return path;
  }
  return video;
}

function isPicture(path: string): boolean {
  return PICTURES.has(extensionOf(path));
}
