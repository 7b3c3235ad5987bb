/*
 * Keeps a shared Yjs text together with a frozen snapshot of it and a revision that grows by one
 * with each transaction that changes the text. The editing methods check their input and end in
 * `transact`. Yjs then calls the observer, and `publish` makes the next snapshot, drops what was
 * worked out for the old one, and tells first the owner and then the views. An edit that changes
 * nothing starts no transaction, so it makes no revision. After `dispose` the text can still be
 * read, but its changes are no longer followed.
 */
import type * as Y from "yjs";
import { diffTextToEdits, type TextEdit } from "../note/text/diff-text";
import { liveBodyText } from "../vault/live/file-bytes";
import { applyTextEdits } from "../vault/live/text-edits";
import { isWrittenOrigin } from "../vault/live/transaction-origins";
import { NoteSessionMutationCommittedError, NoteSessionRevisionError } from "./errors";
import { MAX_SHARED_REVISION_VALUES } from "./limits";
import { Listeners } from "./listeners";
import type { NoteInsertionOptions, NoteInsertionPlan } from "./ports";
import type { NoteBodySnapshot } from "./records";

/** The text of an open note with its revisions. All edits of all views go through the one shared text. */
export class SessionBody {
  readonly changes = new Listeners<NoteBodySnapshot>();
  private current: NoteBodySnapshot;
  private guard: object | null = null;
  private readonly shared = new Map<unknown, unknown>();
  /**
   * Kept in a field because `unobserve` needs the same function that `observe` was given.
   */
  private readonly observer = (_: Y.YTextEvent, transaction: Y.Transaction) => this.publish(transaction);

  constructor(
    readonly ydoc: Y.Doc,
    readonly ytext: Y.Text,
    /** Hears each change before the views do. */
    private readonly onChange: (origin: unknown) => void,
  ) {
    // Revision 0 is the text as it was opened. Its origin and `local` are null because no change
    // led to it.
    this.current = bodySnapshot(ytext.toString(), 0, null, null);
    ytext.observe(this.observer);
  }

  get snapshot(): NoteBodySnapshot {
    return this.current;
  }

  get revision(): number {
    return this.current.revision;
  }

  /** The text as it is this very moment: a view that hears of a change may have made the next one already. */
  get text(): string {
    return this.ytext.toString();
  }

  /** The same object until the next change. */
  get revisionGuard(): object {
    this.guard ??= Object.freeze({ revision: this.revision });
    return this.guard;
  }

  /**
   * Errors of the mutator and of observers come out of the same Yjs call, so the mutator's own is
   * noted in `refusal` and passed on unchanged. Without a refusal, a revision that went from 4 to
   * 5 means the edit stands and somebody who watches failed; the caller must not simply repeat it.
   */
  transact(mutator: (text: Y.Text) => void, origin: unknown): void {
    const { revision } = this;
    let refusal: { readonly error: unknown } | null = null;
    try {
      this.ydoc.transact(() => {
        try {
          mutator(this.ytext);
        } catch (error) {
          refusal = { error };
          throw error;
        }
      }, origin);
    } catch (error) {
      // Others may observe the document, and fail after the edit was made.
      if (refusal || this.revision === revision) throw error;
      throw new NoteSessionMutationCommittedError(error);
    }
  }

  /** False when the text is the same already. */
  replace(text: string, origin: unknown): boolean {
    // Applies just the differences, so the unchanged parts of the shared text stay in place for
    // whatever is anchored to them.
    return this.applyEdits(diffTextToEdits(this.text, liveBodyText(text)), origin);
  }

  replaceRange(from: number, to: number, text: string, origin: unknown): boolean {
    const current = this.text;
    // `from` equal to `to` is an insertion, and `to` may equal the length: 3, 3 appends to "abc".
    if (!Number.isSafeInteger(from) || !Number.isSafeInteger(to) || from < 0 || to < from || to > current.length) {
      throw new RangeError("The replacement range is outside the current body");
    }
    const removed = current.slice(from, to);
    const inserted = liveBodyText(text);
    return removed !== inserted && this.applyEdits([{ position: from, removed, inserted }], origin);
  }

  applyEdits(edits: readonly TextEdit[], origin: unknown): boolean {
    if (edits.length === 0) return false;
    this.transact((text) => applyTextEdits(text, edits), origin);
    return true;
  }

  insertPlanned<T>(options: NoteInsertionOptions, planner: (body: string) => NoteInsertionPlan<T>): T {
    // Guards are compared by identity. One that was taken before the latest change is a different
    // object, whatever the text says now.
    if (options?.revisionGuard && options.revisionGuard !== this.revisionGuard) throw new NoteSessionRevisionError();
    const body = this.text;
    const plan = planner(body);
    if (typeof plan !== "object" || plan === null) {
      throw new TypeError("A registered body edit planner must return an edit plan");
    }
    const { value, insert } = plan;
    if (!insert) return value;
    const { offset, text } = insert;
    if (!Number.isSafeInteger(offset) || offset < 0 || offset > body.length || typeof text !== "string") {
      throw new RangeError("The registered body insertion is outside the current body");
    }
    if (text === "") return value;
    this.transact((shared) => {
      // The planner is a callback and may have edited the text itself, which would make its offset
      // wrong. Thrown before the insertion, this error counts as the mutator's refusal and reaches
      // the caller as it is.
      if (shared.toString() !== body) throw new NoteSessionRevisionError();
      shared.insert(offset, liveBodyText(text));
    }, options?.origin ?? null);
    return value;
  }

  getSharedRevisionValue<T>(key: unknown, factory: (snapshot: NoteBodySnapshot) => T): T {
    if (key === undefined || key === null) throw new TypeError("A shared revision cache key is required");
    if (typeof factory !== "function") throw new TypeError("A shared revision value factory is required");
    // Asks `has` first, so that a cached `undefined` counts as a value, too.
    if (this.shared.has(key)) return this.shared.get(key) as T;
    const { revision } = this;
    const value = factory(this.snapshot);
    // A factory that changed the text has worked on an older revision, so its value is returned
    // but not kept. The same goes for new keys once the map is full: they are worked out at each
    // request.
    if (this.revision === revision && this.shared.size < MAX_SHARED_REVISION_VALUES) this.shared.set(key, value);
    return value;
  }

  dispose(): void {
    this.ytext.unobserve(this.observer);
    this.shared.clear();
  }

  private publish({ origin, local }: Y.Transaction): void {
    // Snapshot, guard and cache are all renewed before anybody hears of the change, so a listener
    // that asks back gets the new revision. `local` is false for written origins even though their
    // transactions are made in this document.
    this.current = bodySnapshot(this.text, this.revision + 1, origin ?? null, local && !isWrittenOrigin(origin));
    this.guard = null;
    this.shared.clear();
    this.onChange(origin);
    this.changes.call(this.current);
  }
}

function bodySnapshot(body: string, revision: number, origin: unknown, local: boolean | null): NoteBodySnapshot {
  return Object.freeze({ body, revision, origin, local });
}
