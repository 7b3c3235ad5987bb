/*
 * Builds the smallest beginnings of picture files by hand and checks the number of points read
 * from them. Each format stores its sides in its own place, byte order and form, yet all the
 * samples come to 256 by 3.
 */
import { expect, it } from "vitest";
import { picturePoints } from "./picture-points";

/** Signs, and numbers of one byte. */
const bytes = (...parts: (string | number)[]) =>
  Uint8Array.from(parts.flatMap((part) => (typeof part === "string" ? [...Buffer.from(part, "latin1")] : part)));
const nothing = (length: number) => "\0".repeat(length);

// Some sides are stored changed: the extended WebP holds 255 and 2, one less than each side, and
// the BMP a height of -3, whose sign is dropped.
it.each([
  ["PNG", bytes("\x89PNG\r\n\x1a\n", nothing(4), "IHDR", 0, 0, 1, 0, 0, 0, 0, 3)],
  ["JPEG", bytes("\xff\xd8\xff\xe0", 0, 4, "JF", "\xff\xff\xc2", 0, 9, 8, 0, 3, 1, 0)],
  ["JPEG with more between its parts", bytes("\xff\xd8\xff\x01??\xff\xd0\xff\0\xff\xc0", 0, 9, 8, 0, 3, 1, 0)],
  ["GIF", bytes("GIF89a", 0, 1, 3, 0, 0x80, 0, 0, nothing(6), 0x21, 0xf9, 1, 9, 0, 0x2c, 0, 0, 0, 0, 2, 0, 2, 0)],
  ["GIF, by its first frame", bytes("GIF89a", 1, 0, 1, 0, 0, 0, 0, 0x2c, 0, 0, 1, 0, 0, 1, 2, 0)],
  ["WebP", bytes("RIFF", nothing(4), "WEBPVP8 ", nothing(10), 0, 1, 3, 0)],
  ["WebP without loss", bytes("RIFF", nothing(4), "WEBPVP8L", nothing(4), 0x2f, 0xff, 0x80, 0, 0)],
  ["WebP with more in it", bytes("RIFF", nothing(4), "WEBPVP8X", nothing(8), 0xff, 0, 0, 2, 0, 0)],
  ["BMP", bytes("BM", nothing(16), 0, 1, 0, 0, 0xfd, 0xff, 0xff, 0xff)],
  ["AVIF", bytes(nothing(4), "ftypavif", nothing(9), "ispe", nothing(4), 0, 0, 1, 0, 0, 0, 0, 3, nothing(9))],
])("reads the size of a picture from its first bytes: %s", (_, picture) => {
  expect(picturePoints(picture)).toBe(256 * 3);
});

it("finds no size in what is cut off or no picture", () => {
  // Reading past the end throws a `RangeError`, which becomes 0; the plain text matches no format.
  expect(
    [bytes("\x89PNG"), bytes("\xff\xd8\xff\xe0", 0, 9), bytes("text, and more of it"), bytes()].map(picturePoints),
  ).toEqual([0, 0, 0, 0]);
});
