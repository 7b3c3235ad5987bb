/*
 * Counts how often tags are used in the notes' lists and in their texts, and joins these counts
 * with the registry of colours. Loading the registry also subscribes to the vault's changes, and
 * making the list or collecting the usage loads it on the way. A change to notes then corrects the
 * counts of the texts, drops the cached list, tells listeners by an event and has new tags
 * registered after a delay. Call dispose at the end, or the subscription and the timer live on.
 */
import { Slices } from "../../../shared/slices";
import { withoutHash } from "../text/inline-tags";
import { InlineTagCounts } from "./inline-tag-counts";
import type { TagColours, TagCount, TagData, TagNoteChange, TagRegistry, TagUsage } from "./records";
import { TagRegistryStore } from "./tag-registry-store";

export interface TagRegistryPorts {
  readonly data: TagData;
  /** Where "quimbel:tagRegistryChanged" and "quimbel:tagUsageChanged" are heard: the document. */
  readonly events: EventTarget;
  readonly now?: () => number;
}

/** How long a list of all tags serves before it is made anew. */
const TAG_LIST_LIFETIME_MS = 5_000;

/** A note is saved while it is typed, so its newest tag may be half a word. Only one that stays is registered. */
const REGISTER_DELAY_MS = 10_000;

/** After more changes at once it is cheaper to count all notes anew than to read each of these. */
const MAX_FOLLOWED_CHANGES = 100;

/** The tags of the open vault: their colours, and how often and where they are used. */
export class TagRegistryCache {
  private readonly registry: TagRegistryStore;
  private readonly inline: InlineTagCounts;
  private readonly now: () => number;
  /**
   * Set as soon as subscribing begins, so that a second load meanwhile doesn't subscribe again. It
   * resolves to null when subscribing failed.
   */
  private subscription: Promise<(() => void) | null> | null = null;
  private readonly unregistered = new Set<string>();
  private registerTimer: ReturnType<typeof setTimeout> | undefined;
  private list: { readonly tags: readonly TagCount[]; readonly madeAt: number } | null = null;

  constructor(private readonly ports: TagRegistryPorts) {
    this.registry = new TagRegistryStore(ports.data, () => this.announce("quimbel:tagRegistryChanged"));
    this.inline = new InlineTagCounts(ports.data);
    this.now = ports.now ?? Date.now;
  }

  /**
   * A failed read rejects before followChanges, so the subscription starts with the first load
   * that succeeds.
   */
  async loadTagRegistry(): Promise<TagRegistry> {
    const registry = await this.registry.load();
    this.followChanges();
    return registry;
  }

  /** The registry as last read, for colouring at once. */
  getCachedTagRegistry(): TagRegistry {
    return this.registry.current;
  }

  ensureTagsRegistered(tags: readonly unknown[]): Promise<TagRegistry> {
    return this.registry.register(tags);
  }

  setTagColour(tag: string, colours: TagColours): Promise<void> {
    return this.registry.setColour(tag, colours);
  }

  clearTagColour(tag: string): Promise<void> {
    return this.registry.clearColour(tag);
  }

  /**
   * The list names registered tags even without a use, so it has to go too.
   */
  async removeTagFromRegistry(tag: string): Promise<void> {
    await this.registry.remove(tag);
    this.invalidateTagListCache();
  }

  loadInlineTagCounts(): Promise<ReadonlyMap<string, number>> {
    return this.inline.load();
  }

  putInlineTagCounts(counts: ReadonlyMap<string, number>): Promise<void> {
    this.invalidateTagListCache();
    return this.inline.replace(counts);
  }

  async forgetInlineTag(tag: string): Promise<void> {
    if (await this.inline.forget(tag)) this.invalidateTagListCache();
  }

  async rebuildInlineTagCounts(): Promise<ReadonlyMap<string, number>> {
    const counts = await this.inline.rebuild();
    this.invalidateTagListCache();
    return counts;
  }

