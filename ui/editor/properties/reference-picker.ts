/*
 * Shows the value of a reference or image property and opens a popup in which another one is
 * chosen. `ReferencePicker` owns the held values and turns a chosen candidate into the text to
 * store. `PickerPopup` owns the filter, the loaded candidates and the selection, and reports back
 * through the callbacks in `PopupOptions`. It loads once; after that `search` narrows the
 * candidates, `select` picks a row and `draw` builds those in view. A single choice closes the
 * popup, while a list keeps it open and passes the new values in through `setPresent`.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { MOST_IN_DIALOG } from "../../kit/dialog-room";
import { createIcon } from "../../kit/icons";
import { keepTyping } from "../../kit/keep-typing";
import { showToast } from "../../kit/toast";
import { writtenReferences } from "../../note/properties/references";
import { foldText } from "../../search/fold-text";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { HoverWikilink } from "./contracts";
import { type Dropdown, openDropdown } from "./dropdown";
import {
  filterReferenceCandidates,
  imageReferenceValue,
  loadImageCandidates,
  loadReferenceCandidates,
  presentCandidate,
  type ReferenceCandidate,
  referenceValue,
  sharedTitles,
} from "./reference-candidates";
import { createImageReferenceDisplay, createReferenceDisplay, type ReferenceDisplay } from "./reference-display";
import { followFirstLink, isFollowKey, isLetterKey } from "./value-interactions";
import "./reference-picker.css";

export interface ReferencePickerOptions {
  readonly vault: VaultDataLayer | null;
  /** Of a list, several can be chosen. */
  readonly value?: unknown;
  /** Finds the notes to choose from. */
  readonly query?: string;
  readonly kind?: "reference" | "image";
  readonly onChange?: (value: string) => void;
  /** Takes the place of `onChange` where the value is a list: each choice adds a note or takes one away. */
  readonly onChangeList?: (values: readonly string[]) => void;
  readonly onHoverWikilink?: HoverWikilink;
  readonly autoOpen?: boolean;
  readonly ariaLabel?: string;
  /**
   * Decides whether `close` without an argument, or an upload without a result, counts as
   * cancelled. Dismissing the popup does so regardless.
   */
  readonly cancelOnDismiss?: boolean;
  readonly onCancel?: () => void;
  /** Lets a new picture be stored. The answer is the value to choose. */
  readonly onUpload?: (file: File) => Promise<string | null | undefined>;
  /** Every choice shows its folder. */
  readonly showPaths?: boolean;
  readonly loadCandidates?: (options: { readonly signal: AbortSignal }) => Promise<readonly ReferenceCandidate[]>;
}

const IMAGE_TYPES = "image/png,image/jpeg,image/gif,image/webp,image/bmp,image/avif,image/svg+xml";
/** Heights of a row in pixels, which the style sheet takes from here. */
const ROW_HEIGHT = 32;
const STACKED_ROW_HEIGHT = 48;
/** Rows drawn beyond what can be seen, so that scrolling shows no gaps. */
const SPARE_ROWS = 6;
/** What the filter and the buttons take of the popover. */
const FRAME_HEIGHT = 100;
const MIN_LIST_HEIGHT = 48;

/** Shows the note or picture of a property, and lets another one be chosen. */
export class ReferencePicker {
  readonly el: HTMLElement;
  /** As the property holds them. Only a list has more than one. */
  private held: readonly string[];
  private display: ReferenceDisplay | null = null;
  private readonly valueArea = buildElement("span", { class: "reference-picker__value" });
  private popup: PickerPopup | null = null;
  /**
   * Keeps a queued automatic opening from showing a popup for a picker that is gone, and tells a
   * finished upload that its field has closed.
   */
  private isDestroyed = false;
  private readonly isImage: boolean;
  private readonly isList: boolean;
  private readonly label: string;

