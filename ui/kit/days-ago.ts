import { countOf } from "../../shared/count-of";

/** How long ago some whole days were, from one on: "yesterday", "3 days ago", "2 weeks ago". */
export function daysAgo(days: number): string {
  if (days === 1) return "yesterday";
  if (days < 7) return `${countOf(days, "day")} ago`;
  if (days < 30) return `${countOf(Math.floor(days / 7), "week")} ago`;
  if (days < 365) return `${countOf(Math.floor(days / 30), "month")} ago`;
  return `${countOf(Math.floor(days / 365), "year")} ago`;
}
