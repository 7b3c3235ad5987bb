/*
 * Turns a candidate plug-in and the revision it would replace into the records that a person and
 * the model read before and after a change. The review builder derives what both manifests ask
 * for, subtracts one from the other to find what is new, and adds a source summary and bounded
 * diagnostics. The same summary and bounding also serve the description of a stored revision and
 * the errors and reports of the service. Nothing here reads a store or runs a plug-in; each result
 * depends on the arguments alone.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { compareText, jsonEqual } from "../../../shared/json/values";
import type { LiveDiagnostic } from "../../../ui/ai/assistant/plugin-development";
import type { LivePluginOperation } from "../../../ui/records/plugin-api/constants";
import type { LivePluginBundle } from "../../../ui/records/plugin-api/live-bundle";
import type { LivePluginContent } from "../../../ui/records/plugin-api/live-content";
import { listPluginContributionIds } from "../../../ui/records/plugin-api/live-records";
import type { LiveManifest } from "../../../ui/records/plugin-api/manifest";
import { redactAssistantContext, redactLiveSource, secretNamesOf } from "./checks";

export interface LiveSourceSummary {
  readonly javascriptChanged: boolean;
  readonly cssChanged: boolean;
  readonly manifestChanged: boolean;
  readonly javascriptLines: number;
  readonly cssLines: number;
  readonly javascriptBytes: number;
  readonly cssBytes: number;
}

/**
 * One manifest's reach as four lists of text, so that two manifests can be compared list by list
 * under the same keys.
 */
interface Authority {
  readonly permissions: readonly string[];
  readonly exactNetworkOrigins: readonly string[];
  readonly connections: readonly string[];
  readonly contributions: readonly string[];
}

/** What can be done with a live plug-in once the person has agreed. */
export type LiveOperation = Exclude<LivePluginOperation, "reconcile">;

/** What the person decides about before a live plug-in is kept. */
export interface LiveCustomizationReview {
  /** The model tries out what it has written before it asks for anything. */
  readonly operation: LiveOperation | "preview";
  readonly pluginId: string;
  /**
   * The revision that the change builds on, or null when no plug-in with this ID is there yet.
   */
  readonly baseRevision: string | null;
  readonly name: string;
  readonly runtime: "live-sandboxed";
  readonly permissions: readonly string[];
  readonly exactNetworkOrigins: readonly string[];
  readonly connectionIds: readonly string[];
  readonly contributionIds: readonly string[];
  /**
   * Keys of the settings fields of type "secret". They are names from the manifest; no stored
   * value passes through here.
   */
  readonly secretNames: readonly string[];
  readonly jobs: readonly string[];
  /** What the plug-in that is there now has not. */
  readonly authorityExpansion: Authority;
  /**
   * Read off the requested permissions and declared jobs, not found out by analysing the
   * JavaScript.
   */
  readonly sideEffects: {
    readonly readsNotes: boolean;
    readonly writesNotes: boolean;
    readonly usesNetwork: boolean;
    readonly schedulesJobs: boolean;
    readonly usesSecrets: boolean;
  };
  readonly source: LiveSourceSummary;
  readonly confirmationReasons: readonly string[];
  /**
   * The literal type keeps a review from ever stating consent; approval is expressed by calling
   * commit on the prepared change.
   */
  readonly approvalGranted: false;
  readonly diagnostics: readonly LiveDiagnostic[];
}

/**
 * Exported because the service compares the uncut count with it to say whether its report was
 * truncated.
 */
export const MAX_DIAGNOSTICS = 16;
const MAX_JOBS = 32;
const NAME_CHARACTERS = 128;
/** More than a model reads at once. */
const SOURCE_CHARACTERS = 200_000;

/**
 * Removes duplicates and sorts a fresh array, so the order in a manifest doesn't show in the
 * review and the input stays untouched.
 */
const distinct = (values: readonly string[]) => [...new Set(values)].sort(compareText);

/**
 * No manifest means no authority at all, so for a new plug-in everything it wants counts as an
 * expansion.
 */
function authorityOf(manifest: LiveManifest | null): Authority {
  if (!manifest) return { permissions: [], exactNetworkOrigins: [], connections: [], contributions: [] };
  const { permissions, network = [] } = manifest;
  // A connection without a fixed origin still appears by its ID, while the empty array in flatMap
  // drops it from the origins.
  return {
    permissions: distinct(permissions),
    exactNetworkOrigins: distinct(network.flatMap(({ origin }) => origin ?? [])),
    connections: distinct(network.map(({ id }) => id)),
    contributions: listPluginContributionIds(manifest),
  };
}

