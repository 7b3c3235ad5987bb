/*
 * Turns shared content and voice captures into notes, journal paragraphs or entries of a shopping
 * list. Items arrive by event or from the plugin's list of pending ones, wait in `queue` under
 * their id, and leave it only once the plugin has acknowledged them. One pass runs at a time, and
 * a request during a pass makes it go round again. Between saving and acknowledging, `stored`
 * remembers the result, so that a retry only acknowledges; after a restart, a look for the note's
 * id in the vault does that job.
 */
import { messageOf } from "../../../shared/error-message";
import { isPlainObject } from "../../../shared/json/values";
import type { ToastOptions } from "../../kit/toast";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import {
  buildShareNote,
  buildVoiceCaptureNote,
  type CaptureNotePlan,
  captureSourceFields,
} from "../../viewers/capture/capture-notes";
import { captureTimeText, cleanTitle } from "../../viewers/capture/capture-url";
import { appendChecklistItems } from "../../viewers/capture/checklist";
import { type AndroidSharePlugin, type CaptureItem, getAndroidSharePlugin } from "./android-share";

const METADATA_MS = 8000;

export interface CaptureIntakePorts {
  /**
   * Left out, the plugin of the platform is used; an explicit null means that there is none, and
   * the intake does nothing.
   */
  readonly plugin?: AndroidSharePlugin | null;
  readonly data: Pick<VaultDataLayer, "create" | "get" | "update" | "rename">;
  showToast(options: ToastOptions): void;
  getSettings(): {
    readonly general: { readonly inboxFolder: string };
    readonly mealPlanning: { readonly defaultShoppingList: string | null };
  };
  /**
   * Without it the toasts carry no "Open" button.
   */
  readonly navigateToNote?: (noteId: string) => void;
  isVaultReady(): boolean;
  /** The journal note of a day. */
  readonly ensureJournalEntry?: (dateKey: string) => Promise<{ readonly id: string }>;
  readonly now?: () => Date;
  readonly metadataTimeoutMs?: number;
  readonly visibilityTarget?: Document;
}

/**
 * What the summary needs: the note to open, and the kind that picks the text from `MESSAGES`.
 */
interface Stored {
  readonly noteId: string;
  readonly kind: string;
}

const MESSAGES: Readonly<Record<string, string>> = {
  note: "Voice note saved to Inbox.",
  task: "Task captured.",
  journal: "Added to today's journal.",
  shopping: "Added to the shopping list.",
};

export function unsavedMessage(error: unknown): string {
  return `What was shared can't be saved yet: ${messageOf(error)}`;
}

/** Takes in what other applications share and what was said, one after the other, and each once. */
export class AndroidCaptureIntake {
  /**
   * An item that arrives twice under one id replaces the earlier one but keeps its place in the
   * order.
   */
  readonly queue = new Map<string, CaptureItem>();
  /** What is in the vault already, and only has to be acknowledged. A second try must not store it again. */
  private readonly stored = new Map<string, Stored | null>();
  private readonly plugin: AndroidSharePlugin | null;
  private draining: Promise<void> | null = null;
  /**
   * Set by each request for a pass and cleared at the start of each round.
   */
  private wantsMore = false;
  private listening: AbortController | null = null;
  /**
   * Holds the promise and not its result, so a second `start` during registration adds no further
   * listeners, and `stop` can wait for the handles before it removes them.
   */
  private handles: Promise<readonly { remove(): unknown }[]> | null = null;

  constructor(private readonly ports: CaptureIntakePorts) {
    this.plugin = ports.plugin === undefined ? getAndroidSharePlugin() : ports.plugin;
  }

  /**
   * Listens first and then fetches what is pending, so an item shared in between isn't missed. The
   * first pass rejects towards the caller, unlike those that events begin.
   */
  async start(): Promise<void> {
    const { plugin } = this;
    if (!plugin) return;
    const drain = () => {
      // Whoever began a pass hears how it ends.
      const tells = this.draining === null;
      // `tells` is read before this call because `flushPending` sets `draining` at once. Callers
      // that join a running pass stay silent, or one failure would show several toasts.
      this.flushPending().catch((error) => tells && this.ports.showToast({ message: unsavedMessage(error) }));
    };
    this.handles ??= Promise.all([
      plugin.addListener("shareReceived", (event) => {
        // The item comes either under `share` or as the event itself.
        this.enqueue((event.share ?? event) as CaptureItem);
        drain();
      }),
      plugin.addListener("captureFinished", drain),
    ]);
    if (!this.listening) {
      this.listening = new AbortController();
      const page = this.ports.visibilityTarget ?? document;
      const { signal } = this.listening;
      // Fetches what was handed over while the page was hidden.
      page.addEventListener("visibilitychange", () => page.visibilityState === "visible" && drain(), { signal });
    }
    await this.handles;
    await this.flushPending();
  }

