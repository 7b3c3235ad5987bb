/*
 * Checks that both ways of `gunzipWithLimit` keep to the limit.
 */
import { gzipSync } from "fflate";
import { expect, test } from "vitest";
import { gunzipWithLimit } from "./gzip";

test.each([
  ["a short text", 99],
  ["a long one", 99_999],
])("unpacks %s, and no more than may come out", async (_, length) => {
  // Random bytes hardly shrink, so 65,536 stay above 16 KiB packed and take the stream.
  const bytes = crypto.getRandomValues(new Uint8Array(Math.min(length, 65_536)));
  const packed = gzipSync(bytes);
  expect(await gunzipWithLimit(packed, bytes.length)).toEqual(bytes);
  await expect(gunzipWithLimit(packed, bytes.length - 1)).rejects.toThrow(RangeError);
});

test("takes no room for what a few bytes can't hold", async () => {
  const packed = gzipSync(new Uint8Array(9));
  // The size at the end, lowest byte first, now claims 4,278,190,080 bytes.
  packed.set([0, 0, 0, 255], packed.length - 4);
  await expect(gunzipWithLimit(packed)).rejects.toThrow("exceeds limit");
});
