/*
 * Answers which files refer to given notes and paths, from an index that is created on first use
 * and then kept up with the vault. Changed paths come in through followIndex, wait in a queue, and
 * followPath marks what has to be analysed or resolved anew. A query prepares the index, compares
 * open views with what they held last time, takes in the waiting changes and only then reads the
 * answer. A workspace reset empties the index, the queue and what was remembered of the views.
 */
import { fileNameOf } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { PROPERTY_DEFINITIONS_PATH } from "../../../note/registry-files";
import { baseNameOf, isNotePath, notePath, pathOfFileKey } from "../../index/path-rules";
import type { ReferenceQueryResult, ReferenceTarget } from "../../references/records";
import { ReferenceIndex } from "../../references/reference-index";
import type { DataLayerInternals } from "../internals";
import type { FileReferenceQuery, ReferenceOperations } from "../operations/references";
import { IMPORT_ROUTINES_PATH } from "../vault-files";
import { seenFolders } from "../workspace/seen-folders";
import { BulkStats } from "../writing/bulk-stats";
import { createReferencePort } from "./reference-port";
import { ReferenceTargets } from "./reference-resolution";
import { ReferenceSourceFiles, referencePathOf } from "./reference-sources";
import { OpenReferenceViews } from "./reference-views";

type ReferenceFamily = Pick<
  ReferenceOperations,
  | "_referenceSources"
  | "_publishObserved"
  | "_referenceResolution"
  | "getFileReferences"
  | "fileReferenceDetails"
  | "registerFileReferenceSourceOwner"
  | "registerFileReferenceBodySource"
  | "_openBodySource"
  | "_openReferenceOwner"
  | "notifyFileReferenceDetails"
  | "onFileReferenceDetails"
>;

/** Which files refer to which, with what open views hold. */
export function referenceOperations(data: DataLayerInternals): ReferenceFamily {
  // Made at once, but the reference index inside waits for the first service(). The operations
  // below share this one instance, and with it the open views.
  const references = new VaultReferences(data);
  const { views } = references;
  return {
    _referenceSources: () => references.service(),
    _publishObserved: (paths, publish) => references.publishObserved(paths, publish),
    _referenceResolution: () => references.targets.context(),
    getFileReferences: (targets, query) => references.query(targets, query),
    // A getter, so that building this object doesn't already create the index.
    get fileReferenceDetails() {
      return references.service();
    },
    registerFileReferenceSourceOwner: (...args) => views.addOwner(...args),
    registerFileReferenceBodySource: (...args) => views.addBodySource(...args),
    _openBodySource: (noteId) => views.bodySource(noteId),
    _openReferenceOwner: (...args) => views.owner(...args),
    notifyFileReferenceDetails: () => views.notify(),
    onFileReferenceDetails: (listener) => views.onNotify(listener),
  };
}

/** Few enough to be taken in at once. */
const FOLLOWED_AT_ONCE = 200;
/** Another program may go on writing for as long as it likes. The answer's status tells what is missing. */
const MAX_ROUNDS = 10;

class VaultReferences {
  readonly views: OpenReferenceViews;
  readonly targets: ReferenceTargets;
  private readonly sources: ReferenceSourceFiles;
  private readonly stats: BulkStats;
  /**
   * Null until service() is first called. Resets empty it but never replace it, so the
   * subscriptions made there stay valid.
   */
  private index: ReferenceIndex | null = null;
  /** What each open view held when it was last asked, by the path of its file. */
  private readonly seen = new Map<string, string>();

  /**
   * Filled only while publishObserved runs. These paths are not invalidated themselves, but what
   * depends on them still is.
   */
  private observed: ReadonlySet<string> = new Set();
  /** The paths that changed and aren't taken in yet, from the given place on. */
  private unfollowed: readonly string[] = [];
  /**
   * How many entries of `unfollowed` are done. Counting on is cheaper than cutting the front off a
   * long list for each path.
   */
  private followed = 0;

  constructor(private readonly data: DataLayerInternals) {
    this.views = new OpenReferenceViews(data.index);
    this.targets = new ReferenceTargets(data);
    seenFolders(data).onChange(() => this.index?.invalidatePreparation("folders"));
    this.sources = new ReferenceSourceFiles(data);
    this.stats = new BulkStats(data.backgroundFs, data.monotonicNow);
    data.workspace.onReset((reset) => {
      // `followed` may be past the end now. followIndex slices an empty list then, which gives an
      // empty one, and starts again at 0.
      this.unfollowed = [];
      this.index?.reset();
      this.targets.forget();
      this.stats.clear();
      this.sources.forget();
      this.seen.clear();
      // clear() tells the listeners itself. On other resets the views stay registered, and only
      // the listeners have to hear of it.
      if (reset === "context") this.views.clear();
      else this.views.notify();
    });
  }

