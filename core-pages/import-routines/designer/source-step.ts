/*
 * Draws the step in which a routine gets its name, its source and the way that source is read. The
 * fields write into the draft, and those that other parts depend on also draw again or read the
 * sample anew. A sample picked by hand and one taken from the chosen vault file both go through
 * takeSample to the state's inspect, which detects the reading options and supplies the column
 * names. Options changed by hand afterwards read the same file without detection. Until there is a
 * sample, the columns can be typed in.
 */
import { countOf } from "../../../shared/count-of";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import { MAX_HEADER_ROW } from "../../../ui/import/routines/limits";
import { IMPORT_SOURCE_BYTE_LIMITS } from "../../../ui/import/tables/read-source";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createSelect } from "../../../ui/kit/controls";
import { createNumberInput, numberIn } from "../../../ui/kit/number-input";
import { whenReleased } from "../../../ui/kit/pressed";
import type { DraftSource } from "../draft/draft";
import { createDraftField, createRadioGroup, createTextInput } from "./fields";
import type { DesignerState } from "./state";

const DELIMITERS = [
  [",", "Comma"],
  [";", "Semicolon"],
  ["\t", "Tab"],
  ["|", "Vertical bar"],
] as const;
const ENCODINGS = [
  ["utf-8", "UTF-8"],
  ["auto", "As the file says"],
  ["utf-16le", "UTF-16"],
  ["utf-16be", "UTF-16, big-endian"],
] as const;
/**
 * Limits of the preview only; the whole table stays in the inspection.
 */
const SHOWN_ROWS = 4;
const SHOWN_COLUMNS = 12;

/** Which table comes again and again, and how it is read. */
export function createSourceStep(state: DesignerState): HTMLElement {
  const { draft, references } = state;
  const { source } = draft;
  const name = createTextInput(
    draft.name,
    (value) => {
      // Nothing is drawn here, since the person is still typing in this input.
      draft.name = value;
      state.clearError("name");
    },
    { placeholder: "Bank statements", "data-field": "name" },
  );
  // Until the references are loaded, the choice holds nothing but its placeholder.
  const files = references?.files ?? [];
  const asset = createSelect({
    choices: [["", "Choose a file…"], ...files.map((path) => [path, path] as const)],
    value: source.assetPath ?? "",
    label: "Vault file",
    onChoose: (path) => void chooseVaultFile(state, path),
  });
  return buildElement("div", { class: "import-step" }, [
    createDraftField(state, "Routine name", name, { error: "name" }),
    createRadioGroup(
      "Where the table comes from",
      source.filePerRun ? "run" : "vault",
      [
        { value: "run", label: "I choose a file for every import" },
        {
          value: "vault",
          label: "A file in this vault",
          content: () => createDraftField(state, "Vault file", asset, { error: "asset" }),
        },
      ],
      (choice) => {
        // The chosen path stays in the draft, so switching to a file for every import and back
        // shows the same vault file again.
        source.filePerRun = choice === "run";
        state.clearError("asset");
        state.draw();
      },
    ),
    createSample(state),
    createReadingOptions(state),
  ]);
}

function createSample(state: DesignerState): HTMLElement {
  const { sample, draft } = state;
  const { file, inspection, isBusy, error } = sample;
  // The browser's own file input stays hidden; the button below opens it by a click in code.
  const input = buildElement("input", {
    type: "file",
    accept: ".csv,.tsv,.xlsx,text/csv",
    hidden: true,
    "aria-label": "Choose a sample file",
    onChange: () => {
      // There is no file if the choice was cancelled, and the present sample then stays.
      const [chosen] = input.files ?? [];
      if (chosen) void takeSample(state, chosen);
    },
  });
  const status = buildElement("span", {
    class: "import-file-name",
    role: "status",
    text: isBusy
      ? "Reading the file…"
      : inspection
        ? `${inspection.fileName} · ${countOf(inspection.rowCount, "row")}`
        : (file?.name ?? "No file chosen"),
  });
  // Each drawing hands over its own status element, so progress reaches the one on screen without
  // a new drawing. A fraction of 0.426 reads as 43%.
  sample.onProgress = (fraction) => {
    status.textContent = `Reading the file… ${Math.round(fraction * 100)}%`;
  };
  return buildElement("div", { class: "kit-field" }, [
    buildElement("span", { class: "kit-field-label", text: "Sample file" }),
    buildElement(
      "div",
      { class: "import-file" },
      createButton({
        label: file ? "Choose another file" : "Choose a file",
        icon: "upload",
        onClick: () => input.click(),
        attributes: { "data-field": "sample-file-button" },
      }),
      status,
      input,
    ),
    !inspection && !error
      ? buildElement("p", {
          class: "kit-field-hint",
          text: "A CSV file or Excel workbook like those to come. It is only looked at.",
        })
      : null,
    error ? buildElement("p", { class: "import-problem", role: "alert", text: error }) : null,
    inspection ? createTablePreview(inspection.table) : null,
    !inspection && !isBusy ? createHeaderField(state, draft.headers) : null,
  ]);
}

/** For whoever has no file at hand yet. */
function createHeaderField(state: DesignerState, headers: readonly string[]): HTMLElement {
  const input = createTextInput(headers.join(", "), () => {}, {
    placeholder: "Date, Payee, Amount",
    onChange: async () => {
      // The state trims the names and drops blank and repeated ones: “Date, Payee, , Date” gives
      // Date and Payee.
      state.applyHeaders(input.value.split(","));
      // The change event often comes because something else was pressed. Drawing waits for the
      // release, so that the pressed element isn't replaced before its click arrives.
      await whenReleased(document.body);
      state.draw();
    },
  });
  return createDraftField(state, "Or enter its columns", input, {
    hint: "Separate them by commas.",
    error: "headers",
  });
}

