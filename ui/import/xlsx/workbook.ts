import { normalizeOfficeError, OfficePackageError, OfficeParseStop } from "../ooxml/errors";
import type { OfficePackagePolicy } from "../ooxml/features";
import { findRelationshipTarget, type OfficePackage, openOfficePackage, relationshipHasType } from "../ooxml/package";
import { localXmlName, streamOfficeXml, xmlAttribute } from "../ooxml/xml";
import { decodeSigns, EXTERNAL_REFERENCE } from "./cell-text";
import { MAX_FORMAT_CODE, MAX_SHARED_STRING, XLSX_COUNTERS, type XlsxReaderLimits } from "./limits";
import { builtInFormat, classifyFormat, type NumberFormat } from "./number-formats";

export type SheetState = "visible" | "hidden" | "veryHidden";

export interface WorkbookSheet {
  readonly name: string;
  readonly state: SheetState;
  /** The entry that holds its cells. */
  readonly path: string;
}

export interface Workbook {
  readonly package: OfficePackage;
  readonly limits: XlsxReaderLimits;
  readonly sheets: readonly WorkbookSheet[];
  readonly date1904: boolean;
}

/** How a workbook is read: strictly for imports, or to look at. */
export interface WorkbookMode {
  readonly isStrict: boolean;
  readonly policy: OfficePackagePolicy;
  readonly extensions: RegExp;
  readonly contentTypes: ReadonlySet<string>;
}

export interface WorkbookOptions {
  readonly fileName: string;
  readonly signal?: AbortSignal | null | undefined;
}

const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const STRICT_MAIN = "http://purl.oclc.org/ooxml/spreadsheetml/main";
export const SPREADSHEET_NAMESPACES: ReadonlySet<string> = new Set([MAIN, STRICT_MAIN]);
const WORKBOOK = "xl/workbook.xml";
const MAX_SHEET_NAME = 128;

/** Opens a workbook and finds its sheets. The caller closes the archive of its package. */
export async function openWorkbook(
  bytes: Uint8Array,
  { fileName, signal }: WorkbookOptions,
  mode: WorkbookMode,
  limits: XlsxReaderLimits,
): Promise<Workbook> {
  if (!mode.extensions.test(fileName)) throw new OfficePackageError("unsupported-extension");
  const opened = await openOfficePackage(bytes, { limits, policy: mode.policy, signal, counters: XLSX_COUNTERS });
  try {
    const main = findRelationshipTarget(opened.relationships.get(""), "officeDocument");
    if (main !== WORKBOOK) throw new OfficePackageError("unsupported-workbook", { entry: main ?? "_rels/.rels" });
    const type = opened.contentTypes.get(WORKBOOK) ?? "";
    if (!mode.contentTypes.has(type)) {
      const code = /macro|vba/i.test(type) ? "macro-workbook" : "unsupported-workbook";
      throw new OfficePackageError(code, { entry: WORKBOOK });
    }
    const workbook = await readWorkbookPart(opened, limits, mode.isStrict);
    for (const sheet of workbook.sheets) opened.archive.requiredEntry(sheet.path);
    return { package: opened, limits, ...workbook };
  } catch (error) {
    await opened.archive.close().catch(() => {});
    throw normalizeOfficeError(error, signal);
  }
}

async function readWorkbookPart(
  { archive, relationships, features }: OfficePackage,
  limits: XlsxReaderLimits,
  isStrict: boolean,
): Promise<Pick<Workbook, "sheets" | "date1904">> {
  const place = { entry: WORKBOOK };
  const targets = new Map((relationships.get(WORKBOOK) ?? []).map((relationship) => [relationship.id, relationship]));
  const sheets: WorkbookSheet[] = [];
  const names = new Set<string>();
  let date1904 = false;
  let isInName = false;
  let definedName = "";
  await streamOfficeXml(archive.requiredEntry(WORKBOOK), archive.budget, {
    root: "workbook",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified, attributes) {
      const name = localXmlName(qualified);
      if (name === "workbookPr") date1904 = /^(?:1|true)$/.test(attributes["date1904"] ?? "");
      else if (name === "definedName") {
        isInName = true;
        definedName = "";
      } else if (name === "externalReferences" || name === "externalReference") {
        if (isStrict) throw new OfficePackageError("external-link", place);
        features.externalReferences = true;
      } else if (name === "sheet") {
        archive.budget.increment("sheets", limits.maxSheets, "sheet-limit", place);
        const sheet = { name: attributes["name"] ?? "", state: attributes["state"] ?? "visible" };
        const target = targets.get(xmlAttribute(attributes, "id") ?? "");
        // A sheet that is a chart, a dialog or a macro has no cells to show.
        if (target && !relationshipHasType(target, "worksheet")) return;
        const folded = sheet.name.toLocaleLowerCase("en-US");
        if (
          !target ||
          sheet.name === "" ||
          sheet.name.length > MAX_SHEET_NAME ||
          !isSheetState(sheet.state) ||
          names.has(folded)
        )
          throw new OfficePackageError("unsupported-workbook", { ...place, sheet: sheet.name });
        names.add(folded);
        sheets.push(Object.freeze({ name: sheet.name, state: sheet.state, path: target.resolvedTarget }));
      }
    },
    text(text) {
      if (isInName) definedName += text;
    },
    close(qualified) {
      if (localXmlName(qualified) !== "definedName") return;
      isInName = false;
      if (isStrict && EXTERNAL_REFERENCE.test(definedName)) throw new OfficePackageError("external-link", place);
    },
  });
  if (sheets.length === 0) throw new OfficePackageError("unsupported-workbook", place);
  return { sheets: Object.freeze(sheets), date1904 };
}

