import { buildElement } from "../../kit/build-element";
import { classifyAcquisitionError } from "../../note-session/classify-error";
import type { NotePersistenceView, NoteSessionAuthority, NoteSessionMode } from "../../note-session/records";
import { whyApart } from "../../records/sync/held-files";
import { hasShareBehind, type SyncStatus } from "../../records/sync/sync-status";
import type { NoteDeletion } from "./contracts";

interface Outcome {
  readonly text: string;
  /** How the text is coloured; without one it has no meaning of its own. */
  readonly state?: "success" | "progress" | "warning" | "error";
}

const SAVED: Outcome = { text: "Saved", state: "success" };
const SAVING: Outcome = { text: "Saving…", state: "progress" };
const SAVE_FAILED: Outcome = { text: "Save failed", state: "error" };
/** With all that was written here. */
const DELETED: Outcome = { text: "Deleted", state: "warning" };
const UNSHARED: Outcome = { text: "Not shared", state: "warning" };
const SYNCED: Outcome = { text: "Synced", state: "success" };
const CONNECTING: Outcome = { text: "Connecting…", state: "progress" };
/** Another window has the vault to itself. */
const LOCKED: Outcome = { text: "Editing locked", state: "warning" };

/** The note is everywhere, with two versions of the same lines, or a property with two values. */
const CLASHED: Outcome = { text: "Changes clashed", state: "warning" };
const NOT_SYNCED: Outcome = { text: "Not synced", state: "warning" };
const HERE_ONLY: Outcome = { text: "On this device only" };

/** What sync says of a note of which it has nothing else to tell. */
const SYNC_STATES: Readonly<Record<SyncStatus["kind"], Outcome>> = {
  idle: SAVED,
  initializing: CONNECTING,
  scanning: CONNECTING,
  syncing: { text: "Syncing…", state: "progress" },
  online: SYNCED,
  offline: { text: "Offline", state: "warning" },
  observer: LOCKED,
  "storage-unavailable": { text: "Storage unavailable", state: "error" },
  error: { text: "Sync issue", state: "error" },
};

/** Why a note can't be changed here. */
const READ_ONLY_STATES: Readonly<Record<string, Outcome>> = {
  viewer: { text: "View only" },
  inactive: { text: "Read only" },
  "edited-elsewhere": LOCKED,
};

/**
 * Says what became of the note. Text or properties that aren't saved yet, or couldn't be, come before all that sync
 * has to tell: nothing reads "Synced" that is only on the screen.
 */
export class StatusLine {
  private persistence: NotePersistenceView | null = null;
  /** Properties on their way to the file: how many writes of each are under way. */
  private readonly writing = new Map<string, number>();
  /** Properties whose last write failed. */
  private readonly failed = new Set<string>();
  /** What is true once everything is saved. */
  private settled: Outcome;
  private readOnly: Outcome | undefined;
  private gone = DELETED;

  constructor(
    private readonly statusEl: HTMLElement,
    mode: NoteSessionMode,
    place: { readonly parent: HTMLElement; readonly class: string; readonly presenceEl: HTMLElement },
  ) {
    this.settled = mode === "live" ? SYNCED : SAVED;
    statusEl.classList.add(place.class);
    statusEl.setAttribute("role", "status");
    statusEl.setAttribute("aria-live", "polite");
    statusEl.setAttribute("aria-atomic", "true");
    place.parent.append(statusEl, place.presenceEl);
    this.show();
  }

  takePersistence(view: NotePersistenceView): void {
    const wasBusy = this.persistence !== null && isUnsaved(this.persistence);
    this.persistence = view;
    if (wasBusy && !isUnsaved(view)) this.settled = SAVED;
    this.show();
  }

  takeDeletion({ isUnshared }: Pick<NoteDeletion, "isUnshared">): void {
    this.gone = isUnshared ? UNSHARED : DELETED;
    this.show();
  }

