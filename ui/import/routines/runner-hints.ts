/*
 * Checks the hints that name a device for a routine. A single hint is parsed into a frozen copy,
 * or null if anything is off, while the whole document is either accepted or refused with an
 * error. The document check relies on the single parse but returns the hints as they were given,
 * without the normalized times.
 */
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { MAX_IMPORT_ROUTINES } from "./limits";
import { isIdentifier } from "./names";
import { SCHEMA_KEY } from "./routine-document";

/** The device that is expected to run a routine by itself. It tells people, and locks nobody out. */
export interface ImportRunnerHint {
  readonly version: 1;
  readonly deviceId: string;
  readonly label: string;
  readonly updatedAt: string;
}

const FIELDS = ["version", "deviceId", "label", "updatedAt"];

export function parseImportRunnerHint(value: unknown): ImportRunnerHint | null {
  // An unknown member spoils the hint; a missing one is undefined and fails the checks below.
  if (!isPlainObject(value) || !Object.keys(value).every((name) => FIELDS.includes(name))) return null;
  const { version, deviceId, label, updatedAt } = value;
  const time = typeof updatedAt === "string" ? Date.parse(updatedAt) : Number.NaN;
  if (version !== 1 || !isLabel(deviceId, 256) || !isLabel(label, 128) || Number.isNaN(time)) return null;
  // The check for NaN has to come first, since toISOString throws on an invalid date.
  return Object.freeze({ version, deviceId, label, updatedAt: new Date(time).toISOString() });
}

/** The hints of all routines, each under its routine's id. */
export function validateImportRunnerHintDocument(value: unknown): PlainObject {
  // Anything but an object gets an empty list, so that it reaches the error below.
  const hints = isPlainObject(value) ? Object.entries(value).filter(([key]) => key !== SCHEMA_KEY) : [];
  const isSound =
    isPlainObject(value) &&
    value[SCHEMA_KEY] === 1 &&
    hints.length <= MAX_IMPORT_ROUTINES &&
    hints.every(([id, hint]) => isIdentifier(id) && parseImportRunnerHint(hint) !== null);
  if (!isSound) throw new Error("The import routine runner-hint document is invalid.");
  return cloneJson(value);
}

function isLabel(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxLength && !/\p{Cc}/u.test(value);
}
