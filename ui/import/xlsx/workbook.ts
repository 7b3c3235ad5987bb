/*
 * Opens a spreadsheet package, checks that it is a kind the caller accepts, and lists the sheets
 * that have cells. The relationships of the main part lead to the sheets, shared texts and styles,
 * which the readers below stream on request with limits and budget from the same Workbook. Shared
 * texts and styles are both addressed by position, so their order in the file has to be kept.
 */
import { normalizeOfficeError, OfficePackageError, OfficeParseStop } from "../ooxml/errors";
import { findRelationshipTarget, type OfficePackage, openOfficePackage, relationshipHasType } from "../ooxml/package";
import { localXmlName, streamOfficeXml, xmlAttribute } from "../ooxml/xml";
import { decodeSigns } from "./cell-text";
import { XLSX_COUNTERS, type XlsxReaderLimits } from "./limits";
import { builtInFormat, classifyFormat, type NumberFormat } from "./number-formats";

/**
 * Both hidden forms count as not visible when a default sheet is chosen.
 */
export type SheetState = "visible" | "hidden" | "veryHidden";

export interface WorkbookSheet {
  readonly name: string;
  readonly state: SheetState;
  /** The entry that holds its cells. */
  readonly path: string;
}

/**
 * Holds an open archive, so it can be read from only until the caller closes that.
 */
export interface Workbook {
  readonly package: OfficePackage;
  /** The entry from which all others are found. */
  readonly main: string;
  readonly limits: XlsxReaderLimits;
  /**
   * In the order of the workbook, without the entries that have no worksheet part.
   */
  readonly sheets: readonly WorkbookSheet[];
  readonly date1904: boolean;
}

/** Which workbooks a reading takes. */
export interface WorkbookMode {
  readonly extensions: RegExp;
  readonly contentTypes: ReadonlySet<string>;
}

export interface WorkbookOptions {
  readonly fileName: string;
  readonly signal?: AbortSignal | null | undefined;
}

/**
 * The transitional and the strict form of the format use the same element names in different
 * namespaces, and both are taken.
 */
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const STRICT_MAIN = "http://purl.oclc.org/ooxml/spreadsheetml/main";
export const SPREADSHEET_NAMESPACES: ReadonlySet<string> = new Set([MAIN, STRICT_MAIN]);

/** Opens a workbook and finds its sheets. The caller closes the archive of its package. */
export async function openWorkbook(
  bytes: Uint8Array,
  { fileName, signal }: WorkbookOptions,
  mode: WorkbookMode,
  limits: XlsxReaderLimits,
): Promise<Workbook> {
  // The cheapest test comes first: a wrong extension is refused before the bytes are opened.
  if (!mode.extensions.test(fileName)) throw new OfficePackageError("unsupported-extension");
  const opened = await openOfficePackage(bytes, { limits, signal, counters: XLSX_COUNTERS });
  try {
    // The empty key stands for the relationships of the package itself, which name the main part;
    // its place isn't assumed.
    const main = findRelationshipTarget(opened.relationships.get(""), "officeDocument");
    if (main === null) throw new OfficePackageError("unsupported-workbook", { entry: "_rels/.rels" });
    const type = opened.contentTypes.get(main) ?? "";
    if (!mode.contentTypes.has(type)) {
      // Macro workbooks get a code of their own, so a caller can tell them from other unsupported
      // kinds.
      const code = /macro|vba/i.test(type) ? "macro-workbook" : "unsupported-workbook";
      throw new OfficePackageError(code, { entry: main });
    }
    return { package: opened, main, limits, ...(await readWorkbookPart(opened, main, limits)) };
  } catch (error) {
    // On failure the caller gets no Workbook and has nothing to close, so the archive is closed
    // here. A failure to close mustn't hide the first error.
    await opened.archive.close().catch(() => {});
    throw normalizeOfficeError(error, signal);
  }
}

async function readWorkbookPart(
  { archive, relationships, features }: OfficePackage,
  main: string,
  limits: XlsxReaderLimits,
): Promise<Pick<Workbook, "sheets" | "date1904">> {
  const place = { entry: main };
  const targets = new Map((relationships.get(main) ?? []).map((relationship) => [relationship.id, relationship]));
  const sheets: WorkbookSheet[] = [];
  const names = new Set<string>();
  let date1904 = false;
  // Links in cells lead elsewhere, too, but bring nothing from there.
  features.externalReferences = false;
  await streamOfficeXml(archive.requiredEntry(main), archive.budget, {
    root: "workbook",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified, attributes) {
      const name = localXmlName(qualified);
      // Selects the date system that starts in 1904. When the attribute is absent, the result
      // stays false.
      if (name === "workbookPr") date1904 = /^(?:1|true)$/.test(attributes["date1904"] ?? "");
      else if (name === "externalReference") features.externalReferences = true;
      else if (name === "sheet") {
        // Counted before the entries without cells are passed over, so charts and dialogs use up
        // the limit as well.
        archive.budget.increment("sheets", limits.maxSheets, "sheet-limit", place);
        const sheet = { name: attributes["name"] ?? "", state: attributes["state"] ?? "visible" };
        const target = targets.get(xmlAttribute(attributes, "id") ?? "");
        // A sheet that is a chart, a dialog or a macro has no cells to show, and neither has one whose part is missing.
        if (!target || !relationshipHasType(target, "worksheet") || !archive.entry(target.resolvedTarget)) return;
        const folded = sheet.name.toLocaleLowerCase("en-US");
        // These checks come after the return above, so an odd name or state on an entry without
        // cells refuses nothing.
        if (sheet.name === "" || !isSheetState(sheet.state) || names.has(folded))
          throw new OfficePackageError("unsupported-workbook", { ...place, sheet: sheet.name });
        names.add(folded);
        sheets.push(Object.freeze({ name: sheet.name, state: sheet.state, path: target.resolvedTarget }));
      }
    },
  });
  // A workbook made up of charts alone ends here, since there is nothing to read.
  if (sheets.length === 0) throw new OfficePackageError("unsupported-workbook", place);
  return { sheets: Object.freeze(sheets), date1904 };
}

