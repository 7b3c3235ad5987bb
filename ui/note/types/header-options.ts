import type { HeaderOptions } from "./note-type";

type Mutable<T> = { -readonly [K in keyof T]: T[K] };

/**
 * The header options of an entry, each taken only when it is usable. Entries may come from a caller's own map,
 * which nobody checked as the registry file is.
 */
export function pickHeaderOptions(entry: Readonly<Record<string, unknown>> | HeaderOptions): HeaderOptions {
  const { header, headerDisplay, headerMaxLines, headerLabel, headerShowLabel } = entry as Record<string, unknown>;
  const options: Mutable<HeaderOptions> = {};
  if (typeof header === "boolean") options.header = header;
  if (headerDisplay === "chip" || headerDisplay === "block") options.headerDisplay = headerDisplay;
  if (Number.isInteger(headerMaxLines) && (headerMaxLines as number) >= 1) {
    options.headerMaxLines = headerMaxLines as number;
  }
  if (typeof headerLabel === "string" && headerLabel.trim() !== "") options.headerLabel = headerLabel.trim();
  if (typeof headerShowLabel === "boolean") options.headerShowLabel = headerShowLabel;
  return options;
}
