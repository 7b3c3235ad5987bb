import type { NoteFrontmatter } from "../../note/text/records";
import { notePath } from "./path-rules";
import type { NoteMeta } from "./records";

/** What features work out of a note for its record. */
export function derivedFields(_frontmatter: NoteFrontmatter, _body: string | undefined): Partial<NoteMeta> {
  return {};
}

export function isLockedHeader(frontmatter: NoteFrontmatter): boolean {
  return typeof frontmatter["locked"] === "number";
}

export function lockedAssetsOf(frontmatter: NoteFrontmatter): string[] {
  const { lockedAssets } = frontmatter;
  return Array.isArray(lockedAssets) ? lockedAssets.filter((path) => typeof path === "string") : [];
}

/** The two files of a handwritten note. */
export function inkPairOf(meta: NoteMeta): { wrapperPath: string; sidecarPath: string } | null {
  if (meta.type !== "ink") return null;
  const wrapperPath = notePath(meta);
  const sidecarPath = meta.inkFile ?? wrapperPath.replace(/\.(md|markdown)$/i, ".ink.json");
  return sidecarPath.endsWith(".ink.json") ? { wrapperPath, sidecarPath } : null;
}
