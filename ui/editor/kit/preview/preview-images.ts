/*
 * Fills the picture holders that a rendered note already contains. Each holder names a file, which
 * is looked up for an address, and its img element then shows that address or the holder says that
 * nothing was found. Lookups run side by side and may end after the rendering is gone, so their
 * results are checked before use. A picture that was found is looked up again whenever the vault
 * reports a change, until it leaves the document.
 */
import { type ChangingVault, whenVaultChanges } from "../../live-preview/vault-changes";
import type { LinkData } from "./ports";

export type ResolveAssetPath = (
  name: string,
  context: { readonly sourceNoteId: string; readonly signal?: AbortSignal },
) => string | null | undefined | Promise<string | null | undefined>;

export interface PreviewImageOptions {
  readonly data: Pick<LinkData, "resolveAssetPath" | "getAssetUrl"> | null;
  readonly sourceNoteId: string;
  readonly resolveAssetPath?: ResolveAssetPath;
  readonly signal?: AbortSignal;
  /** Whether the rendering that holds the pictures still shows. */
  readonly isCurrent: () => boolean;
}

/** Gives the pictures of a rendered note their files, and follows those that another program replaces. */
export async function resolvePreviewImages(element: HTMLElement, options: PreviewImageOptions): Promise<void> {
  const holders = [...element.querySelectorAll<HTMLElement>(".md-image-embed[data-filename]")];
  await Promise.all(
    holders
      .filter(({ dataset }) => dataset.markdownPreviewImageLoading !== "true")
      .map(async (holder) => {
        // Marked before the first wait, so that a second call on the same element passes over
        // holders already being looked up.
        holder.dataset.markdownPreviewImageLoading = "true";
        const name = holder.dataset.filename ?? "";
        const isBeside = holder.dataset.besideNote === "true";
        // A lookup that fails counts as a missing picture, so one bad holder can't reject the
        // whole call.
        const find = () => findAddress(name, isBeside, options).catch(() => null);
        const address = await find();
        if (!options.isCurrent() || !element.contains(holder)) return;
        const image = holder.querySelector("img");
        if (address && image) {
          image.src = address;
          follow(image, options, find);
        } else {
          holder.classList.add("md-image-missing");
          holder.textContent = `Image not found: ${name}`;
        }
      }),
  );
}

function follow(image: HTMLImageElement, { data }: PreviewImageOptions, find: () => Promise<string | null>): void {
  if (!data || !tellsOfChanges(data)) return;
  const stop = whenVaultChanges(data, async () => {
    // The subscription ends itself at the first change after the picture has left the document.
    if (!image.isConnected) return stop();
    const address = await find();
    // The old picture stays when the new lookup finds nothing.
    if (address && image.src !== address) image.src = address;
  });
}

function tellsOfChanges(data: object): data is ChangingVault {
  return "onVaultChange" in data;
}

async function findAddress(name: string, isBesideNote: boolean, options: PreviewImageOptions): Promise<string | null> {
  const { data, sourceNoteId, resolveAssetPath, signal } = options;
  const within = signal ? { signal } : {};
  let path: string | null | undefined = name;
  // The caller's own resolver goes first. When it finds nothing the result is null, without asking
  // the vault's resolver or trying the bare name.
  if (resolveAssetPath) path = await resolveAssetPath(name, { sourceNoteId, ...within });
  else if (data?.resolveAssetPath)
    path = await data.resolveAssetPath(name, isBesideNote ? { sourceNoteId } : { standsIn: sourceNoteId });
  return path ? ((await data?.getAssetUrl?.(path, within)) ?? null) : null;
}
