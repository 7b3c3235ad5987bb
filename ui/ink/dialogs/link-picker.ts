/*
 * Shows a modal dialog in which a person picks a link target, and settles one promise with the
 * choice or with null. show() redraws the whole list from the field's text, the loaded notes and
 * the ink note being looked into, so whatever changes that state calls it afterwards. The list is
 * drawn once before the notes arrive and again when they have. Choosing an ink note that has
 * bookmarks leads to a second list inside the same dialog; other choices go to answer(), which
 * closes the shell and resolves.
 */
import { messageOf } from "../../../shared/error-message";
import { inkBookmarkItems } from "../../editor/kit/autocomplete/fragment-items";
import { getWikilinkCandidates } from "../../editor/kit/autocomplete/wikilink-candidates";
import { type LinkRowOptions, renderLinkRow, renderWikilinkItem } from "../../editor/kit/autocomplete/wikilink-rows";
import { filterWikilinkItems } from "../../editor/kit/autocomplete/wikilink-search";
import type { LinkCandidate } from "../../editor/kit/contracts/link-policy";
import { createButton } from "../../kit/controls";
import { keepTyping } from "../../kit/keep-typing";
import { buildElement, createModalShell } from "../../kit/modal-shell";
import type { InkLinkTarget } from "../../records/ink/types";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isNoteId } from "../../vault/index/path-rules";
import {
  addressTitle,
  inkLinkCandidates,
  isSameTarget,
  type NamedBookmark,
  type PickedInkLink,
  readWebAddress,
} from "./link-targets";
import "./dialogs.css";

/** What the editor's link menu knows of notes, so that both list the same. */
export interface WikilinkMenuKit {
  getWikilinkCandidates(request: {
    readonly vault: VaultDataLayer | null;
    readonly sourceNoteId?: string | null;
  }): Promise<readonly LinkCandidate[]>;
  /**
   * Called with a trimmed, non-empty query only; without a query the picker lists the notes in its
   * own title order.
   */
  filterWikilinkItems(candidates: readonly LinkCandidate[], query: string): readonly LinkCandidate[];
  renderWikilinkItem(candidate: LinkCandidate, options: LinkRowOptions): HTMLElement;
}

export interface InkLinkPickerOptions {
  /** The vault whose notes are offered. */
  readonly vault: VaultDataLayer | null;
  /**
   * The link being changed. The row with the same target is marked as the current link, and a web
   * address is also put into the field.
   */
  readonly current?: InkLinkTarget | null;
  /** Of the sheet whose handwriting is linked. */
  readonly bookmarks?: readonly NamedBookmark[];
  /**
   * This note is left out of the list, so handwriting isn't offered a link to the note it stands
   * in.
   */
  readonly sourceNoteId?: string | null;
  readonly menu?: WikilinkMenuKit;
  /** The bookmarks of another ink note. */
  readonly bookmarksOf?: (noteId: string) => Promise<readonly NamedBookmark[]>;
  /** The id by which a link names a note. A file without one gets it. */
  readonly ensureId?: (noteId: string) => Promise<string>;
}

/** Asks what handwriting shall lead to: a note, a bookmark or a web address. Null when the person cancels. */
export function showInkLinkPicker(options: InkLinkPickerOptions): Promise<PickedInkLink | null> {
  // The promise is settled through answer(). A failure to load notes is shown in the dialog and
  // doesn't reject it.
  return new Promise((resolve) => new LinkPicker(options, resolve));
}

/**
 * Caps the notes, and the bookmarks of the sheet while there is a query. The bookmarks inside a
 * chosen ink note aren't capped.
 */
const SHOWN = 50;
/**
 * With an empty field each bookmark of the sheet matches, so only a few are listed above the
 * notes.
 */
const SHOWN_UNASKED = 6;
const EDITOR_MENU: WikilinkMenuKit = { getWikilinkCandidates, filterWikilinkItems, renderWikilinkItem };

interface Row {
  readonly element: HTMLElement;
  /** Of a note. */
  readonly title?: string;
  /**
   * show() takes this function off the row and hands it to addEventListener, so it must not depend
   * on "this". The rows built here use arrow functions.
   */
  choose(): void;
}

/**
 * Headings are drawn among the rows but never enter the rows array, so the arrow keys step over
 * them.
 */
type Entry = Row | { readonly heading: string };

