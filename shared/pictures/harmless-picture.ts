import { fromBase64, toBase64 } from "../base64";
import { drawElsewhere } from "./draw-elsewhere";
import { MAX_POINTS, picturePoints } from "./picture-points";
import { TOO_COMPLEX_PICTURE } from "./too-complex";

const SVG = "image/svg+xml";
/** In elements. The window draws so many without a pause that anybody would notice. */
const MAX_WEIGHT = 2000;

/**
 * A picture as the window can show it, whoever made it. A few lines of SVG can keep a browser drawing for years, and a
 * small file can unfold to gigabytes: what isn't surely simple is drawn elsewhere.
 */
export async function harmlessPicture(bytes: Uint8Array, type: string): Promise<Blob> {
  const isHarmless = type === SVG ? (await weightOf(bytes)) <= MAX_WEIGHT : picturePoints(bytes) <= MAX_POINTS;
  if (isHarmless) return new Blob([bytes as Uint8Array<ArrayBuffer>], { type });
  return (await drawElsewhere(bytes, type)) ?? new Blob([TOO_COMPLEX_PICTURE], { type: SVG });
}

/** It brings a reader of XML, for which no start has to wait. */
async function weightOf(bytes: Uint8Array): Promise<number> {
  const { svgWeight } = await import("./svg-weight");
  return svgWeight(bytes);
}

const POINTS_IN_ADDRESS = /^data:image\/(?:png|jpe?g|gif|webp|bmp|avif);base64,/i;
/** In characters. Most pictures tell their size in so many. */
const BEGINNING = 100_000;

/** Whether an address holds a picture that has to be looked at before it is shown. */
export function isUncheckedPicture(address: string): boolean {
  if (!/^data:/i.test(address)) return false;
  const start = POINTS_IN_ADDRESS.exec(address)?.[0].length;
  if (start === undefined) return true;
  try {
    const points = picturePoints(fromBase64(address.slice(start, start + BEGINNING)));
    return points > MAX_POINTS || (points === 0 && address.length > start + BEGINNING);
  } catch {
    return true;
  }
}

const MAX_KNOWN = 20;
/** Those of which a note shows many. Some take seconds. */
const known = new Map<string, Promise<string | null>>();

/** The address by which the window can show the same. Null for what is no picture. */
export function harmlessAddress(address: string): Promise<string | null> {
  if (!isUncheckedPicture(address)) return Promise.resolve(address);
  let shown = known.get(address);
  if (!shown) {
    shown = checkAddress(address).catch(() => null);
    known.set(address, shown);
    if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!);
  }
  return shown;
}

async function checkAddress(address: string): Promise<string> {
  const written = await (await fetch(address)).blob();
  const bytes = new Uint8Array(await written.arrayBuffer());
  const picture = await harmlessPicture(bytes, written.type.split(";")[0]!);
  return `data:${picture.type};base64,${toBase64(new Uint8Array(await picture.arrayBuffer()))}`;
}
