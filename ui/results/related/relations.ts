/*
 * Finds out which notes can point at those of a view. It first settles on one note type for the
 * view, then keeps the reference properties whose query asks for just that type, and splits each
 * by the types that declare it. The result depends on the loaded rows when the view's query names
 * no type.
 */
import { propertyKindOf } from "../../note/properties/kinds";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { declaredTypeOfMeta } from "../../note/types/type-names";
import { compareInLocale } from "../../search/relations/columns";
import { referenceQueryType } from "../../search/relations/labels";
import type { SearchView } from "../contract/view";
import type { ReferencedByRelation } from "../fields/contracts";

/** The one type of notes that the view is about: the one it asks for, else the most frequent. */
export function dominantNoteType(view: SearchView): string | null {
  const asked = referenceQueryType(view.effectiveQuery({ includeQuickSearch: false }));
  if (asked) return asked;
  const counts = new Map<string, number>();
  for (const row of view.rows) {
    // Rows that are assets have no say in the note type.
    if (row._asset) continue;
    const type = declaredTypeOfMeta(row);
    counts.set(type, (counts.get(type) ?? 0) + 1);
  }
  let best: string | null = null;
  // Only a strictly higher count replaces the best, so in a tie the type met first wins: with task
  // 2 and person 2, a leading task row gives task. Without countable rows the result stays null.
  for (const [type, count] of counts) if (best === null || count > counts.get(best)!) best = type;
  return best;
}

/** The reference properties by which other notes can point at those of the view. */
export function listReferencedByRelations(view: SearchView): ReferencedByRelation[] {
  const target = dominantNoteType(view);
  if (target === null) return [];
  const registry = getNoteTypeRegistry();
  return Object.entries(currentPropertyDefinitions())
    .filter(
      ([, definition]) =>
        propertyKindOf(definition).refersTo === "note" && referenceQueryType(definition.query) === target,
    )
    .flatMap(([property, { label }]): ReferencedByRelation[] => {
      const name = label || property;
      const types = typesDeclaringProperty(property);
      // A property that no type declares still gives one relation, without a source type, so notes
      // of any type count.
      if (types.length === 0) return [{ id: `${property}:*`, property, label: `Notes · ${name}` }];
      // A property "project" declared by "task" and "meeting" gives two relations, "project:task"
      // and "project:meeting".
      return types.map((sourceType) => ({
        id: `${property}:${sourceType}`,
        property,
        sourceType,
        label: `${registry.resolve(sourceType).label} · ${name}`,
      }));
    })
    .sort((a, b) => compareInLocale(a.label, b.label));
}

/**
 * Built-in types are found only through their overrides here. The properties are read from the
 * resolved type, not from the raw entry.
 */
function typesDeclaringProperty(property: string): string[] {
  const registry = getNoteTypeRegistry();
  return [...Object.keys(registry.getNoteTypes()), ...Object.keys(registry.getBuiltinOverrides())].filter((type) =>
    registry.resolve(type).properties.some(({ key }) => key === property),
  );
}
