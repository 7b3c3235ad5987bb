import { type RefObject, useEffect, useRef } from "react";
import { messageOf } from "../../shared/error-message";
import type { HoverCallback } from "../editor/kit/contracts/link-hover";
import { clampPreviewParagraphs } from "../editor/kit/preview/clamp-blocks";
import { readMarkdownBlocks } from "../editor/kit/preview/markdown-blocks";
import { withLinks } from "../editor/surfaces/drawing/drawing-svg";
import {
  mountMarkdownPreviewSurface,
  type PreviewContentSource,
} from "../editor/surfaces/preview/markdown-preview-surface";
import { sourceNoteContextFromRecord } from "../editor/surfaces/preview/source-note-context";
import { buildElement } from "../kit/build-element";
import type { ItemTarget } from "../records/item-card/targets";
import type { NoteRecord } from "../vault/data-layer/operations/notes";
import type { ItemCardData, ItemCardDataApi } from "./contracts";
import { InkCardView, type InkCardViewProps } from "./ink-card-view";
import { markInteractiveNoDrag, tagMarkdownSourceLines } from "./preview-blocks";
import "./item-card.css";

export interface ItemCardPreviewProps {
  readonly data: ItemCardData;
  readonly target: ItemTarget | null;
  readonly title: string;
  readonly api: ItemCardDataApi;
  /** A text that may change while it is shown, such as that of an open note. */
  readonly contentSource?: PreviewContentSource | null;
  readonly onHoverLink?: HoverCallback | null;
  /** What can be done with handwriting on the card. */
  readonly ink?: Omit<InkCardViewProps, "noteId"> | undefined;
  readonly className?: string;
  /** Added when what is shown fills the area: a picture, a drawing, a PDF. */
  readonly fitClassName?: string;
}

/** What an item looks like inside: a note's text, a picture, the pages of a PDF, a drawing. */
export function ItemCardPreview(props: ItemCardPreviewProps) {
  const { data, target, title, api, contentSource, onHoverLink, ink, className = "", fitClassName = "" } = props;
  const isFitted = Boolean(data.drawingSvg || data.assetUrl || data.pdfUrl || data.ink);
  const classes = ["quimbel-item-card-preview", className];
  if (isFitted) classes.push("quimbel-item-card-preview--fit", fitClassName);
  const content = () => {
    if (data.loading) return <PreviewNote text="Loading..." />;
    if (data.missing) return <PreviewNote text={unreadableText(target, data)} />;
    if (data.drawingSvg) return <DrawingPicture svg={data.drawingSvg} />;
    if (data.ink && data.meta) return <InkCardView {...ink} noteId={data.meta.id} />;
    if (data.assetUrl) return <CardImage url={data.assetUrl} title={title} target={target} api={api} />;
    if (data.pdfUrl) return <PdfPages url={data.pdfUrl} title={title} />;
    if (data.note?.content.trim() || contentSource) {
      return <MarkdownPreview {...{ api, contentSource, onHoverLink }} note={data.note} sourceNoteId={data.meta?.id} />;
    }
    return <PreviewNote text={target?.kind === "asset" ? target.path : "No contents"} />;
  };
  return <div className={classes.filter(Boolean).join(" ")}>{content()}</div>;
}

/** Why an item can't be shown. */
export function unreadableText(target: ItemTarget | null, { meta, deletedTitle }: ItemCardData): string {
  if (deletedTitle !== null) return target?.kind === "asset" ? "File not found" : "This note was deleted";
  if (target?.kind !== "asset" && !meta) return "Note not found";
  return meta?.locked ? "This note is locked" : "Preview unavailable";
}

export interface ClampedMarkdownPreviewProps extends MarkdownPreviewProps {
  /** How many blocks of the text are shown. */
  readonly paragraphs: number;
  readonly className?: string;
}

/** The first blocks of a note's text. */
export function ClampedMarkdownPreview({ className = "", ...preview }: ClampedMarkdownPreviewProps) {
  return <MarkdownPreview {...preview} className={`quimbel-item-card-markdown ${className}`.trim()} />;
}

interface MarkdownPreviewProps {
  readonly api: ItemCardDataApi;
  readonly note: NoteRecord | null;
  /** In place of the note's own text. */
  readonly content?: string;
  readonly contentSource?: PreviewContentSource | null | undefined;
  readonly sourceNoteId?: string | undefined;
  readonly onHoverLink?: HoverCallback | null | undefined;
}

