import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { fileNameOf } from "../../shared/fs/paths";
import type { ItemCardLook } from "../records/item-card/item-card";
import { canvasTargetKey, type ItemTarget } from "../records/item-card/targets";
import { checkAssetAdmission } from "../vault/fs/admission";
import type { NoteMeta } from "../vault/index/records";
import type { ItemCardData, ItemCardDataApi } from "./contracts";
import { renderDrawingCardSvg } from "./drawing-svg";

export const LOADING_CARD: ItemCardData = Object.freeze({
  loading: true,
  missing: false,
  meta: null,
  deletedTitle: null,
  note: null,
  assetUrl: null,
  pdfUrl: null,
  drawingSvg: null,
  ink: false,
});
const LOADED: ItemCardData = Object.freeze({ ...LOADING_CARD, loading: false });

const IMAGE = /\.(?:png|jpe?g|gif|webp|svg|bmp|avif)$/i;
const PDF = /\.pdf$/i;

/** What kind of file a card stands for, in a word. */
export function fileKindLabel(path: string): "PDF" | "Image" | "File" {
  return PDF.test(path) ? "PDF" : IMAGE.test(path) ? "Image" : "File";
}

export interface ItemCardRequest extends Pick<ItemCardLook, "displayMode" | "previewParagraphs"> {
  readonly target: ItemTarget | null;
}

export interface ItemCardLoading {
  readonly signal: AbortSignal;
  /** Takes over an address that has to be revoked when the card shows something else. */
  readonly onObjectUrl: (url: string) => void;
}

/** Loads what a card shows. Never rejects: what can't be loaded is missing. */
export async function loadItemCardData(
  { target, displayMode, previewParagraphs }: ItemCardRequest,
  api: ItemCardDataApi,
  loading: ItemCardLoading,
): Promise<ItemCardData> {
  const { signal } = loading;
  let meta: NoteMeta | null = null;
  try {
    const isPreview = displayMode === "preview";
    if (target?.kind === "asset") {
      const file = await statAsset(target.path, api, signal);
      return isPreview && !file.missing ? await loadAssetCardData(target, api, loading) : file;
    }
    if (target?.kind !== "meta") return { ...LOADED, missing: true };
    const { id } = target;
    meta = api.getMetaById?.(id) ?? (await api.ensureMetaById?.(id, { signal })) ?? null;
    if (!meta) return { ...LOADED, missing: true, deletedTitle: (await api.titleOfDeleted?.(id)) ?? null };
    if (isPreview && meta.type === "ink") return { ...LOADED, meta, ink: true };
    if (isPreview && meta.type === "drawing") {
      return { ...LOADED, meta, drawingSvg: await renderDrawingCardSvg(id, meta.title, api, signal) };
    }
    if (!isPreview && previewParagraphs === 0) return { ...LOADED, meta };
    const note = (await api.get?.(id, { signal })) ?? null;
    return { ...LOADED, meta, note, missing: note === null };
  } catch {
    // A locked note still has its name.
    return { ...LOADED, meta, missing: true };
  }
}

/** Loads a file's card with its picture or its pages. Rejects when they can't be had. */
export async function loadAssetCardData(
  { path }: Extract<ItemTarget, { kind: "asset" }>,
  api: ItemCardDataApi,
  { signal, onObjectUrl }: ItemCardLoading,
): Promise<ItemCardData> {
  if (IMAGE.test(path)) {
    const assetUrl = (await api.getAssetUrl?.(path, { signal })) ?? null;
    return signal.aborted ? LOADED : { ...LOADED, assetUrl, missing: assetUrl === null };
  }
  if (!PDF.test(path)) return LOADED;
  const bytes = await api.readFileBytes?.(path, { signal });
  if (signal.aborted) return LOADED;
  if (!bytes) throw new Error("Attachment is unavailable");
  if (api.vault?.workspaceContext.kind === "shared-workspace" && !checkAssetAdmission(path, bytes).ok) {
    throw new Error("Shared PDF attachment is unavailable");
  }
  const pdfUrl = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: "application/pdf" }));
  onObjectUrl(pdfUrl);
  return { ...LOADED, pdfUrl };
}

async function statAsset(path: string, api: ItemCardDataApi, signal: AbortSignal): Promise<ItemCardData> {
  const isThere = !api.statFile || Boolean(await api.statFile(path, { signal }));
  return isThere ? LOADED : { ...LOADED, missing: true, deletedTitle: fileNameOf(path) };
}

/** The revision of a target. The card draws again when it changes. */
export function useItemCardRevision(api: ItemCardDataApi, target: ItemTarget | null): number {
  const key = canvasTargetKey(target);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the target, which is a new object each time
  const subscribe = useMemo(
    () => (listener: () => void) => api.subscribe?.(target, listener) ?? (() => {}),
    [api, key],
  );
  return useSyncExternalStore(subscribe, () => api.getRevision?.(target) ?? 0);
}

/** What a card shows now. It loads anew with each revision of its target, and nothing while it is out of view. */
export function useItemCardData(request: ItemCardRequest, api: ItemCardDataApi, isVisible: boolean): ItemCardData {
  const { target, displayMode, previewParagraphs } = request;
  const revision = useItemCardRevision(api, target);
  const wanted = `${displayMode} ${previewParagraphs} ${canvasTargetKey(target)}`;
  const [shown, setShown] = useState({ wanted, data: LOADING_CARD });
  // biome-ignore lint/correctness/useExhaustiveDependencies: "wanted" stands for the request, and another revision for another content
  useEffect(() => {
    if (!isVisible) {
      setShown({ wanted, data: LOADING_CARD });
      return;
    }
    // A note that is typed into elsewhere stays on its card until the new text has come.
    setShown((before) => (before.wanted === wanted && before.data.meta ? before : { wanted, data: LOADING_CARD }));
    const loading = new AbortController();
    const urls: string[] = [];
    const revoke = () => {
      for (const url of urls.splice(0)) URL.revokeObjectURL(url);
    };
    const onObjectUrl = (url: string) => {
      urls.push(url);
      if (loading.signal.aborted) revoke();
    };
    void loadItemCardData(request, api, { signal: loading.signal, onObjectUrl }).then((data) => {
      if (!loading.signal.aborted) setShown({ wanted, data });
    });
    return () => {
      loading.abort();
      revoke();
    };
  }, [api, wanted, isVisible, revision]);
  return shown.wanted === wanted ? shown.data : LOADING_CARD;
}