  /**
   * Ends the listening only. A pass under way runs on, and `queue` keeps its items.
   */
  async stop(): Promise<void> {
    this.listening?.abort();
    this.listening = null;
    const handles = await this.handles;
    this.handles = null;
    await Promise.all((handles ?? []).map((handle) => handle.remove()));
  }

  enqueue(item: CaptureItem): void {
    // An item without an id could be neither told apart from others nor acknowledged, so it is
    // dropped.
    if (item?.id) this.queue.set(item.id, item);
  }

  /** Stores what waits. Fails with the first failure, after everything else has been tried. */
  flushPending(): Promise<void> {
    if (!this.plugin) return Promise.resolve();
    this.wantsMore = true;
    // A pass that is already running is shared. It sees `wantsMore` at the end of its round and
    // starts another.
    this.draining ??= this.drain().finally(() => {
      this.draining = null;
    });
    return this.draining;
  }

  private async drain(): Promise<void> {
    while (this.wantsMore) {
      // Cleared before the first await, so a request that comes in during this round isn't lost.
      this.wantsMore = false;
      for (const item of (await this.plugin?.getPendingShares?.())?.shares ?? []) this.enqueue(item);
      // The items stay in `queue` until a later pass finds the vault ready.
      if (!this.ports.isVaultReady()) continue;
      const results: Stored[] = [];
      const failures: unknown[] = [];
      // Works on a copy, since `process` removes entries and events may add some meanwhile.
      for (const item of [...this.queue.values()]) {
        try {
          const result = await this.process(item);
          if (result) results.push(result);
        } catch (error) {
          failures.push(error);
        }
      }
      // Comes before the throw, so what was saved is announced even if another item failed.
      this.announce(results);
      if (failures.length > 0) throw failures[0];
    }
  }

  /** Stores an item unless that is done, and tells the system so. Null for what the summary leaves out. */
  private async process(item: CaptureItem): Promise<Stored | null> {
    // `has` and not `get`, because null is a valid result: stored, but not for the summary.
    if (!this.stored.has(item.id)) {
      const result = await this.store(item);
      // A refused item is neither remembered nor acknowledged. It stays in the queue and is tried
      // again on the next pass, for example after a folder has been set.
      if (result === "refused") return null;
      this.stored.set(item.id, result);
    }
    // If this fails, `queue` and `stored` both keep the item, and the next pass comes straight
    // back here.
    await this.plugin!.ackShare({ id: item.id });
    this.queue.delete(item.id);
    const result = this.stored.get(item.id) ?? null;
    this.stored.delete(item.id);
    return result;
  }

  private store(item: CaptureItem): Promise<Stored | null | "refused"> {
    const isVoice = item.origin === "voice";
    if (isVoice && (item.kind === "journal" || item.kind === "shopping")) return this.append(item, item.kind);
    const { inboxFolder } = this.ports.getSettings().general;
    // A spoken task may be saved without an Inbox folder, and journal and shopping captures have
    // left above. All else is refused.
    if (!inboxFolder && !(isVoice && item.kind === "task")) {
      this.ports.showToast({
        message: "Choose a non-root Inbox folder in Settings before saving shared notes.",
      });
      return Promise.resolve("refused");
    }
    return isVoice ? this.storeVoice(item, inboxFolder) : this.storeShare(item, inboxFolder);
  }

  private async storeShare(item: CaptureItem, subdir: string): Promise<null> {
    const { data, showToast } = this.ports;
    const plan = buildShareNote(item, { now: this.now(), subdir });
    // Null keeps shares out of the summary; a newly stored one shows its own toast below.
    if (await this.isThere(plan.fields)) return null;
    const noteId = await data.create("note", plan.fields, plan.body, plan.subdir, "android-share");
    showToast({ message: "Shared to Inbox.", ...this.openAction(noteId) });
    // Not awaited: acknowledging the share mustn't wait for a page on the network.
    void this.enrich(noteId, plan).catch(() => {
      // The note stays as it was shared.
    });
    return null;
  }

  private async storeVoice(item: CaptureItem, inboxFolder: string): Promise<Stored | null> {
    const { data } = this.ports;
    const { type, fields, body, subdir } = buildVoiceCaptureNote(item, { now: this.now(), subdir: inboxFolder });
    if (await this.isThere(fields)) return null;
    return { noteId: await data.create(type, fields, body, subdir, "android-voice-capture"), kind: type };
  }

