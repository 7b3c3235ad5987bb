import { renderMermaidSvg } from "./diagram-renderer";
import { createMermaidView } from "./mermaid-view";
import { parseDiagramSizing } from "./sizing";

/**
 * Draws a fence's diagram into its place in a preview, as long as `isCurrent` says that this still shows it. Code that
 * is no diagram shows as the code it is. Never fails.
 */
export async function renderMermaidBlock(
  placeholder: HTMLElement,
  { content, info }: { readonly content: string; readonly info: string },
  isCurrent: () => boolean,
  createFallback: () => HTMLElement,
): Promise<void> {
  try {
    const svg = await renderMermaidSvg(content);
    if (!isCurrent()) return;
    const { figure, toolbar } = createMermaidView({
      svg,
      text: content,
      sizing: parseDiagramSizing(info),
      label: "Mermaid diagram",
    });
    toolbar.classList.add("quimbel-mermaid-toolbar--overlay");
    placeholder.className = "md-mermaid";
    placeholder.replaceChildren(toolbar, figure);
  } catch {
    if (isCurrent()) placeholder.replaceWith(createFallback());
  }
}
