/*
 * Builds the bar above a page of ink and brings it in line with one state object. `update` gets
 * the whole state each time and works out from it what is hidden, disabled or named anew, so no
 * press changes the bar by itself. Presses go out through the ports, and the bar waits to be told
 * what came of them. Whether the bookmarks are open comes by its own way, through `showBookmarks`.
 * A reading flag given at construction decides for good whether the reading button takes the place
 * of the buttons for writing and ending.
 */
import { Bookmark } from "lucide";
import { buildElement } from "../../kit/build-element";
import { createButton, createIconButton } from "../../kit/controls";
import type { InkReadingFlag, InkSurfaceMode } from "../contracts/surface";
import type { StatusLine } from "./status-line";

export interface ControlsState {
  readonly mode: InkSurfaceMode;
  readonly editable: boolean;
  readonly hasSheet: boolean;
  readonly isSuspended: boolean;
  readonly status: StatusLine;
  readonly isReading: boolean;
  readonly hasBookmarks: boolean;
  readonly canKeep: boolean;
  readonly canDiscard: boolean;
  readonly canRetry: boolean;
  readonly canLookBack: boolean;
  /** Whether there is anything in the menu. */
  readonly hasMenu: boolean;
}

export interface ControlsPorts {
  readonly reading?: InkReadingFlag | undefined;
  edit(): void;
  done(): void;
  toggleReading(): void;
  toggleBookmarks(): void;
  keep(): void;
  discard(): void;
  retry(): void;
  openHistory(): void;
  openMenu(button: HTMLElement): void;
}

/**
 * In characters, the limit included: a text of 10 is still brief, one of 11 is not.
 */
const BRIEF = 10;

/** The bar above the page: tools while writing, what the surface has to say, and the ways in and out. */
export class SurfaceControls {
  readonly tools = buildElement("div", { class: "ink-surface-tools", hidden: true });
  readonly element: HTMLElement;
  readonly bookmarks = createIconButton({
    label: "Bookmarks",
    icon: Bookmark,
    pressed: false,
    // Handlers read `ports` when pressed, not while the fields are set up, since the constructor's
    // parameter may not be assigned to its field by then.
    onClick: () => this.ports.toggleBookmarks(),
  });
  private readonly status = buildElement("span", { class: "ink-surface-status", role: "status" });
  private readonly keep = createButton({ label: "Keep mine", small: true, onClick: () => this.ports.keep() });
  private readonly discard = createButton({ label: "Discard mine", small: true, onClick: () => this.ports.discard() });
  private readonly retry = createButton({ label: "Try again", small: true, onClick: () => this.ports.retry() });
  private readonly history = createButton({
    label: "Earlier versions",
    small: true,
    onClick: () => this.ports.openHistory(),
  });
  private readonly choices = buildElement(
    "span",
    { class: "ink-surface-choices", hidden: true },
    this.keep,
    this.discard,
    this.retry,
    this.history,
  );
  private readonly edit = createButton({ label: "Write", icon: "edit", small: true, onClick: () => this.ports.edit() });
  private readonly done = createButton({ label: "Done", icon: "check", small: true, onClick: () => this.ports.done() });
  private readonly reading: HTMLButtonElement | null;
  private readonly menu = createIconButton({
    label: "More",
    icon: "more",
    onClick: ({ currentTarget }) => this.ports.openMenu(currentTarget as HTMLElement),
    attributes: { "aria-haspopup": "menu" },
  });

  constructor(private readonly ports: ControlsPorts) {
    const { reading } = ports;
    // Without a flag there is no such button, and `update` takes that null as the sign to offer
    // Write and Done instead.
    this.reading = reading
      ? createIconButton({ label: "Reading mode", icon: "show", pressed: false, onClick: () => ports.toggleReading() })
      : null;
    this.element = buildElement(
      "div",
      { class: "ink-surface-controls" },
      this.tools,
      this.status,
      this.choices,
      buildElement(
        "span",
        { class: "ink-surface-actions" },
        this.edit,
        this.done,
        this.bookmarks,
        this.reading,
        this.menu,
      ),
    );
  }

  update(state: ControlsState): void {
    const { mode, status, isReading } = state;
    const isEditing = mode === "editing";
    this.tools.hidden = !isEditing;
    this.status.classList.toggle("visually-hidden", status.isQuiet === true);
    // The element is a live region and updates come often, so an unchanged text isn't written
    // again: a screen reader could repeat it.
    if (this.status.textContent !== status.text) {
      this.status.textContent = status.text;
      this.status.title = status.text;
    }
    if (status.isSaved) this.status.dataset["state"] = "saved";
    else delete this.status.dataset["state"];
    this.status.toggleAttribute("data-wrap", state.isSuspended);
    // Whether it is saving or saved can be left out where there is little room.
    this.status.toggleAttribute("data-brief", status.text.length <= BRIEF);

    this.keep.hidden = !state.canKeep;
    this.discard.hidden = !state.canDiscard;
    this.retry.hidden = !state.canRetry;
    this.history.hidden = !state.canLookBack;
    // Earlier versions doesn't open the group by itself: with only `canLookBack` true, its button
    // is unhidden but its parent stays hidden.
    this.choices.hidden = !state.canKeep && !state.canDiscard && !state.canRetry;
    this.element.classList.toggle("ink-surface-controls--asking", !this.choices.hidden);

    // Where reading mode can be switched, writing begins and ends with it.
    this.edit.hidden = !state.editable || mode !== "preview" || this.reading !== null;
    this.edit.disabled = !state.hasSheet;
    this.done.hidden = !isEditing || this.reading !== null;
    // While writing, the button is there even for a page that has no bookmarks yet.
    this.bookmarks.hidden = !state.hasBookmarks && !isEditing;
    this.menu.hidden = !state.hasMenu;
    if (this.reading) {
      this.reading.setAttribute("aria-pressed", String(isReading));
      name(this.reading, isReading ? "Turn off reading mode" : "Reading mode");
      // While writing it stays usable even without a sheet, or the bar would offer no way out, as
      // Done is hidden wherever this button exists.
      this.reading.disabled = mode === "loading" || (!state.hasSheet && !isEditing);
    }
    this.element.hidden = this.isEmpty(status);
  }

  /** Without anything to press or to read, the bar is only in the way. */
  private isEmpty(status: StatusLine): boolean {
    const buttons = [...this.element.querySelectorAll("button")];
    return status.isQuiet === true && buttons.every((button) => button.closest("[hidden]") !== null);
  }

  showBookmarks(isOpen: boolean): void {
    this.bookmarks.setAttribute("aria-pressed", String(isOpen));
    name(this.bookmarks, isOpen ? "Close bookmarks" : "Bookmarks");
  }
}

/**
 * Label and tooltip change together, so that what is read aloud and what is shown stay the same.
 */
function name(button: HTMLElement, label: string): void {
  button.setAttribute("aria-label", label);
  button.dataset["tooltip"] = label;
}
