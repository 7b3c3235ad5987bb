import { buildElement } from "../../../kit/build-element";
import { valueNamed } from "../../../note/properties/plain-data";
import { notePropertyField } from "../../../note/properties/schema";
import type { TextSpan } from "../../../note/text/inline-code";
import { declaredNoteType } from "../../../note/types/type-names";
import type { PropertyToken } from "./ports";
import { previewServices } from "./services";

type Values = Readonly<Record<string, unknown>>;

/** Whose properties a text names, with their values. */
export interface PropertyFieldSource {
  readonly noteType: string;
  readonly frontmatter: Values;
  readonly customValues: Values;
  readonly readOnly: true;
}

/** Reads the values from what the caller knows of the note; null when that is not enough to show any. */
export function readPropertyFieldContext(context: {
  readonly sourceNoteContext?: unknown;
}): PropertyFieldSource | null {
  const source = recordOf(context.sourceNoteContext);
  if (!source || !(textOf(source["sourceNoteId"]) || textOf(source["noteId"]))) return null;
  const snapshot = recordOf(source["snapshot"]) ?? recordOf(source["propertySnapshot"]) ?? source;
  const values = recordOf(snapshot["values"] ?? snapshot["frontmatter"] ?? source["values"] ?? source["frontmatter"]);
  if (!values) return null;
  return {
    noteType: declaredNoteType({
      type: textOf(snapshot["noteType"]) || textOf(snapshot["type"]) || textOf(values["type"]),
    }),
    frontmatter: values,
    customValues: recordOf(snapshot["customValues"]) ?? recordOf(snapshot["customPropertySnapshot"]) ?? values,
    readOnly: true,
  };
}

export function findPropertyTokens(text: string): readonly PropertyToken[] {
  if (!text.includes("{=")) return [];
  return previewServices().propertyTokens?.scan(text, { protectedRanges: findHtmlRanges(text) }) ?? [];
}

/** The value that a token stands for, or the token's own text where there is nothing to take it from. */
export function renderPropertyField(
  element: HTMLElement,
  token: PropertyToken,
  source: PropertyFieldSource | null,
): void {
  const field = source && notePropertyField(token.key, source);
  const format = previewServices().propertyTokens?.format;
  if (!field || !format) {
    element.append(token.raw);
    return;
  }
  const value = valueNamed(source.frontmatter, token.key);
  element.append(
    buildElement("span", {
      class: "md-property-field",
      "data-property-key": token.key,
      "aria-readonly": "true",
      text: format({ ...field }, value),
    }),
  );
}

/** HTML elements within a line, then every single tag. The ranges may overlap. */
export function findHtmlRanges(text: string): TextSpan[] {
  const tags = [...text.matchAll(/<\/?([a-z][^<>\n]*)>/gi)].map((match) => ({
    from: match.index,
    to: match.index + match[0].length,
    name: /^[a-z][a-z\d-]*/i.exec(match[1]!)![0].toLowerCase(),
    closes: match[0].startsWith("</"),
  }));
  const elements: TextSpan[] = [];
  // From behind, so that each opening tag finds the next closing one of its name.
  const closing = new Map<string, number>();
  for (const tag of tags.toReversed()) {
    if (tag.closes) closing.set(tag.name, tag.to);
    else if (closing.has(tag.name)) elements.push({ from: tag.from, to: closing.get(tag.name)! });
  }
  return [...elements.reverse(), ...tags.map(({ from, to }) => ({ from, to }))];
}

function recordOf(value: unknown): Values | null {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Values) : null;
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
