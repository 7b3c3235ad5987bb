/*
 * Compares the local and incoming versions of a file in the way that suits its kind, and returns
 * either a list of differences or the reason why there is none. inspectConflictEvidence first
 * rules out versions that are missing, too large or unreadable, then hands the texts to the
 * canvas, JSON or note comparison. These add what they find to one shared Findings object, which
 * limits both the work and the number of entries. The ancestor takes part in the canvas
 * comparison; the others look at the two sides alone. Ink pages are only counted by strokes.
 */
import { compareText, isPlainObject, jsonEqual } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { type CanvasChange, classifyCanvasThreeWay } from "../../records/canvas/three-way-classify";
import { parseInkDocument } from "../../records/ink/ink-document";
import { identityMapOf } from "../../records/search/identity-order";
import type {
  CanvasChangeCategory,
  ConflictChange,
  ConflictEvidenceSide,
  ConflictInspection,
  ConflictInspectionEntry,
  OpaqueReason,
} from "../../records/sync/conflict-inspection";
import { type SyncedFileKind, syncedFileKind } from "../../records/sync/path-kinds";
import { readJson } from "../merge/json-merge";
import { splitNote } from "../merge/note-frontmatter";
import { differingPlaces } from "./compare-texts";
import type { ConflictVersions } from "./evidence";

/** Larger versions are kept, but not compared: it happens while other files wait. */
const MAX_BYTES = 4 * 1024 * 1024;
/** As many differences as a person may want to read. */
const MAX_ENTRIES = 60;
/**
 * Together with the depth, this bounds how much of a JSON document is walked; reaching either
 * limit marks the result as truncated.
 */
const MAX_VALUES = 20_000;
const MAX_DEPTH = 64;

const JSON_KINDS: readonly SyncedFileKind[] = [
  "favourites",
  "tasks-view",
  "task-occurrences",
  "link-bindings",
  "property-audit",
  "json",
];

/** Tells what differs between the two versions of a file. Never fails: what can't be compared is said to be opaque. */
export function inspectConflictEvidence(path: string, versions: ConflictVersions): ConflictInspection {
  const sides = [versions.ancestor, versions.local, versions.incoming];
  const kind = syncedFileKind(path);
  // The ancestor is skipped here, since notes and JSON can be compared without it. An absent side
  // passes as well: it is a deletion, not lost evidence.
  if (sides.slice(1).some(({ availability }) => availability === "unavailable")) return opaque("evidence-unavailable");
  if (sides.some((side) => side.availability === "available" && side.bytes.length > MAX_BYTES)) {
    return opaque("input-too-large");
  }
  if (kind === "opaque") return opaque("unsupported-format");
  if (kind === "ink") return inspectInk(versions);
  // From here on undefined means that there is no text for a side, and null that its bytes are no
  // UTF-8. The two must stay apart, as null ends the inspection.
  const texts = sides.map((side) => (side.availability === "available" ? decodeUtf8(side.bytes) : undefined));
  if (texts.includes(null)) return opaque("invalid-utf8");
  const [base, ours, theirs] = texts as (string | undefined)[];
  const found = new Findings();
  // A three-way comparison needs all three texts. Without them, or when one is no canvas, the file
  // is compared as JSON below. compareCanvases adds nothing before it returns false, so the
  // findings are still empty then.
  if (kind === "canvas" && base !== undefined && ours !== undefined && theirs !== undefined) {
    if (compareCanvases(found, base, ours, theirs)) return found.inspection("canvas");
  }
  if (kind === "canvas" || kind === "drawing" || JSON_KINDS.includes(kind)) {
    // An absent side stays undefined and is not taken for damaged, so that a deleted file appears
    // as one added or removed value at the root.
    const values = [ours, theirs].map((text) => (text === undefined ? undefined : (readJson(text) ?? DAMAGED)));
    if (values.includes(DAMAGED)) return opaque("malformed-json");
    compareJson(found, "", values[0], values[1]);
    return found.inspection("json");
  }
  if (ours === undefined || theirs === undefined) {
    found.add({ kind: "file-presence", change: ours === undefined ? "added" : "removed" });
  }
  const isNote = kind === "note";
  // A missing side counts as empty text, so the content of the other one is told as well, after
  // the entry for the file itself.
  compareNotes(found, isNote, ours ?? "", theirs ?? "");
  return found.inspection(isNote ? "markdown" : "text");
}

/**
 * A symbol can't be equal to anything that was read from a file.
 */
const DAMAGED = Symbol("damaged");

const opaque = (reason: OpaqueReason): ConflictInspection => ({ kind: "opaque", reason });

/**
 * Collects the differences of one inspection and keeps count of the values looked at. The total
 * goes on counting after the entries are full.
 */
class Findings {
  private readonly entries: ConflictInspectionEntry[] = [];
  private total = 0;
  private isCut = false;
  private values = 0;

  add(entry: ConflictInspectionEntry): void {
    this.total += 1;
    if (this.entries.length < MAX_ENTRIES) this.entries.push(entry);
  }

  /** Whether there is room to look into one more value. */
  mayLook(depth: number): boolean {
    this.values += 1;
    if (this.values <= MAX_VALUES && depth <= MAX_DEPTH) return true;
    this.isCut = true;
    return false;
  }

  /**
   * With 75 differences this gives 60 entries, a total of 75 and truncated true. The array is
   * handed over without a copy, so nothing may be added afterwards.
   */
  inspection(kind: "markdown" | "text" | "json" | "canvas"): ConflictInspection {
    return { kind, entries: this.entries, total: this.total, truncated: this.isCut || this.total > MAX_ENTRIES };
  }
}