  /** Every tag with its number of uses, the most used first. */
  async listTagsWithCounts(): Promise<readonly TagCount[]> {
    // A list made at 1,000 ms serves until 5,999 ms and is made anew at 6,000 ms.
    if (this.list && this.now() - this.list.madeAt < TAG_LIST_LIFETIME_MS) return this.list.tags;
    const counts = new Map<string, number>();
    const add = (tag: string, amount: number) => counts.set(tag, (counts.get(tag) ?? 0) + amount);
    const slices = new Slices();
    for (const meta of this.ports.data.listFiles()) {
      for (const tag of listedTags(meta.tags)) add(tag, 1);
      if (slices.due()) await slices.rest();
    }
    const [inline] = await Promise.all([this.inline.load(), this.loadTagRegistry().catch(() => null)]);
    // Without the registry's file, the notes still tell their tags.
    const registry = await this.registry.register([...counts.keys()]).catch(() => this.registry.current);
    // Added only after the registration above, which thereby takes just the tags of the notes'
    // lists; those in texts may be half typed and wait. A tag in the lists of two notes with a
    // count of 3 in the texts gets 5.
    for (const [tag, count] of inline) add(tag, count);
    this.registerLater(inline.keys());
    // Adding 0 leaves the count of a used tag alone and brings in a registered one that no note
    // uses.
    for (const tag of Object.keys(registry)) add(withoutHash(tag), 0);
    const tags = [...counts].map(([tag, count]) => ({ tag, count })).sort((a, b) => b.count - a.count);
    this.list = { tags, madeAt: this.now() };
    return tags;
  }

  invalidateTagListCache(): void {
    this.list = null;
  }

  /** Where each tag is used. */
  async collectTagUsage(): Promise<Map<string, TagUsage>> {
    const usage = new Map<string, TagUsage>();
    const usageOf = (tag: string): TagUsage => {
      let found = usage.get(tag);
      if (!found) {
        found = { count: 0, noteIds: [], inlineCount: 0, inlineNoteIds: [] };
        usage.set(tag, found);
      }
      return found;
    };
    const notes = this.ports.data.listFiles();
    const slices = new Slices();
    for (const meta of notes) {
      for (const tag of listedTags(meta.tags)) {
        const found = usageOf(tag);
        found.count += 1;
        found.noteIds.push(meta.id);
      }
      if (slices.due()) await slices.rest();
    }
    for (const meta of notes) {
      if (slices.due()) await slices.rest();
      // Only the text of a private note is left out; its listed tags were counted in the loop
      // before.
      if (meta.private) continue;
      const tags = this.inline.indexedTags(meta.id) ?? (await this.inline.readNoteTags(meta.id)) ?? [];
      for (const tag of tags) {
        const found = usageOf(tag);
        found.inlineCount += 1;
        found.inlineNoteIds.push(meta.id);
      }
    }
    await this.loadTagRegistry();
    // Asking for the entry is enough: a registered tag without a use gets one with zeros and empty
    // lists.
    for (const tag of Object.keys(await this.registry.register([...usage.keys()]))) usageOf(withoutHash(tag));
    return usage;
  }

  /** Stops following the vault's changes. */
  async dispose(): Promise<void> {
    clearTimeout(this.registerTimer);
    // Waits for a subscription still being made, which would otherwise go on after this.
    const unsubscribe = await this.subscription;
    this.subscription = null;
    unsubscribe?.();
  }

  private followChanges(): void {
    const { data } = this.ports;
    if (this.subscription || !data.subscribeChanges) return;
    const subscribe = async () => {
      const stopNotes = await data.subscribeChanges?.((changes) => this.notesChanged(changes));
      // No event is sent from here: the store announces a registry that differs from its copy once
      // it is read.
      const stopRegistry = data.onRegistryChange?.(() => {
        this.invalidateTagListCache();
        // A damaged file leaves what was read before, and the next list says so.
        void this.registry.load().catch(() => {});
      });
      return () => {
        stopNotes?.();
        stopRegistry?.();
      };
    };
    // The handler runs after this assignment even if subscribing fails at once, so its null isn't
    // overwritten.
    this.subscription = subscribe().catch(() => {
      // The next load of the registry tries again.
      this.subscription = null;
      return null;
    });
  }

