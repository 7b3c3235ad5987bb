import type { HoverCallback } from "../../kit/contracts/link-hover";
import { installLinkHover } from "../../kit/interactions/link-hover";
import { installPreviewInteractions } from "../../kit/interactions/preview-interactions";
import { renderMarkdown } from "../../kit/preview/render-markdown";
import { guarded } from "../guarded";
import { type PreviewAssets, type ResolveAssetPath, resolvePreviewImages } from "./preview-images";
import { leasePropertyContext, type SourceNoteContext, sourceNoteContextFromRecord } from "./source-note-context";
import { createWidgetPreviewRenderers } from "./widget-previews";

/** A text that may change, such as an open note or a part of one. */
export interface PreviewContentSource {
  getCurrent?(): unknown;
  getText?(): string;
  subscribe?(listener: () => void, options?: { readonly emitCurrent?: boolean }): () => void;
}

type FindContext = (noteId: string, record: unknown) => SourceNoteContext | null | undefined;

export interface MarkdownPreviewOptions {
  /** Shown without a source, and until it has a text. */
  readonly content?: string;
  readonly contentSource?: PreviewContentSource | null;
  readonly sourceNoteId?: string;
  readonly sourceNoteContext?: SourceNoteContext | null;
  readonly getSourceNoteContext?: FindContext;
  readonly resolveSourceNoteContext?: FindContext;
  readonly hideBlockAnchors?: boolean;
  readonly dataApi?: PreviewAssets | null;
  readonly resolveAssetPath?: ResolveAssetPath;
  readonly onHoverWikilink?: HoverCallback | null;
  readonly installInteractions?: boolean;
  readonly onRendered?: (result: { readonly container: HTMLElement; readonly content: string }) => void;
}

/** Shows a Markdown text read-only, and follows it. */
export function mountMarkdownPreviewSurface(
  container: HTMLElement,
  options: MarkdownPreviewOptions,
): { destroy(): void } {
  const { contentSource = null, dataApi = null, resolveAssetPath, onRendered } = options;
  let rendering = new AbortController();
  let cleanups: (() => void)[] = [];
  let shown: string | null = null;
  let frame = 0;

  const endRendering = () => {
    rendering.abort();
    for (const cleanup of cleanups.splice(0)) guarded(cleanup);
  };

  const render = () => {
    endRendering();
    const content = readSourceText(contentSource) ?? options.content ?? "";
    shown = content;
    rendering = new AbortController();
    cleanups = [];
    const { signal } = rendering;
    const own = cleanups;
    const context = findContext(options);
    const sourceNoteId = context?.sourceNoteId ?? options.sourceNoteId ?? "";
    const done = renderMarkdown(container, content, {
      sourceNoteId,
      sourceNoteContext: context,
      hideBlockAnchors: options.hideBlockAnchors === true,
      customCodeBlockRenderers: createWidgetPreviewRenderers({
        sourceNoteId,
        signal,
        onCleanup: (cleanup) => own.push(cleanup),
      }),
      signal,
    });
    const isCurrent = () => !signal.aborted;
    const images = { dataApi, sourceNoteId, isCurrent, signal, ...(resolveAssetPath && { resolveAssetPath }) };
    void resolvePreviewImages(container, images);
    guarded(() => onRendered?.({ container, content }));
    // The end of a long text comes later.
    void done.then(() => {
      if (isCurrent()) void resolvePreviewImages(container, images);
    });
  };

  // Who types beside the preview sees it follow once a frame.
  const renderSoon = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(render);
  };
  render();
  const later = { emitCurrent: false };
  const endings = [
    contentSource?.subscribe?.(() => {
      if (readSourceText(contentSource) !== shown) renderSoon();
    }, later),
    findContext(options)?.subscribeProperties?.(() => {
      if (shown?.includes("{=")) renderSoon();
    }),
    options.installInteractions === true
      ? installPreviewInteractions(container, { sourceNoteId: options.sourceNoteId ?? "" })
      : undefined,
    installLinkHover(container, options.onHoverWikilink),
  ];
  return {
    destroy() {
      cancelAnimationFrame(frame);
      for (const end of endings) if (end) guarded(end);
      endRendering();
      // Also ends what plug-ins show in the text.
      void renderMarkdown(container, "");
    },
  };
}

/** The text of a source, however its owner wraps it; null when it has none. */
export function readSourceText(source: PreviewContentSource | null): string | null {
  const current = source?.getCurrent?.() ?? source?.getText?.();
  if (typeof current === "string") return current;
  const { text, body, content } = (current ?? {}) as Readonly<Record<string, unknown>>;
  const found = [text, body, content].find((value) => typeof value === "string");
  return (found as string | undefined) ?? null;
}

function findContext(options: MarkdownPreviewOptions): SourceNoteContext | null {
  const { contentSource, sourceNoteId = "", getSourceNoteContext, resolveSourceNoteContext } = options;
  if (options.sourceNoteContext) return options.sourceNoteContext;
  const live = leasePropertyContext(contentSource, sourceNoteId);
  if (live) return live;
  const record = contentSource?.getCurrent?.();
  try {
    const find = getSourceNoteContext ?? resolveSourceNoteContext ?? sourceNoteContextFromRecord;
    return find(sourceNoteId, record) ?? null;
  } catch {
    return null;
  }
}