const isSheetState = (state: string): state is SheetState => ["visible", "hidden", "veryHidden"].includes(state);

/**
 * Reads the texts that cells share, in order. Ends early once `take` answers false, since the first rows mostly need
 * the first texts alone.
 */
export async function readSharedStrings(
  { package: { archive, relationships }, limits }: Workbook,
  take: (text: string, index: number) => boolean,
): Promise<void> {
  const path = findRelationshipTarget(relationships.get(WORKBOOK), "sharedStrings");
  if (!path) return;
  const { budget } = archive;
  const place = { entry: path };
  const fail = (code: string) => {
    throw new OfficePackageError(code, place);
  };
  let item: string | null = null;
  let isText = false;
  let phonetic = 0;
  let index = 0;
  let total = 0;
  let isDone = false;
  await streamOfficeXml(archive.requiredEntry(path), budget, {
    root: "sst",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified, attributes) {
      switch (localXmlName(qualified)) {
        case "sst":
          for (const count of [attributes["count"], attributes["uniqueCount"]])
            if (Number(count ?? 0) > limits.maxSharedStrings) fail("shared-string-limit");
          break;
        case "si":
          if (item !== null) fail("malformed-xml");
          item = "";
          break;
        case "t":
          isText = phonetic === 0;
          break;
        case "rPh":
          phonetic++;
      }
    },
    text(text) {
      if (item === null || !isText) return;
      item += text;
      if (item.length > MAX_SHARED_STRING) fail("code-unit-limit");
    },
    close(qualified) {
      const name = localXmlName(qualified);
      if (name === "t") isText = false;
      else if (name === "rPh") phonetic--;
      if (name !== "si" || item === null || isDone) return;
      budget.increment("sharedStrings", limits.maxSharedStrings, "shared-string-limit", place);
      total += item.length;
      if (total > limits.maxSharedStringCodeUnits) fail("shared-string-limit");
      budget.text(item.length, place);
      isDone = !take(decodeSigns(item), index++);
      item = null;
      if (isDone) throw new OfficeParseStop();
    },
  });
}

/** What the number formats of the cells' styles show, by the styles' places in their list. */
export async function readStyles({
  package: { archive, relationships },
  limits,
}: Workbook): Promise<readonly NumberFormat[]> {
  const path = findRelationshipTarget(relationships.get(WORKBOOK), "styles");
  if (!path) return [];
  const { budget } = archive;
  const place = { entry: path };
  const fail = () => {
    throw new OfficePackageError("style-limit", place);
  };
  const wholeNumber = (text: string) => (/^\d+$/.test(text) ? Number(text) : fail()) as number;
  const formats = new Map<number, NumberFormat>();
  const styles: NumberFormat[] = [];
  const collections = new Set<string>();
  let records = 0;
  let codeUnits = 0;
  let isInCellFormats = false;
  await streamOfficeXml(archive.requiredEntry(path), budget, {
    root: "styleSheet",
    namespaces: SPREADSHEET_NAMESPACES,
    open(qualified, attributes) {
      const name = localXmlName(qualified);
      if (STYLE_COLLECTIONS.has(name)) {
        if (collections.has(name) || Number(attributes["count"] ?? 0) > limits.maxStyles) fail();
        collections.add(name);
        if (name === "cellXfs") isInCellFormats = true;
      } else if (STYLE_RECORDS.has(name) && ++records > limits.maxStyles) fail();
      if (name === "numFmt" && collections.has("numFmts") && !collections.has("dxfs")) {
        const id = wholeNumber(attributes["numFmtId"] ?? "");
        const code = attributes["formatCode"] ?? "";
        codeUnits += code.length;
        if (code.length > MAX_FORMAT_CODE || codeUnits > limits.maxStyleCodeUnits || formats.has(id)) fail();
        budget.allocation(code.length, place);
        formats.set(id, classifyFormat(code));
      } else if (name === "xf" && isInCellFormats) {
        budget.increment("styles", limits.maxStyles, "style-limit", place);
        const id = wholeNumber(attributes["numFmtId"] ?? "0");
        styles.push(formats.get(id) ?? builtInFormat(id));
      }
    },
    close(qualified) {
      if (localXmlName(qualified) === "cellXfs") isInCellFormats = false;
    },
  });
  return styles;
}

const STYLE_COLLECTIONS = new Set(["numFmts", "fonts", "fills", "borders", "cellStyleXfs", "cellXfs", "dxfs"]);
const STYLE_RECORDS = new Set(["numFmt", "font", "fill", "border", "cellStyle", "dxf"]);