  /**
   * Creates the index and its subscriptions once. Each call also takes in the whole queue, so
   * callers never get an index that has yet to hear of a queued path.
   */
  service(): ReferenceIndex {
    if (!this.index) {
      const { data } = this;
      this.index = new ReferenceIndex(createReferencePort(data, this.sources, this.targets, this.views, this.stats));
      data.index.onIndexedPaths((paths, fullReset) => this.followIndex(paths, fullReset));
      data.index.subscribeVaultFile(PROPERTY_DEFINITIONS_PATH, () => this.index?.invalidatePreparation("properties"));
      data.index.subscribeVaultFile(IMPORT_ROUTINES_PATH, () => {
        this.stats.forget(IMPORT_ROUTINES_PATH);
        this.index?.invalidate(IMPORT_ROUTINES_PATH);
      });
      // Null stands for no note in particular, so the links are prepared anew as a whole. For one
      // note, its own references are enough, and one that the index doesn't know is passed over.
      data.onLinkBindingsChange((noteId) => {
        const note = noteId === null ? null : data.index.getNoteMeta(noteId);
        if (noteId === null) this.index?.invalidatePreparation("links");
        else if (note) this.index?.invalidateResolution(notePath(note));
      });
    }
    this.followNow();
    return this.index;
  }

  /**
   * `publish` has to report its paths synchronously: the set is emptied as soon as it returns or
   * throws.
   */
  publishObserved(paths: Iterable<string>, publish: () => void): void {
    this.observed = new Set(paths);
    try {
      publish();
    } finally {
      this.observed = new Set();
    }
  }

  async query(targets: readonly ReferenceTarget[], query: FileReferenceQuery = {}): Promise<ReferenceQueryResult> {
    const service = this.service();
    // Taken before the first wait and checked after the waits, since the workspace may change
    // during them and the answer would then belong to another one.
    const assertWorkspace = this.data.workspace.guard();
    // A cached query takes what is stored and leaves the rest to the background. The other kind
    // waits until the sources are prepared.
    if (query.cached) {
      await service.load();
      service.startBackground();
    } else {
      // Nothing that was refused once, such as a merge on a full disk, may be refused for good.
      await service.recover();
      await service.ensurePrepared();
    }
    assertWorkspace();
    this.lookAtOpenViews(service);
    // Whoever shows the answer asks again with each change.
    await this.takeInChanges(service, query.cached ? 1 : MAX_ROUNDS);
    assertWorkspace();
    // Left out of the answer: the files of owners given as deleted and, with `withoutOwn`, the
    // files of the very notes asked about.
    const excluded = [...(query.deletedOwnerPaths ?? []), ...(query.withoutOwn ? this.pathsOfNotes(targets) : [])];
    return service.query(this.withPaths(targets), excluded, query.offset, query.limit);
  }

  /** Also those that come while what was found so far is saved. */
  private async takeInChanges(service: ReferenceIndex, rounds: number): Promise<void> {
    for (let round = 0; round < rounds; round += 1) {
      this.followNow();
      await service.flush();
      // What changes during flush() shows up in one of these two and calls for another round. With
      // a single round, it may stay pending.
      if (this.unfollowed.length === 0 && service.status().pendingSources === 0) return;
    }
  }

  /** Markdown links name a note by its file. */
  private withPaths(targets: readonly ReferenceTarget[]): readonly ReferenceTarget[] {
    // A note "plan" in Plan.md is asked for both as that id and as the path Plan.md. An id that
    // the index doesn't know stays as it is.
    return targets.flatMap((target): ReferenceTarget[] => {
      const note = target.kind === "note" ? this.data.index.getNoteMeta(target.id) : null;
      return note ? [target, { kind: "path", path: notePath(note) }] : [target];
    });
  }

  private pathsOfNotes(targets: readonly ReferenceTarget[]): string[] {
    return targets.flatMap((target) => {
      const note = target.kind === "note" ? this.data.index.getNoteMeta(target.id) : null;
      return note ? [notePath(note)] : [];
    });
  }

  /** Has everything analysed anew that was typed or drawn since the last time. */
  private lookAtOpenViews(service: ReferenceIndex): void {
    const { data, views, seen } = this;
    const open = new Map<string, string>();
    // For canvases and drawings the revision is compared, for texts further down the body itself.
    // Both end up under the path of the file that they stand in for.
    for (const { noteId, format, revision } of views.activeOwners()) {
      const note = data.getDerivedReadableMetaById(noteId);
      const path = note && referencePathOf(data, note, format);
      if (path) open.set(path, revision);
    }
    for (const key of data._openTexts()) {
      const file = data.getFile(key);
      const body = data.getOpenBody(key);
      if (file && body !== null) open.set(notePath(file), body);
    }
    service.leaveClosedViews();
    // A view that wasn't open last time has no entry in `seen`, so it is always analysed.
    for (const [path, text] of open) if (seen.get(path) !== text) service.invalidate(path);
    // Built anew, so that a closed view is forgotten and counts as changed when it opens again.
    seen.clear();
    for (const [path, text] of open) seen.set(path, text);
  }

