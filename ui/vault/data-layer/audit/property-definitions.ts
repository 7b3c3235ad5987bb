import { isPlainObject } from "../../../../shared/json/values";
import type { PropertyDefinitions } from "../../../note/properties/definition";
import { PROPERTY_DEFINITIONS_PATH } from "../../../note/registry-files";
import type { DataLayerInternals } from "../internals";
import type { SettingsOperations } from "../operations/settings";

const MAX_KEY_LENGTH = 200;

/** What the properties of the vault's notes are. */
export function propertyDefinitionOperations(
  data: DataLayerInternals,
): Pick<SettingsOperations, "getPropertyDefs" | "registerPropertyDefs"> {
  const read = async (): Promise<PropertyDefinitions> => {
    const definitions = await data._readJson<unknown>(PROPERTY_DEFINITIONS_PATH, {});
    // Whatever else it holds, somebody wrote it. It must not be taken for empty, and written over.
    if (!isPlainObject(definitions)) throw new Error("The definitions of properties can't be read.");
    return definitions as PropertyDefinitions;
  };
  return {
    getPropertyDefs: read,
    async registerPropertyDefs(definitions) {
      if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("metadata");
      const offered = Object.entries(definitions).filter(
        ([key, definition]) =>
          key !== "" && key === key.trim() && key.length <= MAX_KEY_LENGTH && isPlainObject(definition),
      );
      if (offered.length === 0) return [];
      return data._lockedVaultConfigWrite(PROPERTY_DEFINITIONS_PATH, async () => {
        const known = await read();
        const added = offered.filter(([key]) => !Object.hasOwn(known, key));
        if (added.length > 0) {
          await data._writeJsonSynced(PROPERTY_DEFINITIONS_PATH, { ...known, ...Object.fromEntries(added) });
        }
        return added.map(([key]) => key);
      });
    },
  };
}
