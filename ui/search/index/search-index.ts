import { Slices } from "../../../shared/slices";
import { collectInlineTagsAndMentions } from "../../note/text/inline-tags";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import {
  assertWorkspaceScopeCurrent,
  getWorkspaceScope,
  subscribeWorkspaceContext,
  type WorkspaceScope,
} from "../../vault/data-layer/workspace-scope";
import type { IndexedDocument } from "../../vault/index/changes";
import { keyedChangesOf } from "../../vault/index/file-changes";
import type { SearchIndexHit, SearchIndexPort } from "../index-port";
import { SearchIndexCoordinator } from "./coordinator";
import { searchError, searchErrorCode } from "./errors";
import { NoteTextCache } from "./note-texts";
import type { SearchTextStore } from "./ports";
import type { ManifestRecord, PreviewRecord, SearchDocument, SearchIndexStatus, SearchSource } from "./records";

/** Larger batches are whole vaults: their texts are read one by one, so that the window stays free. */
const MAX_TEXTS_AT_ONCE = 100;

const OPENING: SearchIndexStatus = { state: "opening", indexed: 0, pending: 0 };

export interface SearchIndexPorts {
  /** Where the texts of a workspace are kept, or null where there is no place for them. */
  createStore(localIdentity: string, workspace: string): SearchTextStore | null;
}

/** The full-text index of the open vault: opened, kept up to date and closed with it. */
export class SearchIndex implements SearchIndexPort {
  readonly texts = new NoteTextCache();
  /** The first words of notes that were shown, with the revisions that they belong to. */
  readonly shownPreviews = new Map<string, { readonly revision: string; readonly text: string }>();
  private coordinator: SearchIndexCoordinator | null = null;
  private ownerLayer: VaultDataLayer | null = null;
  private workspaceKey = "";
  private isReady = false;
  /** Rises whenever another index takes the place of this one. */
  private epoch = 0;
  private status = OPENING;
  private stopListening: readonly (() => void)[] = [];
  private readonly inlineTags = new Map<string, ReadonlySet<string>>();
  /** Many notes have the same tags, most of them none. */
  private readonly tagSets = new Map<string, ReadonlySet<string>>();
  private readonly statusListeners = new Set<(status: SearchIndexStatus) => void>();
  /** Its own announcement is no change that the index has to follow. */
  private isAnnouncing = false;
  /** Tags have come with the index, of which no change of the vault has told. */
  private hasNewTags = false;
  private known: {
    readonly data: object;
    readonly generation: number;
    readonly sources: readonly SearchSource[];
  } | null = null;

  constructor(private readonly ports: SearchIndexPorts) {}

  get ready(): boolean {
    return this.isReady;
  }

  get owner(): VaultDataLayer | null {
    return this.ownerLayer;
  }

  /** Notes that searches have to read for themselves. */
  get unindexed(): ReadonlyMap<string, string> {
    return this.coordinator?.unindexed ?? new Map();
  }

