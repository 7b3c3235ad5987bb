import { expect, it } from "vitest";
import { playSeed, shrink } from "./campaign";
import { LastOneWins } from "./last-one-wins";

it("says which words an engine loses in which the last one wins, and how little it takes", async () => {
  const create = (ports: ConstructorParameters<typeof LastOneWins>[0]) => new LastOneWins(ports);
  let seed = 1;
  let failure = null;
  while (!failure?.result.problem?.startsWith("lost w")) failure = await playSeed(create, seed++, 40);
  const { result, steps } = await shrink(create, failure);
  expect(result.problem).toMatch(/^lost w\d+_/);
  expect(steps.length).toBeLessThan(8);
  // The same steps lead to the same end.
  expect((await playSeed(create, failure.seed, 40))?.result).toEqual(failure.result);
});
