/*
 * Connects the registry files of one vault to the services for note types and properties that the
 * whole window shares. A definition store and a note type registry are built over the data layer,
 * and the registry gets its property definitions through the store, so both work from the same
 * ones. They are then installed together with a check that tells search which names are
 * properties. A file that can't be used leads to a notice with a retry, while what could be read
 * of it stays in use. The returned function undoes the installations and disposes of the registry.
 */
import { ensureIconsLoaded } from "../editor/properties/icon-data";
import { PropertyDefinitionStore } from "../note/properties/definition-store";
import { installPropertyServices } from "../note/properties/services";
import { NOTE_TYPE_REGISTRY_PATH, PROPERTY_DEFINITIONS_PATH } from "../note/registry-files";
import { BUILTIN_PROPERTY_FIELDS } from "../note/types/builtins";
import { createNoteTypeRegistry } from "../note/types/registry";
import { installNoteTypeRegistry } from "../note/types/shared-registry";
import { mealPlanningSlots } from "../records/meals/planning-settings";
import { mealSlotLabel } from "../records/meals/slots";
import { evaluateDerived } from "../search/engine/derived";
import { installPropertyNames } from "../search/language/property-names";
import { customValue } from "../search/matching/fields";
import { propertyCalculations, relationEngine } from "../search/relations/property-services";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { appSettings, onDateFormatsChange } from "../vault/settings/settings";
import { tellOfUnusableFile } from "./unusable-file-notice";

/** Makes the note types and properties of a vault those of the window. The answer takes them back. */
export function installVaultSchema(data: VaultDataLayer): () => void {
  const store = new PropertyDefinitionStore(data);
  /** Where the definitions can't be read, notes of every type can still be written. */
  const loadDefs = () =>
    store.loadDefs().catch((error: unknown) => {
      tellOfUnusableFile({
        path: PROPERTY_DEFINITIONS_PATH,
        consequence: "properties have no types and choices",
        error,
        retry: () => data.getPropertyDefs(),
      });
      // Answers with what the store holds at this moment instead of failing, so the registry can
      // finish loading without the file.
      return store.getPropertyDefinitionsSnapshot();
    });
  const registry = createNoteTypeRegistry({
    data: {
      listFiles: () => data.listFiles(),
      async getNoteTypeDefs() {
        // A damaged file doesn't make this reject: the answer carries a state and diagnostics
        // beside the definitions. That is why the fault has to be looked for here.
        const types = await data.getNoteTypeDefs();
        const error = faultIn(types);
        if (error) {
          tellOfUnusableFile({
            path: NOTE_TYPE_REGISTRY_PATH,
            consequence: "note types may be missing",
            error,
            // Reading alone would succeed even with a damaged file, so a fault that remains is
            // thrown. Otherwise a retry would look as if it had worked.
            async retry() {
              const fault = faultIn(await data.getNoteTypeDefs());
              if (fault) throw fault;
            },
          });
        }
        // Returned with or without a fault: in a file with one good and one broken type, the good
        // one stays usable.
        return types;
      },
      onVaultFileChange: (path, listener) => data.onVaultFileChange(path, listener),
    },
    customProperties: {
      loadDefs,
      invalidateDefsCache: (forget) => store.invalidateDefsCache(forget),
      getPropertyDefinitionsSnapshot: () => store.getPropertyDefinitionsSnapshot(),
    },
    markPropertyDefinitionsChanged: () => store.markPropertyDefinitionsChanged(),
    ensureVectorIconData: ensureIconsLoaded,
  });
  // Installing happens while this list is built, and each entry is what ends it again. They run in
  // the same order, so the registry is withdrawn from the window before the last entry disposes of
  // it.
  const endings = [
    installPropertyServices({
      store,
      // Read from the document at each call, so a changed theme needs no new installation.
      // Anything but “light” counts as dark, a missing value too.
      currentTheme: () => (document.documentElement.dataset.theme === "light" ? "light" : "dark"),
      calculations: propertyCalculations,
      relations: relationEngine,
      derivedValues: { evaluateDerived: (id, columns) => evaluateDerived(id, columns, { data }) },
      readReference: (...args) => data.readReference(...args),
      referenceTo: (name) => data.referenceTo(name),
      mealPlanningSlots: () => mealPlanningSlots(appSettings.getMealPlanning()),
      mealSlotLabel,
    }),
    installNoteTypeRegistry(registry),
    installPropertyNames((name) => isPropertyIn(data, store, name)),
    // Whatever shows properties draws them again then.
    onDateFormatsChange(() => {
      // A new date format changes no definition, only how values look. The store is marked first,
      // so that what the refresh sets off already finds it changed.
      store.markLookChanged();
      registry.refresh();
    }),
    () => registry.dispose(),
  ];
  // Not awaited: the caller gets its ending at once, and types arrive later. A failure is only
  // logged.
  registry.ensureLoaded().catch((error: unknown) => console.warn("[shell] note types could not be loaded:", error));
  return () => {
    for (const end of endings) end();
  };
}

/**
 * Turns the state of the read into an error, or null if the file was usable. Two diagnostics
 * become two lines, such as “a.json: no label” and “a.json: no properties”; with none, the joined
 * text is empty and the general sentence takes its place.
 */
function faultIn({ state, diagnostics }: Awaited<ReturnType<VaultDataLayer["getNoteTypeDefs"]>>): Error | null {
  if (state !== "malformed" && state !== "unreadable") return null;
  const faults = diagnostics.map(({ path, message }) => `${path}: ${message}`);
  return new Error(faults.join("\n") || "The file could not be read.");
}

/** Whether a property is defined, belongs to the application, or stands in the header of any note. */
function isPropertyIn(data: VaultDataLayer, store: PropertyDefinitionStore, name: string): boolean {
  const key = name.toLowerCase();
  // Names are compared in lower case, so “Rating” finds a defined “rating”. These two lists are
  // tried first, because the last resort below goes through the files of the vault.
  const known = [...Object.keys(BUILTIN_PROPERTY_FIELDS), ...Object.keys(store.getPropertyDefinitionsSnapshot())];
  if (known.some((other) => other.toLowerCase() === key)) return true;
  // Makes a property known that no registry mentions, as long as one file has a value for it.
  return data.listFiles().some((meta) => customValue(meta.custom, name) !== undefined);
}
