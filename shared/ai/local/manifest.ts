/*
 * Describes the catalogue of downloadable models and decides whether unknown data is one.
 * validateManifest checks the outer object, then sends each model through tables of rules, and the
 * helpers below it return lists of messages that each begin with the path of the field. These
 * lists are joined and not cut at the first error, except where a value of the wrong kind leaves
 * nothing further to check. Only an empty list lets the manifest through, as the same object with
 * a type. assertValidManifest turns the same result into an exception.
 */
import { isPlainObject, type PlainObject } from "../../json/values";

/**
 * Raising this refuses every catalogue of the earlier number, since the schema is compared for
 * equality.
 */
export const MANIFEST_SCHEMA_VERSION = 1;
/**
 * Allows 1 to 64 characters. The first must be a letter or digit, and a slash or a capital is
 * refused anywhere.
 */
export const MODEL_ID = /^[a-z0-9][a-z0-9._-]{0,63}$/;
export const MODEL_TIERS = Object.freeze(["compact", "standard"] as const);
/** Whether what a model remembers of a conversation grows with it. */
export const KV_LAYOUTS = Object.freeze(["linear", "flat"] as const);
/** The public model host and its short name. */
export const ALLOWED_DOWNLOAD_HOSTS = Object.freeze(["huggingface.co", "hf.co"]);

/**
 * The type can't say which of the two figures is needed; MEMORY_RULES ties each one to its layout.
 */
export interface ModelMemory {
  readonly weightsBytes: number;
  readonly kvLayout: (typeof KV_LAYOUTS)[number];
  /** With the layout "linear". */
  readonly kvBytesPerToken?: number;
  /** With the layout "flat". */
  readonly kvFlatBytes?: number;
  /**
   * May be left out or be 0, unlike the other sizes, which must be positive.
   */
  readonly fixedContextBytes?: number;
}

export interface ManifestFile {
  readonly name: string;
  /** Of the whole file, in lower-case hexadecimal digits. */
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly sources: readonly { readonly url: string }[];
}

export interface ManifestModel {
  readonly id: string;
  readonly family: string;
  readonly label: string;
  readonly tier: (typeof MODEL_TIERS)[number];
  /** Billions of parameters. */
  readonly parametersB: number;
  readonly quantization: string;
  readonly format: "gguf";
  readonly maxContextTokens: number;
  readonly memory: ModelMemory;
  readonly files: readonly ManifestFile[];
  readonly license: {
    readonly spdx: string;
    readonly url: string;
    readonly gated: boolean;
    readonly requiresAcceptance: boolean;
  };
  /**
   * May name others besides "llama.cpp", which validation requires.
   */
  readonly engines: readonly string[];
  readonly capabilities: { readonly tools: boolean; readonly vision: boolean; readonly constrainedOutput: boolean };
}

export interface ModelManifest {
  readonly schema: typeof MANIFEST_SCHEMA_VERSION;
  /** The catalogue's release. */
  readonly version: string;
  readonly models: readonly ManifestModel[];
}

export type ManifestValidation =
  | { readonly ok: true; readonly manifest: ModelManifest }
  /** Each a field's path and what is wrong with it. */
  | { readonly ok: false; readonly errors: readonly string[] };

export function isAllowedDownloadHost(hostname: string): boolean {
  const host = hostname.toLowerCase();
  // The dot before the allowed name matters: "cdn.hf.co" ends with ".hf.co" and passes, while
  // "nothf.co" ends with "hf.co" alone and doesn't.
  return ALLOWED_DOWNLOAD_HOSTS.some((allowed) => host === allowed || host.endsWith(`.${allowed}`));
}

