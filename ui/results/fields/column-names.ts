import { compareInLocale } from "../../search/relations/columns";
import type { SearchView } from "../contract/view";
import { fieldKeyOf, toldApart } from "./available-fields";

interface Choice {
  readonly key: string | null;
  readonly label?: string;
}

/** Fields to choose from, under the names that the columns of the shown view have, with their own behind: "Town (Place)". */
export function withColumnNames<Item extends Choice>({ active }: SearchView, items: readonly Item[]): Item[] {
  const names = new Map(
    active.columns.flatMap(({ key, labelOverride }) => (labelOverride ? [[fieldKeyOf(key), labelOverride]] : [])),
  );
  return toldApart(items).map((item) => {
    const name = item.key === null ? undefined : names.get(fieldKeyOf(item.key));
    if (!name || name === item.label) return item;
    const own = item.label?.replace(/ \(property\)$/, "");
    return { ...item, label: own ? `${name} (${own})` : name };
  });
}

/** The same by name; the choice of none stays first. */
export function byColumnNames<Item extends Choice>(view: SearchView, items: readonly Item[]): Item[] {
  return withColumnNames(view, items).toSorted(
    (a, b) => Number(b.key === null) - Number(a.key === null) || compareInLocale(a.label ?? "", b.label ?? ""),
  );
}
