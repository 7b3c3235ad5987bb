import type { ReferenceRow } from "../../vault/references/records";
import { workspaceActions } from "../workspace-renderer/records/page-context";

/** Opens the place of a reference to the right of what is open, so that the referenced file stays in view. */
export function openReferenceSource(row: ReferenceRow, line?: number): void {
  const { openPageToRight, openItemToRight } = workspaceActions;
  const { kind, locator, source } = row;
  const { noteId } = source;
  if (kind === "import-source") {
    openPageToRight?.("settings", { section: "import-routines", routineId: locator });
  } else if (noteId === undefined) {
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
