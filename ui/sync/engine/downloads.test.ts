/*
 * Settles the downloads of one revision by hand, to show when `Downloads` shares a promise and
 * when it asks for the content anew.
 */
import { expect, it, vi } from "vitest";
import { Downloads } from "./downloads";

it("goes on with a video while the line is another one, and begins anew only after a failure", async () => {
  const downloads = new Downloads();
  const video = new Uint8Array(3);
  const ends: ((isWhole: boolean) => void)[] = [];
  const download = vi.fn(
    () => new Promise<Uint8Array>((resolve, reject) => ends.push((isWhole) => (isWhole ? resolve(video) : reject()))),
  );
  const fetch = () => downloads.fetch("r", () => true, download);
  const first = fetch();
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  // The first has begun by now, so this one joins its promise, and fails with it.
  const second = fetch();
  ends[0]!(false);
  expect(await Promise.allSettled([first, second])).toMatchObject([{ status: "rejected" }, { status: "rejected" }]);

  const third = fetch();
  await vi.waitFor(() => expect(ends).toHaveLength(2));
  ends[1]!(true);
  expect(await Promise.all([third, fetch()])).toEqual([video, video]);
  expect(download).toHaveBeenCalledTimes(2);
  // Content that has arrived stays in the map until it is let go of: only then does the same
  // revision lead to a third download.
  downloads.retain(() => false);
  void fetch();
  await vi.waitFor(() => expect(download).toHaveBeenCalledTimes(3));
});
