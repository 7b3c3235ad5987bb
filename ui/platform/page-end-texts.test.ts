// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { TextName } from "./device-stores";
import { type PageEndPorts, PageEndTexts } from "./page-end-texts";

const A = "quimbel:last-words:a";
const B = "quimbel:last-words:b";

/** A browser whose files answer late, and whose store keeps all that was ever written to it. */
function openBrowser() {
  const files = new Map<TextName, string>();
  const written: string[] = [];
  const store = new Map<string, string>();
  const locks = new Map<string, Promise<unknown>>();
  // Each call gives another page's view of the same files, store and locks, so two PageEndTexts
  // made from it act as two pages of one browser.
  const ports = (): PageEndPorts => ({
    texts: {
      names: async (prefix = "quimbel") => [...files.keys()].filter((name) => name.startsWith(prefix)),
      read: async (name) => files.get(name) ?? null,
      write: async (name, text) => void (text === null ? files.delete(name) : files.set(name, text)),
    },
    store: {
      get length() {
        return store.size;
      },
      key: (at) => [...store.keys()][at] ?? null,
      getItem: (name) => store.get(name) ?? null,
      setItem: (name, text) => {
        // Never shrinks, so a text that has left the store again can still be found here.
        written.push(text);
        store.set(name, text);
      },
      removeItem: (name) => void store.delete(name),
    },
    locks: {
      query: async () => ({ held: [...locks.keys()].map((name) => ({ name })) }),
      request: async (name: string, ...rest: unknown[]) => {
        const work = rest.at(-1) as () => Promise<unknown>;
        // A held lock fails at once, with the error that a timed-out signal gives, so take()
        // passes over a living page without two seconds of waiting.
        if (locks.has(name)) throw new DOMException("Held", "TimeoutError");
        const done = work();
        // The work that renew() hands over never settles, so a page's lock stays here until
        // endPages() clears it.
        locks.set(name, done);
        await done;
        locks.delete(name);
      },
    } as unknown as PageEndPorts["locks"],
  });
  return { files, written, store, ports, endPages: () => locks.clear() };
}

it("leaves the words of a page that ends for the next one, and nobody can read those that were taken back", async () => {
  const browser = openBrowser();
  const first = new PageEndTexts(browser.ports());
  expect(first.leave(new Map([[A, "too early"]])), "without a key").toBe(false);
  await first.start();
  const keys = () => [...browser.files].filter(([name]) => name.startsWith("quimbel:page-key:"));
  const [key] = keys();
  expect(first.leave(new Map([[A, "Dear diary"]]))).toBe(true);
  expect(browser.written.join()).not.toContain("Dear");
  // The page came back, and has saved them.
  first.leave(new Map());
  // leave() doesn't wait for renew(), which writes the new key before it removes the old one,
  // hence the polling.
  await vi.waitFor(() => expect(keys()).not.toContainEqual(key));
  expect([keys().length, browser.store.size]).toEqual([1, 0]);

  // The null is sealed along with the words, and take() writes it as a removal. That is why B gets
  // an old file next.
  first.leave(
    new Map([
      [A, "Wörter"],
      [B, null],
    ]),
  );
  browser.files.set(B, "old");
  const second = new PageEndTexts(browser.ports());
  await second.take();
  expect(browser.files.has(A), "while the first page is there").toBe(false);
  browser.endPages();
  await second.take();
  // Comparing all files shows that B and the key of the first page are gone, too.
  expect([...browser.files]).toEqual([[A, "Wörter"]]);
  expect(browser.store.size).toBe(0);
});
