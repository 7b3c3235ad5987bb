/*
 * Runs random series of up to 60 operations against a simulated world and checks that typed words
 * outlive saves, failures, kills and writes from outside. Typing goes through the oldest open
 * lease, while outside writes to an open note are left running as the next operations begin. Words
 * that may be lost are struck from the expected list on the way. At the end failures are switched
 * off, the world comes to rest, the leases are released, and what is left on that list must be
 * found.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import type { NoteSessionLease } from "./lease";
import { TestWorld } from "./test-world";

/**
 * "type" and "step" fill three of the 17 slots each, so they come up more often. What `at` means
 * depends on the kind: a place, a line, an earlier text or a wait.
 */
const operation = fc.record({
  kind: fc.constantFrom(
    ...(["type", "type", "type", "step", "step", "step", "wait", "open", "close", "fail", "mend"] as const),
    ...(["outside-add", "outside-old", "outside-remove", "outside-emptied", "rewrite", "kill"] as const),
  ),
  at: fc.nat(50),
});

it("keeps every typed word in the file, the session or the history, whatever happens around it", async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(operation, { maxLength: 60 }), async (operations) => {
      const world = new TestWorld("first line\n\nlast line\n");
      world.stepwise = true;
      const leases: NoteSessionLease[] = [];
      const earlier = [world.file!];
      let words: string[] = [];
      let count = 0;
      let reports = 0;
      // Words that stand only in an open session don't count here, so the final check has to
      // follow the release of the leases.
      const isKept = (word: string) => [world.file ?? "", ...world.history].some((text) => text.includes(word));

      for (const { kind, at } of operations) {
        const lease = leases[0];
        if (kind === "type" && lease) {
          // The full stop keeps "typed1." from being found within "typed10.".
          const word = `typed${count++}.`;
          const { body } = lease.getCurrent();
          // Between words: one that is torn apart is no longer there to be found.
          const places = [...body.matchAll(/^|\s|$/g)].map(({ index }) => index);
          // In "ab cd" the places are 0, 2 and 5; an `at` of 4 gives 4 % 3 = 1, so the word goes
          // in at 2. An empty body still has place 0.
          lease.replaceRange(places[at % places.length]!, places[at % places.length]!, ` ${word} `);
          words.push(word);
        } else if (kind === "step") await world.step(at);
        else if (kind === "wait") await world.advance(at * 100);
        else if (kind === "open") {
          const opening = world.open();
          await world.rest();
          leases.push(await opening);
        } else if (kind === "close") {
          // What others did to the file just before the note is closed, nobody looks at any more.
          if (reports > 0) await world.rest();
          void leases.shift()?.release();
        } else if (kind === "fail") world.failing = true;
        else if (kind === "mend") world.failing = false;
        else if (kind === "rewrite") void world.rewrite((text) => text.replace("line", "row"));
        else if (kind === "kill") {
          world.kill();
          leases.length = 0;
          reports = 0;
          // A second of typing is what a power cut may cost.
          words = words.filter(isKept);
        } else {
          if (leases.length === 0) await world.rest();
          const file = world.file!;
          const lines = file.split("\n");
          if (kind === "outside-add") lines.splice(at % lines.length, 0, `outside${count++}.`);
          if (kind === "outside-remove") lines.splice(at % lines.length, 1);
          // An earlier text lacks what was typed since. For "outside-emptied" the lines are
          // unchanged, so the same text comes back after the empty one.
          const next =
            kind === "outside-old" ? `${earlier[at % earlier.length]}outside${count++}.\n` : lines.join("\n");
          if (world.registry.getDiagnostics().entryCount === 0) {
            // Nobody sees what other programs do to a closed note.
            world.file = next;
            words = words.filter(isKept);
          } else {
            reports += 1;
            // Many programs empty a file before they write it.
            const emptied = kind === "outside-emptied" ? world.writeOutside("") : Promise.resolve();
            // Not awaited, so typing, steps and failures can fall between the two writes.
            void emptied
              .then(() => world.writeOutside(next))
              .then(() => {
                reports -= 1;
              });
          }
          earlier.push(next);
        }
      }

      world.failing = false;
      await world.advance(60_000);
      await world.rest();
      await world.advance(60_000);
      await world.rest();
      const saving = leases[0]?.flushPersistence();
      await world.rest();
      await saving;
      if (leases[0]) expect(leases[0].getCurrent().body.trimStart()).toBe(world.file!.trimStart());
      const closing = leases.map((lease) => lease.release());
      await world.rest();
      await Promise.all(closing);
      expect(words.filter((word) => !isKept(word))).toEqual([]);
      expect(world.registry.getDiagnostics().entryCount).toBe(0);
      expect(world.unsaved).toEqual([]);
    }),
    { numRuns: Number(process.env["QUIMBEL_SESSION_RUNS"] ?? 2000) },
  );
});
