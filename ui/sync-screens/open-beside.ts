import { isMarkdownPath } from "../../shared/fs/paths";
import { workspaceActions } from "../records/workspace/page-context";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { sidecarKindOf } from "../vault/fs/classification";
import { fileKeyOf } from "../vault/index/path-rules";

/** Opens a file to the right of the settings, or the note to which it belongs. */
export function openBeside(path: string): void {
  const shown = sidecarKindOf(path) ? path.replace(/\.[^./]+\.json$/i, ".md") : path;
  workspaceActions.openItemToRight?.(
    isMarkdownPath(shown) ? { kind: "meta", id: fileKeyOf(shown) } : { kind: "asset", path: shown },
  );
}

/** Opens a note there at the first place where somebody is to choose. */
export function openClash(path: string, data: Pick<VaultDataLayer, "getFile">): void {
  const file = data.getFile(fileKeyOf(path));
  if (file) workspaceActions.openItemToRight?.({ kind: "meta", id: file.id, lineNumber: file.clashLine ?? 0 });
}
