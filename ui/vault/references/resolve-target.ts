import { assetOpenRoute } from "../../../shared/asset-viewer-registry/built-in";
import { folderOf, isMarkdownPath, normalizePathSegments } from "../../../shared/fs/paths";
import { atOnce } from "../../../shared/slices";
import {
  type LocalLinkDestination,
  parseEmbedTarget,
  parseLocalLinkDestination,
} from "../../note/links/link-destinations";
import { PROPERTY_KINDS, propertyKindOf } from "../../note/properties/kinds";
import { valueNamed } from "../../note/properties/plain-data";
import { linkedText } from "../../note/text/plain-links";
import { BANNER_KEY } from "../../note/types/builtins";
import { canonicalPath } from "../index/path-rules";
import { REFERENCES_PER_STEP } from "./limits";
import type { ReferenceResolutionContext } from "./ports";
import {
  CARD_KINDS,
  type ReferenceEntry,
  type ReferenceKind,
  type ReferencePathStyle,
  type ReferenceSource,
  type ReferenceSourceRecord,
  type ReferenceSpecification,
  type ReferenceTarget,
  type ResolvedReferenceTarget,
  referenceTargetKey,
} from "./records";
import { wholePaths } from "./written-path";

const PDF_SCHEME = "quimbel-pdf:";

/** Where a reference leads, or null when it is none to a note or file of the vault. */
export function resolveReferenceTarget(
  raw: string,
  kind: ReferenceKind,
  source: ReferenceSource,
  context: ReferenceResolutionContext,
  bindingSpec?: string,
): ResolvedReferenceTarget | null {
  if (kind === "reference-property") {
    return { target: { kind: "note", id: raw }, resolution: context.noteExists(raw) ? "resolved" : "missing" };
  }
  if (kind === "image-property") return resolveImageProperty(raw, source, context);
  if (kind === "import-source") return pathTarget(normalizePathSegments(raw), "canonical", context);
  if (CARD_KINDS.has(kind)) return pathTarget(pathOnCard(raw, source, context), "canonical", context);
  if (isPdfLink(raw)) return pathTarget(readPdfLinkPath(raw), "pdf", context);
  const isWiki = kind === "wikilink" || kind === "wiki-image";
  if (isWiki) {
    const id = context.resolveNote(bindingSpec ?? raw, source.noteId);
    // A table of contents of `[[#Heading]]` links gives its note no backlink.
    if (raw === "" && id === source.noteId) return null;
    if (id !== null) return { target: { kind: "note", id }, resolution: "resolved" };
    const path = raw === "" ? null : (context.resolveBareFile?.(bindingSpec ?? raw, source) ?? null);
    if (path !== null) return { target: { kind: "path", path }, resolution: "resolved", pathStyle: "wiki" };
  }
  return resolveLocalPath(raw, isWiki, source, context);
}

function pathOnCard(raw: string, source: ReferenceSource, context: ReferenceResolutionContext): string {
  const path = canonicalPath(normalizePathSegments(raw));
  if (context.exists(path)) return path;
  return context.otherPlaces?.(path, source).find((place) => context.exists(place)) ?? path;
}

function isPdfLink(destination: string): boolean {
  return destination.startsWith(PDF_SCHEME);
}

/** The kind under which a link of a body counts. */
export function bodyLinkKind(destination: string, kind: ReferenceKind): ReferenceKind {
  return isPdfLink(destination) ? "pdf-annotation" : kind;
}

/** The record with its references looked up anew, or null when the source has to be read for that. */
export function resolveRecordReferences(
  record: ReferenceSourceRecord,
  context: ReferenceResolutionContext,
): ReferenceSourceRecord | null {
  return atOnce(resolveInSteps(record, context));
}

