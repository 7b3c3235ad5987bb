/*
 * Stores a lookup or rollup under a fresh id in the active view, and adds the key that shows it:
 * to the card properties for a card form, else as a visible column.
 */
import type { RelationSpec } from "../../search/relations/spec";
import type { SearchView } from "../contract/view";
import { cardPropertiesOf, isCardForm } from "../fields/available-fields";

/** Shows a lookup or rollup in the shown view. */
export function addDerivedColumn(view: SearchView, spec: RelationSpec, label?: string): void {
  view.editActiveView((active) => {
    const id = crypto.randomUUID();
    // A spec stored under the id "a1" is shown by the key "derived:a1".
    const key = `derived:${id}`;
    const derivedColumns = { ...active.derivedColumns, [id]: spec };
    if (isCardForm(active)) {
      const options = { ...active.options, cardProperties: [...cardPropertiesOf(active), key] };
      return { ...active, derivedColumns, options };
    }
    const column = { key, visible: true, ...(label && { labelOverride: label }) };
    return { ...active, derivedColumns, columns: [...active.columns, column] };
  });
}
