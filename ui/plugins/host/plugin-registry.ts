/*
 * Holds, for each plug-in, the one generation of contributions that is in force, and answers
 * lookups from frozen lists made of it. A generation is created first, filled by its plug-in, and
 * becomes visible only when it is committed; every later replacement or removal is told to the
 * transaction sink with a full snapshot. Whether a plug-in may be called is kept apart from what
 * it has registered, so records can be listed while commands and views are refused. Views that
 * were created are tracked until they are destroyed, on their own or by plug-in or generation.
 */
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { Disposable } from "../../records/plugin-api/method-types";
import type { PluginViewContext, PluginViewInstance } from "../../records/plugin-api/native-api";
import { PluginContributionError, type ReportPluginError } from "../contracts/errors";
import {
  type ContributionLookup,
  type ContributionRecord,
  type ContributionRecords,
  type ContributionSnapshot,
  type ContributionTransaction,
  REGISTRY_KINDS,
  type RegistryKind,
  type ViewRecord,
} from "../contracts/registry";
import { ContributionRegistry, type GenerationOwner } from "./contribution-generation";

export interface PluginRegistryOptions {
  /** Hears of every change. When it throws during a commit, the commit is undone. */
  readonly transactionSink?: (transaction: ContributionTransaction) => void;
  /**
   * Hears of failures that don't reach the caller: a view's destroy that fails, and a sink that
   * throws outside a commit.
   */
  readonly reportError?: ReportPluginError;
}

/** What one plug-in contributes now. Changes make a new one, so that whoever reads a list keeps it as it was. */
interface Committed {
  readonly generation: ContributionRegistry;
  /**
   * Sorted and frozen when the entry is made. Lookups read these lists and not the generation, so
   * a change there shows only after a new entry is set.
   */
  readonly lists: ContributionSnapshot;
}

interface TrackedView {
  readonly record: ViewRecord;
  readonly instance: PluginViewInstance;
  /**
   * Set before the view's destroy is called, so that a second request finds it done even while the
   * first still runs.
   */
  disposed: boolean;
}

export interface CreatedView {
  readonly instance: PluginViewInstance;
  /** Destroys the view, once. */
  readonly handle: Disposable;
  readonly record: ViewRecord;
}

/**
 * Plug-in ids and the records within a plug-in must be sorted by the same rules, or the joined
 * lists would not be in order.
 */
const collator = new Intl.Collator();

/** Where the application finds what plug-ins contribute, and the way by which it runs their commands and views. */
export class PluginRegistry implements ContributionLookup, GenerationOwner {
  private readonly committed = new Map<string, Committed>();
  /**
   * A plug-in with no entry counts as not admitted.
   */
  private readonly admitted = new Map<string, boolean>();
  /**
   * In the order of tracking, which is what lets destroyAll go newest first.
   */
  private readonly views: TrackedView[] = [];
  /**
   * One counter for all plug-ins, so no generation id comes twice: "hello@1" may be followed by
   * "other@2" and then "hello@3".
   */
  private generations = 0;
  private isOpen = true;
  private readonly tell: (transaction: ContributionTransaction) => void;
  private readonly reportError: ReportPluginError;

  constructor({ transactionSink, reportError }: PluginRegistryOptions = {}) {
    this.tell = transactionSink ?? (() => undefined);
    this.reportError = reportError ?? (() => undefined);
  }

  /**
   * The new generation is not yet found by any lookup; commitGeneration does that. Its token is a
   * fresh symbol, different even for two generations of one plug-in, and it is what the removal
   * methods ask for as proof of ownership.
   */
  createGeneration(options: {
    readonly pluginId: string;
    readonly manifest: PluginManifestV2;
    readonly scopeDisposed?: () => boolean;
  }): ContributionRegistry {
    this.generations += 1;
    return new ContributionRegistry({
      owner: this,
      token: Symbol(`plugin-registry-owner:${options.pluginId}`),
      generationId: `${options.pluginId}@${this.generations}`,
      manifest: options.manifest,
      scopeDisposed: options.scopeDisposed,
    });
  }

