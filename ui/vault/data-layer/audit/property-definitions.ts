/*
 * Reads and changes the one file that maps property keys to their definitions.
 * registerPropertyDefs sifts what it is offered and goes through changePropertyDefs, so both kinds
 * of change share the same permission check and the same update of the document.
 */
import { isPlainObject } from "../../../../shared/json/values";
import type { PropertyDefinitions } from "../../../note/properties/definition";
import { PROPERTY_DEFINITIONS_PATH } from "../../../note/registry-files";
import type { DataLayerInternals } from "../internals";
import type { SettingsOperations } from "../operations/settings";
import { readDocument, updateDocument } from "../writing/vault-documents";

const MAX_KEY_LENGTH = 200;

/** What the properties of the vault's notes are. */
export function propertyDefinitionOperations(
  data: DataLayerInternals,
): Pick<SettingsOperations, "getPropertyDefs" | "changePropertyDefs" | "registerPropertyDefs"> {
  return {
    getPropertyDefs: async () => (await readDocument(data, PROPERTY_DEFINITIONS_PATH)) as PropertyDefinitions,
    async changePropertyDefs(change) {
      if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("metadata");
      // `change` edits the map in place, and what it returns tells whether there is something to
      // write.
      return updateDocument(data, PROPERTY_DEFINITIONS_PATH, (map) => ({ changed: change(map), value: map }));
    },
    async registerPropertyDefs(definitions) {
      const offered = Object.entries(definitions).filter(
        ([key, definition]) =>
          key !== "" && key === key.trim() && key.length <= MAX_KEY_LENGTH && isPlainObject(definition),
      );
      // Returns before the permission check, so an offer without a usable key neither fails nor
      // touches the file.
      if (offered.length === 0) return [];
      let added: string[] = [];
      await data.changePropertyDefs((known) => {
        // Looked up in the map being updated, not in an earlier read, so a definition added
        // meanwhile isn't replaced. hasOwn keeps a key like "toString" from counting as known.
        const free = offered.filter(([key]) => !Object.hasOwn(known, key));
        for (const [key, definition] of free) known[key] = definition;
        added = free.map(([key]) => key);
        return free.length > 0;
      });
      return added;
    },
  };
}
