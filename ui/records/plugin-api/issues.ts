import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { PLUGIN_LIMITS } from "./limits";
import { isDisplayTitle, isLocalId } from "./text-rules";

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

/**
 * Reports the fields that an object lacks and those it may not have. The values are no concern of this check.
 * `family` is the first word of the findings' codes.
 */
export function checkClosedFields(
  object: object,
  required: readonly string[],
  optional: readonly string[],
  path: string,
  issues: ContractIssue[],
  family = "manifest",
): boolean {
  const found = issues.length;
  for (const name of required) {
    if (Object.hasOwn(object, name)) continue;
    issues.push(contractIssue(`${family}.missing-field`, `${path}/${name}`, `Missing required field "${name}".`));
  }
  for (const name of Object.keys(object)) {
    if (required.includes(name) || optional.includes(name)) continue;
    issues.push(contractIssue(`${family}.unknown-field`, `${path}/${name}`, `Unknown field "${name}".`));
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

/** Whether a value is a list of at least one and at most `max` entries, whatever they are. */
export function isBoundedList(value: unknown, max: number): value is readonly unknown[] {
  return Array.isArray(value) && value.length > 0 && value.length <= max;
}

/** Whether a value is a list of `min` to `max` entries that are all acceptable and all different. */
export function isDistinctList<T>(
  value: unknown,
  accepts: (item: unknown) => item is T,
  max: number,
  min = 0,
): value is readonly T[] {
  if (!Array.isArray(value) || value.length < min || value.length > max) return false;
  return value.every(accepts) && new Set<unknown>(value).size === value.length;
}

/** How a kind of contribution is checked, and what its findings say. */
export interface DeclarationRules {
  readonly code: string;
  readonly required: readonly string[];
  readonly optional: readonly string[];
  readonly messages: {
    readonly list: string;
    readonly entry: string;
    readonly id: string;
    readonly title: string;
    readonly icon?: string;
  };
}

/**
 * Checks a list of declarations: the list, and the fields, id, title and icon of each. `check` looks at what else a
 * declaration holds. Gives whether the list itself holds, whatever its entries do.
 */
export function checkContributionList(
  list: unknown,
  path: string,
  { code, required, optional, messages }: DeclarationRules,
  declared: Map<string, string>,
  issues: ContractIssue[],
  check: (declaration: PlainObject, path: string) => void = () => undefined,
): list is readonly unknown[] {
  if (!isBoundedList(list, PLUGIN_LIMITS.contributionItemsPerKind)) {
    issues.push(contractIssue(code, path, messages.list));
    return false;
  }
  for (const [index, item] of list.entries()) {
    const at = `${path}/${index}`;
    if (!isPlainObject(item)) {
      issues.push(contractIssue(code, at, messages.entry));
      continue;
    }
    checkClosedFields(item, required, optional, at, issues);
    checkContributionId(item["id"], at, { code, message: messages.id }, declared, issues);
    if (!isDisplayTitle(item["title"])) issues.push(contractIssue(code, `${at}/title`, messages.title));
    if (messages.icon && item["icon"] !== undefined && !isLocalId(item["icon"])) {
      issues.push(contractIssue(code, `${at}/icon`, messages.icon));
    }
    check(item, at);
  }
  return true;
}
