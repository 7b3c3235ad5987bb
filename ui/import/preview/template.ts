import { isCellError } from "../normalized-table";

/** A text in which columns stand between "{{" and "}}". Null when the signs don't belong together. */
export function parseTemplate(template: string): readonly (string | { readonly column: string })[] | null {
  const parts: (string | { readonly column: string })[] = [];
  for (let at = 0; ; ) {
    const open = template.indexOf("{{", at);
    const close = template.indexOf("}}", at);
    if (close >= 0 && (open < 0 || close < open)) return null;
    if (open < 0) {
      parts.push(template.slice(at));
      return parts;
    }
    if (close <= open + 2) return null;
    parts.push(template.slice(at, open), { column: template.slice(open + 2, close) });
    at = close + 2;
  }
}

/** The columns that a template names, each once. */
export function templateColumns(template: string): readonly string[] {
  const parts = parseTemplate(template) ?? [];
  return [...new Set(parts.flatMap((part) => (typeof part === "string" ? [] : [part.column])))];
}

/** Whether a new note has its own answer to what stands between the signs, as "{{ date}}". No column begins with a blank. */
export function isOfNote(column: string): boolean {
  return /^ (?:title|date|time)(?::|$)/.test(column);
}

/**
 * Fills in the cells of a row, and with `fill` what is of the note. Null when the template isn't sound, names another
 * column or one without a value, or becomes too long.
 */
export function renderTemplate(
  template: string,
  fields: Readonly<Record<string, string>>,
  maxCodeUnits: number,
  fill?: (placeholder: string) => string,
): string | null {
  let text = "";
  for (const part of parseTemplate(template) ?? [{ column: "" }]) {
    if (typeof part === "string") text += part;
    else if (fill && isOfNote(part.column)) text += fill(`{{${part.column}}}`);
    else {
      const cell = Object.hasOwn(fields, part.column) ? fields[part.column] : undefined;
      if (cell === undefined || isCellError(cell)) return null;
      text += cell;
    }
    if (text.length > maxCodeUnits) return null;
  }
  return text;
}
