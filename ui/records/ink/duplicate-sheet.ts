/*
 * Makes a copy of an ink sheet in which the sheet, its records, capture sessions and gestures all
 * have new identities. The caller first collects one new identity for each old one, then passes
 * these maps with a new sheet id. The maps are checked before any record is copied, and the same
 * lookups rewrite both the records and the references between them. Sibling order is read from the
 * source and written into new order keys. The finished copy is validated like the source.
 */
import { isPlainObject } from "../../../shared/json/values";
import { INK_LIMITS } from "./constants";
import { InkCommandError } from "./errors";
import { inkEncodedSize } from "./ink-document";
import { spreadOrderKeys } from "./order-keys";
import { inkSheetOrder } from "./sheet-order";
import { INK_TABLES, type InkLinkTarget, type InkSheet } from "./types";
import { validateInkSheet } from "./validate";

type FreshIds = Readonly<Record<string, string>>;

/** A fresh identity for each old one. */
export interface InkDuplicateIds {
  /** Of all records but placements, which have the ids of their strokes. */
  readonly ids: FreshIds;
  readonly captureSessionIds: FreshIds;
  readonly gestureIds: FreshIds;
}

export function allocateInkDuplicateIds(sheet: InkSheet, allocate: () => string): InkDuplicateIds {
  // `allocate` runs once per distinct identity, so strokes that shared a session still share one
  // after copying. Its results aren't checked here but in `mapIdentities`.
  const fresh = (old: ReadonlySet<string>) => Object.fromEntries([...old].map((id) => [id, allocate()]));
  const { ids, captureSessionIds, gestureIds } = identitiesOf(sheet);
  return { ids: fresh(ids), captureSessionIds: fresh(captureSessionIds), gestureIds: fresh(gestureIds) };
}

/** Copies a sheet so that nothing in the copy has an identity of the old one. */
export function duplicateInkSheet(
  source: InkSheet,
  { sheetId, ...given }: InkDuplicateIds & { readonly sheetId: string },
): InkSheet {
  const sheet = validateInkSheet(source);
  const old = identitiesOf(sheet);
  // The sheet's own id isn't among its records, so it is added here to keep the copy from reusing
  // it.
  const taken = new Set([sheet.id, ...old.ids]);
  if (typeof sheetId !== "string" || taken.has(sheetId)) {
    throw new InkCommandError("Duplicate needs a fresh sheet identity");
  }
  // `add` returns the same set, so from here on the new sheet id is also barred as a record id.
  const idOf = mapIdentities(old.ids, given.ids, taken.add(sheetId));
  // Sessions and gestures are each compared only with their own kind, so a session may have the
  // same text as a record id.
  const sessionOf = mapIdentities(old.captureSessionIds, given.captureSessionIds, old.captureSessionIds);
  const gestureOf = mapIdentities(old.gestureIds, given.gestureIds, old.gestureIds);
  // Renaming can reverse the order of ids, so the list is sorted again: `x` and `y` renamed to
  // `n5` and `n3` give `n3`, `n5`.
  const strokesOf = (strokeIds: readonly string[]) => strokeIds.map(idOf).sort();
  const keys = siblingKeys(sheet);
  const keyOf = (id: string) => keys.get(id)!;

  const { links, bookmarks } = sheet;
  // Optional tables are added only if the source has them. A link to a bookmark outside this sheet
  // keeps its target id, because there is no new identity for it.
  const copy = {
    ...sheet,
    id: sheetId,
    paragraphs: table(sheet.paragraphs, (paragraph) => ({
      ...paragraph,
      id: idOf(paragraph.id),
      orderKey: keyOf(paragraph.id),
    })),
    items: table(sheet.items, (item) => ({
      ...item,
      id: idOf(item.id),
      orderKey: keyOf(item.id),
      paragraphId: idOf(item.paragraphId),
    })),
    figures: table(sheet.figures, ({ id, anchor }) => ({
      id: idOf(id),
      orderKey: keyOf(id),
      anchor: anchor.kind === "flow" ? { ...anchor, target: { ...anchor.target, id: idOf(anchor.target.id) } } : anchor,
    })),
    strokes: table(sheet.strokes, (stroke) => ({
      ...stroke,
      id: idOf(stroke.id),
      capture: {
        ...stroke.capture,
        sessionId: sessionOf(stroke.capture.sessionId),
        gestureId: gestureOf(stroke.capture.gestureId),
      },
    })),
    placements: table(sheet.placements, (placement) => ({
      ...placement,
      id: idOf(placement.id),
      orderKey: keyOf(placement.id),
      owner: { ...placement.owner, id: idOf(placement.owner.id) },
      styleId: idOf(placement.styleId),
    })),
    styles: table(sheet.styles, (style) => ({ ...style, id: idOf(style.id) })),
    ...(links && {
      links: table(links, (link) => ({
        ...link,
        id: idOf(link.id),
        strokeIds: strokesOf(link.strokeIds),
        target: copyTarget(link.target, (id) => (old.ids.has(id) ? idOf(id) : id)),
      })),
    }),
    ...(bookmarks && {
      bookmarks: table(bookmarks, (bookmark) => ({
        ...bookmark,
        id: idOf(bookmark.id),
        strokeIds: strokesOf(bookmark.strokeIds),
      })),
    }),
  };
  const duplicate = validateInkSheet(copy);
  // New ids may be longer than the old ones, up to `INK_LIMITS.idLength`, so the copy can take
  // more room than its source. The returned number isn't used.
  inkEncodedSize(duplicate);
  return duplicate;
}

