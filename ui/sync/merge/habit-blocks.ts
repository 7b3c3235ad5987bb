import { HABIT_LOG_INFO } from "../../routines/records/constants";
import { mergeHabitLogs } from "../../routines/records/habit-log-merge";

/** A block of code: offsets of the whole block and of the text between its fences. */
export interface FencedCodeBlock {
  readonly start: number;
  readonly end: number;
  /** What stands behind the opening fence, trimmed and in lower case. */
  readonly info: string;
  readonly bodyStart: number;
  readonly bodyEnd: number;
}

const OPENING = /^(`{3,}(?!`)|~{3,}(?!~))([^\n]*)\n/gm;

/** Blocks whose closing fence is exactly as long as the opening one, as the application writes them. */
export function findFencedCodeBlocks(text: string): FencedCodeBlock[] {
  const blocks: FencedCodeBlock[] = [];
  /** Fences that nothing closes any more. Looking again behind each of many would take quadratic time. */
  const unclosed = new Set<string>();
  OPENING.lastIndex = 0;
  for (let match = OPENING.exec(text); match; match = OPENING.exec(text)) {
    const [opening, fence, info] = match as unknown as [string, string, string];
    if (unclosed.has(fence)) continue;
    const bodyStart = match.index + opening.length;
    const closing = new RegExp(`^${fence}[ \\t]*\\r?$`, "gm");
    closing.lastIndex = bodyStart;
    const end = closing.exec(text);
    if (!end) {
      unclosed.add(fence);
      continue;
    }
    const blockEnd = end.index + end[0].length;
    blocks.push({ start: match.index, end: blockEnd, info: info.trim().toLowerCase(), bodyStart, bodyEnd: end.index });
    OPENING.lastIndex = blockEnd;
  }
  return blocks;
}

type Bodies = readonly [base: string, ours: string, theirs: string];

/**
 * Brings the check-ins of a habit together day by day, and puts the result into all three bodies, so that the merge of
 * the rest finds nothing to change there.
 */
export function premergeHabitCompletionBlocks(bodies: Bodies): Bodies {
  if (!bodies.every((body) => body.includes(HABIT_LOG_INFO))) return bodies;
  const found = bodies.map((body) => findFencedCodeBlocks(body).filter(({ info }) => info === HABIT_LOG_INFO));
  if (!found.every((blocks) => blocks.length === 1)) return bodies;
  const logs = bodies.map((body, index) => body.slice(found[index]![0]!.bodyStart, found[index]![0]!.bodyEnd));
  const merged = mergeHabitLogs(...(logs as [string, string, string]));
  if (merged === null) return bodies;
  return bodies.map((body, index) => {
    const { bodyStart, bodyEnd } = found[index]![0]!;
    return body.slice(0, bodyStart) + merged + body.slice(bodyEnd);
  }) as unknown as Bodies;
}
