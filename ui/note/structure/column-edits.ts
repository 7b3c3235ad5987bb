/*
 * Works out changes to column regions in a note's body as lists of text replacements, without
 * writing anything itself. An editing function first settles on a body and its parse through
 * `resolveColumnsEvidence`, then finds the region or column, checks the request, and hands its
 * replacements to `plan`, which orders them and works out the resulting body. What can't be done
 * comes back as a refusal with a reason, while `buildColumnsRegionText` throws instead. Ids of
 * regions and columns share one namespace, which both new columns and pasted copies respect.
 */
import { splitSourceLines } from "../text/source-lines";
import {
  type ColumnAppearance,
  type ColumnsLayoutMode,
  DEFAULT_BORDER_WIDTH,
  DEFAULT_MINIMUM_COLUMN_WIDTH,
  generateColumnsId,
  isColumnsId,
  isColumnWidth,
  isManualFill,
  isMaximumAutoWidth,
  isMinimumColumnWidth,
  MAX_COLUMNS,
  MIN_COLUMNS,
  normalizeBorderWidth,
  normalizeColumnColour,
  readColumnMarker,
  resemblesColumnMarker,
  toSixPlaces,
  writeColumnMarker,
  writeEndMarker,
  writeStartMarker,
} from "./column-format";
import { type Column, type ColumnsDocument, type ColumnsRegion, parseColumnsDocument } from "./columns-document";

/** The body to change, its parse, or both. */
export interface ColumnsEditInput {
  /**
   * Once this key is present it counts, even as null or undefined: it then stands for an empty
   * body and isn't filled in from the parse.
   */
  readonly source?: string | null;
  readonly document?: ColumnsDocument | null;
  /** Another name for `document`. */
  readonly parsed?: ColumnsDocument | null;
}

/** One replacement in the expected source. */
export interface ColumnsEdit {
  /**
   * Offsets in `expectedSource`, `to` exclusive. Where both are equal, the edit only inserts.
   */
  readonly from: number;
  readonly to: number;
  /** The text that stands there now. */
  readonly expected: string;
  readonly insert: string;
  readonly label: string;
}

/**
 * Covers just the id within a marker, with offsets in the text that was searched. The renames come
 * in ascending order, so they have to be applied from the last to the first.
 */