/** Finds all that is wrong with a catalogue. */
export function validateManifest(manifest: unknown): ManifestValidation {
  if (!isPlainObject(manifest)) return { ok: false, errors: ["manifest: must be an object"] };
  const { schema, version, models } = manifest;
  // Another schema may have other fields, so it is refused at once and not measured against rules
  // that describe this one.
  if (schema !== MANIFEST_SCHEMA_VERSION) {
    return { ok: false, errors: [`schema: expected ${MANIFEST_SCHEMA_VERSION}, got ${schema}`] };
  }
  const errors: string[] = [];
  if (!isText(version)) errors.push("version: required");
  if (!Array.isArray(models)) errors.push("models: must be a list");
  else {
    // An empty list of models is valid, unlike an empty list of files within a model.
    errors.push(...models.flatMap((model, index) => modelErrors(model, `models[${index}]`)));
    // An entry may be null here, hence the "?.". Two entries without an id both yield undefined
    // and count as a repeat, on top of their own errors.
    if (hasRepeats(models.map((model) => model?.id))) errors.push("models: ids must be unique");
  }
  // The cast rests entirely on the checks above. The object isn't copied, so fields without a rule
  // stay on it.
  return errors.length === 0 ? { ok: true, manifest: manifest as unknown as ModelManifest } : { ok: false, errors };
}

export function assertValidManifest(manifest: unknown): ModelManifest {
  const result = validateManifest(manifest);
  if (!result.ok) throw new Error(`Invalid local model manifest: ${result.errors.join("; ")}`);
  return result.manifest;
}

/**
 * The check also gets the whole object, for fields whose rule depends on a neighbour.
 */
type Rule = readonly [name: string, isValid: (value: unknown, object: PlainObject) => boolean, message: string];

/**
 * The tables call matches and isOneOf while the module loads. That works because function
 * declarations are hoisted; turned into constants further down, they would throw here.
 */
const MODEL_RULES: readonly Rule[] = [
  ["id", matches(MODEL_ID), "must be a lowercase slug"],
  ["family", isText, "required"],
  ["label", isText, "required"],
  ["tier", isOneOf(MODEL_TIERS), `must be one of ${MODEL_TIERS.join(", ")}`],
  ["parametersB", (value) => typeof value === "number" && value > 0, "must be a positive number"],
  ["quantization", isText, "required"],
  ["format", (value) => value === "gguf", "must be gguf"],
  ["maxContextTokens", isPositiveInteger, "must be a positive integer"],
];

/**
 * The figure of the layout that isn't used is not looked at. With an unknown kvLayout neither
 * figure is demanded, so the one mistake gives one message.
 */
const MEMORY_RULES: readonly Rule[] = [
  ["weightsBytes", isPositiveInteger, "must be a positive integer"],
  ["kvLayout", isOneOf(KV_LAYOUTS), `must be one of ${KV_LAYOUTS.join(", ")}`],
  [
    "fixedContextBytes",
    (value) => value === undefined || value === 0 || isPositiveInteger(value),
    "must be a non-negative integer when given",
  ],
  [
    "kvBytesPerToken",
    (value, { kvLayout }) => kvLayout !== "linear" || isPositiveInteger(value),
    "required for a linear layout",
  ],
  [
    "kvFlatBytes",
    (value, { kvLayout }) => kvLayout !== "flat" || isPositiveInteger(value),
    "required for a flat layout (a measured value)",
  ],
];

/**
 * A name has at most 128 characters before ".gguf" and can't hold a slash, so it stays a plain
 * name without a folder. For sources only the list itself is checked here; filesErrors goes
 * through its entries.
 */
const FILE_RULES: readonly Rule[] = [
  ["name", matches(/^[A-Za-z0-9][A-Za-z0-9._-]{0,127}\.gguf$/), "must be a plain .gguf file name"],
  ["sha256", matches(/^[0-9a-f]{64}$/), "must be 64 lowercase hex characters"],
  ["sizeBytes", isPositiveInteger, "must be a positive integer"],
  ["sources", isFilledList, "must be a non-empty list"],
];

const LICENSE_RULES: readonly Rule[] = [
  ["spdx", isText, "required"],
  ["url", (value) => isText(value) && value.startsWith("https://"), "must be an https URL"],
  ["gated", isBoolean, "must be a boolean"],
  ["requiresAcceptance", isBoolean, "must be a boolean"],
];

