import { sha256Hex } from "../../../shared/json/digest";
import { compareText } from "../../../shared/json/values";
import { closesFence, type Fence, isInFence, openFence, openItemFence } from "../../note/text/fences";
import { hasLinesOf, type TextPart } from "../../note/text/reconcile-text";
import { isDelimiterRow, isTableRow } from "../../note/text/table-padding";
import {
  CLASH_MARKER_TEXT,
  parseClashBlocks,
  textBehindMarker,
  writeClashMarker,
} from "../../records/editor/clash-blocks";

export interface ClashAuthors {
  readonly oursBy?: string;
  readonly theirsBy?: string;
}

/** Enough that no two clashes of a note share an id. */
const ID_LENGTH = 12;

/**
 * The text of a note in which both versions of what clashes stand between marker lines. Every device writes the same
 * text, whichever version it calls its own.
 */
export function writeClashBlocks(
  parts: readonly TextPart[],
  { oursBy = "", theirsBy = "" }: ClashAuthors,
  lineEnd = "\n",
): string {
  if (parts.every((part) => part.kind === "agreed")) return parts.map((part) => part.text).join("");
  const text = new LinesInBlocks();
  for (const part of parts) {
    if (part.kind === "agreed") for (const line of part.text.match(LINES) ?? []) text.add(line);
    else text.clash(part.ours.match(LINES) ?? [], part.theirs.match(LINES) ?? [], part.both);
  }
  // The last line of a note may have no end, and the next marker needs a line of its own.
  const ended = (version: string) => (/[^\n]$/.test(version) ? version + lineEnd : version);
  return text.all((ours, theirs, index) => {
    const versions = [
      { text: ended(ours), by: oursBy },
      { text: ended(theirs), by: theirsBy },
    ].sort((a, b) => compareText(a.text, b.text) || compareText(a.by, b.by));
    const [first, second] = versions as [(typeof versions)[0], (typeof versions)[0]];
    const id = sha256Hex(JSON.stringify([index, first.text, second.text])).slice(0, ID_LENGTH);
    return [
      writeClashMarker("start", id, first.by) + lineEnd,
      first.text,
      writeClashMarker("other", id, second.by) + lineEnd,
      second.text,
      writeClashMarker("end", id) + lineEnd,
    ].join("");
  });
}

const LINES = /[^\n]*\n|[^\n]+/g;

/**
 * What the next line may go on with, if anything: code, a table, the header of one, or an older clash that nobody has
 * settled.
 */
type Block = Fence | "clash" | "table" | "header" | null;

interface Version {
  readonly lines: string[];
  block: Block;
}

/**
 * Widens a clash to the whole block in which it is: markers would be a part of the code there. A clash in a clash could not be
 * told apart, so what two people write at once into one version of an older clash stands there side by side. Where one of them
 * has settled the older one, its versions stand below each other.
 */
class LinesInBlocks {
  private readonly done: (string | { ours: string; theirs: string })[] = [];
  private plain: Version = { lines: [], block: null };
  private blockStart = 0;
  private open: { readonly ours: Version; readonly theirs: Version } | null = null;

  add(line: string): void {
    const { open } = this;
    if (open && [open.ours, open.theirs].every(({ block }) => !goesOn(block, line))) this.close();
    if (this.open) {
      addLine(this.open.ours, line);
      addLine(this.open.theirs, line);
      this.closeIfBlocksEnd();
    } else {
      if (!goesOn(this.plain.block, line)) this.blockStart = this.plain.lines.length;
      const behind = isMarker(line) ? textBehindMarker(line) : "";
      // What stands behind a marker is a part of it for whoever reads the note, and would be lost.
      if (behind) addLine(this.plain, `${line.slice(0, line.length - behind.length)}\n`);
      addLine(this.plain, behind || line);
    }
  }

