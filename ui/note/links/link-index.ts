import { fileNameOf, withoutMarkdownEnding } from "../../../shared/fs/paths";
import { compareNames } from "../../../shared/name-order";
import { atOnce } from "../../../shared/slices";
import { IdBuckets } from "../id-buckets";
import { noteTitleKey } from "../title-key";
import { editLinks } from "./edited-links";
import {
  collectOutgoingLinks,
  collectReferences,
  fragmentOf,
  type IndexedLink,
  type KeptReferences,
  LinkAddresses,
  specsInSteps,
  specsOf,
} from "./outgoing-links";
import type { LinkIndex, LinkIndexPorts } from "./ports";
import { collectPropertyLinks } from "./property-links";
import type {
  BacklinkEntry,
  BacklinkRecord,
  FileReferenceSpecs,
  LinkedNoteMeta,
  LinkFragmentKind,
  LinkLocation,
  OutgoingLink,
  ResolvedOutgoingLink,
  StoredFileReferenceSpecs,
  StoredLinks,
  StoredNoteLinks,
} from "./records";
import {
  type ReadLinks,
  readNoteLinks,
  referencesOf,
  storeOutgoingLink,
  storeReferences,
  storeWikilinks,
} from "./stored-links";
import { titleInStoredText } from "./title-in-stored-text";
import { findWikilinks, readTitleFirst, signedTitles } from "./wikilinks";

export function createLinkIndex<Meta extends LinkedNoteMeta>(ports: LinkIndexPorts<Meta>): LinkIndex<Meta> {
  return new MemoryLinkIndex(ports);
}

/** A note's links: the wikilinks of its body, each with another text, then those of its properties and by path. */
type Links = readonly IndexedLink[];

/** The parts of other notes that a note links to, by `fragmentKey`, and how often it does. */
type FragmentUses = ReadonlyMap<string, { readonly targetId: string; readonly count: number }>;

/** A note's links are looked up in parts of so many. */
const LINKS_AT_ONCE = 500;

const NO_LINKS: Links = [];
const NO_USES: FragmentUses = new Map();

class MemoryLinkIndex<Meta extends LinkedNoteMeta> implements LinkIndex<Meta> {
  private readonly sources = new Map<string, Links>();
  /** Links that nobody has read yet, of notes that aren't among the sources. */
  private readonly stored = new Map<string, StoredNoteLinks>();
  /** The links of a long note while their names become known part by part. */
  private entering: { readonly noteId: string; readonly stored: StoredNoteLinks } | null = null;
  /** The sources of links without a folder, by the title they name. */
  private readonly byTitle = new IdBuckets<string>();
  /** The sources of links with a folder, by the last part of their path. */
  private readonly byFileName = new IdBuckets<string>();
  private readonly backlinks = new IdBuckets<string>();
  /** The sources of links to a heading or block, by `fragmentKey`. */
  private readonly fragmentSources = new IdBuckets<string>();
  private readonly addresses = new LinkAddresses();
  private readonly fileReferences = new Map<string, KeptReferences>();
  private readonly listeners = new Set<(noteIds: ReadonlySet<string>) => void>();
  private readonly watchers = new Map<string, Set<() => void>>();
  private openBulks = 0;
  /** The sources to look up when the bulk load ends, and the notes to tell of then. */
  private readonly waiting = new Set<string>();
  private readonly changedInBulk = new Set<string>();
  /** Notes to tell of once all stored links are read: asking for some of them must not tell anybody. */
  private readonly changedByStored = new Set<string>();

  constructor(private readonly ports: LinkIndexPorts<Meta>) {}

  indexNoteLinks(noteId: string, body: string, indexedBody?: string): void {
    if (this.entering?.noteId === noteId) atOnce(this.enterInParts(noteId, this.sources.get(noteId) ?? NO_LINKS));
    if (indexedBody !== undefined && this.enterEdit(noteId, indexedBody, body)) return;
    const spans = findWikilinks(body);
    const wikilinks = [...collectOutgoingLinks(body, spans, this.addresses).values()];
    const { references, markdownLinks } = collectReferences(body, spans, wikilinks, this.addresses);
    this.stored.delete(noteId);
    this.fileReferences.set(noteId, references);
    this.enterIndexed(noteId, joined(wikilinks, this.propertyLinksOf(noteId), markdownLinks));
  }