  constructor(private readonly options: ReferencePickerOptions) {
    const { value } = options;
    this.isImage = options.kind === "image";
    // Settled here for good. An array without `onChangeList` is not treated as a list and, not
    // being a string either, is held as nothing.
    this.isList = Array.isArray(value) && options.onChangeList !== undefined;
    this.held = this.isList ? writtenReferences(value) : typeof value === "string" && value !== "" ? [value] : [];
    this.label = options.ariaLabel ?? "Reference";
    this.el = buildElement(
      "div",
      {
        class: "reference-picker",
        role: "combobox",
        "aria-haspopup": "listbox",
        "aria-expanded": "false",
        "aria-label": this.label,
        tabindex: "0",
        "aria-keyshortcuts": "Control+Enter",
        onMousedown: (event) => this.press(event),
        onKeydown: (event) => this.takeKey(event),
      },
      this.valueArea,
      buildElement("span", { class: "reference-picker__chevron" }, createIcon("chevron-down", 14)),
    );
    this.show();
    // Runs once the current code is done, so the caller can first put the field into the document,
    // against which the popup is placed.
    if (options.autoOpen) queueMicrotask(() => this.open());
  }

  /**
   * A list of "a" and "b" gives "a; b", and nothing held gives an empty text.
   */
  getValue(): string {
    return this.held.join("; ");
  }

  open(): void {
    if (this.popup || this.isDestroyed) return;
    const { options, isImage } = this;
    // `loadCandidates` and `query` count for notes only. Pictures come from the vault, and their
    // loading takes no signal, so the popup has to ignore a late result itself.
    const load = isImage
      ? () => loadImageCandidates(options.vault)
      : (options.loadCandidates ??
        (({ signal }) => loadReferenceCandidates(options.vault, options.query ?? "", { signal })));
    this.popup = new PickerPopup({
      field: this.el,
      label: this.label,
      vault: options.vault,
      showPaths: options.showPaths ?? false,
      clearLabel: isImage ? "Clear image" : this.isList ? "Clear references" : "Clear reference",
      present: this.present(),
      isList: this.isList,
      load,
      // The full list matters for pictures, whose stored name depends on their namesakes in it.
      onChoose: (candidate, all) => {
        if (this.isList) this.toggle(candidate);
        else
          this.choose(
            isImage ? imageReferenceValue(candidate, all) : referenceValue(options.vault, candidate, this.held),
          );
      },
      // Choosing what is held already gives back the same text. One made anew from the candidate
      // might be written differently.
      onKeep: () => this.choose(this.getValue()),
      onClear: () => (this.isList ? this.chooseList([]) : this.choose("")),
      // After Escape the focus returns to the field. After a press it is left alone, as the user
      // has gone elsewhere.
      onDismiss: (how) => {
        this.close(true);
        if (how === "escape") this.el.focus();
      },
      onUpload: isImage && options.onUpload ? (file) => void this.upload(file) : undefined,
    });
    this.el.setAttribute("aria-expanded", "true");
    this.el.setAttribute("aria-controls", this.popup.listId);
  }

  close(cancel = this.options.cancelOnDismiss ?? false): void {
    const { popup } = this;
    if (!popup) return;
    // Cleared before the popup is destroyed, so that a `close` set off by this finds nothing left
    // to do.
    this.popup = null;
    popup.destroy();
    this.el.setAttribute("aria-expanded", "false");
    this.el.removeAttribute("aria-controls");
    if (cancel) this.options.onCancel?.();
  }

  /**
   * Closes without `onCancel`, whatever `cancelOnDismiss` says. The element stays where it is, for
   * the owner to remove.
   */
  destroy(): void {
    this.isDestroyed = true;
    this.close(false);
    this.display?.destroy();
  }

  private show(): void {
    const { held, isImage } = this;
    const { vault, onHoverWikilink } = this.options;
    // The old display has interactions installed on it, which end only with its `destroy`.
    this.display?.destroy();
    this.display = null;
    if (held.length === 0) {
      const text = isImage ? "Select image…" : "Select file…";
      this.valueArea.replaceChildren(buildElement("span", { class: "reference-picker__empty", text }));
      return;
    }
    this.display = isImage
      ? createImageReferenceDisplay({ vault, value: held[0] })
      : createReferenceDisplay({ vault, value: held, onHoverWikilink });
    this.valueArea.replaceChildren(this.display.el);
  }

  private present(): readonly ReferenceCandidate[] {
    return this.held.map((value) => presentCandidate(this.options.vault, value, this.isImage));
  }

  private toggle(candidate: ReferenceCandidate): void {
    // Compares ids rather than stored texts, since the same note can be held as an id or as a
    // link. `present` keeps the order of `held`, so the index fits both: with "a" and "b" held,
    // toggling "b" finds 1 and leaves "a". `toSpliced` makes a new array and leaves the held one
    // unchanged.
    const at = this.present().findIndex(({ id }) => id === candidate.id);
    const { held } = this;
    this.chooseList(at < 0 ? [...held, referenceValue(this.options.vault, candidate, held)] : held.toSpliced(at, 1));
  }

