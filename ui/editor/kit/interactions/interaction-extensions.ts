/*
 * Ties listeners on an editor's element to the life of its view: they are attached when CodeMirror
 * makes the plugin, and the function that detaches them becomes the plugin's destroy. Links get an
 * alias button and a preview as separate extensions. A preview goes to the workspace's float, or
 * to the page's own callback if it passes one, which then hears of links at once, without the
 * float's delay.
 */
import type { Extension } from "@codemirror/state";
import { type EditorView, ViewPlugin } from "@codemirror/view";
import { requestHoverDismiss, requestHoverFloat } from "../../../kit/note-open-button";
import type { CreateEditorOptions } from "../../note-editor/contracts";
import type { AskAi } from "../contracts/kit-options";
import { installEditorInteractions } from "./editor-interactions";
import { editLinkAlias } from "./link-alias";
import { createHoverWikilinkCallback, installLinkHover } from "./link-hover";

/** Keeps something installed on an editor's element for as long as the editor lives. */
function installed(install: (view: EditorView) => () => void): Extension {
  return ViewPlugin.define((view) => ({ destroy: install(view) }));
}

export function pressesInText(onAskAi: AskAi | null): Extension {
  return installed((view) => installEditorInteractions(view.dom, () => view, { onAskAi }));
}

export const linkAliasButton: Extension = installed((view) =>
  installLinkHover(view.dom, null, editLinkAlias, () => view),
);

const showInWorkspace = createHoverWikilinkCallback(requestHoverFloat, requestHoverDismiss);

/** Shows what links lead to: in the workspace, unless the page has a way of its own. */
export function linkPreviews(onHover: CreateEditorOptions["onHoverWikilink"]): Extension {
  return installed((view) => {
    if (!onHover) return installLinkHover(view.dom, showInWorkspace, null, () => view);
    const hear = (event: MouseEvent) => {
      const link = event.target instanceof Element ? event.target.closest<HTMLElement>(".cm-wikilink") : null;
      // The mouseover event also fires when the pointer moves between parts of one link. Its
      // relatedTarget then lies inside the link, so the callback isn't told again.
      if (link && !link.contains(event.relatedTarget as Node | null)) onHover(link, event);
    };
    view.dom.addEventListener("mouseover", hear);
    return () => view.dom.removeEventListener("mouseover", hear);
  });
}
