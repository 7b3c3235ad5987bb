import type { BlockConfig, BlockConfigField, BlockConfigSchema } from "../../records/plugin-api/block-config";
import type { FileViewerDeclaration } from "../../records/plugin-api/file-viewers";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { MarkdownBlockDeclaration } from "../../records/plugin-api/markdown-blocks";
import type { MarkdownBlockInput } from "../../records/plugin-api/native-api";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { assetMimeTypeForPath } from "../../vault/fs/admission";
import type { NoteMeta } from "../../vault/index/records";
import { readViewerFile } from "../host/file-viewers";
import type { ViewPlace } from "../sandbox/view-scope";
import type { ScopedVault } from "../services/scoped-vault";
import { MAX_FILE_BYTES } from "./live-plugin";

/** Something that a plug-in shows, with what is opened in it on trial. */
export interface PreviewTarget {
  readonly viewId: string;
  readonly label: string;
  /** Undefined when the vault holds nothing that it could show. */
  readonly initialState: ViewPlace["initialState"] | undefined;
}

/** So many files are tried for a viewer. */
const TRIED_FILES = 5;

/** Every view, block and viewer that a plug-in declares, the last two with notes and files of the vault. */
export async function findPreviewTargets(
  { id: pluginId, contributes }: Pick<PluginManifestV2, "id" | "contributes">,
  vault: ScopedVault,
  signal: AbortSignal,
): Promise<readonly PreviewTarget[]> {
  const { views = [], markdownBlocks = [], fileViewers = [] } = contributes;
  const note = markdownBlocks.length > 0 ? await vault.run(findNewestNote) : null;
  return [
    ...views.map(({ id, title }) => ({ viewId: id, label: title, initialState: null })),
    ...markdownBlocks.map((block) => blockTarget(pluginId, block, note)),
    ...(await Promise.all(fileViewers.map((viewer) => viewerTarget(viewer, vault, signal)))),
  ];
}

/** Of those that plug-ins may read. */
function findNewestNote(data: VaultDataLayer): NoteMeta | null {
  let newest: NoteMeta | null = null;
  for (const note of data.listFiles()) {
    if (newest && note.lastModified <= newest.lastModified) continue;
    if (data.mayRead(note, "outside")) newest = note;
  }
  return newest;
}

function blockTarget(pluginId: string, block: MarkdownBlockDeclaration, note: NoteMeta | null): PreviewTarget {
  const { id, title, configSchema } = block;
  const initialState: Omit<MarkdownBlockInput, "signal"> = {
    version: 1,
    blockId: "preview-block",
    typeId: `${pluginId}:${id}`,
    configVersion: configSchema.version,
    config: acceptedConfig(configSchema),
    sourceNote: { id: note?.id ?? "preview-note" },
    workspaceContext: { kind: "personal" },
    readOnly: true,
    interactive: false,
  };
  const place = note ? `, here in “${note.title || note.filename}”` : "";
  return { viewId: `markdown-block-${id}`, label: `In notes: ${title}${place}`, initialState: { ...initialState } };
}

/** The defaults of a block, and whatever fits where there is none and has to be one. */
function acceptedConfig({ properties, required = [] }: BlockConfigSchema): BlockConfig {
  const values = Object.entries(properties).flatMap(([key, field]) => {
    if (field.default !== undefined) return [[key, field.default]];
    return required.includes(key) ? [[key, fittingValue(field)]] : [];
  });
  return Object.fromEntries(values) as BlockConfig;
}

function fittingValue(field: BlockConfigField): boolean | number | string {
  switch (field.type) {
    case "boolean":
      return false;
    case "string":
      return field.enum?.[0] ?? "–".repeat(field.minLength ?? 0);
    default:
      return Math.min(Math.max(0, field.minimum ?? 0), field.maximum ?? Number.MAX_SAFE_INTEGER);
  }
}

async function viewerTarget(
  viewer: FileViewerDeclaration,
  vault: ScopedVault,
  signal: AbortSignal,
): Promise<PreviewTarget> {
  const { id: viewId, title, extensions, mediaTypes } = viewer;
  const [assets, hidden] = await vault.run((data) =>
    Promise.all([data.listIndexedPluginAssets(), data.findPrivateFiles()]),
  );
  const fitting = assets.filter(({ path, extension }) => {
    return !hidden.has(path) && extensions.includes(extension) && mediaTypes.includes(assetMimeTypeForPath(path) ?? "");
  });
  for (const { path } of fitting.slice(0, TRIED_FILES)) {
    // One that is too large, or another kind of file than its name says, is none to show.
    const limited = { ...viewer, maxBytes: Math.min(viewer.maxBytes, MAX_FILE_BYTES) };
    const file = await readViewerFile(vault, path, limited, signal).catch(() => null);
    if (!file) continue;
    const initialState = { kind: "file-viewer", viewerId: viewId, ...file, initialState: null, selection: "explicit" };
    return { viewId, label: `For files: ${title}, here with “${path}”`, initialState } as PreviewTarget;
  }
  return { viewId, label: `For files: ${title}`, initialState: undefined };
}