class LinkPicker {
  private readonly shell = createModalShell({ testIdPrefix: "ink-link-picker", onCancel: () => this.answer(null) });
  private readonly back = createButton({
    label: "‹ Notes",
    kind: "quiet",
    small: true,
    onClick: () => this.leaveNote(),
  });
  private readonly field = buildElement("input", {
    type: "search",
    class: "kit-input ink-link-picker-search",
    autocomplete: "off",
    spellcheck: "false",
  });
  private readonly paste = createButton({ label: "Paste", onClick: () => void this.pasteAddress() });
  private readonly list = buildElement("div", {
    class: "cm-wikilink-menu",
    role: "listbox",
    tabindex: "-1",
    "aria-label": "Link targets",
  });
  private readonly status = buildElement("p", { class: "ink-link-picker-status", role: "status" });
  private readonly menu: WikilinkMenuKit;
  /**
   * The choosable rows in the order they are drawn. The selected field is an index into this
   * array.
   */
  private rows: readonly Row[] = [];
  private selected = 0;
  /** Null until they are loaded. */
  private notes: readonly LinkCandidate[] | null = null;
  /**
   * Once set, it replaces the texts for an empty list, so that a failed load isn't taken for a
   * vault without notes.
   */
  private failure: string | null = null;
  /**
   * Set when Enter is pressed before there is anything to choose; loadNotes() calls it when
   * loading ends, telling it whether the dialog is still open.
   */
  private handOverTyping: ReturnType<typeof keepTyping> | null = null;
  /** The ink note whose bookmarks are listed. */
  private note: { readonly candidate: LinkCandidate; readonly bookmarks: readonly NamedBookmark[] } | null = null;

  constructor(
    private readonly options: InkLinkPickerOptions,
    private readonly resolve: (picked: PickedInkLink | null) => void,
  ) {
    const { current } = options;
    this.menu = options.menu ?? EDITOR_MENU;
    this.back.classList.add("ink-link-picker-back");
    this.paste.classList.add("ink-link-picker-paste");
    // Browsers leave out the clipboard API in insecure contexts, and some have no readText; the
    // button is hidden then.
    this.paste.hidden = typeof navigator.clipboard?.readText !== "function";
    const { card, body, footer } = this.shell;
    card.classList.add("ink-link-picker-card");
    footer.hidden = true;
    body.append(
      this.back,
      buildElement("div", { class: "ink-link-picker-row" }, this.field, this.paste),
      buildElement("div", { class: "quimbel-wikilink-list" }, this.list),
      this.status,
    );
    // Has to come before the first show(), which reads the field, and before select() below, which
    // marks the address so that typing replaces it.
    if (current?.kind === "url") this.field.value = current.url;
    this.field.addEventListener("input", () => this.show());
    this.field.addEventListener("keydown", (event) => this.handleKey(event));
    // Draws the list before the notes are requested, so an address or a bookmark can be chosen
    // while they load.
    this.show();
    this.field.focus();
    this.field.select();
    void this.loadNotes();
  }

  private answer(picked: PickedInkLink | null): void {
    this.shell.close();
    this.resolve(picked);
  }

  /**
   * Success and failure both leave notes non-null, which is what ends the loading text. An error
   * becomes a line in the dialog.
   */
  private async loadNotes(): Promise<void> {
    const { vault, sourceNoteId = null } = this.options;
    try {
      const candidates = await this.menu.getWikilinkCandidates({ vault, sourceNoteId });
      // Numbers compare by value, so "Page 2" comes before "Page 10"; case and accents don't
      // count.
      const titles = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
      const listed = inkLinkCandidates(candidates, { sourceNoteId });
      this.notes = [...listed].sort((a, b) => titles.compare(a.title, b.title));
    } catch (error) {
      this.notes = [];
      this.failure = `Notes could not be loaded: ${messageOf(error)}`;
    }
    if (!this.shell.isClosed()) this.show();
    // Comes after show(), because the held Enter needs rows to act on.
    this.handOverTyping?.(!this.shell.isClosed());
  }

