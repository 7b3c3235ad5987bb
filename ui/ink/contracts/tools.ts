/** The tools that write strokes. "draw" makes drawings, which stay where they are while writing flows. */
export type InkDrawingToolName = "write" | "draw" | "highlighter";

/** The tools of the ink toolbar. Those that don't write change what is there, or move the page. */
export type InkToolName = InkDrawingToolName | "eraser" | "select" | "space" | "lines" | "hand";
