/*
 * Checks that localizeRecipeImage stores a picture of ordinary size and keeps the web address of
 * one with too many pixels.
 */
import { expect, it, vi } from "vitest";
import type { PictureVault } from "../../note-actions/image-asset-upload";
import type { RecipeDraft } from "../../vault/meals/contracts/recipe-draft";
import { localizeRecipeImage } from "./recipe-images";

it.each([
  [1000, "assets/soup.jpg"],
  [60_000, "https://a.test/soup.png"],
])("keeps the picture of a page in the vault unless it would fill the memory: %i points wide", async (side, image) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Just the start of a PNG: its signature, then width and height as big-endian numbers at bytes
  // 16 and 20. A side of 60,000 claims 3.6 billion pixels in 24 bytes.
  const bytes = new Uint8Array(24);
  bytes.set([0x89, 0x50, 0x4e, 0x47]);
  for (const at of [16, 20]) new DataView(bytes.buffer).setUint32(at, side);
  const draft = { title: "Soup", image: "https://a.test/soup.png" } as RecipeDraft;
  const localized = await localizeRecipeImage(draft, {
    data: {} as PictureVault,
    canFetch: () => true,
    fetchImage: async () => ({ bytes, contentType: "image/png" }),
    // Replaced because there is no real picture here to decode.
    downscale: async (file) => ({ file }),
    save: async () => "assets/soup.jpg",
    tell: () => {},
  });
  expect(localized.image).toBe(image);
});
