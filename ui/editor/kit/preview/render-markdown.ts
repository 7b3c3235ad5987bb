import { linkDefinitionsIn } from "../../../note/links/link-definitions";
import { isOutsideEvent } from "../../../note/properties/field-class";
import { countLineFeeds } from "../../../note/text/line-ends";
import type { LinkPolicy } from "../contracts/link-policy";
import { type InlineContext, renderInlineText } from "./inline-text";
import { type MarkdownBlock, readMarkdownBlocks } from "./markdown-blocks";
import type { LinkData, MarkdownBlockHost, MountedBlock } from "./ports";
import { type PreviewImageOptions, type ResolveAssetPath, resolvePreviewImages } from "./preview-images";
import { type CodeBlockRenderer, type RenderContext, renderPreviewBlock, type TickTask } from "./render-blocks";
import { previewServices } from "./services";
import { resolveRenderedWikilinks } from "./wikilinks";
import "../markdown/callouts.css";
import "./preview.css";

export interface InlineMarkdownOptions {
  readonly sourceNoteId?: string;
  /** The note's id and property values, for properties that the text names. */
  readonly sourceNoteContext?: unknown;
  readonly linkPolicy?: LinkPolicy | null;
  /** Where the text's links lead. */
  readonly dataModule: LinkData | null;
  /** The text is somebody else's. Always so in a shared workspace. */
  readonly untrustedSharedContent?: boolean;
  /** False: pictures of the web show as links. */
  readonly remoteImages?: boolean;
  readonly renderLinks?: boolean;
  readonly hideBlockAnchors?: boolean;
}

export interface RenderMarkdownOptions extends Omit<InlineMarkdownOptions, "renderLinks"> {
  /** Renderers for code of certain languages. Never used for somebody else's text. */
  readonly customCodeBlockRenderers?:
    | ReadonlyMap<string, CodeBlockRenderer>
    | Readonly<Record<string, CodeBlockRenderer>>;
  readonly markdownBlockHost?: MarkdownBlockHost | null;
  readonly readOnly?: boolean;
  readonly interactive?: boolean;
  /** Without it, the boxes of tasks can't be pressed. */
  readonly tickTask?: TickTask | null;
  readonly signal?: AbortSignal;
  /** Finds the files of pictures in another way than the vault's. */
  readonly resolveAssetPath?: ResolveAssetPath;
  /** More of the text is still to come: what it leaves open shows as it will be. */
  readonly isUnfinished?: boolean;
  /** False leaves links as they are first drawn. */
  readonly resolveWikilinks?: boolean;
  readonly resolveWikilinkTarget?: LinkData["resolveWikilinkTarget"];
}

/** What the latest rendering of each element mounted. */
const mounted = new WeakMap<HTMLElement, MountedBlock[]>();

/**
 * As much text as stands in the element when the call returns: some screens. Of a longer text the rest follows in
 * parts, each laid out only when it comes near the window; a long page would be slow to scroll and to render otherwise.
 */
const RENDERED_AT_ONCE = 20_000;
const PART_SIZE = 8_000;
/** In lines. The parts of a longer list follow each other without a gap. */
const LONGEST_LIST = 300;
/** How long the page may wait for the next answer while the rest is rendered. */
const SLICE_MS = 10;
const LINE_HEIGHT = 1.5;

/**
 * Shows a Markdown text in an element, read-only. The answer gives the links whose targets were looked up, once
 * everything stands.
 */
export async function renderMarkdown(
  element: HTMLElement,
  markdown: unknown,
  options: RenderMarkdownOptions,
): Promise<readonly HTMLElement[]> {
  const text = String(markdown ?? "");
  const context = {
    ...startRendering(element, options),
    linkDefinitions: linkDefinitionsIn(text),
    equations: { count: 0 },
    ...(options.isUnfinished && { textSoFar: text.trimEnd() }),
  };
  const blocks = readMarkdownBlocks(text, 0, LONGEST_LIST);
  const rest = appendBlocks(element, blocks, RENDERED_AT_ONCE, context);
  const showPictures = () => resolvePreviewImages(element, picturesOf(options, context.isCurrent));
  void showPictures();
  if (rest) await appendParts(element, blocks, rest, countLineFeeds(text) + 1, context);
  if (context.unfinished.length > 0) await finishBlocks(context);
  if (!context.isCurrent()) return [];
  void showPictures();
  const links = resolveRenderedWikilinks(element, options).catch(() => []);
  await Promise.allSettled(context.pendingBlockMounts);
  return links;
}

function picturesOf(
  options: Omit<RenderMarkdownOptions, "renderLinks">,
  isCurrent: () => boolean,
): PreviewImageOptions {
  const { dataModule: data, sourceNoteId = "", signal, resolveAssetPath } = options;
  return { data, sourceNoteId, isCurrent, ...(signal && { signal }), ...(resolveAssetPath && { resolveAssetPath }) };
}

