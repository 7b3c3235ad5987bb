/*
 * Turns a stored widget into an element by looking up a renderer for its type. Images, videos and
 * links are complete when returned, and a drawing's button also follows changes of its note's
 * title. Searches and aggregates return an empty box at once, which mountLive fills when their
 * module has loaded. Whatever outlives the call is handed to own, so that the caller can end it
 * with the widget. Changes made inside a live view go back through the context's updateWidget.
 */
import { messageOf } from "../../../../shared/error-message";
import { asPlainObject } from "../../../../shared/json/values";
import { isWebScheme, readOpeningScheme } from "../../../../shared/links/link-schemes";
import { buildElement, shownText } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { filterUntrustedAddress } from "../../../note/links/link-addresses";
import { ownValue } from "../../../note/properties/plain-data";
import type { RegionWidgetType } from "../../../records/editor/constants";
import type { RegionWidget } from "../../../records/editor/regions";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { openExternalLink } from "../../kit/external-links";
import { createVaultImage } from "../../kit/images/vault-image";
import { tell } from "../../kit/interactions/link-presses";
import type { MountedBlock } from "../../kit/preview/ports";
import { editorVault, isInSharedWorkspace } from "../../kit/state-values";
import { createMediaFrame } from "../../live-preview/media-embeds";
import { whenVaultChanges } from "../../live-preview/vault-changes";
import { loadAggregateWidget } from "../aggregate-blocks/aggregate-block";
import { loadLiveSearch } from "../search-blocks/live-search";
import type { RegionSlotContext } from "./contracts";

/** Draws a widget. `own` gets what ends it when it goes. */
type RenderWidget = (
  context: RegionSlotContext,
  widget: RegionWidget,
  own: (ending: () => void) => void,
) => HTMLElement;

/**
 * The type asks for an entry for every widget type, so a new type without a renderer fails to
 * compile.
 */
const RENDERERS: Readonly<Record<RegionWidgetType, RenderWidget>> = {
  "asset-image": ({ view }, widget) => renderImage(view.state.facet(editorVault), textOf(widget, "path")),
  drawing: (context, widget, own) => renderDrawing(context, textOf(widget, "noteId"), own),
  video: renderVideo,
  link: renderLink,
  search: renderSearch,
  aggregate: renderAggregate,
};

export const renderRegionWidget: RenderWidget = (context, widget, own) => {
  // Stored data can hold a type that has no renderer. It is named in its slot, and the other slots
  // are drawn as usual.
  const render = ownValue(RENDERERS, widget.type);
  if (render) return render(context, widget, own);
  return buildElement("div", { class: "cm-quimbel-region-unknown", text: `Unsupported widget: ${widget.type}` });
};

/**
 * Props are stored data of unknown shape. Anything but a string counts as empty, so renderers have
 * one case to check for missing and wrong values.
 */
function textOf({ props }: RegionWidget, name: string): string {
  const value = props[name];
  return typeof value === "string" ? value : "";
}

function renderImage(vault: VaultDataLayer | null, path: string): HTMLElement {
  return buildElement(
    "div",
    { class: "cm-quimbel-region-image" },
    createVaultImage({ vault, source: path, alt: path }),
  );
}

function renderDrawing(
  { view, noteId: sourceNoteId }: RegionSlotContext,
  noteId: string,
  own: (ending: () => void) => void,
): HTMLElement {
  const vault = view.state.facet(editorVault);
  const label = buildElement("span");
  const showTitle = () => {
    // Read from the vault each time, so a renamed note shows its new title. A note that isn't
    // found, or has no title, is called "Drawing".
    label.textContent = shownText(vault?.getFile(noteId)?.title || "Drawing");
  };
  showTitle();
  // Ends the listening together with the widget; otherwise it would go on updating a label that
  // nobody sees.
  own(whenVaultChanges(vault, showTitle));
  return buildElement(
    "button",
    {
      type: "button",
      class: "cm-quimbel-region-drawing",
      onClick: (event) => {
        event.stopPropagation();
        // The target is named by note id alone, with empty link text. Without an id a press does
        // nothing.
        if (noteId) tell(view.dom, "wikilinkClick", { target: "", raw: "", kind: "note", noteId, sourceNoteId });
      },
    },
    createIcon("drawing", 20),
    label,
  );
}

function renderVideo({ view }: RegionSlotContext, widget: RegionWidget): HTMLElement {
  const frame = buildElement("div", { class: "cm-quimbel-region-video cm-media-youtube" });
  const id = textOf(widget, "videoId");
  // Missing or unreadable values start at 0: "90" gives 90, but "1m30s" is NaN and becomes 0.
  const start = Number(widget.props["start"]) || 0;
  const url = textOf(widget, "url");
  // Comes before the check of the id, so a shared workspace shows the placeholder for every video
  // and creates no frame.
  if (isInSharedWorkspace(view.state)) {
    frame.classList.add("quimbel-dynamic-share-placeholder");
    frame.textContent = "External media";
  } else if (id) frame.append(createMediaFrame({ kind: "video", id, start, url }, view));
  else frame.textContent = "Invalid YouTube URL";
  return frame;
}

