import { asPlainObject } from "../../../../shared/json/values";
import type { PropertyDefinitions } from "../../../note/properties/definition";
import { propertyKindOf } from "../../../note/properties/kinds";
import { listedDefinition } from "../../../note/properties/listed-properties";
import { ownValue } from "../../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { readDrawingCardElement } from "../../../records/drawing/card-elements";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { ReferenceRepairPlan } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { favouritesBecomeNotes } from "../settings/favourite-files";
import { REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";

/** The cards of canvases that show a note, or a part of it, and are to show the same in another one. */
export function planRedirectedCards(data: DataLayerInternals, from: string, to: string): ReferenceRepairPlan[] {
  const { index } = data._referenceSources();
  return index.dependingOnNote(from).flatMap((path) => {
    const record = index.get(path);
    const cards = record?.references.filter(
      ({ kind, target }) => kind === "canvas-card" && target.kind === "note" && target.id === from,
    );
    if (!record || !cards?.length) return [];
    return [{ record, edits: cards.map(({ kind, locator, raw }) => ({ kind, locator, before: raw, after: to })) }];
  });
}

/**
 * The same for the cards of drawings. Only those that show a file count as references, so the drawings themselves tell
 * which notes they show.
 */
export async function planRedirectedDrawings(
  data: DataLayerInternals,
  from: string,
  to: string,
): Promise<ReferenceRepairPlan[]> {
  const plans: ReferenceRepairPlan[] = [];
  for (const record of [...data._referenceSources().index.records()]) {
    const { format, noteId, path } = record.source;
    if (format !== "drawing" || noteId === undefined) continue;
    try {
      const open = data._openReferenceOwner(noteId, format);
      const text = open ? await open.read() : new TextDecoder().decode(await data.fs.read(path));
      // Their pictures make some drawings very long.
      const elements = text.includes(from) ? asPlainObject(JSON.parse(text))["elements"] : null;
      const cards = (Array.isArray(elements) ? elements : []).filter((element: unknown) => {
        const target = readDrawingCardElement(element)?.target;
        return target?.kind === "meta" && target.id === from;
      });
      const edits = cards.map(({ id }) => ({ kind: "drawing-card", locator: id, before: from, after: to }) as const);
      if (edits.length > 0) plans.push({ record, edits });
    } catch (error) {
      console.warn(`The cards in ${path} could not be looked at:`, error);
    }
  }
  return plans;
}

/** The notes with handwriting in which words lead to a note. */
export function inkLinkingTo(data: DataLayerInternals, noteId: string): string[] {
  const { index } = data._referenceSources();
  return index.dependingOnNote(noteId).flatMap((path) => {
    const source = index.get(path)?.source;
    return source?.format === "ink" && source.noteId !== undefined ? [source.noteId] : [];
  });
}

/** So often somebody may go on writing on the page meanwhile. */
const MOST_OVERTAKEN = 5;

/** Lets the words of a handwritten page that lead to one note lead to another one. */
export async function redirectInkLinks(
  data: DataLayerInternals,
  inkId: string,
  from: string,
  to: string,
): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    const page = await data.readInk(inkId);
    if (page.status !== "ready") throw new Error(`The handwriting is ${page.status}.`);
    const links = Object.entries(page.sheet.links ?? {}).map(([id, link]) => {
      const isThere = link.target.kind === "note" && link.target.id === from;
      return [id, isThere ? { ...link, target: { kind: "note", id: to } as const } : link] as const;
    });
    if (links.length === 0) return;
    const { status } = await data.commitInk(inkId, {
      expectedRevision: page.revision,
      expectedLifecycleRevision: page.lifecycleRevision,
      sheet: { ...page.sheet, links: Object.fromEntries(links) },
    });
    if (status === "committed" || status === "unchanged") return;
    if (status !== "stale" || tries === MOST_OVERTAKEN)
      throw new Error(`The handwriting could not be saved: ${status}.`);
  }
}

/** Lets favourites and properties that name a note by its id name another one, as planned meals do with their recipe. */
export async function redirectNoteId(data: DataLayerInternals, from: NoteMeta, to: NoteMeta): Promise<void> {
  await redirectFavourite(data, from.id, to.id).catch((error: unknown) => {
    console.warn("A favourite still names a note that went into another one:", error);
  });
  // A recipe doesn't become a note that is none.
  if (from.type !== to.type) return;
  // What the application defines itself is known also while the vault's own definitions can't be read.
  const definitions = await data.getPropertyDefs().catch((): PropertyDefinitions => ({}));
  const isReference = (key: string) => propertyKindOf(listedDefinition(definitions, key)).refersTo === "note";
  for (const note of data.index.listNoteMeta()) {
    const names = (value: unknown) => [value].flat().includes(from.id);
    const keys = Object.keys(note.custom ?? {}).filter((key) => names(note.custom?.[key]) && isReference(key));
    if (keys.length === 0) continue;
    const revise = (held: NoteFrontmatter) => {
      if (!keys.every((key) => names(ownValue(held, key)))) return null;
      return Object.fromEntries(keys.map((key) => [key, redirected(held[key], from.id, to.id)]));
    };
    await data.setValues(note.id, revise, { source: REFERENCE_REPAIR_ORIGIN }).catch((error: unknown) => {
      console.warn("A property still names a note that went into another one:", error);
      data.deps.onLinksLeftBehind?.(notePath(note));
    });
  }
}

/** One of several references may name the other note already. */
function redirected(value: FrontmatterValue | undefined, from: string, to: string): FrontmatterValue {
  return Array.isArray(value) ? [...new Set(value.map((item) => (item === from ? to : item)))] : to;
}

async function redirectFavourite(data: DataLayerInternals, from: string, to: string): Promise<void> {
  const { items } = await data.getFavourites();
  // The other note's own favourite keeps its name and its keys.
  if (!items.some(({ id }) => id === to)) await favouritesBecomeNotes(data, new Map([[from, to]]));
}