  /** Takes in only what an edit has changed of a long note's links. False where that doesn't tell all of them. */
  private enterEdit(noteId: string, before: string, after: string): boolean {
    const [old, references] = [this.sources.get(noteId), this.fileReferences.get(noteId)];
    if (!old || old.length <= LINKS_AT_ONCE || this.openBulks > 0 || this.stored.has(noteId)) return false;
    if (!references || "unsupported" in references) return false;
    const edit = editLinks(references, before, after, this.addresses);
    if (!edit) return false;
    const others = old.slice(references.length);
    const inProperties = this.propertyLinksOf(noteId);
    const wikilinks = [...edit.links];
    const links = joined(wikilinks, inProperties, NO_LINKS);
    const gone = [...edit.before, ...others];
    const come = [...edit.after, ...inProperties];
    this.fileReferences.set(noteId, wikilinks);
    this.sources.set(noteId, links);
    this.replaceNames(noteId, gone, come, links);
    const changed = new Set<string>();
    for (const link of come) this.resolveLink(noteId, link);
    const targets = new Set([...gone, ...come].map(({ targetId }) => targetId));
    const leadsThere = ({ targetId }: IndexedLink) => targets.has(targetId);
    this.replaceUses(noteId, usesOf(noteId, old.filter(leadsThere)), links.filter(leadsThere), changed);
    this.addMoved(noteId, gone, come, changed);
    for (const { targetId } of edit.moved) if (targetId !== null && targetId !== noteId) changed.add(targetId);
    this.notify(changed);
    return true;
  }

  /** Forgets the names of links that are gone, as far as none of the note's links names them any more. */
  private replaceNames(noteId: string, gone: Links, come: Links, links: Links): void {
    const [before, after] = [namesOf(gone), namesOf(come)];
    for (const name of after.titles) this.byTitle.add(name, noteId);
    for (const name of after.files) this.byFileName.add(name, noteId);
    const titles = new Set([...before.titles].filter((name) => !after.titles.has(name)));
    const files = new Set([...before.files].filter((name) => !after.files.has(name)));
    if (titles.size + files.size > 0) visitNames(links, (name, isFile) => (isFile ? files : titles).delete(name));
    for (const name of titles) this.byTitle.delete(name, noteId);
    for (const name of files) this.byFileName.delete(name, noteId);
  }

  /** Adds the notes whose links stand in other lines than before, or in lines that read otherwise. */
  private addMoved(noteId: string, old: Links, links: Links, changed: Set<string>): void {
    const before = new Map(old.map((link) => [formKey(link), link]));
    const sameLocations = comparesLocations();
    for (const link of links) {
      const { targetId } = link;
      if (targetId === null || targetId === noteId) continue;
      if (!sameLocations(before.get(formKey(link)), link)) changed.add(targetId);
    }
  }

  indexPropertyLinks(noteId: string): void {
    const links = this.linksOf(noteId);
    const found = this.propertyLinksOf(noteId);
    if (!links || (found.length === 0 && links.every(({ form }) => form !== "property"))) return;
    const others = (form: IndexedLink["form"]) => links.filter((link) => link.form === form);
    this.enterIndexed(noteId, joined(others("wikilink"), found, others("markdown")));
  }

  moveFileLinks(from: string, to: string): void {
    const links = this.linksOf(from);
    const references = this.fileReferences.get(from);
    const linking = [...this.backlinks.ids(from)];
    const changed = new Set<string>();
    if (links) {
      this.replaceUses(from, usesOf(from, links), NO_LINKS, changed);
      this.replaceLinks(from, null);
      for (const link of links) link.targetId = null;
      this.replaceLinks(to, links);
    }
    this.waiting.delete(from);
    this.fileReferences.delete(from);
    if (references) this.fileReferences.set(to, references);
    for (const id of this.resolveSources([...linking.filter((id) => id !== from), to])) changed.add(id);
    this.notify(changed);
  }

  private propertyLinksOf(noteId: string): readonly IndexedLink[] {
    return collectPropertyLinks(this.fileOf(noteId)?.custom, this.addresses);
  }

  private fileOf(key: string): Meta | null {
    return this.ports.getFile ? this.ports.getFile(key) : this.ports.getNoteMeta(key);
  }

  private enterIndexed(noteId: string, links: Links): void {
    const old = this.sources.get(noteId) ?? NO_LINKS;
    this.replaceLinks(noteId, links);
    if (old.length === 0 && this.putOff(noteId)) return;
    const changed = new Set<string>();
    this.resolveSource(noteId, links, usesOf(noteId, old), changed);
    this.addMoved(noteId, old, links, changed);
    this.notify(changed);
  }

