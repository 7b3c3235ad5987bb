/** Environments that get numbers. Of an equation, all rows share one. */
const NUMBERED = /^(?:equation|align|alignat|gather)$/;

const TOKEN = /\\(begin|end)\s*\{([a-zA-Z]+\*?)\}|\\(\\|[a-zA-Z]+|[\s\S])|%[^\n]*/g;

/** How many numbers the typesetter puts beside a formula: one for each row without a sign of its own. */
export function countEquationNumbers(source: string): number {
  if (!source.includes("\\begin")) return 0;
  let count = 0;
  /** The environments around the token. */
  const open: string[] = [];
  let isRowNumbered = false;
  for (const [, edge, environment = "", command] of source.matchAll(TOKEN)) {
    if (edge === "begin") {
      open.push(environment);
      if (open.length === 1) isRowNumbered = NUMBERED.test(environment);
    } else if (edge === "end") {
      open.pop();
      if (open.length === 0 && isRowNumbered) count += 1;
    } else if (command === "tag" || command === "notag" || command === "nonumber") isRowNumbered = false;
    else if ((command === "\\" || command === "cr") && open.length === 1 && open[0] !== "equation") {
      if (isRowNumbered) count += 1;
      isRowNumbered = NUMBERED.test(open[0]!);
    }
  }
  return count;
}

/** Counts the numbers in a formula on from those above it. The style sheet of the typesetter only knows a whole page. */
export function continueNumbers(element: HTMLElement, numbersAbove: number): void {
  element.style.counterReset = `katexEqnNo ${numbersAbove} mmlEqnNo ${numbersAbove}`;
}