function renderLink({ view }: RegionSlotContext, widget: RegionWidget): HTMLElement {
  const stored = textOf(widget, "url").trim();
  // In a shared workspace an address that the filter turns down becomes empty, and the slot then
  // says that the link is unavailable.
  const url = isInSharedWorkspace(view.state) ? (filterUntrustedAddress(stored) ?? "") : stored;
  const element = buildElement("div", { class: "cm-quimbel-region-link" });
  if (!url) {
    element.textContent = "Link unavailable";
    return element;
  }
  const id = textOf(widget, "tweetId");
  // The post is shown in addition to the link below, never in its place. In a shared workspace, or
  // without an id, only the link remains.
  if (!isInSharedWorkspace(view.state) && widget.props["provider"] === "x" && id) {
    element.classList.add("cm-media-tweet");
    element.append(createMediaFrame({ kind: "post", id, url, start: 0 }, view));
  }
  element.append(createLink(url, textOf(widget, "title") || url));
  return element;
}

/** The browser follows web addresses alone. Any other is for a program that the person must have allowed. */
function createLink(url: string, text: string): HTMLElement {
  // Decided by the scheme of the address: an https address becomes an anchor that opens a new tab,
  // and a mailto address a button.
  if (isWebScheme(readOpeningScheme(url))) {
    return buildElement("a", { href: url, target: "_blank", rel: "noopener noreferrer", title: url, text });
  }
  return buildElement("button", {
    type: "button",
    class: "cm-quimbel-region-other-link",
    title: url,
    text,
    onClick: () => void openExternalLink(url),
  });
}

function renderSearch(
  context: RegionSlotContext,
  widget: RegionWidget,
  own: (ending: () => void) => void,
): HTMLElement {
  const { props } = widget;
  const element = buildElement("div", { class: "cm-quimbel-region-search" });
  if (props["unavailable"] === true) return showUnavailable(element, "Search unavailable in shared workspaces");
  mountLive(element, own, async () => {
    const mount = await loadLiveSearch();
    // The search may sit under its own key or be spread over the props themselves. The first
    // change saves it under the key, which wins from then on.
    const config = asPlainObject(props["search"] ?? props);
    return () =>
      mount(element, config, context.view.state, (search) => {
        // Other props are kept and only the search is replaced. The widget keeps its id, by which
        // updateSlotWidget recognizes it in the slot.
        void context.updateWidget({ ...widget, props: { ...props, search } });
      });
  });
  return element;
}

function renderAggregate(
  context: RegionSlotContext,
  widget: RegionWidget,
  own: (ending: () => void) => void,
): HTMLElement {
  const { props, id } = widget;
  const element = buildElement("div", { class: "cm-quimbel-region-aggregate" });
  if (props["unavailable"] === true) return showUnavailable(element, "Aggregate unavailable in shared workspaces");
  mountLive(element, own, async () => {
    const mountAggregateWidget = await loadAggregateWidget();
    // Loading comes first and mounting is returned as a function, so mountLive can check in
    // between whether the widget has gone. With a read-only configuration the view gets null in
    // place of a way to save.
    return () =>
      mountAggregateWidget(element, {
        config: props["aggregate"] ?? props,
        noteId: context.noteId,
        widgetId: id,
        hostKind: "region",
        onConfigChange: context.interaction.configurationReadOnly
          ? null
          : (aggregate) => void context.updateWidget({ ...widget, props: { ...props, aggregate } }),
      });
  });
  return element;
}

function showUnavailable(element: HTMLElement, text: string): HTMLElement {
  element.classList.add("quimbel-dynamic-share-placeholder");
  element.textContent = text;
  return element;
}

/** Shows a live view once its module is there, unless the widget has gone by then. */
function mountLive(
  element: HTMLElement,
  own: (ending: () => void) => void,
  load: () => Promise<() => MountedBlock | null>,
): void {
  // Shared by the ending and the promise, which can come in either order. If the ending is first,
  // nothing is mounted; if it comes later, it destroys what was mounted.
  let isGone = false;
  let mounted: MountedBlock | null = null;
  own(() => {
    isGone = true;
    mounted?.destroy();
  });
  load()
    .then((mount) => {
      // Nothing is awaited between the check and the mounting, so the widget can't go away in
      // between.
      if (!isGone) mounted = mount();
    })
    .catch((error: unknown) => {
      // Reached when loading fails and also when mounting throws. The message takes the place of
      // the element's content.
      if (!isGone) element.textContent = messageOf(error);
    });
}