/** The same step by step, for a source that may hold very many references. */
export function* resolveInSteps(
  record: ReferenceSourceRecord,
  context: ReferenceResolutionContext,
): Generator<void, ReferenceSourceRecord | null> {
  if (!record.specifications) return null;
  const entries: ReferenceEntry[] = [];
  // Nearly always the text alone tells references apart. The browser keeps a list of all keys: longer ones only lengthen
  // its pauses.
  const firsts = new Map<string, number>();
  const others = new Map<string, number>();
  let looked = 0;
  for (const spec of [...record.specifications, ...propertySpecifications(record, context)]) {
    if (++looked % REFERENCES_PER_STEP === 0) yield;
    const kind = spec.noteTarget ? "reference-property" : spec.kind;
    const resolved = resolveReferenceTarget(spec.raw, kind, record.source, context, spec.bindingSpec);
    if (!resolved) continue;
    const first = entries[firsts.get(spec.raw) ?? -1];
    const isFirst = !first || isSameReference(first, spec, resolved.target);
    const places = isFirst ? firsts : others;
    const key = isFirst ? spec.raw : referenceKey(spec, referenceTargetKey(resolved.target));
    const place = places.get(key) ?? entries.length;
    const known = entries[place];
    entries[place] = known ? { ...known, count: known.count + spec.count } : entryOf(spec, resolved);
    places.set(key, place);
  }
  return { ...record, references: entries };
}

/** Whether a property of the source was a reference, or is one by these definitions. */
export function refersByProperty(record: ReferenceSourceRecord, context: ReferenceResolutionContext): boolean {
  const was = record.references.some(({ kind }) => kind === "image-property" || kind === "reference-property");
  return was || [...propertySpecifications(record, context)].length > 0;
}

function isSameReference(known: ReferenceEntry, spec: ReferenceSpecification, target: ReferenceTarget): boolean {
  const isAlike = known.kind === spec.kind && known.locator === spec.locator;
  return isAlike && referenceTargetKey(known.target) === referenceTargetKey(target);
}

/** Tells the references of one record apart. Those of a body never hold a line feed, and there are very many of them. */
function referenceKey({ kind, locator, raw }: ReferenceSpecification, target: string): string {
  return locator === "body" ? `${kind}\n${target}\n${raw}` : JSON.stringify([kind, locator, raw, target]);
}

function entryOf(spec: ReferenceSpecification, resolved: ResolvedReferenceTarget): ReferenceEntry {
  const { kind, raw, locator, count, label, canvasCard } = spec;
  const { target, resolution, pathStyle } = resolved;
  // Written out: there are very many of them, and members added to a copy of another object take several times as long.
  const entry =
    pathStyle === undefined
      ? { target, resolution, kind, raw, locator, count }
      : { target, resolution, pathStyle, kind, raw, locator, count };
  if (!label && !canvasCard) return entry;
  return {
    ...entry,
    ...(label && kind !== "canvas-card" && { label }),
    ...(canvasCard && { canvasCard: { ...canvasCard } }),
  };
}

/**
 * A property is what its definition says. Text is a reference if it is a file's path and nothing else: that is how
 * properties of other programs are defined as soon as they are seen.
 */
function* propertySpecifications(
  { propertyFields = {} }: ReferenceSourceRecord,
  { propertyDefinitions }: ReferenceResolutionContext,
): Iterable<ReferenceSpecification> {
  for (const [key, value] of Object.entries(propertyFields)) {
    const kind = propertyKindOf(valueNamed(propertyDefinitions, key));
    if (kind.refersTo === "note") {
      // Links count as links, wherever they stand.
      const ids = [value].flat().filter((raw) => linkedText(raw) === null);
      for (const raw of ids) yield { raw, kind: "reference-property", locator: key, count: 1, noteTarget: true };
      continue;
    }
    const raw = typeof value === "string" ? value : "";
    if (kind.refersTo === "file" || ((kind === PROPERTY_KINDS.text || key === BANNER_KEY) && namesFile(raw)))
      yield { raw, kind: "image-property", locator: key, count: 1 };
  }
}

/** Most properties are words, which may begin like the name of a folder, or addresses on the web. */
export function namesFile(raw: string): boolean {
  // Nearly all end here: there are several in each note.
  if (!raw.includes(".")) return false;
  const target = parseEmbedTarget(raw)?.target ?? "";
  if (!/\.[a-z]\w*$/i.test(target) || /:\/\/|\n/.test(target)) return false;
  return isMarkdownPath(target) || assetOpenRoute(target) !== null;
}

