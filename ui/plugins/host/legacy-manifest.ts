/*
 * Recognises plug-in manifests of the first format and turns them into a frozen description or a
 * list of issues. The `type` field alone decides whether a plain object counts as such a manifest;
 * after that, problems are collected rather than thrown, so one pass can name several. For
 * extensions the hooks are read first and then held against the adapter known for the extended
 * name, if there is one. A manifest is handed out only when no issue was reported, which is what
 * makes the cast to its type hold.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { deepFreeze } from "../../note/properties/plain-data";
import { type ContractIssue, contractIssue } from "../../records/plugin-api/issues";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { canonicalPluginPath } from "../../records/plugin-api/package-path";
import { characterCount, PLUGIN_ID_PATTERN } from "../../records/plugin-api/text-rules";

/** What an early manifest says, as far as people are told of it. */
export interface LegacyManifest {
  readonly id: string;
  readonly title: string;
  readonly type: "standalone" | "extension";
  readonly entry: string;
  /**
   * Empty when the manifest names no icon.
   */
  readonly icon: string;
  /**
   * This and the two fields below are set only for the type "extension".
   */
  readonly extends?: string;
  readonly provides?: Readonly<Record<string, readonly string[]>>;
  /**
   * Null when no adapter is known under the name in `extends`; that alone is no issue.
   */
  readonly adapter?: LegacyAdapter | null;
}

export interface LegacyAdapter {
  /** The one hook from which contributions are taken. */
  readonly legacyHook: string;
}

export type LegacyConversion =
  | { readonly matched: false }
  | { readonly matched: true; readonly ok: false; readonly issues: readonly ContractIssue[] }
  | {
      readonly matched: true;
      readonly ok: true;
      readonly manifest: LegacyManifest;
      /**
       * Only a remark: a plug-in in a directory that isn't named like its id is still converted.
       */
      readonly directoryMismatch: boolean;
    };

const MAX_HOOKS = 32;
const MAX_CONTRIBUTIONS = 64;
const PLUGIN_ID = new RegExp(PLUGIN_ID_PATTERN);
/**
 * A letter and up to 63 more characters, so 1 to 64 in all.
 */
const NAMED_ID = /^[A-Za-z][A-Za-z0-9._-]{0,63}$/;
/**
 * Control characters, zero-width characters, line separators and marks that change the writing
 * direction: they are invisible or make text read differently from what it holds. Without the `g`
 * flag, `test` keeps no position between calls.
 */
const UNSAFE = /[\u0000-\u001f\u007f-\u009f\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/;

/** Knows a manifest of the first format, which no runtime takes any more, and reads what it says of its plug-in. */
export function convertLegacyPluginManifest(
  value: unknown,
  {
    directoryName = "",
    adapters = new Map(),
  }: { readonly directoryName?: string; readonly adapters?: ReadonlyMap<string, LegacyAdapter> } = {},
): LegacyConversion {
  if (!isPlainObject(value)) return { matched: false };
  const { type, id, title, entry, icon } = value;
  // From here on the value counts as a legacy manifest, so whatever else is wrong becomes an issue
  // and no longer "not matched".
  if (type !== "standalone" && type !== "extension") return { matched: false };
  const issues: ContractIssue[] = [];
  const report = (code: string, path: string, message: string) =>
    issues.push(contractIssue(`legacy.${code}`, path, message));
  const check = (field: string, max: number, maxBytes: number, pattern?: RegExp) => {
    if (isSafeText(value[field], max, maxBytes, pattern)) return;
    report(
      "invalid-manifest",
      field,
      `Legacy manifest field "${field}" is invalid or exceeds its compatibility limit.`,
    );
  };

  const { pluginIdCharacters, displayNameCharacters } = PLUGIN_LIMITS;
  // The same number limits characters and UTF-8 bytes, so an "é" uses up two of the bytes.
  check("id", pluginIdCharacters, pluginIdCharacters, PLUGIN_ID);
  check("title", displayNameCharacters, 4 * displayNameCharacters);
  if (canonicalPluginPath(entry) === null) {
    const message = "Legacy entry must be a canonical package-relative path without traversal.";
    report("invalid-entry", "entry", message);
  }
  let extension = {};
  if (type === "extension") {
    check("extends", 64, 64, NAMED_ID);
    // A missing `provides` counts as no hooks at all. Any other value that isn't a plain object is
    // refused.
    const found = readHooks(value["provides"] ?? {});
    if ("message" in found) report("invalid-manifest", found.path, found.message);
    // Refused hooks count as none, so a known adapter then also reports its missing contributions.
    const provides = "hooks" in found ? found.hooks : {};
    // `extends` may be anything at this point, even after its check failed, hence the conversion
    // to a string.
    const adapter = adapters.get(String(value["extends"])) ?? null;
    if (adapter) checkAdapter(adapter, String(value["extends"]), provides, report);
    extension = { extends: value["extends"], provides, adapter };
  }
  // Unlike the title, an icon may be empty, and its length goes by `characterCount` instead of
  // UTF-16 units. 17 seedlings are refused although 16 would pass.
  const isIcon = typeof icon === "string" && icon === icon.normalize("NFC") && characterCount(icon) <= 16;
  if (icon !== undefined && !(isIcon && !UNSAFE.test(icon))) {
    report("invalid-manifest", "icon", "Legacy icon text may contain at most 16 safe characters.");
  }
  if (issues.length > 0) return deepFreeze({ matched: true, ok: false, issues });
  const manifest = { id, title, type, entry, icon: icon ?? "", ...extension } as LegacyManifest;
  return deepFreeze({ matched: true, ok: true, manifest, directoryMismatch: directoryName !== id });
}

/**
 * Wants non-empty text in NFC, so "e" followed by a combining accent fails where the single "é"
 * passes. The length is checked before the costlier steps, and the default pattern matches
 * everything.
 */
function isSafeText(value: unknown, max: number, maxBytes: number, pattern = /(?:)/): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    value.length <= max &&
    utf8Length(value) <= maxBytes &&
    value === value.normalize("NFC") &&
    !UNSAFE.test(value) &&
    pattern.test(value)
  );
}

