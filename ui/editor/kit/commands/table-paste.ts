import type { EditorView } from "@codemirror/view";
import { closesFence, type Fence, openFence } from "../../../note/text/fences";
import { getStructureIndex } from "../structure/structure-index";
import { pasteText } from "./insertions";

/** What stands before the tab in a list of a word processor. */
const LIST_MARKER = /^\s*(?:[·•◦▪‣§o*+–-]|(?:\d+|[a-z]|[ivx]+)[.)])\s*$/i;

/** Turns rows of a spreadsheet into a Markdown table. Everything else stays as it is, line ends included. */
export function tableFromTabSeparatedText(text: string): string {
  if (!text.includes("\t")) return text;
  const lines = text.replace(QUOTED_CELL, readQuotedCell).split(/\r?\n/);
  const result: string[] = [];
  let fence: Fence | null = null;
  let hasTable = false;
  for (let at = 0; at < lines.length; ) {
    const line = lines[at]!;
    if (fence) {
      if (closesFence(line, fence)) fence = null;
    } else {
      fence = openFence(line);
      const rows = fence ? [] : readRows(lines, at);
      // Tabs before all lines indent them, as in code and lists.
      const isTable = rows.some(([first = ""]) => first !== "" && !LIST_MARKER.test(first));
      if (rows.length > 1) {
        result.push(...(isTable ? writeTable(rows) : lines.slice(at, at + rows.length)));
        at += rows.length;
        hasTable ||= isTable;
        continue;
      }
    }
    result.push(line);
    at += 1;
  }
  return hasTable ? result.join("\n") : text;
}

/** Spreadsheets put a cell of several lines into quotes, and then double its own. */
const QUOTED_CELL = /(^|\t)"([^"\t]*(?:""[^"\t]*)*)"(?=(\t|$))/gm;

function readQuotedCell(written: string, before: string, cell: string, behind: string): string {
  // What has no cell beside it is a paragraph.
  if (before + behind === "" || !/\n|""/.test(cell)) return written;
  return before + cell.replaceAll('""', '"').replace(/\r?\n/g, "<br>");
}

/** The rows from a line on that have as many cells as it. A line without a tab is no row. */
function readRows(lines: readonly string[], start: number): string[][] {
  const rows: string[][] = [];
  for (let at = start; at < lines.length; at += 1) {
    const cells = lines[at]!.split("\t");
    if (cells.length < 2 || (rows[0] && cells.length !== rows[0].length)) break;
    rows.push(cells);
  }
  return rows;
}

function writeTable([header = [], ...rows]: readonly string[][]): string[] {
  const writeRow = (cells: readonly string[]) => `| ${cells.map(escapeTableCell).join(" | ")} |`;
  return [writeRow(header), `| ${header.map(() => "---").join(" | ")} |`, ...rows.map(writeRow)];
}

/** Keeps a "|" from ending the cell, but for the one that gives a wikilink its alias. */
export function escapeTableCell(text: string): string {
  return text.trim().replace(/\[\[[^[\]]*\]\]|(?<!\\)\|/g, (match) => (match === "|" ? "\\|" : match));
}

/** Pastes rows of a spreadsheet as a table. False leaves the paste to the next handler. */
export function pasteTable(event: ClipboardEvent, view: EditorView): boolean {
  const caretLine = view.state.doc.lineAt(view.state.selection.main.from).number;
  // In code a tab is a tab.
  if (getStructureIndex(view.state).fenced[caretLine - 1] === 1) return false;
  const text = event.clipboardData?.getData("text/plain") ?? "";
  const table = tableFromTabSeparatedText(text);
  if (table === text || view.state.readOnly) return false;
  event.preventDefault();
  const { doc, selection } = view.state;
  const { from, to } = selection.main;
  // Text on the same line would become a part of the table's first or last cell.
  const before = doc.sliceString(doc.lineAt(from).from, from).trim() === "" ? "" : "\n";
  const after = doc.sliceString(to, doc.lineAt(to).to).trim() === "" ? "" : "\n";
  pasteText(view, before + table + after);
  return true;
}
