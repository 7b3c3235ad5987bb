/*
 * Hands the query of a search view, with the properties its table shows, to the host as the start
 * of an import routine. The query is checked before anything is loaded, and a failure there or in
 * loading the definitions ends in a message without calling the host. Views other than tables pass
 * no target properties.
 */
import { foldedName } from "../../import/routines/names";
import { TOAST_FAILURE_MS } from "../constants";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";

const MAX_QUERY = 8000;
const MAX_TARGETS = 128;
const MAX_LABEL = 256;

/** Begins an import routine for the notes that the view finds, and the properties that it shows. */
export async function copyViewToImportRoutine(view: SearchView): Promise<void> {
  const { options, active, parts } = view;
  const query = view.effectiveQuery({ includeQuickSearch: false });
  if (query.length > MAX_QUERY) {
    view.showToast("This view query is too long to copy into an import routine.", TOAST_FAILURE_MS);
    return;
  }
  const keys = active.type === "table" ? parts.columns.tableColumns().map(({ key }) => propertyNameOf(key)) : [];
  let definitions: Awaited<ReturnType<typeof view.data.getImportPropertyDefinitionSnapshot>>["definitions"];
  try {
    ({ definitions } = await view.data.getImportPropertyDefinitionSnapshot());
  } catch {
    view.showToast("Could not prepare import property suggestions.", TOAST_FAILURE_MS);
    return;
  }
  // Both sides are folded before they are compared, so a column finds its definition even when the
  // spelling differs in ways that folding evens out.
  const known = new Map(definitions.map((definition) => [foldedName(definition.id), definition]));
  const targets = new Map<string, { readonly property: string; readonly label: string; readonly type: string }>();
  for (const key of keys) {
    const name = foldedName(key);
    const definition = known.get(name);
    // The title is no target but is reported on its own below. Only an explicit false excludes a
    // property, so undefined ones pass.
    if (name === "" || name === "title" || definition?.writable === false || targets.size === MAX_TARGETS) continue;
    // Notes may have properties that nobody has defined.
    const { id, label, type } = definition ?? { id: key, label: key, type: "text" };
    targets.set(name, { property: id, label, type });
  }
  const isSavedView = options.importRoutineSourceKind === "saved-view";
  const usualLabel = isSavedView ? "Saved View" : "Search view";
  // Without such an action from the host, nothing happens. A label that is blank after trimming
  // falls back to the usual one.
  options.actions?.importRoutine?.({
    query,
    provenance: {
      sourceKind: isSavedView ? "saved-view" : "search-view",
      label: options.importRoutineProvenanceLabel?.trim().normalize("NFC").slice(0, MAX_LABEL) || usualLabel,
    },
    mappingTargets: [...targets.values()],
    titleVisible: keys.includes("title"),
  });
}
