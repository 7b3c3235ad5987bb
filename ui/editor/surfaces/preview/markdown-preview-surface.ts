import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { HoverCallback } from "../../kit/contracts/link-hover";
import { installLinkHover } from "../../kit/interactions/link-hover";
import { installPreviewInteractions } from "../../kit/interactions/preview-interactions";
import type { ResolveAssetPath } from "../../kit/preview/preview-images";
import { renderMarkdown } from "../../kit/preview/render-markdown";
import { guarded } from "../guarded";
import { linkEmbeds, showsNotes } from "./preview-embeds";
import { leasePropertyContext, type SourceNoteContext, sourceNoteContextFromRecord } from "./source-note-context";
import { tickTasksOf } from "./tick-tasks";
import { createWidgetPreviewRenderers } from "./widget-previews";

/** A text that may change, such as an open note or a part of one. */
export interface PreviewContentSource {
  getCurrent?(): unknown;
  getText?(): string;
  subscribe?(listener: () => void, options?: { readonly emitCurrent?: boolean }): () => void;
}

type FindContext = (noteId: string, record: unknown) => SourceNoteContext | null | undefined;

export interface MarkdownPreviewOptions {
  /** Where links, tags, pictures and embedded notes come from, and where ticks go. */
  readonly data: VaultDataLayer | null;
  /** Shown without a source, and until it has a text. */
  readonly content?: string;
  readonly contentSource?: PreviewContentSource | null;
  /** Whose text it is, whole or in part. Tasks can be ticked only in a text whose note is named. */
  readonly sourceNoteId?: string;
  /** Tasks can't be ticked. */
  readonly readOnly?: boolean;
  /** The notes in which this text is embedded, outermost first. Null: notes in the text are links. */
  readonly embeddedIn?: readonly string[] | null;
  readonly sourceNoteContext?: SourceNoteContext | null;
  readonly getSourceNoteContext?: FindContext;
  readonly resolveSourceNoteContext?: FindContext;
  readonly hideBlockAnchors?: boolean;
  readonly resolveAssetPath?: ResolveAssetPath;
  readonly onHoverWikilink?: HoverCallback | null;
  readonly onRendered?: (result: { readonly container: HTMLElement; readonly content: string }) => void;
}

/**
 * Shows a Markdown text as it reads, and follows it. Its links, tags and tasks can be pressed: what is pressed opens in
 * the workspace, unless the page around it has a way of its own.
 */
export function mountMarkdownPreviewSurface(
  container: HTMLElement,
  options: MarkdownPreviewOptions,
): { destroy(): void } {
  const { contentSource = null, data, readOnly = false, resolveAssetPath, onRendered, embeddedIn = [] } = options;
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
      dataModule: data,
      tickTask: readOnly ? null : tickTasksOf(data, sourceNoteId, content),
      hideBlockAnchors: options.hideBlockAnchors === true,
      // The beginning of a text stands in a list, which has a way of its own for keys.
      interactive: embeddedIn !== null,
      customCodeBlockRenderers: createWidgetPreviewRenderers({
        store: data,
        sourceNoteId,
        signal,
        onCleanup: (cleanup) => own.push(cleanup),
      }),
      signal,
      ...(resolveAssetPath && { resolveAssetPath }),
    });
    const isCurrent = () => !signal.aborted;
    const showEmbedded = () => {
      linkEmbeds(container, { sourceNoteId, dataModule: data }, embeddedIn === null);
      if (embeddedIn === null || !showsNotes(container)) return;
      // It brings the handling of open notes along, which most texts don't need.
      void import("../transclusion/preview-host").then(({ showEmbeddedNotes }) => {
        if (isCurrent()) showEmbeddedNotes(container, { vault: data, sourceNoteId, embeddedIn, readOnly, signal });
      });
    };
    showEmbedded();
    guarded(() => onRendered?.({ container, content }));
    // The end of a long text comes later.
    void done.then(() => {
      if (isCurrent()) showEmbedded();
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
    installPreviewInteractions(container, { vault: data, sourceNoteId: options.sourceNoteId ?? "" }),
    installLinkHover(container, options.onHoverWikilink),
  ];
  return {
    destroy() {
      cancelAnimationFrame(frame);
      for (const end of endings) if (end) guarded(end);
      endRendering();
      // Also ends what plug-ins show in the text.
      void renderMarkdown(container, "", { dataModule: null });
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
