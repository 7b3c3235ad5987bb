import { joinPath } from "../../../shared/fs/paths";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { Workspace } from "../workspace-renderer/workspace-contract";
import { type LastNote, type LastNotePorts, measureNotePane, writeLastNote } from "./last-note";

/** Time for a page to take its place after something was opened or moved. */
const SETTLE_MS = 1000;
/** A text that isn't there by then may never come. */
const PATIENCE_MS = 60_000;

/** Nothing can be written any more, as when the window closes. */
const CLOSING_PANE = ".editor-pane--workspace-readonly";

export interface RememberPorts extends LastNotePorts {
  workspace(): Pick<Workspace, "getActivePageId" | "getActiveParams" | "findLeafShowingItem"> | null;
  data(): Pick<VaultDataLayer, "getFile"> | null;
}

/** Keeps where the note in the active tab lies, in its vault and in the window. To be told when another page is shown. */
export function rememberLastNote(ports: RememberPorts): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const remember = (delay = SETTLE_MS) => {
    clearTimeout(timer);
    const note = findShownNote(ports);
    if (note !== undefined) writeLastNote(ports, note);
    // The text may take long to open.
    else if (delay < PATIENCE_MS) timer = setTimeout(() => remember(delay * 2), delay * 2);
  };
  const rememberSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(remember, SETTLE_MS);
  };
  window.addEventListener("pagehide", () => remember());
  // The sidebar, a splitter or a fold of properties may have moved the text.
  for (const type of ["pointerup", "resize"]) window.addEventListener(type, rememberSoon, { passive: true });
  return rememberSoon;
}

/** Null when the next start can't show it ahead, undefined while nobody knows. */
function findShownNote({ workspace, data }: RememberPorts): LastNote | null | undefined {
  const open = workspace();
  if (!open || !data()) return undefined;
  const { noteId } = open.getActiveParams();
  if (open.getActivePageId() !== "notes" || typeof noteId !== "string") return null;
  const meta = data()?.getFile(noteId);
  if (!meta || meta.locked) return null;
  const leaf = open.findLeafShowingItem("notes", { noteId });
  const page = leaf && document.querySelector(`.ws-leaf[data-leaf-id="${CSS.escape(leaf.id)}"]`);
  // A note that is only about to open lies where it lay before. One that is about to close shows fewer controls.
  if (!page?.querySelector(".cm-content") || page.querySelector(CLOSING_PANE)) return undefined;
  const place = measureNotePane(page);
  return place && { noteId, path: joinPath(meta.subdir, meta.filename), ...place };
}
