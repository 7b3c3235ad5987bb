import { decodeReadable } from "../../../../shared/decode-readable";
import { harmlessAddress, isUncheckedPicture } from "../../../../shared/pictures/harmless-picture";
import { buildElement } from "../../../kit/build-element";
import type { AssetReferenceOptions } from "../../../vault/data-layer/operations/assets";
import { type ChangingVault, whenVaultChanges } from "../../live-preview/vault-changes";
import type { AssetVault } from "../open-asset";
import "./images.css";

export interface VaultImageOptions {
  readonly vault: (AssetVault & ChangingVault) | null;
  /** The name of a file as a note gives it, or an address. */
  readonly source: string;
  readonly alt: string;
  readonly width?: number | null;
  readonly height?: number | null;
  /** The note with a Markdown image, whose path counts from the note's folder. */
  readonly sourceNoteId?: string;
  /** The note in which any other image stands. */
  readonly standsIn?: string;
}

const LONGEST_NAME = 200;

/** The addresses under which pictures were last shown, by note and the name in it. */
const addresses = new Map<string, string>();
/** How large pictures are, so that the text doesn't jump when one comes into view again. */
const sizes = new Map<string, { readonly width: number; readonly height: number }>();

export function isOutsideImage(source: string): boolean {
  return /^(?:https?|data|blob):/i.test(source);
}

/** A picture that finds its file by itself, follows its changes, and says so when there is none. */
export function createVaultImage(options: VaultImageOptions): HTMLElement {
  const { vault, source, alt, width, height, sourceNoteId = "", standsIn = "" } = options;
  const place: AssetReferenceOptions = { ...(sourceNoteId && { sourceNoteId }), ...(standsIn && { standsIn }) };
  const image = buildElement("img", { class: "cm-image-embed-img", alt: shortName(alt), draggable: "false" });
  const isOutside = isOutsideImage(source);
  // Whoever looks for a file has to know its name. An address may be a whole picture.
  const name = isOutside ? alt || source : decodeReadable(source);
  const note = buildElement("span", { class: "cm-image-embed-note", text: `Image not found: ${shortName(name)}` });
  const holder = buildElement("span", { class: "cm-image-embed" }, image);
  let hasRetried = false;
  /** An address whose file is no picture. */
  let unreadable = "";

  const show = (found: string | null) => {
    const address = found === unreadable ? null : found;
    holder.classList.toggle("cm-image-embed-missing", address === null);
    if (address === null) holder.append(note);
    else note.remove();
    if (address !== null && image.src !== address) image.src = address;
  };
  const load = () => findAddress(vault, source, place).then(show, () => show(null));

  setImageSize(image, source, width, height);
  image.addEventListener("load", () => {
    hasRetried = false;
    const natural = { width: image.naturalWidth, height: image.naturalHeight };
    sizes.set(source, natural);
    Object.assign(image, natural);
  });
  image.addEventListener("error", () => {
    if (isOutside || hasRetried) {
      unreadable = image.src;
      return show(null);
    }
    hasRetried = true;
    // The address may be one of a file that has changed since.
    addresses.delete(addressKey(source, place));
    image.removeAttribute("src");
    void load();
  });

  const known = isOutside && !isUncheckedPicture(source) ? source : addresses.get(addressKey(source, place));
  if (known) show(known);
  else void load();
  if (!isOutside) {
    // The file may come later, by sync, or another program may change it.
    const stopWatching = whenVaultChanges(vault, () => {
      if (holder.isConnected) void load();
      else stopWatching();
    });
  }
  return holder;
}

/** An address may hold the whole picture, and would fill hundreds of pages. */
export function shortName(name: string): string {
  return name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME)}…` : name;
}

async function findAddress(
  vault: AssetVault | null,
  source: string,
  place: AssetReferenceOptions,
): Promise<string | null> {
  const address = isOutsideImage(source) ? await harmlessAddress(source) : await vault?.getAssetUrl?.(source, place);
  if (!address) return null;
  addresses.set(addressKey(source, place), address);
  return address;
}

function addressKey(source: string, { sourceNoteId = "", standsIn = "" }: AssetReferenceOptions): string {
  return `${sourceNoteId}\n${standsIn}\n${source}`;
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
