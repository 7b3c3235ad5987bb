/*
 * Builds the panel an import run starts from: facts about the routine's source, a file field if
 * the file is picked for every run, and the preview button. While the run is matching, it adds a
 * table that pairs each expected column with a header of the file. Everything is built once from
 * the run's state at the time of the call, and choices go back through chooseFile, matchColumns
 * and plan. Nothing here redraws afterwards, so a changed run shows only when the screen is
 * created anew.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createSelect } from "../../../ui/kit/controls";
import { chooseHeader } from "./header-matches";
import type { ImportRun } from "./import-run";
import { createRunError } from "./notices";

/** Where a run begins: its file, and which column is which where the file calls them otherwise. */
export function createSourceScreen(run: ImportRun): HTMLElement {
  const { source } = run.routine;
  const facts = [
    ["Type", source.kind === "xlsx" ? "Excel (.xlsx)" : "CSV"],
    ...(source.kind === "xlsx" ? [["Sheet", source.sheet]] : []),
    ["Header row", String(source.headerRow)],
  ] as const;
  // While matching, the button under the table is the primary one. This button then steps back to
  // secondary and is disabled as well, so there is one way on.
  const kind = run.isMatching ? "secondary" : "primary";
  return buildElement("section", { class: "import-panel" }, [
    buildElement("h2", { class: "import-panel-title", text: "Source" }),
    buildElement(
      "dl",
      { class: "import-facts" },
      facts.map(([label, text]) => [buildElement("dt", { text: label }), buildElement("dd", { text })]),
    ),
    source.filePerRun ? createFileField(run) : buildElement("p", { text: `From “${source.assetPath}” in this vault` }),
    createRunError(run),
    run.isMatching ? createMatching(run) : null,
    createButton({
      label: "Preview changes",
      disabled: (source.filePerRun && !run.file) || run.isMatching,
      onClick: () => void run.plan(),
      attributes: { class: `kit-button kit-button--${kind} import-main` },
    }),
  ]);
}

/**
 * The native file input stays hidden, and a kit button stands in for it. A click on the button
 * opens the input's file dialog, and the input's change event hands the file to the run.
 */
function createFileField(run: ImportRun): HTMLElement {
  const isWorkbook = run.routine.source.kind === "xlsx";
  const input = buildElement("input", {
    type: "file",
    accept: isWorkbook ? ".xlsx" : ".csv,.tsv,text/csv",
    hidden: true,
    "aria-label": "Choose import source file",
    // The handler may name the input inside the input's own definition, because it runs only after
    // the constant is assigned.
    onChange: () => {
      // The list can be null or empty, and then there is no first file. In that case the run keeps
      // the file it had.
      const [file] = input.files ?? [];
      if (file) run.chooseFile(file);
    },
  });
  return buildElement(
    "div",
    { class: "kit-field" },
    buildElement("span", { class: "kit-field-label", text: "Source file" }),
    buildElement(
      "div",
      { class: "import-file" },
      createButton({
        label: run.file ? "Choose different file" : "Choose file",
        icon: "upload",
        onClick: () => input.click(),
        attributes: run.file ? {} : { class: "kit-button kit-button--secondary import-main" },
      }),
      buildElement("span", { class: "import-file-name", text: run.file?.name ?? "No file chosen" }),
      input,
    ),
    buildElement("p", { class: "kit-field-hint", text: "It is only read, and not copied into your vault." }),
  );
}

/**
 * An entry of the matches holds the expected column, the actual header (empty while unmatched) and
 * whether it was matched automatically. Without matches the table has no rows and nothing counts
 * as missing.
 */
function createMatching(run: ImportRun): HTMLElement {
  const { identity } = run.routine;
  const matches = run.matches ?? [];
  const missing = matches.filter(({ actual }) => actual === "").length;
  // This is the reverse lookup, from a header of the file to the expected column that holds it
  // now. It gives undefined for a header nobody uses.
  const ownerOf = (header: string) => matches.find(({ actual }) => actual === header)?.expected;
  const rows = matches.map(({ expected, actual, automatic }) => {
    const label = `Column of the file for “${expected}”`;
    const choices = run.fileHeaders.map((header) => {
      const owner = ownerOf(header);
      // If “Mail” is matched to “Email”, the row for “Name” offers “Mail (now for Email)”, while
      // the row for “Email” offers plain “Mail”. Only the label gets the note; the value of the
      // choice stays the bare header.
      const note = owner === undefined || owner === expected ? "" : ` (now for ${owner})`;
      return [header, header + note] as const;
    });
    // The first choice has the same empty value as an unmatched column, so such a row shows the
    // prompt. A choice passes the whole list through chooseHeader, since a header may already
    // belong to another row.
    const select = createSelect({
      label,
      value: actual,
      choices: [["", "Choose a file column…"], ...choices],
      onChoose: (header) => run.matchColumns(chooseHeader(matches, expected, header)),
    });
    select.dataset["field"] = label;
    // The empty case is tested first, so an unmatched row reads “Needs a match” whatever its
    // automatic flag says.
    const status = actual === "" ? "Needs a match" : automatic ? "Matched automatically" : "Matched manually";
    return buildElement(
      "tr",
      null,
      buildElement("td", { text: expected === identity.sourceField ? `${expected} (Unique ID)` : expected }),
      buildElement("td", null, select),
      buildElement("td", { class: actual === "" ? "import-missing" : "import-none", text: status }),
    );
  });
  const headings = ["Expected routine column", "Actual column in file", "Status"];
  return buildElement("section", { class: "import-matching" }, [
    buildElement("h3", { text: "Match the file columns to this routine" }),
    buildElement("p", {
      class: "kit-field-hint",
      text: "The routine expects the columns on the left. Columns with a safe name match are aligned automatically; choose a remaining file column for each unmatched expected column. Extra file columns will be ignored for this run.",
    }),
    buildElement(
      "div",
      { class: "import-rows-scroll" },
      buildElement(
        "table",
        { class: "import-rows import-rows--middle", "aria-label": "Import column matching" },
        buildElement(
          "thead",
          null,
          buildElement(
            "tr",
            null,
            headings.map((text) => buildElement("th", { scope: "col", text })),
          ),
        ),
        buildElement("tbody", null, rows),
      ),
    ),
    buildElement(
      "details",
      { class: "import-changes" },
      buildElement("summary", { text: "All columns found in the file" }),
      buildElement(
        "ul",
        null,
        run.fileHeaders.map((header) => {
          const owner = ownerOf(header);
          return buildElement("li", { text: `${header} ${owner ? `→ ${owner}` : "Not mapped; ignored"}` });
        }),
      ),
    ),
    buildElement("p", {
      role: "status",
      text:
        missing === 0
          ? "All required routine columns are matched. You can retry the preview."
          : `${countOf(missing, "expected column")} still need a match.`,
    }),
    createButton({
      label: "Use matches and retry preview",
      kind: "primary",
      disabled: missing > 0,
      // This is the same call as the preview button's, but it can be pressed only when no expected
      // column is missing.
      onClick: () => void run.plan(),
    }),
  ]);
}
