import { sha256Hex } from "../../../shared/json/digest";
import { compareText } from "../../../shared/json/values";
import { CLASH_MARKER_TEXT, writeClashMarker } from "../../editor/records/clash-blocks";
import { closesFence, type Fence, openFence } from "../../note/text/fences";
import type { TextPart } from "./reconcile-text";

export interface ClashAuthors {
  readonly oursBy?: string;
  readonly theirsBy?: string;
}

/** Enough that no two clashes of a note share an id. */
const ID_LENGTH = 12;

/**
 * The text of a note in which both versions of what clashes stand between marker lines. Null where they can't: a clash
 * in a clash that is still open. Every device writes the same text, whichever version it calls its own.
 */
export function writeClashBlocks(
  parts: readonly TextPart[],
  { oursBy = "", theirsBy = "" }: ClashAuthors,
  lineEnd = "\n",
): string | null {
  if (parts.every((part) => part.kind === "agreed")) return parts.map((part) => part.text).join("");
  const text = new LinesWithCode();
  let isInClash = false;
  for (const part of parts) {
    if (part.kind === "agreed") {
      for (const line of part.text.match(LINES) ?? []) {
        if (line.includes(CLASH_MARKER_TEXT)) isInClash = !line.includes(`${CLASH_MARKER_TEXT}end`);
        text.add(line);
      }
    } else if (isInClash || `${part.ours}${part.theirs}`.includes(CLASH_MARKER_TEXT)) return null;
    else text.clash(part.ours.match(LINES) ?? [], part.theirs.match(LINES) ?? []);
  }
  return text.all((ours, theirs, index) => {
    const versions = [
      { text: ours, by: oursBy },
      { text: theirs, by: theirsBy },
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

type Version = { lines: string[]; fence: Fence | null };

/** Widens a clash within a block of code to the whole block: markers would be a part of the code there. */
class LinesWithCode {
  private readonly done: (string | { ours: string; theirs: string })[] = [];
  private plain: Version = { lines: [], fence: null };
  private codeStart = 0;
  private open: { ours: Version; theirs: Version } | null = null;

  add(line: string): void {
    if (this.open) {
      addLine(this.open.ours, line);
      addLine(this.open.theirs, line);
      this.closeIfCodeEnds();
    } else {
      if (!this.plain.fence) this.codeStart = this.plain.lines.length;
      addLine(this.plain, line);
    }
  }

  clash(ours: readonly string[], theirs: readonly string[]): void {
    if (!this.open) {
      const { lines, fence } = this.plain;
      const code = fence ? lines.splice(this.codeStart) : [];
      this.done.push(lines.join(""));
      this.plain = { lines: [], fence: null };
      this.open = { ours: { lines: [...code], fence }, theirs: { lines: code, fence } };
    }
    for (const line of ours) addLine(this.open.ours, line);
    for (const line of theirs) addLine(this.open.theirs, line);
    this.closeIfCodeEnds();
  }

  all(writeClash: (ours: string, theirs: string, index: number) => string): string {
    this.close();
    return [...this.done, this.plain.lines.join("")]
      .map((part, index) => (typeof part === "string" ? part : writeClash(part.ours, part.theirs, index)))
      .join("");
  }

  private closeIfCodeEnds(): void {
    if (!this.open?.ours.fence && !this.open?.theirs.fence) this.close();
  }

  private close(): void {
    if (!this.open) return;
    const [ours, theirs] = [this.open.ours, this.open.theirs].map(({ lines }) => lines.join("")) as [string, string];
    this.done.push({ ours, theirs });
    this.open = null;
  }
}

function addLine(version: Version, line: string): void {
  version.lines.push(line);
  const text = line.replace(/\n$/, "");
  version.fence = version.fence ? (closesFence(text, version.fence) ? null : version.fence) : openFence(text);
}
