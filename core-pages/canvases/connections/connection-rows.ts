/*
 * Turns the links around a note into labelled sections of rows, and narrows these to what a search
 * finds. Rows of both directions come from one builder, which also words the detail line; the
 * search looks through that line too, so a query can match the wording as well as the title.
 */
import { foldText } from "../../../ui/search/fold-text";
import type { LinkNeighborhood, LinkNeighborhoodItem } from "../../../ui/vault/data-layer/operations/links";

type LinkedNote = LinkNeighborhoodItem["note"];

export interface ConnectionRow {
  readonly key: string;
  readonly note: LinkedNote;
  readonly detail: string;
}

export interface ConnectionSection {
  readonly key: "parent" | "outgoing" | "incoming";
  readonly label: string;
  readonly rows: readonly ConnectionRow[];
}

/** The notes that a card's note or block is linked with, by direction. */
export function connectionSections(neighborhood: LinkNeighborhood | null): readonly ConnectionSection[] {
  if (!neighborhood) return [];
  const { parent, outgoing, incoming } = neighborhood;
  const original = parent && {
    key: `parent:${parent.id}`,
    note: parent,
    detail: "Original note for this block",
  };
  // Outgoing and incoming are listed even when empty; filterConnectionSections drops them later,
  // with or without a query.
  return [
    ...(original ? [{ key: "parent", label: "Parent note", rows: [original] } as const] : []),
    { key: "outgoing", label: "Outgoing", rows: outgoing.items.map(rowOf("out", "Links to")) },
    { key: "incoming", label: "Incoming", rows: incoming.items.map(rowOf("in", "Links from")) },
  ];
}

/** The sections with the rows that a search finds; without any, a section goes. */
export function filterConnectionSections(
  sections: readonly ConnectionSection[],
  query: string,
): readonly ConnectionSection[] {
  // Query and rows are folded alike before they are compared. A blank query gives no words and
  // keeps all rows.
  const words = foldText(query).split(/\s+/).filter(Boolean);
  const isFound = ({ note, detail }: ConnectionRow) => {
    const text = foldText(`${note.title ?? ""} ${note.type ?? ""} ${detail}`);
    // Each word has to occur, but in any order and also as part of a longer word.
    return words.every((word) => text.includes(word));
  };
  return sections
    .map((section) => ({ ...section, rows: words.length === 0 ? section.rows : section.rows.filter(isFound) }))
    .filter(({ rows }) => rows.length > 0);
}

function rowOf(direction: "out" | "in", verb: string) {
  // The position is part of the key so that two items with the same note and fragment still get
  // different keys.
  return (item: LinkNeighborhoodItem, position: number): ConnectionRow => {
    const { note, fragment, count } = item;
    const ref = "ref" in fragment ? fragment.ref : "";
    // The id of a block says nothing to a person.
    const place = fragment.kind === "block" ? " a block" : ref && ` “${ref}”`;
    // An outgoing item with the ref "Costs" and a count of 3 reads: Links to “Costs” · 3 links.
    // Incoming rows leave the place out.
    return {
      key: [direction, note.id, fragment.kind, ref, position].join(":"),
      note,
      detail: `${verb}${direction === "out" ? place : ""}${count > 1 ? ` · ${count} links` : ""}`,
    };
  };
}
