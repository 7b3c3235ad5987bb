import { fromBase64 } from "../../../../shared/base64";
import { isPlainObject } from "../../../../shared/json/values";
import { isCanonicalPath } from "../path-checks";

/** All files of a validation lie here, each run's in a folder of its own. */
export const VALIDATION_FOLDER = "__quimbel_android_validation__";

const MAX_ENTRIES = 200;
const MAX_PLAINTEXT_BYTES = 32 * 1024 * 1024;

export type Request = Readonly<Record<string, unknown>>;

/** What came from outside, if it has all of these members. */
export function readRecord(value: unknown, label: string, keys: readonly string[]): Request {
  if (!isPlainObject(value) || keys.some((key) => !(key in value))) throw new TypeError(`Invalid ${label}.`);
  return value;
}

/** The run that a request belongs to. */
export function readRun({ version, runId }: Request): string {
  if (version !== 1 || typeof runId !== "string" || !/^[a-z0-9][a-z0-9-]{0,35}$/.test(runId)) {
    throw new TypeError("Invalid Android preimage validation run identity.");
  }
  return runId;
}

export function runFolder(runId: string): string {
  return `${VALIDATION_FOLDER}/${runId}`;
}

export function isRunPath(runId: string, path: unknown): path is string {
  return typeof path === "string" && path.startsWith(`${runFolder(runId)}/`) && isCanonicalPath(path);
}

export function isAlias(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/.test(value);
}

export function isNoteId(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/.test(value);
}

export function readEntries(value: unknown, countProblem: string): readonly unknown[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_ENTRIES) throw new TypeError(countProblem);
  return value;
}

/** Decodes the contents of one request, as long as they aren't too much together. */
export class Payloads {
  byteCount = 0;

  constructor(private readonly sizeProblem: string) {}

  read(base64: unknown): Uint8Array<ArrayBuffer> {
    const bytes = base64 === "" ? new Uint8Array() : fromBase64(String(base64));
    this.byteCount += bytes.length;
    if (this.byteCount > MAX_PLAINTEXT_BYTES) throw new TypeError(this.sizeProblem);
    return bytes;
  }
}
