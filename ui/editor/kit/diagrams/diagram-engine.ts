import mermaid from "mermaid";

/** The page on which a diagram is to stand. */
export interface DiagramPage {
  readonly isDark: boolean;
  /** Texts are measured in these fonts. */
  readonly fontFamily: string;
}

/** Charts of time are drawn as wide as there is room. Made narrower afterwards, their words would be too small to read. */
const READING_WIDTH = 640;

// No diagram may run anything, and a failure is an error, never a picture of one. Labels are never HTML here.
mermaid.initialize({ startOnLoad: false, securityLevel: "strict", suppressErrorRendering: true });

/**
 * Draws a diagram in the colours of a page. Those that its author chose were chosen for a light one, unless their theme
 * says otherwise: such a drawing tells for which ground it was made.
 */
export async function renderDiagram(id: string, text: string, { isDark, fontFamily }: DiagramPage): Promise<string> {
  const draw = async (theme: "dark" | "default") =>
    (await mermaid.render(id, text, { config: { theme, fontFamily }, availableWidth: READING_WIDTH })).svg;
  const { theme, themeVariables } = (await mermaid.parse(text)).config;
  if (!theme && !Object.entries(themeVariables ?? {}).some(isColour)) {
    const svg = await draw(isDark ? "dark" : "default");
    if (!isDark || !COLOURED_PART.test(svg)) return svg;
  }
  const ground = theme && /dark/.test(theme) ? "dark" : "light";
  return (await draw("default")).replace("<svg ", `<svg data-made-for="${ground}" `);
}

/** All but sizes and fonts. */
function isColour([name, value]: readonly [name: string, value: unknown]): boolean {
  return name !== "fontFamily" && !/^[\d.]/.test(String(value));
}

/**
 * Regions and lines in a colour of their own, upon which words and lines would have the page's, and words in one upon the
 * page's.
 */
const COLOURED_PART = new RegExp(
  [
    `class="(?:cluster"[^>]*><rect|rect"|outer"|treemapLeaf")[^>]* fill="(?!var\\()`,
    `class="(?:edge [^>]*><path|c4-rel)[^>]* stroke="(?!var\\()`,
    `class="node [^>]*><\\w+[^>]* fill="var\\([^>]*>(?:<path[^>]*>)*<text[^>]* fill="(?!var\\()`,
  ].join("|"),
);
