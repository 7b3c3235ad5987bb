/*
 * Builds small Office packages in memory, so that tests need no files. Markup for single parts is
 * put together from strings, `testWorkbook` arranges such parts into a spreadsheet, and
 * `testPackage` adds the content types and the package's own relationships before zipping
 * everything. Values go into the markup unescaped, so a caller has to escape signs such as "&"
 * itself, and can also write broken markup on purpose.
 */
import { strToU8, type Zippable, zipSync } from "fflate";

const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
export const SPREADSHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";

/** [id, kind of relationship, target], and "External" for what lies outside. */
export type TestRelationship = readonly [string, string, string, "External"?];

/**
 * The kind is only the last word of the type: "image" becomes an address ending in "/image", which
 * is the ending that `relationshipHasType` looks for.
 */
export function relationshipsXml(relationships: readonly TestRelationship[]): string {
  const items = relationships.map(
    ([id, type, target, mode]) =>
      `<Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${target}"${mode ? ` TargetMode="${mode}"` : ""}/>`,
  );
  return `<Relationships xmlns="${PACKAGE}/relationships">${items.join("")}</Relationships>`;
}

/** A package whose main part is `main`, of the given content type. Parts that are given as null are left out. */
export function testPackage(
  main: readonly [name: string, contentType: string],
  parts: Readonly<Record<string, string | Uint8Array | null>>,
): Uint8Array {
  const files: Zippable = {};
  // The caller's parts are spread last, so they win over the two defaults of the same names.
  const all = {
    "[Content_Types].xml": `<Types xmlns="${PACKAGE}/content-types"><Override PartName="/${main[0]}" ContentType="${main[1]}"/></Types>`,
    "_rels/.rels": relationshipsXml([["r1", "officeDocument", main[0]]]),
    ...parts,
  };
  for (const [name, part] of Object.entries(all)) {
    // Only null leaves a part out; an empty string still makes an entry, with no bytes in it.
    if (part !== null) files[name] = typeof part === "string" ? strToU8(part) : part;
  }
  return zipSync(files);
}

const WORKBOOK_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml";

export interface TestWorkbook {
  /** The contents of each sheet's element, by its name. */
  readonly sheets: Readonly<Record<string, string>>;
  /**
   * By sheet name; a sheet not named here is "visible".
   */
  readonly states?: Readonly<Record<string, string>>;
  /**
   * The markup within each shared string. An empty list still writes the table, while leaving it
   * out writes neither part nor relationship.
   */
  readonly texts?: readonly string[];
  readonly styles?: string;
  /**
   * Markup that goes into the workbook before its list of sheets.
   */
  readonly properties?: string;
  readonly contentType?: string;
  /**
   * Added last, so they can replace a part made here, or drop it with null.
   */
  readonly parts?: Readonly<Record<string, string | Uint8Array | null>>;
}

export function testWorkbook({
  sheets,
  states = {},
  texts,
  styles,
  properties = "",
  ...more
}: TestWorkbook): Uint8Array {
  // The position ties a sheet's three places together: the second has sheetId 2, relationship s1
  // and the file sheet1.xml. Names that are whole numbers, such as "2", come first in ascending
  // order, whatever order the caller wrote.
  const names = Object.keys(sheets);
  const list = names.map(
    (name, index) =>
      `<sheet name="${name}" sheetId="${index + 1}" r:id="s${index}" state="${states[name] ?? "visible"}"/>`,
  );
  return testPackage(["xl/workbook.xml", more.contentType ?? WORKBOOK_TYPE], {
    "xl/workbook.xml": `<workbook xmlns="${SPREADSHEET}" xmlns:r="${OFFICE}">${properties}<sheets>${list.join("")}</sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relationshipsXml([
      ...names.map((_, index) => [`s${index}`, "worksheet", `worksheets/sheet${index}.xml`] as const),
      ...(texts ? [["t", "sharedStrings", "sharedStrings.xml"] as const] : []),
      ...(styles ? [["y", "styles", "styles.xml"] as const] : []),
    ]),
    ...Object.fromEntries(
      names.map((name, index) => [
        `xl/worksheets/sheet${index}.xml`,
        `<worksheet xmlns="${SPREADSHEET}">${sheets[name]}</worksheet>`,
      ]),
    ),
    "xl/sharedStrings.xml": texts
      ? `<sst xmlns="${SPREADSHEET}">${texts.map((text) => `<si>${text}</si>`).join("")}</sst>`
      : null,
    "xl/styles.xml": styles ? `<styleSheet xmlns="${SPREADSHEET}">${styles}</styleSheet>` : null,
    ...more.parts,
  });
}

/** The data of a sheet. Each row is its number and its cells as markup. */
export const sheetData = (...rows: readonly (readonly [number, string])[]): string =>
  `<sheetData>${rows.map(([number, cells]) => `<row r="${number}">${cells}</row>`).join("")}</sheetData>`;

/** A cell of a text of its own. */
export const textCell = (reference: string, text: string): string =>
  `<c r="${reference}" t="inlineStr"><is><t>${text}</t></is></c>`;
