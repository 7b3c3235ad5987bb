import { getWorkspaceScope } from "../../../vault/data-layer/workspace-scope";
import type { LinkPolicy } from "../contracts/link-policy";
import { type InlineContext, renderInlineText } from "./inline-text";
import { type MarkdownBlock, parseMarkdownBlocks } from "./markdown-blocks";
import type { LinkData, MarkdownBlockHost, MountedBlock } from "./ports";
import { type CodeBlockRenderer, type RenderContext, renderPreviewBlock } from "./render-blocks";
import { previewServices } from "./services";
import { resolveRenderedWikilinks } from "./wikilinks";
import "../markdown/callouts.css";
import "./preview.css";

interface WorkspaceKind {
  readonly kind: string;
}

export interface InlineMarkdownOptions {
  readonly sourceNoteId?: string;
  /** The note's id and property values, for properties that the text names. */
  readonly sourceNoteContext?: unknown;
  readonly linkPolicy?: LinkPolicy | null;
  /** The open vault when left out. */
  readonly dataModule?: LinkData | null;
  /** The text is somebody else's. Always so in a shared workspace. */
  readonly untrustedSharedContent?: boolean;
  readonly workspaceContext?: WorkspaceKind;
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
  readonly signal?: AbortSignal;
  /** False leaves links as they are first drawn. */
  readonly resolveWikilinks?: boolean;
  readonly resolveWikilinkTarget?: LinkData["resolveWikilinkTarget"];
}

/** What the latest rendering of each element mounted. */
const mounted = new WeakMap<HTMLElement, MountedBlock[]>();

/**
 * As much text as is rendered before the call returns: some screens. Of a longer text the other blocks stand in
 * their places with their plain text and are rendered from the top down, without holding up the page.
 */
const RENDERED_AT_ONCE = 60_000;
const SLICE_MS = 12;

/**
 * Shows a Markdown text in an element, read-only. The answer gives the links whose targets were looked up, once
 * everything stands.
 */
export async function renderMarkdown(
  element: HTMLElement,
  markdown: unknown,
  options: RenderMarkdownOptions = {},
): Promise<readonly HTMLElement[]> {
  const context = startRendering(element, options);
  const blocks = parseMarkdownBlocks(String(markdown ?? ""));
  const waiting = appendBlocks(element, blocks, context);
  if (waiting.length > 0) await renderWaiting(waiting, context);
  if (!context.isCurrent()) return [];
  const links = resolveRenderedWikilinks(element, options).catch(() => []);
  await Promise.allSettled(context.pendingBlockMounts);
  return links;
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
    isCurrent: () => mounted.get(element) === mountedBlocks,
    workspaceContext: options.workspaceContext ?? getWorkspaceScope().context,
    readOnly: options.readOnly !== false,
    interactive: options.interactive === true,
    ...(options.signal && { signal: options.signal }),
  };
}

function inlineContext(options: InlineMarkdownOptions): InlineContext & { readonly untrustedSharedContent: boolean } {
  const workspaces: (WorkspaceKind | undefined)[] = [options.workspaceContext, getWorkspaceScope().context];
  return {
    sourceNoteId: options.sourceNoteId ?? "",
    sourceNoteContext: options.sourceNoteContext,
    linkPolicy: options.linkPolicy ?? null,
    dataModule: options.dataModule ?? null,
    untrustedSharedContent:
      options.untrustedSharedContent === true || workspaces.some((workspace) => workspace?.kind === "shared-workspace"),
  };
}

function release(block: MountedBlock): void {
  try {
    block.destroy();
  } catch (error) {
    console.warn("A block of a plug-in did not end cleanly", error);
  }
}

interface WaitingBlock {
  readonly block: MarkdownBlock;
  readonly place: HTMLElement;
}

/** Renders the first screens and holds a place for every block below them. */
function appendBlocks(element: HTMLElement, blocks: readonly MarkdownBlock[], context: RenderContext): WaitingBlock[] {
  const waiting: WaitingBlock[] = [];
  const page = document.createDocumentFragment();
  // Blocks are built beside the page and put into it together.
  const parent = page as unknown as HTMLElement;
  let rendered = 0;
  for (const block of blocks) {
    if (rendered < RENDERED_AT_ONCE) {
      renderPreviewBlock(parent, block, context);
      rendered += sizeOf(block);
      continue;
    }
    const place = document.createElement("div");
    place.className = block.type === "blank" ? "md-blank-line" : "md-waiting";
    if (block.type !== "blank") waiting.push({ block, place });
    if ("content" in block) place.textContent = block.content;
    page.append(place);
  }
  element.append(page);
  return waiting;
}

function sizeOf(block: MarkdownBlock): number {
  // An element costs about as much as some words.
  return 40 + ("content" in block ? block.content.length : (block.lineEnd - block.lineStart) * 60);
}

async function renderWaiting(waiting: readonly WaitingBlock[], context: RenderContext): Promise<void> {
  let started = 0;
  for (const { block, place } of waiting) {
    if (!place.parentNode) continue;
    if (performance.now() - started > SLICE_MS) {
      await nextSlice();
      if (!context.isCurrent() || context.signal?.aborted) return;
      started = performance.now();
    }
    const holder = document.createDocumentFragment();
    renderPreviewBlock(holder as unknown as HTMLElement, block, context);
    place.replaceWith(holder);
  }
}

/** Lets the page paint and answer first. */
function nextSlice(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve);
  });
}

/** Shows one line of Markdown, such as a title, in an element. */
export function renderInlineMarkdown(
  element: HTMLElement,
  text: unknown,
  options: InlineMarkdownOptions = {},
): HTMLElement {
  element.replaceChildren();
  element.classList.add("md");
  renderInlineText(element, String(text ?? ""), {
    ...inlineContext(options),
    hideBlockAnchors: options.hideBlockAnchors === true,
    renderLinks: options.renderLinks !== false,
  });
  return element;
}
