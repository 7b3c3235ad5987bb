import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { atOnce, inSlices } from "../../../shared/slices";
import { extractLinkDestinations, holdsOnlyWikilinks } from "../../note/links/link-destinations";
import { linkTextsOf } from "../../note/links/property-links";
import { extractWikilinks } from "../../note/links/wikilinks";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { blocksOfLines } from "../../note/text/line-blocks";
import { readDrawingCardElement } from "../../records/drawing/card-elements";
import { storedRegionImages } from "../../records/editor/regions";
import { isLockedNoteHeader } from "../../records/locked-notes/locked-note-file";
import { withOwnTexts } from "../index/own-texts";
import { canvasCardDescriptor } from "./canvas-card";
import { readInkNoteLinks } from "./ink-links";
import { REFERENCES_PER_STEP } from "./limits";
import type { ReferenceExtract, ReferenceResolutionContext } from "./ports";
import type {
  PropertyFields,
  ReferenceSource,
  ReferenceSourceFormat,
  ReferenceSourceRecord,
  ReferenceSpecification,
} from "./records";
import { bodyLinkKind, namesFile, resolveInSteps, resolveRecordReferences } from "./resolve-target";
import { writtenPath } from "./written-path";

/** Raise a format's number when its extraction finds something else than before: stored records are then made anew. */
export const EXTRACTOR_VERSIONS: Readonly<Record<ReferenceSourceFormat, number>> = {
  markdown: 10,
  blocks: 1,
  canvas: 1,
  ink: 1,
  drawing: 1,
  routines: 1,
};

/** A link of a body, as often as it stands there. */
export interface BodyLink {
  readonly kind: "wikilink" | "wiki-image" | "markdown-link" | "markdown-image";
  readonly destination: string;
  readonly bindingSpec?: string;
  readonly count: number;
}

/** Finds the references in the text of a source. */
export function extractReferences(format: ReferenceSourceFormat, text: string): ReferenceExtract {
  return atOnce(extractInSteps(format, text));
}

/** The same for whoever lets others have their turn. */
export function* extractInSteps(format: ReferenceSourceFormat, text: string): Generator<void, ReferenceExtract, void> {
  if (format === "markdown") return yield* extractFromNote(text);
  // A file that was created but not yet written.
  if (text.trim() === "") return { specifications: [], unsupported: false };
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch {
    return UNREADABLE;
  }
  return isPlainObject(document) ? STRUCTURED[format](document) : UNREADABLE;
}

/** What a note's body and properties refer to. Takes links that somebody else has already found in the body. */
export function noteReferences(
  links: readonly BodyLink[],
  properties: Readonly<Record<string, unknown>>,
  unsupported: boolean,
): ReferenceExtract {
  return atOnce(noteReferencesInSteps(links, properties, unsupported));
}

export function* noteReferencesInSteps(
  links: Iterable<BodyLink>,
  properties: Readonly<Record<string, unknown>>,
  unsupported: boolean,
): Generator<void, ReferenceExtract, void> {
  const specifications: ReferenceSpecification[] = [];
  for (const { kind, destination, bindingSpec, count } of links) {
    const raw = writtenPath(destination, bindingSpec);
    const spec = { raw, kind: bodyLinkKind(destination, kind), locator: "body", count };
    // Written out, as `entryOf` does: there is one for nearly every link of the vault.
    specifications.push(
      bindingSpec === undefined ? spec : { raw: spec.raw, kind: spec.kind, locator: spec.locator, count, bindingSpec },
    );
    if (specifications.length % REFERENCES_PER_STEP === 0) yield;
  }
  specifications.push(...propertyLinks(properties));
  return { specifications, propertyFields: referenceFields(properties), unsupported };
}

/** Links in properties, as in `up: "[[Projects]]"`. A picture there is a reference if its property is defined so. */
function propertyLinks(properties: Readonly<Record<string, unknown>>): readonly ReferenceSpecification[] {
  const found = new Map<string, ReferenceSpecification>();
  for (const [locator, value] of Object.entries(properties)) {
    if (OWN_KEYS.has(locator)) continue;
    const add = (spec: Pick<ReferenceSpecification, "raw" | "kind" | "bindingSpec">) => {
      const key = JSON.stringify([locator, spec.kind, spec.bindingSpec ?? spec.raw]);
      found.set(key, { ...spec, locator, count: (found.get(key)?.count ?? 0) + 1 });
    };
    // Of single values, their definitions may say something else.
    for (const raw of Array.isArray(value) ? value : []) {
      if (typeof raw === "string" && namesFile(raw)) add({ raw, kind: "image-property" });
    }
    for (const text of linkTextsOf({ [locator]: value })) {
      for (const { raw: bindingSpec, isTransclusion, target } of extractWikilinks(text)) {
        if (!isTransclusion) add({ raw: writtenPath(target.trim(), bindingSpec), kind: "wikilink", bindingSpec });
      }
      if (!text.includes("](")) continue;
      for (const { kind, destination } of extractLinkDestinations(text)) {
        if (kind.startsWith("markdown")) add({ raw: destination, kind });
      }
    }
  }
  return found.size === 0 ? NOTHING : [...found.values()];
}

const NOTHING: readonly never[] = [];

/** Makes the record of a source from what was found in it. */
export function buildReferenceRecord(
  source: ReferenceSource,
  extract: ReferenceExtract,
  revision: string,
  context: ReferenceResolutionContext,
): ReferenceSourceRecord {
  return resolveRecordReferences({ source, revision, references: [], ...extract }, context)!;
}

