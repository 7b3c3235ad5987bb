/*
 * Indexes checked viewer definitions by extension and answers from that index which viewers can
 * show a file. A lookup settles the extension first, stops at executables, narrows the built-in
 * claims by content type and then adds matching plug-in viewers. After that it marks the person's
 * choice, sorts, and picks the first eligible viewer whose size limit the file respects. The index
 * is filled before the registry is constructed and lookups only read it, so their order doesn't
 * matter.
 */
import { compareText } from "../json/values";
import { checkDefinition, MAX_LABEL_LENGTH, MIME_PATTERN, refuse } from "./definition";
import { assetExtension, isExecutableAssetExtension, MAX_PATH_LENGTH } from "./extensions";
import type {
  AssetLookupOptions,
  AssetMetadata,
  AssetTypeMatch,
  AssetViewerCandidate,
  AssetViewerDefinition,
  AssetViewerLookup,
  AssetViewerRegistry,
  ExternalOpenEligibility,
  PluginViewerInput,
} from "./types";

export const MAX_DEFINITIONS = 64;
export const MAX_PLUGIN_VIEWERS = 64;
/** Of a viewer's or plug-in's id in a lookup. */
export const MAX_ID_LENGTH = 256;
/**
 * Below 1, the least priority that `checkDefinition` accepts.
 */
export const PLUGIN_PRIORITY = 0;

/** Builds a registry, or throws a `TypeError` that names the first broken rule. */
export function createAssetViewerRegistry(definitions: readonly AssetViewerDefinition[]): AssetViewerRegistry {
  if (!Array.isArray(definitions) || definitions.length > MAX_DEFINITIONS) refuse("too many definitions");
  // Index and registry both get the checked copies, so later changes to the caller's objects don't
  // reach them.
  const checked = Object.freeze(definitions.map(checkDefinition));
  return Object.freeze(new Registry(checked, indexByExtension(checked)));
}

/** An extension's claim by one definition. The first claim of an extension speaks for it. */
interface Declaration {
  readonly definition: AssetViewerDefinition;
  readonly type: AssetTypeMatch;
}

type Declarations = ReadonlyMap<string, readonly Declaration[]>;

class Registry implements AssetViewerRegistry {
  readonly externalOpenMimeTypes: ReadonlyMap<string, string>;
  readonly #declarations: Declarations;

  constructor(
    readonly definitions: readonly AssetViewerDefinition[],
    declarations: Declarations,
  ) {
    this.#declarations = declarations;
    const types = new Map<string, string>();
    // The first claim is enough: `indexByExtension` has refused claims whose main type or flags
    // differ from it.
    for (const [extension, [first]] of declarations) {
      if (first?.type.canOpenExternally) types.set(extension, mainMimeType(first));
    }
    this.externalOpenMimeTypes = types;
  }

  lookup(metadata: AssetMetadata, options: AssetLookupOptions = {}): AssetViewerLookup {
    const { mimeType, sizeBytes } = metadata;
    // An unusable path becomes empty text, which has no extension and so ends as "unknown".
    const path = typeof metadata.path === "string" && metadata.path.length <= MAX_PATH_LENGTH ? metadata.path : "";
    const extension = agreedExtension(path, metadata.extension);
    // A malformed size counts as unknown, and an unknown size is never too large.
    const size = isSize(sizeBytes) ? sizeBytes : null;
    const essence = mimeEssence(mimeType);
    const known = { path, extension, sizeBytes: size };
    // Comes before any candidate is gathered, so that no plug-in can offer a viewer for an
    // executable, even one that the person selected.
    if (isExecutableAssetExtension(extension)) {
      return result({ ...known, mimeType: essence, viewers: [], fallback: "executable" });
    }

    const all = this.#declarations.get(extension) ?? [];
    // Judged by the raw value, not by `essence`: a content type that can't be parsed still
    // filters, matches nothing and leads to "unknown".
    const filtered = mimeType !== undefined && mimeType !== null;
    const matching = filtered ? all.filter(({ type }) => includesType(type.mimeTypes, essence)) : all;
    const [first] = matching;
    // A given content type stands even if no built-in claim has it, so a plug-in can still match.
    // For an extension without claims and without a content type this is null, and plug-ins are
    // skipped.
    const canonicalType = essence ?? (first ? mainMimeType(first) : null);
    const flags = flagsOf(first);

    const candidates = matching.map((declaration) => builtInCandidate(declaration, size));
    if (extension !== "" && canonicalType !== null) {
      for (const input of pluginInputs(options)) {
        if (!isPluginInput(input) || !input.extensions.includes(extension)) continue;
        if (!includesType(input.mediaTypes, canonicalType)) continue;
        // An id that is already taken stays with its first holder, so a plug-in can't replace a
        // built-in viewer.
        if (candidates.some(({ id }) => id === input.id)) continue;
        // Uses `all` instead of `matching`: the flags belong to the extension, and a plug-in gets
        // them even when the content type has ruled out the built-in claims.
        candidates.push(pluginCandidate(input, size, flagsOf(all[0])));
      }
    }
    // Marking has to come before sorting, which puts the selected candidate first.
    const viewers = orderViewers(markSelection(candidates, options));
    // A plug-in viewer is listed in any case but used only if the person chose it. With nothing
    // but unchosen plug-ins the fallback is therefore "unknown", although `viewers` isn't empty.
    const eligible = viewers.filter(({ origin, selection }) => origin === "built-in" || selection !== null);
    // A chosen viewer that is too large for the file is passed over in favour of the next one that
    // fits.
    const viewer = eligible.find(({ fallback }) => fallback === null) ?? null;
    const fallback = viewer ? null : eligible.length > 0 ? "too-large" : "unknown";
    return result({ ...known, mimeType: canonicalType, viewers, viewer, fallback, ...flags });
  }

