import { buildElement } from "../../kit/build-element";
import { showConfirmDialog } from "../../kit/dialogs";
import { createIcon } from "../../kit/icons";
import { openReferenceSource } from "./open-reference-source";
import type { ReferencesPanelPorts } from "./ports";
import { createFileReferencesPanel, type FileReferencesPanelOptions } from "./references-panel";

/** Shows who refers to something in a dialog. Resolves when that is closed. */
export async function showFileReferences(
  ports: ReferencesPanelPorts,
  options: FileReferencesPanelOptions = {},
): Promise<void> {
  const closing = new AbortController();
  const panel = createFileReferencesPanel(ports, {
    onOpen: (row, line) => {
      // What opens stands behind the dialog.
      closing.abort();
      openReferenceSource(row, line);
    },
    ...options,
  });
  try {
    await showConfirmDialog({
      heading: "References",
      message: "Links and dependencies in supported vault content.",
      bodyNode: panel.el,
      confirmText: "Done",
      cancelText: "Close",
      width: 640,
      signal: closing.signal,
    });
  } finally {
    panel.destroy();
  }
}

/** A button that shows who refers to a file. `onBeforeOpen` may make room for the dialog. */
export function createFileReferencesButton(
  ports: ReferencesPanelPorts,
  path: string,
  onBeforeOpen?: () => void,
): HTMLButtonElement {
  const open = () => {
    onBeforeOpen?.();
    void showFileReferences(ports, { targets: [{ kind: "path", path }] });
  };
  return buildElement(
    "button",
    {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small file-references-button",
      "aria-label": "Show file references",
      onClick: open,
    },
    createIcon("link"),
    buildElement("span", { text: "References" }),
  );
}
