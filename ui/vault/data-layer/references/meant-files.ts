import { fileNameOf, folderOf, isInFolder, joinPath, normalizePathSegments } from "../../../../shared/fs/paths";
import { parseEmbedTarget, parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { canonicalPath } from "../../index/path-rules";
import type { ReferenceResolutionContext } from "../../references/ports";
import type { ReferenceEntry, ReferenceSource } from "../../references/records";

// Of files that have one name, a link by that name shows the same one in all notes. Its writer may well mean another: other
// programs give each note a folder of its own, with an "image.png" in it.

/** The files that links by its name show in place of this one. */
export function shownInsteadOf(path: string, context: ReferenceResolutionContext): readonly string[] {
  const names = path.split("/");
  const shown = names.map((_, at) => {
    const written = names.slice(at).join("/");
    return context.exists(written) ? written : context.assetCandidates(written)[0];
  });
  return [...new Set(shown)].filter((each) => each !== undefined && each !== path) as string[];
}

/** What the writer of a link has meant by a name, as far as that can be told. */
export interface MeantByLink {
  /** The file beside the note, if there is one. */
  readonly file: string;
  /** All that it may have been. */
  readonly candidates: readonly string[];
}

/** Null for a link to a note. */
export function filesMeantBy(
  { target, raw, pathStyle }: ReferenceEntry,
  source: ReferenceSource,
  context: ReferenceResolutionContext,
): MeantByLink | null {
  if (target.kind !== "path") return null;
  const { path } = target;
  if (pathStyle !== "wiki") return { file: path, candidates: [path] };
  const written = normalizePathSegments(parseLocalLinkDestination(parseEmbedTarget(raw)?.target ?? "")?.path ?? "");
  const name = canonicalPath([folderOf(written), fileNameOf(path)].filter(Boolean).join("/"));
  const all = context.assetCandidates(name);
  const folder = folderOf(source.ownerPath);
  const beside = joinPath(folder, name);
  if (all.includes(beside)) return { file: beside, candidates: [beside] };
  const within = all.filter((each) => isInFolder(each, folder));
  const file = within.includes(path) ? path : (within[0] ?? path);
  return { file, candidates: within.length > 0 ? within : all };
}
