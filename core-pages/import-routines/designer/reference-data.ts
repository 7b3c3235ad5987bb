/*
 * Gathers what a routine can refer to in the vault: properties with and without a definition,
 * table files and templates. The result is a snapshot, so after a property is registered it has to
 * be loaded again before the new one is offered.
 */
import { compareNames } from "../../../shared/name-order";
import type { PropertyCatalog } from "../../../ui/note/properties/catalog";
import { auditValueTypeForProperty } from "../../../ui/note/properties/catalog";
import type { PropertyDefinition } from "../../../ui/note/properties/definition";
import { detectUnregisteredProperties, inferPropertyDefinition } from "../../../ui/note/properties/infer";
import { currentPropertyDefinitions } from "../../../ui/note/properties/services";
import { createTemplates } from "../../../ui/note-actions/templates";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import type { OfferedProperty } from "../draft/suggestions";

/** What of the vault a routine can speak of. */
export interface ReferenceData {
  readonly catalogue: PropertyCatalog;
  /** Notes have them already, but nobody has defined them yet. */
  readonly undefinedProperties: ReadonlyMap<string, PropertyDefinition>;
  /** What columns can fill, by name. */
  readonly offered: readonly OfferedProperty[];
  /** Tables in the vault. */
  readonly files: readonly string[];
  readonly templates: readonly { readonly id: string; readonly title: string; readonly targetType?: string }[];
}

export async function loadReferenceData(data: VaultDataLayer): Promise<ReferenceData> {
  // The three are read side by side. Failing templates only leave an empty list, while a failure
  // of the catalogue or the assets rejects the whole call.
  const [catalogue, assets, templates] = await Promise.all([
    data.getImportPropertyDefinitionSnapshot(),
    data.listAssets(),
    createTemplates(data)
      .listTemplates()
      .catch(() => []),
  ]);
  const unregistered = await detectUnregisteredProperties(data.listFiles(), currentPropertyDefinitions());
  const undefinedProperties = new Map(
    unregistered.map(({ key, values, suggestedType }) => [key, inferPropertyDefinition(key, values, suggestedType)]),
  );
  const defined = catalogue.definitions.filter(({ writable }) => writable);
  // Undefined properties are compared with the whole catalogue, not just its writable part. A
  // property that is defined but not writable thus can't come back in through the notes that have
  // it.
  const offered = [
    ...defined.map(({ id, label, type }) => ({ id, label, type })),
    ...[...undefinedProperties]
      .filter(([id]) => !catalogue.definitions.some((definition) => definition.id === id))
      .map(([id, { type }]) => ({ id, label: id, type: auditValueTypeForProperty(type) })),
  ].sort((a, b) => compareNames(a.label, b.label));
  // Only the ending counts, in either case: "List.CSV" is taken, "list.csv.bak" is not.
  const files = assets.map(({ path }) => path).filter((path) => /\.(?:csv|tsv|xlsx)$/i.test(path));
  return { catalogue, undefinedProperties, offered, files: files.sort(compareNames), templates };
}
