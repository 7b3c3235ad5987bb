import { initQuickOpen } from "../../../ui/shell/quick-open/quick-open";
import { type QuickOpenVault, VaultEntries } from "../../../ui/shell/quick-open/vault-entries";

const WORDS = "Plan Garden Über Recipe Meeting River Notes on the House in Spring Project Été Review Light".split(" ");

/** Titles of one to six words, the same for the same number. */
function titleOf(index: number): string {
  const words = Array.from({ length: 1 + (index % 6) }, (_, at) => WORDS[(index * 7 + at * at * 5) % WORDS.length]);
  return `${words.join(" ")} ${index}`;
}

const nextFrame = () => new Promise<unknown>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

/** Opens Quick Open over so many notes and types into it. Gives the longest time from a key to its paint. */
async function measureKeys(notes: number): Promise<{ opening: number; key: number }> {
  document.body.replaceChildren();
  const list = Array.from({ length: notes }, (_, index) => {
    const title = titleOf(index);
    return {
      id: `n${index}`,
      title,
      type: "note",
      subdir: `Folder ${index % 50}`,
      filename: `${title}.md`,
      lastModified: 1,
    };
  });
  const vault: QuickOpenVault = { listFiles: () => list, onVaultChange: () => () => {} };
  // Nothing was prepared in idle moments: the worst case is somebody who is faster than those.
  const entries = new VaultEntries(
    vault,
    undefined,
    () => {},
    () => () => {},
  );
  const quickOpen = initQuickOpen({
    vaultEntries: () => entries,
    commands: () => [],
    recentEntries: () => [],
    openSearch() {},
    canOpenSearch: () => true,
    run() {},
    isToggleKey: () => false,
  });
  const timed = async (work: () => void) => {
    await nextFrame();
    const start = performance.now();
    work();
    await nextFrame();
    return performance.now() - start;
  };
  const opening = await timed(quickOpen.open);
  const input = document.querySelector<HTMLInputElement>("#quick-open-input")!;
  let key = 0;
  for (const text of ["g", "ga", "gar", "gard", "garden", "garden 1", "", "e"]) {
    const time = await timed(() => {
      input.value = text;
      input.dispatchEvent(new Event("input"));
    });
    key = Math.max(key, time);
  }
  quickOpen.close();
  return { opening, key };
}

Object.assign(globalThis, { measureKeys });
