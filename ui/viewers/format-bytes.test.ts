/*
 * Checks the steps at 1024 and 1024², halves rounded up (1.25 to 1.3) and MiB beyond 1024.
 */
import { expect, it } from "vitest";
import { formatBytes } from "./format-bytes";

it.each([
  [0, "0 B"],
  [1023, "1023 B"],
  [1024, "1.0 KiB"],
  [1280, "1.3 KiB"],
  [1_048_575, "1024.0 KiB"],
  [1_048_576, "1.0 MiB"],
  [10_000_000, "9.5 MiB"],
  [10 * 1024 ** 3, "10240.0 MiB"],
])("writes %i bytes as %j", (count, text) => {
  expect(formatBytes(count)).toBe(text);
});
