import mermaid from "mermaid";

// No diagram may run anything, and a failure is an error, never a picture of one. Labels are never HTML here.
mermaid.initialize({
  startOnLoad: false,
  securityLevel: "strict",
  suppressErrorRendering: true,
});

export async function renderDiagram(id: string, text: string): Promise<string> {
  return (await mermaid.render(id, text)).svg;
}
