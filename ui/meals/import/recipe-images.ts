/*
 * Shrinks pictures to JPEGs and stores them in the vault for recipes. A photo from the person goes
 * through downscaleImageFile, which decodes, fits, encodes and converts to base64. A picture from
 * a web page goes through localizeRecipeImage, which fetches it, checks its dimensions, shrinks it
 * the same way and saves it. The first reports failures by throwing, while the second tells the
 * person and gives the draft back unchanged.
 */
import { MAX_POINTS, picturePoints } from "../../../shared/pictures/picture-points";
import { showToast } from "../../kit/toast";
import { type PictureVault, uploadImageAsset } from "../../note-actions/image-asset-upload";
import type { RecipeDraft } from "../../vault/meals/contracts/recipe-draft";
import { fetchNativeImage, nativeFetchCapabilities } from "./native-fetch";

/**
 * The longer side in pixels.
 */
const MAX_EDGE = 1600;
const QUALITY = 0.85;

/** A picture as a JPEG of moderate size. */
export interface DownscaledImage {
  readonly mediaType: string;
  /** In base64. */
  readonly data: string;
  readonly width: number;
  readonly height: number;
  /**
   * Worked out from the length of the base64, so it may be up to two more than the size of the
   * blob.
   */
  readonly bytes: number;
  readonly file: Blob;
}

interface DecodedImage {
  readonly width: number;
  readonly height: number;
  close?(): void;
}

/**
 * Decoding and encoding are passed in, so the steps between them work without a browser's canvas.
 * The type parameter makes sure that encode accepts what decode gives.
 */
export interface DownscaleOptions<Decoded extends DecodedImage> {
  readonly maxEdge?: number;
  readonly quality?: number;
  readonly decode: (file: Blob) => Promise<Decoded>;
  readonly encode: (image: Decoded, size: ImageSize, quality: number) => Promise<Blob>;
}

export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** Makes a photo small enough to be kept and sent. What fails says why. */
export async function downscaleImageFile(file: Blob | null | undefined): Promise<DownscaledImage> {
  return downscaleWith(file, { decode: (given) => createImageBitmap(given), encode: encodeJpeg });
}

export async function downscaleWith<Decoded extends DecodedImage>(
  file: Blob | null | undefined,
  { maxEdge = MAX_EDGE, quality = QUALITY, decode, encode }: DownscaleOptions<Decoded>,
): Promise<DownscaledImage> {
  if (!file) throw new Error("Choose an image first.");
  // An empty type is let through: browsers give one for files they don't recognise, and decoding
  // then settles the matter.
  if (file.type !== "" && !file.type.startsWith("image/")) throw new Error("That file is not an image.");
  const image = await decode(file).catch(() => {
    throw new Error("The image could not be decoded. HEIC photos need converting to JPEG first.");
  });
  try {
    const size = fittedSize(image, maxEdge);
    const encoded = await encode(image, size, quality);
    const data = await toBase64(encoded);
    // The type is read from the blob, because a canvas gives a PNG when it can't encode the type
    // it was asked for.
    return { mediaType: encoded.type, data, ...size, bytes: Math.ceil(data.length * 0.75), file: encoded };
  } finally {
    // Frees the bitmap's memory at once, also when encoding has failed.
    image.close?.();
  }
}

function fittedSize({ width, height }: ImageSize, maxEdge: number): ImageSize {
  // Never above 1, so small pictures aren't enlarged. With an edge of 1600, 4000 × 3000 has a
  // scale of 0.4 and becomes 1600 × 1200.
  const scale = Math.min(1, maxEdge / Math.max(width, height, 1));
  // Keeps a very narrow picture from vanishing: 10000 × 2 would round to a height of 0, and an
  // empty canvas can't be encoded.
  const scaled = (length: number) => Math.max(1, Math.round(length * scale));
  return { width: scaled(width), height: scaled(height) };
}

