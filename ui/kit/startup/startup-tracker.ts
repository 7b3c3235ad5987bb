/** A start that takes longer tells what one can do. */
export const SHOW_HINT_FROM_MS = 15_000;

/** What start-up goes through, in this order, with the text shown meanwhile. */
export const STARTUP_STAGE_LABELS = Object.freeze({
  modules: "Loading application…",
  update: "Checking application update…",
  shell: "Preparing application…",
  platform: "Preparing device features…",
  storage: "Opening vault storage…",
  seed: "Preparing browser vault…",
  adapters: "Checking storage access…",
  composition: "Preparing vault services…",
  binding: "Checking workspace access…",
  ignore: "Loading vault rules…",
  data: "Loading vault data…",
  "data-preimage-recovery": "Checking interrupted sync writes…",
  "data-metadata-index": "Loading the vault index…",
  "data-references": "Loading file references…",
  "data-source-reconciliation": "Checking recent file changes…",
  "data-property-recovery": "Checking interrupted property changes…",
  "data-observer": "Starting file monitoring…",
  watchers: "Preparing file monitoring…",
  plugins: "Preparing workspace extensions…",
  preferences: "Loading favourites and tags…",
  settings: "Loading workspace settings…",
  sync: "Preparing sync services…",
  workspace: "Opening workspace…",
});

export type StartupStage = keyof typeof STARTUP_STAGE_LABELS;

const MILESTONES = ["workspace-visible", "editor-ready", "source-replay-started", "source-replay-complete"] as const;
export type StartupMilestone = (typeof MILESTONES)[number];

const VAULT_STATES = ["ready", "not-connected", "storage-unavailable"] as const;
export type StartupVaultState = (typeof VAULT_STATES)[number];

export interface StartupStageRecord {
  readonly stage: StartupStage;
  readonly startedAtMs: number;
  readonly durationMs: number;
  readonly status: "complete" | "failed" | "running";
}

/** How start-up stands, or how it went. Times are whole milliseconds since the page began to load. */
export interface StartupSnapshot {
  readonly version: 1;
  readonly status: "loading" | "ready" | "failed";
  readonly stage: StartupStage;
  readonly vault: "unknown" | StartupVaultState;
  readonly totalMs: number;
  readonly milestones?: Readonly<Partial<Record<StartupMilestone, number>>>;
  readonly work?: { readonly completed: number; readonly total: number };
  readonly failureReason?: string;
  readonly stages: readonly StartupStageRecord[];
}

/** Collects what start-up reports. Reports that make no sense are ignored: none may stop the start. */
export interface StartupTracker {
  snapshot(): StartupSnapshot;
  /** The named stage begins, and the one before it is complete. */
  stage(id: StartupStage): void;
  milestone(name: StartupMilestone): void;
  vaultState(state: StartupVaultState): void;
  /** How far the current stage has come. */
  work(completed: number, total: number): void;
  /** Ends start-up for good; only the first call counts. */
  finish(failed?: boolean, error?: unknown): void;
  /** Hears every change, and the present state at once. The answer removes the listener. */
  subscribe(listener: (snapshot: StartupSnapshot) => void): () => void;
}

/** A start that loops between stages must not fill the memory. */
const MAX_CLOSED_STAGES = 63;

/** Errors are known by these names; their messages may hold paths and are never kept. */
const REPORTED_ERRORS = [
  "PathIdentityError",
  "StorageUnavailableError",
  "AbortError",
  "QuotaExceededError",
  "SecurityError",
  "TypeError",
  "Error",
];

export function createStartupTracker(clock: () => number = () => performance.now()): StartupTracker {
  const closed: StartupStageRecord[] = [];
  const milestones: Partial<Record<StartupMilestone, number>> = {};
  const listeners = new Set<(snapshot: StartupSnapshot) => void>();
  let status: StartupSnapshot["status"] = "loading";
  let stage: StartupStage = "modules";
  let stageStart = 0;
  let vault: StartupSnapshot["vault"] = "unknown";
  let work: StartupSnapshot["work"];
  let failureReason: string | undefined;
  let end: number | undefined;

  const now = () => Math.max(0, Math.round(clock()));
  const elapsed = () => end ?? now();
  const record = (state: StartupStageRecord["status"], at: number): StartupStageRecord => ({
    stage,
    startedAtMs: stageStart,
    durationMs: Math.max(0, at - stageStart),
    status: state,
  });

  function snapshot(): StartupSnapshot {
    const totalMs = elapsed();
    return {
      version: 1,
      status,
      stage,
      vault,
      totalMs,
      ...(Object.keys(milestones).length > 0 && { milestones: { ...milestones } }),
      ...(work && { work: { ...work } }),
      ...(failureReason !== undefined && { failureReason }),
      stages: [...closed.map((entry) => ({ ...entry })), ...(status === "loading" ? [record("running", totalMs)] : [])],
    };
  }

  function notify(): void {
    for (const listener of [...listeners]) listener(snapshot());
  }

  return {
    snapshot,
    stage(id) {
      if (status !== "loading" || id === stage || !Object.hasOwn(STARTUP_STAGE_LABELS, id)) return;
      if (closed.length >= MAX_CLOSED_STAGES) return;
      const at = elapsed();
      closed.push(record("complete", at));
      stage = id;
      stageStart = at;
      work = undefined;
      notify();
    },
    milestone(name) {
      if (status === "failed" || !MILESTONES.includes(name) || name in milestones) return;
      milestones[name] = now();
    },
    vaultState(state) {
      if (status === "loading" && VAULT_STATES.includes(state)) vault = state;
    },
    work(completed, total) {
      const counts = Number.isSafeInteger(completed) && Number.isSafeInteger(total);
      if (status !== "loading" || !counts || completed < 0 || total < completed) return;
      work = { completed, total };
      notify();
    },
    finish(failed = false, error) {
      if (status !== "loading") return;
      if (failed) failureReason = reasonOf(error);
      end = elapsed();
      closed.push(record(failed ? "failed" : "complete", end));
      status = failed ? "failed" : "ready";
      notify();
      listeners.clear();
    },
    subscribe(listener) {
      if (status === "loading") listeners.add(listener);
      listener(snapshot());
      return () => listeners.delete(listener);
    },
  };
}

function reasonOf(error: unknown): string {
  try {
    const name = (error as Error).name;
    return REPORTED_ERRORS.includes(name) ? name : "unknown";
  } catch {
    return "unknown";
  }
}
