/*
 * Adapts the vault's data layer to the ports of the references panel. Calls are passed on either
 * to the data layer or to its details object, while the ink preview comes from a module of its
 * own.
 */
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { ReferencesPanelPorts } from "./ports";

/** References as the open vault knows them. */
export function createVaultReferencePorts(data: VaultDataLayer): ReferencesPanelPorts {
  const details = data.fileReferenceDetails;
  return {
    links: data,
    getFileReferences: (targets, options) => data.getFileReferences(targets, options),
    occurrences: (path, target, options) => details.occurrences(path, target, options),
    diagnostics: () => details.diagnostics(),
    canvasDetail: (row, options) => details.canvasDetail(row, options),
    checkAgain: () => data.requestRepair(),
    // The two subscriptions have different sources: this one listens to the details object, the
    // next one to the data layer.
    onReferencesChanged: (listener) => details.subscribe(listener),
    onDetailsChanged: (listener) => data.onFileReferenceDetails(listener),
    getFileReferenceRepair: () => data.getFileReferenceRepair(),
    retryFileReferenceRepair: () => data.retryFileReferenceRepair(),
    dismissFileReferenceRepair: (id) => data.dismissFileReferenceRepair(id),
    // The ink module is imported when a preview is first asked for, so a failed import rejects
    // this call and not the creation of the ports.
    async mountInkPreview(element, link) {
      const { mountInkLinkPreview } = await import("../../ink/embeds/ink-link-preview");
      return mountInkLinkPreview(element, link);
    },
  };
}
