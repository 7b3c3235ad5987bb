import { buildElement } from "../../../shell/kit/build-element";
import { whenVaultChanges } from "../../live-preview/vault-changes";
import { openEditorData } from "../open-vault-data";
import "./images.css";

export interface VaultImageOptions {
  /** The name of a file as a note gives it, or an address. */
  readonly source: string;
  readonly alt: string;
  readonly width?: number | null;
  readonly height?: number | null;
}

/** The addresses under which pictures were last shown, by the name in the note. */
const addresses = new Map<string, string>();
/** How large pictures are, so that the text doesn't jump when one comes into view again. */
const sizes = new Map<string, { readonly width: number; readonly height: number }>();

export function isOutsideImage(source: string): boolean {
  return /^(?:https?|data|blob):/i.test(source);
}

/** A picture that finds its file by itself, and says so when there is none. */
export function createVaultImage({ source, alt, width, height }: VaultImageOptions): HTMLElement {
  const image = buildElement("img", { class: "cm-image-embed-img", alt, draggable: "false" });
  const holder = buildElement("span", { class: "cm-image-embed" }, image);
  let hasRetried = false;

  const showMissing = () => {
    if (holder.classList.contains("cm-image-embed-missing")) return;
    holder.classList.add("cm-image-embed-missing");
    const note = buildElement("span", { class: "cm-image-embed-note", text: `Image not found: ${alt || source}` });
    holder.append(note);
    if (isOutsideImage(source)) return;
    // The file may still come, by sync or from another program.
    const stopWaiting = whenVaultChanges(async () => {
      const address = holder.isConnected ? await findAddress(source).catch(() => null) : null;
      if (holder.isConnected && !address) return;
      stopWaiting();
      note.remove();
      holder.classList.remove("cm-image-embed-missing");
      if (address) image.src = address;
    });
  };
  const load = async () => {
    try {
      const address = await findAddress(source);
      if (address) image.src = address;
      else showMissing();
    } catch {
      showMissing();
    }
  };

  setImageSize(image, source, width, height);
  image.addEventListener("load", () => {
    sizes.set(source, { width: image.naturalWidth, height: image.naturalHeight });
  });
  image.addEventListener("error", () => {
    if (hasRetried) return;
    hasRetried = true;
    // The address may be one of a file that has changed since.
    addresses.delete(source);
    if (isOutsideImage(source)) showMissing();
    else void load();
  });

  const known = isOutsideImage(source) ? source : addresses.get(source);
  if (known) image.src = known;
  else void load();
  return holder;
}

async function findAddress(source: string): Promise<string | null> {
  const data = openEditorData();
  // Markdown writes the blanks of a path as "%20", and a file may really be called that.
  const names = /%[\da-f]{2}/i.test(source) ? [source, decodePath(source)] : [source];
  for (const name of names) {
    const address = await data?.getAssetUrl?.(name);
    if (!address) continue;
    addresses.set(source, address);
    return address;
  }
  return null;
}

function decodePath(source: string): string {
  try {
    return decodeURIComponent(source);
  } catch {
    return source;
  }
}

export function setImageSize(image: HTMLImageElement, source: string, width?: number | null, height?: number | null) {
  const natural = sizes.get(source);
  if (natural) {
    image.width = natural.width;
    image.height = natural.height;
  }
  image.style.width = width ? `${width}px` : "";
  // A height alone would distort the picture where the page is narrower.
  image.style.aspectRatio = width && height ? `${width} / ${height}` : "";
}
