/*
 * Replaces a line that holds only the address of a video or post with a box that offers to load
 * it. Each such line is read into a Media entry, and a widget draws the entry as a frame with an
 * edit button beside it. The frame holds an offer until its button is pressed, then an iframe; the
 * set of opened addresses, shared by all editors of the page, lets later drawings skip the offer.
 * A post's iframe reports its height through window messages, and each change of height asks the
 * editor to measure again. In a shared workspace no lines are replaced.
 */
import type { Extension } from "@codemirror/state";
import { type EditorView, WidgetType } from "@codemirror/view";
import { Pencil } from "lucide";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import { classifyMediaUrl } from "../../note/links/media-url";
import { selectionTouches, showSourceAt } from "../kit/caret";
import { isInSharedWorkspace } from "../kit/state-values";
import { blockReplacements } from "./block-replacements";
import { lineEntries } from "./line-entries";
import "./media-embeds.css";

const VIDEO_ORIGIN = "https://www.youtube-nocookie.com";
const POST_ORIGIN = "https://platform.twitter.com";
/** A post that hasn't told its height by then won't come. */
const POST_ANSWER_MS = 10_000;

/** The addresses that were opened since the start: drawn again, they needn't be asked for once more. */
const opened = new Set<string>();

/** A video or a post on another site. */
export interface Media {
  readonly kind: "video" | "post";
  readonly id: string;
  readonly url: string;
  /**
   * Where a video begins, in seconds. It is 0 for posts, and 0 leaves the parameter out of a
   * video's address.
   */
  readonly start: number;
}