  removeNoteLinks(noteId: string): void {
    this.stored.delete(noteId);
    this.fileReferences.delete(noteId);
    this.waiting.delete(noteId);
    const changed = new Set<string>();
    this.replaceUses(noteId, usesOf(noteId, this.sources.get(noteId) ?? NO_LINKS), NO_LINKS, changed);
    this.replaceLinks(noteId, null);
    for (const sourceId of this.getBacklinkSources(noteId)) {
      const links = this.sources.get(sourceId)!;
      const before = usesOf(sourceId, links);
      for (const link of links) {
        if (link.targetId !== noteId) continue;
        // A link by the name of a file may mean another one of that name from now on.
        this.resolveLink(sourceId, link);
        if (link.targetId === noteId) link.targetId = null;
      }
      this.replaceUses(sourceId, before, links, changed);
    }
    if (this.watchers.has(noteId)) changed.add(noteId);
    this.notify(changed);
  }

  refreshLinksForTitle(noteId: string, oldTitle: string | null, newTitle: string | null): void {
    atOnce(this.refreshLinksForTitleInSteps(noteId, oldTitle, newTitle));
  }

  *refreshLinksForTitleInSteps(
    noteId: string,
    oldTitle: string | null,
    newTitle: string | null,
  ): Generator<void, void, void> {
    const affected = new Set(this.backlinks.ids(noteId));
    // The paths of its own links may count from its folder.
    if (this.sources.get(noteId)?.at(-1)?.form === "markdown") affected.add(noteId);
    const filename = this.fileOf(noteId)?.filename ?? null;
    const names = { titles: new Set<string>(), files: new Set<string>() };
    for (const name of [oldTitle, newTitle, filename, filename && withoutMarkdownEnding(filename)]) {
      if (name === null) continue;
      names.titles.add(noteTitleKey(name));
      names.files.add(fileNameKey(name));
    }
    for (const name of names.titles) for (const id of this.byTitle.ids(name)) affected.add(id);
    for (const name of names.files) for (const id of this.byFileName.ids(name)) affected.add(id);
    const isConcerned = (link: IndexedLink) => link.targetId === noteId || isNamed(link, names);
    const changed = new Set<string>();
    for (const sourceId of affected) {
      const links = this.sources.get(sourceId) ?? NO_LINKS;
      const isLong = links.length > LINKS_AT_ONCE && sourceId !== noteId && this.openBulks === 0;
      if (isLong) this.resolveSome(sourceId, links, links.filter(isConcerned), changed);
      else atOnce(this.lookUp([sourceId], changed));
      yield;
    }
    if (this.watchers.has(noteId)) changed.add(noteId);
    this.notify(changed);
  }

  rebuildLinkBacklinks(): void {
    this.notify(this.resolveSources([...this.sources.keys()]));
  }

  clearLinkIndex(): void {
    this.clearLinks();
    this.stored.clear();
    this.changedByStored.clear();
    this.fileReferences.clear();
  }

  beginLinkIndexBulk(): void {
    this.openBulks += 1;
  }

  endLinkIndexBulk(): void {
    atOnce(this.endLinkIndexBulkInSteps());
  }

  *endLinkIndexBulkInSteps(): Generator<void, void, void> {
    if (this.openBulks === 0) return;
    this.openBulks -= 1;
    if (this.openBulks > 0) return;
    const [waiting, changed] = [[...this.waiting], new Set(this.changedInBulk)];
    this.waiting.clear();
    this.changedInBulk.clear();
    yield* this.resolveInSteps(waiting, changed);
  }

  keepStoredLinks(noteId: string, stored: StoredNoteLinks): void {
    this.stored.set(noteId, stored);
  }

  hasStoredLinks(): boolean {
    return this.stored.size > 0;
  }

  *mayNameUnread(title: string): Generator<void, boolean, void> {
    const pattern = titleInStoredText(title);
    const mayBeIn = ({ references, links }: StoredNoteLinks) =>
      [references, links].some(
        (part) => part !== undefined && pattern.test(typeof part === "string" ? part : JSON.stringify(part)),
      );
    for (const stored of this.stored.values()) {
      if (mayBeIn(stored)) return true;
      yield;
    }
    // Whatever was read meanwhile is known by now, but for the links of one note.
    return this.entering !== null && mayBeIn(this.entering.stored);
  }

