import { formatDatePattern } from "../search/date-display";

interface PlaceholderValues {
  readonly title?: string;
  readonly now?: Date;
}

const PLACEHOLDER = /\{\{\s*([A-Za-z_]+)(?::([^{}]*)|\s*)\}\}/g;

/** Puts title, date and time where a text asks for them. All else stays as it was written. */
export function expandTemplatePlaceholders<T>(text: T, { title = "", now = new Date() }: PlaceholderValues = {}): T {
  if (typeof text !== "string" || !text.includes("{{")) return text;
  return text.replace(PLACEHOLDER, (written, name: string, format: string | undefined) => {
    if (name === "title") return title;
    if (name === "date") return formatTemplateDate(now, format || "YYYY-MM-DD");
    return name === "time" ? formatTemplateDate(now, format || "HH:mm") : written;
  }) as T;
}

// Templates read the same on every device, whatever its language.
function formatTemplateDate(date: Date, format: string): string {
  const times: Readonly<Record<string, number>> = { HH: date.getHours(), mm: date.getMinutes(), ss: date.getSeconds() };
  return format.replace(/YYYY|MMMM|dddd|MMM|ddd|YY|MM|DD|HH|mm|ss|M|D/g, (token) => {
    const time = times[token];
    return time === undefined ? formatDatePattern(date, token) : String(time).padStart(2, "0");
  });
}