function resolveImageProperty(
  raw: string,
  source: ReferenceSource,
  context: ReferenceResolutionContext,
): ResolvedReferenceTarget | null {
  const value = parseEmbedTarget(raw);
  if (!value) return null;
  const beside = value.target.startsWith(".") ? pathFrom(source, value.target) : "";
  const canonical = normalizePathSegments(value.target);
  const path = beside !== "" && (context.exists(beside) || !context.exists(canonical)) ? beside : canonical;
  const style = value.embed ? "wiki" : "canonical";
  if (path && context.exists(path)) return pathTarget(path, style, context);
  // The image picker stores no more of a path than tells the file from its namesakes.
  return shortNameTarget(value.target, context) ?? pathTarget(path, style, context);
}

/** The path that a link to a page of a PDF document names. Empty for any other address. */
function readPdfLinkPath(raw: string): string {
  if (!URL.canParse(raw)) return "";
  const url = new URL(raw);
  // Browsers of different age take the host of an unknown scheme apart differently.
  const host = url.host || /^\/\/([^/?#]*)/.exec(url.pathname)?.[1];
  return host === "open" ? normalizePathSegments(url.searchParams.get("path") ?? "") : "";
}

function resolveLocalPath(
  raw: string,
  isWiki: boolean,
  source: ReferenceSource,
  context: ReferenceResolutionContext,
): ResolvedReferenceTarget | null {
  const link = namedAsWritten(raw, source, context) ?? parseLocalLinkDestination(raw);
  if (!link) return null;
  let canonical = normalizePathSegments(link.path);
  let relative = pathFrom(source, link.path);
  if (!context.exists(canonical) && !context.exists(relative)) {
    relative = context.findInAnyCase?.(relative) ?? relative;
    canonical = context.findInAnyCase?.(canonical) ?? canonical;
  }
  // A wikilink counts from the vault's root, unless it says otherwise.
  const isFromSource =
    link.path.startsWith(".") ||
    (!isWiki && (context.exists(relative) || canonical === "" || !context.exists(canonical)));
  const isRelative = !link.root && relative !== "" && isFromSource;
  const path = isRelative ? relative : canonical;
  const style = isRelative ? "relative" : link.root ? "root" : isWiki ? "wiki" : "canonical";
  if (path === "") return null;
  if (!context.exists(path)) {
    // Other programs write the name alone, and it is shown from any folder.
    const short = shortNameTarget(link.path, context);
    if (short) return link.root ? { ...short, pathStyle: style } : short;
    // Names a note that isn't there. The index of links tells of those.
    if (isWiki && !/\.[^/]+$/.test(path)) return null;
  }
  return pathTarget(path, style, context);
}

/** Pictures and other files are shown by the whole of what is written, if one is called so. */
function namedAsWritten(
  raw: string,
  { path }: ReferenceSource,
  context: ReferenceResolutionContext,
): LocalLinkDestination | null {
  const isThere = (name: string) =>
    [name, `${folderOf(path)}/${name}`].some((whole) => context.exists(normalizePathSegments(whole))) ||
    context.assetCandidates(canonicalPath(name)).length > 0;
  const name = wholePaths(raw).find(isThere);
  return name === undefined ? null : { path: name, suffix: "", root: name.startsWith("/") };
}

function pathFrom({ path }: ReferenceSource, written: string): string {
  return normalizePathSegments(`${folderOf(path)}/${written}`);
}

/** The file that a bare name means, wherever it lies. */
function shortNameTarget(written: string, context: ReferenceResolutionContext): ResolvedReferenceTarget | null {
  const name = canonicalPath(normalizePathSegments(written));
  const [path, ...others] = name === "" ? [] : context.assetCandidates(name);
  if (path === undefined) return null;
  const resolution = others.length > 0 ? "ambiguous" : "resolved";
  return { target: { kind: "path", path }, resolution, pathStyle: "wiki" };
}

function pathTarget(
  written: string,
  pathStyle: ReferencePathStyle,
  context: ReferenceResolutionContext,
): ResolvedReferenceTarget | null {
  const path = canonicalPath(written);
  if (path === "") return null;
  return { target: { kind: "path", path }, resolution: context.exists(path) ? "resolved" : "missing", pathStyle };
}
