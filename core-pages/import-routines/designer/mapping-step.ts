/*
 * Draws the step in which columns of the table are assigned to properties, one list row for each
 * mapping of the draft. The controls write straight into the mapping objects, and handlers whose
 * change alters what else is shown then call `state.draw()`. Bulk ticking and moving rows change
 * the draft without a form field of their own, so both go through one helper that sends a change
 * event from the list before drawing. The order of the list is the order of the mappings array
 * itself.
 */
import { countOf } from "../../../shared/count-of";
import type { BlankPolicy, CellConversion } from "../../../ui/import/tables/convert-cell";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createIconButton, createSelect } from "../../../ui/kit/controls";
import { createNumberInput, numberIn } from "../../../ui/kit/number-input";
import { validateImportedPropertyKey } from "../../../ui/note/properties/property-keys";
import { PROPERTY_AUDIT_LIMITS } from "../../../ui/records/audit/limits";
import type { DraftMapping } from "../draft/draft";
import { conversionForType } from "../draft/suggestions";
import { describeUnreadableValues, exampleValues } from "../draft/value-checks";
import { createCheck, createDoubledNotice } from "./fields";
import { createPropertySelect } from "./property-select";
import { letRowsMove } from "./row-order";
import type { DesignerState } from "./state";

const CONVERSIONS: readonly (readonly [CellConversion, string])[] = [
  ["text", "Text"],
  ["number", "Number"],
  ["date", "Date"],
  ["boolean", "Yes or no"],
];
const BLANKS: readonly (readonly [BlankPolicy, string])[] = [
  ["ignore", "leave it as it is"],
  ["set-empty", "make it empty"],
  ["clear", "take it away"],
];

/** Which columns fill which properties. Only those that are ticked. */
export function createMappingStep(state: DesignerState): HTMLElement {
  // `mappings` is the draft's own array, not a copy: moving a row splices it in place, and the
  // tick boxes alter its objects.
  const { mappings, headers } = state.draft;
  const chosen = mappings.filter(({ confirmed }) => confirmed).length;
  // Ticking all passes over a mapping that lacks its column or its property, and leaves it
  // unticked. Unticking applies to all of them.
  const setAll = (isChosen: boolean) => {
    for (const mapping of mappings)
      mapping.confirmed = isChosen && mapping.sourceField !== "" && mapping.property !== "";
    // `changed` is declared further down. That works because `setAll` runs only on a click, after
    // the constant has been set.
    changed();
  };
  if (mappings.length === 0) {
    const text =
      headers.length > 0
        ? "The table has no other column to choose. New notes can still be made of its rows."
        : "Choose a sample file in the first step, and its columns stand here.";
    return buildElement("div", { class: "import-step" }, [
      buildElement("p", { class: "import-none", text }),
      createDoubledNotice(state),
    ]);
  }
  const list = buildElement(
    "ol",
    { class: "import-mappings", "aria-label": "Columns" },
    mappings.map((mapping) => createMappingRow(state, mapping)),
  );
  // No field tells of it.
  const changed = () => {
    // It bubbles, so that listeners further up hear it like a change in a real field. It has to
    // come before the drawing, since an element taken out of the page no longer reaches its former
    // ancestors.
    list.dispatchEvent(new Event("change", { bubbles: true }));
    state.draw();
  };
  // New notes list their properties in this order.
  letRowsMove(list, ".import-handle", (from, to) => {
    // The inner splice runs first, so `to` counts positions in the list without the moved row.
    // Moving from 0 to 2 in [A, B, C] first leaves [B, C] and then gives [B, C, A].
    mappings.splice(to, 0, ...mappings.splice(from, 1));
    changed();
  });
  return buildElement("div", { class: "import-step" }, [
    buildElement(
      "div",
      { class: "import-mappings-top" },
      buildElement("p", { class: "kit-field-hint", text: "Tick the columns that are to fill properties." }),
      buildElement("span", { class: "import-count", text: `${chosen} of ${countOf(mappings.length, "column")}` }),
      createButton({
        label: chosen === mappings.length ? "None" : "All",
        small: true,
        kind: "quiet",
        // With 3 of 5 ticked the button ticks the rest, and with 5 of 5 it unticks them all. The
        // label above follows the same comparison.
        onClick: () => setAll(chosen < mappings.length),
        attributes: { "data-field": "all" },
      }),
    ),
    list,
    createDoubledNotice(state),
  ]);
}

/**
 * Builds one row. A ticked mapping shows its details; an unticked one is folded to its head, where
 * a chip names the existing property it would fill.
 */
function createMappingRow(state: DesignerState, mapping: DraftMapping): HTMLElement {
  // These are the values at the time of drawing. The handlers below write to `mapping` itself, and
  // the row shows the change once it is drawn again.
  const { sourceField, property, confirmed, id } = mapping;
  const table = state.sample.inspection?.table;
  const examples = table ? exampleValues(table, sourceField) : "";
  const name = sourceField || "No column yet";
  const row = buildElement(
    "li",
    { class: "import-mapping", "data-id": id },
    buildElement(
      "div",
      { class: "import-mapping-head" },
      createIconButton({
        label: `Move “${name}”`,
        icon: "drag",
        attributes: {
          class: "kit-icon-button kit-icon-button--small import-handle",
          draggable: "true",
          "data-field": `move-${id}`,
        },
      }),
      createCheck(
        name,
        confirmed,
        (isConfirmed) => {
          mapping.confirmed = isConfirmed;
          state.draw();
        },
        { disabled: sourceField === "" },
      ),
      buildElement("span", { class: "import-examples", text: examples }),
      !confirmed && property !== "" && !mapping.createProperty
        ? buildElement("span", { class: "kit-chip", text: labelOf(state, property) })
        : null,
    ),
  );
  // A mapping without a column can't be ticked, as its box is disabled. Its details are open all
  // the same, because the column is chosen there.
  if (confirmed || sourceField === "") row.append(createDetails(state, mapping));
  return row;
}

