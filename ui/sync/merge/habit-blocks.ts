import { HABIT_LOG_INFO } from "../../records/routines/constants";
import { mergeHabitLogs } from "../../records/routines/habit-log-merge";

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

type Bodies = readonly [base: string | null, ours: string, theirs: string];

/**
 * Brings the check-ins of a habit together day by day, and puts the result into all bodies, so that the merge of the
 * rest finds nothing to change there. The first check-ins of a habit may be written on two devices: one log is read.
 */
export function premergeHabitCompletionBlocks(bodies: Bodies): Bodies {
  const [base, ours, theirs] = bodies;
  if (!ours.includes(HABIT_LOG_INFO) || !theirs.includes(HABIT_LOG_INFO)) return bodies;
  const found = bodies.map((body) => findFencedCodeBlocks(body ?? "").filter(({ info }) => info === HABIT_LOG_INFO));
  const [before, left, right] = found.map(([log]) => log);
  if (!left || !right || found.some((logs) => logs.length > 1)) return bodies;
  const logIn = (body: string, { bodyStart, bodyEnd }: FencedCodeBlock) => body.slice(bodyStart, bodyEnd);
  const merged = mergeHabitLogs(before ? logIn(base!, before) : "", logIn(ours, left), logIn(theirs, right));
  if (merged === null) return bodies;
  const withLog = (body: string, { bodyStart, bodyEnd }: FencedCodeBlock) =>
    body.slice(0, bodyStart) + merged + body.slice(bodyEnd);
  const mergedOurs = withLog(ours, left);
  const block = mergedOurs.slice(left.start, left.end - left.bodyEnd + left.bodyStart + merged.length);
  const withFirstLog = (body: string) => `${body}${body === "" ? "" : "\n"}${block}\n`;
  const mergedBase = base === null ? null : before ? withLog(base, before) : withFirstLog(base);
  return [mergedBase, mergedOurs, withLog(theirs, right)];
}
