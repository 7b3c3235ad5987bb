import { NUMBER_PATTERN, parseQuantityNumber, RANGE_PATTERN } from "./quantities";

/** A time that a step takes, for a timer. */
export interface StepDuration {
  readonly seconds: number;
  /** As the step says it: "10–15 minutes". */
  readonly label: string;
  readonly maxSeconds?: number;
}

const MAX_DURATIONS = 50;
/** The "30" of "1h30", but not of "1h30m", which has a unit of its own. */
const BARE_MINUTES = "(?:(?<=\\dh)([0-5]\\d)(?![\\d.,/]|\\s*m(?:in|(?!\\p{L}))))?";
const DURATION = new RegExp(
  `(?<!\\d[.,/]?)(${NUMBER_PATTERN})(?:${RANGE_PATTERN}(${NUMBER_PATTERN}))?[\\s-]*(h(?:ou)?rs?|h|stunden?|std|heures?|horas?|min(?:ut[a-z]*|s)?|m|sec(?:ond)?s?|sekunden?)${BARE_MINUTES}(?!\\p{L})`,
  "giu",
);

export function parseStepDurations(text: string): StepDuration[] {
  const durations: StepDuration[] = [];
  let matches = 0;
  /** The place of the time before, if minutes may belong to it: "1 hour 30 minutes". */
  let hours: { readonly start: number; readonly end: number } | null = null;
  for (const { 0: label, 1: first, 2: second, 3: unit, 4: minutes, index } of text.matchAll(DURATION)) {
    matches += 1;
    if (matches > MAX_DURATIONS) break;
    // "2 M eggs" are of medium size.
    if (unit === "M") continue;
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
    hours = length === 3600 && !second && !minutes ? { start: index, end } : null;
    durations.push({
      seconds: Math.round(value * length) + Number(minutes ?? 0) * 60,
      label: label.trim(),
      ...(max !== null && max > value && { maxSeconds: Math.round(max * length) }),
    });
  }
  return durations;
}

const NUMBER = "(\\d+(?:[.,]\\d+)?)";
/** "PT1H30M", as web pages have it. Years, months and weeks are only ever written as zeros. */
const ISO_DURATION = new RegExp(
  `^P(?:0+Y)?(?:0+M)?(?:0+W)?(?:${NUMBER}D)?(?:T(?:${NUMBER}H)?(?:${NUMBER}M)?(?:${NUMBER}S)?)?$`,
  "i",
);
/** What is longer tells more than a time. */
const MAX_TIME_LENGTH = 1000;

/** Whole minutes: a number of them, "1h 30m" or "PT1H30M". Of a range the most counts. */
export function readMinutes(value: unknown): number | undefined {
  const text = typeof value === "string" ? value.trim().slice(0, MAX_TIME_LENGTH) : "";
  const iso = ISO_DURATION.exec(text);
  if (iso) {
    const [days = 0, hours = 0, minutes = 0, seconds = 0] = iso
      .slice(1)
      .map((part) => Number((part ?? "0").replace(",", ".")));
    return Math.round(days * 1440 + hours * 60 + minutes + seconds / 60);
  }
  const times = parseStepDurations(text);
  if (times.length > 0) {
    return Math.round(times.reduce((sum, { seconds, maxSeconds = seconds }) => sum + maxSeconds, 0) / 60);
  }
  const number = text === "" ? value : Number(text);
  return typeof number === "number" && Number.isFinite(number) && number >= 0 ? Math.round(number) : undefined;
}