  /** The list of notes stays open for the next one. */
  private chooseList(values: readonly string[]): void {
    // Has to come first, as `show` and `present` both read it. The owner is told last, when field
    // and popup already agree.
    this.held = values;
    this.show();
    this.popup?.setPresent(this.present());
    this.options.onChangeList?.(values);
  }

  private choose(value: string): void {
    this.held = value === "" ? [] : [value];
    this.show();
    // A choice is no cancel, so `onCancel` is not called even with `cancelOnDismiss`.
    this.close(false);
    this.options.onChange?.(value);
    // `onChange` may have taken the field out of the document; the focus is then left alone.
    if (this.el.isConnected) this.el.focus();
  }

  private async upload(file: File): Promise<void> {
    // The popup closes at once but without a cancel, because the outcome is known only when the
    // upload has ended.
    this.close(false);
    let value: string | null | undefined;
    try {
      value = await this.options.onUpload?.(file);
    } catch (error) {
      showToast({ message: `“${file.name}” could not be stored. ${messageOf(error)}` });
    }
    // An upload isn't stopped when the picker is destroyed. A picture stored by then is announced
    // instead of chosen.
    if (this.isDestroyed) {
      const message = `“${file.name}” was stored in the vault, but its field closed before that. Choose it there to show it.`;
      if (value) showToast({ message });
      return;
    }
    // After an error `value` is still undefined, so a failed upload ends like one that answered
    // with nothing.
    if (value) this.choose(value);
    else if (this.options.cancelOnDismiss) this.options.onCancel?.();
  }

  private press(event: MouseEvent): void {
    // Links and task toggles in the value have their own use for a press.
    const isLink = (event.target as Element).closest(".md-wikilink, .task-link-toggle") !== null;
    if (event.button !== 0 || isLink) return;
    // Otherwise the browser would move the focus to the field and away from the filter that `open`
    // has just focused.
    event.preventDefault();
    if (this.popup) this.close(true);
    else this.open();
  }

  private takeKey(event: KeyboardEvent): void {
    // Only keys pressed on the field itself count, and none while the popup is open.
    if (event.target !== this.el || this.popup) return;
    // The key's default is not prevented: the filter has the focus by then, so the letter is typed
    // into it.
    if (isLetterKey(event)) this.open();
    if (!["Enter", " ", "ArrowDown"].includes(event.key)) return;
    event.preventDefault();
    if (!isFollowKey(event)) this.open();
    else followFirstLink(this.valueArea);
  }
}

interface PopupOptions {
  readonly field: HTMLElement;
  readonly vault: VaultDataLayer | null;
  readonly label: string;
  readonly showPaths: boolean;
  readonly clearLabel: string;
  /** Always among the choices, and selected. */
  readonly present: readonly ReferenceCandidate[];
  /** Several can be chosen, and are marked. */
  readonly isList: boolean;
  readonly load: (options: { readonly signal: AbortSignal }) => Promise<readonly ReferenceCandidate[]>;
  /**
   * `all` holds every candidate the popup knows, not just those that the filter lets through.
   */
  readonly onChoose: (candidate: ReferenceCandidate, all: readonly ReferenceCandidate[]) => void;
  readonly onKeep: () => void;
  readonly onClear: () => void;
  readonly onDismiss: (how: "press" | "escape") => void;
  readonly onUpload: ((file: File) => void) | undefined;
}

/** The filter with its list. Of many thousand candidates only those in view are drawn. */
class PickerPopup {
  readonly listId = uniqueElementId("reference-list");
  private readonly filter: HTMLInputElement;
  private readonly list: HTMLElement;
  private readonly rows = buildElement("div", { class: "reference-picker__rows", role: "presentation" });
  private readonly status = buildElement("div", { role: "status" });
  private readonly dropdown: Dropdown;
  /**
   * Aborted by `destroy`. Its signal also tells a load that ends later that the popup is gone.
   */
  private readonly loading = new AbortController();
  private readonly rowHeight: number;
  private all: readonly ReferenceCandidate[] = [];
  /**
   * What the filter leaves of `all`. `selected` is an index into this list, so each new search has
   * to set it again.
   */
  private found: readonly ReferenceCandidate[] = [];
  /**
   * Folded titles that more than one loaded candidate has. `pathOf` shows a folder for these.
   */
  private shared: ReadonlySet<string> = new Set();
  private state: "loading" | "loaded" | "failed" = "loading";
  /** A key that goes through the candidates came before they did. It waits for them, and what is typed after it, too. */
  private handOverTyping: ReturnType<typeof keepTyping> | undefined;
  private selected = 0;
  /** Somebody has gone to a choice of several. Without that, Enter ends the list as it is. */
  private isSeeking = false;
  private present: readonly ReferenceCandidate[];
  private readonly clear: HTMLButtonElement;
  private listHeight = MIN_LIST_HEIGHT;

