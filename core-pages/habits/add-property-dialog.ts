/*
 * Lets a person search a list of properties and pick one, or go on to define a new one. Typing
 * redraws the rows through `draw`, and a click on a row closes the frame and settles the promise.
 * The row for a new property takes a longer way: the frame closes first, and the promise stays
 * open until `createProperty` has answered. Nothing is written to a file here; the caller gets the
 * choice.
 */
import { buildElement } from "../../ui/kit/build-element";
import { openModalFrame } from "../../ui/kit/modal-shell";
import type { PropertyDefinition } from "../../ui/note/properties/definition";
import { foldText } from "../../ui/search/fold-text";

export interface OfferedProperty {
  readonly key: string;
  readonly label: string;
  readonly def: PropertyDefinition;
}

export interface AddPropertyDialogOptions {
  readonly properties: readonly OfferedProperty[];
  /**
   * Handed on to `createProperty` and not used to filter the list, so `properties` has to hold
   * just what may be offered.
   */
  readonly existingKeys: readonly string[];
  /** How many files there are. */
  readonly count: number;
  readonly heading?: string;
  /** Lets the person define a new property. */
  readonly createProperty: (
    existingKeys: ReadonlySet<string>,
    initialName: string,
  ) => Promise<{ readonly name: string; readonly def: PropertyDefinition } | null>;
}

/**
 * `kind` tells the two apart. A new property has no label of its own yet, and its name serves as
 * the key.
 */
export type AddPropertyChoice =
  | { readonly kind: "existing"; readonly property: OfferedProperty }
  | { readonly kind: "created"; readonly key: string; readonly def: PropertyDefinition };

/** Lets the person pick a property that some files lack, or make a new one. Null when cancelled. */
export function showAddPropertyDialog(options: AddPropertyDialogOptions): Promise<AddPropertyChoice | null> {
  const { properties, existingKeys, count, heading = "Add property", createProperty } = options;
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "add-property", onCancel: () => resolve(null) });
    const search = buildElement("input", {
      type: "search",
      class: "kit-input",
      placeholder: "Search properties",
      "aria-label": "Search properties",
      onInput: draw,
    });
    const list = buildElement("div", { class: "kit-list" });
    const noun = count === 1 ? "file" : "files";
    shell.card.classList.add("quimbel-property-dialog");
    shell.titleEl.textContent = heading;
    shell.body.append(
      buildElement("p", {
        class: "quimbel-dialog-message",
        text: `Add a missing property to ${count} ${noun} in this view. Existing values will not be changed.`,
      }),
      search,
      list,
    );
    draw();
    search.focus();

    function draw(): void {
      // An empty search is contained in every text, so it lists all properties. Label and key are
      // searched together, folded in the same way as the search.
      const text = foldText(search.value.trim());
      // The filter makes a new array, so sorting it leaves the caller's list in its order.
      const found = properties
        .filter(({ key, label }) => foldText(`${label} ${key}`).includes(text))
        .sort((a, b) => a.label.localeCompare(b.label));
      // The row for a new property is added after the matches each time, so it is there even when
      // nothing is found.
      list.replaceChildren(
        ...found.map((property) =>
          row(property.label, property.key, () => {
            shell.close();
            resolve({ kind: "existing", property });
          }),
        ),
        row("+ Create new property…", null, () => void create()),
      );
    }

    async function create(): Promise<void> {
      shell.close();
      // The field is still readable after the frame has closed, and what was searched for in vain
      // becomes the suggested name.
      const created = await createProperty(new Set(existingKeys), search.value.trim());
      // Null from `createProperty` is passed on as it is, so giving up there counts as cancelling
      // the whole dialog.
      resolve(created && { kind: "created", key: created.name, def: created.def });
    }
  });
}

function row(text: string, key: string | null, choose: () => void): HTMLElement {
  return buildElement("button", {
    type: "button",
    class: "kit-row quimbel-property-picker__item",
    "data-property-key": key,
    text,
    onClick: choose,
  });
}
