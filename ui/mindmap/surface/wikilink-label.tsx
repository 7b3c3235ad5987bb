/*
 * Renders a node's inline Markdown into a span that React itself leaves empty, and follows the
 * links in it. Effects fill the span and attach the hover handling. A primary press on a link only
 * arms a listener, and the click that comes next decides whether the link opens.
 */
import { useEffect, useLayoutEffect, useRef } from "react";
import { openExternalLink } from "../../editor/kit/external-links";
import { installLinkHover } from "../../editor/kit/interactions/link-hover";
import { pressWikilink } from "../../editor/kit/interactions/link-presses";
import { renderInlineMarkdown } from "../../editor/kit/preview/render-markdown";
import { keepOneBox } from "../../editor/kit/preview/task-links";
import type { MindmapSurfaceProps } from "../contracts/surface";
import { useSurface } from "./surface-context";

/** A press on a link opens it unless it became a drag, or was held to look at the link. */
const PRESS_MS = 1500;
/**
 * In client pixels, the bound included: a click 3 across and 4 down from the press is 5 away and
 * still follows the link.
 */
const PRESS_REACH = 5;

export interface MindmapWikilinkLabelProps {
  readonly text: string;
  readonly className?: string;
  readonly id?: string;
}

/** A node's text with its Markdown rendered. Its links can be followed. */
export function MindmapWikilinkLabel({
  text,
  className = "canvas-mindmap-heading-label-text",
  id,
}: MindmapWikilinkLabelProps) {
  const label = useRef<HTMLSpanElement>(null);
  const { session } = useSurface();
  const { vault, noteId, onHoverWikilink } = session.props;

  // A layout effect runs before the browser paints, so the span isn't seen empty or with its
  // former text.
  useLayoutEffect(() => {
    const options = { dataModule: vault, sourceNoteId: noteId, hideBlockAnchors: true };
    if (!label.current) return;
    renderInlineMarkdown(label.current, text, options);
    keepOneBox(label.current);
  }, [vault, text, noteId]);

  useEffect(() => {
    if (label.current && onHoverWikilink) return installLinkHover(label.current, onHoverWikilink);
  }, [onHoverWikilink]);

  return (
    <span
      ref={label}
      id={id}
      className={className}
      onPointerDown={(event) => {
        const link = event.button === 0 && linkAt(event.target);
        if (link && label.current) followNextClick(label.current, link, event.nativeEvent, { vault, noteId });
      }}
    />
  );
}

function linkAt(target: EventTarget): HTMLElement | null {
  if (!(target instanceof Element) || target.closest(".md-wikilink-reconnect")) return null;
  return target.closest<HTMLElement>(".md-wikilink, a[href]");
}

function followNextClick(
  label: HTMLElement,
  link: HTMLElement,
  press: PointerEvent,
  { vault, noteId }: Pick<MindmapSurfaceProps, "vault" | "noteId">,
): void {
  const follow = (click: MouseEvent) => {
    const isLate = click.timeStamp - press.timeStamp > PRESS_MS;
    const distance = Math.hypot(click.clientX - press.clientX, click.clientY - press.clientY);
    // Rendering the text again between press and click may replace the link's element, and one
    // that has left the label is no longer followed.
    if (isLate || distance > PRESS_REACH || !label.contains(link)) return;
    const isWikilink = link.matches(".md-wikilink");
    const source = link.dataset["wikilinkSourceNoteId"] || noteId;
    if (isWikilink && !pressWikilink(link, link, source, vault)) return;
    click.preventDefault();
    click.stopPropagation();
    const address = link.getAttribute("href");
    if (!isWikilink && address) void openExternalLink(address);
  };
  // Capturing on the window comes before handlers further down, so stopPropagation keeps a
  // followed click from them. The next click uses the listener up, even when it is refused.
  window.addEventListener("click", follow, { capture: true, once: true });
}