/**
 * The headers come from their own list, so the first entry of the rows is skipped below: of ten
 * rows, those at index 1 to 4 are shown.
 */
function createTablePreview({ headers, rows }: NormalizedTable): HTMLElement {
  // Of fourteen columns the first twelve appear. Only header cells get a scope, as spreading false
  // adds nothing.
  const cells = (tag: "th" | "td", texts: readonly string[]) =>
    texts.slice(0, SHOWN_COLUMNS).map((text) => buildElement(tag, { text, ...(tag === "th" && { scope: "col" }) }));
  return buildElement(
    "div",
    { class: "import-sample kit-focus-frame" },
    buildElement(
      "div",
      {
        class: "import-sample-scroll kit-focus-framed",
        tabindex: "0",
        role: "region",
        "aria-label": "First rows of the sample",
      },
      buildElement(
        "table",
        null,
        buildElement("thead", null, buildElement("tr", null, cells("th", headers))),
        buildElement(
          "tbody",
          null,
          rows.slice(1, SHOWN_ROWS + 1).map((row) => buildElement("tr", null, cells("td", row))),
        ),
      ),
    ),
  );
}

function createReadingOptions(state: DesignerState): HTMLElement {
  const { draft, sample } = state;
  const { source } = draft;
  /** Whoever sets this by hand wants to see what comes of it. */
  const change = (changes: Partial<DraftSource>) => {
    Object.assign(source, changes);
    state.clearError("sheet");
    // Reading without detection keeps to what was just set by hand. inspect draws by itself, so a
    // separate drawing is needed only when there is no file.
    if (sample.file) void state.inspect(sample.file, false);
    else state.draw();
  };
  const headerRow = createNumberInput(
    { value: source.headerRow, min: 1, max: MAX_HEADER_ROW },
    {
      class: "kit-input",
      onChange: async () => {
        // Typing 2.6 gives row 3, and both -4 and a field without a number give row 1.
        source.headerRow = Math.max(1, Math.round(numberIn(headerRow) ?? 1));
        await whenReleased(document.body);
        // The header row is already in the draft; the empty change just clears the sheet's error
        // and reads or draws again.
        change({});
      },
    },
  );
  const fields = [createDraftField(state, "Header row", headerRow)];
  if (source.kind === "csv") {
    const { delimiter, encoding } = source;
    const isKnown = DELIMITERS.some(([sign]) => sign === delimiter);
    // A draft may hold a sign that isn't on the list, such as “~”. It is added as a choice of its
    // own, so that the select can show it.
    const delimiters = isKnown ? DELIMITERS : [...DELIMITERS, [delimiter, delimiter] as const];
    fields.unshift(
      createDraftField(
        state,
        "Columns are separated by",
        createSelect({ choices: delimiters, value: delimiter, onChoose: (value) => change({ delimiter: value }) }),
      ),
      createDraftField(
        state,
        "Encoding",
        createSelect({
          choices: ENCODINGS,
          value: encoding,
          onChoose: (value) => change({ encoding: value as DraftSource["encoding"] }),
        }),
      ),
    );
  } else {
    // Sheet names are known only once a sample has been inspected. Until then the name is typed,
    // and goes into the draft without a new drawing.
    const sheets = sample.inspection?.sheets.map(({ name }) => name) ?? [];
    const control =
      sheets.length > 0
        ? createSelect({
            choices: sheets.map((name) => [name, name]),
            value: source.sheet,
            onChoose: (sheet) => change({ sheet }),
          })
        : createTextInput(source.sheet, (sheet) => {
            source.sheet = sheet;
          });
    fields.unshift(createDraftField(state, "Sheet", control, { error: "sheet" }));
  }
  return buildElement("div", { class: "import-fields" }, fields);
}

/** The file says by its name what it is, and by its content how it is to be read. */
export async function takeSample(state: DesignerState, file: File): Promise<void> {
  // Only the ending decides, in capitals or not: “Report.XLSX” is a workbook, and whatever has
  // another ending is read as CSV. This must be set first, because inspect takes its copy of the
  // source at once.
  state.draft.source.kind = /\.xlsx$/i.test(file.name) ? "xlsx" : "csv";
  await state.inspect(file, true);
}

async function chooseVaultFile(state: DesignerState, path: string): Promise<void> {
  const { draft, data } = state;
  draft.source.assetPath = path || null;
  state.clearError("asset");
  if (path === "") return;
  const kind = /\.xlsx$/i.test(path) ? "xlsx" : "csv";
  // The limit depends on the kind of file. A failed read becomes null, because the select doesn't
  // wait for this promise and couldn't handle a rejection.
  const bytes = await data.readFile(path, { maxBytes: IMPORT_SOURCE_BYTE_LIMITS[kind] }).catch(() => null);
  // Somebody may have chosen b.csv while a.csv was still being read; the late answer for a.csv is
  // then dropped.
  if (draft.source.assetPath !== path) return;
  // “Bank/May.csv” gives “May.csv”. Without a slash the search gives -1, so the cut starts at 0
  // and keeps the whole path.
  const name = path.slice(path.lastIndexOf("/") + 1);
  if (bytes) return takeSample(state, new File([bytes as Uint8Array<ArrayBuffer>], name));
  state.setError("asset", "This file can't be read, or is too large to import.");
  state.draw();
}
