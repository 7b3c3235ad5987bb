/*
 * Builds one page of a table of import rows, with buttons for turning pages, for previews and
 * results alike. Passing a `selection` makes it a preview table: it gains a column of checkboxes
 * and takes its labels from the classifications instead of the outcomes. The current page and the
 * chosen ids belong to the caller, who hears of changes through the callbacks. Ticking a box does
 * not rebuild the table; `RowChoice` brings the other boxes into line itself.
 */
import { countOf } from "../../../shared/count-of";
import type { ImportApplyOperationOutcome, ImportApplyOperationStatusV1 } from "../../../ui/import/apply/contracts";
import type {
  ImportNoteReference,
  ImportPreviewClassification,
  ImportPreviewOperation,
  ImportPreviewRow,
} from "../../../ui/import/preview/contracts";
import { importCreateNoteId } from "../../../ui/import/preview/ids";
import { buildElement, type ElementChild } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { propertyValueText } from "../../../ui/note/properties/value-text";
import { CLASSIFICATION_LABELS, OUTCOME_LABELS } from "./texts";

const PAGE_ROWS = 50;

/** One line: a row of the file, an operation, or what became of one. */
export interface ShownRow {
  /**
   * A classification in a preview, an outcome in a result. It picks the label, and callers filter
   * by it.
   */
  readonly key: ImportPreviewClassification | ImportApplyOperationOutcome;
  readonly row: ImportPreviewRow | null;
  readonly operation: ImportPreviewOperation | null;
  readonly status: ImportApplyOperationStatusV1 | null;
  readonly explanation: string;
}

/**
 * The caller holds the truth and the boxes only mirror it. `set` takes a list, so ticking
 * everything is a single call.
 */
interface RowSelection {
  has(operationId: string): boolean;
  set(operationIds: readonly string[], isChosen: boolean): void;
}

export interface RowTableOptions {
  readonly caption: string;
  readonly rows: readonly ShownRow[];
  readonly page: number;
  /** Only a preview lets people choose. */
  readonly selection?: RowSelection;
  openPage(page: number): void;
  openNote(noteId: string): void;
}

/** The rows of a preview or of a result, page by page. */
export function createRowTable(options: RowTableOptions): HTMLElement {
  const { rows, selection, caption } = options;
  // No rows still make one page. 120 rows make 3, and a request for page index 7 is then brought
  // down to 2, which shows the last 20.
  const pageCount = Math.max(1, Math.ceil(rows.length / PAGE_ROWS));
  const page = Math.min(options.page, pageCount - 1);
  const headings = ["Status", "Row", "Found by", "Note", "Changes", "Why not"];
  // Given all rows, not just those of this page, so the box in the heading also reaches the pages
  // out of sight.
  const choice = selection ? new RowChoice(rows, selection) : null;
  const shown = rows.slice(page * PAGE_ROWS, (page + 1) * PAGE_ROWS);
  const table = buildElement(
    "table",
    { class: "import-rows" },
    buildElement("caption", { class: "visually-hidden", text: caption }),
    buildElement(
      "thead",
      null,
      buildElement(
        "tr",
        null,
        choice ? buildElement("th", { scope: "col" }, choice.all) : null,
        headings.map((text) => buildElement("th", { scope: "col", text })),
      ),
    ),
    buildElement(
      "tbody",
      null,
      shown.length > 0
        ? shown.map((row) => createRow(row, choice, options.openNote))
        : buildElement(
            "tr",
            null,
            buildElement("td", {
              colspan: headings.length + (choice ? 1 : 0),
              class: "import-none",
              text: "No rows match this status filter.",
            }),
          ),
    ),
  );
  const turn = (label: string, target: number) =>
    createButton({
      label,
      small: true,
      disabled: target < 0 || target >= pageCount,
      onClick: () => options.openPage(target),
      attributes: { "data-field": label },
    });
  return buildElement(
    "div",
    { class: "import-rows-box" },
    buildElement("div", { class: "import-rows-scroll" }, table),
    buildElement(
      "div",
      { class: "import-pages", hidden: pageCount === 1 },
      turn("Previous page", page - 1),
      buildElement("span", { text: `Page ${page + 1} of ${pageCount}` }),
      turn("Next page", page + 1),
    ),
  );
}

/** The boxes of the rows on this page, and the one for all that the filter shows. */
class RowChoice {
  readonly all: HTMLInputElement;
  private readonly boxes = new Map<string, HTMLInputElement>();
  private readonly ids: readonly string[];

  constructor(
    rows: readonly ShownRow[],
    private readonly selection: RowSelection,
  ) {
    // Rows without an operation cannot be chosen and drop out here. If none is left, the box for
    // all is disabled.
    this.ids = rows.flatMap(({ operation }) => operation?.operationId ?? []);
    this.all = this.createBox("Select all selectable preview changes", this.ids);
    this.all.disabled = this.ids.length === 0;
    // Has to come after `all` is assigned, which it reads. No row box exists yet; `createRowBox`
    // sets the state of each one itself.
    this.show();
  }

