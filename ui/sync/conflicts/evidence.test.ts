/*
 * Checks which versions evidenceForReport leaves out when they don't fit together, and that the
 * room it hands out stays below the inline content limit.
 */
import { expect, it } from "vitest";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { MAX_REPORTED_BYTES } from "../../records/sync/constants";
import { evidenceForReport } from "./evidence";

it("leaves out of a report what would keep it from reaching the other devices", () => {
  const side = (length: number) => ({ availability: "available", bytes: new Uint8Array(length) }) as const;
  const most = MAX_REPORTED_BYTES;
  const versions = { local: side(most - 10), incoming: side(20), ancestor: side(10) };
  // Local leaves 10 bytes of room: incoming needs 20 and is dropped, while ancestor needs 10 and
  // just fits.
  expect(evidenceForReport(versions)).toEqual({
    ...versions,
    incoming: { availability: "unavailable", reason: "item-limit-exceeded", byteLength: 20 },
  });
  // As base64 in the report, packed again, and as base64 in the frame.
  expect(1.05 * (4 / 3) * most).toBeLessThan(ACCOUNT_LIMITS.maxInlineContentLength);
});