export function buildLiveCustomizationReview(
  operation: LiveCustomizationReview["operation"],
  current: LivePluginBundle | null,
  content: LivePluginContent,
  diagnostics: readonly LiveDiagnostic[],
): LiveCustomizationReview {
  const { manifest } = content;
  const wanted = authorityOf(manifest);
  const had = authorityOf(current?.manifest ?? null);
  // Compares in one direction: with notes.read before and notes.read plus notes.write now, it
  // gives notes.write. Authority that the candidate gives up is not reported.
  const more = (name: keyof Authority) => wanted[name].filter((value) => !had[name].includes(value));
  const { permissions } = wanted;
  // The cut bounds what is shown. The tests for jobs below ask only whether there is at least one,
  // so it can't change their answer.
  const jobs = (manifest.contributes.jobs ?? []).map(({ id }) => id).slice(0, MAX_JOBS);
  const has = (...names: readonly string[]) => names.some((name) => permissions.includes(name));
  const fields = (manifest.contributes.settings?.sections ?? []).flatMap((section) => section.fields);
  const expansion = {
    permissions: more("permissions"),
    exactNetworkOrigins: more("exactNetworkOrigins"),
    connections: more("connections"),
    contributions: more("contributions"),
  };
  // Pairs each reason with whether it holds. The order here is the order in the review, and the
  // first one holds for every operation, previews included.
  const reasons: readonly (readonly [string, boolean])[] = [
    ["code creation or change", true],
    ["first activation", current === null],
    ["permission expansion", expansion.permissions.length > 0],
    ["note writes", permissions.some((name) => name.startsWith("notes.") && name !== "notes.read")],
    ["runner designation", jobs.length > 0],
    ["exact network origin", wanted.exactNetworkOrigins.length > 0],
  ];
  // Freezing is shallow: the fields of the review can't be reassigned, but nested objects such as
  // the expansion are not frozen by it.
  return Object.freeze({
    operation,
    pluginId: manifest.id,
    baseRevision: current?.revision ?? null,
    name: manifest.name.slice(0, NAME_CHARACTERS),
    runtime: "live-sandboxed",
    permissions,
    exactNetworkOrigins: wanted.exactNetworkOrigins,
    connectionIds: wanted.connections,
    contributionIds: wanted.contributions,
    secretNames: fields.filter(({ type }) => type === "secret").map(({ key }) => key),
    jobs,
    authorityExpansion: expansion,
    sideEffects: {
      readsNotes: has("notes.read"),
      writesNotes: has("notes.write", "notes.properties.write"),
      usesNetwork: has("network.request"),
      schedulesJobs: has("jobs.schedule") || jobs.length > 0,
      usesSecrets: has("secrets.use"),
    },
    source: summarizeLiveSource(current, content),
    confirmationReasons: reasons.flatMap(([reason, holds]) => (holds ? reason : [])),
    approvalGranted: false,
    diagnostics: boundDiagnostics(diagnostics, "preview"),
  });
}

/**
 * Without a previous version, both texts count as changed, even an empty stylesheet, because
 * undefined differs from every string.
 */
export function summarizeLiveSource(
  previous: LivePluginContent | null,
  { manifest, javascript, css }: LivePluginContent,
): LiveSourceSummary {
  // Splitting an empty text would give one piece, hence the special case for 0. A final line break
  // adds a line: "a\n" counts as 2.
  const linesOf = (text: string) => (text === "" ? 0 : text.split("\n").length);
  return {
    javascriptChanged: previous?.javascript !== javascript,
    cssChanged: previous?.css !== css,
    manifestChanged: !jsonEqual(previous?.manifest, manifest),
    javascriptLines: linesOf(javascript),
    cssLines: linesOf(css),
    javascriptBytes: utf8Length(javascript),
    cssBytes: utf8Length(css),
  };
}

/** A revision as the model reads it. */
export function describeLiveRevision(
  bundle: LivePluginBundle,
  { includeSource }: { readonly includeSource: boolean },
): Readonly<Record<string, unknown>> {
  const { formatVersion, pluginId, revision, parentRevision, manifest, provenance, javascript, css } = bundle;
  // The limit applies to each text on its own and is taken before redaction. Declared secret names
  // are handed over so that code referring to them stays readable.
  const shown = (text: string) => redactLiveSource(text.slice(0, SOURCE_CHARACTERS), secretNamesOf(manifest));
  // Compared with null, the summary describes size rather than a difference from the parent.
  // Without includeSource the three source keys are absent, not empty; truncation is judged by the
  // uncut lengths.
  return Object.freeze({
    ...{ formatVersion, pluginId, revision, parentRevision, manifest, provenance },
    source: summarizeLiveSource(null, bundle),
    ...(includeSource && {
      javascript: shown(javascript),
      css: shown(css),
      sourceTruncated: javascript.length > SOURCE_CHARACTERS || css.length > SOURCE_CHARACTERS,
    }),
  });
}

/** Diagnostics may hold what a plug-in has said. */
export function boundDiagnostics(diagnostics: readonly LiveDiagnostic[], stage: string): readonly LiveDiagnostic[] {
  // Keeps the first 16 in their order. A diagnostic's own stage wins, and the given one fills in
  // when it is missing or empty; path is left out rather than set to undefined.
  return diagnostics.slice(0, MAX_DIAGNOSTICS).map(({ code, message, path, stage: own }) => ({
    stage: own || stage,
    code: code.slice(0, 64),
    message: redactAssistantContext(message),
    ...(path !== undefined && { path }),
  }));
}