/**
 * Builds the settings of one mapping and the warnings that follow from them. The warnings are
 * worked out here at each drawing, so a choice that affects them has to end in `state.draw()`.
 */
function createDetails(state: DesignerState, mapping: DraftMapping): HTMLElement {
  const { draft, sample } = state;
  const { sourceField, property, conversion, blank, createProperty } = mapping;
  const labelled = (label: string, control: HTMLElement) => {
    control.dataset["field"] = label;
    return buildElement("label", { class: "import-detail" }, buildElement("span", { text: label }), control);
  };
  // Leaves out columns that another mapping reads already. With headers A, B and C and mappings on
  // A and C, a new mapping is offered only B.
  const free = draft.headers.filter(
    (header) => header === sourceField || !draft.mappings.some((other) => other.sourceField === header),
  );
  const table = sample.inspection?.table;
  const unreadable = table && describeUnreadableValues(table, sourceField, conversion, draft.source.headerRow);
  const isReference = state.offered.some(({ id, type }) => id === property && type === "reference");
  // Only the name of a property that has yet to be made is checked.
  const invalidName = createProperty ? validateImportedPropertyKey(property) : null;
  return buildElement("div", { class: "import-mapping-details" }, [
    sourceField === ""
      ? labelled(
          "Column",
          createSelect({
            choices: [["", "Choose a column…"], ...free.map((header) => [header, header] as const)],
            onChoose: (header) => {
              // Choosing a column ticks the row in the same move, and going back to the empty
              // choice unticks it.
              mapping.sourceField = header;
              mapping.confirmed = header !== "";
              state.draw();
            },
          }),
        )
      : null,
    labelled(
      "fills",
      createPropertySelect(state, {
        value: property,
        proposedName: sourceField,
        isNew: createProperty,
        choose(chosen, type) {
          // Choosing a property ends the plan to make one named after the column. The conversion
          // is set to fit the property's type, which overwrites one picked by hand before.
          Object.assign(mapping, { property: chosen, createProperty: false, conversion: conversionForType(type) });
          state.draw();
        },
      }),
    ),
    labelled(
      "read as",
      createSelect({
        choices: CONVERSIONS,
        value: conversion,
        onChoose: (chosen) => {
          // Drawn anew because the warning about unreadable values depends on the conversion.
          mapping.conversion = chosen as CellConversion;
          state.draw();
        },
      }),
    ),
    labelled(
      "empty cells",
      createSelect({
        choices: BLANKS,
        value: blank,
        onChoose: (chosen) => {
          // Nothing else in this step is drawn from `blank`, and the select shows the choice
          // already, so no drawing is needed.
          mapping.blank = chosen as BlankPolicy;
        },
      }),
    ),
    createAudit(state, mapping),
    invalidName ? buildElement("p", { class: "import-problem", role: "alert", text: invalidName }) : null,
    unreadable ? buildElement("p", { class: "import-warning", text: unreadable }) : null,
    isReference
      ? buildElement("p", {
          class: "import-warning",
          text: "This property leads to other notes by their IDs. With their titles it would lead nowhere.",
        })
      : null,
  ]);
}

/** Whether the property's history keeps what imports do to it. */
function createAudit(state: DesignerState, mapping: DraftMapping): HTMLElement {
  // A mapping whose `audit` is null keeps no history, and then only the tick box is shown.
  const { min, max, default: usual } = PROPERTY_AUDIT_LIMITS.keepLatest;
  const { audit } = mapping;
  const check = createCheck("Keep a history", audit !== null, (isKept) => {
    // Each tick makes a new policy ID and starts from the usual count. Unticking and ticking again
    // therefore doesn't bring back the former ID or a count typed before.
    mapping.audit = isKept ? { policyId: `import-${crypto.randomUUID()}`, keepLatest: usual } : null;
    state.draw();
  });
  if (!audit) return buildElement("div", { class: "import-audit" }, check);
  const input = createNumberInput(
    { value: audit.keepLatest, min, max },
    {
      class: "kit-input import-audit-count",
      "aria-label": "Changes to keep",
      onChange: () => {
        // No number counts as 0, and `||` turns 0 into the usual count. So 0 and 0.4, which rounds
        // to 0, give the usual count rather than the minimum. Other numbers are rounded and held
        // between `min` and `max`.
        const keepLatest = Math.min(max, Math.max(min, Math.round(numberIn(input) ?? 0) || usual));
        input.value = String(keepLatest);
        // The spread keeps the policy ID, so another count stays with the same policy. The field
        // was corrected in place above, which spares a drawing.
        mapping.audit = { ...audit, keepLatest };
      },
    },
  );
  const unit = buildElement("span", { text: "of" });
  return buildElement("div", { class: "import-audit" }, check, unit, input, buildElement("span", { text: "changes" }));
}

/**
 * A property that isn't among those offered is shown by its ID.
 */
function labelOf({ offered }: DesignerState, property: string): string {
  return offered.find(({ id }) => id === property)?.label ?? property;
}
