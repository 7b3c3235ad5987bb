import { asPlainObject, isPlainObject } from "../../shared/json/values";

/** Why a routine doesn't run by itself, or runs and writes nothing. */
export type ImportJobPause =
  | "app-suspended"
  | "vault-not-ready"
  | "source-unavailable"
  | "preview-only"
  | "approval-required"
  | "runner-not-designated"
  | "runner-taken-over"
  | "initial-catch-up";

const OUTCOMES = ["preview", "folder-missing", "applied", "partial", "cancelled", "failed", "timeout"] as const;
/** "preview" and "folder-missing": nothing was to be written, or nothing could be without the person. */
export type ImportJobOutcome = (typeof OUTCOMES)[number];

/** What has led to a run: a start or the window's return, another definition or consent, or another file. */
export type ImportJobReason = (typeof REASONS)[number];
const REASONS = ["startup", "settings-change", "asset-change"] as const;

const COUNTS = ["proposed", "updated", "created", "withheld", "unwritten", "leftOut"] as const;
/**
 * Changes that wait for somebody to look at them, notes that were changed and made, those that would have told others what a
 * private table holds, those that could not be written, and rows of the table that stand for no note.
 */
export type ImportJobCounts = Readonly<Record<(typeof COUNTS)[number], number>>;
export const NO_COUNTS: ImportJobCounts = Object.freeze({
  ...{ proposed: 0, updated: 0, created: 0, withheld: 0, unwritten: 0, leftOut: 0 },
});

export interface ImportJobError {
  readonly code: string;
  /** A sentence for people. */
  readonly message: string;
}

/** What has come of a run. */
export interface ImportJobResult {
  readonly outcome: ImportJobOutcome;
  readonly previewId: string | null;
  readonly counts: ImportJobCounts;
}

export interface ImportRoutineRunRecord extends ImportJobResult {
  readonly runId: string;
  readonly startedAt: string;
  readonly finishedAt: string;
  readonly reasons: readonly ImportJobReason[];
  readonly error: ImportJobError | null;
}

/** Consent to write without asking, on this device, for a routine that does exactly what it did then. */
export interface ImportAutomationApproval {
  readonly id: string;
  readonly materialSignature: string;
}

/** What this device remembers of a routine. */
export interface ImportRoutineJobState {
  readonly approval: ImportAutomationApproval | null;
  /** Whether it was chosen here to write by itself. The vault tells all devices which one that is. */
  readonly localRunner: boolean;
  readonly lastRun: ImportRoutineRunRecord | null;
  /** Under which the file as it is was last written into notes. */
  readonly runId: string | null;
}

/** How a routine is doing on this device. */
export interface ImportRoutineJobStatus {
  /** Whether its file is there, to be watched. */
  readonly watching: boolean;
  readonly running: boolean;
  readonly approved: boolean;
  readonly localRunner: boolean;
  /** The device that all devices know of. */
  readonly expectedRunner: { readonly label: string; readonly isThisDevice: boolean } | null;
  readonly automationPausedReason: ImportJobPause | null;
  readonly lastRun: ImportRoutineRunRecord | null;
}

export const NO_STATE: ImportRoutineJobState = Object.freeze({
  approval: null,
  localRunner: false,
  lastRun: null,
  runId: null,
});

/** All that this device has stored of one vault's routines, by their ids. */
export function readJobStates(stored: unknown): Map<string, ImportRoutineJobState> {
  const routines = isPlainObject(stored) && stored["version"] === 1 ? stored["routines"] : null;
  return new Map(Object.entries(isPlainObject(routines) ? routines : {}).map(([id, state]) => [id, readState(state)]));
}

export function writeJobStates(states: ReadonlyMap<string, ImportRoutineJobState>): unknown {
  return { version: 1, routines: Object.fromEntries(states) };
}

function readState(stored: unknown): ImportRoutineJobState {
  if (!isPlainObject(stored)) return NO_STATE;
  const { approval, localRunner, lastRun, runId } = stored;
  return {
    approval: readApproval(approval),
    localRunner: localRunner === true,
    lastRun: readRun(lastRun),
    runId: typeof runId === "string" ? runId : null,
  };
}

function readApproval(stored: unknown): ImportAutomationApproval | null {
  const { id, materialSignature } = isPlainObject(stored) ? stored : {};
  return typeof id === "string" && typeof materialSignature === "string" ? { id, materialSignature } : null;
}

/** Older versions kept only how a run has ended, and when. */
function readRun(stored: unknown): ImportRoutineRunRecord | null {
  const run = asPlainObject(stored);
  const outcome = OUTCOMES.find((each) => each === run["outcome"]);
  const { finishedAt, startedAt, runId, previewId, reasons } = run;
  if (!outcome || typeof finishedAt !== "string") return null;
  const counts = asPlainObject(run["counts"]);
  const { code, message } = asPlainObject(run["error"]);
  return {
    ...{ outcome, finishedAt, startedAt: typeof startedAt === "string" ? startedAt : finishedAt },
    runId: typeof runId === "string" ? runId : "run",
    previewId: typeof previewId === "string" ? previewId : null,
    reasons: Array.isArray(reasons) ? REASONS.filter((reason) => reasons.includes(reason)) : [],
    counts: Object.fromEntries(
      COUNTS.map((name) => [name, Number.isSafeInteger(counts[name]) ? counts[name] : 0]),
    ) as ImportJobCounts,
    error: typeof code === "string" && typeof message === "string" ? { code, message } : null,
  };
}