  constructor(private readonly options: PopupOptions) {
    const { field, label, showPaths, onUpload, isList } = options;
    this.present = options.present;
    this.rowHeight = showPaths ? STACKED_ROW_HEIGHT : ROW_HEIGHT;
    this.filter = buildElement("input", {
      type: "text",
      class: "reference-picker__filter kit-input",
      placeholder: "Filter files…",
      role: "searchbox",
      "aria-label": `Filter ${label}`,
      "aria-controls": this.listId,
      autocomplete: "off",
      spellcheck: "false",
      onInput: () => {
        this.isSeeking = true;
        this.endWait(false);
        // While the candidates load, input changes only the filter's text. `load` then searches
        // with whatever stands there.
        if (this.state === "loaded") this.search();
      },
      onKeydown: (event) => this.takeKey(event),
    });
    this.list = buildElement(
      "div",
      {
        class: "reference-picker__list",
        role: "listbox",
        tabindex: "-1",
        id: this.listId,
        "aria-label": label,
        "aria-multiselectable": isList ? "true" : undefined,
      },
      this.rows,
    );
    // Only the rows near the view exist, so scrolling has to build the next ones.
    this.list.addEventListener("scroll", () => this.draw(), { passive: true });
    this.list.addEventListener("mousedown", (event) => this.press(event));
    this.clear = buildElement("button", {
      type: "button",
      class: "reference-picker__clear kit-button kit-button--quiet kit-button--small",
      disabled: this.present.length === 0,
      text: options.clearLabel,
      onClick: options.onClear,
    });
    const element = buildElement(
      "div",
      { class: "kit-raised reference-picker__popover" },
      this.filter,
      this.status,
      this.list,
      buildElement("div", { class: "reference-picker__footer" }, this.clear, onUpload && createUploadButton(onUpload)),
    );
    element.style.setProperty("--reference-picker-row", `${this.rowHeight}px`);
    this.dropdown = openDropdown({
      field,
      element,
      minWidth: 288,
      minHeight: 96,
      height: MOST_IN_DIALOG,
      onDismiss: options.onDismiss,
      // With 300 pixels of room the list gets 200. With 120 it gets the minimum of 48 instead of
      // 20. `draw` uses nothing of `dropdown`, which is not assigned yet if the placing happens
      // within `openDropdown`.
      onPlace: (maxHeight) => {
        this.listHeight = Math.max(MIN_LIST_HEIGHT, maxHeight - FRAME_HEIGHT);
        element.style.setProperty("--reference-picker-list-max-height", `${this.listHeight}px`);
        this.draw();
      },
    });
    this.filter.focus();
    void this.load();
  }

  /** Shows what is chosen now, and waits for the next choice. */
  setPresent(present: readonly ReferenceCandidate[]): void {
    this.present = present;
    // Enter closes a list again after each choice, until somebody types or uses the arrows.
    this.isSeeking = false;
    this.clear.disabled = present.length === 0;
    // Setting the value from code fires no input event, so the search is run here. With an empty
    // filter `found` stays as it is, and so do selection and scroll position; only the marks are
    // drawn anew.
    if (this.filter.value !== "") {
      this.filter.value = "";
      this.search();
    } else this.draw();
    this.filter.focus();
  }

  destroy(): void {
    this.loading.abort();
    this.endWait(false);
    this.dropdown.close();
  }

