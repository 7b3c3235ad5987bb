import { withoutReturn } from "./source-lines";

/** An open block of fenced code. */
export interface Fence {
  readonly char: "`" | "~";
  readonly length: number;
  /** How far the text of the list item is indented behind whose sign the code begins. It ends with the item. */
  readonly indent?: number;
}

/** The fence that a line opens, or null. */
export function openFence(line: string): Fence | null {
  const match = /^ {0,3}(`{3,}|~{3,})(.*)$/.exec(withoutReturn(line));
  if (!match) return null;
  const run = match[1]!;
  // After backticks another one means code within the line.
  if (run[0] === "`" && match[2]!.includes("`")) return null;
  return { char: run[0] as Fence["char"], length: run.length };
}

/** Begins a line on which code opens behind the sign of a list item. */
export const ITEM_FENCE = /^ {0,3}(?:[-*+]|\d{1,9}[.)]) {1,4}(?=```|~~~)/m;

/** The fence that a line opens behind the sign of a list item, or null. */
export function openItemFence(line: string): Fence | null {
  const indent = ITEM_FENCE.exec(line)?.[0].length;
  const fence = indent === undefined ? null : openFence(line.slice(indent));
  return fence && { ...fence, indent: indent! };
}

/** Whether a line below an open fence still lies in the list item whose code it is. All other code goes on anyway. */
export function isInFence(line: string, { indent = 0 }: Fence): boolean {
  return line.slice(0, indent).trim() === "";
}

export function closesFence(line: string, fence: Fence): boolean {
  const match = /^ {0,3}(`{3,}|~{3,})[ \t]*$/.exec(withoutReturn(line.slice(fence.indent ?? 0)));
  return match !== null && match[1]![0] === fence.char && match[1]!.length >= fence.length;
}
