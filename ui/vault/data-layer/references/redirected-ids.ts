import type { PropertyDefinitions } from "../../../note/properties/definition";
import { ownValue } from "../../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../../note/text/records";
import { BUILTIN_PROPERTY_FIELDS } from "../../../note/types/builtins";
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

/** Lets favourites and properties that name a note by its id name another one, as planned meals do with their recipe. */
export async function redirectNoteId(data: DataLayerInternals, from: NoteMeta, to: NoteMeta): Promise<void> {
  await redirectFavourite(data, from.id, to.id).catch((error: unknown) => {
    console.warn("A favourite still names a note that went into another one:", error);
  });
  // A recipe doesn't become a note that is none.
  if (from.type !== to.type) return;
  // What the application defines itself is known also while the vault's own definitions can't be read.
  const definitions = await data.getPropertyDefs().catch((): PropertyDefinitions => ({}));
  const isReference = (key: string) =>
    (ownValue(definitions, key) ?? ownValue(BUILTIN_PROPERTY_FIELDS, key))?.type === "reference";
  for (const note of data.index.listNoteMeta()) {
    const keys = Object.keys(note.custom ?? {}).filter((key) => note.custom?.[key] === from.id && isReference(key));
    if (keys.length === 0) continue;
    const fields = Object.fromEntries(keys.map((key) => [key, to.id]));
    const revise = (held: NoteFrontmatter) => (keys.every((key) => ownValue(held, key) === from.id) ? fields : null);
    await data.setValues(note.id, revise, { source: REFERENCE_REPAIR_ORIGIN }).catch((error: unknown) => {
      console.warn("A property still names a note that went into another one:", error);
      data.deps.onLinksLeftBehind?.(notePath(note));
    });
  }
}

async function redirectFavourite(data: DataLayerInternals, from: string, to: string): Promise<void> {
  const { items } = await data.getFavourites();
  // The other note's own favourite keeps its name and its keys.
  if (!items.some(({ id }) => id === to)) await favouritesBecomeNotes(data, new Map([[from, to]]));
}
