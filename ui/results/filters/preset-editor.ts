/*
 * Puts a saved filter into a modal form and writes it back on submit. The draft lives in three
 * places: the name input, the query control and a local list of comparisons. Each change to one of
 * them runs the same check, which sets the message and the state of the save button, and
 * submitting runs it once more. The query control has to be destroyed on both ways out, by
 * cancelling and by saving.
 */
import { jsonEqual } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { createButton, createField } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import type { FieldComparison } from "../../records/search/search-config";
import { createSearchQueryControl } from "../../search/inputs/search-query-control";
import type { SearchView } from "../contract/view";
import { validateSearchExpression } from "../query-text";
import { createComparisonChip } from "./chips";
import { openComparisonEditor } from "./comparison-editor";
import { presetNameProblem } from "./criteria";
import { filterFields } from "./filter-fields";
import { updateFilterPreset } from "./presets";
import "./filters.css";

/** Edits a saved filter: its name, its field comparisons and its search expression. Nothing changes before "Save". */
export function openPresetEditor(view: SearchView, presetId: string): void {
  const preset = view.config.filterPresets.find(({ id }) => id === presetId);
  // A preset that no longer exists opens nothing.
  if (!preset) return;
  // Starts as the preset's own array, so changes must put a new array in its place and never alter
  // this one.
  let filters: readonly FieldComparison[] = preset.filters;
  const shell = openModalFrame({
    testIdPrefix: "quimbel-filter-preset",
    dismissOnPress: false,
    // `query` is assigned further down. That works because this runs only on cancelling, after the
    // whole setup is done.
    onCancel: () => query.destroy(),
    onKey: takeKey,
  });
  const problem = buildElement("p", { class: "quimbel-dialog-status", role: "alert", "data-kind": "error" });
  const name = buildElement("input", {
    type: "text",
    class: "kit-input",
    placeholder: "Filter name",
    autocomplete: "off",
    onInput: check,
  });
  name.value = preset.name;
  const chips = buildElement("div", { class: "quimbel-search-chip-row quimbel-search-preset-comparisons" });
  const input = buildElement("input", { type: "text", placeholder: "status:todo OR tag:waiting" });
  const expressionField = createField(
    "Search expression",
    input,
    "Words and terms that notes must match as well. Leave it empty for none.",
  );
  const save = createButton({ label: "Save", kind: "primary", onClick: submit });

  shell.card.classList.add("quimbel-search-preset-dialog", "auth-modal-card--growing");
  shell.titleEl.textContent = "Edit saved filter";
  shell.body.append(
    createField("Name", name),
    buildElement(
      "div",
      { class: "kit-field", role: "group", "aria-label": "Field comparisons" },
      buildElement("span", { class: "kit-field-label", text: "Field comparisons" }),
      chips,
    ),
    expressionField,
    problem,
  );
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), save);
  const query = createSearchQueryControl(input, { vault: () => view.data, value: preset.query });
  query.onValueChange(check);
  drawChips();
  // Run by hand once, so that the save button and the message are right before anything is typed.
  check();
  name.focus();
  name.select();

  function drawChips(): void {
    const fields = new Map(filterFields(view).map((field) => [field.key, field]));
    // The list has to be replaced first, since both the drawing and the check read it.
    const change = (next: readonly FieldComparison[]) => {
      filters = next;
      drawChips();
      check();
    };
    const add = buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small",
      text: "+ Add field comparison",
      onClick: () =>
        openComparisonEditor(view, { anchor: add, onApply: (comparison) => change([...filters, comparison]) }),
    });
    // All chips are rebuilt because their handlers hold an index, which would point to the wrong
    // comparison after a removal.
    chips.replaceChildren(
      ...filters.map((comparison, index) =>
        createComparisonChip(comparison, fields.get(comparison.property), {
          onEdit: (anchor) =>
            openComparisonEditor(view, {
              anchor,
              comparison,
              // Position is enough here: the list is local to this dialog, so no other part of the
              // program can shift it.
              onApply: (changed) => change(filters.with(index, changed)),
            }),
          onRemove: () => change(filters.filter((_, at) => at !== index)),
        }),
      ),
      add,
    );
  }

  // Gives the first problem only: name, then expression, then lack of criteria. A blank name with
  // nothing else filled in says "Enter a name." The preset's own id is passed along, so its
  // unchanged name is not reported as taken.
  function findProblem(): string {
    const expression = query.getValue().trim();
    return (
      presetNameProblem(name.value, view.config.filterPresets, presetId) ||
      validateSearchExpression(expression).error ||
      (filters.length === 0 && expression === "" ? "Add a comparison or a search expression." : "")
    );
  }

  function check(): boolean {
    const found = findProblem();
    problem.textContent = found;
    save.disabled = found !== "";
    return found === "";
  }

  function submit(): void {
    // Enter gets here without the save button, so its disabled state alone would not stop an
    // invalid draft.
    if (!check()) return;
    // Read before the query control is destroyed below.
    const changes = { name: name.value, query: query.getValue(), filters };
    shell.close();
    query.destroy();
    // An unchanged draft just closes the dialog. The texts are compared untrimmed, so an added
    // space counts as a change. The assertions are needed because the earlier null check does not
    // carry into a hoisted function.
    if (!jsonEqual(changes, { name: preset!.name, query: preset!.query, filters: preset!.filters })) {
      updateFilterPreset(view, presetId, changes);
    }
  }

  function takeKey(event: KeyboardEvent): boolean {
    const isQuery = query.containsTarget(event.target);
    // The query control has first claim on its keys, so an Enter that it uses itself does not
    // submit the form.
    if (isQuery && query.handleKeyDown(event)) return true;
    // Enter elsewhere is left alone, so that it still presses a focused button such as "Cancel" or
    // a chip's.
    if (event.key !== "Enter" || (event.target !== name && !isQuery)) return false;
    event.preventDefault();
    event.stopPropagation();
    submit();
    return true;
  }
}
