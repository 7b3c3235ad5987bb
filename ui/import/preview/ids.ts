import { canonicalJson } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";

/** An id that whoever knows the same things comes to, on any device. The prefix has five characters. */
export function derivedId(prefix: `${string}:`, of: unknown): string {
  return prefix + sha256Hex(canonicalJson(of)).slice(0, 32);
}

const OPERATION_ID = /^tio1:[0-9a-f]{32}$/;

export function isOperationId(value: unknown): value is string {
  return typeof value === "string" && OPERATION_ID.test(value);
}

/** The id of what a row does to a note, or makes in a folder. */
export function importOperationId(rowId: string, kind: "update" | "create", target: string): string {
  return derivedId("tio1:", [rowId, kind, target]);
}

/** The id of the note that an operation makes. Made again, by whichever device, it is the same note. */
export function importCreateNoteId(operationId: string): string {
  const digits = operationId.slice(5, 37);
  if (!/^[0-9a-f]{32}$/.test(digits)) throw new TypeError("The import create operation ID is invalid.");
  const variant = "89ab"[Number.parseInt(digits[16] as string, 16) % 4];
  const id = `${digits.slice(0, 12)}4${digits.slice(13, 16)}${variant}${digits.slice(17)}`;
  return id.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}
