import { askBeforeLeaving } from "../../../editor/kit/ask-before-leaving";
import { installPreviewInteractions } from "../../../editor/kit/interactions/preview-interactions";
import { renderMarkdown } from "../../../editor/kit/preview/render-markdown";
import { buildElement } from "../../../kit/build-element";
import type { PluginMethods } from "../../../records/plugin-api/method-types";
import { pluginError } from "../errors";
import type { ServiceContext } from "../service-context";
import { createPluginLinkPolicy, followPluginLinks, mayNavigate } from "./links";
import { checkMount, hasOnly, refuseIf } from "./options";

const PRESSABLE = "a, button, input, .md-wikilink, .md-tag-pill, .md-mention-pill";

/** Draws Markdown as the application does, as if it stood in one of the notes. */
export function createMarkdownMount(context: ServiceContext): PluginMethods["components.markdown.mount"] {
  return (container, options) => {
    checkMount(container, options, ["markdown", "sourceNoteId", "interactive"], "Markdown");
    const { markdown, sourceNoteId, interactive } = options;
    const isComplete = typeof markdown === "string" && typeof sourceNoteId === "string";
    refuseIf(!isComplete, "Markdown mount options are invalid.");
    refuseIf(typeof interactive !== "boolean", "Markdown interactive must be an explicit boolean.");
    if (!context.vault.readableNote(sourceNoteId)) {
      throw pluginError("not-found", "The Markdown source note is unavailable.");
    }
    const element = buildElement("div", {
      class: "quimbel-plugin-component quimbel-plugin-markdown",
      "data-quimbel-plugin-component": "markdown",
    });
    container.append(element);
    const vault = context.vault.shown;
    const isAlive = interactive && mayNavigate(context);
    const isCaged = context.activation.plugin.runtime !== "native";
    const endings = isAlive
      ? [
          ...(isCaged ? [askBeforeLeaving(element, "A plugin")] : []),
          followPluginLinks(element, context),
          installPreviewInteractions(element, { vault, sourceNoteId }),
        ]
      : [swallowPresses(element)];
    const linkPolicy = createPluginLinkPolicy(context);
    // The address of a picture could carry what the plug-in has read to anybody.
    const remoteImages = !isCaged;
    const draw = (text: string) => {
      renderMarkdown(element, text, {
        dataModule: vault,
        sourceNoteId,
        linkPolicy,
        remoteImages,
        resolveWikilinks: false,
        interactive: isAlive,
      }).catch((error: unknown) => console.warn("[plugins] a text could not be drawn:", error));
    };
    draw(markdown);
    return Object.freeze({
      update(next: { readonly markdown: string }) {
        const isText = hasOnly(next, ["markdown"]) && typeof next.markdown === "string";
        refuseIf(!isText, "Markdown update options are invalid.");
        draw(next.markdown);
      },
      destroy() {
        for (const end of endings) end();
        // Also ends what other plug-ins show in the text.
        void renderMarkdown(element, "", { dataModule: null });
        element.remove();
      },
    });
  };
}

function swallowPresses(element: HTMLElement): () => void {
  const listening = new AbortController();
  const swallow = (event: Event) => {
    if (!(event.target instanceof Element && event.target.closest(PRESSABLE))) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const type of ["mousedown", "click", "auxclick"]) {
    element.addEventListener(type, swallow, { capture: true, signal: listening.signal });
  }
  return () => listening.abort();
}
