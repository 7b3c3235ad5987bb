/*
 * Draws the step that settles which notes an import may change and how a table row finds its note
 * among them. Choices that alter other parts of the step write to the draft and draw everything
 * anew. Edits within a scope, such as a folder or a search, only clear the scope's error and start
 * another count of the notes in reach. That count pauses along the way, so several can be under
 * way for one element, and only the latest may write its result.
 */
import { countOf } from "../../../shared/count-of";
import { Slices } from "../../../shared/slices";
import { ImportScopeError } from "../../../ui/import/preview/scope-error";
import type { IdentityType } from "../../../ui/import/tables/values";
import { compileImportScopeQuery } from "../../../ui/import-jobs/plans/compile-scope";
import { buildElement } from "../../../ui/kit/build-element";
import { createSelect } from "../../../ui/kit/controls";
import { createSearchQueryControl } from "../../../ui/search/inputs/search-query-control";
import { createFolderInput } from "../../../ui/shell/settings/folder-input";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { type DraftScope, draftScopeQuery, type RoutineDraft } from "../draft/draft";
import { describeIdentityColumn } from "../draft/value-checks";
import { createCheck, createDoubledNotice, createDraftField, createRadioGroup } from "./fields";
import { createPropertySelect } from "./property-select";
import type { DesignerState } from "./state";

const TYPES: readonly (readonly [IdentityType, string])[] = [
  ["string", "Text"],
  ["number", "Number"],
  ["boolean", "Yes or no"],
];

/** Which notes the rows are about, and how a row finds its note. */
export function createNotesStep(state: DesignerState): HTMLElement {
  const { draft, sample } = state;
  const { identity, headers } = draft;
  const table = sample.inspection?.table;
  const found = table && describeIdentityColumn(table, identity);
  // If the table no longer has the chosen column, the select falls back to the empty choice. The
  // draft keeps the old name until another column is chosen.
  const column = createSelect({
    choices: [
      ...(headers.includes(identity.sourceField) ? [] : [["", "Choose a column…"] as const]),
      ...headers.map((header) => [header, header] as const),
    ],
    value: headers.includes(identity.sourceField) ? identity.sourceField : "",
    onChoose: (header) => {
      identity.sourceField = header;
      state.hasChosenIdentity = true;
      // The column that identifies notes doesn't fill a property as well, so its mapping goes.
      // This comes before `matchColumns()`, which then works from the shortened list.
      draft.mappings = draft.mappings.filter(({ sourceField }) => sourceField !== header);
      state.matchColumns();
      state.compareAsUsual();
      state.clearError("identitySource");
      state.draw();
    },
  });
  const property = createPropertySelect(state, {
    value: identity.property,
    proposedName: identity.sourceField,
    isIdentity: true,
    choose(id) {
      identity.property = id;
      state.hasChosenIdentity = true;
      state.compareAsUsual();
      // The same holds for the property: what notes are found by is not also filled from a column.
      draft.mappings = draft.mappings.filter((mapping) => mapping.property !== id);
      state.matchColumns();
      state.clearError("identityProperty");
      state.draw();
    },
  });
  return buildElement("div", { class: "import-step" }, [
    createScope(state),
    buildElement("div", { class: "import-fields" }, [
      createDraftField(state, "Unique ID column", column, { error: "identitySource" }),
      createDraftField(state, "Matching note property", property, { error: "identityProperty" }),
      createDraftField(
        state,
        "Compared as",
        createSelect({
          choices: TYPES,
          value: identity.type,
          onChoose: (type) => {
            // Drawn anew because the sentence about the ID column is worked out from `identity`,
            // of which the type is a part.
            identity.type = type as IdentityType;
            state.draw();
          },
        }),
      ),
    ]),
    buildElement("p", {
      class: "kit-field-hint",
      text: "A row belongs to the note whose property has the same value, such as a customer number or an ISBN.",
    }),
    createDoubledNotice(state),
    found && buildElement("p", { class: found.isSound ? "kit-field-hint" : "import-warning", text: found.text }),
  ]);
}

