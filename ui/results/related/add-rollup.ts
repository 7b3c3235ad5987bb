/*
 * Leads from the choice of a relation to a new rollup column. It gathers the relations that point
 * at the notes of the view, hands them to the dialog along with callbacks for fields, preview and
 * default name, and adds the answer as a derived column. The preview runs a small search with the
 * rollup as an extra column under an id of its own, so the view stays unchanged until the dialog
 * is answered.
 */
import { isDerivedProperty } from "../../note/properties/derived";
import { ownValue } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { BUILTIN_PROPERTY_FIELDS } from "../../note/types/builtins";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { searchPage } from "../../search/live/paged-search";
import { describeRollup } from "../../search/relations/labels";
import { fieldValueType, relationField } from "../../search/relations/note-fields";
import type { RollupSpec } from "../../search/relations/spec";
import { formatDerivedValue, resolveSpec } from "../columns/resolve-column";
import type { SearchView } from "../contract/view";
import type { ReferencedByRelation } from "../fields/contracts";
import { addDerivedColumn } from "./derived-columns";
import { listReferencedByRelations } from "./relations";
import { type RollupField, type RollupSample, showRollupDialog } from "./rollup-dialog";

const BUILTIN_ROLLUP_FIELDS: readonly string[] = [
  "title",
  "status",
  "priority",
  "due",
  "start",
  "end",
  "created",
  "updated",
];
const SAMPLES = 3;
/** No stored column can have this id. */
const PREVIEW_ID = "\0preview";

/** Asks what to work out of the notes that refer to those of the view, and shows it as a column. */
export async function addRollupColumn(view: SearchView, relationId?: string): Promise<void> {
  const relations = listReferencedByRelations(view);
  if (relations.length === 0) return;
  // The dialog shows this as the placeholder, and the answer is compared with it below, so both
  // must come from the same function.
  const defaultLabel = (spec: RollupSpec) => describeRollup(spec, currentPropertyDefinitions());
  const answer = await showRollupDialog({
    vault: () => view.data,
    relations,
    initial: relations.find(({ id }) => id === relationId) ?? relations[0]!,
    listFields: listRollupFields,
    preview: (spec) => previewRollup(view, spec),
    defaultLabel,
  });
  // The view may have been destroyed while the dialog was open, and must not be edited then.
  if (!answer || view.isDestroyed) return;
  const label = answer.label.trim();
  // A name is kept only if it differs from the default; otherwise the column gets no label
  // override.
  addDerivedColumn(view, answer.spec, label !== "" && label !== defaultLabel(answer.spec) ? label : undefined);
}

/** The fields of the notes that refer to those of the view. */
export function listRollupFields({ sourceType }: Pick<ReferencedByRelation, "sourceType">): RollupField[] {
  const defs = currentPropertyDefinitions();
  // Without a source type the notes can be of different types, so all defined properties are
  // candidates.
  const names = sourceType
    ? getNoteTypeRegistry()
        .resolve(sourceType)
        .properties.map(({ key }) => key)
    : Object.keys(defs);
  return [...new Set([...BUILTIN_ROLLUP_FIELDS, ...names])].flatMap((key) => {
    const property = ownValue(defs, key);
    const builtin = BUILTIN_PROPERTY_FIELDS[key];
    // A name declared by a type but neither defined nor built in is dropped, as are derived
    // properties and hidden built-in ones.
    if ((!property && !builtin) || isDerivedProperty(property) || builtin?.hidden) return [];
    const label = property?.label || builtin?.label || key;
    return [{ key, label, valueType: fieldValueType(relationField(key, defs)) }];
  });
}

/** What a rollup gives for the first notes of the view. */
async function previewRollup(view: SearchView, spec: RollupSpec): Promise<readonly RollupSample[]> {
  const resolved = resolveSpec(spec, currentPropertyDefinitions());
  if (!resolved) return [];
  try {
    const options = view.parts.columns.presentationOptions();
    // Words of the quick search are left out, so the samples come from the view's own query.
    const { rows } = await searchPage(view.effectiveQuery({ includeQuickSearch: false }), {
      ...options,
      pageSize: SAMPLES,
      derivedColumns: { ...options.derivedColumns, [PREVIEW_ID]: resolved },
    });
    return rows.map((row) => ({
      label: row.title || row.id,
      value: formatDerivedValue(row.derived?.[PREVIEW_ID], resolved),
    }));
  } catch {
    // A search that fails leaves the preview empty and the dialog usable.
    return [];
  }
}
