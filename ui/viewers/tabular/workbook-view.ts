/*
 * Reads one sheet of a workbook at a time and draws it on a stage with tabs and notices. `load`
 * takes a result from a small cache or reads the sheet through the stage's file; both ways end in
 * `take`, which refreshes the cache and draws. Pressing a tab calls `load` again with that sheet's
 * name. Each load starts a new reading, so that an answer that is no longer the latest gets
 * dropped.
 */
import { countOf } from "../../../shared/count-of";
import type { XlsxGridResult } from "../../import/xlsx/read-grid";
import { buildElement } from "../../kit/build-element";
import { codeOf, formatCount, LatestReading, type TableStage } from "./table-stage";

const CACHED_SHEETS = 2;

const UNSUPPORTED = "This workbook has a structure the viewer does not support.";
const MESSAGES: Readonly<Record<string, string>> = {
  "encrypted-workbook":
    "This workbook is password-protected, so it cannot be previewed. Open it in a spreadsheet app instead.",
  "legacy-workbook": "This is not an Open XML workbook (it may be a legacy .xls file), so it cannot be previewed.",
  "unsupported-extension": "This file type is not a supported workbook.",
  "unsupported-workbook": UNSUPPORTED,
  "sheet-not-found": UNSUPPORTED,
  cancelled: "Loading was cancelled.",
};

function messageFor(code: string): string {
  // Any code with this ending shares one sentence and needs no entry in `MESSAGES`. A code found
  // in neither place falls back to the damaged-file sentence.
  if (code.endsWith("limit")) return "This workbook is too large or too complex to preview safely.";
  return MESSAGES[code] ?? "This workbook looks damaged or is not a valid spreadsheet, so it cannot be previewed.";
}

/** A workbook, one sheet at a time. */
export class WorkbookView {
  /** The sheets read last, the latest at the end. */
  private readonly sheets = new Map<string, XlsxGridResult>();
  private readonly readings: LatestReading;

  constructor(private readonly stage: TableStage) {
    this.readings = new LatestReading(stage);
    stage.tabs.addEventListener("keydown", (event) => this.moveFocus(event));
  }

  /** Without a name, the sheet that the reader takes for the first. */
  async load(sheet?: string): Promise<void> {
    const { stage } = this;
    // Started even when the sheet turns out to be cached: a slower reading still under way then
    // stops being the latest and cannot draw over it.
    const reading = this.readings.start("sheet-changed");
    const retry = () => void this.load(sheet);
    // The first load has no name to look up, but its result is still cached, under the name that
    // the reader gives back.
    const cached = sheet === undefined ? undefined : this.sheets.get(sheet);
    if (cached) return this.take(cached);
    stage.setNotices([]);
    stage.showLoading(`Reading ${sheet ?? "workbook"}…`, () => {
      reading.cancel();
      // The message appears at once, without waiting for the read to stop. The catch below says
      // nothing once the signal is aborted, so it is not shown twice.
      if (reading.isLatest()) stage.showFailure(messageFor("cancelled"), { retry });
    });
    try {
      const file = await stage.read(reading.signal);
      if (!file) return;
      const options = { fileName: stage.input.path, signal: reading.signal, sheet };
      const result = await file.readXlsxGrid(options);
      if (reading.isLatest() && !reading.signal.aborted) this.take(result);
    } catch (error) {
      if (!reading.isLatest() || reading.signal.aborted) return;
      const code = codeOf(error);
      stage.showFailure(messageFor(code), { retry: code === "cancelled" ? retry : undefined });
    }
  }

  private take(result: XlsxGridResult): void {
    const { name } = result.sheet;
    // A Map keeps the place of a key that is set again, so the name is deleted first to move it to
    // the end. With A and B cached, taking A gives B, A; taking C then drops B.
    this.sheets.delete(name);
    this.sheets.set(name, result);
    const [oldest] = this.sheets.keys();
    if (this.sheets.size > CACHED_SHEETS && oldest !== undefined) this.sheets.delete(oldest);
    this.draw(result);
  }

