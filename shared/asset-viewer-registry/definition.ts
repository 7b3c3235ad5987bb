/*
 * Validates a single viewer definition and hands back a frozen copy, so that code holding the copy
 * need not check its fields again. `checkDefinition` tests the plain fields first, then gives each
 * type to `checkType` together with the extensions this definition has taken so far. A failed
 * check ends in `refuse`, which throws, so the first broken rule is the one reported. Conflicts
 * between two definitions can't be noticed here, since only one is seen at a time.
 */
import { isExecutableAssetExtension } from "./extensions";
import { ASSET_ROUTES, type AssetTypeMatch, type AssetViewerDefinition, READ_MODES } from "./types";

export const MAX_LABEL_LENGTH = 200;
/** A type and a subtype, without parameters. */
export const MIME_PATTERN = /^[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*\/[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*$/;

/** An immutable copy of a sound definition. */
export function checkDefinition(definition: AssetViewerDefinition): AssetViewerDefinition {
  // With the empty object in its place, a null definition is refused as "bad id undefined" instead
  // of failing in the destructuring.
  const {
    id,
    label,
    loader,
    priority,
    readMode,
    maxBytes,
    cancellable,
    readOnly,
    route = "preview",
    types,
  } = definition ?? {};
  const name = String(id);
  if (!isName(id)) refuse(`bad id ${name}`);
  if (typeof label !== "string" || label === "" || label.length > MAX_LABEL_LENGTH) refuse(`${name} needs a label`);
  if (!isName(loader)) refuse(`${name} needs a loader key`);
  if (!Number.isInteger(priority) || priority < 1 || priority > 1000) refuse(`${name} priority must be 1-1000`);
  if (!READ_MODES.includes(readMode)) refuse(`${name} has an unknown read mode`);
  // Mode "none" demands null, and the other modes a safe integer from 1 up: "bytes" with null is
  // refused, as is "none" with 10.
  if (readMode === "none" ? maxBytes !== null : !Number.isSafeInteger(maxBytes) || Number(maxBytes) < 1) {
    refuse(`${name} maxBytes must be a positive integer, or null when nothing is read`);
  }
  if (typeof cancellable !== "boolean") refuse(`${name} must declare cancellable`);
  if (readOnly !== true) refuse(`${name} must be read-only`);
  if (!ASSET_ROUTES.includes(route)) refuse(`${name} has an unknown route`);
  if (!Array.isArray(types) || types.length === 0) refuse(`${name} matches no types`);
  const extensions = new Set<string>();
  const matches = types.map((type) => {
    // The set holds only the types before this one, so a second "pdf" in the same definition is
    // refused.
    const match = checkType(name, type, extensions);
    extensions.add(match.extension);
    return match;
  });
  return Object.freeze({
    id,
    label,
    loader,
    priority,
    readMode,
    maxBytes,
    cancellable,
    readOnly,
    route,
    types: Object.freeze(matches),
  });
}

/**
 * The return type `never` lets the compiler narrow the checked values after each call.
 */
export function refuse(problem: string): never {
  throw new TypeError(`Asset viewer registry: ${problem}`);
}

function checkType(name: string, type: AssetTypeMatch, claimed: ReadonlySet<string>): AssetTypeMatch {
  const { extension, mimeTypes, canOpenExternally, macroCapable } = type ?? {};
  // Upper case is refused because lookups search by the lower-case text from `assetExtension`.
  if (typeof extension !== "string" || !/^[a-z0-9]{1,16}$/.test(extension) || claimed.has(extension)) {
    refuse(`${name} has a bad or repeated extension ${String(extension)}`);
  }
  if (isExecutableAssetExtension(extension)) refuse(`${name} claims executable .${extension}`);
  // The order matters: the entries are known to be strings before `toLowerCase` runs. "text/csv"
  // beside "text/CSV" leaves a set of one for two entries, so it isn't distinct.
  const sound =
    Array.isArray(mimeTypes) &&
    mimeTypes.length > 0 &&
    mimeTypes.every((mimeType) => typeof mimeType === "string" && MIME_PATTERN.test(mimeType)) &&
    new Set(mimeTypes.map((mimeType) => mimeType.toLowerCase())).size === mimeTypes.length;
  if (!sound) refuse(`${name} .${extension} needs exact, distinct MIME types`);
  if (macroCapable === true && canOpenExternally !== true) {
    refuse(`${name} .${extension} is macro-capable but not openable`);
  }
  return Object.freeze({
    extension,
    mimeTypes: Object.freeze([...mimeTypes]),
    canOpenExternally: canOpenExternally === true,
    macroCapable: macroCapable === true,
  });
}

function isName(value: unknown): value is string {
  return typeof value === "string" && /^[a-z][a-z0-9-]{0,63}$/.test(value);
}
