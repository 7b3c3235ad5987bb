/*
 * Shows a delimited text file on a table stage as a grid or as its source text, and reads it again
 * whenever another delimiter or encoding is chosen. The constructor only builds the controls:
 * nothing is read until `read` is called. A reading gets the file from the stage, has it parsed
 * and keeps the result, so that switching between grid and source needs no second parsing. A good
 * reading ends in `draw`, a failed one in `fail`, and the answer of a replaced or cancelled
 * reading is dropped.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { CSV_GRID_LIMITS, type CsvGridEncoding, type CsvGridResult } from "../../import/csv-grid";
import { createSelect } from "../../kit/controls";
import { createViewAction } from "../view-parts";
import { codeOf, formatCount, LatestReading, type TableStage } from "./table-stage";

/**
 * "auto" has to stay first, because `facts` skips the first entry when it looks for the name of
 * the delimiter in use.
 */
const DELIMITERS: readonly (readonly [value: string, label: string])[] = [
  ["auto", "Auto delimiter"],
  [",", "Comma"],
  [";", "Semicolon"],
  ["\t", "Tab"],
  ["|", "Pipe"],
];

const ENCODING_LABELS: Readonly<Record<CsvGridEncoding, string>> = {
  "utf-8": "UTF-8",
  "utf-16le": "UTF-16 LE",
  "utf-16be": "UTF-16 BE",
  "windows-1252": "Windows-1252",
};
/**
 * The labels double as choices, so an encoding added to `ENCODING_LABELS` turns up in the select
 * as well.
 */
const ENCODINGS = [["auto", "Auto encoding"], ...Object.entries(ENCODING_LABELS)] as const;

const TOO_LARGE = "This file is too large to preview as a table.";
const UNREADABLE = "This file could not be read as a table.";
const CANCELLED = "Loading was cancelled.";

/**
 * By the code of the error; a code that isn't here falls back to `UNREADABLE` in `fail`.
 */
const MESSAGES: Readonly<Record<string, string>> = {
  "raw-size-limit": TOO_LARGE,
  "decoded-size-limit": TOO_LARGE,
  "size-limit": TOO_LARGE,
  "unsupported-encoding": "This file uses a text encoding the viewer cannot read. Try choosing UTF-8 or UTF-16.",
  "encoding-mismatch": "The chosen encoding does not match the file. Choose Auto or another encoding.",
  "malformed-bytes": "The file is not valid in the chosen encoding. Try another encoding.",
};

/** A CSV file as a table or as its text, with the choices of how to read it. */
export class CsvView {
  private delimiter = "auto";
  private encoding: CsvGridEncoding | "auto" = "auto";
  private showsSource = false;
  /**
   * Null until a table was read, and again after a failure.
   */
  private result: CsvGridResult | null = null;
  /** Also there when the file is no table. */
  private source: string | null = null;
  private readonly readings: LatestReading;
  private readonly sourceButton: HTMLButtonElement;

  constructor(private readonly stage: TableStage) {
    this.readings = new LatestReading(stage);
    this.sourceButton = createViewAction("Source", () => this.toggleSource(), { pressed: false });
    stage.controls.append(
      createSelect({
        attributes: { class: "kit-input table-view-select" },
        label: "Delimiter",
        choices: DELIMITERS,
        onChoose: (value) => {
          this.delimiter = value;
          void this.read();
        },
      }),
      createSelect({
        attributes: { class: "kit-input table-view-select" },
        label: "Encoding",
        choices: ENCODINGS,
        onChoose: (value) => {
          // The cast holds because the choices are "auto" and the keys of `ENCODING_LABELS`.
          this.encoding = value as CsvGridEncoding | "auto";
          void this.read();
        },
      }),
      this.sourceButton,
    );
  }

