/*
 * Runs 30 seeded sequences of 60 random steps on a vault in memory, then compares the index with
 * one built from scratch over the same files. A step writes or deletes a file, starts a flush or a
 * preparation without waiting for it, or puts a new index in place of the old one on the same
 * vault. The seed decides each choice, so a failing case can be repeated by its number.
 */
import { expect, it } from "vitest";
import { ReferenceIndex } from "./reference-index";
import { TestVault } from "./test-vault";

const FOLDERS = ["", "a/", "a/b/"];
const NAMES = ["one", "two", "three"];
const LINKS = ["[[one]]", "[[two.png]]", "![](two.png)", "![](../one.png)", "![](/a/two.png)", "[x](a/three.md)"];

/** The same numbers for the same seed. */
function randomOf(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

/** Tells the index of a changed path as the vault does. */
function announce(index: ReferenceIndex, path: string): void {
  // A file that comes or goes can change where links in other notes lead. Those notes keep their
  // text and are only resolved again, while the path itself is read anew.
  for (const source of [...index.index.dependingOnPath(path), ...index.index.dependingOnNote(path)]) {
    index.invalidateResolution(source);
  }
  index.invalidate(path);
}

function everythingIn(index: ReferenceIndex): string[] {
  const references = [...index.index.records()].flatMap(({ source, references }) =>
    references.map(({ raw, count, target, resolution }) =>
      JSON.stringify([source.path, raw, count, target, resolution]),
    ),
  );
  // The two indexes take sources in at different times, so only sorted contents can be compared.
  return references.sort();
}

it.each(Array.from({ length: 30 }, (_, seed) => seed + 1))(
  "knows after any changes what a fresh look at the vault finds (%i)",
  async (seed) => {
    const random = randomOf(seed);
    const pick = <T>(items: readonly T[]) => items[random(items.length)]!;
    const vault = new TestVault();
    let index = new ReferenceIndex(vault);
    const running: Promise<unknown>[] = [];
    // An aborted preparation rejects, which is expected here and mustn't end the run.
    const start = (work: Promise<unknown>) => running.push(work.catch(() => {}));

    for (let step = 0; step < 60; step += 1) {
      const path = `${pick(FOLDERS)}${pick(NAMES)}${pick([".md", ".md", ".png"])}`;
      const action = random(10);
      if (action < 5) {
        vault.write(path, path.endsWith(".md") ? `${pick(LINKS)}\n\n${pick(LINKS)} ${step}` : "");
        announce(index, path);
      } else if (action < 7) {
        vault.files.delete(path);
        announce(index, path);
      } else if (action === 7) {
        start(index.flush());
      } else if (action === 8) {
        const abort = new AbortController();
        start(index.ensurePrepared({ signal: abort.signal }));
        if (random(2) === 0) abort.abort();
      } else {
        // The application ends in the middle of everything. Until it starts again, files change unseen.
        await Promise.all(running);
        const changed = vault.files.has(path) && path.endsWith(".md");
        if (changed) vault.write(path, `${pick(LINKS)} ${step} unseen`);
        index = new ReferenceIndex(vault);
        await index.load();
      }
      // Lets started work advance a little in about a third of the steps, so that later changes
      // fall between its awaits.
      if (random(3) === 0) await Promise.resolve();
    }
    await Promise.all(running);
    await index.ensurePrepared();

    // Shares files and times but not what the first vault stored.
    const fresh = new ReferenceIndex(Object.assign(new TestVault(), { files: vault.files, times: vault.times }));
    await fresh.ensurePrepared();
    expect(everythingIn(index)).toEqual(everythingIn(fresh));
  },
);
