import { isPlainObject } from "../../../shared/json/values";
import type { PluginManifestV2 } from "./manifest";
import { type DeclaredResource, methodOf, type PluginMethodName } from "./methods";
import { faultIn } from "./shapes";

export type DeclaredResources = Readonly<Record<DeclaredResource, ReadonlySet<string>>>;

/** The names that a plug-in may use in its calls. Secrets have names of their own: no other setting stands for one. */
export function collectDeclaredResources({ id, contributes, network }: PluginManifestV2): DeclaredResources {
  const idsOf = (list: readonly { readonly id: string }[] = []) => new Set(list.map(({ id }) => id));
  const sections = contributes.settings?.sections ?? [];
  const keysOf = (isSecret: boolean) => {
    const fields = sections.flatMap((section) => section.fields);
    return new Set(fields.filter((field) => (field.type === "secret") === isSecret).map(({ key }) => key));
  };
  const views = [...idsOf(contributes.views)];
  return Object.freeze({
    // A view may also be called as the rest of the application does.
    views: new Set([...views, ...views.map((view) => `${id}:${view}`)]),
    commands: idsOf(contributes.commands),
    settings: keysOf(false),
    secrets: keysOf(true),
    settingSections: idsOf(sections),
    networkConnections: idsOf(network),
    jobs: idsOf(contributes.jobs),
  });
}

/**
 * The arguments of a call in their order, from the named ones of a message. Null when the method doesn't take them.
 */
export function readNamedArguments(name: PluginMethodName, params: unknown): readonly unknown[] | null {
  const rows = methodOf(name).params;
  if (!isPlainObject(params) || !Object.keys(params).every((key) => rows.some(([known]) => known === key))) return null;
  const values = rows.map(([key]) => (Object.hasOwn(params, key) ? params[key] : undefined));
  return findInvalidArgument(name, values) === null ? values : null;
}

/** The name of the first argument that the method doesn't take, or null when all is well. */
export function findInvalidArgument(name: PluginMethodName, values: readonly unknown[]): string | null {
  return methodOf(name).params.find(([, shape], index) => !shape.accepts(values[index]))?.[0] ?? null;
}

/** The same with the part of it that is wrong, as in "request.responseType", for whoever writes the plug-in. */
export function describeInvalidArgument(name: PluginMethodName, values: readonly unknown[]): string | null {
  for (const [index, [argument, shape]] of methodOf(name).params.entries()) {
    const fault = faultIn(shape, values[index]);
    if (fault !== null) return argument + fault;
  }
  return null;
}

/** Says why a method doesn't take the named arguments of a message. */
export function describeNamedFault(name: PluginMethodName, params: Readonly<Record<string, unknown>>): string {
  const known = methodOf(name).params.map(([key]) => key);
  const other = Object.keys(params).find((key) => !known.includes(key));
  if (other !== undefined) return `It takes no argument "${other}"; it takes ${known.join(", ") || "none"}.`;
  const values = known.map((key) => params[key]);
  return `The argument "${describeInvalidArgument(name, values)}" is invalid.`;
}

/** The first argument that names something which the manifest doesn't declare, or null. */
export function findUndeclaredName(
  name: PluginMethodName,
  values: readonly unknown[],
  resources: DeclaredResources,
): string | null {
  const { params, declared } = methodOf(name);
  for (const [path, resource] of Object.entries(declared)) {
    const [first, ...steps] = path.split(".");
    const argument = values[params.findIndex(([key]) => key === first)];
    const used = steps.reduce((at, step) => (isPlainObject(at) ? at[step] : undefined), argument);
    if (used !== undefined && !(typeof used === "string" && resources[resource].has(used))) return path;
  }
  return null;
}
