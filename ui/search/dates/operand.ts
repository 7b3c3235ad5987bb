/** Days a person names by their distance from today. */
export const RELATIVE_DATES = ["yesterday", "today", "tomorrow", "last7d", "last30d", "thisweek", "thismonth"] as const;
export type RelativeDate = (typeof RELATIVE_DATES)[number];

export type DateUnit = "d" | "w" | "m" | "y";
export type DatePrecision = "day" | "month" | "year";

/** A date as written in a query or a filter, such as "thisweek+1w" or "2024-05". It means days only in a context. */
export interface DateOperand {
  readonly base:
    | { readonly kind: "relative"; readonly value: RelativeDate }
    | { readonly kind: "iso"; readonly value: string; readonly precision: DatePrecision };
  readonly offset: DateOffset | null;
}

export interface DateOffset {
  readonly sign: "+" | "-";
  readonly amount: number;
  readonly unit: DateUnit;
}

/** Days on this device's clock, from the first midnight to the last moment of the last day. */
export interface LocalInterval {
  readonly start: Date;
  readonly end: Date;
}

/** Days of a time zone as "YYYY-MM-DD", both included. */
export interface SearchDateRange {
  readonly startDate: string;
  readonly endDateInclusive: string;
  readonly timeZone: string;
}

export type ComparisonOperator = "=" | "!=" | ">" | ">=" | "<" | "<=" | "..";
