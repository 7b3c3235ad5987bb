/*
 * Takes a draft through its checks, stores it as a routine and tells the caller how that ended,
 * with the step to show when something is wrong. The first check that fails sets the state's
 * errors and ends the attempt. New properties are registered before the draft is validated,
 * because validation needs to know which properties can be written. Histories that get shorter are
 * confirmed before the routine is stored and pruned only afterwards; what couldn't be pruned waits
 * in the state for the next save.
 */
import { failureMessage, messageOf } from "../../../shared/error-message";
import type { ImportRoutine } from "../../../ui/import/routines/routine";
import type { CellConversion } from "../../../ui/import/tables/convert-cell";
import { codeOf } from "../../../ui/import/tables/source-problem";
import type { PropertyType } from "../../../ui/note/properties/definition";
import { validateImportedPropertyKey } from "../../../ui/note/properties/property-keys";
import { getPropertyDefinitionStore } from "../../../ui/note/properties/services";
import {
  auditRetentionChanges,
  type DraftErrorKey,
  type DraftErrors,
  draftScopeQuery,
  draftToRoutineInput,
  isSameName,
  type RetentionChange,
  type RoutineDraft,
  validateRoutineDraft,
} from "../draft/draft";
import { applyTemplate } from "./creation-step";
import { describeScopeProblem } from "./notes-step";
import { loadReferenceData } from "./reference-data";
import { confirmRetention } from "./retention-dialog";
import type { DesignerState } from "./state";

/** The step where something is to be done about it; null when the routine is saved, or the person wants to go on. */
export type SaveOutcome =
  | { readonly status: "saved"; readonly routine: ImportRoutine }
  | { readonly status: "problem"; readonly step: number }
  | { readonly status: "stale"; readonly current: ImportRoutine | null }
  | { readonly status: "declined" };

/**
 * The first group with an error decides: problems with both scope and createFolder lead to step 2.
 * Keys that are in no group lead to step 5.
 */
const STEPS: readonly (readonly [step: number, keys: readonly DraftErrorKey[]])[] = [
  [1, ["name", "headers", "asset", "sheet"]],
  [2, ["identitySource", "identityProperty", "scope"]],
  [4, ["createFolder", "titleTemplate", "templateFile"]],
];

const PROPERTY_TYPES: Readonly<Record<CellConversion, PropertyType>> = {
  text: "text",
  number: "number",
  date: "date",
  boolean: "checkbox",
};

