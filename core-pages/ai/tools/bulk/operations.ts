import { isPlainObject, jsonEqual } from "../../../../shared/json/values";
import { inHeldKind } from "../../../../ui/note/properties/held-kind";
import { isApplicationOwnedKey } from "../../../../ui/note/properties/property-keys";
import type { FrontmatterValue } from "../../../../ui/note/text/records";

export const VAULT_ACTION_OPS = [
  "frontmatter_set",
  "frontmatter_delete",
  "frontmatter_rename",
  "frontmatter_regex",
  "body_replace",
  "body_regex",
] as const;

const PROTECTED_FIELDS: readonly string[] = ["id", "type", "created"];
const ALL_FIELDS = "*";

export interface VaultOperation {
  readonly op: (typeof VAULT_ACTION_OPS)[number];
  readonly field?: string;
  readonly value?: unknown;
  /** The vault doesn't know the property, so its value tells what it is. */
  readonly isUndefined?: boolean;
  readonly newField?: string;
  readonly find?: string;
  readonly replace?: string;
  readonly flags?: string;
}

/** The properties of a note that can be seen and changed, in their order. */
export type FieldView = ReadonlyMap<string, unknown>;

export interface EditedNote {
  readonly fields: FieldView;
  readonly body: string;
}

export interface FieldChange {
  readonly field: string;
  readonly old?: unknown;
  readonly new?: unknown;
}

/** Fails on the first operation that can't be run, before anything is looked at. */
export function validateVaultOperations(operations: unknown): readonly VaultOperation[] {
  if (!Array.isArray(operations) || operations.length === 0) throw new Error("operations must be a non-empty array.");
  for (const operation of operations) checkOperation(isPlainObject(operation) ? operation : {});
  return operations;
}

function checkOperation(operation: Readonly<Record<string, unknown>>): void {
  const { op, field, newField, find, flags } = operation;
  if (!VAULT_ACTION_OPS.some((known) => known === op)) {
    throw new Error(`Invalid operation "${op}". Must be one of: ${VAULT_ACTION_OPS.join(", ")}.`);
  }
  if (isProtected(field)) throw new Error(`Cannot modify protected field "${field}".`);
  if (isProtected(newField)) {
    throw new Error(`Cannot rename to protected field "${newField}".`);
  }
  const isText = (value: unknown) => typeof value === "string" && value !== "";
  if ((op as string).startsWith("frontmatter_") && !isText(field)) throw new Error(`"${op}" needs a field.`);
  if (field === ALL_FIELDS && op !== "frontmatter_regex") throw new Error(`"${op}" needs the name of one field.`);
  if (op === "frontmatter_rename" && !isText(newField)) throw new Error(`"${op}" needs a newField.`);
  if (/_(?:regex|replace)$/.test(op as string) && !isText(find)) throw new Error(`"${op}" needs a text to find.`);
  if (usesPattern(op)) {
    try {
      patternOf(operation as unknown as VaultOperation);
    } catch (error) {
      throw new Error(`Invalid regex "${find}": ${(error as Error).message}`);
    }
  }
  if (flags !== undefined && typeof flags !== "string") throw new Error("flags must be a string.");
}

/** In some, features keep their own state: by a changed one, a calendar no longer knows its event. */
function isProtected(field: unknown): boolean {
  return typeof field === "string" && (PROTECTED_FIELDS.includes(field) || isApplicationOwnedKey(field));
}

/** Patterns may take for ever, so they run beside the window. */
export function usesPattern(op: unknown): boolean {
  return op === "frontmatter_regex" || op === "body_regex";
}

function patternOf({ find = "", flags }: VaultOperation): RegExp {
  return new RegExp(find, flags || "g");
}

/** Applies operations one after the other. The given note stays as it is. */
export function applyVaultOperations(note: EditedNote, operations: readonly VaultOperation[]): EditedNote {
  const fields = new Map(note.fields);
  let { body } = note;
  for (const operation of operations) {
    const { op, field = "", newField = "", find = "", replace = "" } = operation;
    switch (op) {
      case "frontmatter_set":
        fields.set(field, valueFor(operation, fields.get(field)));
        break;
      case "frontmatter_delete":
        fields.delete(field);
        break;
      case "frontmatter_rename":
        if (!fields.has(field)) break;
        fields.set(newField, fields.get(field));
        if (newField !== field) fields.delete(field);
        break;
      case "frontmatter_regex": {
        const names = field === ALL_FIELDS ? [...fields.keys()] : [field];
        for (const name of names) {
          const value = fields.get(name);
          if (typeof value !== "string" || isProtected(name)) continue;
          fields.set(name, value.replace(patternOf(operation), replace));
        }
        break;
      }
      case "body_replace":
        // As it is written: a "$" is a dollar, as in "$$x$$".
        body = body.split(find).join(replace);
        break;
      case "body_regex":
        body = body.replace(patternOf(operation), replace);
        break;
    }
  }
  return { fields, body };
}

const LIST_FIELDS = ["tags", "attendees"];

/** Models send everything as text: lists as JSON, numbers and yes or no in words. */
function valueFor({ field = "", value, isUndefined }: VaultOperation, current: unknown): unknown {
  if (typeof value !== "string") return value ?? "";
  const isList = LIST_FIELDS.includes(field) || Array.isArray(current);
  if (/^\s*\[/.test(value)) {
    try {
      const parsed: unknown = JSON.parse(value);
      if (Array.isArray(parsed)) return parsed;
    } catch {
      // A text that begins like a list.
    }
  }
  if (isList) {
    return value
      .split(",")
      .map((part) => part.trim())
      .filter(Boolean);
  }
  if (isUndefined && (current === undefined || current === null)) return plainValue(value);
  return inHeldKind(value, field === "private" ? false : (current as FrontmatterValue));
}

/** A value as somebody would write it into a header. "007" and "1e3" say more than their number. */
function plainValue(text: string): string | number | boolean {
  if (text === "true" || text === "false") return text === "true";
  const number = Number(text);
  return Number.isFinite(number) && String(number) === text ? number : text;
}

export function diffFieldMaps(old: FieldView, next: FieldView): readonly FieldChange[] {
  return [...new Set([...old.keys(), ...next.keys()])]
    .filter((field) => !jsonEqual(old.get(field), next.get(field)))
    .map((field) => ({ field, old: old.get(field), new: next.get(field) }));
}
