import { isMarkdownPath } from "../../../shared/fs/paths";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { openReferenceSource, sourceKeyOf } from "./open-reference-source";
import type { ReferencesPanelPorts } from "./ports";
import { createFileReferencesPanel, type FileReferencesPanel } from "./references-panel";
import { createVaultReferencePorts } from "./vault-ports";

export interface BacklinksWidgetOptions {
  readonly el: HTMLElement;
  readonly noteId: string;
  /** Goes to a note that refers to this one. Lines count from 0 here. */
  readonly onOpen?: (target: {
    readonly id: string;
    readonly type: string;
    readonly lineNumber?: number;
    readonly highlightLine?: boolean;
    /** Of the handwriting that refers to the note. */
    readonly linkId?: string;
  }) => void;
}

/** Shows in an element who refers to a note. */
export function mountBacklinksWidget(
  data: VaultDataLayer,
  { el, noteId, onOpen }: BacklinksWidgetOptions,
): Pick<FileReferencesPanel, "refresh" | "setActive" | "destroy"> {
  const ports: ReferencesPanelPorts = {
    ...createVaultReferencePorts(data),
    getFileReferences: (targets, query) => data.getFileReferences(targets, { ...query, withoutOwn: true }),
  };
  const panel = createFileReferencesPanel(ports, {
    targets: [{ kind: "note", id: noteId }],
    backlinks: true,
    onOpen(row, line) {
      const id = sourceKeyOf(row.source);
      if (!onOpen || id === null || !isMarkdownPath(row.source.ownerPath)) {
        openReferenceSource(row, line);
        return;
      }
      const meta = data.getFile(id);
      // It may have been deleted while the list was shown.
      if (!meta) return;
      const place = line === undefined ? {} : { lineNumber: Math.max(0, line - 1), highlightLine: true };
      onOpen({ id, type: meta.type, ...place, ...(row.kind === "ink-link" && { linkId: row.locator }) });
    },
  });
  el.replaceChildren(panel.el);
  void panel.refresh();
  return {
    refresh: () => panel.refresh(),
    setActive: (active) => panel.setActive(active),
    destroy() {
      panel.destroy();
      el.replaceChildren();
    },
  };
}