type Hooks = Readonly<Record<string, readonly string[]>>;

/**
 * Stops at the first problem, unlike its caller. Callers tell the outcomes apart by whether
 * `hooks` or `message` is there.
 */
function readHooks(provides: unknown): { readonly hooks: Hooks } | { readonly path: string; readonly message: string } {
  const refuse = (message: string, hook?: string) => ({
    path: hook === undefined ? "provides" : `provides.${hook}`,
    message,
  });
  if (!isPlainObject(provides)) {
    return refuse('Legacy extension "provides" must be a bounded object of named hook IDs.');
  }
  const entries = Object.entries(provides);
  if (entries.length > MAX_HOOKS) return refuse(`Legacy extension "provides" may declare at most ${MAX_HOOKS} hooks.`);
  const hooks: [string, readonly string[]][] = [];
  for (const [hook, ids] of entries) {
    if (!NAMED_ID.test(hook) || !Array.isArray(ids) || ids.length > MAX_CONTRIBUTIONS) {
      return refuse("Legacy hook declarations must be bounded arrays of named contribution IDs.", hook);
    }
    const isNamed = ids.every((id) => typeof id === "string" && NAMED_ID.test(id));
    // A set drops repeated ids, so ["a", "a"] shrinks to 1 against a length of 2 and is refused.
    if (!isNamed || new Set(ids).size !== ids.length) {
      return refuse("Legacy contribution IDs must be unique bounded names.", hook);
    }
    // The list is copied so that the result doesn't share an array with the value that was passed
    // in.
    hooks.push([hook, [...ids]]);
  }
  return { hooks: Object.fromEntries(hooks) };
}

function checkAdapter(
  { legacyHook }: LegacyAdapter,
  name: string,
  hooks: PlainObject | Hooks,
  report: (code: string, path: string, message: string) => void,
): void {
  // Only own keys count, or a hook named "constructor" would be found on the prototype of every
  // object.
  const ids = Object.hasOwn(hooks, legacyHook) ? hooks[legacyHook] : [];
  if (!Array.isArray(ids) || ids.length === 0) {
    const message = `The "${name}" adapter requires named "${legacyHook}" contributions.`;
    report("invalid-contribution", `provides.${legacyHook}`, message);
  }
  // Both problems can be reported for one manifest. With the hook "columns" and only `rows`
  // provided, the contributions of `columns` are missing and `rows` is unsupported.
  const others = Object.keys(hooks).filter((hook) => hook !== legacyHook);
  if (others.length > 0) report("unsupported-hook", "provides", `Unsupported legacy hooks: ${others.join(", ")}.`);
}