  clash(ours: readonly string[], theirs: readonly string[], both: () => string): void {
    if (!this.open && this.plain.block === "clash" && ![...ours, ...theirs].some(isMarker)) {
      for (const line of both().match(LINES) ?? []) this.add(line);
      return;
    }
    if (!this.open) {
      const { lines } = this.plain;
      const isInside = [ours, theirs].some(([line]) => line !== undefined && goesOn(this.plain.block, line));
      const block = isInside ? this.plain.block : null;
      const begun = block ? lines.splice(this.blockStart) : [];
      this.done.push(lines.join(""));
      this.plain = { lines: [], block: null };
      this.open = { ours: { lines: [...begun], block }, theirs: { lines: begun, block } };
    }
    for (const line of ours) addLine(this.open.ours, line);
    for (const line of theirs) addLine(this.open.theirs, line);
    this.closeIfBlocksEnd();
  }

  all(writeClash: (ours: string, theirs: string, index: number) => string): string {
    this.close();
    return [...this.done, this.plain.lines.join("")]
      .map((part, index) => (typeof part === "string" ? part : writeClash(part.ours, part.theirs, index)))
      .join("");
  }

  private closeIfBlocksEnd(): void {
    if (!this.open?.ours.block && !this.open?.theirs.block) this.close();
  }

  private close(): void {
    if (!this.open) return;
    const [ours, theirs] = [withoutMarkers(this.open.ours.lines), withoutMarkers(this.open.theirs.lines)];
    this.done.push(ours === theirs ? ours : { ours, theirs });
    this.open = null;
  }
}

const MARKER_START = `<!-- ${CLASH_MARKER_TEXT}`;

const isMarker = (line: string) => line.startsWith(MARKER_START);

function withoutMarkers(lines: readonly string[]): string {
  return lines.map((line) => (isMarker(line) ? textBehindMarker(line) : line)).join("");
}

/**
 * The text with the versions of each clash below each other. One that has all of the other stands there alone, and lines with
 * which both begin or end stand there once.
 */
export function withoutClashes(text: string): string {
  const lines = text.match(LINES) ?? [];
  for (const { startLine, otherLine, endLine } of parseClashBlocks(text.split("\n")).reverse()) {
    const [first, second] = [lines.slice(startLine + 1, otherLine), lines.slice(otherLine + 1, endLine)];
    const [one, other] = [first.join(""), second.join("")];
    if (hasLinesOf(one, other)) lines.splice(otherLine + 1, second.length);
    else if (hasLinesOf(other, one)) lines.splice(startLine + 1, first.length);
    else {
      const begun = sameAtStart(first, second);
      const ended = sameAtStart(first.slice(begun).reverse(), second.slice(begun).reverse());
      lines.splice(otherLine + 1, begun);
      lines.splice(otherLine - ended, ended);
    }
  }
  return withoutMarkers(lines);
}

/** With how many of the same lines both begin. */
function sameAtStart(lines: readonly string[], others: readonly string[]): number {
  const end = lines.findIndex((line, index) => line !== others[index]);
  return end < 0 ? lines.length : end;
}

/** Whether a text has markers of a clash that isn't there as a whole. They would be words like all others. */
export function hasTornClash(text: string): boolean {
  if (!text.includes(MARKER_START)) return false;
  const lines = text.split("\n");
  return lines.filter(isMarker).length !== 3 * parseClashBlocks(lines).length;
}

function addLine(version: Version, line: string): void {
  version.lines.push(line);
  version.block = blockAfter(version.block, line.replace(/\n$/, ""));
}

function blockAfter(block: Block, line: string): Block {
  if (block === "clash") return line.startsWith(`${MARKER_START}end`) ? null : block;
  if (isCode(block) && isInFence(line, block)) return closesFence(line, block) ? null : block;
  if (line.startsWith(`${MARKER_START}start`)) return "clash";
  const fence = openFence(line) ?? openItemFence(line);
  if (fence || !isTableRow(line)) return fence;
  return block === "table" || (block === "header" && isDelimiterRow(line)) ? "table" : "header";
}

/** Whether a line belongs to the block that the lines before it have begun. */
function goesOn(block: Block, ended: string): boolean {
  const line = ended.replace(/\n$/, "");
  if (block === "table") return isTableRow(line);
  if (block === "header") return isDelimiterRow(line);
  return block === "clash" || (isCode(block) && isInFence(line, block));
}

function isCode(block: Block): block is Fence {
  return typeof block === "object" && block !== null;
}