  private draw(result: XlsxGridResult): void {
    const { stage } = this;
    const { rows, columnCount, merges, name } = result.sheet;
    stage.setFacts(countOf(result.sheets.length, "sheet"));
    this.drawTabs(result);
    stage.setNotices(noticesOf(result));
    if (rows.length === 0) stage.showEmpty("This sheet has no cell values.");
    else stage.showGrid({ rows, columnCount, merges, label: `${name} sheet` });
  }

  private drawTabs({ sheets, sheet }: XlsxGridResult): void {
    const { tabs } = this.stage;
    // Replacing the buttons takes the focus away from a tab, so it is noted before and handed to
    // the selected tab after.
    const hadFocus = tabs.contains(document.activeElement);
    const buttons = sheets.map(({ name, state }) =>
      buildElement("button", {
        type: "button",
        role: "tab",
        class: "table-view-tab",
        text: state === "visible" ? name : `${name} (hidden)`,
        "aria-selected": String(name === sheet.name),
        tabindex: name === sheet.name ? "0" : "-1",
        onClick: () => void this.load(name),
      }),
    );
    tabs.replaceChildren(...buttons);
    tabs.hidden = sheets.length === 0;
    const selected = buttons.find((button) => button.tabIndex === 0);
    selected?.scrollIntoView({ block: "nearest", inline: "nearest" });
    if (hadFocus) selected?.focus();
  }

  /**
   * Arrow keys wrap round: with three tabs, ArrowRight on index 2 goes to 0. Only the focus moves;
   * a sheet is loaded when its button is pressed.
   */
  private moveFocus(event: KeyboardEvent): void {
    const buttons = [...this.stage.tabs.querySelectorAll("button")];
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    const last = buttons.length - 1;
    const next = {
      ArrowRight: at === last ? 0 : at + 1,
      ArrowLeft: at <= 0 ? last : at - 1,
      Home: 0,
      End: last,
    }[event.key];
    // Other keys give undefined and keep their default action. So does every key while no tab has
    // the focus, where `at` is -1.
    if (at < 0 || next === undefined) return;
    event.preventDefault();
    buttons[next]?.focus();
  }
}

/** Everything that a person should know who takes what is shown for the whole. */
function noticesOf({ sheets, sheetsTruncated, sheet, features }: XlsxGridResult): string[] {
  const { declaredRows, formulaCells, formulasWithoutCache } = sheet;
  const of = declaredRows === null ? "" : ` of about ${formatCount(declaredRows)}`;
  // False without formula cells, which picks the general sentence about formulas further down.
  const formulas = formulaCells > 0 && countOf(formulaCells, "formula cell");
  const notices: (string | false)[] = [
    sheetsTruncated && `Showing the first ${countOf(sheets.length, "sheet")}.`,
    sheet.truncatedRows &&
      `Showing the first ${formatCount(sheet.rows.length)} rows${of}. Open the file in another app to see the rest.`,
    sheet.truncatedColumns && "Showing the first columns of wider rows.",
    sheet.truncatedCells && "Some long cells are cut short.",
    sheet.truncatedMerges && "Some merged cells are shown separately.",
    formulas
      ? `${formulas} shown as last saved by the spreadsheet app. Charts, pivot tables, images and comments are not shown.`
      : "Formulas show what was last saved. Charts, pivot tables, images and comments are not shown.",
    formulasWithoutCache > 0 && `${countOf(formulasWithoutCache, "formula cell")} had no saved value and appear blank.`,
    features.macros && "This workbook contains macros. They are never read or run.",
    features.externalReferences && "This workbook links to external data. Those links are not followed.",
    features.embeddedObjects && "This sheet has embedded objects that are not shown.",
  ];
  // A condition that is not met leaves `false` in its place, so the notices keep their order and
  // the gaps are dropped here.
  return notices.filter((notice) => notice !== false);
}
