import { isMarkdownPath } from "../../shared/fs/paths";
import { workspaceActions } from "../records/workspace/page-context";
import { sidecarKindOf } from "../vault/fs/classification";
import { fileKeyOf } from "../vault/index/path-rules";

/** Opens a file to the right of the settings, or the note to which it belongs. */
export function openBeside(path: string): void {
  const shown = sidecarKindOf(path) ? path.replace(/\.[^./]+\.json$/i, ".md") : path;
  workspaceActions.openItemToRight?.(
    isMarkdownPath(shown) ? { kind: "meta", id: fileKeyOf(shown) } : { kind: "asset", path: shown },
  );
}
