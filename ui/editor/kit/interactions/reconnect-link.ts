import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { rewriteWikilinks } from "../../../note/links/wikilinks";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { BlockPicker } from "../block-links/block-picker";
import { buildBlockWikilinkInner, linkTargetForNote } from "../block-links/link-text";
import { parseWikilinkParts } from "../preview/wikilinks";

/** What `wikilinkReconnect` tells of a link that leads nowhere any more. */
export interface BrokenLink {
  /** What stands between its brackets. */
  readonly raw?: string;
  readonly sourceNoteId?: string;
}

/** Asks where a broken link is to lead, and writes that into the note that holds it. */
export function reconnectLink(data: VaultDataLayer | null, { raw = "", sourceNoteId = "" }: BrokenLink): void {
  if (!data || !raw || !sourceNoteId) {
    showToast({ message: "This link can only be changed in its note." });
    return;
  }
  const { alias = "", target = "" } = parseWikilinkParts(raw, data);
  BlockPicker({
    scope: "vault",
    heading: "Reconnect link",
    message: "Choose where the link leads from now on.",
    initialQuery: target,
    dataModule: data,
    async onPick({ noteId, noteTitle, noteSubdir, block }) {
      try {
        const noteTarget = linkTargetForNote({ noteId, noteTitle, noteSubdir }, data);
        const inner = await buildBlockWikilinkInner({ noteId, noteTarget, block, alias, dataModule: data });
        let isFound = false;
        const reconnect = (body: string) =>
          rewriteWikilinks(body, (link) => {
            if (link.raw !== raw) return null;
            isFound = true;
            // Between the cells of a table the bar has a backslash.
            return link.escapedAlias ? inner.replace(/(?<!\\)\|/, "\\|") : inner;
          }).newBody;
        await data.applyStructuralBody(sourceNoteId, reconnect, { source: "reconnect-link", isUndoStep: true });
        // One in another syntax, or in a property.
        if (!isFound) showToast({ message: "This link can only be changed in its note." });
      } catch (error) {
        showToast({ message: `The link could not be reconnected: ${messageOf(error)}` });
      }
    },
  });
}
