import { deepFreeze } from "../properties/plain-data";
import { BUILTIN_TYPE_DECLARATIONS } from "./builtins";
import type { NoteTypeDefinitions, NoteTypeRegistrySnapshot } from "./note-type";
import type { NoteTypeIssue } from "./registry-contract";
import { resolveNoteType, resolveTypeChain } from "./resolve";

/** The custom types whose chain holds the type, in the order of the map. */
export function noteTypeDescendants(
  name: string,
  options: { readonly definitions: NoteTypeDefinitions; readonly includeSelf?: boolean },
): string[] {
  const { definitions, includeSelf = false } = options;
  return Object.keys(definitions).filter((type) => {
    if (type === name) return includeSelf;
    return resolveTypeChain(type, definitions, BUILTIN_TYPE_DECLARATIONS, []).includes(name);
  });
}

/** A custom type followed by its descendants; of a built-in type the descendants alone. */
export function noteTypeFamily(name: string, options: { readonly definitions: NoteTypeDefinitions }): string[] {
  const { definitions } = options;
  return [...(Object.hasOwn(definitions, name) ? [name] : []), ...noteTypeDescendants(name, { definitions })];
}

/** The faults of the registry file and those met when its types are resolved: of one type, or all. */
export function collectNoteTypeProblems(
  snapshot: Pick<NoteTypeRegistrySnapshot, "definitions" | "propertyDefinitions" | "diagnostics">,
  type?: string,
): readonly NoteTypeIssue[] {
  const issues: NoteTypeIssue[] = snapshot.diagnostics.map((diagnostic) => {
    const owner = /^\$\.([^.[\]]+)/.exec(diagnostic.path)?.[1];
    return owner === undefined ? { ...diagnostic } : { ...diagnostic, type: owner };
  });
  for (const name of Object.keys(snapshot.definitions)) {
    issues.push(...resolveNoteType(name, { snapshot }).problems);
  }
  return deepFreeze(
    type === undefined
      ? issues
      : issues.filter((issue) => issue.type === type || ("path" in issue && issue.path === `$.${type}`)),
  );
}

/** The custom types that list the property themselves. */
export function findTypeReferencesToProperty(
  key: string,
  options: { readonly definitions: NoteTypeDefinitions },
): string[] {
  return Object.entries(options.definitions)
    .filter(([, definition]) => definition.properties.some((entry) => entry.key === key))
    .map(([name]) => name);
}