async function encodeJpeg(image: ImageBitmap, { width, height }: ImageSize, quality: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const drawing = canvas.getContext("2d");
  if (!drawing) throw new Error("Canvas is unavailable.");
  // A JPEG has no transparency: without a ground it would turn black.
  drawing.fillStyle = "white";
  // Has to come before the picture is drawn, or it would cover it.
  drawing.fillRect(0, 0, width, height);
  drawing.drawImage(image, 0, 0, width, height);
  return canvas.convertToBlob({ type: "image/jpeg", quality });
}

async function toBase64(file: Blob): Promise<string> {
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
  // A data URL has its header before the first comma: "data:image/jpeg;base64,AAAA" gives "AAAA".
  return address.slice(address.indexOf(",") + 1);
}

/**
 * Limits the title's part only. With the prefix and an id of eight characters, a name has at most
 * 64.
 */
const MAX_SLUG = 48;

/** "recipe-pancakes-1a2b3c4d", without an extension. */
export function recipeImageName(title: string, id: string = crypto.randomUUID().slice(0, 8)): string {
  // Each run of other characters becomes one hyphen, so "Mac & Cheese!" gives "mac-cheese".
  const slug = (title || "recipe")
    .normalize("NFKD")
    .replace(/[^a-z0-9]+/gi, "-")
    .replace(/^-+|(?<!-)-+$/g, "")
    .toLowerCase()
    .slice(0, MAX_SLUG);
  // A title without a single Latin letter or digit leaves nothing, and the name becomes
  // "recipe-recipe-" and the id.
  return `recipe-${slug || "recipe"}-${id}`;
}

/** Stores a picture in the vault and gives the text by which properties name it. */
export async function saveRecipeImage(data: PictureVault, image: Blob, name: string): Promise<string> {
  const file = new File([image], `${name}.jpg`, { type: image.type });
  const saved = await uploadImageAsset(data, file, { promptForName: false, suggestedName: name });
  // Turned into an error, so callers have one kind of failure to handle.
  if (!saved) throw new Error("Recipe image storage is unavailable.");
  return saved.value;
}

export interface LocalizeImagePorts {
  readonly data: PictureVault;
  readonly canFetch?: () => boolean;
  readonly fetchImage?: typeof fetchNativeImage;
  readonly downscale?: (file: Blob) => Promise<Pick<DownscaledImage, "file">>;
  readonly save?: typeof saveRecipeImage;
  readonly tell?: (message: string) => void;
}

/** Puts the recipe's picture into the vault. Where that fails, the recipe keeps its address on the web. */
export async function localizeRecipeImage(draft: RecipeDraft, ports: LocalizeImagePorts): Promise<RecipeDraft> {
  const { fetchImage = fetchNativeImage, downscale = downscaleImageFile, save = saveRecipeImage } = ports;
  // Asked at the time of the call, since a platform may register its functions after this module
  // has loaded.
  const { canFetch = () => nativeFetchCapabilities().fetchImages } = ports;
  const { tell = (message) => void showToast({ message }) } = ports;
  const address = draft.image?.trim() ?? "";
  // Anything but a web address returns the draft as it is. A picture already in the vault
  // therefore isn't fetched again when an import is tried a second time.
  if (!/^https?:\/\//i.test(address) || !canFetch()) return draft;
  try {
    const { bytes, contentType } = await fetchImage(address);
    // Must come before decoding: a small file can unfold into a bitmap that fills the memory. The
    // dimensions are read from the bytes as they were fetched.
    if (picturePoints(bytes) > MAX_POINTS) throw new Error("The image is too large to be decoded.");
    // The type sent by the server goes along, so an answer such as "text/html" is refused as no
    // image.
    const { file } = await downscale(new Blob([new Uint8Array(bytes)], { type: contentType }));
    return { ...draft, image: await save(ports.data, file, recipeImageName(draft.title)) };
  } catch (error) {
    // Swallowed on purpose: a recipe without a local picture is better than no recipe, so the
    // import goes on.
    console.warn("[recipes] the image could not be saved", error);
    tell("The recipe image could not be saved locally. The original image URL was kept.");
    return draft;
  }
}