function startRendering(element: HTMLElement, options: RenderMarkdownOptions): RenderContext {
  for (const block of mounted.get(element) ?? []) release(block);
  const mountedBlocks: MountedBlock[] = [];
  mounted.set(element, mountedBlocks);
  element.replaceChildren();
  element.classList.add("md");
  const renderers = options.customCodeBlockRenderers;
  return {
    ...inlineContext(options),
    hideBlockAnchors: options.hideBlockAnchors === true,
    customRenderers: renderers instanceof Map ? renderers : renderers ? new Map(Object.entries(renderers)) : null,
    markdownBlockHost: options.markdownBlockHost ?? previewServices().markdownBlockHost?.() ?? null,
    mountedBlocks,
    pendingBlockMounts: [],
    unfinished: [],
    isCurrent: () => mounted.get(element) === mountedBlocks,
    readOnly: options.readOnly !== false,
    interactive: options.interactive === true,
    tickTask: options.tickTask ?? null,
    ...(options.signal && { signal: options.signal }),
  };
}

function inlineContext(options: InlineMarkdownOptions): InlineContext & { readonly untrustedSharedContent: boolean } {
  const { dataModule } = options;
  return {
    sourceNoteId: options.sourceNoteId ?? "",
    sourceNoteContext: options.sourceNoteContext,
    linkPolicy: options.linkPolicy ?? null,
    dataModule,
    remoteImages: options.remoteImages !== false,
    untrustedSharedContent:
      options.untrustedSharedContent === true || dataModule?.workspaceContext.kind === "shared-workspace",
  };
}

function release(block: MountedBlock): void {
  try {
    block.destroy();
  } catch (error) {
    console.warn("A block of a plug-in did not end cleanly", error);
  }
}

/** Renders blocks up to a size, and gives the first one beyond it; null at the end of the text. */
function appendBlocks(
  element: HTMLElement,
  blocks: Iterator<MarkdownBlock>,
  limit: number,
  context: RenderContext,
): MarkdownBlock | null {
  const content = document.createDocumentFragment();
  let size = 0;
  let next = blocks.next();
  for (; !next.done && size < limit; next = blocks.next()) {
    renderPreviewBlock(content, next.value, context);
    size += sizeOf(next.value);
  }
  element.append(content);
  return next.done ? null : next.value;
}

function sizeOf(block: MarkdownBlock): number {
  const lines = block.lineEnd - block.lineStart;
  return Math.max(lines * 60, "content" in block ? block.content.length : 0);
}

/** Renders the rest of a long text part by part, above an empty stretch about as high as what is missing. */
async function appendParts(
  element: HTMLElement,
  blocks: Iterator<MarkdownBlock>,
  first: MarkdownBlock,
  lineCount: number,
  context: RenderContext,
): Promise<void> {
  const missing = document.createElement("div");
  const keepRoom = (line: number) => {
    missing.style.height = `${(lineCount - line) * LINE_HEIGHT}em`;
  };
  keepRoom(first.lineStart);
  element.append(missing);
  let started = Number.NEGATIVE_INFINITY;
  let block: MarkdownBlock | undefined = first;
  while (block) {
    const part = document.createElement("div");
    part.className = "md-part";
    // In the page from the start: what is drawn later asks whether its place is still there.
    missing.before(part);
    const start: number = block.lineStart;
    let end = start;
    for (let size = 0; block && size < PART_SIZE; ) {
      if (performance.now() - started > SLICE_MS) {
        await nextSlice();
        if (!context.isCurrent() || context.signal?.aborted) return;
        started = performance.now();
      }
      renderPreviewBlock(part, block, context);
      size += sizeOf(block);
      end = block.lineEnd;
      const next: IteratorResult<MarkdownBlock, unknown> = blocks.next();
      block = next.done ? undefined : next.value;
    }
    // Once laid out, the part remembers its true height.
    part.style.containIntrinsicHeight = `auto ${(end - start) * LINE_HEIGHT}em`;
    keepRoom(end);
  }
  missing.remove();
}

async function finishBlocks(context: RenderContext): Promise<void> {
  for (const block of context.unfinished) {
    let isDone = false;
    while (!isDone) {
      await nextSlice();
      if (!context.isCurrent() || context.signal?.aborted) return;
      const started = performance.now();
      do isDone = block.next().done === true;
      while (!isDone && performance.now() - started < SLICE_MS);
    }
  }
}

/** Lets the page paint and answer first. */
function nextSlice(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve);
  });
}

/** Shows one line of Markdown, such as a title or the value of a property, in an element. */
export function renderInlineMarkdown(element: HTMLElement, text: unknown, options: InlineMarkdownOptions): HTMLElement {
  element.replaceChildren();
  element.classList.add("md", "md--inline");
  const shown = String(text ?? "");
  const context = inlineContext(options);
  renderInlineText(element, shown, {
    ...context,
    remoteImages: context.remoteImages && !(shown.includes("![") && isOfOutsideEvent(options)),
    hideBlockAnchors: options.hideBlockAnchors === true,
    renderLinks: options.renderLinks !== false,
  });
  // Whoever draws another text into the element takes these pictures out of the page.
  void resolvePreviewImages(
    element,
    picturesOf(options, () => true),
  );
  return element;
}

function isOfOutsideEvent({ sourceNoteId, dataModule }: InlineMarkdownOptions): boolean {
  const note = sourceNoteId && dataModule?.getFile?.(sourceNoteId);
  return Boolean(note && isOutsideEvent(note.custom ?? {}));
}
