import type { ImportRoutine } from "../../import/routines/routine";
import type { PropertyDefinition } from "../../note/properties/definition";
import type { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { formerKeysOf } from "../../note/properties/former-keys";
import { heldName, valueNamed } from "../../note/properties/plain-data";
import { validateNewPropertyKey } from "../../note/properties/property-keys";
import { renamePropertyTokens } from "../../note/text/property-tokens";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import {
  isComplete as areAllRevised,
  type ReviseNotesOptions,
  type ReviseNotesResult,
  reviseNotes,
} from "./revise-notes";
import type { UnfinishedRenames } from "./unfinished-renames";

type PropertyFiles = Pick<VaultDataLayer, "listFiles">;
type PropertyVault = PropertyFiles &
  Pick<
    VaultDataLayer,
    "reviseNote" | "renameInPropertyOrders" | "renameInSearches" | "listImportRoutines" | "updateImportRoutine"
  >;

export interface RenamePropertyRequest {
  readonly from: string;
  readonly to: string;
}

/** Why a property can't get this key; "" when it can. Another property's values are never written over. */
export function propertyRenameProblem(
  data: PropertyFiles,
  store: Pick<PropertyDefinitionStore, "getPropertyDefinitionsSnapshot">,
  { from, to }: RenamePropertyRequest,
  unfinished: Pick<UnfinishedRenames, "get">,
): string {
  const problem = validateNewPropertyKey(to);
  if (problem) return problem;
  const isTaken =
    to !== from &&
    unfinished.get(from) !== to &&
    (valueNamed(store.getPropertyDefinitionsSnapshot(), to) !== undefined || filesWith(data, to).length > 0);
  return isTaken ? `There is a property “${to}” already.` : "";
}

/** The import routines that write or compare a property. They follow its new key. */
export function routinesWithProperty(routines: readonly ImportRoutine[], key: string): readonly ImportRoutine[] {
  return routines.filter(
    ({ identity, mappings, create }) =>
      identity.property === key ||
      mappings.some(({ property }) => property === key) ||
      Object.hasOwn(create.defaults, key),
  );
}

/** Gives routines the new key of a property. Answers with the names of those that couldn't be changed. */
async function renameInRoutines(data: PropertyVault, { from, to }: RenamePropertyRequest): Promise<readonly string[]> {
  const nameOf = (property: string) => (property === from ? to : property);
  const left: string[] = [];
  for (const routine of routinesWithProperty(await data.listImportRoutines().catch(() => []), from)) {
    const { id, name, revision, identity, mappings, create } = routine;
    const defaults = Object.entries(create.defaults).map(([key, value]) => [nameOf(key), value] as const);
    const change = {
      identity: { ...identity, property: nameOf(identity.property) },
      mappings: mappings.map((mapping) => ({ ...mapping, property: nameOf(mapping.property) })),
      create: { ...create, defaults: Object.fromEntries(defaults) },
    };
    await data.updateImportRoutine(id, revision, change).catch((error: unknown) => {
      console.warn("An import routine could not follow a property:", name, error);
      left.push(name);
    });
  }
  return left;
}

export interface RenamePropertyResult extends ReviseNotesResult {
  /** Notes that had got the new key meanwhile. They keep both values. */
  readonly conflicts: number;
  /** Whether nothing has the old key any more, and searches ask for the new one. */
  readonly isComplete: boolean;
  /** The names of import routines that couldn't follow. */
  readonly stoppedRoutines: readonly string[];
}

/**
 * Gives a property another key: first in the catalogue, then in each note that holds it, also where its text shows the
 * value, then in all that searches for it, and at last the old definition goes, once no note needs it any more.
 */
export async function renameProperty(
  data: PropertyVault,
  store: Pick<
    PropertyDefinitionStore,
    "getPropertyDefinitionsSnapshot" | "savePropertyDefinition" | "deletePropertyDefinition"
  >,
  { from, to }: RenamePropertyRequest,
  { unfinished, ...options }: Omit<ReviseNotesOptions, "source"> & { readonly unfinished: UnfinishedRenames },
): Promise<RenamePropertyResult> {
  const definition = valueNamed(store.getPropertyDefinitionsSnapshot(), from);
  unfinished.set(from, to);
  if (definition) await store.savePropertyDefinition(to, renamed(definition, { from, to }));
  let conflicts = 0;
  const result = await reviseNotes(
    data,
    filesWith(data, from),
    (body, frontmatter) => {
      const own = heldName(frontmatter, from);
      if (!Object.hasOwn(frontmatter, own)) return null;
      const other = heldName(frontmatter, to);
      if (other !== own && Object.hasOwn(frontmatter, other)) {
        conflicts += 1;
        return null;
      }
      const text = renamePropertyTokens(body, from, to);
      return { fields: { [own]: undefined, [to]: frontmatter[own] }, ...(text !== body && { body: text }) };
    },
    { ...options, source: "property-rename" },
  );
  if (result.changed > 0) await data.renameInPropertyOrders(from, to);
  const isComplete = areAllRevised(result) && conflicts === 0;
  // A routine compares its rows with what the notes hold, and takes only properties that are defined.
  const stoppedRoutines = isComplete ? await renameInRoutines(data, { from, to }) : [];
  if (isComplete) await data.renameInSearches({ of: "property", names: [{ from, to }] });
  if (definition && isComplete) await store.deletePropertyDefinition(from);
  if (isComplete) unfinished.delete(from);
  return { ...result, conflicts, isComplete, stoppedRoutines };
}

/** The files whose header holds a key. */
function filesWith(data: PropertyFiles, key: string): readonly string[] {
  return data
    .listFiles()
    .flatMap(({ id, custom }) => (custom && Object.hasOwn(custom, heldName(custom, key)) ? [id] : []));
}

function renamed(definition: PropertyDefinition, { from, to }: RenamePropertyRequest): PropertyDefinition {
  const { label, ...others } = definition;
  const formerKeys = [...new Set([...formerKeysOf(definition), from])].filter((key) => key !== to);
  // A label that only repeated the old key would go on naming it.
  return { ...others, ...(label !== undefined && label !== from && { label }), formerKeys };
}