export interface ColumnsRename {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** The edits of one change. They hold only while the body still equals `expectedSource`. */
export type ColumnsEditResult<Kind extends string = string, Fields = unknown> =
  | (Readonly<Fields> & {
      readonly kind: Kind;
      readonly ok: true;
      /** False when the body is as asked for already. */
      readonly changed: boolean;
      readonly invalidReason: null;
      /** The last comes first, so that each can be applied without moving the next. */
      readonly edits: readonly ColumnsEdit[];
      readonly expectedSource: string;
      /**
       * `expectedSource` with all edits applied; the same text when `changed` is false.
       */
      readonly resultSource: string;
    })
  | { readonly kind: Kind; readonly ok: false; readonly invalidReason: string };

export interface NewColumnsOptions {
  readonly count?: number;
  readonly regionId?: string | null;
  readonly columnIds?: readonly (string | null | undefined)[];
  readonly widths?: readonly number[];
  readonly minimumColumnWidth?: number;
  /**
   * Asked for ids that weren't requested. When it gives null or undefined, an id is generated
   * instead.
   */
  readonly idFactory?: () => string | null | undefined;
  readonly lineEnding?: string;
}

/** The text of a new region, without a line break after it. */
export function buildColumnsRegionText(options: NewColumnsOptions = {}): string {
  const { count = MIN_COLUMNS, widths, minimumColumnWidth = DEFAULT_MINIMUM_COLUMN_WIDTH, lineEnding = "\n" } = options;
  if (!isColumnCount(count)) throw new TypeError("A Columns region must contain between two and four columns.");
  if (!isMinimumColumnWidth(minimumColumnWidth)) throw new TypeError("The minimum column width is out of range.");
  // Shared by the region and its columns, so a column can't take the region's id either.
  const used = new Set<string>();
  const take = (requested: string | null | undefined, label: string): string => {
    const { id, reason } = allocateColumnsId(used, requested, options.idFactory);
    if (reason !== null) throw new TypeError(`Invalid or duplicate ${label} ID.`);
    return id;
  };
  const regionId = take(options.regionId, "Columns region");
  const columns = Array.from({ length: count }, (_, index) => {
    // Missing widths become 1: three columns with the widths [2] get 2, 1 and 1. Widths beyond the
    // count are ignored.
    const width = widths?.[index] ?? 1;
    if (!isColumnWidth(width)) throw new TypeError("A column width is out of range.");
    return writeColumnMarker(take(options.columnIds?.[index], "Column"), width);
  });
  return [writeStartMarker({ id: regionId, minimumColumnWidth }), ...columns, writeEndMarker(regionId)].join(
    lineEnding,
  );
}

/**
 * Serves both as the request, where all but the region may be left out, and as the settled values
 * in the answer.
 */
export interface ColumnsLayoutFields {
  readonly regionId: string;
  readonly minimumColumnWidth: number;
  readonly maximumAutoWidth: number;
  readonly layoutMode: ColumnsLayoutMode;
}

/** Changes how a region shares its width among its columns. What is left out stays. */
export function setColumnsLayout(
  input: ColumnsEditInput &
    Pick<ColumnsLayoutFields, "regionId"> &
    Partial<ColumnsLayoutFields> & { readonly manualFill?: number; readonly widths?: readonly number[] },
): ColumnsEditResult<"set-columns-layout", ColumnsLayoutFields> {
  const kind = "set-columns-layout";
  const evidence = resolveColumnsEvidence(input);
  if (typeof evidence === "string") return refuse(kind, evidence);
  const { source, document } = evidence;
  const region = findRegion(document, input.regionId);
  if (!region) return refuse(kind, "missing-columns-region");

  const minimumColumnWidth = input.minimumColumnWidth ?? region.minimumColumnWidth;
  if (!isMinimumColumnWidth(minimumColumnWidth)) return refuse(kind, "invalid-minimum-column-width");
  // When only the minimum is raised, the maximum follows: a minimum of 700 lifts a maximum of 640
  // to 700. A maximum given by the caller isn't lifted but refused if it doesn't fit. This needs
  // the minimum checked first.
  const maximumAutoWidth = input.maximumAutoWidth ?? Math.max(region.maximumAutoWidth, minimumColumnWidth);
  if (!isMaximumAutoWidth(maximumAutoWidth, minimumColumnWidth)) return refuse(kind, "invalid-maximum-auto-width");
  const layoutMode = input.layoutMode ?? region.layoutMode;
  if (!["equal", "auto", "manual"].includes(layoutMode)) return refuse(kind, "invalid-layout-mode");
  const fill = input.manualFill ?? region.manualFill;
  if (!isManualFill(fill)) return refuse(kind, "invalid-manual-fill");
  // Equal columns all get 1, and widths given along with that mode are ignored. In the other modes
  // undefined means that the columns keep theirs.
  const widths = layoutMode === "equal" ? region.columns.map(() => 1) : input.widths;
  if (widths && (widths.length !== region.columns.length || !widths.every(isColumnWidth))) {
    return refuse(kind, "invalid-column-widths");
  }
  const manualFill = layoutMode === "equal" ? 1 : toSixPlaces(fill);
  // Checked again after rounding, since a fill such as 1e-7 becomes 0 at six places.
  if (manualFill === 0) return refuse(kind, "invalid-manual-fill");

  const layout = { regionId: region.id, minimumColumnWidth, maximumAutoWidth, layoutMode };
  const edits: ColumnsEdit[] = [];
  if (
    minimumColumnWidth !== region.minimumColumnWidth ||
    maximumAutoWidth !== region.maximumAutoWidth ||
    layoutMode !== region.layoutMode ||
    manualFill !== region.manualFill
  ) {
    // The start marker holds all of these settings, so one change rewrites it whole. The writer
    // takes the region's id as `id`, whereas the answer calls it `regionId`.
    const marker = writeStartMarker({ ...layout, id: region.id, manualFill });
    edits.push(replacement(source, region.markerRange, marker, "columns-layout"));
  }
  region.columns.forEach((column, index) => {
    const width = toSixPlaces(widths?.[index] ?? column.width);
    // Replaces only the number within the marker, so the column's colours and border stay as
    // written. Comparing the rounded width avoids an edit for a difference that couldn't be
    // stored.
    if (width !== column.width) edits.push(replacement(source, column.widthRange, String(width), "column-width"));
  });
  return plan(kind, source, edits, layout);
}

/** Changes a column's border and background. What is left out stays, null clears. */
export function setColumnAppearance(
  input: ColumnsEditInput & { readonly regionId: string; readonly columnId: string } & Partial<ColumnAppearance>,
): ColumnsEditResult<"set-column-appearance", ColumnAppearance & { regionId: string; columnId: string }> {
  const kind = "set-column-appearance";
  const evidence = resolveColumnsEvidence(input);
  if (typeof evidence === "string") return refuse(kind, evidence);
  const { source, document } = evidence;
  // A missing region passes through as undefined, so it is refused as a missing column too.
  const column = findColumn(findRegion(document, input.regionId), input.columnId);
  if (!column) return refuse(kind, "missing-column");
  // `??` wouldn't do here: null is a wish to clear the value and must not fall back to the current
  // one.
  const chosen = <T>(given: T | undefined, current: T): T => (given === undefined ? current : given);
  let appearance: ColumnAppearance;
  try {
    const borderColor = normalizeColumnColour(chosen(input.borderColor, column.borderColor));
    const borderWidth = normalizeBorderWidth(chosen(input.borderWidth, column.borderWidth));
    // A border colour without a width gets the default width, also when the caller clears the
    // width but leaves the colour. Clearing the colour alone keeps the width.
    appearance = {
      borderColor,
      borderWidth: borderWidth ?? (borderColor ? DEFAULT_BORDER_WIDTH : null),
      backgroundColor: normalizeColumnColour(chosen(input.backgroundColor, column.backgroundColor)),
    };
  } catch {
    return refuse(kind, "invalid-column-appearance");
  }
  // The whole marker is written anew, so id and width are passed on to survive. If nothing
  // differs, `plan` drops the edit.
  const marker = writeColumnMarker(column.id, column.width, appearance);
  const edit = replacement(source, column.markerRange, marker, "column-appearance");
  return plan(kind, source, [edit], { regionId: input.regionId, columnId: column.id, ...appearance });
}

/** Adds an empty column that looks like its neighbour: the last one, unless another is named. */
export function addColumn(
  input: ColumnsEditInput & {
    readonly regionId: string;
    readonly columnId?: string | null;
    readonly beforeColumnId?: string | null;
    readonly afterColumnId?: string | null;
    readonly idFactory?: NewColumnsOptions["idFactory"];
    readonly lineEnding?: string;
  },
): ColumnsEditResult<"add-column", { regionId: string; columnId: string }> {
  const kind = "add-column";
  const evidence = resolveColumnsEvidence(input);
  if (typeof evidence === "string") return refuse(kind, evidence);
  const { source, document } = evidence;
  const region = findRegion(document, input.regionId);
  if (!region) return refuse(kind, "missing-columns-region");
  if (region.columns.length >= MAX_COLUMNS) return refuse(kind, "column-limit");
  // Holds the ids of all regions in the body, not just this one's, so the new id is unique across
  // the note.
  const { id, reason } = allocateColumnsId(columnsIdsOf(document.regions), input.columnId, input.idFactory);
  if (reason !== null) return refuse(kind, reason);

  const before = findColumn(region, input.beforeColumnId);
  const after = findColumn(region, input.afterColumnId);
  // Null and undefined both mean that no neighbour is named. A named one that isn't there is
  // refused, or the column would land at the end unasked.
  if ((input.beforeColumnId != null && !before) || (input.afterColumnId != null && !after)) {
    return refuse(kind, "missing-adjacent-column");
  }
  if (before && after) return refuse(kind, "ambiguous-column-position");
  const neighbour = before ?? after ?? region.columns.at(-1);
  // In front of the named column's marker, behind the whole span of the one it follows, or in
  // front of the end marker. Each of these is the start of a line, which is why the new marker
  // brings its own line break.
  const position = before?.markerRange.from ?? after?.spanRange.to ?? region.endMarkerRange.from;
  // The neighbour doubles as the appearance, so border and background are copied along with its
  // width. The neighbour itself keeps its width.
  const marker = writeColumnMarker(id, neighbour?.width ?? 1, neighbour) + (input.lineEnding ?? region.lineEnding);
  const edit = replacement(source, { from: position, to: position }, marker, "column-marker");
  return plan(kind, source, [edit], { regionId: region.id, columnId: id });
}

/** Removes an empty column. A region that keeps only one column gives way to that column's text. */
export function deleteColumn(
  input: ColumnsEditInput & { readonly regionId: string; readonly columnId: string },
): ColumnsEditResult<"delete-column" | "unwrap-columns", { regionId: string; columnId: string; unwrapped: boolean }> {
  const evidence = resolveColumnsEvidence(input);
  if (typeof evidence === "string") return refuse("delete-column", evidence);
  const { source, document } = evidence;
  const region = findRegion(document, input.regionId);
  const column = findColumn(region, input.columnId);
  if (!region || !column) return refuse("delete-column", "missing-column");
  // Blanks and line breaks count as empty and go away with the column.
  if (textOf(source, column.contentRange).trim() !== "") return refuse("delete-column", "column-not-empty");
  const ids = { regionId: region.id, columnId: column.id };
  // Above the minimum, the column's span can go and the region remains. At the minimum, the region
  // would be left with too few columns, so it is unwrapped below.
  if (region.columns.length > MIN_COLUMNS) {
    const edit = replacement(source, column.spanRange, "", "column-marker");
    return plan("delete-column", source, [edit], { ...ids, unwrapped: false });
  }
  const other = region.columns.find((candidate) => candidate !== column);
  const content = other ? textOf(source, other.contentRange) : "";
  // Replaces everything from start to end marker with the other column's text. The line break
  // behind the end marker lies outside, so "Before", "One" and "After" remain on lines of their
  // own.
  const edit = replacement(source, region.sourceRange, content, "columns-unwrap");
  return plan("unwrap-columns", source, [edit], { ...ids, unwrapped: true });
}

/** Puts the columns of a region, each with its text, into another order. */
export function reorderColumns(
  input: ColumnsEditInput & {
    readonly regionId: string;
    readonly columnIds: readonly string[];
    readonly lineEnding?: string;
  },
): ColumnsEditResult<"reorder-columns", { regionId: string; columnIds: readonly string[] }> {
  const kind = "reorder-columns";
  const evidence = resolveColumnsEvidence(input);
  if (typeof evidence === "string") return refuse(kind, evidence);
  const { source, document } = evidence;
  const region = findRegion(document, input.regionId);
  if (!region) return refuse(kind, "missing-columns-region");
  const columnIds = Array.isArray(input.columnIds) ? input.columnIds.map(String) : [];
  // Unknown ids fall out here, which leaves too few columns for the check below.
  const columns = columnIds.flatMap((id) => findColumn(region, id) ?? []);
  // The length catches ids left out or added, the set catches repeated and unknown ones: "a, b, b"
  // has three ids but only two columns.
  if (columnIds.length !== region.columns.length || new Set(columns).size !== region.columns.length) {
    return refuse(kind, "invalid-column-order");
  }
  // Each span ends with the line break before the marker that followed it.
  const text = [
    textOf(source, region.markerRange) + (input.lineEnding ?? region.lineEnding),
    ...columns.map((column) => textOf(source, column.spanRange)),
    textOf(source, region.endMarkerRange),
  ].join("");
  // One edit spans the whole region. With the order and line breaks unchanged, the text equals
  // what stands there and `plan` reports no change.
  const edit = replacement(source, region.sourceRange, text, "columns-reorder");
  return plan(kind, source, [edit], { regionId: region.id, columnIds });
}

/**
 * What gives the columns of a text new ids where they are `taken`, as in a copy: of two regions with the same ids, only
 * one is shown as columns.
 */
export function renameTakenColumns(text: string, taken: ReadonlySet<string>): readonly ColumnsRename[] {
  if (taken.size === 0 || !resemblesColumnMarker(text)) return [];
  // Remembers the new id for each old one, so that the start and end markers of a region still
  // match after the renaming.
  const fresh = new Map<string, string>();
  return splitSourceLines(text).flatMap(({ text: line, start }) => {
    const id = readColumnMarker(line)?.id;
    if (id === undefined || !taken.has(id)) return [];
    const insert = fresh.get(id) ?? generateColumnsId();
    fresh.set(id, insert);
    // The id starts right behind " id=". In "<!-- quimbel:columns-end id=r -->" that is found at
    // 24, so the id covers 28 to 29, plus the line's start.
    const from = start + line.indexOf(" id=") + " id=".length;
    return [{ from, to: from + id.length, insert }];
  });
}

/** A text as it can go into a note that may hold the same columns. */
export function withOwnColumns(text: string, note: string): string {
  if (!resemblesColumnMarker(text)) return text;
  const renames = renameTakenColumns(text, columnsIdsOf(parseColumnsDocument(note).regions));
  // Goes from the last rename to the first, because a new id of another length would shift the
  // offsets behind it.
  return renames.reduceRight(
    (renamed, { from, to, insert }) => renamed.slice(0, from) + insert + renamed.slice(to),
    text,
  );
}

/** The body of an edit and its parse, unless the parse is of another text. */
export function resolveColumnsEvidence(
  input: ColumnsEditInput,
): { source: string; document: ColumnsDocument } | "stale-parse-evidence" {
  const given = input.document ?? input.parsed;
  const source = Object.hasOwn(input, "source") ? (input.source ?? "") : (given?.source ?? "");
  const document = given ?? parseColumnsDocument(source);
  // Offsets from a parse of another text would cut in the wrong places, so the two texts must be
  // equal in full. A caller that passes only a parse gets its own source back and can't fail here.
  return document.source === source ? { source, document } : "stale-parse-evidence";
}

function isColumnCount(count: number): boolean {
  return Number.isInteger(count) && count >= MIN_COLUMNS && count <= MAX_COLUMNS;
}

/**
 * Region and column ids go into one set, as neither may repeat the other.
 */
export function columnsIdsOf(regions: readonly ColumnsRegion[]): Set<string> {
  return new Set(regions.flatMap((region) => [region.id, ...region.columns.map((column) => column.id)]));
}

/**
 * Ends the search when a factory keeps returning ids that are taken or not valid.
 */
const ID_ATTEMPTS = 20;

/** Takes the requested id or finds a free one, and adds it to the used ones. */
function allocateColumnsId(
  used: Set<string>,
  requested: string | null | undefined,
  idFactory: NewColumnsOptions["idFactory"],
): { id: string; reason: null } | { id: null; reason: string } {
  let id: string | null = requested == null ? null : String(requested);
  if (id !== null && !isColumnsId(id)) return { id: null, reason: "invalid-column-id" };
  // Runs only when no id was requested: a requested id is taken as it is or refused, not swapped
  // for another.
  for (let attempt = 0; id === null && attempt < ID_ATTEMPTS; attempt += 1) {
    const candidate = String(idFactory?.() ?? generateColumnsId());
    if (isColumnsId(candidate) && !used.has(candidate)) id = candidate;
  }
  // Reached with null when all attempts failed, or with a requested id that is already in use.
  // Both are reported as a conflict.
  if (id === null || used.has(id)) return { id: null, reason: "column-id-conflict" };
  used.add(id);
  return { id, reason: null };
}

function findRegion(document: ColumnsDocument, id: string): ColumnsRegion | undefined {
  return document.regions.find((region) => region.id === id);
}

function findColumn(region: ColumnsRegion | undefined, id: string | null | undefined): Column | undefined {
  return region?.columns.find((column) => column.id === id);
}

interface TextSpan {
  readonly from: number;
  readonly to: number;
}

function textOf(source: string, { from, to }: TextSpan): string {
  return source.slice(from, to);
}

/**
 * Takes the present text along as `expected`, which lets `plan` drop edits that change nothing and
 * a caller check the place before writing.
 */
function replacement(source: string, { from, to }: TextSpan, insert: string, label: string): ColumnsEdit {
  return { from, to, expected: source.slice(from, to), insert, label };
}

function refuse<Kind extends string>(kind: Kind, invalidReason: string) {
  return Object.freeze({ kind, ok: false as const, invalidReason });
}

function plan<Kind extends string, Fields>(kind: Kind, source: string, all: readonly ColumnsEdit[], fields: Fields) {
  // Where two edits start at the same offset, the longer goes first, so a pure insertion there
  // lands in front of the replaced text. The filter makes a new array, so sorting leaves the
  // caller's list alone.
  const edits = all.filter((edit) => edit.insert !== edit.expected).sort((a, b) => b.from - a.from || b.to - a.to);
  let resultSource = source;
  for (const { from, to, insert } of edits) {
    // All offsets refer to the original source. Working from the end keeps them right, since each
    // replacement shifts only text that is already done.
    resultSource = resultSource.slice(0, from) + insert + resultSource.slice(to);
  }
  // The fields come first, so that none of them can override `kind`, `ok` or the edits.
  return Object.freeze({
    ...fields,
    kind,
    ok: true as const,
    changed: edits.length > 0,
    invalidReason: null,
    edits: Object.freeze(edits),
    expectedSource: source,
    resultSource,
  });
}
