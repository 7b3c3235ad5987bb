import mermaid from "mermaid";

// No diagram may run anything, and a failure is an error, never a picture of one. Labels are never HTML here.
mermaid.initialize({
  startOnLoad: false,
  securityLevel: "strict",
  suppressErrorRendering: true,
  // The one theme that takes its colours from the page, so that a drawing fits both light and dark.
  theme: "base",
  // These alone can't come from the page. They can be told apart on both grounds.
  themeVariables: { xyChart: { plotColorPalette: "#6a94b8, #c98a4b, #6fa67a, #9b86c9, #c97b8b" } },
});

export async function renderDiagram(id: string, text: string): Promise<string> {
  return (await mermaid.render(id, text)).svg;
}
