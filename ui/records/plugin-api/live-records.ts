import { compareText } from "../../../shared/json/values";
import type { LivePluginAuthorKind, LivePluginOperation } from "./constants";
import { contractIssue } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { encodeLivePluginBundle, type LivePluginBundle } from "./live-bundle";
import { LivePluginContractError } from "./live-content";
import type { PluginManifestV2 } from "./manifest";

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

/** The same where it was kept: whether it is the one that last ran, which always stays. */
export type KeptLiveRevision = LiveRevisionSummary & { readonly ranLast: boolean };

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
  const items = CONTRIBUTION_WORDS.flatMap(([kind, word]) =>
    (contributes[kind] ?? []).map(({ id }) => `${word}:${id}`),
  );
  const sections = contributes.settings?.sections ?? [];
  const settings = sections.flatMap(({ id, fields }) => [
    `setting-section:${id}`,
    ...fields.map(({ key }) => `setting:${key}`),
  ]);
  return Object.freeze([...new Set([...items, ...settings])].sort(compareText));
}