  /**
   * An id under the plug-in's own prefix passes here even if it is registered, because the
   * plug-in's next generation will usually bring the same ids again. Under another prefix, a
   * record of any kind with that id makes it taken.
   */
  assertGlobalIdAvailable(globalId: string, pluginId: string): void {
    const isTaken = ownerOf(globalId) !== pluginId && REGISTRY_KINDS.some((kind) => this.get(kind, globalId));
    if (!isTaken) return;
    const message = `Global contribution ID "${globalId}" is already registered.`;
    throw new PluginContributionError("contribution.duplicate-global-id", message);
  }

  /**
   * Puts a generation in the place of the plug-in's previous one, which it gives back. All of it happens or nothing.
   */
  commitGeneration(generation: ContributionRegistry): ContributionRegistry | null {
    if (!(generation instanceof ContributionRegistry) || generation.disposed) {
      const message = "A disposed contribution generation cannot be committed.";
      throw new PluginContributionError("generation.disposed", message);
    }
    // Sealed before its records are read into lists.
    generation.seal();
    const { pluginId } = generation;
    const previous = this.committed.get(pluginId);
    const wasAdmitted = this.admitted.get(pluginId);
    // Both maps change before the sink is told, because the snapshot it receives is built from
    // them. If the sink throws, both go back to what they held and the error goes on to the
    // caller.
    this.committed.set(pluginId, { generation, lists: listsOf(generation) });
    this.admitted.set(pluginId, true);
    try {
      this.publish(pluginId, previous?.generation ?? null, generation);
    } catch (error) {
      restore(this.committed, pluginId, previous);
      restore(this.admitted, pluginId, wasAdmitted);
      throw error;
    }
    // The previous generation is only handed back. Disposing of it and of its views is left to the
    // caller.
    return previous?.generation ?? null;
  }

  /**
   * Brings back the generation that a commit replaced, when what should have followed the commit failed. Its records
   * are those that it had.
   */
  restoreGeneration(generation: ContributionRegistry): void {
    // The plug-in is admitted again as well, whatever its admission was. A sink that throws is
    // reported and doesn't stop the return to the old generation.
    const { pluginId } = generation;
    const failed = this.committed.get(pluginId)?.generation ?? null;
    this.committed.set(pluginId, { generation, lists: listsOf(generation) });
    this.admitted.set(pluginId, true);
    this.publishSafely(pluginId, failed, generation);
  }

  removeOwnedRecord(record: ContributionRecord, token: symbol): void {
    const { pluginId, kind } = record;
    const current = this.committed.get(pluginId);
    // Requests from a generation no longer in force, or for a record already gone from the lists,
    // change nothing and tell nobody.
    if (!current?.generation.owns(token) || !(current.lists[kind] as readonly ContributionRecord[]).includes(record)) {
      return;
    }
    // The lists are read anew from the generation, so the record must have left it before this
    // call. The sink then sees the same generation id as both previous and current.
    this.committed.set(pluginId, { ...current, lists: listsOf(current.generation) });
    this.publishSafely(pluginId, current.generation, current.generation);
  }

  removeGeneration(generation: ContributionRegistry, token: symbol): boolean {
    if (!generation.owns(token)) {
      const message = "A plugin cannot remove another plugin's registry generation.";
      throw new PluginContributionError("contribution.cross-plugin-removal", message);
    }
    // A generation that was already replaced gives false and leaves its successor in place.
    return this.committed.get(generation.pluginId)?.generation === generation && this.removePlugin(generation.pluginId);
  }

  /**
   * Takes away records and admission but not open views, which destroyPluginViewInstances ends.
   */
  removePlugin(pluginId: string): boolean {
    const current = this.committed.get(pluginId);
    if (!current) return false;
    this.committed.delete(pluginId);
    this.admitted.delete(pluginId);
    this.publishSafely(pluginId, current.generation, null);
    return true;
  }

  get<Kind extends RegistryKind>(kind: Kind, globalId: string): ContributionRecords[Kind] | null {
    // The prefix picks the plug-in, so for "hello:run" only the list of "hello" is searched.
    const list = this.committed.get(ownerOf(globalId))?.lists[kind] as readonly ContributionRecords[Kind][] | undefined;
    return list?.find((record) => record.globalId === globalId) ?? null;
  }

