import { isHiddenVaultPath, MAX_PATH_BYTES, normalizePathSegments, utf8Length } from "../../../shared/fs/paths";
import { MAX_COLUMN_NAME, MAX_PROPERTY_NAME } from "./limits";
import type { ImportIdentity } from "./routine";

/** The form of the ids of routines, mappings, runs and approvals. */
export function isIdentifier(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/.test(value);
}

/** Names of columns and properties are the same whatever their letter case. */
export function foldedName(name: string): string {
  return name.trim().toLocaleLowerCase("en-US");
}

/** Whether a text can name a column. Spreadsheets break long headers into lines. */
export function isColumnName(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    value.length <= MAX_COLUMN_NAME &&
    value === value.trim() &&
    value === value.normalize("NFC")
  );
}

export function isPropertyName(value: unknown): value is string {
  return isColumnName(value) && value.length <= MAX_PROPERTY_NAME && !/\p{Cc}/u.test(value);
}

/** Whether a text is a place in the vault that people see. What the application keeps for itself is none. */
export function isShownVaultPath(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    !/[\\\p{Cc}]/u.test(value) &&
    normalizePathSegments(value) === value &&
    !isHiddenVaultPath(value) &&
    utf8Length(value) <= MAX_PATH_BYTES
  );
}

/** Where new notes may go; the empty text is the vault's root. */
export function isDestinationFolder(value: unknown): value is string {
  return value === "" || isShownVaultPath(value);
}

/**
 * Whether rows find their notes by title. No import changes titles, so that a new note is called what its row says there,
 * or the next import would make it once more.
 */
export function isTitleIdentity({ property, type }: Pick<ImportIdentity, "property" | "type">): boolean {
  return property === "title" && type === "string";
}