  private async notesChanged(changes: readonly TagNoteChange[]): Promise<void> {
    const relevant = changes.filter(touchesTags);
    if (relevant.length > MAX_FOLLOWED_CHANGES) {
      this.inline.countAnew();
      this.invalidateTagListCache();
      this.announce("quimbel:tagUsageChanged");
      return;
    }
    const found = new Set<string>();
    let usageChanged = false;
    for (const change of relevant) {
      const inline = await this.inlineTagsOf(change);
      const inlineChanged = inline !== null && this.inline.noteChanged(change.id, inline);
      // True only when the changed keys are known and lack "tags". Without changedKeys the
      // comparison is undefined === false, so the list counts as changed.
      const listKept = change.kind === "updated" && change.changedKeys?.includes("tags") === false;
      if (listKept && !inlineChanged) continue;
      usageChanged = true;
      for (const tag of [...listedTags(change.meta?.tags), ...(inline ?? [])]) found.add(tag);
    }
    if (!usageChanged) return;
    this.invalidateTagListCache();
    this.registerLater(found);
    this.announce("quimbel:tagUsageChanged");
  }

  private registerLater(tags: Iterable<string>): void {
    const known = this.registry.current;
    for (const tag of tags) if (!known[tag]) this.unregistered.add(tag);
    if (this.unregistered.size === 0) return;
    // Another call while tags wait starts the delay again: calls at 0 s and 8 s register at 18 s.
    // Half a word collected at first, such as "pro" before "project", is dropped by registerUsed
    // if no note has it by then.
    clearTimeout(this.registerTimer);
    this.registerTimer = setTimeout(() => void this.registerUsed(), REGISTER_DELAY_MS);
  }

  private async registerUsed(): Promise<void> {
    const waiting = [...this.unregistered];
    // Emptied before the first await, so that tags found during it wait for the next timer and
    // aren't lost.
    this.unregistered.clear();
    try {
      const inline = await this.inline.load();
      const listed = new Set(this.ports.data.listFiles().flatMap(({ tags }) => listedTags(tags)));
      await this.registry.register(waiting.filter((tag) => inline.has(tag) || listed.has(tag)));
    } catch (error) {
      // The tags are in the notes; the next list registers them.
      console.warn("New tags could not be registered", error);
    }
  }

  /** The tags a change left in the note's text; null when it didn't touch them. */
  private async inlineTagsOf(change: TagNoteChange): Promise<ReadonlySet<string> | null> {
    // An empty set rather than null: noteChanged must hear that the earlier tags no longer count.
    if (change.kind === "deleted" || change.meta?.private) return new Set();
    const { bodyChangedKeys } = change;
    const bodyTouched = change.bodyChanged && (!bodyChangedKeys || bodyChangedKeys.includes("tags"));
    // A note that stops being private has to be read though its text is the same, as its tags
    // weren't counted before.
    if (change.kind !== "created" && !bodyTouched && !change.changedKeys?.includes("private")) return null;
    return this.inline.readNoteTags(change.id);
  }

  private announce(type: string): void {
    this.ports.events.dispatchEvent(new CustomEvent(type));
  }
}

/**
 * "private" matters because it decides whether the tags in the text are counted. A body change
 * without a list of its keys might be about tags, so it passes.
 */
function touchesTags(change: TagNoteChange): boolean {
  return (
    change.kind === "created" ||
    change.kind === "deleted" ||
    change.changedKeys?.some((key) => key === "tags" || key === "private") === true ||
    change.bodyChangedKeys?.includes("tags") === true ||
    (change.bodyChanged === true && !change.bodyChangedKeys)
  );
}

/**
 * Takes whatever the note's properties hold: something other than a list gives no tags, and ["a",
 * "a", 3, ""] gives ["a"], so a note counts once for a tag it repeats.
 */
function listedTags(tags: unknown): string[] {
  const names = Array.isArray(tags) ? tags.flatMap((tag) => (typeof tag === "string" ? withoutHash(tag) : [])) : [];
  return [...new Set(names.filter((name) => name !== ""))];
}
