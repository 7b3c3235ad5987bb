/*
 * Checks that a notice names each file once per vault, and that this memory lies in the device
 * store and not in the notice. Every round builds a new notice on the same `stored` map, feeds it
 * listings, runs the fake timers and takes out what was told. A changed `vaultKey` leads to
 * another store key.
 */
import { expect, it, vi } from "vitest";
import { createUnreachableFilesNotice } from "./unreachable-files-notice";

it("says once of each file that can't be shown, in each vault", () => {
  vi.useFakeTimers();
  const told: string[] = [];
  const stored = new Map<string, string>();
  const store = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  let vaultKey = "one";
  const start = () =>
    createUnreachableFilesNotice({
      store,
      vaultKey: () => vaultKey,
      showToast: ({ message, detail }) => void told.push(`${message} ${detail?.text}`),
    });
  const hear = (...listings: string[][]) => {
    const notice = start();
    for (const paths of listings) notice(paths);
    vi.runAllTimers();
    return told.splice(0);
  };
  // Two listings before the timer runs end in one toast, because each call restarts the wait.
  expect(hear(["Caf\uFFFD.md"], ["old/R\uFFFD"])).toEqual([
    expect.stringMatching(/^2 files.*Caf\uFFFD\.md\nold\/R\uFFFD$/s),
  ]);
  expect(hear(["Caf\uFFFD.md"])).toEqual([]);
  expect(hear(["Caf\uFFFD.md", "n\uFFFD.txt"])).toEqual([expect.stringContaining("“n\uFFFD.txt”")]);
  vaultKey = "two";
  expect(hear(["Caf\uFFFD.md"])).toHaveLength(1);

  const links = Array.from({ length: 2000 }, (_, index) => `link ${index}`);
  const hearOfLinks = () => {
    start()(links, "link");
    vi.runAllTimers();
    return told.splice(0);
  };
  const [message, ...others] = hearOfLinks();
  expect([message?.split("\n").length, others]).toEqual([21, []]);
  expect(message).toMatch(/^2,000 files.*links.*and 1,980 more$/s);
  // The store holds 1,000 paths by now, the limit at which nothing more is told, so the other
  // 1,000 stay unmentioned too.
  expect(hearOfLinks(), "Not even of those that nobody could remember").toEqual([]);
  vi.useRealTimers();
});
