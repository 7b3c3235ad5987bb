import { assetOpenRoute } from "../../../../shared/asset-viewer-registry/built-in";
import { assetExtension } from "../../../../shared/asset-viewer-registry/extensions";
import { parseLocalLinkDestination } from "../../../note/links/link-destinations";
import type { WikilinkTarget } from "../../../note/links/records";
import { linkTargetSpec } from "../../../note/links/wikilinks";
import type { LinkData } from "./ports";

export type AssetLink =
  { readonly state: "found"; readonly path: string; readonly ambiguous: boolean } | { readonly state: "missing" };

/** Whether a link's target is the name of a file that is no note. */
export function isAssetLinkTarget(target: string): boolean {
  const extension = assetExtension(target.trim());
  return extension !== "" && extension !== "md" && assetOpenRoute(target.trim()) !== null;
}

/** The vault path that a Markdown link names as seen from its note, or null when it leads elsewhere. */
export function relativeAssetLinkPath(destination: string): string | null {
  if (/^(?:[a-z][a-z\d+.-]*:|\/\/|#)/i.test(destination)) return null;
  const slash = destination.indexOf("/");
  const first = destination.slice(0, Math.max(slash, 0));
  // It reads as the name of a host.
  if (first.includes(".") && first !== "." && first !== "..") return null;
  try {
    const path = decodeURIComponent(destination.replace(/[?#].*$/s, "")).replace(/^\.\//, "");
    return path !== "" && isAssetLinkTarget(path) ? path : null;
  } catch {
    return null;
  }
}

/** The path that a Markdown link names where nothing of the vault is found; null for what is no path. */
export function lostLinkPath(destination: string): string | null {
  return parseLocalLinkDestination(destination)?.path.trim() || null;
}

/** Whether an embed of this target is a picture. */
export function isImageTarget(target: string): boolean {
  return assetOpenRoute(target.trim()) === "image";
}

/** A picture as an embed names it: `pic.png|A caption|300x200`, of which all but the name may be missing. */
export interface PictureEmbed {
  readonly name: string;
  readonly caption: string;
  readonly width: number | null;
  readonly height: number | null;
}

/** Reads what stands between the brackets of an embed; null for one of something else. */
export function readPictureEmbed(inner: string): PictureEmbed | null {
  const [name = "", ...parts] = inner.split(/\\?\|/).map((part) => part.trim());
  if (!isImageTarget(name)) return null;
  const isSize = (part: string) => /^\d+(?:x\d+)?$/.test(part);
  const [width, height] = parts.findLast(isSize)?.split("x").map(Number) ?? [];
  const caption = parts.filter((part) => part !== "" && !isSize(part)).join(" ");
  return { name, caption, width: width ?? null, height: height ?? null };
}

/**
 * The file that a target names, or null when it names no file. A note of that very title comes first: a title may
 * end like a file name.
 */
export function lookupAssetLink(target: string, data: LinkData | null): AssetLink | null {
  const name = target.trim();
  const extension = assetExtension(name);
  if (!data?.resolveAssetSync || extension === "" || extension === "md") return null;
  const found = data.resolveAssetSync(name);
  if (found.state === "found") return found;
  return found.state === "missing" && isAssetLinkTarget(name) ? { state: "missing" } : null;
}

export function linkStateTitle(kind: "asset" | "note", state: "ok" | "ambiguous" | "missing", path = ""): string {
  if (kind === "note") return "This note doesn't exist yet";
  if (state === "missing") return "File not found";
  return state === "ok" ? path : `Several files have this name. This one opens: ${path}`;
}

/** The note that a link names, or null. A vault that can't answer has none. */
export function resolveLinkTitle(data: LinkData | null, parts: WikilinkTarget, sourceNoteId: string): string | null {
  try {
    const targetSpec = linkTargetSpec(parts);
    return data?.resolveTitle?.(parts.target, { ...(sourceNoteId && { sourceNoteId }), targetSpec }) || null;
  } catch {
    return null;
  }
}
