/*
 * Decides what an installation does next, without doing it. applyAction looks up the following
 * state by current state and action, lets consequences add field changes and effects, and returns
 * a new record instead of altering the old one. The caller carries out the effects and reports
 * back with further actions, such as downloaded after start-download or verified after hash-file.
 * A record whose installed digest is set but differs from the wanted one counts as updating, which
 * sends several actions back to update-available.
 */
import type { ModelInstallState } from "./ports";

/** How far the installation of one model is. */
export interface InstallRecord {
  readonly id: string;
  readonly state: ModelInstallState;
  /** What a download has to be. */
  readonly sha256: string;
  /** What is installed. */
  readonly installedSha256: string | null;
  /**
   * Grows through progress and survives a pause or an error; a retry starts again at 0.
   */
  readonly bytesDownloaded: number;
  readonly errorCode: string | null;
  /** What is being hashed: a fresh download, or the installed file. */
  readonly verifyOrigin: "download" | "installed" | null;
}

export type InstallAction =
  | {
      readonly type:
        | "install"
        | "retry"
        /** A paused download waits for its turn. */
        | "requeue"
        | "start"
        | "resume"
        | "pause"
        | "downloaded"
        | "verify"
        | "verified"
        | "cancel"
        | "remove";
    }
  /** Begins the download of a newer release. */
  | { readonly type: "update"; readonly sha256?: string }
  | { readonly type: "progress"; readonly bytes?: number }
  | { readonly type: "verification-failed" | "error" | "file-changed"; readonly errorCode?: string };

/** What the caller has to do, in order. */
export type InstallEffect = "delete-part" | "start-download" | "hash-file" | "register-install" | "delete-file";

/**
 * A refusal isn't thrown: it names the current state and the action, and the caller's record stays
 * valid as it was.
 */
export type InstallStep =
  | { readonly ok: true; readonly record: InstallRecord; readonly effects: readonly InstallEffect[] }
  | { readonly ok: false; readonly state: ModelInstallState; readonly refused: InstallAction["type"] };

/**
 * A missing entry means that the action is refused in that state. No entry leads to
 * update-available: consequences sets that state in its changes, which override the target given
 * here.
 */
const TRANSITIONS: {
  readonly [State in ModelInstallState]: Partial<Record<InstallAction["type"], ModelInstallState>>;
} = {
  "not-installed": { install: "queued" },
  queued: { start: "downloading", resume: "downloading", pause: "paused", cancel: "not-installed" },
  downloading: {
    progress: "downloading",
    pause: "paused",
    downloaded: "verifying",
    error: "failed",
    cancel: "not-installed",
  },
  paused: { requeue: "queued", resume: "downloading", cancel: "not-installed" },
  verifying: {
    verified: "installed",
    "verification-failed": "failed",
    error: "failed",
    cancel: "not-installed",
  },
  installed: { verify: "verifying", "file-changed": "failed", remove: "not-installed" },
  failed: { retry: "queued", remove: "not-installed" },
  "update-available": { update: "queued", verify: "verifying", "file-changed": "failed", remove: "not-installed" },
};

export function createRecord(id: string, sha256: string): InstallRecord {
  return {
    id,
    state: "not-installed",
    sha256,
    installedSha256: null,
    bytesDownloaded: 0,
    errorCode: null,
    verifyOrigin: null,
  };
}

/** The next record, and what it asks for. Nothing is done here. */
export function applyAction(record: InstallRecord, action: InstallAction): InstallStep {
  const next = TRANSITIONS[record.state][action.type];
  if (!next) return { ok: false, state: record.state, refused: action.type };
  const { changes, effects = [] } = consequences(record, action);
  // The order of the spreads matters: a state in changes replaces the one from the table.
  // Cancelling an update gives not-installed by the table, but ends as update-available.
  return { ok: true, record: { ...record, state: next, ...changes }, effects };
}

interface Consequences {
  readonly changes?: Partial<InstallRecord>;
  readonly effects?: readonly InstallEffect[];
}

function consequences(record: InstallRecord, action: InstallAction): Consequences {
  const { sha256, installedSha256, verifyOrigin } = record;
  // The older release stays in use, whatever becomes of the newer one.
  const isUpdating = installedSha256 !== null && installedSha256 !== sha256;
  // With sha256 B and installedSha256 A this restores update-available; with installedSha256 null
  // or B it is empty, and the state from the table stands.
  const older: Partial<InstallRecord> = isUpdating ? { state: "update-available" } : {};
  const isRecheck = verifyOrigin === "installed";
  /** The file is where it was before somebody began to look at it. */
  const asBefore: Partial<InstallRecord> = { state: isUpdating ? "update-available" : "installed", verifyOrigin: null };

  switch (action.type) {
    case "install":
    case "retry":
      return { changes: { bytesDownloaded: 0, errorCode: null }, effects: ["delete-part"] };
    case "update": {
      const target = action.sha256 ? { sha256: action.sha256 } : {};
      return { changes: { bytesDownloaded: 0, errorCode: null, ...target }, effects: ["delete-part"] };
    }
    case "start":
    case "resume":
      return { effects: ["start-download"] };
    case "requeue":
    case "pause":
      return {};
    case "progress":
      // A late or empty report can't lower the count: after 500 bytes, a report of 300 leaves 500.
      return { changes: { bytesDownloaded: Math.max(record.bytesDownloaded, action.bytes ?? 0) } };
    case "downloaded":
      return { changes: { verifyOrigin: "download" }, effects: ["hash-file"] };
    case "verify":
      return { changes: { verifyOrigin: "installed" }, effects: ["hash-file"] };
    case "verified": {
      const done = { errorCode: null, verifyOrigin: null, bytesDownloaded: 0 };
      if (verifyOrigin !== "download") return { changes: { ...done, ...older } };
      return { changes: { ...done, installedSha256: sha256 }, effects: ["register-install"] };
    }
    case "verification-failed": {
      const done = { errorCode: action.errorCode ?? "hash-mismatch", bytesDownloaded: 0, verifyOrigin: null };
      // The older release keeps its digest only if it was the new download that failed. After a
      // failed recheck the installed file itself is in doubt, so installedSha256 is cleared and
      // the state stays failed.
      const keepsOlder = verifyOrigin === "download" && isUpdating;
      return { changes: { ...done, ...(keepsOlder ? older : { installedSha256: null }) }, effects: ["delete-file"] };
    }
    case "error":
      // An error while rechecking is no verdict on the file's content, so the model goes back to
      // installed or update-available and just carries the error code.
      if (isRecheck) return { changes: { ...asBefore, errorCode: action.errorCode ?? "verify-failed" } };
      return { changes: { errorCode: action.errorCode ?? "download-failed", verifyOrigin: null, ...older } };
    case "file-changed":
      return { changes: { errorCode: action.errorCode ?? "file-changed", installedSha256: null } };
    case "cancel":
      // No effects here: the file being hashed is the installed one, which has to stay.
      if (isRecheck) return { changes: asBefore };
      return { changes: { bytesDownloaded: 0, verifyOrigin: null, ...older }, effects: ["delete-part"] };
    case "remove":
      return {
        changes: { installedSha256: null, bytesDownloaded: 0, errorCode: null },
        effects: ["delete-file", "delete-part"],
      };
  }
}