function compareNotes(found: Findings, hasHeader: boolean, ours: string, theirs: string): void {
  const [left, right] = [ours, theirs].map((text) => (hasHeader ? splitNote(text) : { frontmatter: {}, body: text }));
  const names = new Set([left!, right!].flatMap(({ frontmatter }) => Object.keys(frontmatter)));
  // Sorted, so that the order of the entries doesn't depend on the order of the properties in
  // either note.
  for (const property of [...names].sort(compareText)) {
    const [before, after] = [ownValue(left!.frontmatter, property), ownValue(right!.frontmatter, property)];
    if (!jsonEqual(before, after)) found.add({ kind: "markdown-property", change: changeOf(before, after), property });
  }
  for (const { lines, count } of differingPlaces(left!.body, right!.body)) {
    const [oursStartLine, theirsStartLine] = lines;
    found.add({ kind: "body-hunk", change: "changed", oursStartLine, theirsStartLine, lineCount: count });
  }
}

/**
 * Seen from our side: what only the other version has is "added", what only ours has is "removed".
 */
function changeOf(ours: unknown, theirs: unknown): ConflictChange {
  if (ours === undefined) return "added";
  if (theirs === undefined) return "removed";
  return typeOf(ours) === typeOf(theirs) ? "changed" : "type-changed";
}

/**
 * Tells null and arrays apart from objects, for which typeof gives "object" as well.
 */
function typeOf(value: unknown): string {
  return value === null ? "null" : Array.isArray(value) ? "array" : typeof value;
}

function compareJson(found: Findings, pointer: string, ours: unknown, theirs: unknown, depth = 0): void {
  // The value is counted before it is compared, so equal ones use up room too, but an equal
  // subtree counts once because it isn't entered.
  if (!found.mayLook(depth) || jsonEqual(ours, theirs)) return;
  if (isPlainObject(ours) && isPlainObject(theirs)) {
    for (const name of [...new Set([...Object.keys(ours), ...Object.keys(theirs)])].sort(compareText)) {
      compareJson(found, below(pointer, name), ownValue(ours, name), ownValue(theirs, name), depth + 1);
    }
    return;
  }
  if (!Array.isArray(ours) || !Array.isArray(theirs)) {
    found.add({ kind: "json-change", change: changeOf(ours, theirs), pointer });
    return;
  }
  const summary = { kind: "json-array-summary", change: "changed", pointer } as const;
  // Items are matched by identity rather than by position, so that one inserted item doesn't make
  // all later ones differ. Where that isn't possible, the array gets a single entry.
  const [left, right] = [identityMapOf(ours), identityMapOf(theirs)];
  if (!left || !right) {
    found.add({ ...summary, reason: "unidentifiable-array" });
    return;
  }
  // An added or removed item changes the list of keys too, so this entry appears beside the one
  // for the item itself.
  if (!jsonEqual([...left.keys()], [...right.keys()])) found.add({ ...summary, reason: "identity-order-changed" });
  for (const key of [...new Set([...left.keys(), ...right.keys()])].sort(compareText)) {
    compareJson(found, below(pointer, key), left.get(key), right.get(key), depth + 1);
  }
}

function below(pointer: string, name: string): string {
  // The tilde has to be escaped first, or the one in "~1" would be escaped again: "a/b~c" becomes
  // "a~1b~0c".
  return `${pointer}/${name.replaceAll("~", "~0").replaceAll("/", "~1")}`;
}

/** False when one of them can't be read as a canvas. */
function compareCanvases(found: Findings, ...texts: readonly [base: string, ours: string, theirs: string]): boolean {
  const [base, ours, theirs] = texts.map(readJson);
  const options = { allowDeletionOverLayout: true };
  const { classification, ...sides } = classifyCanvasThreeWay(base, ours, theirs, options);
  if (classification === "malformed-unsupported") return false;
  const told = new Set<string>();
  for (const change of [sides.ours, sides.theirs].flatMap((side) => [...side.layoutChanges, ...side.contentChanges])) {
    const category = categoryOf(change);
    // Changes inside a card are told under the card, such as "/nodes/n", and not under the single
    // value.
    const pointer = change.id === undefined ? change.path : below(`/${change.scope}s`, change.id);
    // Both sides, or several values of one card, may have changed in the same way.
    if (told.has(category + pointer)) continue;
    told.add(category + pointer);
    const isWhole = category === "added" || category === "removed";
    found.add({ kind: "canvas-change", change: isWhole ? category : "changed", category, pointer });
  }
  return true;
}

function categoryOf({ semantic, scope, id, path, change }: CanvasChange): CanvasChangeCategory {
  // The path of the element itself, and not of a value in it, means that the whole element came or
  // went.
  if (id !== undefined && path === below(`/${scope}s`, id) && change !== "changed") return change;
  if (semantic === "content") return "content";
  return /\/(?:width|height)$/.test(path) ? "resized" : "moved";
}

function inspectInk({ local, incoming }: ConflictVersions): ConflictInspection {
  const strokesOf = (side: ConflictEvidenceSide) =>
    side.availability === "available" ? Object.keys(parseInkDocument(side.bytes).strokes).length : null;
  // Both versions are parsed inside the try, so that one unreadable page makes the result opaque
  // instead of failing the report.
  try {
    return { kind: "ink", localStrokes: strokesOf(local), incomingStrokes: strokesOf(incoming) };
  } catch {
    return opaque("invalid-ink");
  }
}
