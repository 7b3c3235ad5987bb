/*
 * Checks that the byte limit holds both for the size a file states and for the bytes that really
 * arrive, and that an abort ends the reading.
 */
import { expect, it } from "vitest";
import { readFileWithinLimit } from "./read-file";

it("reads a file up to the limit, and never more than that", async () => {
  const file = new File(["12345"], "a.csv");
  expect(await readFileWithinLimit(file, { maxBytes: 5 })).toEqual(new TextEncoder().encode("12345"));
  const tooLarge = { code: "source-size-limit" };
  await expect(readFileWithinLimit(file, { maxBytes: 4 })).rejects.toMatchObject(tooLarge);
  // It grows while it is read.
  const growing = { size: 1, stream: () => file.stream() } as unknown as File;
  // The stated size of 1 passes the first check, and only counting the 5 streamed bytes exceeds 4.
  await expect(readFileWithinLimit(growing, { maxBytes: 4 })).rejects.toMatchObject(tooLarge);
});

it("ends when it is called off", async () => {
  const work = new AbortController();
  // The first progress call, with nothing loaded, already aborts.
  const onProgress = () => work.abort();
  const reading = readFileWithinLimit(new File(["1"], "a.csv"), { maxBytes: 5, signal: work.signal, onProgress });
  await expect(reading).rejects.toMatchObject({ name: "AbortError" });
});
