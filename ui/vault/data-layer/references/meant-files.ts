import { fileNameOf, folderOf, isInFolder } from "../../../../shared/fs/paths";
import { parseEmbedTarget, parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { canonicalPath } from "../../index/path-rules";
import type { ReferenceResolutionContext } from "../../references/ports";
import type { ReferenceEntry, ReferenceRow, ReferenceSource } from "../../references/records";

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

/** The files beside the note that a link in it may mean; without any, all that have its name. */
export function filesMeantBy(
  { target, raw, pathStyle }: ReferenceEntry,
  source: ReferenceSource,
  context: ReferenceResolutionContext,
): { readonly beside: readonly string[]; readonly all: readonly string[] } {
  if (target.kind !== "path" || pathStyle !== "wiki") return { beside: [], all: [] };
  const written = parseLocalLinkDestination(parseEmbedTarget(raw)?.target ?? "")?.path ?? "";
  const name = [folderOf(written), fileNameOf(target.path)].filter(Boolean).join("/");
  const all = context.assetCandidates(canonicalPath(name));
  return { beside: all.filter((path) => isInFolder(path, folderOf(source.ownerPath))), all };
}

export function mayMean(row: ReferenceRow, path: string, context: ReferenceResolutionContext): boolean {
  const { beside, all } = filesMeantBy(row, row.source, context);
  return (beside.length > 0 ? beside : all).includes(path);
}
