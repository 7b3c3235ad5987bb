import { ensureIconsLoaded } from "../editor/properties/icon-data";
import { mealPlanningSlots } from "../meals/records/planning-settings";
import { mealSlotLabel } from "../meals/records/slots";
import { PropertyDefinitionStore } from "../note/properties/definition-store";
import { installPropertyServices } from "../note/properties/services";
import { PROPERTY_DEFINITIONS_PATH } from "../note/registry-files";
import { createNoteTypeRegistry } from "../note/types/registry";
import { installNoteTypeRegistry } from "../note/types/shared-registry";
import { evaluateDerived } from "../search/engine/derived";
import { propertyCalculations, relationEngine } from "../search/relations/property-services";
import type { DataLayerInternals, VaultDataLayer } from "../vault/data-layer/internals";
import { appSettings } from "../vault/settings/settings";

type Documents = VaultDataLayer &
  Pick<DataLayerInternals, "_readJson" | "_writeJsonSynced" | "_lockedVaultConfigWrite">;

/** Makes the note types and properties of a vault those of the window. The answer takes them back. */
export function installVaultSchema(vault: VaultDataLayer): () => void {
  // The definitions are edited through a store of their own, which needs turns of the file's queue.
  const data = vault as Documents;
  const store = new PropertyDefinitionStore({
    getPropertyDefs: () => data._readJson(PROPERTY_DEFINITIONS_PATH, {}),
    writePropertyDefinitions: (map) => data._writeJsonSynced(PROPERTY_DEFINITIONS_PATH, map),
    registerPropertyDefs: (map) => data.registerPropertyDefs(map),
    lockPropertyDefs: (work) => data._lockedVaultConfigWrite(PROPERTY_DEFINITIONS_PATH, work),
  });
  const registry = createNoteTypeRegistry({
    data: {
      listAllMeta: () => data.listAllMeta(),
      getNoteTypeDefs: () => data.getNoteTypeDefs(),
      onVaultFileChange: (path, listener) => data.onVaultFileChange(path, listener),
    },
    customProperties: store,
    markPropertyDefinitionsChanged: () => store.markPropertyDefinitionsChanged(),
    ensureVectorIconData: ensureIconsLoaded,
  });
  const endings = [
    installPropertyServices({
      store,
      currentTheme: () => (document.documentElement.dataset.theme === "light" ? "light" : "dark"),
      calculations: propertyCalculations,
      relations: relationEngine,
      derivedValues: { evaluateDerived },
      mealPlanningSlots: () => mealPlanningSlots(appSettings.getMealPlanning()),
      mealSlotLabel,
    }),
    installNoteTypeRegistry(registry),
    () => registry.dispose(),
  ];
  registry.ensureLoaded().catch((error: unknown) => console.warn("[shell] note types could not be loaded:", error));
  return () => {
    for (const end of endings) end();
  };
}