  /**
   * Starting a reading aborts the one before, so after two quick choices only the second is drawn.
   */
  async read(): Promise<void> {
    const { stage } = this;
    const reading = this.readings.start("options-changed");
    stage.setNotices([]);
    stage.showLoading("Reading table…", () => {
      // Cancelling leaves this reading the latest one, so the message below still appears, unless
      // the view has ended or a newer reading has begun.
      reading.cancel();
      if (reading.isLatest()) stage.showFailure(CANCELLED, { retry: () => void this.read() });
    });
    const { path, viewer } = stage.input;
    try {
      const file = await stage.read(reading.signal);
      if (!file) return;
      const { delimiter, encoding } = this;
      const options = { fileName: path, delimiter, encoding, maxRawBytes: viewer.maxBytes ?? undefined };
      const result = await file.readCsvGrid(options, reading.signal);
      // Both checks are needed: `isLatest` stays true after a cancel, and the signal alone doesn't
      // tell whether the view is still there.
      if (!reading.isLatest() || reading.signal.aborted) return;
      this.result = result;
      this.source = result.source;
      this.draw();
    } catch (error) {
      // An aborted reading may reject as well, and must not replace the message that the cancel
      // button has put up.
      if (reading.isLatest() && !reading.signal.aborted) this.fail(error);
    }
  }

  private toggleSource(): void {
    if (this.source === null) return;
    this.showsSource = !this.showsSource;
    this.sourceButton.setAttribute("aria-pressed", String(this.showsSource));
    // After a malformed file there is a source but no result: the text stays on the stage, and the
    // choice counts for the next table.
    if (this.result) this.draw();
  }

  private fail(error: unknown): void {
    this.result = null;
    this.source = null;
    this.stage.setFacts();
    this.stage.setNotices([]);
    const { source, message } = error as { source?: unknown; message?: unknown };
    // This error brings the text along, so the user still sees the content. The final full stop of
    // the reason goes, since the reason stands in brackets: "Bad quote." becomes "(Bad quote)".
    if (codeOf(error) === "malformed-csv" && typeof source === "string") {
      this.source = source;
      this.stage.showSource(source);
      const reason = String(message).replace(/\.$/, "");
      this.stage.setFailureNotice(
        `This file could not be read as a table (${reason}). Showing the source text instead.`,
      );
    } else this.stage.showFailure(MESSAGES[codeOf(error)] ?? UNREADABLE);
  }

  private draw(): void {
    const { result, stage } = this;
    if (!result) return;
    const { rows, columnCount } = result;
    stage.setFacts(...facts(result));
    const notices = cuts(result);
    // The source comes before the check for rows, so an empty file shows its empty text here and
    // the message only in the table view.
    if (this.showsSource) {
      stage.showSource(result.source);
      if (result.sourceTruncated) notices.push("The source view shows only the beginning of the file.");
    } else if (rows.length === 0) stage.showEmpty("This file is empty.");
    else stage.showGrid({ rows, columnCount, label: `${fileNameOf(stage.input.path)} table` });
    stage.setNotices(notices);
  }
}

function facts({ rows, columnCount, delimiter, delimiterSource, encoding, byteOrderMark }: CsvGridResult): string[] {
  // For ";" this gives "semicolon"; without a match the chain stops before `toLowerCase` and
  // "custom" is used.
  const name =
    DELIMITERS.slice(1)
      .find(([value]) => value === delimiter)?.[1]
      .toLowerCase() ?? "custom";
  return [
    `${name} delimiter (${delimiterSource})`,
    `${ENCODING_LABELS[encoding]}${byteOrderMark ? " with BOM" : ""}`,
    `${formatCount(rows.length)} × ${formatCount(columnCount)}`,
  ];
}

function cuts({ truncatedRows, truncatedColumns, truncatedCells }: CsvGridResult): string[] {
  const { maxRows, maxColumns } = CSV_GRID_LIMITS;
  // A flag that is false stays in the list as false, and the filter takes it out.
  const notices: (string | false)[] = [
    truncatedRows && `Showing the first ${formatCount(maxRows)} rows. Open the file in another app to see the rest.`,
    truncatedColumns && `Showing the first ${formatCount(maxColumns)} columns of wider rows.`,
    truncatedCells && "Some long cells are cut short.",
  ];
  return notices.filter((notice) => notice !== false);
}
