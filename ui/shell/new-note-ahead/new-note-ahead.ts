import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import type { StartupTracker } from "../../kit/startup/startup-tracker";
import "./new-note-ahead.css";

export interface TypedNote {
  readonly id: string;
  readonly title: string;
  readonly text: string;
  /** Where in the text writing goes on. */
  readonly caret: number;
}

export interface NewNoteAheadPorts {
  readonly startup: Pick<StartupTracker, "snapshot" | "subscribe">;
  /** Makes the note and opens it. Resolves once it has the caret, and takes what is typed until then. */
  write(note: TypedNote): Promise<void>;
  /** The power may fail before the note can be written. */
  keep(note: TypedNote): void;
  forget(): Promise<void>;
}

let shown: NewNoteAhead | null = null;

/** Takes a new note's title and text while the vault is still being opened. False when the start is over. */
export function showNewNoteAhead(ports: NewNoteAheadPorts): boolean {
  if (ports.startup.snapshot().status !== "loading") return false;
  if (!shown) shown = new NewNoteAhead(ports, () => (shown = null));
  shown.focus();
  return true;
}

/** Resolves when nothing that was typed during the start is left unwritten. */
export async function newNoteAheadIsWritten(): Promise<void> {
  await shown?.whenWritten();
}

class NewNoteAhead {
  private readonly title = buildElement("textarea", {
    class: "new-note-ahead-title",
    rows: 1,
    placeholder: "Title",
    "aria-label": "Title",
    onKeydown: (event) => this.onTitleKey(event),
  });
  private readonly text = buildElement("textarea", { class: "new-note-ahead-text", "aria-label": "Text" });
  private readonly status = buildElement("div", { class: "new-note-ahead-status", role: "status" });
  private readonly root = buildElement(
    "div",
    {
      class: "new-note-ahead",
      role: "dialog",
      "aria-label": "New note",
      onKeydown: (event) => event.key === "Escape" && !event.isComposing && !this.hasWords() && this.end(),
      onInput: () => {
        this.ports.keep(this.typed());
        this.goOn();
      },
      onFocusin: ({ target }) => {
        this.focused = target === this.text ? this.text : this.title;
        this.goOn();
      },
      onFocusout: ({ relatedTarget }) => this.keepFocus(relatedTarget),
    },
    this.title,
    this.text,
    this.status,
  );
  private readonly id = crypto.randomUUID();
  private state: "starting" | "open" | "writing" | "failed" | "over" = "starting";
  private focused: HTMLTextAreaElement = this.title;
  private isComposing = false;
  /** Those who wait until the note is written, and hear null, or why it can't be. */
  private readonly waiting = new Set<(failure: unknown) => void>();
  private readonly stopFollowing: () => void;

  constructor(
    private readonly ports: NewNoteAheadPorts,
    private readonly onEnd: () => void,
  ) {
    this.root.addEventListener("compositionstart", () => {
      this.isComposing = true;
    });
    this.root.addEventListener("compositionend", () => {
      this.isComposing = false;
      this.goOn();
    });
    document.body.append(this.root);
    let stopFollowing = () => {};
    this.stopFollowing = () => stopFollowing();
    stopFollowing = ports.startup.subscribe(({ status }) => {
      if (this.state !== "starting" || status === "loading") return;
      this.state = status === "ready" ? "open" : "failed";
      this.goOn();
    });
  }

  focus(): void {
    this.focused.focus();
  }

  /** Whoever asks can't wait for the end of a title. Rejects when the note can't be written. */
  whenWritten(): Promise<void> {
    if (!this.hasWords() || this.state === "failed") return Promise.resolve();
    return new Promise((resolve, reject) => {
      this.waiting.add((failure) => (failure === null ? resolve() : reject(failure)));
      this.goOn();
    });
  }

  private typed(): TypedNote {
    const { value: text, selectionEnd: caret } = this.text;
    return { id: this.id, title: this.title.value.replace(/\s+/g, " ").trim() || "Untitled", text, caret };
  }

  private hasWords(): boolean {
    return this.title.value.trim() !== "" || this.text.value !== "";
  }

  private onTitleKey(event: KeyboardEvent): void {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    this.text.focus();
  }

  /** What opens behind this during the start may take the focus. The next letters are meant for the note all the same. */
  private keepFocus(next: EventTarget | null): void {
    if (this.state === "over" || (next instanceof Node && this.root.contains(next))) return;
    queueMicrotask(() => {
      if (this.state !== "over" && this.state !== "writing") this.focus();
    });
  }

  /** Writes the note as soon as it can be, but not while its title is being typed. */
  private goOn(): void {
    if (this.state === "failed") {
      this.showStatus("The vault could not be opened, so this is not written. Copy it before you reload.");
    } else if (this.state === "starting") {
      this.showStatus(this.hasWords() ? "This note is written as soon as the vault is open." : "");
    }
    const isNamed = this.focused === this.text || this.waiting.size > 0;
    if (this.state === "open" && isNamed && this.hasWords() && !this.isComposing) void this.write();
  }

  private async write(): Promise<void> {
    this.state = "writing";
    this.setReadOnly(true);
    try {
      await this.ports.write(this.typed());
      this.end();
    } catch (error) {
      this.state = "open";
      this.setReadOnly(false);
      this.showStatus(`This note could not be written: ${messageOf(error)} The next letter tries again.`);
      this.focus();
      this.tellWaiting(error);
    }
  }

  /** Letters that come while the note is written are kept for its own editor. Nothing else may come too late. */
  private setReadOnly(isReadOnly: boolean): void {
    for (const field of [this.title, this.text]) field.readOnly = isReadOnly;
  }

  private tellWaiting(failure: unknown): void {
    for (const tell of this.waiting) tell(failure);
    this.waiting.clear();
  }

  private showStatus(text: string): void {
    if (this.status.textContent !== text) this.status.textContent = text;
  }

  private end(): void {
    this.state = "over";
    this.stopFollowing();
    this.root.remove();
    this.onEnd();
    void this.ports.forget().finally(() => this.tellWaiting(null));
  }
}
