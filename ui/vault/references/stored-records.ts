/*
 * Checks the shape of records that come out of a stored document before they are used as typed
 * values. readReferenceRecords judges the document as a whole and throws if that is wrong, then
 * filters its list through isReferenceRecord, which hands the source, the references and the
 * specifications down to smaller checks. A failed check there costs one record, not the whole
 * list. Nothing is repaired or copied: records that pass are the same objects that came in, in the
 * same order.
 */
import { isPlainObject } from "../../../shared/json/values";
import { isCanvasCardDescriptor } from "./canvas-card";
import type { ReferenceSourceRecord } from "./records";

/**
 * Sets of unknown let `has` take an unchecked value without a cast. A format that isn't listed
 * here makes isSource refuse its records, so a new one has to be added.
 */
const FORMATS = new Set<unknown>(["markdown", "blocks", "canvas", "ink", "drawing", "routines"]);
const KINDS = new Set<unknown>([
  "wikilink",
  "wiki-image",
  "markdown-link",
  "markdown-image",
  "pdf-annotation",
  "reference-property",
  "image-property",
  "canvas-card",
  "drawing-card",
  "block-image",
  "import-source",
  "ink-link",
]);
const RESOLUTIONS = new Set<unknown>(["resolved", "missing", "ambiguous"]);
/**
 * With undefined as a member, an entry may leave its path style out; null is still refused.
 */
const PATH_STYLES = new Set<unknown>([undefined, "canonical", "wiki", "relative", "root", "pdf"]);

/**
 * The records of a stored document. One that isn't whole is left out: its source is read again. Throws for what is no
 * such document.
 */
export function readReferenceRecords(document: unknown): ReferenceSourceRecord[] {
  if (!isPlainObject(document) || document["version"] !== 1 || !Array.isArray(document["records"])) {
    throw new Error("Invalid reference records");
  }
  return document["records"].filter(isReferenceRecord);
}

function isReferenceRecord(value: unknown): value is ReferenceSourceRecord {
  if (!isPlainObject(value)) return false;
  const { source, revision, references, specifications, propertyFields, unsupported, absent, unread } = value;
  // The revision must be 64 lowercase digits. Each property field may hold one string or a list: {
  // a: "x", b: ["y"] } flattens to x and y, while a list inside a list fails. The marks absent and
  // unread are either true or missing, so false drops the record.
  return (
    isSource(source) &&
    typeof revision === "string" &&
    /^[0-9a-f]{64}$/.test(revision) &&
    isListOf(references, isEntry) &&
    (specifications === undefined || isListOf(specifications, isSpecification)) &&
    (propertyFields === undefined ||
      (isPlainObject(propertyFields) &&
        Object.values(propertyFields)
          .flat()
          .every((field) => typeof field === "string"))) &&
    typeof unsupported === "boolean" &&
    (absent === undefined || absent === true) &&
    (unread === undefined || unread === true) &&
    [value["sourceSize"], value["sourceModifiedAt"], value["extractorVersion"]].every(isOptionalNumber)
  );
}

function isSource(value: unknown): boolean {
  if (!isPlainObject(value)) return false;
  const { path, ownerPath, noteId, title, format } = value;
  return (
    isFilledText(path) && isFilledText(ownerPath) && isOptionalText(noteId) && isText(title) && FORMATS.has(format)
  );
}

/**
 * Shared by specifications and entries. isSafeInteger already refuses text and fractions, so the
 * cast after it only informs the type checker; a count of 0 fails.
 */
function isReference(value: Readonly<Record<string, unknown>>): boolean {
  const { raw, kind, locator, count, label, canvasCard } = value;
  return (
    isText(raw) &&
    KINDS.has(kind) &&
    isText(locator) &&
    Number.isSafeInteger(count) &&
    (count as number) >= 1 &&
    isOptionalText(label) &&
    (canvasCard === undefined || isCanvasCardDescriptor(canvasCard))
  );
}

function isSpecification(value: unknown): boolean {
  if (!isPlainObject(value) || !isReference(value)) return false;
  const { bindingSpec, noteTarget } = value;
  return isOptionalText(bindingSpec) && (noteTarget === undefined || noteTarget === true);
}

function isEntry(value: unknown): boolean {
  if (!isPlainObject(value) || !isReference(value)) return false;
  const { target, resolution, pathStyle } = value;
  if (!isPlainObject(target) || !RESOLUTIONS.has(resolution) || !PATH_STYLES.has(pathStyle)) return false;
  // A note's id may be empty text, a path may not. Any other kind gives false.
  return target["kind"] === "note" ? isText(target["id"]) : target["kind"] === "path" && isFilledText(target["path"]);
}

function isListOf(value: unknown, isItem: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.every(isItem);
}

function isText(value: unknown): value is string {
  return typeof value === "string";
}

function isFilledText(value: unknown): boolean {
  return isText(value) && value !== "";
}

function isOptionalText(value: unknown): boolean {
  return value === undefined || isText(value);
}

/**
 * Number.isFinite converts nothing: "7", null and NaN fail, while 0 and negative numbers pass.
 */
function isOptionalNumber(value: unknown): boolean {
  return value === undefined || Number.isFinite(value);
}
