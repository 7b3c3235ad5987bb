/*
 * Turns items dragged from the vault's lists into things a drop can insert. Notes, files and links
 * become note or asset targets, while saved views take a separate path and become search widgets.
 * Both paths ask the vault through ports passed in by the caller, keep the order of the normalized
 * items, and leave out what they can't resolve. The number left out is returned beside the targets
 * and can be handed to the function that words the message.
 */
import { cloneJson, isPlainObject } from "../../../../shared/json/values";
import { normalizeVaultDragItems, type VaultDragItem } from "../../../records/navigation/vault-drag";

/** A note or a file that was dropped. */
export type VaultDragTarget =
  { readonly kind: "meta"; readonly id: string } | { readonly kind: "asset"; readonly path: string };

/**
 * Each port is optional. Without one, the items that depend on it count as unavailable and no
 * error is raised.
 */
export interface VaultDragPorts {
  getMetaById?(id: string): unknown;
  /** The places that people gave files in the navigation. */
  getFilePlacements?(): Promise<{
    readonly links?: readonly { readonly id: string; readonly target?: unknown }[];
  }>;
  statFile?(path: string): Promise<{ readonly kind: string } | null>;
}

/**
 * Both lists have the same order and length; the second also tells which item each target came
 * from.
 */
export interface ResolvedDrag {
  readonly targets: readonly VaultDragTarget[];
  readonly resolvedItems: readonly { readonly item: VaultDragItem; readonly target: VaultDragTarget }[];
  /** Items that lead nowhere any more. */
  readonly unavailable: number;
}

export function filterVaultDragTargets(
  items: readonly VaultDragItem[],
  { includeSavedViews = false }: { readonly includeSavedViews?: boolean } = {},
): VaultDragItem[] {
  // Saved views are dropped unless asked for, so resolveVaultDragTargets neither resolves them nor
  // counts them as unavailable.
  const kinds = ["note", "file", "link", ...(includeSavedViews ? ["saved-view"] : [])];
  return normalizeVaultDragItems(items).filter(({ kind }) => kinds.includes(kind));
}

/** Finds the notes and files that dropped items stand for. Never fails: what can't be found counts as unavailable. */
export async function resolveVaultDragTargets(
  items: readonly VaultDragItem[],
  ports: VaultDragPorts,
): Promise<ResolvedDrag> {
  const wanted = filterVaultDragTargets(items);
  const links = new Map<string, unknown>();
  // The placements are fetched once for all links, and not at all when no link was dragged.
  if (wanted.some(({ kind }) => kind === "link")) {
    // A rejected request leaves the map empty, so every dragged link becomes unavailable while
    // notes and files still resolve.
    const placements = await ports.getFilePlacements?.().catch(() => null);
    for (const { id, target } of placements?.links ?? []) links.set(id, target);
  }
  const findNote = (id: string): VaultDragTarget | null => (ports.getMetaById?.(id) ? { kind: "meta", id } : null);
  const find = async (item: VaultDragItem): Promise<VaultDragTarget | null> => {
    // A file dragged directly is taken at its path without a check; only the path behind a link
    // goes through statFile below.
    if (item.kind === "file") return { kind: "asset", path: item.path };
    if (item.kind === "note") return findNote(item.id);
    const target = item.kind === "link" ? links.get(item.id) : null;
    // The target comes from stored data of unknown shape, so its fields are checked before use. An
    // id with no placement ends here, too.
    if (!isPlainObject(target)) return null;
    const { kind, id, path } = target;
    if (kind === "note" && typeof id === "string") return findNote(id);
    if (kind !== "file" || typeof path !== "string") return null;
    const stat = await ports.statFile?.(path).catch(() => null);
    // A path that now leads to something other than a file, or to nothing, is no target.
    return stat?.kind === "file" ? { kind: "asset", path } : null;
  };
  const resolvedItems: { item: VaultDragItem; target: VaultDragTarget }[] = [];
  // Items are resolved one after another, which keeps the targets in the order of the drag.
  for (const item of wanted) {
    const target = await find(item);
    if (target) resolvedItems.push({ item, target });
  }
  const targets = resolvedItems.map(({ target }) => target);
  // Counted against the filtered items: of three notes with one gone, two targets remain and one
  // is unavailable.
  return { targets, resolvedItems, unavailable: wanted.length - targets.length };
}

/** What a saved view becomes where it is dropped: a search with a configuration of its own. */
export interface SavedViewDragWidget {
  readonly kind: "search-widget";
  readonly id: string;
  readonly title: string;
  readonly config: Readonly<Record<string, unknown>>;
}

export interface SavedViewRecordLike {
  readonly id: string;
  readonly name?: unknown;
  readonly config?: unknown;
  readonly defaultPresentationId?: unknown;
}

export async function resolveSavedViewDragWidgets(
  items: readonly VaultDragItem[],
  ports: { getSavedView?(id: string): Promise<SavedViewRecordLike | null> },
): Promise<{ readonly targets: readonly SavedViewDragWidget[]; readonly unavailable: number }> {
  const ids = normalizeVaultDragItems(items).flatMap((item) => (item.kind === "saved-view" ? [item.id] : []));
  const targets: SavedViewDragWidget[] = [];
  for (const id of ids) {
    const record = await ports.getSavedView?.(id).catch(() => null);
    // A view without a plain object as its configuration can't become a widget, so it counts as
    // unavailable like a missing one.
    if (!record || !isPlainObject(record.config)) continue;
    const { name, defaultPresentationId: activeView } = record;
    // A blank name gets the fallback title. The view's default presentation is written after the
    // copied configuration and so replaces any `activeView` in it; if it isn't a string, the
    // configuration's own value stays.
    targets.push({
      kind: "search-widget",
      id: record.id,
      title: typeof name === "string" && name.trim() ? name : "Saved View",
      config: { ...cloneJson(record.config), ...(typeof activeView === "string" && { activeView }) },
    });
  }
  return { targets, unavailable: ids.length - targets.length };
}

/** Says how much of what was dragged isn't there any more; null when nothing is missing. */
export function unavailableDragItems(count: number): string | null {
  if (count === 0) return null;
  return count === 1 ? "One dragged item is unavailable." : `${count} dragged items are unavailable.`;
}
