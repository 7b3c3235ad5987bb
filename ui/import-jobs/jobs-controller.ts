import type { ImportRunnerHint } from "../import/routines/runner-hints";
import type { IStateStore } from "../platform/state-store";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { BackgroundRoutine, type RoutineRunPorts } from "./background-routine";
import {
  type ImportRoutineJobState,
  type ImportRoutineJobStatus,
  NO_STATE,
  readJobStates,
  writeJobStates,
} from "./records";

export interface ImportJobsPorts extends RoutineRunPorts {
  readonly stateStore: IStateStore;
  confirmAutoApply(request: { readonly title: string; readonly source: string }): Promise<boolean>;
  /** `current` is the device that runs it so far. */
  confirmRunnerTakeover(request: { readonly title: string; readonly current: string | null }): Promise<boolean>;
}

const STATE_KEY = "import-routines";

/** What this device does with the routines of one vault. */
interface OpenVault {
  readonly data: VaultDataLayer;
  readonly identity: string;
  states: Map<string, ImportRoutineJobState>;
  stopListening(): void;
}

/** Runs import routines by themselves when the files that they watch change. */
export class ImportRoutineJobsController {
  private readonly routines = new Map<string, BackgroundRoutine>();
  private readonly listeners = new Set<() => void>();
  private vault: OpenVault | null = null;
  private isSuspended = false;
  private isAnnounced = false;
  /** One after another: a device must not read an older runner than it has just written. */
  private queue: Promise<unknown> = Promise.resolve();

  constructor(private readonly ports: ImportJobsPorts) {}

  /** To be called whenever another vault is open; with null where none is the person's own. */
  async transitionWorkspace(data: VaultDataLayer | null): Promise<void> {
    this.vault?.stopListening();
    for (const routine of this.routines.values()) routine.dispose();
    this.routines.clear();
    this.vault = null;
    this.changed();
    const identity = data?.getPersonalPluginVaultIdentity();
    if (!data || !identity) return;
    const refresh = () => {
      this.refresh().catch((error: unknown) => console.warn("[imports] routines can't be read:", error));
    };
    const subscriptions = [data.onImportRoutinesChange(refresh), data.onImportRunnersChange(refresh)];
    const vault: OpenVault = {
      ...{ data, identity, states: new Map() },
      stopListening() {
        for (const stop of subscriptions) stop();
      },
    };
    this.vault = vault;
    const stored = await this.ports.stateStore.get(identity, STATE_KEY).catch(() => null);
    if (vault !== this.vault) return;
    vault.states = readJobStates(stored);
    refresh();
  }

  /** Takes the routines as they are stored now. */
  refresh(): Promise<void> {
    return this.inTurn(async (vault) => {
      const { data } = vault;
      const [routines, problems, hints] = await Promise.all([
        data.listImportRoutines(),
        data.listImportRoutineProblems(),
        data.readImportRoutineRunnerHints(),
      ]);
      if (vault !== this.vault) return;
      const usable = new Set(routines.map(({ id }) => id));
      // One that can't be used now may be complete again once everything has arrived.
      const stored = new Set([...usable, ...problems.map(({ key }) => key)]);
      for (const [id, routine] of this.routines) {
        if (usable.has(id)) continue;
        routine.dispose();
        this.routines.delete(id);
        if (!stored.has(id)) void data.setImportRoutineRunnerHint(id, null).catch(() => undefined);
      }
      const gone = [...vault.states.keys()].filter((id) => !stored.has(id));
      for (const id of gone) vault.states.delete(id);
      if (gone.length > 0) this.save(vault);
      for (const routine of routines) {
        const { id } = routine;
        const known = this.routines.get(id) ?? this.create(vault, id);
        this.routines.set(id, known);
        known.define(routine, hints.get(id) ?? null);
      }
      this.changed();
    });
  }

  private create(vault: OpenVault, id: string): BackgroundRoutine {
    return new BackgroundRoutine(vault.states.get(id) ?? NO_STATE, {
      ...this.ports,
      data: vault.data,
      isSuspended: () => this.isSuspended,
      changed: () => this.changed(),
      saveState: (state) => {
        if (vault !== this.vault) return;
        vault.states.set(id, state);
        this.save(vault);
      },
    });
  }

