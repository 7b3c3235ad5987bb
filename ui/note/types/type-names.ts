import { BUILT_IN_NOTE_TYPES, BUILTIN_TYPE_DECLARATIONS, isBuiltinNoteType, TYPE_NAME_PATTERN } from "./builtins";
import type { BuiltinTypeOverrides, NoteTypeDefinitions } from "./note-type";

type Frontmatter = Readonly<Record<string, unknown>>;

/**
 * The built-in type that a written type stands for, or null for every other text. People write "Task" and
 * "Shopping list"; the application writes `task` and `shopping-list`.
 */
export function canonicalNoteType(text: unknown): string | null {
  if (typeof text !== "string") return null;
  if (isBuiltinNoteType(text)) return text;
  return BY_SPOKEN_NAME.get(spokenName(text)) ?? null;
}

/** The built-in type whose behaviour a note has: "note" for custom types and for notes that name none. */
export function noteTypeOf(frontmatter: Frontmatter): string {
  return canonicalNoteType(ownType(frontmatter)) ?? "note";
}

/** The type a note says it is, custom ones included. */
export function declaredNoteType(frontmatter: Frontmatter): string {
  const written = ownType(frontmatter);
  if (typeof written !== "string" || written.trim() === "") return "note";
  return canonicalNoteType(written) ?? written;
}

/** The type of an indexed note, whose record keeps a custom type among the custom properties. */
export function declaredTypeOfMeta(meta: { readonly type?: string; readonly custom?: Frontmatter | null }): string {
  const custom = meta.custom && ownType(meta.custom);
  return typeof custom === "string" && custom !== "" ? custom : meta.type || "note";
}

export function isTypeName(text: string): boolean {
  return TYPE_NAME_PATTERN.test(text);
}

/** Names that read like a built-in type's are taken, however they are punctuated. */
export function isReservedTypeName(text: string): boolean {
  return RESERVED.has(comparisonForm(text));
}

/** Whether a note of another type may become one of this type by the ordinary type change. */
export function acceptsTypeChange(builtinType: string): boolean {
  return BUILTIN_TYPE_DECLARATIONS[builtinType]?.transitionMode === "generic";
}

/** The template notes that types and overrides name, each once. */
export function collectTemplateTitles(source: {
  readonly definitions?: NoteTypeDefinitions;
  readonly builtinOverrides?: BuiltinTypeOverrides;
}): string[] {
  const titles = new Set<string>();
  for (const { template } of [
    ...Object.values(source.definitions ?? {}),
    ...Object.values(source.builtinOverrides ?? {}),
  ]) {
    if (typeof template === "string" && template !== "") titles.add(template);
  }
  return [...titles];
}

function ownType(frontmatter: Frontmatter): unknown {
  return Object.hasOwn(frontmatter, "type") ? frontmatter["type"] : undefined;
}

function spokenName(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[\s_-]+/g, "");
}

function comparisonForm(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]/g, "");
}

const BY_SPOKEN_NAME = new Map(BUILT_IN_NOTE_TYPES.map(({ type }) => [spokenName(type), type] as const));
const RESERVED = new Set(BUILT_IN_NOTE_TYPES.map(({ type }) => comparisonForm(type)));
