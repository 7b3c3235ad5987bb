/*
 * Shows a dialog that settles where extracted text goes, and resolves with one choice or null.
 * Typing redraws the list of notes; picking a note loads its headings and shows the buttons that
 * finish the dialog, while the row for a new note finishes it at once. The handlers share
 * candidates, selected and heading, and a heading belongs to the note that is selected, so
 * whatever changes the selection also clears it. At the end, a second function asks for a new note
 * through the general dialog, with the types that have files of their own excluded.
 */
import { inSlices } from "../../../shared/slices";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import { noteTitleKey } from "../../note/title-key";
import { TYPES_WITH_OWN_FILES } from "../../records/files/companions";
import { type EntryRows, queryTerms, TitleEntries, typedName } from "../../search/title-entries";
import { showQuickNoteDialog } from "./new-note-dialog";
import type { QuickNoteOptions, QuickNoteResult } from "./new-note-request";
import "./extract-dialog.css";

/** A heading of a note, with lines counted from 0 in its text. */
export interface ExtractionHeading {
  readonly level: number;
  readonly text: string;
  readonly lineStart: number;
  readonly lineEnd: number;
  /** The last line of what stands below it, deeper headings included. */
  readonly sectionEnd: number;
}

/**
 * A new note takes the text as its whole destination, so it has no heading or placement, and its
 * link is fixed to true.
 */
export type ExtractionChoice =
  | {
      readonly kind: "existing";
      readonly targetId: string;
      readonly targetTitle: string;
      /** Null for the whole file. */
      readonly heading: ExtractionHeading | null;
      readonly placement: "top" | "bottom";
      readonly replaceWithLink: boolean;
    }
  | { readonly kind: "new"; readonly targetTitle: string; readonly replaceWithLink: true };

export interface ExtractItem {
  readonly id: string;
  readonly title: string;
  readonly type?: string;
  readonly subdir?: string;
}

/**
 * getAllItems is read once as the dialog opens, so notes added later don't appear in it.
 */
export interface ExtractDialogOptions {
  /** In the order in which they stand until somebody types. */
  readonly getAllItems: () => readonly ExtractItem[];
  /** The note that the text comes from. */
  readonly excludeItemId?: string | null;
  readonly getHeadings: (noteId: string) => Promise<readonly ExtractionHeading[]>;
}

/** Nobody would look for words behind a canvas, a drawing or handwriting. */
const showsItsText = ({ type }: ExtractItem) => !TYPES_WITH_OWN_FILES.has(type ?? "");

/** Rows are drawn in portions, as far as one scrolls. */
const PORTION = 100;