  /** Shows the write of a property, which goes to the file on a way of its own. Gives what the write gives. */
  async follow<T>(key: string, write: Promise<T>): Promise<T> {
    this.writing.set(key, (this.writing.get(key) ?? 0) + 1);
    this.show();
    try {
      const result = await write;
      this.failed.delete(key);
      return result;
    } catch (error) {
      this.failed.add(key);
      throw error;
    } finally {
      const others = (this.writing.get(key) ?? 1) - 1;
      if (others > 0) this.writing.set(key, others);
      else this.writing.delete(key);
      this.settled = SAVED;
      this.show();
    }
  }

  /** The file has got other values for these properties, and they are what is shown. */
  forgetFailures(keys: readonly string[]): void {
    for (const key of keys) this.failed.delete(key);
    this.show();
  }

  /** `path` is that of the note. */
  takeSyncState(status: SyncStatus, path: string | null): void {
    this.settled = outcomeOf(status, path);
    this.show();
  }

  takeAuthority({ reason }: Pick<NoteSessionAuthority, "reason">): void {
    this.readOnly = reason !== null && Object.hasOwn(READ_ONLY_STATES, reason) ? READ_ONLY_STATES[reason] : undefined;
    this.show();
  }

  destroy(): void {
    this.statusEl.remove();
  }

  private show(): void {
    const view = this.persistence;
    const isBusy = this.writing.size > 0 || (view !== null && isUnsaved(view));
    const hasFailed = view?.status === "error" || [...this.failed].some((key) => !this.writing.has(key));
    const isGone = view?.error != null && !view.dirty && classifyAcquisitionError(view.error) === "missing-note";
    const { text, state } = isGone ? this.gone : hasFailed ? SAVE_FAILED : isBusy ? SAVING : this.atRest();
    if (this.statusEl.textContent !== text) this.statusEl.textContent = text;
    if (state) this.statusEl.dataset.state = state;
    else delete this.statusEl.dataset.state;
  }

  /** Another window that has the vault to itself is what the person can change. */
  private atRest(): Outcome {
    return this.settled === LOCKED ? LOCKED : (this.readOnly ?? this.settled);
  }
}

function outcomeOf(status: SyncStatus, path: string | null): Outcome {
  const { kind } = status;
  // The folder is to sync, but doesn't: somebody has to sign in, or to enter its passphrase.
  if (kind === "idle" && status.reason !== undefined) return NOT_SYNCED;
  if (kind === "observer") return LOCKED;
  const why = path === null ? null : whyApart(status, path);
  if (why === "conflict") return { text: "Sync conflict", state: "warning" };
  if (why === "alone") return HERE_ONLY;
  if (why === "held" || status.isOutOfRoom) return NOT_SYNCED;
  const isClashed = status.conflicts?.some((conflict) => conflict.path === path);
  if (isClashed && kind === "online") return CLASHED;
  return SYNC_STATES[hasShareBehind(status) ? "syncing" : kind];
}

/** Says of an open note that its file is gone, though nobody deleted it in this window. */
export function describeDeletion({ isElsewhere, isUnshared, copy }: Omit<NoteDeletion, "internal">): string {
  if (copy) return `This note is no longer shared. Your copy of it is “${copy}”, with what you type here.`;
  if (isUnshared) return "This note is no longer shared";
  return `This file was deleted ${isElsewhere ? "on another device" : "outside Quimbel"}`;
}

/** Who else edits the note: the text, and all names where it has only their number. */
export function describePresence(names: readonly string[]): { readonly text: string; readonly title: string } {
  const people = [...new Set(names)];
  const [first, second] = people;
  if (people.length === 0) return { text: "", title: "" };
  if (people.length === 1) return { text: `${first} is editing`, title: "" };
  if (people.length === 2) return { text: `${first} and ${second} are editing`, title: "" };
  return { text: `${people.length} people are editing`, title: people.join(", ") };
}

export function createPresenceLine(): { readonly element: HTMLElement; show(names: readonly string[]): void } {
  const element = buildElement("span", { class: "editor-context-presence", hidden: true });
  return {
    element,
    show(names) {
      const { text, title } = describePresence(names);
      element.textContent = text;
      element.title = title;
      element.hidden = text === "";
    },
  };
}

function isUnsaved({ dirty, status }: NotePersistenceView): boolean {
  return dirty || status !== "idle";
}
