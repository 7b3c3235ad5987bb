import { failureMessage } from "../../../shared/error-message";
import { usualPropertyConfigPanel } from "../../../ui/editor/pane/open-property-config";
import { createSelect } from "../../../ui/kit/controls";
import { showToast } from "../../../ui/kit/toast";
import { FILLABLE_TYPES } from "../../../ui/note/properties/kinds";
import { validateImportedPropertyKey } from "../../../ui/note/properties/property-keys";
import { getPropertyDefinitionStore } from "../../../ui/note/properties/services";
import { isSameName } from "../draft/draft";
import type { OfferedProperty } from "../draft/suggestions";
import { loadReferenceData } from "./reference-data";
import type { DesignerState } from "./state";

const NEW = "new:";

export interface PropertySelectOptions {
  readonly value: string;
  /** What a property that has yet to be made is called. */
  readonly proposedName: string;
  /** Notes can also be found by their titles, which no import changes. */
  readonly isIdentity?: boolean;
  /** The property has the column's name, and is made with the routine. */
  readonly isNew?: boolean;
  choose(id: string, type: string): void;
}

/** One of the vault's properties, or a new one. */
export function createPropertySelect(state: DesignerState, options: PropertySelectOptions): HTMLSelectElement {
  const { value, proposedName, isIdentity, isNew, choose } = options;
  const { identity } = state.draft;
  const title: OfferedProperty = { id: "title", label: "Title", type: "text" };
  const offered = isIdentity
    ? [title, ...state.offered]
    : state.offered.filter(({ id }) => !isSameName(id, identity.property));
  const isKnown = offered.some(({ id }) => id === value);
  const select = createSelect({
    choices: [
      ...(isKnown ? [] : [[value, isNew ? `New: ${value}` : value === "" ? "Choose a property…" : value] as const]),
      ...offered.map(({ id, label }) => [id, label] as const),
      [NEW, "New property…"],
    ],
    value,
    onChoose(id) {
      if (id !== NEW) return choose(id, offered.find((property) => property.id === id)?.type ?? "text");
      // Letters and arrows on the closed list only go there, and Enter takes it.
      if (!isKeyPressed) create();
    },
  });
  const create = () => {
    select.value = value;
    void createProperty(state, proposedName).then((created) => created && choose(created.id, created.type));
  };
  let isKeyPressed = false;
  const followKey = (event: KeyboardEvent) => {
    isKeyPressed = true;
    setTimeout(() => {
      isKeyPressed = false;
    });
    if (event.key !== "Enter" || select.value !== NEW) return;
    event.preventDefault();
    create();
  };
  select.addEventListener("keydown", followKey);
  select.addEventListener("keypress", followKey);
  select.addEventListener("blur", () => {
    if (select.value === NEW) select.value = value;
  });
  return select;
}

/** Has the person define a property. Null when they don't, or when imports can't fill it. */
async function createProperty(state: DesignerState, proposedName: string): Promise<OfferedProperty | null> {
  const { data, references } = state;
  const taken = new Set(references?.catalogue.definitions.map(({ id }) => id));
  const initialName = taken.has(proposedName) ? "" : proposedName;
  try {
    const chosen = await usualPropertyConfigPanel(data)(taken, { initialName, allowedTypes: FILLABLE_TYPES });
    if (!chosen) return null;
    const { name, def } = chosen;
    const problem = validateImportedPropertyKey(name);
    if (problem) throw new Error(problem);
    await getPropertyDefinitionStore().registerPropertyDefinitions({ [name]: def });
    state.references = await loadReferenceData(data);
    const created = state.offered.find(({ id }) => id === name);
    if (!created) throw new Error("The new property is not available as a writable import property.");
    showToast({ message: `Property “${created.label}” created.` });
    return created;
  } catch (error) {
    showToast({ message: failureMessage("The property could not be created.", error) });
    return null;
  }
}
