import { asPlainObject } from "../../../shared/json/values";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { NoteRecord } from "../../../ui/vault/data-layer/operations/notes";
import type { NoteMeta } from "../../../ui/vault/index/records";

/** What a card is sorted by. A card without a key comes last. */
export type SortKey = number | string | null;
export type KeyOf = (node: CanvasNode) => SortKey;
export type SortDirection = "asc" | "desc";

export type NoteLookup = (noteId: string) => Pick<NoteMeta, "title" | "lastModified"> | null | undefined;

/** The note that a card shows whole. */
export function cardNoteId({ props }: Pick<CanvasNode, "props">): string | null {
  const { kind, id, noteId } = asPlainObject(props["target"]);
  const named = kind === "meta" ? id : noteId;
  return typeof named === "string" && named !== "" ? named : null;
}

/** Sorts nodes by their keys. Equal ones keep their order, and those without a key stay last either way. */
export function sortNodesByKey(nodes: readonly CanvasNode[], keyOf: KeyOf, direction?: SortDirection): CanvasNode[] {
  const entries = nodes.map((node) => ({ node, key: keyOf(node) }));
  const sign = direction === "desc" ? -1 : 1;
  const keyed = entries.filter((entry): entry is { node: CanvasNode; key: number | string } => !isAbsent(entry.key));
  return [...keyed.sort((a, b) => sign * compareKeys(a.key, b.key)), ...entries.filter(({ key }) => isAbsent(key))].map(
    ({ node }) => node,
  );
}

/** The key of a card by its note's time of change or, for any other field, by its title. */
export function canvasSortKeyOf(field: string, lookUp?: NoteLookup | null): KeyOf {
  return (node) => {
    const noteId = cardNoteId(node);
    const meta = noteId === null ? null : lookUp?.(noteId);
    if (field === "modified") return Number.isFinite(meta?.lastModified) ? meta!.lastModified : null;
    const { title, url } = node.props;
    if (meta?.title) return meta.title;
    if (typeof title === "string" && title.trim()) return title.trim();
    return typeof url === "string" ? url : null;
  };
}

/** The key of a note by one of its properties. */
export function notePropertySortKey(note: NoteRecord | null | undefined, property: string): SortKey {
  const name = property.trim();
  if (!note || name === "") return null;
  const isOwnField = name !== "content" && Object.hasOwn(note, name);
  const fields = asPlainObject(isOwnField ? note : note.customProperties);
  const stored = Object.hasOwn(fields, name) ? fields[name] : null;
  const value: unknown = Array.isArray(stored) ? stored[0] : stored;
  if (value === undefined || value === null || value === "") return null;
  if (typeof value === "number" || typeof value === "string") return value;
  return typeof value === "boolean" ? Number(value) : JSON.stringify(value);
}

function isAbsent(key: SortKey | undefined): boolean {
  return key === null || key === undefined || key === "";
}

const TEXT_ORDER = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/** Numbers before texts. Texts as people list them: "Week 9" before "Week 10". */
function compareKeys(a: number | string, b: number | string): number {
  if (typeof a === "number" && typeof b === "number") return a - b;
  if (typeof a === "string" && typeof b === "string") return TEXT_ORDER.compare(a, b);
  return typeof a === "number" ? -1 : 1;
}
