import { isLocalId } from "./text-rules";

/** One finding of a check. A document is valid when its checks find nothing. */
export interface ContractIssue {
  /** A dotted code whose first word names the family of the check, such as "manifest.unknown-field". */
  readonly code: string;
  /** "/" and the name or index of every step down, unescaped; "" for the whole document. */
  readonly path: string;
  readonly message: string;
}

export function contractIssue(code: string, path: string, message: string): ContractIssue {
  return Object.freeze({ code, path, message });
}

/** Reports the fields that an object lacks and those it may not have. The values are no concern of this check. */
export function checkClosedFields(
  object: object,
  required: readonly string[],
  optional: readonly string[],
  path: string,
  issues: ContractIssue[],
): boolean {
  const found = issues.length;
  for (const name of required) {
    if (Object.hasOwn(object, name)) continue;
    issues.push(contractIssue("manifest.missing-field", `${path}/${name}`, `Missing required field "${name}".`));
  }
  for (const name of Object.keys(object)) {
    if (required.includes(name) || optional.includes(name)) continue;
    issues.push(contractIssue("manifest.unknown-field", `${path}/${name}`, `Unknown field "${name}".`));
  }
  return issues.length === found;
}

/**
 * Checks the `id` of the declaration at `path` and notes it in `declared`, the paths of a manifest's contribution
 * ids so far. All kinds of contributions share these names.
 */
export function checkContributionId(
  id: unknown,
  path: string,
  invalid: { readonly code: string; readonly message: string },
  declared: Map<string, string>,
  issues: ContractIssue[],
): void {
  const idPath = `${path}/id`;
  if (!isLocalId(id)) {
    issues.push(contractIssue(invalid.code, idPath, invalid.message));
    return;
  }
  const earlier = declared.get(id);
  if (earlier === undefined) {
    declared.set(id, idPath);
  } else {
    const message = `Contribution ID "${id}" is already declared at ${earlier}.`;
    issues.push(contractIssue("manifest.duplicate-contribution-id", idPath, message));
  }
}