  private async load(): Promise<void> {
    const { signal } = this.loading;
    this.tell("loading", "Loading files…");
    try {
      const all = await this.options.load({ signal });
      // The popup has been destroyed meanwhile, so a late result must not touch it.
      if (signal.aborted) return;
      this.state = "loaded";
      // The list may be that of a search which doesn't find it.
      const known = new Set(all.map(({ id }) => id));
      const others = this.present.filter(({ id }) => !known.has(id));
      // Held candidates that the load did not bring go to the front: x held and a, b loaded give
      // x, a, b. One that was loaded keeps its place.
      this.all = others.length > 0 ? [...others, ...all] : all;
      this.shared = sharedTitles(all);
      // Rows and selection have to be there before the kept key is handed over. `state` is set by
      // now too, or `takeKey` would make the key wait again.
      this.search();
      this.endWait(true);
    } catch {
      if (signal.aborted) return;
      // From here on input starts no search that would replace the message, and with `found` empty
      // Enter chooses nothing.
      this.state = "failed";
      this.tell("error", "Could not load files");
      this.endWait(false);
    }
  }

  private endWait(hasCome: boolean): void {
    const { handOverTyping } = this;
    // Cleared before the call, so that a key handed over by it meets no wait in progress.
    this.handOverTyping = undefined;
    handOverTyping?.(hasCome);
  }

  private tell(status: string, text: string): void {
    this.status.className = text ? `reference-picker__status reference-picker__status--${status}` : "";
    this.status.textContent = text;
  }

  private search(): void {
    const { value } = this.filter;
    this.found = filterReferenceCandidates(this.all, value);
    this.list.scrollTop = 0;
    // Gives the scroll bar its full range although few rows exist: 1000 rows of 32 pixels make
    // 32000.
    this.rows.style.height = `${this.found.length * this.rowHeight}px`;
    if (this.found.length === 0) this.tell("empty", "No matching files");
    else this.tell("", "");
    // An empty filter starts at the first held candidate. If none is found, the -1 becomes 0
    // below. Once something is typed, the first and best match is selected.
    const present = value === "" ? this.found.findIndex(({ id }) => this.isPresent(id)) : 0;
    this.select(Math.max(0, present));
  }

  private draw(): void {
    const { found, rowHeight, selected } = this;
    // Scrolled to 640, with rows of 32 pixels and a list height of 320, the view covers rows 20 to
    // 29. With the spare rows, `first` is 14 and `last` is 36, which is itself no longer drawn.
    const first = Math.max(0, Math.floor(this.list.scrollTop / rowHeight) - SPARE_ROWS);
    const last = Math.min(found.length, Math.ceil((this.list.scrollTop + this.listHeight) / rowHeight) + SPARE_ROWS);
    this.rows.replaceChildren(
      ...found.slice(first, last).map((candidate, offset) => this.buildOption(candidate, first + offset)),
    );
    // The focus stays in the filter, so a screen reader learns of the selected row through this
    // id.
    if (found[selected]) this.filter.setAttribute("aria-activedescendant", `${this.listId}-option-${selected}`);
    else this.filter.removeAttribute("aria-activedescendant");
  }

  private isPresent(id: string): boolean {
    return this.present.some((candidate) => candidate.id === id);
  }

  private buildOption(candidate: ReferenceCandidate, index: number): HTMLElement {
    const isSelected = index === this.selected;
    const { isList } = this.options;
    const isChosen = isList && this.isPresent(candidate.id);
    const path = this.pathOf(candidate);
    // Size and position are stated for the whole of `found`, as only part of it is in the
    // document. In a list `aria-selected` means chosen, otherwise it follows the highlighted row.
    const option = buildElement(
      "div",
      {
        id: `${this.listId}-option-${index}`,
        class: [
          "reference-picker__option",
          this.options.showPaths && "reference-picker__option--stacked",
          isSelected && "is-selected",
        ]
          .filter(Boolean)
          .join(" "),
        role: "option",
        "aria-selected": String(isList ? isChosen : isSelected),
        "aria-setsize": this.found.length,
        "aria-posinset": index + 1,
        "data-index": index,
      },
      isList && buildElement("span", { class: "reference-picker__option-mark" }, isChosen && createIcon("check", 14)),
      buildElement("span", { class: "reference-picker__option-title", text: candidate.title }),
      path && buildElement("span", { class: "reference-picker__option-path", title: path.tooltip, text: path.text }),
    );
    // The place follows from the index alone, so row 20 of 32 pixels lies at 640 whichever rows
    // are drawn.
    option.style.top = `${index * this.rowHeight}px`;
    return option;
  }