  *readStoredLinks(): Generator<void, void, void> {
    for (const noteId of this.stored.keys()) {
      yield* this.readStored(noteId);
      yield;
    }
    const changed = new Set(this.changedByStored);
    this.changedByStored.clear();
    this.notify(changed);
  }

  /** What somebody else learns of the note between two steps is newer, and stays. */
  private *readStored(noteId: string): Generator<void, void, void> {
    const stored = this.stored.get(noteId);
    if (!stored) return;
    const read = yield* this.readUnlessDamaged(noteId, stored);
    if (this.stored.get(noteId) !== stored) return;
    this.stored.delete(noteId);
    if (!read) return;
    const { wikilinks, markdownLinks, references } = read;
    if (references) this.fileReferences.set(noteId, references);
    const links = joined(wikilinks, this.propertyLinksOf(noteId), markdownLinks);
    if (links.length <= LINKS_AT_ONCE) {
      this.replaceLinks(noteId, links);
      if (!this.putOff(noteId)) this.resolveSource(noteId, links, NO_USES, this.changedByStored);
      return;
    }
    this.sources.set(noteId, links);
    this.entering = { noteId, stored };
    yield* this.enterInParts(noteId, links);
    this.entering = null;
  }

  private *enterInParts(noteId: string, links: Links): Generator<void, void, void> {
    let isAhead = false;
    for (let from = 0; from < links.length; from += LINKS_AT_ONCE) {
      if (this.sources.get(noteId) !== links) return;
      const part = links.slice(from, from + LINKS_AT_ONCE);
      visitNames(part, (name, isFile) => (isFile ? this.byFileName : this.byTitle).add(name, noteId));
      const unknown = part.filter(({ targetId }) => targetId === null);
      // Somebody had them looked up before their names were known here, so later changes may have passed them by.
      isAhead ||= unknown.length < part.length;
      if (!this.putOff(noteId)) {
        for (const link of unknown) this.resolveLink(noteId, link);
        for (const link of unknown) this.enterUse(noteId, link, this.changedByStored, false);
      }
      yield;
    }
    if (isAhead && this.sources.get(noteId) === links) {
      this.resolveSource(noteId, links, usesOf(noteId, links), this.changedByStored);
    }
  }

  private *readUnlessDamaged(noteId: string, stored: StoredNoteLinks): Generator<void, ReadLinks | null, void> {
    try {
      return yield* readNoteLinks(stored, this.addresses);
    } catch {
      this.ports.readAgain?.(noteId);
      return null;
    }
  }

  private linksOf(noteId: string): Links | undefined {
    if (this.stored.has(noteId)) atOnce(this.readStored(noteId));
    return this.sources.get(noteId);
  }

  serializeLinkIndex(): StoredLinks {
    atOnce(this.readStoredLinks());
    return Object.fromEntries(
      [...this.sources].map(([noteId, links]) => [noteId, ownWikilinks(links).map(storeOutgoingLink)]),
    );
  }

  serializeFileReferenceSpecs(): StoredFileReferenceSpecs {
    atOnce(this.readStoredLinks());
    return Object.fromEntries([...this.fileReferences].map(([noteId, references]) => [noteId, specsOf(references)]));
  }

  *compactLinks(): Generator<[string, unknown], void, void> {
    for (const [noteId, { links }] of this.stored) yield [noteId, links];
    for (const [noteId, links] of this.sources) {
      yield [noteId, storeWikilinks(ownWikilinks(links), this.fileReferences.get(noteId))];
    }
  }

  *compactFileReferenceSpecs(): Generator<[string, unknown], void, void> {
    // Some may be read meanwhile, and would be there twice.
    for (const noteId of [...this.stored.keys(), ...this.fileReferences.keys()]) {
      const [stored, references] = [this.stored.get(noteId), this.fileReferences.get(noteId)];
      if (stored) yield [noteId, referencesOf(stored)];
      else if (references) yield [noteId, storeReferences(references)];
    }
  }

  hasNoteLinks(noteId: string): boolean {
    return this.stored.has(noteId) || this.sources.has(noteId);
  }

  getOutgoingLinks(noteId: string): ResolvedOutgoingLink[] {
    return this.listOutgoingLinks(noteId).map((link) => {
      return { targetId: link.targetId, raw: link.raw, ...describeLink(link) };
    });
  }