function modelErrors(model: unknown, path: string): readonly string[] {
  if (!isPlainObject(model)) return [`${path}: must be an object`];
  const { memory, files, license, engines, capabilities } = model;
  // False as well when capabilities is no object at all, so a missing object and a missing flag
  // share one message.
  const canSay = (name: string) => isPlainObject(capabilities) && isBoolean(capabilities[name]);
  return [
    ...broken(MODEL_RULES, model, path),
    ...(isPlainObject(memory) ? broken(MEMORY_RULES, memory, `${path}.memory`) : [`${path}.memory: must be an object`]),
    ...filesErrors(files, `${path}.files`),
    ...(isPlainObject(license) ? broken(LICENSE_RULES, license, `${path}.license`) : [`${path}.license: required`]),
    ...(Array.isArray(engines) && engines.includes("llama.cpp") ? [] : [`${path}.engines: must include llama.cpp`]),
    ...(["tools", "vision", "constrainedOutput"].every(canSay)
      ? []
      : [`${path}.capabilities: tools, vision and constrainedOutput must be booleans`]),
  ];
}

function filesErrors(files: unknown, path: string): readonly string[] {
  if (!isFilledList(files)) return [`${path}: must be a non-empty list`];
  const errors = files.flatMap((file, index) => {
    const filePath = `${path}[${index}]`;
    if (!isPlainObject(file)) return [`${filePath}: must be an object`];
    // A missing or empty list becomes no sources, because FILE_RULES already reports it and it
    // should appear once.
    const sources = isFilledList(file["sources"]) ? file["sources"] : [];
    const sourceErrors = sources.flatMap((source, at) => {
      const url = isPlainObject(source) ? source["url"] : undefined;
      const messages = isText(url) ? urlErrors(url) : ["required"];
      return messages.map((message) => `${filePath}.sources[${at}].url: ${message}`);
    });
    return [...broken(FILE_RULES, file, filePath), ...sourceErrors];
  });
  // Names must differ within one model; two models may use the same file name.
  const names = files.map((file) => (isPlainObject(file) ? file["name"] : undefined));
  return hasRepeats(names) ? [...errors, `${path}: names must be unique`] : errors;
}

/** A source is pinned to one commit, so that it can't change under its digest. */
function urlErrors(text: string): readonly string[] {
  let url: URL;
  try {
    url = new URL(text);
  } catch {
    return ["not a valid URL"];
  }
  const { protocol, hostname, username, password, search, hash, pathname } = url;
  const segments = pathname.split("/").filter((segment) => segment !== "");
  // For /org/repo/resolve/<commit>/x.gguf, "resolve" is at 2 and the commit at 3. Without
  // "resolve", indexOf gives -1 and this picks the first segment, which is why the next line asks
  // for "resolve" separately.
  const commit = segments[segments.indexOf("resolve") + 1] ?? "";
  const isPinned = segments.includes("resolve") && /^[0-9a-f]{40}$/.test(commit);
  return [
    ...(protocol === "https:" ? [] : ["must use https"]),
    ...(isAllowedDownloadHost(hostname) ? [] : ["host is not allowed"]),
    ...(username || password || search || hash ? ["must not carry credentials, a query or a fragment"] : []),
    ...(isPinned ? [] : ["must be a resolve/<40-hex commit>/<file> URL"]),
  ];
}

/**
 * Gives one message for each failed rule, in the order of the table.
 */
function broken(rules: readonly Rule[], object: PlainObject, path: string): readonly string[] {
  return rules.flatMap(([name, isValid, message]) =>
    isValid(object[name], object) ? [] : [`${path}.${name}: ${message}`],
  );
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isBoolean(value: unknown): value is boolean {
  return typeof value === "boolean";
}

function isPositiveInteger(value: unknown): boolean {
  // Number.isInteger doesn't convert, so "5", NaN and Infinity all fail.
  return Number.isInteger(value) && (value as number) > 0;
}

function isFilledList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0;
}

function isOneOf(values: readonly string[]) {
  return (value: unknown) => values.includes(value as string);
}

function matches(pattern: RegExp) {
  // The type is tested first because a pattern turns its argument into text: undefined would
  // become "undefined" and pass as a model id.
  return (value: unknown) => typeof value === "string" && pattern.test(value);
}

function hasRepeats(values: readonly unknown[]): boolean {
  return new Set(values).size < values.length;
}
