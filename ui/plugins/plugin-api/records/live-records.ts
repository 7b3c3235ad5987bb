/*
 * Turns unknown values into frozen records about live plug-ins, and draws summaries out of data
 * that already has its type. Both parsers throw at once for anything but a plain object, since
 * there would be no fields to read. After that they gather issues in one list and throw them
 * together in a LivePluginContractError, so a caller learns of several problems in one go. A
 * record is built only when that list is empty. The contribution list stands apart: it flattens a
 * manifest into sorted names that can be compared.
 */
import { compareText, isPlainObject } from "../../../../shared/json/values";
import {
  LIVE_PLUGIN_BRANCH_KINDS,
  type LivePluginAuthorKind,
  type LivePluginBranchKind,
  type LivePluginOperation,
} from "./constants";
import { type ContractIssue, checkClosedFields, contractIssue } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { encodeLivePluginBundle, type LivePluginBundle } from "./live-bundle";
import { type LivePluginContent, LivePluginContractError, parseLivePluginContentV1 } from "./live-content";
import type { PluginManifestV2 } from "./manifest";
import { canonicalPluginId, isSha256Revision, isTimeText } from "./text-rules";

/** One line in the history of a live plug-in. */
export interface LiveRevisionSummary {
  readonly pluginId: string;
  readonly revision: string;
  readonly parentRevision: string | null;
  readonly authoredAt: string;
  readonly authorKind: LivePluginAuthorKind;
  readonly operation: LivePluginOperation;
  readonly sizeBytes: number;
}

/** The newest revision of a line that is kept so that it can be compared and taken back. */
export interface LivePluginBranch {
  readonly pluginId: string;
  readonly headRevision: string;
  readonly parentRevision: string | null;
  readonly kind: LivePluginBranchKind;
  readonly observedAt: string;
}

/** Content that is tried before it becomes a revision. */
export interface LivePluginPreviewCandidate {
  readonly formatVersion: 1;
  readonly pluginId: string;
  readonly baseRevision: string | null;
  readonly content: LivePluginContent;
}

/**
 * The bundle is encoded only when the caller leaves the size out, so one who has just encoded it
 * can pass the length. Zero, fractions, NaN and sizes above PLUGIN_LIMITS.liveBundleBytes throw;
 * the limit itself passes.
 */
export function summarizeLivePluginRevision(
  bundle: LivePluginBundle,
  sizeBytes = encodeLivePluginBundle(bundle).length,
): LiveRevisionSummary {
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 1 || sizeBytes > PLUGIN_LIMITS.liveBundleBytes) {
    throw new LivePluginContractError([contractIssue("live.size-limit", "/sizeBytes", "Invalid live revision size.")]);
  }
  const { pluginId, revision, parentRevision, provenance } = bundle;
  const { authoredAt, authorKind, operation } = provenance;
  return Object.freeze({ pluginId, revision, parentRevision, authoredAt, authorKind, operation, sizeBytes });
}

export function parseLivePluginBranch(value: unknown): LivePluginBranch {
  const issues: ContractIssue[] = [];
  if (!isPlainObject(value)) {
    throw new LivePluginContractError([contractIssue("live.not-object", "/", "Branch must be an object.")]);
  }
  checkClosedFields(
    value,
    ["pluginId", "headRevision", "parentRevision", "kind", "observedAt"],
    [],
    "",
    issues,
    "live",
  );
  const { headRevision, parentRevision, kind, observedAt } = value;
  const pluginId = canonicalPluginId(value["pluginId"]);
  // One flag covers all the values, so a bad kind together with a bad time gives a single issue
  // that does not say which was wrong. A parent of null is accepted, but a missing one is not:
  // checkClosedFields has reported it by now.
  const isBranch =
    pluginId !== null &&
    isSha256Revision(headRevision) &&
    (parentRevision === null || isSha256Revision(parentRevision)) &&
    LIVE_PLUGIN_BRANCH_KINDS.includes(kind as LivePluginBranchKind) &&
    isTimeText(observedAt);
  if (!isBranch) issues.push(contractIssue("live.invalid-revision", "/", "Invalid live plugin branch."));
  if (issues.length > 0) throw new LivePluginContractError(issues);
  // The cast holds because a value that fails a test above has left an issue and thrown.
  return Object.freeze({ pluginId, headRevision, parentRevision, kind, observedAt } as LivePluginBranch);
}

export function parseLivePluginPreviewCandidate(value: unknown): LivePluginPreviewCandidate {
  if (!isPlainObject(value)) {
    throw new LivePluginContractError([contractIssue("live.not-object", "/", "Preview candidate must be an object.")]);
  }
  const issues: ContractIssue[] = [];
  checkClosedFields(value, ["formatVersion", "pluginId", "baseRevision", "content"], [], "", issues, "live");
  const { formatVersion, baseRevision } = value;
  const pluginId = canonicalPluginId(value["pluginId"]);
  if (formatVersion !== 1)
    issues.push(contractIssue("live.invalid-format", "/formatVersion", "Invalid preview format."));
  if (pluginId === null) issues.push(contractIssue("live.invalid-plugin-id", "/pluginId", "Invalid plugin ID."));
  if (baseRevision !== null && !isSha256Revision(baseRevision)) {
    issues.push(contractIssue("live.invalid-parent", "/baseRevision", "Invalid base revision."));
  }
  // Content is parsed under its plug-in's ID, so it stays unread while that ID is invalid, and its
  // own issues show up only once the ID is right.
  let content: LivePluginContent | null = null;
  try {
    if (pluginId !== null) content = parseLivePluginContentV1(pluginId, value["content"]);
  } catch (error) {
    // Only contract errors join the list; anything else goes on to the caller unchanged.
    if (!(error instanceof LivePluginContractError)) throw error;
    issues.push(...error.issues);
  }
  // An invalid ID has already added its issue; testing for null again lets the compiler narrow
  // both types.
  if (issues.length > 0 || pluginId === null || !content) throw new LivePluginContractError(issues);
  return Object.freeze({ formatVersion: 1, pluginId, baseRevision: baseRevision as string | null, content });
}

/** Every kind of contribution that has code or data of its own, with the word that begins its entry. */
const CONTRIBUTION_WORDS = [
  ["views", "view"],
  ["commands", "command"],
  ["navigationItems", "navigation"],
  ["searchPresentations", "search"],
  ["markdownBlocks", "markdown-block"],
  ["noteActions", "note-action"],
  ["fileViewers", "file-viewer"],
  ["jobs", "job"],
] as const;

/** What a plug-in adds, as approvals record and compare it. */
export function listPluginContributionIds({ contributes }: Pick<PluginManifestV2, "contributes">): readonly string[] {
  // The word before the colon keeps the kinds apart: a view "log" becomes "view:log". A kind that
  // the manifest leaves out adds nothing.
  const items = CONTRIBUTION_WORDS.flatMap(([kind, word]) =>
    (contributes[kind] ?? []).map(({ id }) => `${word}:${id}`),
  );
  const sections = contributes.settings?.sections ?? [];
  const settings = sections.flatMap(({ id, fields }) => [
    `setting-section:${id}`,
    ...fields.map(({ key }) => `setting:${key}`),
  ]);
  // A setting key found in two sections gives one entry, and sorting makes equal contributions
  // give equal lists, whatever the order of their declaration.
  return Object.freeze([...new Set([...items, ...settings])].sort(compareText));
}