  listOutgoingLinks(noteId: string): Links {
    return this.linksOf(noteId) ?? NO_LINKS;
  }

  getOutgoingLinkMap(noteId: string): ReadonlyMap<string, OutgoingLink> {
    return byText(this.linksOf(noteId) ?? NO_LINKS);
  }

  indexingOf(noteId: string): unknown {
    return this.stored.get(noteId) ?? this.fileReferences.get(noteId) ?? this.sources.get(noteId);
  }

  getFileReferenceSpecs(noteId: string): FileReferenceSpecs | null {
    return atOnce(this.fileReferenceSpecsInSteps(noteId));
  }

  *fileReferenceSpecsInSteps(noteId: string): Generator<void, FileReferenceSpecs | null, void> {
    this.linksOf(noteId);
    const references = this.fileReferences.get(noteId);
    return references ? yield* specsInSteps(references) : null;
  }

  countFileReferences(noteId: string): number | null {
    this.linksOf(noteId);
    const references = this.fileReferences.get(noteId);
    if (!references) return null;
    return "unsupported" in references ? references.links.length : references.length;
  }

  listLinkSources(): string[] {
    return [...this.stored.keys(), ...this.sources.keys()];
  }

  getBacklinkSources(noteId: string): ReadonlySet<string> {
    return new Set(this.backlinks.ids(noteId));
  }

  getFragmentSources(noteId: string, kind: LinkFragmentKind, ref: string): ReadonlySet<string> {
    return new Set(this.sourcesOf(noteId, kind, ref));
  }

  getHeadingSources(noteId: string): ReadonlySet<string> {
    const found = new Set<string>();
    for (const sourceId of this.backlinks.ids(noteId)) {
      const links = this.sources.get(sourceId) ?? NO_LINKS;
      if (links.some((link) => link.targetId === noteId && link.kind === "heading")) found.add(sourceId);
    }
    return found;
  }

  countBacklinks(noteId: string): number {
    let count = 0;
    for (const sourceId of this.backlinks.ids(noteId)) {
      for (const link of this.linksTo(sourceId, noteId)) count += link.occurrenceCount;
    }
    return count;
  }

  linkSourcesForTitle(title: string): string[] {
    const key = noteTitleKey(title);
    // Of a file's name, links may write the ending too.
    const written = [key, `${key}.md`, `${key}.markdown`].flatMap((name) => [...this.byTitle.ids(name)]);
    return [...new Set([...written, ...this.byFileName.ids(fileNameKey(title))])];
  }

  listBacklinks(noteId: string): BacklinkEntry<Meta>[] {
    return this.listEntries(this.backlinks.ids(noteId), (sourceId) => this.linksTo(sourceId, noteId));
  }

  listFragmentBacklinks(noteId: string, kind: LinkFragmentKind, ref: string): BacklinkEntry<Meta>[] {
    return this.listEntries(this.sourcesOf(noteId, kind, ref), (sourceId) =>
      this.linksTo(sourceId, noteId).filter((link) => link.kind === kind && link.ref === ref),
    );
  }

  visitBacklinks(
    noteId: string,
    blockRef: string | null,
    offset: number,
    visitor: (item: { source: Meta; occurrence: LinkLocation | null }) => boolean,
  ): { nextOffset: number; exhausted: boolean } {
    if (!Number.isSafeInteger(offset) || offset < 0) {
      throw new TypeError("Backlink visit offset must be a non-negative integer.");
    }
    if (typeof visitor !== "function") throw new TypeError("Backlink visit requires a visitor.");
    const sources = [...this.visitedSources(noteId, blockRef)];
    if (sources.length === 0) return { nextOffset: offset, exhausted: true };
    let position = 0;
    for (const sourceId of sources) {
      const source = this.fileOf(sourceId);
      if (!source) continue;
      const locations = this.visitedLinks(sourceId, noteId, blockRef).flatMap((link) => link.locations);
      for (const occurrence of locations.length > 0 ? locations : [null]) {
        if (position >= offset && !visitor({ source, occurrence })) return { nextOffset: position, exhausted: false };
        position += 1;
      }
    }
    return { nextOffset: position, exhausted: true };
  }

  forEachBacklink(noteId: string, blockRef: string | null, callback: (record: BacklinkRecord<Meta>) => void): void {
    for (const sourceId of this.visitedSources(noteId, blockRef)) {
      const source = this.fileOf(sourceId);
      if (!source) continue;
      for (const link of this.visitedLinks(sourceId, noteId, blockRef)) callback({ source, ...describeLink(link) });
    }
  }