  private show(): void {
    const { note, options, field } = this;
    const query = field.value.trim();
    this.shell.titleEl.textContent = note
      ? `Link to “${note.candidate.title || "Untitled"}”`
      : options.current
        ? "Change link"
        : "Link";
    field.placeholder = note ? "Filter bookmarks…" : "Search notes or paste a web address…";
    field.setAttribute("aria-label", field.placeholder.replace("…", ""));
    this.back.hidden = !note;
    const entries = note ? this.bookmarkEntries(note, query) : this.mainEntries(query);
    this.rows = entries.filter((entry): entry is Row => "element" in entry);
    this.list.replaceChildren(
      ...entries.map((entry) =>
        "element" in entry
          ? entry.element
          : buildElement("div", { class: "ink-link-picker-section", role: "presentation", text: entry.heading }),
      ),
    );
    // The elements are new on each redraw, so listeners don't pile up. Pointing at a row selects
    // it, which keeps Enter and the pointer on the same row.
    this.rows.forEach(({ element, choose }, at) => {
      element.setAttribute("role", "option");
      element.tabIndex = -1;
      element.addEventListener("pointermove", () => this.select(at));
      element.addEventListener("click", choose);
    });
    // "Node.js" may be the name of a note, for all that it looks like a site.
    const isWrittenOut = /^(?:https?:|www\.)/i.test(query);
    const isNamed = ({ title }: Row) => title?.toLowerCase() === query.toLowerCase();
    // Row 0 is the web address when there is one. For the query "Node.js" with rows address,
    // bookmark and a note titled "node.js", findIndex gives 2 and the note is selected. Without
    // such a note it gives -1, which Math.max turns into 0. Bookmark rows carry no title and so
    // can't match.
    this.select(readWebAddress(query) && !isWrittenOut ? Math.max(0, this.rows.findIndex(isNamed)) : 0);
    this.say(this.rows.length > 0 ? "" : this.emptyText(query));
  }

  private emptyText(query: string): string {
    if (!this.note && !this.notes) return "Loading notes…";
    return this.failure ?? (query ? "No matching notes" : "No notes to link to");
  }

  private say(text: string): void {
    this.status.textContent = text;
    this.status.hidden = text === "";
  }

  /**
   * Builds the first list: the address, then the sheet's bookmarks, then notes. Notes that aren't
   * loaded yet count as none.
   */
  private mainEntries(query: string): readonly Entry[] {
    const { bookmarks = [] } = this.options;
    const address = readWebAddress(query);
    const rows: Entry[] = [];
    if (address) {
      const title = addressTitle(address);
      rows.push(this.row({ target: { kind: "url", url: address }, title }, "Web address", address));
    }
    const marks = matching(bookmarks, query)
      .slice(0, query ? SHOWN : SHOWN_UNASKED)
      .map(({ id, name }) => this.row({ target: { kind: "bookmark", id }, title: name }, "Bookmark"));
    if (marks.length > 0) rows.push({ heading: "Bookmarks in this note" }, ...marks);
    const notes = this.notes ?? [];
    // Cut after filtering, so a match that stands beyond the first 50 notes is still found.
    const found = (query ? this.menu.filterWikilinkItems(notes, query) : notes).slice(0, SHOWN);
    // The heading is needed only to set the notes off from rows above them.
    if (found.length > 0 && rows.length > 0) rows.push({ heading: "Notes" });
    return [...rows, ...found.map((candidate) => this.noteRow(candidate))];
  }

  private bookmarkEntries(
    { candidate, bookmarks }: { readonly candidate: LinkCandidate; readonly bookmarks: readonly NamedBookmark[] },
    query: string,
  ): readonly Entry[] {
    const id = candidate.id!;
    const title = candidate.title || "Untitled";
    const whole = this.row({ target: { kind: "note", id }, title }, "Whole note");
    // The row shows the bookmark's name alone, as the dialog's title already names the note. The
    // picked title holds both, such as "Plan › Intro".
    const marks = matching(bookmarks, query).map(({ id: bookmarkId, name }) =>
      this.row({ target: { kind: "note", id, bookmarkId }, title: `${title} › ${name}` }, "Bookmark", "", name),
    );
    return marks.length > 0 ? [whole, { heading: "Bookmarks" }, ...marks] : [whole];
  }

  private row(picked: PickedInkLink, badge: string, detail = "", title = picked.title): Row {
    const details = [detail, this.currentMark(picked.target)];
    return { element: renderLinkRow({ title, badge, details }), choose: () => this.answer(picked) };
  }

  private noteRow(candidate: LinkCandidate): Row {
    const detail = candidate.id === null ? "" : this.currentMark({ kind: "note", id: candidate.id });
    return {
      element: this.menu.renderWikilinkItem(candidate, { detail, vault: this.options.vault }),
      title: candidate.title,
      choose: () => void this.chooseNote(candidate),
    };
  }