  private save({ identity, states }: OpenVault): void {
    this.ports.stateStore.put(identity, STATE_KEY, writeJobStates(states)).catch((error: unknown) => {
      console.warn("[imports] what this device knows of routines can't be saved:", error);
    });
  }

  private inTurn(work: (vault: OpenVault) => Promise<void>): Promise<void> {
    const run = async () => {
      if (this.vault) await work(this.vault);
    };
    const running = this.queue.then(run);
    this.queue = running.catch(() => undefined);
    return running;
  }

  status(routineId: string): ImportRoutineJobStatus | null {
    return this.routines.get(routineId)?.status() ?? null;
  }

  /** Hears whenever a status may have changed. The answer ends it. */
  subscribe(listener: () => void): () => void {
    // One of its own for each call, so that the same function can listen twice.
    const call = () => listener();
    this.listeners.add(call);
    return () => this.listeners.delete(call);
  }

  /** Asks whether this device may write by itself what the routine finds. */
  async approveAutoApply(routineId: string): Promise<boolean> {
    const routine = this.routines.get(routineId);
    if (!routine?.mayBeApproved) return false;
    const { name: title, sourcePath: source, materialSignature } = routine;
    const isSure = await this.ports.confirmAutoApply({ title, source });
    if (!isSure || this.routines.get(routineId) !== routine || routine.materialSignature !== materialSignature) {
      return false;
    }
    routine.setState({ approval: { id: `approval:${crypto.randomUUID()}`, materialSignature } });
    return true;
  }

  revokeAutoApply(routineId: string): void {
    this.routines.get(routineId)?.setState({ approval: null });
  }

  /** Asks whether this device is to be the one that writes by itself. */
  async designateRunner(routineId: string): Promise<boolean> {
    const routine = this.routines.get(routineId);
    if (!routine?.hasOwnFile) return false;
    const current = routine.status().expectedRunner?.label ?? null;
    if (!(await this.ports.confirmRunnerTakeover({ title: routine.name, current }))) return false;
    const { id: deviceId, label } = this.ports.device;
    const updatedAt = new Date(this.ports.now()).toISOString();
    const hint: ImportRunnerHint = { version: 1, deviceId, label, updatedAt };
    let isDone = false;
    await this.inTurn(async ({ data }) => {
      if (this.routines.get(routineId) !== routine) return;
      await data.setImportRoutineRunnerHint(routineId, hint);
      if (this.routines.get(routineId) !== routine) return;
      routine.designate(hint);
      isDone = true;
    });
    return isDone;
  }

  async releaseRunner(routineId: string): Promise<void> {
    const routine = this.routines.get(routineId);
    if (!routine) return;
    const isExpected = routine.status().expectedRunner?.isThisDevice;
    routine.setState({ localRunner: false });
    if (isExpected) await this.inTurn(({ data }) => data.setImportRoutineRunnerHint(routineId, null));
  }

  /** To be called whenever the vault or its sync got further. */
  notifyReadinessChanged(): void {
    for (const routine of this.routines.values()) routine.followAutomation();
    this.changed();
  }

  /** To be called whenever the window is hidden or comes back. */
  setSuspended(isSuspended: boolean): void {
    if (isSuspended === this.isSuspended) return;
    this.isSuspended = isSuspended;
    for (const routine of this.routines.values()) {
      if (isSuspended) routine.suspend();
      else routine.resume();
    }
    this.changed();
  }

  /** Starts what is due, and tells of everything that changed in this step at once. */
  private changed(): void {
    if (this.isAnnounced) return;
    this.isAnnounced = true;
    queueMicrotask(() => {
      this.isAnnounced = false;
      const all = [...this.routines.values()];
      // One after another, so that the window stays free.
      if (!all.some(({ isRunning }) => isRunning)) all.find(({ isDue }) => isDue)?.run();
      for (const listener of [...this.listeners]) listener();
    });
  }
}
