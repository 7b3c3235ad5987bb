import { NUMBER_PATTERN, parseQuantityNumber, RANGE_PATTERN } from "./quantities";

/** A time that a step takes, for a timer. */
export interface StepDuration {
  readonly seconds: number;
  /** As the step says it: "10–15 minutes". */
  readonly label: string;
  readonly maxSeconds?: number;
}

const MAX_DURATIONS = 50;
const DURATION = new RegExp(
  `(?<!\\d[.,/]?)(${NUMBER_PATTERN})(?:${RANGE_PATTERN}(${NUMBER_PATTERN}))?[\\s-]*(h(?:ou)?rs?|h|stunden?|std|heures?|horas?|min(?:ut[a-z]*|s)?|sec(?:ond)?s?|sekunden?)\\b`,
  "gi",
);

export function parseStepDurations(text: string): StepDuration[] {
  const durations: StepDuration[] = [];
  let matches = 0;
  /** The place of the time before, if minutes may belong to it: "1 hour 30 minutes". */
  let hours: { readonly start: number; readonly end: number } | null = null;
  for (const { 0: label, 1: first, 2: second, 3: unit, index } of text.matchAll(DURATION)) {
    matches += 1;
    if (matches > MAX_DURATIONS) break;
    const length = /^(?:h|st)/i.test(unit!) ? 3600 : /^m/i.test(unit!) ? 60 : 1;
    const value = parseQuantityNumber(first!);
    const max = parseQuantityNumber(second ?? "");
    if (value === null || value <= 0) continue;
    const end = index + label.length;
    const isRest = hours && length === 60 && !second && /^ ?(?:(?:and|und|et|y) )?$/.test(text.slice(hours.end, index));
    if (hours && isRest) {
      const { seconds } = durations.pop()!;
      durations.push({ seconds: seconds + Math.round(value * length), label: text.slice(hours.start, end).trim() });
      hours = null;
      continue;
    }
    hours = length === 3600 && !second ? { start: index, end } : null;
    durations.push({
      seconds: Math.round(value * length),
      label: label.trim(),
      ...(max !== null && max > value && { maxSeconds: Math.round(max * length) }),
    });
  }
  return durations;
}