const isSheetState = (state: string): state is SheetState => ["visible", "hidden", "veryHidden"].includes(state);

/**
 * Reads the texts that cells share, in order. Ends early once `take` answers false, since the first rows mostly need
 * the first texts alone.
 */
export async function readSharedStrings(
  { package: { archive, relationships }, main, limits }: Workbook,
  take: (text: string, index: number) => boolean,
): Promise<void> {
  const entry = archive.entry(findRelationshipTarget(relationships.get(main), "sharedStrings") ?? "");
  // A workbook without shared texts is valid; take is then not called at all.
  if (!entry) return;
  const { budget } = archive;
  const place = { entry: entry.filename };
  const fail = (code: string) => {
    throw new OfficePackageError(code, place);
  };
  // Null means that no item is open. An empty text is an open item without content, and it still
  // takes up an index, which keeps the later ones in line with the cells.
  let item: string | null = null;
  let isText = false;
  let phonetic = 0;
  let index = 0;
  let total = 0;
  let isDone = false;
  await streamOfficeXml(entry, budget, {
    root: "sst",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified) {
      switch (localXmlName(qualified)) {
        case "si":
          if (item !== null) fail("malformed-xml");
          item = "";
          break;
        case "t":
          // An item may have several text runs, which are joined, while phonetic hints are left
          // out: runs ab and c with a hint between them give abc.
          isText = phonetic === 0;
          break;
        case "rPh":
          phonetic++;
      }
    },
    text(text) {
      if (item !== null && isText) item += text;
    },
    close(qualified) {
      const name = localXmlName(qualified);
      if (name === "t") isText = false;
      else if (name === "rPh") phonetic--;
      // Once take has declined, no further item may reach it.
      if (name !== "si" || item === null || isDone) return;
      budget.increment("sharedStrings", limits.maxSharedStrings, "shared-string-limit", place);
      // The length is measured and charged before signs are decoded and the text is handed on, so
      // a text past the limit doesn't reach the caller.
      total += item.length;
      if (total > limits.maxSharedStringCodeUnits) fail("shared-string-limit");
      budget.text(item.length, place);
      isDone = !take(decodeSigns(item), index++);
      item = null;
      // Breaks off the stream when the caller has enough, so the rest of the part isn't read.
      if (isDone) throw new OfficeParseStop();
    },
  });
}

/** What the number formats of the cells' styles show, by the styles' places in their list. */
export async function readStyles({
  package: { archive, relationships },
  main,
  limits,
}: Workbook): Promise<readonly NumberFormat[]> {
  const entry = archive.entry(findRelationshipTarget(relationships.get(main), "styles") ?? "");
  // Without a styles part the list is empty, and a cell's style number finds no format in it.
  if (!entry) return [];
  const { budget } = archive;
  const place = { entry: entry.filename };
  const formats = new Map<number, NumberFormat>();
  const styles: NumberFormat[] = [];
  let codeUnits = 0;
  /** Formats of other kinds stand in other lists. */
  let list: "numFmts" | "cellXfs" | null = null;
  await streamOfficeXml(entry, budget, {
    root: "styleSheet",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified, attributes) {
      const name = localXmlName(qualified);
      const id = Number(attributes["numFmtId"] ?? 0);
      if (name === "numFmts" || name === "cellXfs") list = name;
      else if (name === "numFmt" && list === "numFmts") {
        const code = attributes["formatCode"] ?? "";
        codeUnits += code.length;
        // The size is tested before adding, so at most maxStyles formats are kept, and their codes
        // are limited in total length.
        if (formats.size >= limits.maxStyles || codeUnits > limits.maxStyleCodeUnits)
          throw new OfficePackageError("style-limit", place);
        budget.allocation(code.length, place);
        formats.set(id, classifyFormat(code));
      } else if (name === "xf" && list === "cellXfs") {
        budget.increment("styles", limits.maxStyles, "style-limit", place);
        // Looks at the formats gathered so far, which relies on numFmts standing before cellXfs in
        // the file. The workbook's own format wins over a built-in one with the same number, and a
        // style without a number uses 0.
        styles.push(formats.get(id) ?? builtInFormat(id));
      }
    },
    close(qualified) {
      if (localXmlName(qualified) === list) list = null;
    },
  });
  return styles;
}
