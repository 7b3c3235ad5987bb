import { renderMermaidSvg } from "./diagram-renderer";
import { createMermaidView } from "./mermaid-view";
import { parseDiagramSizing } from "./sizing";

/**
 * Draws a fence's diagram into its place in a preview. Code that is no diagram shows as the code it is. Never
 * fails, and touches only a place that is still in the page.
 */
export async function renderMermaidBlock(
  placeholder: HTMLElement,
  { content, info }: { readonly content: string; readonly info: string },
  createFallback: () => HTMLElement,
): Promise<void> {
  try {
    const svg = await renderMermaidSvg(content);
    if (!placeholder.isConnected) return;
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
    if (placeholder.isConnected) placeholder.replaceWith(createFallback());
  }
}