  /**
   * The bookmark counts in the comparison: when the current link leads to a bookmark inside a
   * note, the row for the whole note isn't marked.
   */
  private currentMark(target: InkLinkTarget): string {
    return isSameTarget(this.options.current ?? null, target) ? "current link" : "";
  }

  /**
   * Ends in one of three ways: an error line with the list left as it was, an answer, or the
   * second list with the note's bookmarks. The id can be asserted because inkLinkCandidates()
   * drops candidates without one.
   */
  private async chooseNote(candidate: LinkCandidate): Promise<void> {
    const { bookmarksOf, ensureId } = this.options;
    let id = candidate.id!;
    // Runs on choosing and not on listing, so files that are merely listed aren't given an id.
    if (ensureId && !isNoteId(id)) {
      try {
        id = await ensureId(id);
      } catch (error) {
        this.say(`That note can't be linked to: ${messageOf(error)}`);
        return;
      }
      // The person may have cancelled during the wait. The promise is then already settled with
      // null, and there is no dialog left to draw in.
      if (this.shell.isClosed()) return;
    }
    let bookmarks: readonly NamedBookmark[] = [];
    if (candidate.type === "ink" && bookmarksOf) {
      // With the rows gone, Enter can't choose a row of the old list while the bookmarks load.
      this.rows = [];
      this.list.replaceChildren();
      this.say("Loading bookmarks…");
      // A failed read counts as no bookmarks, so the note can still be linked to as a whole.
      bookmarks = await bookmarksOf(id).catch(() => []);
      if (this.shell.isClosed()) return;
    }
    if (bookmarks.length === 0) {
      this.answer({ target: { kind: "note", id }, title: candidate.title || "Untitled" });
      return;
    }
    this.note = { candidate, bookmarks };
    this.startOver();
  }

  private leaveNote(): void {
    this.note = null;
    this.startOver();
  }

  /**
   * Both ways between the two lists pass here. The query is dropped because it was typed for the
   * list being left.
   */
  private startOver(): void {
    this.field.value = "";
    this.show();
    this.field.focus();
  }

  private async pasteAddress(): Promise<void> {
    try {
      this.field.value = (await navigator.clipboard.readText()).trim();
      // Setting the value from code fires no input event, so the list must be redrawn by hand.
      this.show();
    } catch {
      this.list.replaceChildren();
      this.rows = [];
      this.say("The clipboard could not be read. Paste into the field instead.");
    }
    this.field.focus();
  }

  private select(at: number): void {
    this.rows[this.selected]?.element.setAttribute("aria-selected", "false");
    // Keeps the index in range, so the arrows stop at the ends: with 3 rows, 3 becomes 2 and -1
    // becomes 0. With no rows the inner result is -1 and the index ends as 0, where the optional
    // chaining finds nothing.
    this.selected = Math.max(0, Math.min(at, this.rows.length - 1));
    this.rows[this.selected]?.element.setAttribute("aria-selected", "true");
  }

  private handleKey(event: KeyboardEvent): void {
    // While an input method is composing, Enter and the arrows belong to it and not to the list.
    if (event.isComposing) return;
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
    if (step !== 0) {
      this.select(this.selected + step);
      this.rows[this.selected]?.element.scrollIntoView({ block: "nearest" });
    } else if (event.key === "Enter" && this.rows.length === 0 && !this.notes) {
      // It is meant for the first note that will be listed.
      this.handOverTyping ??= keepTyping({ first: event });
    } else if (event.key === "Enter") this.rows[this.selected]?.choose();
    else if (event.key === "Backspace" && this.field.value === "" && this.note) this.leaveNote();
    else return;
    event.preventDefault();
  }
}

/**
 * Finds the query anywhere in a name, ignoring case, and keeps the given order. An empty query
 * matches every bookmark.
 */
function matching(bookmarks: readonly NamedBookmark[], query: string): readonly NamedBookmark[] {
  const wanted = query.toLocaleLowerCase();
  return bookmarks.filter(({ name }) => name.toLocaleLowerCase().includes(wanted));
}

/** The bookmarks of an ink note. */
export async function readInkBookmarks(vault: VaultDataLayer, noteId: string): Promise<readonly NamedBookmark[]> {
  return (await inkBookmarkItems({ id: noteId }, vault)).map(({ inkBookmark }) => inkBookmark);
}