  list<Kind extends RegistryKind>(kind: Kind): readonly ContributionRecords[Kind][] {
    return Object.freeze(this.inOrder().flatMap(({ lists }) => lists[kind] ?? [])) as never;
  }

  snapshot(): ContributionSnapshot {
    const plugins = this.inOrder();
    const lists = REGISTRY_KINDS.map((kind) => [kind, Object.freeze(plugins.flatMap(({ lists }) => [...lists[kind]]))]);
    return Object.freeze(Object.fromEntries(lists)) as ContributionSnapshot;
  }

  /** Ids begin with the plug-in's, so that plug-ins in order, each with its own records in order, are all in order. */
  private inOrder(): readonly Committed[] {
    // The colon is added because it takes part in comparing global ids too. With "a" and "a-b",
    // bare ids would put the shorter first, though "a:x" and "a-b:x" may sort the other way round.
    const ids = [...this.committed.keys()].sort((a, b) => collator.compare(`${a}:`, `${b}:`));
    return ids.map((id) => this.committed.get(id)!);
  }

  /**
   * A null previous id means that the plug-in had nothing before, a null current id that it has
   * nothing now.
   */
  private publish(pluginId: string, previous: ContributionRegistry | null, next: ContributionRegistry | null): void {
    this.tell(
      Object.freeze({
        pluginId,
        previousGenerationId: previous?.generationId ?? null,
        generationId: next?.generationId ?? null,
        snapshot: this.snapshot(),
      }),
    );
  }

  /**
   * For changes that stand whatever the sink does. Only commitGeneration uses publish directly,
   * since it can undo its change.
   */
  private publishSafely(
    pluginId: string,
    previous: ContributionRegistry | null,
    next: ContributionRegistry | null,
  ): void {
    try {
      this.publish(pluginId, previous, next);
    } catch (error) {
      this.reportError(error, { pluginId, phase: "registry-cleanup" });
    }
  }

  /**
   * Closes the gate for all plug-ins at once and leaves their own flags alone, so that
   * resumeAdmission brings back exactly those that were admitted.
   */
  stopAdmission(): void {
    this.isOpen = false;
  }

  resumeAdmission(): void {
    this.isOpen = true;
  }

  /** Whether the application may call the plug-in. Its records stay where they are. */
  setPluginAdmission(pluginId: string, isAdmitted: boolean): void {
    // Only the boolean true admits; another truthy value is stored as false. A later commit or
    // restore admits the plug-in again.
    this.admitted.set(pluginId, isAdmitted === true);
  }

  private isAdmitted(pluginId: string): boolean {
    return this.isOpen && this.admitted.get(pluginId) === true;
  }

  private assertAdmitted(pluginId: string): void {
    if (this.isAdmitted(pluginId)) return;
    throw new PluginContributionError("plugin.unavailable", "The plugin is starting, stopping or turned off.");
  }

  invokeCommand(globalId: string, input: unknown = null): unknown {
    const record = this.get("commands", globalId);
    if (!record) throw new PluginContributionError("command.not-found", `Command "${globalId}" is not registered.`);
    this.assertAdmitted(record.pluginId);
    // The result is passed on as it is. A promise isn't awaited, so its rejection is the caller's
    // to handle.
    return record.run(input);
  }

  async createView(globalId: string, context: PluginViewContext, container: HTMLElement): Promise<PluginViewInstance> {
    return (await this.createViewInstance(globalId, context, container)).instance;
  }

  async createViewInstance(globalId: string, context: PluginViewContext, container: HTMLElement): Promise<CreatedView> {
    const record = this.get("views", globalId);
    if (!record) throw new PluginContributionError("view.not-found", `View "${globalId}" is not registered.`);
    this.assertAdmitted(record.pluginId);
    // A view may give back nothing; an empty object then stands for it, so that it can be tracked
    // and destroyed like the others.
    const instance = ((await record.create(context, container)) ?? {}) as PluginViewInstance;
    // Much can change while the plug-in builds its view, so everything is checked again. If
    // "hello@1" was replaced by "hello@2" meanwhile, the ids differ and the finished view is
    // destroyed here, as it isn't tracked yet and nobody else would do it.
    const isCurrent = this.get("views", globalId)?.generationId === record.generationId;
    if (!isCurrent || !this.isAdmitted(record.pluginId) || context.signal?.aborted) {
      await this.destroyInstance(record, instance);
      const message = "The plugin view completed after its registry generation was replaced.";
      throw new PluginContributionError("view.scope-changed", message);
    }
    return Object.freeze({ instance, handle: this.trackViewInstance(record, instance), record });
  }

