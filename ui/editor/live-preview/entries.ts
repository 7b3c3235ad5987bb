/*
 * Gathers the extensions of the live preview into two records, whose keys name the feature that
 * each group belongs to. The drawing of formulas is listed with the wikilinks, while the key for
 * formulas holds the arrow keys that enter blocks.
 */
import { caretTracking } from "../kit/caret";
import type { KitEntries } from "../kit/positions";
import type { NoteEditorEntries } from "../note-editor/contracts";
import { arrowsEnterBlocks } from "./block-replacements";
import { habitLogs } from "./habit-logs";
import { highlightedText } from "./highlighted-text";
import { htmlEmbeds } from "./html-embeds";
import { inlineDecorations } from "./inline-decorations";
import { lineDecorations } from "./line-decorations";
import { listGuides } from "./list-guides";
import { drawnMath } from "./math";
import { mediaEmbeds } from "./media-embeds";
import { mermaidBlocks } from "./mermaid-blocks";
import { playerEmbeds } from "./player-embeds";
import { readOnlySelection } from "./read-only-selection";
import { textDirection } from "./text-direction";
import { toldLines } from "./told-lines";
import "./live-preview.css";

// What draws Markdown as a finished page while it is edited.

export const kitEntries: KitEntries = {
  wikilinkPreview: [caretTracking, drawnMath, inlineDecorations, textDirection],
  // This entry is a function because the highlighter comes from the caller. Without one it gives
  // an empty list, which is a valid extension that adds nothing.
  syntaxHighlighting: ({ highlight }) => (highlight ? highlightedText(highlight) : []),
  mathPreview: arrowsEnterBlocks,
  listGuides,
};

export const noteEntries: NoteEditorEntries = {
  livePreview: [lineDecorations, toldLines],
  diagrams: [mermaidBlocks, habitLogs, htmlEmbeds, mediaEmbeds, playerEmbeds, readOnlySelection],
};
