/*
 * Draws real diagrams for a dark page and reads from the SVG which colours were used. The table
 * checks the mark for the ground, and the last test checks the colour of words on a fill that the
 * author chose.
 */
import { expect, it } from "vitest";
import { renderDiagram } from "./diagram-engine";

const drawFor = (text: string, isDark: boolean) => renderDiagram("drawing", text, { isDark, fontFamily: "sans-serif" });

// Null stands for a drawing that took the page's dark colours. A fontSize of "20px" begins with a
// digit and counts as no colour, whereas "#f00" for pie1 does.
it.each([
  ["flowchart LR\n subgraph one\n A-->|b|C\n end\n style A fill:#f9f", null],
  ["sequenceDiagram\n autonumber\n A->>B: hi\n loop often\n B->>A: ho\n end", null],
  ["classDiagram\n A <|-- B : is\n namespace C {\n class D\n }", null],
  ["erDiagram\n A ||--o{ B : has", null],
  ["stateDiagram-v2\n [*] --> A\n state A {\n B --> C\n }", null],
  ['%%{init: {"themeVariables": {"fontSize": "20px"}}}%%\nflowchart LR\n A-->B', null],
  ["flowchart LR\n A-->B\n style A color:#00f", "light"],
  ["classDiagram\n class A { +x }\n style A color:#000", "light"],
  ["flowchart LR\n subgraph one\n A-->B\n end\n style one fill:#ffc", "light"],
  ["flowchart LR\n A-->B\n linkStyle 0 stroke:#333", "light"],
  ["sequenceDiagram\n rect rgb(230, 240, 255)\n A->>B: hi\n end", "light"],
  ['---\nconfig:\n  themeVariables:\n    pie1: "#f00"\n---\npie\n "a" : 1', "light"],
  ['%%{init: {"theme": "forest"}}%%\nflowchart LR\n A-->B', "light"],
  ['%%{init: {"theme": "dark"}}%%\nflowchart LR\n A-->B', "dark"],
])("tells for which ground the colours of %j were chosen", async (text, ground) => {
  const svg = await drawFor(text, true);
  expect(/^<svg data-made-for="(\w+)"/.exec(svg)?.[1] ?? null).toBe(ground);
});

it("writes on a colour of the author's so that it can be read", async () => {
  const text = "flowchart LR\n A[Pink]\n style A fill:#f9f";
  // The fill alone causes no redrawing in light colours, so black words must come from the dark
  // drawing itself.
  expect(await drawFor(text, true)).toMatch(/<text fill="#000000"[^>]*>Pink</);
});
