import { messageOf } from "../../../shared/error-message";
import { formatHistoryTime, versionSourceLabel } from "../../../ui/note-actions/history-text";
import { type MenuEntry, openMenu } from "../../../ui/shell/kit/menu";
import { showToast } from "../../../ui/shell/kit/toast";
import type { HistoryVersion } from "../../../ui/vault/data-layer/operations/history";
import type { CanvasEditorInternals } from "../contracts/editor";

/** As many as can be looked through in a menu. */
const SHOWN_VERSIONS = 20;

/** Offers the earlier boards of a canvas. The one that is replaced becomes an earlier one itself. */
export async function openEarlierVersions(editor: CanvasEditorInternals, anchor: Element): Promise<void> {
  const { canvasId, data } = editor;
  let versions: readonly HistoryVersion[];
  try {
    await editor.flushSaves();
    versions = (await data.getVersions(canvasId)).filter(({ source }) => source.startsWith("canvas-"));
  } catch (error) {
    showToast({ message: `The history can't be shown: ${messageOf(error)}` });
    return;
  }
  if (versions.length === 0) {
    showToast({ message: "There is no earlier version of this canvas yet." });
    return;
  }
  const entries = versions.slice(0, SHOWN_VERSIONS).map((version): MenuEntry => {
    const why = versionSourceLabel(version.source.slice("canvas-".length));
    return {
      label: formatHistoryTime(version.timestamp),
      ...(why !== "Canvas" && why !== "Edited" && { hint: why }),
      onSelect: () => void restore(editor, version),
    };
  });
  openMenu({ anchor, label: "History", entries: [{ heading: "Bring back the board of" }, ...entries] });
}

async function restore({ canvasId, data }: CanvasEditorInternals, version: HistoryVersion): Promise<void> {
  try {
    await data.restoreVersion(canvasId, version.filename);
    showToast({ message: `The board of ${formatHistoryTime(version.timestamp)} is back.` });
  } catch (error) {
    showToast({ message: `That version can't be brought back: ${messageOf(error)}` });
  }
}