/** The same for a source that may hold very many of them: the window goes on meanwhile. */
export async function buildReferenceRecordInSlices(
  source: ReferenceSource,
  extract: ReferenceExtract,
  revision: string,
  context: ReferenceResolutionContext,
): Promise<ReferenceSourceRecord> {
  return (await inSlices(resolveInSteps({ source, revision, references: [], ...extract }, context)))!;
}

const UNREADABLE: ReferenceExtract = { specifications: [], unsupported: true };

/** The application's own keys. No definition makes one of them a reference. */
const OWN_KEYS = new Set(["id", "type", "title", "created", "updated"]);

function referenceFields(properties: Readonly<Record<string, unknown>>): PropertyFields {
  const fields: [string, string | readonly string[]][] = [];
  for (const [key, value] of Object.entries(properties)) {
    if (OWN_KEYS.has(key)) continue;
    if (typeof value === "string" && value.trim() !== "") fields.push([key, value]);
    if (!Array.isArray(value) || key === "tags") continue;
    const ids = value.filter((item): item is string => typeof item === "string" && NOTE_ID.test(item));
    if (ids.length > 0) fields.push([key, ids]);
  }
  return Object.fromEntries(fields);
}

/** The links of a list are found by themselves. */
const NOTE_ID = /^[\w.-]{1,200}$/;

function* extractFromNote(text: string): Generator<void, ReferenceExtract, void> {
  const { data, content } = parseFrontmatter(text);
  // What stands below the header of a locked note is sealed.
  if (isLockedNoteHeader(data)) return noteReferences([], {}, false);
  const links = new Map<string, BodyLink>();
  let unsupported = false;
  // Other links may depend on lines far above or below.
  const parts = holdsOnlyWikilinks(content, { length: 1 }) ? blocksOfLines(content) : [content];
  for (const part of parts) {
    const destinations = extractLinkDestinations(part);
    unsupported ||= destinations.unsupported;
    for (const { kind, destination, bindingSpec } of destinations) {
      const key = `${kind}\0${destination}\0${bindingSpec ?? ""}`;
      const known = links.get(key);
      const link = known ?? withOwnTexts({ kind, destination, ...(bindingSpec !== undefined && { bindingSpec }) });
      links.set(key, { ...link, count: (known?.count ?? 0) + 1 });
    }
    yield;
  }
  return yield* noteReferencesInSteps(links.values(), withOwnTexts(data), unsupported);
}

type StructuredFormat = Exclude<ReferenceSourceFormat, "markdown">;

const STRUCTURED: Readonly<Record<StructuredFormat, (document: Record<string, unknown>) => ReferenceExtract>> = {
  blocks: ({ blocks }) => ({
    specifications: Object.entries(asPlainObject(blocks)).flatMap(([id, block]) => blockImages(id, block)),
    unsupported: blocks !== undefined && !isPlainObject(blocks),
  }),
  canvas: ({ nodes }) => fromList(nodes, canvasCard),
  drawing: ({ elements }) => fromList(elements, drawingCard),
  ink: inkReferences,
  routines: (document) => ({
    specifications: Object.entries(document).flatMap(([id, routine]) => importSource(id, routine)),
    unsupported: false,
  }),
};

/** The notes to which words of a handwritten page lead. */
export function inkReferences(document: object): ReferenceExtract {
  const { links, unsupported } = readInkNoteLinks(document);
  const specifications = links.map(
    ({ id, targetId }): ReferenceSpecification => ({
      raw: targetId,
      kind: "ink-link",
      locator: id,
      count: 1,
      noteTarget: true,
    }),
  );
  return { specifications, unsupported };
}

function fromList(list: unknown, read: (item: Readonly<Record<string, unknown>>) => ReferenceSpecification | null) {
  if (!Array.isArray(list)) return { specifications: [], unsupported: list !== undefined };
  const specifications = list.flatMap((item) => read(asPlainObject(item)) ?? []);
  return { specifications, unsupported: false };
}

function canvasCard({ id, type, props }: Readonly<Record<string, unknown>>): ReferenceSpecification | null {
  if (typeof id !== "string") return null;
  const { target, noteId } = asPlainObject(props);
  const { kind, path, id: targetId } = asPlainObject(target);
  const card = { kind: "canvas-card", locator: id, count: 1, canvasCard: canvasCardDescriptor(type, props) } as const;
  if (kind === "asset") return typeof path === "string" && path !== "" ? { ...card, raw: path } : null;
  // The first canvases named their notes beside the target.
  const note = kind === "meta" || kind === "block" ? targetId : kind === undefined ? noteId : null;
  return typeof note === "string" && note.trim() !== "" ? { ...card, raw: note.trim(), noteTarget: true } : null;
}

function drawingCard(element: Readonly<Record<string, unknown>>): ReferenceSpecification | null {
  const target = readDrawingCardElement(element)?.target;
  const { id } = element;
  if (target?.kind !== "asset" || typeof id !== "string") return null;
  return { raw: target.path, kind: "drawing-card", locator: id, count: 1 };
}

function blockImages(blockId: string, block: unknown): ReferenceSpecification[] {
  return storedRegionImages(block).flatMap(({ slotId, id, props: { path } }): ReferenceSpecification[] => {
    if (typeof path !== "string" || path === "") return [];
    return [{ raw: path, kind: "block-image", locator: JSON.stringify([blockId, slotId, id]), count: 1 }];
  });
}

function importSource(id: string, routine: unknown): ReferenceSpecification[] {
  const { source, name } = asPlainObject(routine);
  const { assetPath } = asPlainObject(source);
  if (typeof assetPath !== "string" || assetPath === "") return [];
  const spec = { raw: assetPath, kind: "import-source", locator: id, count: 1 } as const;
  return [typeof name === "string" && name !== "" ? { ...spec, label: name } : spec];
}
