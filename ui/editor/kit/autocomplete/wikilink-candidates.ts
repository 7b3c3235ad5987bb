/*
 * Gathers what a link can lead to, and words the links to files. A link policy, where there is
 * one, is asked on each call. Otherwise the vault's notes and files are listed and shared through
 * two module variables: `cached` for a finished list and `loading` for one under way. Each holds
 * one vault at a time, so a list for another vault takes its place. assetLinkText then works on
 * such a list to tell files of the same name apart.
 */
import { Slices } from "../../../../shared/slices";
import { shortestFolderQualifier } from "../../../note/links/wikilinks";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { workspaceKeyOf } from "../../../vault/data-layer/workspace-scope";
import type { AssetMeta } from "../../../vault/index/records";
import { findTrustedFolder, listTrustedFolders } from "../../surfaces/folder-trust";
import type { LinkCandidate, LinkPolicy } from "../contracts/link-policy";

/** How long a list of all targets serves while the vault changes. A menu keeps the one that it began with. */
const CACHE_LIFETIME_MS = 3000;

interface CachedCandidates {
  readonly vault: VaultDataLayer;
  readonly loadedAt: number;
  readonly generation: number | undefined;
  readonly candidates: readonly LinkCandidate[];
}

let cached: CachedCandidates | null = null;
let loading: { readonly vault: VaultDataLayer; readonly candidates: Promise<readonly LinkCandidate[]> } | null = null;

/** Everything that a link can lead to: notes, drawings, other Markdown files and assets. Nothing private. */
export async function getWikilinkCandidates({
  vault,
  linkPolicy = null,
  sourceNoteId = null,
}: {
  readonly vault: VaultDataLayer | null;
  readonly linkPolicy?: LinkPolicy | null;
  readonly sourceNoteId?: string | null;
}): Promise<readonly LinkCandidate[]> {
  if (linkPolicy) {
    const listed = await linkPolicy.getWikilinkCandidates(sourceNoteId ?? "");
    return listed.filter((candidate) => Boolean(candidate.id) && !candidate.private);
  }
  if (!vault) return [];
  const generation = vault.getSourceGeneration();
  if (cached?.vault === vault) {
    // An undefined generation never counts as current, so such a vault is judged by age alone.
    // With a known one, an unchanged vault keeps its list however old it is, and a changed vault
    // still gets the old list until 3000 ms after loading.
    const isCurrent = generation !== undefined && cached.generation === generation;
    if (isCurrent || Date.now() - cached.loadedAt < CACHE_LIFETIME_MS) return cached.candidates;
  }
  // Callers that come during a load share its promise, and its failure too. A failed load isn't
  // cached, so a later call starts anew.
  if (loading?.vault === vault) return loading.candidates;
  const load = { vault, candidates: loadCandidates(vault) };
  loading = load;
  try {
    const candidates = await load.candidates;
    // The generation was read before the load. If the vault changes during it, the older number
    // stands here and the list doesn't pass for current.
    cached = { vault, loadedAt: Date.now(), generation, candidates };
    return candidates;
  } finally {
    // A load for another vault may have taken this place meanwhile, and must keep it.
    if (loading === load) loading = null;
  }
}

async function loadCandidates(vault: VaultDataLayer): Promise<readonly LinkCandidate[]> {
  const candidates: LinkCandidate[] = [];
  const slices = new Slices();
  for (const meta of vault.listFiles()) {
    const { id, title, type, subdir, filename, lastModified, custom } = meta;
    if (meta.private) continue;
    const ownType = typeof custom?.type === "string" ? custom.type : type;
    // A type from the note's own fields replaces `type` but not `kind`: a note that calls itself
    // "drawing" stays a "note" here.
    candidates.push({ id, title, type: ownType, subdir, lastModified, filename, kind: kindOf(type) });
    if (candidates.length % 256 === 0 && slices.due()) await slices.rest();
  }
  return [...candidates, ...(await loadAssetCandidates(vault))];
}

function kindOf(type: string): LinkCandidate["kind"] {
  return type === "drawing" ? "drawing" : "note";
}

/** A vault that can't tell its files still has its notes. */
async function loadAssetCandidates(vault: VaultDataLayer): Promise<LinkCandidate[]> {
  try {
    const assets = (await vault.listAssets()).map((asset) => assetCandidate(asset));
    const workspaceKey = workspaceKeyOf(vault);
    if (listTrustedFolders(workspaceKey).length === 0) return assets;
    // Caught here, a failure costs only the pages. In the outer catch it would cost the assets as
    // well.
    const pages = await vault.listHtmlFiles().catch(() => []);
    const trusted = pages.filter(({ subdir }) => findTrustedFolder(workspaceKey, subdir) !== null);
    return [...assets, ...trusted.map((page) => ({ ...assetCandidate(page), _html: true }))];
  } catch {
    return [];
  }
}

function assetCandidate({ path, subdir, filename, extension, lastModified }: AssetMeta): LinkCandidate {
  return { id: path, title: filename, kind: "asset", subdir, filename, extension, lastModified };
}

/** The name of a file as links write it, with as much of its folder as tells it from its namesakes. */
export function assetLinkText(asset: LinkCandidate, candidates: readonly LinkCandidate[]): string {
  const name = asset.filename ?? asset.title;
  // Case is ignored, so "Pic.png" and "pic.png" are namesakes. The id keeps the asset from being
  // its own namesake, and pages marked `_html` don't count.
  const namesakes = candidates.filter(
    (other) =>
      other.kind === "asset" &&
      !other["_html"] &&
      other.id !== asset.id &&
      (other.filename ?? other.title).toLowerCase() === name.toLowerCase(),
  );
  const subdirOf = ({ subdir = "" }: LinkCandidate) => ({ subdir });
  const folder = namesakes.length > 0 ? shortestFolderQualifier(subdirOf(asset), namesakes.map(subdirOf)) : null;
  return folder ? `${folder}/${name}` : name;
}