  createRowBox(operationId: string, sourceRow: number): HTMLInputElement {
    const box = this.createBox(`Select row ${sourceRow}`, [operationId]);
    box.checked = this.selection.has(operationId);
    this.boxes.set(operationId, box);
    return box;
  }

  /**
   * Serves one row and all rows alike; only the length of `ids` differs. The selection is updated
   * first, because `show()` reads the boxes' state back from it.
   */
  private createBox(label: string, ids: readonly string[]): HTMLInputElement {
    const box = buildElement("input", {
      type: "checkbox",
      "aria-label": label,
      onChange: () => {
        this.selection.set(ids, box.checked);
        this.show();
      },
    });
    return box;
  }

  private show(): void {
    const { ids, selection, all } = this;
    const chosen = ids.filter((id) => selection.has(id)).length;
    // With 8 ids, 3 chosen give the half-ticked state and 8 a full tick. The check for length
    // keeps an empty list from counting as complete, as 0 would equal 0.
    all.checked = ids.length > 0 && chosen === ids.length;
    all.indeterminate = chosen > 0 && chosen < ids.length;
    // Only rows of this page have a box. The choice on other pages lives in the selection alone.
    for (const [id, box] of this.boxes) box.checked = selection.has(id);
  }
}

function createRow(shown: ShownRow, choice: RowChoice | null, openNote: (noteId: string) => void): HTMLElement {
  const { key, row, operation, status, explanation } = shown;
  // Row number and identity come from the operation if there is one, otherwise from the row. A
  // line that was only counted has neither and shows dashes.
  const source = operation ?? row;
  const labels: Readonly<Record<string, string>> = choice ? CLASSIFICATION_LABELS : OUTCOME_LABELS;
  const leaves = row?.willLeaveScope === true || (operation?.kind === "update" && operation.willLeaveScope);
  const cell = (...children: ElementChild[]) => buildElement("td", null, children);
  const name = (child: ElementChild) => buildElement("td", { class: "import-name" }, child);
  return buildElement("tr", { "data-status": key }, [
    choice ? cell(operation ? choice.createRowBox(operation.operationId, operation.sourceRow) : "—") : null,
    cell(
      buildElement("span", { class: "kit-chip import-status", text: labels[key] ?? key }),
      leaves ? buildElement("span", { class: "kit-chip import-leaves", text: "Will leave scope" }) : null,
    ),
    cell(source ? String(source.sourceRow) : "—"),
    name(source && source.identity !== null ? propertyValueText(source.identity) : "—"),
    name(createTarget(row, operation, status, openNote)),
    cell(createChanges(operation)),
    buildElement("td", { class: "import-explanation", text: explanation }),
  ]);
}

function createTarget(
  row: ImportPreviewRow | null,
  operation: ImportPreviewOperation | null,
  status: ImportApplyOperationStatusV1 | null,
  openNote: (noteId: string) => void,
): ElementChild {
  const link = ({ id, title }: Pick<ImportNoteReference, "id" | "title">) =>
    buildElement("button", {
      type: "button",
      class: "import-note",
      "aria-label": `Open note ${title}`,
      text: title,
      onClick: () => openNote(id),
    });
  // The order matters. Conflicting notes come first and are all linked, then the note to be
  // updated, then the one found for the row, and only then a note to be created.
  if (row && row.conflicts.length > 0) return row.conflicts.map(link);
  if (operation?.kind === "update") return link(operation.note);
  if (row?.note) return link(row.note);
  if (operation?.kind !== "create") return "—";
  const { title } = operation.destination;
  // A note to be created can be opened only once its status shows that it exists. Its id is
  // derived from the operation id; until then the title is plain text.
  const isThere = status?.outcome === "created" || status?.outcome === "unchanged";
  return isThere ? link({ id: importCreateNoteId(operation.operationId), title }) : `New note: ${title}`;
}

function createChanges(operation: ImportPreviewOperation | null): ElementChild {
  const changes = operation?.changes ?? [];
  if (changes.length === 0) return "—";
  const list = buildElement("ul");
  // Runs on each click of the summary, so a closed entry costs next to nothing. Replacing the
  // children keeps a second click from listing the changes twice.
  const fill = () =>
    list.replaceChildren(
      ...changes.map(({ property, current, currentPresent, desired, desiredPresent }) =>
        buildElement(
          "li",
          null,
          buildElement("strong", { text: property }),
          ` ${propertyValueText(current, currentPresent)} → ${propertyValueText(desired, desiredPresent)}`,
        ),
      ),
    );
  return buildElement(
    "details",
    { class: "import-changes" },
    // Few of them are ever looked at.
    buildElement("summary", { text: countOf(changes.length, "property", "properties"), onClick: fill }),
    list,
  );
}
