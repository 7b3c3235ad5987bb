import { Slices } from "../../../shared/slices";
import { collectInlineTagsAndMentions } from "../text/inline-tags";
import type { TagData } from "./records";

type CountData = Pick<
  TagData,
  | "getInlineTags"
  | "putInlineTags"
  | "listFiles"
  | "get"
  | "getNoteInlineTags"
  | "getSearchIndexStatus"
  | "_rebuildNoteInlineTags"
>;

/** How long changed counts wait for more changes before they are stored. */
const SAVE_DELAY_MS = 2_000;

/**
 * How many notes hold each tag in their text. Private notes don't count.
 *
 * The search index knows the tags of every note, so its answer is preferred to what was stored, and only
 * without either are the notes read.
 */
export class InlineTagCounts {
  private counts = new Map<string, number>();
  private loaded: Promise<void> | null = null;
  /** What each note adds to the counts; null while they come from storage, where nobody knows. */
  private shares: Map<string, ReadonlySet<string>> | null = null;
  /** The shares that each running count has gathered so far. */
  private readonly gatherings = new Set<Map<string, ReadonlySet<string>>>();
  private counting: Promise<boolean> | null = null;
  private dirty = false;
  private saveTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly data: CountData) {}

  async load(): Promise<ReadonlyMap<string, number>> {
    this.loaded ??= this.read();
    await this.loaded;
    if (!this.shares) await this.countFromIndex();
    return this.counts;
  }

  /** Reads every note anew. */
  async rebuild(): Promise<ReadonlyMap<string, number>> {
    const shares = new Map<string, ReadonlySet<string>>();
    this.gatherings.add(shares);
    for (const meta of this.data.listFiles()) {
      if (meta.private) continue;
      const tags = await this.readNoteTags(meta.id);
      if (!tags) continue;
      shares.set(meta.id, tags);
      this.data._rebuildNoteInlineTags?.(meta.id, [...tags]);
    }
    this.adopt(shares);
    this.loaded = Promise.resolve();
    await this.save();
    return this.counts;
  }

  /** Replaces the counts, as after a tag was renamed everywhere. */
  async replace(counts: ReadonlyMap<string, number>): Promise<void> {
    this.counts = new Map(counts);
    this.loaded = Promise.resolve();
    await this.save();
  }

  /** A note now holds these tags in its text. False when it held the same before. */
  noteChanged(noteId: string, tags: ReadonlySet<string>): boolean {
    for (const shares of this.gatherings) shares.set(noteId, tags);
    // Before the first use nobody needs the counts; the first use looks at all notes at once.
    if (!this.shares) return true;
    const before = this.shares.get(noteId) ?? EMPTY;
    if (before.size === tags.size && [...tags].every((tag) => before.has(tag))) return false;
    for (const tag of before) this.add(tag, -1);
    for (const tag of tags) this.add(tag, 1);
    this.shares.set(noteId, tags);
    this.dirty = true;
    this.saveTimer ??= setTimeout(() => {
      this.saveTimer = undefined;
      if (this.dirty) this.save().catch((error) => console.warn("Tag counts could not be stored", error));
    }, SAVE_DELAY_MS);
    return true;
  }

  /** Forgets what the notes hold. The next use looks at all of them. */
  countAnew(): void {
    this.shares = null;
    this.loaded = null;
    this.counts = new Map();
    this.dirty = false;
  }

  async forget(tag: string): Promise<boolean> {
    await this.load();
    if (!this.counts.delete(tag)) return false;
    await this.save();
    return true;
  }

  /** The tags in a note's text, or null when it can't be read. */
  async readNoteTags(noteId: string): Promise<ReadonlySet<string> | null> {
    try {
      const note = await this.data.get(noteId);
      return note?.content ? collectInlineTagsAndMentions(note.content) : null;
    } catch {
      // A note that went away or is out of reach has no uses to show.
      return null;
    }
  }

  /** What the search index knows about a note, or null while it doesn't cover the vault. */
  indexedTags(noteId: string): ReadonlySet<string> | null {
    const { data } = this;
    if (data.getSearchIndexStatus?.().state !== "ready") return null;
    const tags = data.getNoteInlineTags?.(noteId);
    return tags ? new Set(tags) : EMPTY;
  }

  private async read(): Promise<void> {
    if (await this.countFromIndex()) return;
    const stored = await this.data.getInlineTags().catch(() => null);
    this.counts = new Map(Object.entries(stored ?? {}));
    // A vault that can't be read now keeps what was stored.
    if (this.counts.size === 0) await this.rebuild().catch(() => {});
  }

  private countFromIndex(): Promise<boolean> {
    this.counting ??= this.askIndex().finally(() => {
      this.counting = null;
    });
    return this.counting;
  }

  private async askIndex(): Promise<boolean> {
    const { data } = this;
    if (!data.getNoteInlineTags || data.getSearchIndexStatus?.().state !== "ready") return false;
    const shares = new Map<string, ReadonlySet<string>>();
    this.gatherings.add(shares);
    const slices = new Slices();
    for (const { id, private: isPrivate } of data.listFiles()) {
      // A note that changed meanwhile has told its tags.
      if (!isPrivate && !shares.has(id)) shares.set(id, new Set(data.getNoteInlineTags(id) ?? []));
      if (slices.due()) await slices.rest();
    }
    this.adopt(shares);
    return true;
  }

  private adopt(shares: Map<string, ReadonlySet<string>>): void {
    this.shares = shares;
    this.gatherings.delete(shares);
    this.counts = new Map();
    for (const tags of shares.values()) for (const tag of tags) this.add(tag, 1);
  }

  private add(tag: string, amount: number): void {
    const count = (this.counts.get(tag) ?? 0) + amount;
    if (count > 0) this.counts.set(tag, count);
    else this.counts.delete(tag);
  }

  private async save(): Promise<void> {
    clearTimeout(this.saveTimer);
    this.saveTimer = undefined;
    this.dirty = false;
    await this.data.putInlineTags(Object.fromEntries(this.counts));
  }
}

const EMPTY: ReadonlySet<string> = new Set();