  /** Where the candidate lies, if that is asked for or tells it from another one. */
  private pathOf({ id, title, subdir, filename }: ReferenceCandidate): { text: string; tooltip: string } | null {
    const { showPaths, vault } = this.options;
    // `shared` holds folded titles, so the title has to be folded in the same way to be found
    // there.
    if (!showPaths && !this.shared.has(foldText(title))) return null;
    const place = vault?.shownPlaceOf(id, subdir) ?? subdir;
    // A place "a/b" reads "a › b", with the plain path as its tooltip. Without a place nothing is
    // shown.
    if (showPaths) return place ? { text: place.split("/").join(" › "), tooltip: place } : null;
    // A namesake without a folder shows its file name, since it still has to be told from the
    // others.
    const text = place || filename;
    return { text, tooltip: text };
  }

  private press(event: MouseEvent): void {
    // One listener serves all rows, which `draw` keeps replacing. A press beside them finds no
    // option and is left alone.
    const option = (event.target as Element).closest<HTMLElement>("[data-index]");
    if (!option || event.button !== 0) return;
    // Keeps the focus in the filter, so that typing can go on after a choice in a list.
    event.preventDefault();
    this.choose(Number(option.dataset.index));
  }

  private choose(index: number): void {
    const candidate = this.found[index];
    if (!candidate) return;
    // In a list a held candidate goes to `onChoose` as well, which takes it away again.
    if (!this.options.isList && this.isPresent(candidate.id)) this.options.onKeep();
    else this.options.onChoose(candidate, this.all);
  }

  private takeKey(event: KeyboardEvent): void {
    // While an input method composes text, Enter and the arrows belong to it.
    if (event.isComposing) return;
    // At least 1, because a remainder by 0 would put NaN into `selected`. With 3 rows, ArrowDown
    // leads from 2 to 0 and ArrowUp from 0 to 2.
    const count = Math.max(1, this.found.length);
    const isTab = event.key === "Tab" && !event.shiftKey;
    // Tab chooses where a single value is held. In a list it closes the popup, and Shift+Tab keeps
    // its usual effect in both.
    const isChoice = event.key === "Enter" || (isTab && !this.options.isList);
    const isArrow = event.key === "ArrowDown" || event.key === "ArrowUp";
    this.isSeeking ||= isArrow;
    // Whoever has chosen several goes on from here.
    if (this.options.isList && (isTab || (isChoice && !this.isSeeking))) this.options.onDismiss("escape");
    else if (this.state === "loading" && (isChoice || isArrow)) {
      // Only the first such key starts a wait; later ones find it already there.
      this.handOverTyping ??= keepTyping({ first: event });
    } else if (event.key === "ArrowDown") this.select((this.selected + 1) % count);
    else if (event.key === "ArrowUp") this.select((this.selected - 1 + count) % count);
    else if (isChoice && this.found[this.selected]) this.choose(this.selected);
    else return;
    // Reached only by keys that were used above. Others have returned and act on the filter as
    // usual.
    event.preventDefault();
  }

  private select(index: number): void {
    this.selected = index;
    // Scrolls no further than the row needs. In a view of 320 pixels at the top, row 10 of 32
    // pixels ends at 352, so the list scrolls to 32. Going back to row 0 sets it to 0.
    const top = index * this.rowHeight;
    if (top < this.list.scrollTop) this.list.scrollTop = top;
    else if (top + this.rowHeight > this.list.scrollTop + this.list.clientHeight) {
      this.list.scrollTop = top + this.rowHeight - this.list.clientHeight;
    }
    // Needed besides the scroll listener, since the selection often moves without any scrolling.
    this.draw();
  }
}

function createUploadButton(onUpload: (file: File) => void): HTMLElement[] {
  const input = buildElement("input", {
    type: "file",
    accept: IMAGE_TYPES,
    hidden: true,
    onChange: () => {
      const file = input.files?.[0];
      // Emptied so that picking the same file again counts as a change. The file is read before
      // that, because this clears `files` too.
      input.value = "";
      if (file) onUpload(file);
    },
  });
  const button = buildElement("button", {
    type: "button",
    class: "reference-picker__upload kit-button kit-button--quiet kit-button--small",
    text: "Upload image…",
    // Opens the file dialog of the hidden input, which therefore has to be in the document along
    // with the button.
    onClick: () => input.click(),
  });
  return [button, input];
}