/** Asks where a text goes: to which note, below which heading, or into a new one. Null when dismissed. */
export function showExtractDialog(options: ExtractDialogOptions): Promise<ExtractionChoice | null> {
  const { getAllItems, excludeItemId, getHeadings } = options;
  return new Promise((resolve) => {
    const all = getAllItems();
    // Two lists are kept on purpose: eligible is what can be picked, while all also holds the
    // source note and the types without visible text, whose names still count as taken.
    const eligible = all.filter((item) => item.id !== excludeItemId && showsItsText(item));
    const entries = new TitleEntries<ExtractItem>();
    for (const item of eligible) entries.put(item.id, item);
    // Not awaited, so the dialog opens without waiting for the texts of a large vault.
    void inSlices(entries.readyTexts());
    const titles = new Set<string>();
    const sharedTitles = new Set<string>();
    // The first note with a title goes into titles, and a further one with the same title into
    // sharedTitles. For "Plan", "Plan" and "Ideas", sharedTitles ends up with "Plan" alone, and
    // those rows show their folder.
    for (const { title } of all) (titles.has(title) ? sharedTitles : titles).add(title);
    let candidates: EntryRows<ExtractItem> = eligible;
    let selected: ExtractItem | null = null;
    let heading: ExtractionHeading | null = null;
    const shell = openModalFrame({ testIdPrefix: "extract", onCancel: () => resolve(null), onKey });
    const search = buildElement("input", {
      type: "search",
      class: "kit-input",
      placeholder: "Search notes, or name a new one",
      "aria-label": "Search notes, or name a new one",
      autocomplete: "off",
      spellcheck: "false",
      onInput: drawNotes,
    });
    const notes = buildElement("div", {
      class: "extract-list",
      "aria-label": "Notes",
      role: "group",
      onScroll: () => {
        // True once less than one list height remains below the visible part. With 3000 pixels of
        // rows in a list 400 high, that is from a scrollTop above 2200.
        if (notes.scrollTop + 2 * notes.clientHeight > notes.scrollHeight) drawMoreNotes();
      },
    });
    const headings = buildElement("div", {
      class: "extract-list",
      "aria-label": "Headings",
      role: "group",
      hidden: true,
    });
    // Made once and moved into each redrawn set of actions, so a tick that was taken away stays
    // away when another note or heading is picked.
    const link = buildElement("input", { type: "checkbox", checked: true });
    const actions = buildElement("div", { class: "extract-actions", hidden: true });
    shell.card.classList.add("extract-dialog");
    shell.titleEl.textContent = "Move text to…";
    shell.body.append(search, notes, headings, actions);
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }));
    drawNotes();
    search.focus();

    function finish(choice: ExtractionChoice): void {
      shell.close();
      resolve(choice);
    }

    // Rebuilds the list from the search text, and runs once before any typing to fill it. Without
    // search terms the notes stand in the order of getAllItems.
    function drawNotes(): void {
      const title = typedName(search.value);
      const terms = queryTerms(title);
      candidates = terms.length === 0 ? eligible : entries.match(terms);
      // Nobody would see any more where the text is about to go.
      if (selected && !entries.matches(selected.id, terms)) {
        // Clearing selected also makes selectNote throw away headings that are still loading for
        // this note.
        selected = heading = null;
        headings.hidden = actions.hidden = true;
      }
      const key = noteTitleKey(title);
      // Compares whole titles by their key with all notes, not just the matches: a name that a
      // drawing or the source note already has is not offered for a new note.
      const isNew = terms.length > 0 && !all.some((item) => noteTitleKey(item.title) === key);
      const create = buildElement("button", {
        type: "button",
        class: "extract-row extract-create",
        "data-extract-create": "true",
        text: `Create “${title}”`,
        onClick: () => finish({ kind: "new", targetTitle: title, replaceWithLink: true }),
      });
      const isEmpty = terms.length === 0 && candidates.length === 0;
      notes.replaceChildren(
        ...(isNew ? [create] : []),
        ...(isEmpty ? [buildElement("p", { class: "extract-hint", text: "No notes in vault" })] : []),
      );
      // Drawing starts again with the first portion, so a scroll position from the former list
      // would point at the wrong rows.
      notes.scrollTop = 0;
      drawMoreNotes();
    }

    function drawMoreNotes(): void {
      // Counts the rows of notes and leaves out the one for creating, so the count is also the
      // index of the next candidate. With 250 candidates, three calls draw 0 to 99, 100 to 199 and
      // 200 to 249.
      const drawn = notes.querySelectorAll("[data-note-id]").length;
      for (let at = drawn; at < Math.min(drawn + PORTION, candidates.length); at += 1) {
        notes.append(createNoteRow(candidates.at(at)!));
      }
    }

    function createNoteRow(item: ExtractItem): HTMLElement {
      return buildElement(
        "button",
        {
          type: "button",
          class: "extract-row",
          "data-note-id": item.id,
          "aria-pressed": String(item.id === selected?.id),
          title: item.subdir ? `${item.subdir}/${item.title}` : item.title,
          onClick: () => void selectNote(item),
        },
        buildElement("span", { class: "extract-type", text: item.type || "note" }),
        buildElement("span", { class: "extract-title", text: item.title }),
        item.subdir &&
          sharedTitles.has(item.title) &&
          buildElement("span", { class: "extract-folder", text: item.subdir }),
      );
    }

    // Marks the row, offers the whole file as the target at once, and then loads the headings. The
    // buttons work during the load, with heading still null.
    async function selectNote(item: ExtractItem): Promise<void> {
      selected = item;
      heading = null;
      for (const row of notes.querySelectorAll<HTMLElement>("[data-note-id]")) {
        row.setAttribute("aria-pressed", String(row.dataset["noteId"] === item.id));
      }
      headings.hidden = false;
      headings.replaceChildren(buildElement("p", { class: "extract-hint", text: "Loading headings…" }));
      drawActions();
      // A failed read becomes null, which is told apart from an empty list by its hint. The note
      // can be chosen as a whole in both cases.
      const found = await getHeadings(item.id).catch(() => null);
      // While the headings were loading, another note may have been picked, the selection dropped
      // by typing, or the dialog closed. A late answer must not fill the list of a different note.
      if (selected !== item || shell.isClosed()) return;
      const hint = found === null ? "The headings could not be read" : "No headings in this note";
      headings.replaceChildren(
        ...(found?.length ? found.map(createHeadingRow) : [buildElement("p", { class: "extract-hint", text: hint })]),
      );
    }

    function createHeadingRow(row: ExtractionHeading): HTMLElement {
      const element = buildElement("button", {
        type: "button",
        class: "extract-row",
        "aria-pressed": "false",
        text: row.text,
        onClick: () => {
          heading = row;
          for (const other of headings.children) other.setAttribute("aria-pressed", String(other === element));
          drawActions();
        },
      });
      // Indents by depth: level 1 gets 0.65rem and level 3 gets 0.65 + 0.75 × 2 = 2.15rem.
      element.style.paddingInlineStart = `${0.65 + 0.75 * (row.level - 1)}rem`;
      return element;
    }

    // Drawn again after each pick, since the labels name the section or the file depending on
    // heading.
    function drawActions(): void {
      const place = heading ? "section" : "file";
      actions.hidden = false;
      actions.replaceChildren(
        buildElement("label", { class: "kit-check" }, link, "Insert link to file"),
        ...(["top", "bottom"] as const).map((placement) =>
          createButton({ label: `Add to ${placement} of ${place}`, onClick: () => add(placement) }),
        ),
      );
    }

    function add(placement: "top" | "bottom"): void {
      if (!selected) return;
      const { id: targetId, title: targetTitle } = selected;
      finish({ kind: "existing", targetId, targetTitle, heading, placement, replaceWithLink: link.checked });
    }

    /** The arrows lead through a list, and Enter takes the first match. */
    function onKey(event: KeyboardEvent): boolean {
      // Returns true for a key that was used up here, whose default action and further travel are
      // then stopped, and false for the rest.
      const { key, target } = event;
      const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : 0;
      const inHeadings = headings.contains(target as Node);
      if (key === "Enter" && target === search) {
        // Whoever types a part of a note's name means that note, and no new one of that name.
        (notes.querySelector<HTMLElement>("[data-note-id]") ?? notes.querySelector("button"))?.click();
      } else if (step !== 0 && (target === search || notes.contains(target as Node) || inHeadings)) {
        const rows = [...(inHeadings ? headings : notes).querySelectorAll("button")];
        // The search field is not among the rows, so its index is -1: down leads to row 0, and up
        // to nothing. Up from the first row also finds nothing, and both then focus the search
        // field. Down from the last row stays where it is.
        const next = rows[rows.indexOf(target as HTMLButtonElement) + step];
        if (next) next.focus();
        else if (step < 0) search.focus();
      } else return false;
      event.preventDefault();
      event.stopPropagation();
      return true;
    }
  });
}

/** Asks for a new note that receives a text. */
export function showExtractNewFileDialog(
  options: Omit<QuickNoteOptions, "defaultType" | "showInsertLinkOption"> = {},
): Promise<QuickNoteResult | null> {
  return showQuickNoteDialog({
    ...options,
    excludeTypes: [...(options.excludeTypes ?? []), ...TYPES_WITH_OWN_FILES],
    defaultType: "note",
    showInsertLinkOption: false,
  });
}
