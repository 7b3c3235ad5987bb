import { jsonEqual } from "../../shared/json/values";
import type { SearchConfig } from "../../ui/records/search/search-config";
import type { TasksViewConfig } from "../../ui/records/search/tasks-view";
import {
  DEFAULT_TASKS_CONFIG,
  NO_PRESENTATION,
  parseTasksPresentation,
  type TasksPresentation,
  tasksConfigFromDefinition,
  tasksDefinitionFromConfig,
  tasksPresentationFromConfig,
} from "./tasks-config";

/** Where the definition is kept that devices share: a file of the vault, or this device for a shared workspace. */
export interface DefinitionStore {
  /** Null when nobody has arranged the page yet. Fails for one that can't be read. */
  read(): Promise<TasksViewConfig | null>;
  /** Writes `next`, joined with what others wrote since `base`, and gives the outcome. */
  update(change: { readonly base: TasksViewConfig | null; readonly next: TasksViewConfig }): Promise<TasksViewConfig>;
}

export interface TasksLayoutPorts {
  readonly store: DefinitionStore;
  /** What this device remembers. `write` fails when it can't. */
  readonly presentation: { read(): string | null; write(text: string): void };
  /** Shows a configuration. A locked one can't be changed, so that a file nobody could read is never written over. */
  show(config: SearchConfig, isLocked: boolean): void;
  tell(message: string): void;
}

const DISPLAY_NOT_SAVED = "Tasks display preferences could not be saved on this device.";
const CHANGES_NOT_SAVED = "The layout could not be saved yet. Your next change tries again.";

const DEFAULT_DEFINITION = tasksDefinitionFromConfig(DEFAULT_TASKS_CONFIG, null, NO_PRESENTATION);

/**
 * How the Tasks page is arranged: what is shown, what of it is shared, and its way into the vault. One save runs at a
 * time, and nothing read from the vault replaces changes that are still on their way there.
 */
export class TasksLayout {
  private definition = DEFAULT_DEFINITION;
  private presentation: TasksPresentation = NO_PRESENTATION;
  private config: SearchConfig | null = null;
  private isLocked = false;
  /** The definition as the vault had it when it was last read or written. */
  private stored: TasksViewConfig | null = null;
  /** Open from a change until it is saved; a failed save leaves it open for the next change. */
  private draft: { base: TasksViewConfig | null } | null = null;
  private pending: TasksViewConfig | null = null;
  private isSaving = false;
  private isRefreshWanted = false;
  private reading: Promise<void> | null = null;
  private isClosed = false;

  constructor(private readonly ports: TasksLayoutPorts) {}

  /** Reads all there is and shows it. */
  async open(): Promise<void> {
    this.presentation = parseTasksPresentation(this.ports.presentation.read());
    await this.refresh();
  }

  /** Reads the definition again, once no change is on its way. */
  async refresh(): Promise<void> {
    this.isRefreshWanted = true;
    if (this.draft || this.isClosed) return;
    this.reading ??= this.read().finally(() => {
      this.reading = null;
    });
    await this.reading;
  }

  /** Takes a configuration that the person has changed. */
  change(config: SearchConfig): void {
    this.config = config;
    this.presentation = tasksPresentationFromConfig(config);
    this.keepPresentation();
    const next = tasksDefinitionFromConfig(config, this.definition, this.presentation);
    // Compared as both are shown: the file of another version or program may spell out less.
    const before = tasksConfigFromDefinition(this.definition, NO_PRESENTATION);
    if (jsonEqual(tasksConfigFromDefinition(next, NO_PRESENTATION), before)) return;
    this.definition = next;
    this.draft ??= { base: this.stored };
    this.pending = next;
    if (!this.isSaving) void this.save(this.draft);
  }

  showView(activeView: string): void {
    if (this.config) this.config = { ...this.config, activeView };
    this.presentation = { ...this.presentation, activeView };
    this.keepPresentation();
  }

  /** Tries once more to save what could not be saved. */
  close(): void {
    this.isClosed = true;
    if (!this.draft || this.isSaving) return;
    this.pending = this.definition;
    void this.save(this.draft);
  }

  private keepPresentation(): void {
    try {
      this.ports.presentation.write(JSON.stringify(this.presentation));
    } catch {
      this.ports.tell(DISPLAY_NOT_SAVED);
    }
  }

  private async read(): Promise<void> {
    while (this.isRefreshWanted && !this.draft && !this.isClosed) {
      this.isRefreshWanted = false;
      try {
        const stored = await this.ports.store.read();
        if (this.draft) {
          // Changed while it was read: what was read is out of date once the change is saved.
          this.isRefreshWanted = true;
          return;
        }
        this.stored = stored;
        this.apply(stored ?? DEFAULT_DEFINITION, false);
      } catch {
        this.apply(this.definition, true);
      }
    }
  }

  private async save(draft: { base: TasksViewConfig | null }): Promise<void> {
    this.isSaving = true;
    let written: TasksViewConfig | null = null;
    while (this.pending) {
      const next = this.pending;
      this.pending = null;
      try {
        written = await this.ports.store.update({ base: draft.base, next });
        this.stored = written;
        // Not what was written: the next change is made to what is shown, which others' changes are no part of yet.
        draft.base = next;
      } catch {
        written = null;
        this.ports.tell(CHANGES_NOT_SAVED);
        // A file that is gone can't be joined with: the next try writes it anew.
        if ((await this.ports.store.read().catch(() => undefined)) === null) draft.base = null;
      }
    }
    this.isSaving = false;
    if (!written) return;
    this.draft = null;
    if (this.isClosed) return;
    this.apply(written, false);
    if (this.isRefreshWanted) await this.refresh();
  }

  private apply(definition: TasksViewConfig, isLocked: boolean): void {
    if (this.isClosed) return;
    this.definition = definition;
    const config = tasksConfigFromDefinition(definition, this.presentation);
    if (this.config && this.isLocked === isLocked && jsonEqual(config, this.config)) return;
    this.config = config;
    this.isLocked = isLocked;
    this.ports.show(config, isLocked);
  }
}