/** Saves the draft as a routine. No note changes by that. */
export async function saveRoutine(state: DesignerState): Promise<SaveOutcome> {
  const { draft, data } = state;
  // Replaces all earlier errors, so that only those of this attempt are shown.
  const problem = (step: number, errors: DraftErrors): SaveOutcome => {
    state.errors = errors;
    return { status: "problem", step };
  };
  const { create } = draft;
  // Anything but null ends the save, and a problem without a text of its own gets the general
  // message.
  const templateProblem = create.enabled && create.templateId ? await applyTemplate(state, create.templateId) : null;
  if (templateProblem !== null) {
    const message = "The selected template could not be loaded. Choose another template before saving.";
    return problem(4, { templateFile: templateProblem || message });
  }
  // Comes before registration, so a draft that fills one property twice defines nothing new.
  const twins = describeTwins(draft);
  if (twins) return problem(3, { save: twins });
  try {
    await registerNewProperties(state);
  } catch (error) {
    return problem(3, { save: failureMessage("The new mapping properties could not be registered.", error) });
  }
  // Must be read after registration, which replaces the references. Without references the set is
  // empty, and a confirmed mapping is then refused.
  const writable = new Set(state.references?.catalogue.definitions.flatMap((each) => (each.writable ? [each.id] : [])));
  const kept = draft.mappings.find(({ confirmed, property }) => confirmed && !writable.has(property));
  if (kept) {
    const { property, sourceField } = kept;
    return problem(3, { save: `No import can fill “${property}”. Choose another property for “${sourceField}”.` });
  }
  const errors = validateRoutineDraft(draft, writable);
  const { query } = draftScopeQuery(draft);
  const scopeProblem = query === "" ? null : describeScopeProblem(query);
  // A problem found in the query takes the place of the validator's own message about the scope.
  const all = scopeProblem ? { ...errors, scope: scopeProblem } : errors;
  if (Object.keys(all).length > 0) {
    return problem(STEPS.find(([, keys]) => keys.some((key) => all[key]))?.[0] ?? 5, all);
  }
  state.errors = {};
  try {
    // The await keeps a rejection inside this try; returning the bare promise would carry it past
    // the catch.
    return await store(state);
  } catch (error) {
    if (codeOf(error) !== "import-routine-stale") {
      return problem(5, { save: failureMessage("The routine could not be saved.", error) });
    }
    state.errors = {
      stale: "This routine was changed elsewhere meanwhile. Reload the newer version, or compare your draft with it.",
    };
    return { status: "stale", current: (error as { readonly current: ImportRoutine | null }).current };
  }

  async function store({ routine }: DesignerState): Promise<SaveOutcome> {
    const input = draftToRoutineInput(draft);
    const changes = auditRetentionChanges(routine, draft);
    // Those left from an earlier save come first, so that a new change to the same history
    // replaces them.
    const compactions = joined([...state.pendingCompactions, ...changes]);
    const isReduced = ({ previousKeepLatest: before, keepLatest }: RetentionChange) =>
      before !== null && keepLatest < before;
    // Going from 20 kept values to 5 is a reduction, from 5 to 20 is not. A change with no
    // previous limit is counted too, but the person is asked about it only if the preview finds
    // events to prune.
    const counted = changes.filter((change) => isReduced(change) || change.previousKeepLatest === null);
    if (counted.length > 0) {
      let preview: Awaited<ReturnType<typeof data.previewPropertyAuditRetention>>;
      try {
        preview = await data.previewPropertyAuditRetention(counted.map(requestOf));
      } catch (error) {
        // Ends the save before anything of the routine is written.
        return problem(5, {
          save: failureMessage("Affected property history could not be counted safely.", error),
        });
      }
      const isAsked = counted.some(isReduced) || preview.eventsToPrune > 0;
      if (isAsked && !(await confirmRetention(data, preview, counted, draft.name))) return { status: "declined" };
    }
    // The revision goes along so that a routine changed elsewhere is reported as stale instead of
    // being overwritten.
    const saved = routine
      ? await data.updateImportRoutine(routine.id, routine.revision, input)
      : await data.createImportRoutine(input);
    // Set before pruning: if that fails, the next save updates this routine rather than creating a
    // second one.
    state.routine = saved;
    if (compactions.length > 0) {
      try {
        await data.applyPropertyAuditRetention(compactions.map(requestOf), { confirmed: true });
        state.pendingCompactions = [];
      } catch (error) {
        // Keeps the joined list, including what was already pending, so that the next save tries
        // all of it again.
        state.pendingCompactions = compactions;
        const why = messageOf(error);
        const save = `The routine was saved, but earlier values could not be deleted: ${why}`;
        return problem(5, { save });
      }
    }
    return { status: "saved", routine: saved };
  }
}

const requestOf = ({ property, policyId, keepLatest }: RetentionChange) => ({ property, policyId, keepLatest });

/** One change for each history. The later one counts. */
function joined(changes: readonly RetentionChange[]): readonly RetentionChange[] {
  // A later entry with the same key overwrites the earlier one: limits of 10 and then 5 for one
  // property and policy leave 5.
  return [...new Map(changes.map((change) => [`${change.property}\n${change.policyId}`, change])).values()];
}

/** Two columns can't fill one property. */
function describeTwins({ mappings }: RoutineDraft): string | null {
  const confirmed = mappings.filter((mapping) => mapping.confirmed);
  // Finds the later column of a pair by comparing each one with those before it.
  const twin = confirmed.find((mapping, index) =>
    confirmed.slice(0, index).some(({ property }) => isSameName(property, mapping.property)),
  );
  return twin ? `Two columns fill “${twin.property}”. Choose another property for one of them.` : null;
}

/** Defines what the routine fills and nobody has defined yet. */
async function registerNewProperties(state: DesignerState): Promise<void> {
  const { draft, references, data } = state;
  const { identity, mappings } = draft;
  const known = new Set(references?.catalogue.definitions.map(({ id }) => id));
  // The property that notes are found by is registered along with the confirmed mappings. Its type
  // “string” is no cell conversion, so it is turned into “text”.
  const definitions = Object.fromEntries(
    [
      { property: identity.property, conversion: identity.type === "string" ? ("text" as const) : identity.type },
      ...mappings.filter(({ confirmed }) => confirmed),
    ]
      .filter(({ property }) => property !== "" && !known.has(property))
      .map(({ property, conversion }) => [
        property,
        references?.undefinedProperties.get(property) ?? { type: PROPERTY_TYPES[conversion], label: property },
      ]),
  );
  if (Object.keys(definitions).length === 0) return;
  const problem = Object.keys(definitions).map(validateImportedPropertyKey).find(Boolean);
  // Thrown before anything is registered; saveRoutine catches it and shows step 3.
  if (problem) throw new Error(problem);
  await getPropertyDefinitionStore().registerPropertyDefinitions(definitions);
  // Loaded again so that the new definitions count among the known ones, both for the rest of this
  // save and for the next.
  state.references = await loadReferenceData(data);
  for (const mapping of mappings) if (Object.hasOwn(definitions, mapping.property)) mapping.createProperty = false;
}