  /** Whether an earlier run stored it, and the system never heard of that. */
  private async isThere({ id }: CaptureNotePlan["fields"]): Promise<boolean> {
    // An item without an id can't be looked up and counts as new.
    return id !== undefined && (await this.ports.data.get(id)) !== null;
  }

  /**
   * Adds the text to an existing note. A missing target is refused with a toast, which leaves the
   * item in the queue for another try.
   */
  private async append(item: CaptureItem, kind: "journal" | "shopping"): Promise<Stored | "refused"> {
    const { data, showToast } = this.ports;
    const noteId =
      kind === "journal" ? await this.journalOf(item) : this.ports.getSettings().mealPlanning.defaultShoppingList;
    const refuse = (message: string) => {
      showToast({ message });
      return "refused" as const;
    };
    if (!noteId) {
      return refuse(
        "Choose a default shopping list in Settings → General → Files & Folders to save shopping captures.",
      );
    }
    if (!(await data.get(noteId))) {
      return refuse(
        kind === "journal"
          ? "Could not open today’s journal for the voice capture."
          : "The default shopping list was not found. Choose another in Settings → General → Files & Folders.",
      );
    }
    const text = item.text ?? "";
    // Worked out from what the file says by then: the note may be open, or synced meanwhile.
    const revise = ({ content: body }: { readonly content: string }) => {
      const next = kind === "journal" ? appendParagraph(body, text) : appendChecklistItems(body, text);
      return next.changed ? { fields: {}, body: next.body } : null;
    };
    // Passes no fields or body directly; the change comes from `revise` alone. It returns null
    // when there is nothing to add, for instance for an item that is on the list already.
    await data.update(noteId, {}, undefined, "android-voice-capture", undefined, { revise });
    return { noteId, kind };
  }

  private async journalOf(item: CaptureItem): Promise<string> {
    if (!this.ports.ensureJournalEntry) throw new Error("Journal capture is unavailable.");
    // A missing time gives an invalid date, and the present one is used instead. Otherwise the
    // time of receipt counts: what was said at 23:50 and stored the next morning goes into the
    // journal of the day before.
    const received = new Date(item.receivedAt ?? "");
    const day = captureTimeText(Number.isNaN(received.getTime()) ? this.now() : received).slice(0, 10);
    return (await this.ports.ensureJournalEntry(day)).id;
  }

  private announce(results: readonly Stored[]): void {
    const [first] = results;
    if (!first) return;
    // Two results give "Captured 2 items."; a single one gets the text of its kind and the button
    // that opens it.
    if (results.length > 1) this.ports.showToast({ message: `Captured ${results.length} items.` });
    else this.ports.showToast({ message: MESSAGES[first.kind] ?? MESSAGES.note!, ...this.openAction(first.noteId) });
  }

  private openAction(noteId: string): Pick<ToastOptions, "action"> {
    const { navigateToNote } = this.ports;
    return navigateToNote ? { action: { label: "Open", onClick: () => navigateToNote(noteId) } } : {};
  }

  /** Names a shared link after its page. */
  private async enrich(noteId: string, plan: CaptureNotePlan): Promise<void> {
    const { data, metadataTimeoutMs = METADATA_MS } = this.ports;
    if (!plan.sourceUrl || !this.plugin?.fetchLinkMetadata) return;
    // The timer resolves with undefined, which fails the next check, so a slow page leaves the
    // note as it is.
    const metadata = await Promise.race([
      this.plugin.fetchLinkMetadata({ url: plan.sourceUrl }),
      new Promise((resolve) => setTimeout(resolve, metadataTimeoutMs)),
    ]);
    if (!isPlainObject(metadata)) return;
    const title = cleanTitle(metadata.title);
    // Whoever has opened the note meanwhile may have given it a name.
    const isNamed = title === "" || title === plan.title || (await data.get(noteId))?.title !== plan.title;
    if (!isNamed) await data.rename(noteId, title);
    // Runs whether or not the note was renamed: a title that somebody chose doesn't keep the
    // source fields out.
    const fields = captureSourceFields(metadata, plan.sourceUrl, { video: Boolean(plan.fields.video) });
    if (Object.keys(fields).length > 0) await data.update(noteId, fields, undefined, "android-share-metadata");
  }

  private now(): Date {
    return this.ports.now?.() ?? new Date();
  }
}

/**
 * Keeps one blank line between paragraphs and one line break at the end: "A\n" and " B " become
 * "A\n\nB\n", while an empty body becomes "B\n". Blank text changes nothing.
 */
function appendParagraph(body: string, text: string) {
  const added = text.trim();
  if (added === "") return { body, changed: false };
  return { body: `${body.trimEnd()}${body.trim() === "" ? "" : "\n\n"}${added}\n`, changed: true };
}
