import { MONTH_NAMES } from "../../ui/records/search/date-display";

export interface ScrubberMark {
  readonly kind: "year" | "month" | "tick";
  /** Its place among the dates. */
  readonly index: number;
  /** In pixels from the top of the track. */
  readonly top: number;
  readonly text: string;
}

const LABEL_GAP = 22;
const TICK_GAP = 7;
const TICK_LABEL_GAP = 11;
const QUARTERS: ReadonlySet<string> = new Set(["01", "04", "07", "10"]);

/** Names years and months on a track from the newest date to the oldest, as densely as they can be read. */
export function layoutScrubberMarks(dates: readonly string[], height: number): readonly ScrubberMark[] {
  if (dates.length < 2 || height <= 0) return [];
  const topOf = (index: number) => (index / (dates.length - 1)) * height;
  const monthOf = (index: number) => dates[index]!.slice(5, 7);
  const yearOf = (index: number) => dates[index]!.slice(0, 4);
  const months = dates.flatMap((date, index) => (date.slice(0, 7) === dates[index - 1]?.slice(0, 7) ? [] : [index]));
  const years = months.filter((index, at) => at === 0 || yearOf(index) !== yearOf(months[at - 1]!));
  const quarters = months.filter((index) => QUARTERS.has(monthOf(index)) || years.includes(index));
  const areApart = (indexes: readonly number[]) =>
    indexes.every((index, at) => at === 0 || topOf(index) - topOf(indexes[at - 1]!) >= LABEL_GAP);
  // In the first days of a year the last one begins right below, which says nothing about the rest of the track.
  const density = areApart(months) ? "month" : areApart(quarters.slice(1)) ? "quarter" : "year";

  const labels: ScrubberMark[] = [];
  const place = (kind: "year" | "month", index: number, text: string) => {
    const top = topOf(index);
    if (labels.every((mark) => Math.abs(mark.top - top) >= LABEL_GAP)) labels.push({ kind, index, top, text });
  };
  const monthName = (index: number) => MONTH_NAMES[Number(monthOf(index)) - 1]?.slice(0, 3) ?? "";
  for (const index of years) {
    place("year", index, density === "month" ? `${monthName(index)} ${yearOf(index)}` : yearOf(index));
  }
  for (const index of months) {
    const isWanted = density === "month" || (density === "quarter" && QUARTERS.has(monthOf(index)));
    if (isWanted && !years.includes(index)) place("month", index, monthName(index));
  }
  const marks = [...labels];
  let lastTick = Number.NEGATIVE_INFINITY;
  for (const index of months) {
    const top = topOf(index);
    const isFree = top - lastTick >= TICK_GAP && labels.every((mark) => Math.abs(mark.top - top) >= TICK_LABEL_GAP);
    if (!isFree) continue;
    marks.push({ kind: "tick", index, top, text: "" });
    lastTick = top;
  }
  return marks.sort((a, b) => a.top - b.top);
}