function createScope(state: DesignerState): HTMLElement {
  const { scope } = state.draft;
  const reach = buildElement("p", { class: "kit-field-hint", role: "status" });
  // Built in any case, so that `changed` can remove it without asking, but put on the page only
  // when there is an error.
  const problem = buildElement("p", { class: "import-problem", role: "alert", text: state.errors.scope });
  const showNotes = () => void showReach(state.data, state.draft, reach);
  // Handed to the controls inside the chosen scope. Drawing anew here would replace the field
  // somebody is typing in, so the message is removed by hand and the count is started again.
  const changed = () => {
    state.clearError("scope");
    problem.remove();
    showNotes();
  };
  // The first count begins before `reach` is on the page. It writes to the element itself, so it
  // doesn't matter when that is appended.
  showNotes();
  const group = createRadioGroup<DraftScope["kind"]>(
    "Notes that the import may change",
    scope.kind,
    [
      {
        value: "folder",
        label: "Notes in a folder",
        // Called only for the chosen kind, so the folder and search controls of the other kinds
        // aren't built.
        content: () =>
          createFolderInput(state.data, scope.folder, "Sales/Prospects", (folder) => {
            scope.folder = folder;
            changed();
          }),
      },
      {
        value: "search",
        label: "Notes that a search finds",
        content: () => createQueryInput(state, changed),
      },
      {
        value: "entire",
        label: "Entire vault",
        content: () =>
          createCheck("Yes, the import may change any note", scope.entireConfirmed, (isConfirmed) => {
            scope.entireConfirmed = isConfirmed;
            changed();
          }),
      },
    ],
    (kind) => {
      // Another kind needs other content below its radio, hence a full drawing, which also starts
      // a new count.
      scope.kind = kind;
      state.clearError("scope");
      state.draw();
    },
  );
  group.append(reach);
  if (state.errors.scope) {
    // The radios come first in the group, so they are skipped to mark the field that belongs to
    // the chosen kind.
    group.querySelector('input:not([type="radio"])')?.setAttribute("aria-invalid", "true");
    group.append(problem);
  }
  return group;
}

function createQueryInput(state: DesignerState, changed: () => void): HTMLElement {
  const { scope } = state.draft;
  const input = buildElement("input", { class: "kit-input", placeholder: "type:client status:active" });
  const box = buildElement("div", { class: "import-query" }, input);
  const query = createSearchQueryControl(input, { vault: () => state.data, anchor: box, value: scope.query });
  query.control.setAttribute("aria-label", "Search");
  box.addEventListener("keydown", (event) => {
    if (query.containsTarget(event.target)) query.handleKeyDown(event);
  });
  query.onValueChange(() => {
    const { provenance } = scope;
    scope.query = query.getValue();
    // Another search than the one that came from a view.
    if (provenance) scope.provenance = null;
    changed();
  });
  // Each drawing makes another search control, so this one is destroyed when the next drawing
  // comes.
  state.untilNextDraw(() => query.destroy());
  return box;
}

/** What is wrong with a scope, as a sentence; null when it can be used. */
export function describeScopeProblem(query: string): string | null {
  try {
    // Compiled only to see whether it throws; the result is dropped.
    compileImportScopeQuery({ query }, null);
    return null;
  } catch (error) {
    // Other errors, and scope errors without diagnostics, leave `first` undefined and get the
    // general sentence below.
    const [first] = error instanceof ImportScopeError ? error.diagnostics : [];
    return first?.message ?? "Imports find notes by their folders, titles and properties, not by the words in them.";
  }
}

/**
 * Holds the token of the latest count for each element. Being weak, the map doesn't keep elements
 * of earlier drawings alive.
 */
const counting = new WeakMap<HTMLElement, object>();

/** Tells how many notes a scope holds, once they are counted. */
async function showReach(data: VaultDataLayer, draft: RoutineDraft, element: HTMLElement): Promise<void> {
  const own = {};
  counting.set(element, own);
  const { query } = draftScopeQuery(draft);
  // Three cases: a sentence is shown and ends the function, an empty query shows nothing and ends
  // it too, and only null goes on to the counting.
  const problem = query === "" ? "" : describeScopeProblem(query);
  element.textContent = problem ?? "";
  if (problem !== null) return;
  const scope = compileImportScopeQuery({ query }, null);
  const slices = new Slices();
  let count = 0;
  for (const note of data.listFiles()) {
    if (slices.due()) await slices.rest();
    // Checked after each pause, since a newer call may have put its own token there meanwhile. If
    // the folder changes while 300 notes are counted, this count stops and its number is never
    // shown.
    if (counting.get(element) !== own) return;
    if (scope.matches(note)) count += 1;
  }
  element.textContent = `${countOf(count, "note")} in reach.`;
}
