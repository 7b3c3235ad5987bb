// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { OwnerShares } from "../sync/share/owner-shares";
import { offerMissingFiles } from "./missing-files";

/** A vault with three shared folders. In one of them others miss a picture, and of another one nobody here knows it. */
function openVault() {
  // The path serves as key, source path and name alike, which lets findMissingFiles below tell the
  // shares apart by name.
  const root = (sourcePath: string) => ({ [sourcePath]: { sourcePath, name: sourcePath, route: "shared" } });
  const share = (name: string) => ({ name, roots: root(name), people: {} });
  let document = new TextEncoder().encode(
    JSON.stringify({ spaces: { a: share("Team"), b: share("Home"), c: share("Work") } }),
  );
  // Filled by onVaultFileChange. The function that it returns takes the listener out again.
  const listeners = new Set<() => void>();
  return {
    onVaultFileChange(_: string, listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    bringShownFiles: vi.fn(async () => {}),
    // Team has a file to offer and settles with an answer. Home has nothing missing and settles by
    // itself. Work has no file to offer but may have more, so it is never settled in these tests.
    findMissingFiles: async (folder: string) => ({
      files: folder === "Team" ? ["assets/pic.png"] : [],
      mayBeMore: folder === "Work",
    }),
    async reviseDocument<T>(_: string, revise: (bytes: Uint8Array) => Promise<{ bytes: Uint8Array | null; value: T }>) {
      // Null bytes mean no change: the document stays and no listener hears of it. Otherwise the
      // new document is in place before the listeners run, so one that reads it finds the new
      // entry.
      const { bytes, value } = await revise(document);
      document = (bytes as typeof document | null) ?? document;
      if (bytes) for (const listener of listeners) listener();
      return value;
    },
    // Gives the ids in the order of the document, hence "a" before "b" in the expected lists.
    settled: () => {
      const { spaces } = JSON.parse(new TextDecoder().decode(document));
      return Object.keys(spaces).filter((id) => spaces[id].hasShownFiles);
    },
  };
}

/**
 * The last match counts, since toasts of earlier cases may still be in the page.
 */
const button = (name: string) => [...document.querySelectorAll("button")].findLast((each) => each.textContent === name);

// "Share" brings the files and settles the share, "Leave out" only settles it, and "Not now"
// leaves it open for the next start.
it.each([
  ["Share", 1, ["a", "b"]],
  ["Leave out", 0, ["a", "b"]],
  ["Not now", 0, ["b"]],
])("asks the owner once about pictures that others miss: %s", async (answer, times, settled) => {
  const vault = openVault();
  offerMissingFiles({ kind: "online" }, vault as never);
  await vi.waitFor(() => expect(vault.settled()).toEqual(["b"]));
  button("Show")!.click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("assets/pic.png"));
  // The click is repeated until the path is gone from the page. The button may already be missing
  // on a later try, hence the optional call.
  await vi.waitFor(() => {
    button(answer)?.click();
    expect(document.body.textContent).not.toContain("assets/pic.png");
  });
  await vi.waitFor(() => expect(vault.settled()).toEqual(settled));
  expect(vault.bringShownFiles).toHaveBeenCalledTimes(times);
});

it("takes the offer back once the owner has answered it on another computer", async () => {
  const vault = openVault();
  const isOffered = () => document.body.textContent!.includes("Notes in “Team” show 1 file");
  offerMissingFiles({ kind: "online" }, vault as never);
  await vi.waitFor(() => expect(isOffered()).toBe(true));
  // This goes past the toast: the change reaches the offer only through the vault's listeners, as
  // an answer from elsewhere would.
  await new OwnerShares(vault as never).updateShare("a", (entry) => entry && { ...entry, hasShownFiles: true });
  await vi.waitFor(() => expect(isOffered()).toBe(false));
});