  private followIndex(paths: readonly string[], fullReset: boolean): void {
    const { index: service } = this;
    if (!service) return;
    if (fullReset) {
      this.unfollowed = [];
      this.targets.forget();
      this.stats.clear();
      service.reset();
      return;
    }
    // Done at once instead of queued: by the time a queue gets to them, `observed` is empty again
    // and these paths would be invalidated after all.
    if (this.observed.size > 0) {
      for (const path of paths) this.followPath(service, path);
      return;
    }
    // The move of a folder names thousands of paths. Whoever asks for references meanwhile has them followed at once.
    const isRunning = this.unfollowed.length > 0;
    // With 5000 paths waiting, 200 of them done and 3 new ones, this leaves 4800 + 3 = 4803 and
    // counts from 0 again.
    this.unfollowed = [...this.unfollowed.slice(this.followed), ...paths];
    this.followed = 0;
    // What was still waiting has a loop in followInSlices that will reach the new paths too.
    if (isRunning) return;
    this.followNow(FOLLOWED_AT_ONCE);
    if (this.unfollowed.length > 0) void this.followInSlices();
  }

  /** Takes in what changed. */
  private followNow(atMost = Number.POSITIVE_INFINITY): void {
    const { index: service } = this;
    for (let count = 0; service && count < atMost; count += 1) {
      const path = this.unfollowed[this.followed];
      if (path === undefined) break;
      // Moved on before the path is followed, so one that throws isn't tried again and can't block
      // those behind it.
      this.followed += 1;
      this.followPath(service, path);
    }
    if (this.followed < this.unfollowed.length) return;
    this.unfollowed = [];
    this.followed = 0;
  }

  private async followInSlices(): Promise<void> {
    const slices = new Slices();
    while (this.unfollowed.length > 0) {
      // Rests first, since followIndex has just done its share in the same turn. service() may
      // empty the queue meanwhile, which is why the inner loop looks again.
      await slices.rest();
      while (this.unfollowed.length > 0 && !slices.due()) this.followNow(1);
    }
  }

  private followPath(service: ReferenceIndex, path: string): void {
    const { data, targets } = this;
    this.stats.forget(path);
    // What the reference index last knew of this path, to be compared with what the vault index
    // says now. A note counts as the same only with its old id and title, so a new or deleted one
    // never does.
    const known = service.index.get(path)?.source;
    const note = data.index.getNoteMetaByPath(path);
    const title = (note ?? data.index.getBareFile(path))?.title;
    // Most changes are to a text. Where references lead is the same then.
    const isSame = isNotePath(path)
      ? known !== undefined && known.noteId === note?.id && known.title === title
      : !targets.update(path);
    if (!isSame) {
      for (const source of service.index.dependingOnPath(path)) service.invalidateResolution(source);
      // Both the old and the new id, since another note may have taken over this path.
      const ids = new Set([known?.noteId, note?.id]);
      for (const id of ids) {
        if (id === undefined) continue;
        for (const source of service.index.dependingOnNote(id)) service.invalidateResolution(source);
      }
      // When the title goes from "Plan" to "Later", links to "Plan" may lose their note and links
      // to "Later" may gain one, so both are resolved again. A note's links may also use its file
      // name.
      for (const name of new Set([known?.title, title, isNotePath(path) ? baseNameOf(fileNameOf(path)) : undefined])) {
        if (name !== undefined) this.nameChanged(service, name);
      }
    }
    if (!this.observed.has(path)) service.invalidate(path);
    // A new note may have brought its other files along. They are found by way of the note.
    if (note && !isSame) for (const source of this.sources.besides(note)) service.invalidate(source.path);
  }

  private nameChanged(service: ReferenceIndex, name: string): void {
    const { index } = this.data;
    // Right after a start, the links of some notes may still be unread.
    if (index.links.hasStoredLinks()) void index.readLinks().then(() => this.nameChanged(service, name));
    // The keys stand for notes or for files without an id. For the latter, the path comes out of
    // the key itself.
    for (const key of index.links.linkSourcesForTitle(name)) {
      const note = index.getNoteMeta(key);
      const path = note ? notePath(note) : pathOfFileKey(key);
      if (path !== null) service.invalidateResolution(path);
    }
  }
}