  onBacklinksChanged(listener: (noteIds: ReadonlySet<string>) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  watchBacklinks(noteId: string, listener: () => void): () => void {
    // One of its own for each call, so that the same function can watch twice.
    const watcher = () => listener();
    addTo(this.watchers, noteId, watcher);
    return () => removeFrom(this.watchers, noteId, watcher);
  }

  private notify(changed: ReadonlySet<string>): void {
    if (changed.size === 0) return;
    if (this.openBulks > 0) {
      for (const noteId of changed) this.changedInBulk.add(noteId);
      return;
    }
    for (const listener of [...this.listeners]) listener(changed);
    if (this.watchers.size === 0) return;
    for (const noteId of changed) for (const watcher of [...(this.watchers.get(noteId) ?? [])]) watcher();
  }

  private clearLinks(): void {
    this.sources.clear();
    this.byTitle.clear();
    this.byFileName.clear();
    this.backlinks.clear();
    this.fragmentSources.clear();
    this.waiting.clear();
    this.addresses.clear();
  }

  /** Puts other links in place of a note's, null to forget the note. */
  private replaceLinks(noteId: string, links: Links | null): void {
    const old = this.sources.get(noteId) ?? NO_LINKS;
    if (old.length === 0) {
      visitNames(links ?? NO_LINKS, (name, isFile) => (isFile ? this.byFileName : this.byTitle).append(name, noteId));
    } else {
      const before = namesOf(old);
      const after = namesOf(links ?? NO_LINKS);
      for (const [index, oldNames, names] of [
        [this.byTitle, before.titles, after.titles],
        [this.byFileName, before.files, after.files],
      ] as const) {
        for (const name of oldNames) if (!names.has(name)) index.delete(name, noteId);
        for (const name of names) if (!oldNames.has(name)) index.add(name, noteId);
      }
    }
    if (links) this.sources.set(noteId, links);
    else this.sources.delete(noteId);
  }

  /** Looks up where some of a note's links lead now. */
  private resolveSome(sourceId: string, links: Links, some: Links, changed: Set<string>): void {
    const before = some.map(({ targetId, kind, ref, occurrenceCount }) => ({ targetId, kind, ref, occurrenceCount }));
    for (const link of some) this.resolveLink(sourceId, link);
    const targets = new Set([...before, ...some].map(({ targetId }) => targetId));
    const resolved = new Set(some);
    const others = links.filter((link) => targets.has(link.targetId) && !resolved.has(link));
    this.replaceUses(sourceId, usesOf(sourceId, [...others, ...before]), [...others, ...some], changed);
  }

  /** Looks up where the links of these sources lead now, and gives the notes whose backlinks changed by it. */
  private resolveSources(sourceIds: Iterable<string>): Set<string> {
    const changed = new Set<string>();
    atOnce(this.lookUp(sourceIds, changed));
    return changed;
  }

  /** The same step by step, and tells at the end, also of what was known to have changed. */
  private *resolveInSteps(sourceIds: Iterable<string>, changed: Set<string>): Generator<void, void, void> {
    yield* this.lookUp(sourceIds, changed);
    this.notify(changed);
  }

  private *lookUp(sourceIds: Iterable<string>, changed: Set<string>): Generator<void, void, void> {
    for (const sourceId of sourceIds) {
      const links = this.sources.get(sourceId);
      if (links && !this.putOff(sourceId)) this.resolveSource(sourceId, links, usesOf(sourceId, links), changed);
      yield;
    }
  }

  /** In a bulk load, links are looked up at its end. Those that were looked up before lead where they did until then. */
  private putOff(sourceId: string): boolean {
    if (this.openBulks > 0) this.waiting.add(sourceId);
    return this.openBulks > 0;
  }

  private resolveSource(sourceId: string, links: Links, before: FragmentUses, changed: Set<string>): void {
    if (!this.putOff(sourceId)) for (const link of links) this.resolveLink(sourceId, link);
    this.replaceUses(sourceId, before, links, changed);
  }

  private resolveLink(sourceId: string, link: IndexedLink): void {
    const { target, part, path } = link.address;
    link.targetId = path
      ? (this.ports.resolvePath?.(sourceId, path) ?? null)
      : this.ports.resolveWikilink(sourceId, target);
    if (part.kind !== "note") this.readFragment(link);
  }

  /** Where the note's title holds "#" or "^" itself, only what stands behind it names a part of the note. */
  private readFragment(link: IndexedLink): void {
    const { targetId, address } = link;
    const title = targetId === null ? "" : (this.fileOf(targetId)?.title ?? "");
    const key = /[#^]/.test(title) && fileNameKey(title);
    link.part = key ? fragmentOf(readTitleFirst(address.target, (name) => fileNameKey(name) === key)) : address.part;
  }

  /** Brings the backlinks in line with where a note's links lead now. */
  private replaceUses(sourceId: string, before: FragmentUses, links: Links, changed: Set<string>): void {
    if (before.size === 0) {
      this.enterUses(sourceId, links, changed);
      return;
    }
    const after = usesOf(sourceId, links);
    const targets = new Set<string>();
    for (const [key, { targetId, count }] of after) {
      const old = before.get(key);
      if (!old) {
        if (!targets.has(targetId)) this.backlinks.add(targetId, sourceId);
        if (key !== targetId) this.fragmentSources.add(key, sourceId);
      }
      targets.add(targetId);
      if (old?.count !== count) changed.add(targetId);
    }
    for (const [key, { targetId }] of before) {
      if (after.has(key)) continue;
      if (!targets.has(targetId)) this.backlinks.delete(targetId, sourceId);
      this.fragmentSources.delete(key, sourceId);
      changed.add(targetId);
    }
  }

  /** For a note that led nowhere so far, as every note does when a vault is opened: there is nothing to compare. */
  private enterUses(sourceId: string, links: Links, changed: Set<string>): void {
    for (const link of links) this.enterUse(sourceId, link, changed, true);
  }

  private enterUse(sourceId: string, link: IndexedLink, changed: Set<string>, isFirst: boolean): void {
    const { targetId, kind, ref } = link;
    if (targetId === null || targetId === sourceId) return;
    if (isFirst) this.backlinks.append(targetId, sourceId);
    else this.backlinks.add(targetId, sourceId);
    if (kind !== "note") this.fragmentSources.add(fragmentKey(targetId, kind, ref), sourceId);
    changed.add(targetId);
  }

  private linksTo(sourceId: string, targetId: string): OutgoingLink[] {
    return (this.sources.get(sourceId) ?? NO_LINKS).filter((link) => link.targetId === targetId);
  }

  /** The notes that link to a part of a note; for the note as a whole also those that only link to its parts. */
  private sourcesOf(noteId: string, kind: LinkFragmentKind, ref: string): Iterable<string> {
    return kind === "note" ? this.backlinks.ids(noteId) : this.fragmentSources.ids(fragmentKey(noteId, kind, ref));
  }

  private visitedSources(noteId: string, blockRef: string | null): Iterable<string> {
    return blockRef === null ? this.backlinks.ids(noteId) : this.sourcesOf(noteId, "block", blockRef);
  }

  private visitedLinks(sourceId: string, targetId: string, blockRef: string | null): OutgoingLink[] {
    const links = this.linksTo(sourceId, targetId);
    return blockRef === null ? links : links.filter((link) => link.kind === "block" && link.ref === blockRef);
  }

  private listEntries(
    sourceIds: Iterable<string>,
    linksOf: (sourceId: string) => OutgoingLink[],
  ): BacklinkEntry<Meta>[] {
    const entries: BacklinkEntry<Meta>[] = [];
    for (const sourceId of sourceIds) {
      const source = this.fileOf(sourceId);
      if (!source) continue;
      const links = linksOf(sourceId);
      if (links.length === 0) continue;
      entries.push({
        source,
        occurrences: links.flatMap((link) => link.locations).sort((a, b) => a.line - b.line),
        count: links.reduce((sum, link) => sum + link.occurrenceCount, 0),
      });
    }
    return entries.sort((a, b) => compareNames(a.source.title, b.source.title));
  }
}

/** The wikilinks among them, those of properties included. */
function byText(links: Links): Map<string, IndexedLink> {
  const map = new Map<string, IndexedLink>();
  for (const link of links) if (link.form !== "markdown") map.set(link.raw, link);
  return map;
}

/** One list of a note's links. The first of them itself when there are no others, as for nearly all notes. */
function joined(wikilinks: Links, inProperties: Links, byPath: Links): Links {
  if (inProperties.length === 0 && byPath.length === 0) return wikilinks;
  return [...wikilinks, ...inProperties, ...byPath];
}

function ownWikilinks(links: Links): Links {
  return links.length === 0 || links.at(-1)!.form === "wikilink" ? links : links.filter(isOwnWikilink);
}

function isOwnWikilink({ form }: IndexedLink): boolean {
  return form === "wikilink";
}

/** Nearly all links are wikilinks, for which their text is enough. */
function formKey({ form, raw }: IndexedLink): string {
  return form === "wikilink" ? raw : `${form}\0${raw}`;
}

function describeLink({ kind, ref, occurrenceCount, hasWikilink, hasTransclusion, locations }: OutgoingLink) {
  return { fragment: { kind, ref }, count: occurrenceCount, hasWikilink, hasTransclusion, occurrences: [...locations] };
}

/** The id itself for the whole note, as nearly all links have it: making and comparing longer texts takes its time. */
function fragmentKey(targetId: string, kind: LinkFragmentKind, ref: string): string {
  return kind === "note" ? targetId : `${targetId}\0${kind}\0${ref}`;
}

/** What these links use of other notes; a note is never its own backlink. */
function usesOf(
  sourceId: string,
  links: readonly Pick<IndexedLink, "targetId" | "kind" | "ref" | "occurrenceCount">[],
): FragmentUses {
  if (links.every((link) => link.targetId === null)) return NO_USES;
  const uses = new Map<string, { targetId: string; count: number }>();
  for (const { targetId, kind, ref, occurrenceCount } of links) {
    if (targetId === null || targetId === sourceId) continue;
    const key = fragmentKey(targetId, kind, ref);
    const use = uses.get(key);
    if (use) use.count += occurrenceCount;
    else uses.set(key, { targetId, count: occurrenceCount });
  }
  return uses;
}

function fileNameKey(path: string): string {
  return noteTitleKey(withoutMarkdownEnding(fileNameOf(path)));
}

function namesOf(links: Links): {
  titles: Set<string>;
  files: Set<string>;
} {
  const titles = new Set<string>();
  const files = new Set<string>();
  visitNames(links, (name, isFile) => (isFile ? files : titles).add(name));
  return { titles, files };
}

/** Whether a link may find its note by one of these names. */
function isNamed(link: IndexedLink, { titles, files }: ReturnType<typeof namesOf>): boolean {
  const { normalized, qualified, part } = link.address;
  if (!qualified) {
    if (part.kind === "note") return titles.has(normalized);
    // Most links fail here, and working out all that they may name takes much longer.
    if (![...titles].some((title) => title.startsWith(normalized))) return false;
  }
  let found = false;
  visitNames([link], (name, isFile) => {
    found ||= (isFile ? files : titles).has(name);
  });
  return found;
}

/** Every name by which these links may find their notes: that of a file where the link tells a folder, else a title. */
function visitNames(links: Links, visit: (name: string, isFile: boolean) => void): void {
  for (const { address } of links) {
    const { normalized, qualified, part, target } = address;
    visit(qualified ? fileNameKey(normalized) : normalized, qualified);
    // What looks like a folder may belong to a title.
    if (qualified) visit(normalized, false);
    // The part behind "#" or "^" may be one of a title.
    if (part.kind === "note") continue;
    for (const title of signedTitles(target)) {
      visit(qualified ? fileNameKey(title) : noteTitleKey(title), qualified);
    }
  }
}

/** Many links may stand in one long line, whose text is then compared once. */
function comparesLocations(): (old: OutgoingLink | undefined, link: OutgoingLink) => boolean {
  let known: readonly [before: string, after: string, isSame: boolean] = ["", "", true];
  const isSameText = (before: string, after: string) => {
    if (!Object.is(known[0], before) || !Object.is(known[1], after)) known = [before, after, before === after];
    return known[2];
  };
  return (old, link) => {
    const [before, after] = [old?.locations, link.locations];
    return (
      before?.length === after.length &&
      before.every(
        ({ line, lineText }, index) => line === after[index]!.line && isSameText(lineText, after[index]!.lineText),
      )
    );
  };
}

function addTo<Key, Value>(index: Map<Key, Set<Value>>, key: Key, value: Value): void {
  const values = index.get(key);
  if (values) values.add(value);
  else index.set(key, new Set<Value>().add(value));
}

function removeFrom<Key, Value>(index: Map<Key, Set<Value>>, key: Key, value: Value): void {
  const values = index.get(key);
  if (values?.delete(value) && values.size === 0) index.delete(key);
}