  isExternallyOpenable(path: string): ExternalOpenEligibility {
    const extension = assetExtension(path);
    const { canOpenExternally, macroCapable } = flagsOf(this.#declarations.get(extension)?.[0]);
    return Object.freeze({ eligible: canOpenExternally, macroCapable: canOpenExternally && macroCapable, extension });
  }

  externalOpenMimeType(extension: string): string | null {
    return this.externalOpenMimeTypes.get(extension) ?? null;
  }
}

function indexByExtension(definitions: readonly AssetViewerDefinition[]): Declarations {
  const ids = new Set<string>();
  const declarations = new Map<string, Declaration[]>();
  for (const definition of definitions) {
    if (ids.has(definition.id)) refuse(`repeated id ${definition.id}`);
    ids.add(definition.id);
    for (const type of definition.types) {
      const declaration = { definition, type };
      const claims = declarations.get(type.extension) ?? [];
      const [first] = claims;
      // Each claim is compared with the first only, which suffices because equality carries over.
      // Further MIME types may differ between definitions.
      if (first && !agree(first, declaration)) refuse(`.${type.extension} is declared inconsistently`);
      declarations.set(type.extension, [...claims, declaration]);
    }
  }
  return declarations;
}

function agree(a: Declaration, b: Declaration): boolean {
  return (
    mainMimeType(a).toLowerCase() === mainMimeType(b).toLowerCase() &&
    a.type.canOpenExternally === b.type.canOpenExternally &&
    a.type.macroCapable === b.type.macroCapable
  );
}

function mainMimeType({ type }: Declaration): string {
  return type.mimeTypes[0] ?? "";
}

function flagsOf(declaration: Declaration | undefined): { canOpenExternally: boolean; macroCapable: boolean } {
  return {
    canOpenExternally: declaration?.type.canOpenExternally === true,
    macroCapable: declaration?.type.macroCapable === true,
  };
}

/** A caller can't claim another type than the path shows. */
function agreedExtension(path: string, claimed: unknown): string {
  // For "a.pdf", a claimed "PDF" gives "pdf", while "png" or ".pdf" gives the empty text and thus
  // no viewer.
  const extension = assetExtension(path);
  if (claimed === undefined || claimed === null) return extension;
  return typeof claimed === "string" && claimed.toLowerCase() === extension ? extension : "";
}

/** A content type without its parameters, in lower case; null when it is none. */
function mimeEssence(contentType: unknown): string | null {
  if (typeof contentType !== "string") return null;
  // "Text/HTML; charset=utf-8" becomes "text/html".
  const essence = (contentType.split(";", 1)[0] ?? "").trim().toLowerCase();
  return MIME_PATTERN.test(essence) ? essence : null;
}

/**
 * Expects `essence` in lower case. The entries are tested for being strings because
 * `isPluginInput` checks only that the lists are arrays.
 */
function includesType(types: readonly string[], essence: string | null): boolean {
  return essence !== null && types.some((type) => typeof type === "string" && type.toLowerCase() === essence);
}

function isSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

function isId(value: unknown): value is string {
  return typeof value === "string" && value.length >= 1 && value.length <= MAX_ID_LENGTH;
}

function pluginInputs({ pluginViewers }: AssetLookupOptions): readonly unknown[] {
  // A list that is too long is dropped whole, not cut: 65 plug-in viewers count as none.
  return Array.isArray(pluginViewers) && pluginViewers.length <= MAX_PLUGIN_VIEWERS ? pluginViewers : [];
}

function isPluginInput(value: unknown): value is PluginViewerInput {
  const input = (value ?? {}) as Partial<PluginViewerInput>;
  return (
    isId(input.id) &&
    isId(input.pluginId) &&
    typeof input.label === "string" &&
    Array.isArray(input.extensions) &&
    Array.isArray(input.mediaTypes) &&
    isSize(input.maxBytes) &&
    input.maxBytes > 0
  );
}

function builtInCandidate({ definition, type }: Declaration, size: number | null): AssetViewerCandidate {
  // `extensions` will list all that the definition shows, but `mimeTypes` only those of the
  // extension looked up.
  const { id, label, loader, priority, readMode, maxBytes, cancellable, route = "preview", types } = definition;
  return {
    id,
    origin: "built-in",
    label,
    loader,
    pluginId: null,
    priority,
    extensions: Object.freeze(types.map(({ extension }) => extension)),
    mimeTypes: type.mimeTypes,
    readMode,
    maxBytes,
    cancellable,
    readOnly: true,
    route,
    canOpenExternally: type.canOpenExternally === true,
    macroCapable: type.macroCapable === true,
    fallback: tooLarge(size, maxBytes),
    selection: null,
  };
}

function pluginCandidate(
  input: PluginViewerInput,
  size: number | null,
  flags: { canOpenExternally: boolean; macroCapable: boolean },
): AssetViewerCandidate {
  // The lists are copied before freezing, so the plug-in's own arrays stay changeable and can't
  // alter the candidate. An overlong label is cut, not refused.
  return {
    id: input.id,
    origin: "plugin",
    label: input.label.slice(0, MAX_LABEL_LENGTH),
    loader: null,
    pluginId: input.pluginId,
    priority: PLUGIN_PRIORITY,
    extensions: Object.freeze([...input.extensions]),
    mimeTypes: Object.freeze([...input.mediaTypes]),
    readMode: "bytes",
    maxBytes: input.maxBytes,
    cancellable: true,
    readOnly: true,
    route: "preview",
    ...flags,
    fallback: tooLarge(size, input.maxBytes),
    selection: null,
  };
}

function tooLarge(size: number | null, maxBytes: number | null): "too-large" | null {
  // The limit is inclusive: with `maxBytes` 100, a file of 100 bytes fits and one of 101 doesn't.
  return size !== null && maxBytes !== null && size > maxBytes ? "too-large" : null;
}

function markSelection(candidates: AssetViewerCandidate[], options: AssetLookupOptions): AssetViewerCandidate[] {
  // Returns at the first hit, so at most one candidate is marked. The default counts only when the
  // explicit id names no candidate.
  for (const [wanted, selection] of [
    [options.selectedViewerId, "explicit"],
    [options.defaultViewerId, "default"],
  ] as const) {
    // Index -1 reads as undefined, which moves on to the next choice.
    const index = isId(wanted) ? candidates.findIndex(({ id }) => id === wanted) : -1;
    const candidate = candidates[index];
    if (candidate) return candidates.with(index, { ...candidate, selection });
  }
  return candidates;
}

function orderViewers(candidates: AssetViewerCandidate[]): readonly AssetViewerCandidate[] {
  // Selection outweighs origin, and origin outweighs priority. The id settles ties, as among
  // plug-ins, which share one priority.
  const rank = ({ selection, origin }: AssetViewerCandidate) =>
    selection !== null ? 0 : origin === "built-in" ? 1 : 2;
  return Object.freeze(
    candidates
      .sort((a, b) => rank(a) - rank(b) || b.priority - a.priority || compareText(a.id, b.id))
      .map((candidate) => Object.freeze(candidate)),
  );
}

function result(
  known: Omit<AssetViewerLookup, "viewer" | "canOpenExternally" | "macroCapable"> & Partial<AssetViewerLookup>,
): AssetViewerLookup {
  // The defaults serve the executable case, which passes neither viewer nor flags.
  const { path, extension, mimeType, sizeBytes, viewers, viewer = null, fallback } = known;
  const { canOpenExternally = false, macroCapable = false } = known;
  return Object.freeze({
    path,
    extension,
    mimeType,
    sizeBytes,
    viewers: Object.freeze(viewers),
    viewer,
    fallback,
    canOpenExternally,
    macroCapable,
  });
}
