import { buildElement } from "../../kit/build-element";
import type { NotePersistenceView, NoteSessionAuthority, NoteSessionMode } from "../../note-session/records";

const SYNC_TEXTS: Readonly<Record<string, string>> = {
  initializing: "Connecting…",
  scanning: "Connecting…",
  syncing: "Syncing…",
  online: "Synced",
  offline: "Offline",
  observer: "Editing locked",
  "storage-unavailable": "Storage unavailable",
  error: "Sync issue",
};

/** Why a note of somebody else can't be changed here. */
const READ_ONLY_TEXTS: Readonly<Record<string, string>> = { viewer: "View only", inactive: "Read only" };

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
  private settled: string;
  private readOnly: string | undefined;

  constructor(
    private readonly statusEl: HTMLElement,
    mode: NoteSessionMode,
    place: { readonly parent: HTMLElement; readonly class: string; readonly presenceEl: HTMLElement },
  ) {
    this.settled = initialStatus(mode);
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
    if (wasBusy && !isUnsaved(view)) this.settled = "Saved";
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
      this.settled = "Saved";
      this.show();
    }
  }

  /** The file has got other values for these properties, and they are what is shown. */
  forgetFailures(keys: readonly string[]): void {
    for (const key of keys) this.failed.delete(key);
    this.show();
  }

  takeSyncState(kind: unknown): void {
    const text = typeof kind === "string" && Object.hasOwn(SYNC_TEXTS, kind) ? SYNC_TEXTS[kind] : undefined;
    if (text) this.settled = text;
    this.show();
  }

  takeAuthority({ reason }: Pick<NoteSessionAuthority, "reason">): void {
    this.readOnly = reason !== null && Object.hasOwn(READ_ONLY_TEXTS, reason) ? READ_ONLY_TEXTS[reason] : undefined;
    this.show();
  }

  destroy(): void {
    this.statusEl.remove();
  }

  private show(): void {
    const view = this.persistence;
    const isBusy = this.writing.size > 0 || (view !== null && isUnsaved(view));
    const hasFailed = view?.status === "error" || [...this.failed].some((key) => !this.writing.has(key));
    const text = hasFailed ? "Save failed" : isBusy ? "Saving…" : this.atRest();
    if (this.statusEl.textContent !== text) this.statusEl.textContent = text;
    const state = classifyStatus(text);
    if (state) this.statusEl.dataset.state = state;
    else delete this.statusEl.dataset.state;
  }

  /** Another window that has the vault to itself is what the person can change. */
  private atRest(): string {
    return this.settled === SYNC_TEXTS["observer"] ? this.settled : (this.readOnly ?? this.settled);
  }
}

export function initialStatus(mode: NoteSessionMode): string {
  return mode === "live" ? "Synced" : "Saved";
}

/** How a status text is coloured; null for one without a meaning of its own. */
function classifyStatus(text: string): "success" | "progress" | "warning" | "error" | null {
  const words = text.trim().toLowerCase();
  if (words === "saved" || words === "synced") return "success";
  if (/^(?:saving|syncing|connecting)/.test(words)) return "progress";
  if (words === "offline" || words === "editing locked") return "warning";
  return /failed|issue|unavailable/.test(words) ? "error" : null;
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
