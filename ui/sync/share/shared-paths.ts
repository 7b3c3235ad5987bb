import { isHiddenVaultPath, validateVaultRelativePath } from "../../../shared/fs/paths";
import { CONFLICT_REPORT_SUFFIX } from "../../records/sync/path-kinds";
import { assetMimeTypeForPath } from "../../vault/fs/admission";
import { classifyVaultPath } from "../../vault/fs/classification";

/**
 * Whether a file of such a name travels in a shared folder, by its path there: notes, what lies beside them, and files
 * that only show something. Neither settings, nor anything that is hidden or could be started gets in or out. One with a name that not
 * every device can store belongs here, too: it stays as the others have it, and is named.
 */
export function travelsInShare(path: string): boolean {
  const { category } = classifyVaultPath(validateVaultRelativePath(path) ?? `file${/(\.\w+)*$/.exec(path)![0]}`);
  if (isHiddenVaultPath(path) || path.toLowerCase().endsWith(CONFLICT_REPORT_SUFFIX)) return false;
  if (category === "ordinary-asset") return assetMimeTypeForPath(path) !== null;
  return category === "ordinary-note" || category === "note-sidecar";
}

/** Whether the trash of a share keeps what a file held before it was replaced. Notes have a History instead. */
export function hasEarlierVersions(path: string): boolean {
  return classifyVaultPath(path).category === "ordinary-asset";
}