function MarkdownPreview({
  api,
  note,
  content = note?.content ?? "",
  contentSource = null,
  sourceNoteId = note?.id ?? "",
  onHoverLink = null,
  paragraphs,
  className,
}: MarkdownPreviewProps & { readonly paragraphs?: number; readonly className?: string }) {
  const container = useRef<HTMLDivElement>(null);
  useMounted(
    container,
    (element) =>
      mountMarkdownPreviewSurface(element, {
        // A long note costs no more than what is shown of it.
        content: paragraphs === undefined ? content : beginningOf(content, paragraphs),
        contentSource,
        sourceNoteId,
        sourceNoteContext: contentSource ? null : sourceNoteContextFromRecord(sourceNoteId, note),
        hideBlockAnchors: true,
        data: api.vault ?? null,
        // The first blocks of a text shall stay small.
        embeddedIn: paragraphs === undefined ? [] : null,
        onHoverWikilink: onHoverLink,
        onRendered: (rendered) => {
          tagMarkdownSourceLines(rendered.container, rendered.content);
          if (paragraphs !== undefined) clampPreviewParagraphs(rendered.container, paragraphs);
          markInteractiveNoDrag(rendered.container);
        },
      }),
    [api, note, content, contentSource, sourceNoteId, onHoverLink, paragraphs],
  );
  return <div ref={container} className={className} />;
}

/** The text of a note up to the end of its first blocks. */
function beginningOf(content: string, blocks: number): string {
  let found = 0;
  for (const block of readMarkdownBlocks(content)) {
    if (block.type !== "blank") found += 1;
    if (found >= blocks) return content.split("\n", block.lineEnd).join("\n");
  }
  return content;
}

/** The preview owns a copy: two cards of one drawing show it at once. */
function DrawingPicture({ svg }: { readonly svg: SVGSVGElement }) {
  const container = useRef<HTMLDivElement>(null);
  useMounted(
    container,
    (element) => {
      element.replaceChildren(withLinks(svg.cloneNode(true) as SVGSVGElement));
      return { destroy: () => element.replaceChildren() };
    },
    [svg],
  );
  return <div ref={container} className="quimbel-item-card-drawing" />;
}

/** The window's policy allows no frame with what lies in its memory, so the pages are drawn. */
function PdfPages({ url, title }: { readonly url: string; readonly title: string }) {
  const container = useRef<HTMLDivElement>(null);
  useMounted(
    container,
    (element) => {
      const life = new AbortController();
      const { signal } = life;
      const load = async () => {
        const [{ mountPdfPages }, response] = await Promise.all([
          import("../viewers/pdf/pdf-pages"),
          fetch(url, { signal }),
        ]);
        await mountPdfPages(element, new Uint8Array(await response.arrayBuffer()), signal);
      };
      load().catch((error: unknown) => {
        if (signal.aborted) return;
        const text = `Preview unavailable. ${messageOf(error)}`;
        element.replaceChildren(buildElement("p", { class: "quimbel-item-card-note", text }));
      });
      return { destroy: () => life.abort() };
    },
    [url],
  );
  return <div ref={container} className="quimbel-item-card-pdf nodrag nowheel" role="img" aria-label={title} />;
}

function CardImage({
  url,
  title,
  target,
  api,
}: Pick<ItemCardPreviewProps, "title" | "target" | "api"> & { readonly url: string }) {
  const image = useRef<HTMLImageElement>(null);
  useEffect(() => {
    const element = image.current;
    if (!element || target?.kind !== "asset") return;
    const renewal = new AbortController();
    const { signal } = renewal;
    // An address ends when its file changes. A second failure is the picture's own.
    const renew = async () => {
      const next = await api.getAssetUrl?.(target.path, { signal }).catch(() => null);
      if (next && !signal.aborted) element.src = next;
    };
    element.addEventListener("error", () => void renew(), { once: true, signal });
    return () => renewal.abort();
  }, [api, target]);
  return <img ref={image} src={url} alt={title} draggable={false} />;
}

function PreviewNote({ text }: { readonly text: string }) {
  return <p className="quimbel-item-card-note">{text}</p>;
}

/** Lets something that isn't made with React live in an element until one of its inputs changes. */
function useMounted(
  container: RefObject<HTMLElement | null>,
  mount: (element: HTMLElement) => { destroy(): void },
  inputs: readonly unknown[],
): void {
  useEffect(() => {
    const mounted = container.current && mount(container.current);
    return () => mounted?.destroy();
    // biome-ignore lint/correctness/useExhaustiveDependencies: the inputs are the caller's
  }, inputs);
}