  trackViewInstance(view: ViewRecord | string, instance: PluginViewInstance): Disposable {
    const record = typeof view === "string" ? this.get("views", view) : view;
    // Also catches an id that was not found, where the record is null.
    if (record?.kind !== "views") {
      throw new PluginContributionError("view.not-found", "Cannot track an unregistered plugin view.");
    }
    const tracked: TrackedView = { record, instance, disposed: false };
    this.views.push(tracked);
    // The handle starts the destruction but doesn't wait for it; failures go to reportError.
    return Object.freeze({ dispose: () => void this.destroyTracked(tracked) });
  }

  destroyPluginViewInstances(pluginId: string): Promise<void> {
    return this.destroyAll(({ record }) => record.pluginId === pluginId);
  }

  destroyGenerationViewInstances(generationId: string): Promise<void> {
    return this.destroyAll(({ record }) => record.generationId === generationId);
  }

  async destroyAllViewInstances(): Promise<void> {
    // The set is a copy of the ids, so views can leave the list during the loop. Plug-ins are
    // taken one after another, each waited for before the next.
    for (const pluginId of new Set(this.views.map(({ record }) => record.pluginId))) {
      await this.destroyPluginViewInstances(pluginId);
    }
  }

  /** Gives whether the view was one of ours. */
  async destroyViewInstance(instance: PluginViewInstance): Promise<boolean> {
    // Compared by identity. A view that was already destroyed has left the list, so asking again
    // gives false.
    const tracked = this.views.find((view) => view.instance === instance);
    if (tracked) await this.destroyTracked(tracked);
    return tracked !== undefined;
  }

  /** Newest first, and none waits for another. */
  private async destroyAll(isMeant: (view: TrackedView) => boolean): Promise<void> {
    await Promise.all(
      this.views
        .filter(isMeant)
        .reverse()
        .map((view) => this.destroyTracked(view)),
    );
  }

  private async destroyTracked(tracked: TrackedView): Promise<void> {
    // A second caller returns at once and doesn't wait for a destroy still under way.
    if (tracked.disposed) return;
    tracked.disposed = true;
    this.views.splice(this.views.indexOf(tracked), 1);
    await this.destroyInstance(tracked.record, tracked.instance);
  }

  private async destroyInstance({ pluginId }: ViewRecord, instance: PluginViewInstance): Promise<void> {
    try {
      // Awaited inside the try, so that a throw and a rejected promise are both reported and
      // neither keeps other views from being destroyed.
      await instance.destroy?.();
    } catch (error) {
      this.reportError(error, { pluginId, phase: "view-destroy" });
    }
  }
}

function listsOf(generation: ContributionRegistry): ContributionSnapshot {
  const lists = REGISTRY_KINDS.map((kind) => {
    // Copied first, because sort changes the array that it is called on.
    const records = [...generation.records(kind)].sort((a, b) => collator.compare(a.globalId, b.globalId));
    return [kind, Object.freeze(records)];
  });
  return Object.freeze(Object.fromEntries(lists)) as ContributionSnapshot;
}

/** The plug-in to which a global id belongs. */
function ownerOf(globalId: string): string {
  // "hello:board" gives "hello". Without a colon indexOf is -1, and the lower bound of 0 turns
  // that into an empty owner; a plain slice to -1 would make "hell" of "hello".
  return globalId.slice(0, Math.max(0, globalId.indexOf(":")));
}

function restore<T>(map: Map<string, T>, key: string, value: T | undefined): void {
  // Only undefined means that there was no entry. An admission of false is a value and is put
  // back.
  if (value === undefined) map.delete(key);
  else map.set(key, value);
}