  query(
    expression: string,
    candidateIds: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<readonly SearchIndexHit[]> {
    return this.current().query(expression, candidateIds, signal);
  }

  async queryHeld(expression: string, candidateIds: ReadonlySet<string>, signal?: AbortSignal) {
    return this.current().queryHeld(expression, candidateIds, signal);
  }

  /** Somebody is about to search. */
  expectQuery(): void {
    this.coordinator?.expectQuery();
  }

  async snippets(expression: string, ids: readonly string[]): Promise<readonly PreviewRecord[]> {
    return this.current().snippets(expression, ids);
  }

  async previews(sources: readonly SearchSource[]): Promise<readonly PreviewRecord[]> {
    return this.current().previews(sources);
  }

  getInlineTags(noteId: string): ReadonlySet<string> | undefined {
    if (!this.inlineTags.has(noteId)) this.restoreHeld(noteId);
    return this.inlineTags.get(noteId);
  }

  getStatus(): SearchIndexStatus {
    return this.status;
  }

  /** Hears every change of the status, from now on. */
  onStatus(listener: (status: SearchIndexStatus) => void): () => void {
    this.statusListeners.add(listener);
    return () => this.statusListeners.delete(listener);
  }

  pause(paused: boolean): void {
    this.coordinator?.pause(paused);
  }

  async retry(): Promise<void> {
    if (this.coordinator) return this.coordinator.refresh();
    this.reset();
    await this.open();
    if (!this.coordinator) throw searchError("search-not-ready");
  }

  /** Takes notes out that say nothing to anybody else by now. Resolves once none of their words is left on the disk. */
  async withdraw(noteIds: ReadonlySet<string>): Promise<void> {
    for (const id of noteIds) this.forget(id);
    try {
      await this.coordinator?.withdraw([...noteIds]);
    } catch (error) {
      // Another page of this browser has the index of this vault, and follows its notes, too.
      if (searchErrorCode(error) !== "search-not-ready") throw error;
    }
  }

  async rebuild(): Promise<void> {
    if (!this.coordinator) await this.open();
    return this.current().rebuild();
  }

  /** Opens the index of each workspace that is opened, and closes that of the one before. The answer ends that. */
  follow(): () => void {
    void this.open();
    return subscribeWorkspaceContext(() => void this.open());
  }

  /** Opens the index of the open workspace. Does nothing when it is open already. */
  async open(): Promise<void> {
    const scope = getWorkspaceScope();
    const { dataLayer, workspaceKey, context } = scope;
    if (this.ownerLayer === dataLayer && this.workspaceKey === workspaceKey) return;
    if (!dataLayer) {
      if (this.ownerLayer) this.reset();
      return;
    }
    this.close();
    this.ownerLayer = dataLayer;
    this.workspaceKey = workspaceKey;
    this.publish(OPENING);
    const localIdentity = dataLayer.getPersonalPluginVaultIdentity();
    const workspace = context.kind === "personal" ? "personal" : workspaceKey;
    const port = localIdentity ? this.ports.createStore(localIdentity, workspace) : null;
    if (!port) return this.publish({ ...OPENING, state: "error" });
    const coordinator = this.createCoordinator(port, dataLayer, scope);
    this.coordinator = coordinator;
    this.stopListening = [
      dataLayer.onIndexedDocuments((documents) => this.takeTexts(dataLayer, documents)),
      dataLayer.onVaultChange((event) => {
        if (this.isAnnouncing) return;
        const changed = event.fullReset ? this.inlineTags.keys() : keyedChangesOf(event).map(({ id }) => id);
        this.forgetGoneNotes(dataLayer, [...changed]);
        coordinator.invalidate();
      }),
    ];
    // Its status tells of a failure, and it tries again by itself.
    await coordinator.refresh().catch(() => {});
  }

  /** Forgets everything, as when the vault is closed. */
  reset(): void {
    this.close();
    this.publish(OPENING);
  }

  private close(): void {
    this.epoch += 1;
    for (const stop of this.stopListening) stop();
    this.stopListening = [];
    this.coordinator?.dispose();
    this.coordinator = null;
    this.ownerLayer = null;
    this.workspaceKey = "";
    this.isReady = false;
    this.hasNewTags = false;
    this.known = null;
    this.inlineTags.clear();
    this.tagSets.clear();
    this.texts.clear();
    this.shownPreviews.clear();
  }

  private current(): SearchIndexCoordinator {
    if (!this.coordinator) throw searchError("search-not-ready");
    return this.coordinator;
  }

  private publish(status: SearchIndexStatus): void {
    this.status = status;
    for (const listener of [...this.statusListeners]) listener(status);
  }

  private createCoordinator(
    port: SearchTextStore,
    data: VaultDataLayer,
    scope: WorkspaceScope,
  ): SearchIndexCoordinator {
    const { epoch } = this;
    const active = () => {
      if (epoch !== this.epoch) throw searchError("search-disposed");
      assertWorkspaceScopeCurrent(scope);
    };
    return new SearchIndexCoordinator({
      port,
      active,
      sources: () => {
        active();
        return this.sources(data);
      },
      prepare: async () => {
        await data.readSearchRevisions();
        // Not awaited: what it finds comes as changes of the vault, and searches need not wait for it.
        void data.reconcileSearchSources(active).catch(() => {});
      },
      read: async (source) => {
        active();
        const written = this.texts.get(source);
        if (written) return written;
        const note = await readNote(data, source, active);
        return note && { ...note, tags: [...this.tagSetOf(collectInlineTagsAndMentions(note.content))] };
      },
      restore: (record) => this.restore(record),
      changed: (status) => {
        if (epoch === this.epoch) this.take(status);
      },
    });
  }

  private take(status: SearchIndexStatus): void {
    const isNews = status.state === "ready" && (!this.isReady || this.hasNewTags);
    if (status.state === "ready") this.isReady = true;
    if (status.state === "error" || status.state === "paused") this.isReady = false;
    this.publish(status);
    if (!isNews) return;
    this.hasNewTags = false;
    this.isAnnouncing = true;
    try {
      this.ownerLayer?.announceSearchIndex();
    } finally {
      this.isAnnouncing = false;
    }
  }

  private restore({ id, revision, tags }: ManifestRecord): void {
    // The text is in the index now.
    this.texts.forget({ id, revision });
    if (this.ownerLayer?.getSearchRevision(id) !== revision) return;
    const set = this.tagSetOf(tags);
    this.hasNewTags ||= set !== (this.inlineTags.get(id) ?? this.tagSetOf([]));
    this.inlineTags.set(id, set);
  }

  /** For a note that may have come back as the index holds it, which then has nothing to write. */
  private restoreHeld(id: string): void {
    const record = this.coordinator?.recordOf(id);
    if (record) this.restore(record);
  }

  private tagSetOf(tags: Iterable<string>): ReadonlySet<string> {
    const key = JSON.stringify([...tags]);
    // Read back from the key, for a name that was cut out of a text keeps all of that text in memory.
    const set = this.tagSets.get(key) ?? new Set<string>(JSON.parse(key));
    this.tagSets.set(key, set);
    return set;
  }

  /** The same array as long as no note has another text. */
  private async sources(data: VaultDataLayer): Promise<readonly SearchSource[]> {
    const generation = data.getSourceGeneration();
    const known = this.known?.data === data ? this.known : null;
    if (known?.generation === generation) return known.sources;
    const before = known?.sources ?? [];
    const sources: SearchSource[] = [];
    const slices = new Slices();
    let isSame = true;
    for (const { id, locked } of data.listFiles()) {
      const revision = locked ? null : data.getSearchRevision(id);
      if (revision === null) continue;
      const old = before[sources.length];
      const isKnown = old?.id === id && old.revision === revision;
      isSame &&= isKnown;
      sources.push(isKnown ? old : { id, revision });
      if (sources.length % 256 === 0 && slices.due()) await slices.rest();
    }
    isSame &&= sources.length === before.length;
    this.known = { data, generation, sources: isSame ? before : sources };
    return this.known.sources;
  }

  private forgetGoneNotes(data: VaultDataLayer, noteIds: readonly string[]): void {
    for (const id of noteIds) {
      const meta = data.getFile(id);
      if (!meta || meta.locked) this.forget(id);
    }
  }

  private forget(id: string): void {
    this.inlineTags.delete(id);
    this.texts.forget({ id });
    this.shownPreviews.delete(id);
  }

  /** Keeps the texts that were just written, and tells whose tags or mentions changed by it. */
  private takeTexts(data: VaultDataLayer, documents: readonly IndexedDocument[]) {
    if (documents.length > MAX_TEXTS_AT_ONCE) {
      // They keep their tags until they have been read again for the index.
      for (const { id } of documents) {
        this.texts.forget({ id });
        this.restoreHeld(id);
      }
      return undefined;
    }
    return documents.flatMap((document) => {
      const { id } = document;
      const meta = document.kind === "upsert" ? data.getFile(id) : null;
      const revision = data.getSearchRevision(id);
      if (document.kind === "delete" || !meta || meta.locked || revision === null) {
        this.forget(id);
        return [];
      }
      const before = this.inlineTags.get(id) ?? new Set<string>();
      const tags = this.tagSetOf(collectInlineTagsAndMentions(document.content));
      this.inlineTags.set(id, tags);
      if (this.coordinator?.recordOf(id)?.revision !== revision) {
        this.texts.put({ id, revision, title: document.title, content: document.content, tags: [...tags] });
      }
      return [{ id, changedKeys: changedKeys(before, tags) }];
    });
  }
}

function changedKeys(before: ReadonlySet<string>, after: ReadonlySet<string>): string[] {
  const isMention = (tag: string) => tag.startsWith("@");
  const changed = [...before, ...after].filter((tag) => !before.has(tag) || !after.has(tag));
  return [
    ...(changed.some((tag) => !isMention(tag)) ? ["tags"] : []),
    ...(changed.some(isMention) ? ["mentions"] : []),
  ];
}

/** Null when the note has changed meanwhile. */
async function readNote(
  data: VaultDataLayer,
  { id, revision }: SearchSource,
  active: () => void,
): Promise<Omit<SearchDocument, "tags"> | null> {
  const isCurrent = () => {
    const meta = data.getFile(id);
    return meta && !meta.locked && data.getSearchRevision(id) === revision ? meta : null;
  };
  if (!isCurrent()) return null;
  const content = await data.readNoteBody(id, { backgroundIo: true });
  active();
  if (content === null) {
    await data.reconcileSearchSources(active, id);
    active();
    // The index was right, and yet the note can't be read.
    if (isCurrent()) throw new Error("The note can't be read.");
    return null;
  }
  const meta = isCurrent();
  return meta && { id, revision, title: meta.title, content };
}