/** An address that stands alone on its line. */
const mediaLines = lineEntries((line): Media | null => {
  const url = line.trim();
  if (!/^https?:\/\/[^\s<>[\]"']+$/.test(url)) return null;
  const media = classifyMediaUrl(url);
  if (media?.type === "youtube") return { kind: "video", id: media.id, url, start: media.start };
  return media?.type === "tweet" ? { kind: "post", id: media.id, url, start: 0 } : null;
});

class MediaEmbedWidget extends WidgetType {
  constructor(private readonly media: Media) {
    super();
  }

  /**
   * Kind, id and start are all derived from the address, so comparing it is enough. CodeMirror
   * keeps the element of an equal widget, and a video that is playing isn't loaded anew.
   */
  override eq({ media }: MediaEmbedWidget): boolean {
    return this.media.url === media.url;
  }

  /**
   * CodeMirror counts with this height until the element is measured: 72 pixels for the offer, 320
   * for what has been opened.
   */
  override get estimatedHeight(): number {
    return opened.has(this.media.url) ? 320 : 72;
  }

  override toDOM(view: EditorView): HTMLElement {
    const isVideo = this.media.kind === "video";
    return buildElement(
      "div",
      { class: `cm-media-embed cm-media-${isVideo ? "youtube" : "tweet"}`, contenteditable: "false" },
      createMediaFrame(this.media, view),
      createEmbedEditButton(view, isVideo ? "Edit video markdown" : "Edit post markdown"),
    );
  }

  /**
   * The editor leaves events in the box alone, so a press reaches the buttons and isn't handled as
   * a click into the text.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

/** Offers a video or a post of another site, and shows it once somebody wants to see it. */
export function createMediaFrame(media: Media, view: EditorView): HTMLElement {
  const frame = buildElement("div", { class: "cm-media-embed-frame" });
  const open = () => {
    opened.add(media.url);
    frame.replaceChildren(...(media.kind === "video" ? [videoFrame(media)] : postFrame(media, view)));
    // The frame changes its height without a transaction, so the editor has to be asked to measure
    // again.
    view.requestMeasure();
  };
  // Here the frame isn't in the page yet, so whatever open starts must cope with an iframe that is
  // not connected.
  if (opened.has(media.url)) open();
  else frame.append(createOffer(media, open));
  return frame;
}

/** Reading a note tells nobody of it: the other site learns of it only when somebody wants to see what it has. */
function createOffer({ kind, url }: Media, open: () => void): HTMLElement {
  return buildElement(
    "div",
    { class: "cm-media-embed-offer" },
    createButton({ label: kind === "video" ? "Play video" : "Show post", small: true, onClick: open }),
    buildElement("span", { class: "cm-media-embed-address", text: url.replace(/^https?:\/\/(?:www\.)?/, "") }),
  );
}

function videoFrame({ id, start }: Media): HTMLElement {
  // The id abcdef123 with start 65 gives /embed/abcdef123?start=65, and with start 0 just
  // /embed/abcdef123.
  return buildElement("iframe", {
    src: `${VIDEO_ORIGIN}/embed/${encodeURIComponent(id)}${start > 0 ? `?start=${start}` : ""}`,
    title: "YouTube video",
    loading: "lazy",
    allow: "accelerometer; clipboard-write; encrypted-media; gyroscope; picture-in-picture; web-share",
    allowfullscreen: "",
    referrerpolicy: "strict-origin-when-cross-origin",
  });
}

function postFrame({ id, url }: Media, view: EditorView): HTMLElement[] {
  // A missing theme counts as dark. It is read once, so a post already shown keeps the theme it
  // was loaded with.
  const theme = document.documentElement.dataset["theme"] === "light" ? "light" : "dark";
  const query = new URLSearchParams({ id, theme, dnt: "1", align: "left", maxwidth: "550" });
  const loading = buildElement("p", { class: "cm-media-embed-loading", role: "status", text: "Loading tweet…" });
  const frame = buildElement("iframe", {
    class: "cm-media-tweet-frame",
    src: `${POST_ORIGIN}/embed/Tweet.html?${query}`,
    title: "X post",
    loading: "lazy",
    referrerpolicy: "no-referrer",
    scrolling: "no",
  });
  watchPostHeight(frame, {
    // Runs for each height that is told. Removing the loading text again after the first time does
    // nothing.
    onHeight(height) {
      loading.remove();
      frame.style.height = `${height}px`;
      view.requestMeasure();
    },
    // Runs only when no height ever came, so the loading text is still in place and can give way
    // to a plain link.
    onSilence() {
      frame.remove();
      loading.replaceWith(
        buildElement(
          "p",
          { class: "cm-media-embed-fallback" },
          "Could not load post ",
          buildElement("a", { href: url, target: "_blank", rel: "noopener noreferrer", text: url }),
        ),
      );
      view.requestMeasure();
    },
  });
  return [loading, frame];
}

/** Posts tell their height again and again, for as long as they are shown. */
function watchPostHeight(
  frame: HTMLIFrameElement,
  { onHeight, onSilence }: { onHeight(height: number): void; onSilence(): void },
): void {
  // One signal takes the listener off the window, whether the post has gone or never answered.
  const ending = new AbortController();
  let hasAnswered = false;
  const hear = ({ source, data }: MessageEvent) => {
    // A frame that has answered and left the page ends the listening at the next message from
    // anywhere. One that hasn't answered may merely not be attached yet, so that case is left to
    // the timer.
    if (!frame.isConnected && hasAnswered) return ending.abort();
    // All posts share the window's messages, and each may take its height only from its own
    // iframe.
    if (source !== frame.contentWindow) return;
    const message = (data as { "twttr.embed"?: { method?: unknown; params?: { height?: unknown }[] } } | null)?.[
      "twttr.embed"
    ];
    // A missing height becomes NaN, which fails the comparison below just as zero and negative
    // numbers do.
    const height = Number(message?.params?.[0]?.height);
    if (message?.method !== "twttr.private.resize" || !(height > 0)) return;
    hasAnswered = true;
    onHeight(height);
  };
  window.addEventListener("message", hear, { signal: ending.signal });
  setTimeout(() => {
    if (hasAnswered) return;
    ending.abort();
    // If the frame was taken out of the page meanwhile, there is nothing left to replace.
    if (frame.isConnected) onSilence();
  }, POST_ANSWER_MS);
}

export function createEmbedEditButton(view: EditorView, label: string): HTMLElement {
  const button = buildElement(
    "button",
    {
      type: "button",
      class: "cm-media-embed-edit",
      title: "Edit markdown",
      "aria-label": label,
      onClick: (event) => {
        event.preventDefault();
        event.stopPropagation();
        // The position is asked for at the press, because edits above may have moved the line
        // since the button was made.
        const line = view.state.doc.lineAt(view.posAtDOM(button));
        showSourceAt(view, line.to);
      },
    },
    createIcon(Pencil, 14),
  );
  return button;
}

/** Shows videos and posts in place of their addresses. */
export const mediaEmbeds: Extension = blockReplacements({
  find: (state) => (isInSharedWorkspace(state) ? [] : mediaLines.find(state)),
  follow: (entries, transaction) =>
    isInSharedWorkspace(transaction.startState) ? [] : mediaLines.follow(entries, transaction),
  // While the selection touches the line, the address shows as text and can be edited.
  isRevealed: (state, { from, to }) => selectionTouches(state, from, to),
  createWidget: (_, media) => new MediaEmbedWidget(media),
});