function identitiesOf(sheet: InkSheet) {
  const strokes = Object.values(sheet.strokes);
  // Placements are left out because they share the ids of their strokes; counting them would ask
  // for nothing new. A sheet without links or bookmarks adds no ids for them.
  const records = INK_TABLES.filter((name) => name !== "placements").flatMap((name) => Object.keys(sheet[name] ?? {}));
  return {
    ids: new Set(records),
    captureSessionIds: new Set(strokes.map(({ capture }) => capture.sessionId)),
    gestureIds: new Set(strokes.map(({ capture }) => capture.gestureId)),
  };
}

function mapIdentities(
  old: ReadonlySet<string>,
  fresh: FreshIds,
  avoided: ReadonlySet<string>,
): (id: string) => string {
  // Equal counts here, and an entry for each old id in the loop below, together mean that the map
  // has neither gaps nor extras.
  if (!isPlainObject(fresh) || Object.keys(fresh).length !== old.size) {
    throw new InkCommandError("Duplication needs exact preallocated identities");
  }
  const used = new Set(avoided);
  for (const id of old) {
    // Only own properties count, so an inherited member is never taken for a new identity.
    const next = Object.hasOwn(fresh, id) ? fresh[id] : undefined;
    if (typeof next !== "string" || next === "" || next.length > INK_LIMITS.idLength || used.has(next)) {
      throw new InkCommandError("Duplication identities must be fresh and distinct");
    }
    // Growing the set catches repeats within the map: if `x` and `y` both become `same`, the
    // second is refused.
    used.add(next);
  }
  return (id) => fresh[id]!;
}

/** New ids would change the order of siblings that share an order key, so all of them get new keys. */
function siblingKeys(sheet: InkSheet): ReadonlyMap<string, string> {
  // Words `a` and `b` with the same key `A` stand in the order of their ids. Renamed to `n5` and
  // `n3`, they would swap, so the order is taken before renaming and each sibling gets the key at
  // its position.
  const order = inkSheetOrder(sheet);
  const owners = [...order.allItems, ...order.figures];
  // Order matters only among siblings: paragraphs, figures, the items of one paragraph and the
  // placements of one owner. A record missing from these groups would end up without a key in the
  // copy.
  const groups = [
    order.paragraphs,
    order.figures,
    ...order.paragraphs.map(({ id }) => order.items(id)),
    ...owners.map(({ id }) => order.placements(id)),
  ];
  return new Map(
    groups.flatMap((siblings) => {
      // Keys start over for each group, so records in different groups may have equal ones.
      const keys = spreadOrderKeys(siblings.length);
      return siblings.map(({ id }, index) => [id, keys[index]!] as const);
    }),
  );
}

function copyTarget(target: InkLinkTarget, idOf: (id: string) => string): InkLinkTarget {
  return target.kind === "bookmark" ? { ...target, id: idOf(target.id) } : target;
}

function table<Item>(records: Readonly<Record<string, Item>>, copy: (record: Item) => Item & { readonly id: string }) {
  return Object.fromEntries(
    Object.values(records).map((record) => {
      // The entry is filed under the id of the copied record, so key and id agree in the new
      // table.
      const next = copy(record);
      return [next.id, next];
    }),
  );
}
