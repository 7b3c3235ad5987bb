import { isMarkdownPath } from "../../../shared/fs/paths";
import { workspaceActions } from "../../records/workspace/page-context";
import { fileKeyOf } from "../../vault/index/path-rules";
import type { FileKey } from "../../vault/index/records";
import type { ReferenceRow } from "../../vault/references/records";

/** The Markdown file in which a reference stands, or which stands for what holds it. */
export function sourceKeyOf({ noteId, ownerPath }: ReferenceRow["source"]): FileKey | null {
  return noteId ?? (isMarkdownPath(ownerPath) ? fileKeyOf(ownerPath) : null);
}

/** Opens the place of a reference to the right of what is open, so that the referenced file stays in view. */
export function openReferenceSource(row: ReferenceRow, line?: number): void {
  const { openPageToRight, openItemToRight } = workspaceActions;
  const { kind, locator, source } = row;
  const noteId = sourceKeyOf(source);
  if (kind === "import-source") {
    openPageToRight?.("settings", { section: "import-routines", routineId: locator });
  } else if (noteId === null) {
    openItemToRight?.({ kind: "asset", path: source.ownerPath });
  } else if (kind === "canvas-card") {
    openPageToRight?.("canvases", { canvasId: noteId, canvasNodeId: locator });
  } else if (kind === "ink-link") {
    openPageToRight?.("ink", { inkId: noteId, linkId: locator });
  } else {
    const place = line === undefined ? {} : { lineNumber: Math.max(0, line - 1), highlightLine: true };
    openItemToRight?.({ kind: "meta", id: noteId, ...place });
  }
}
