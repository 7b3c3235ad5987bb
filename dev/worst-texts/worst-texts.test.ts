import { expect, it } from "vitest";
import { CountingEngine } from "./counting-engine";
import { findTextFunctions } from "./text-functions";

/** What begins something that never ends, or ends over and over. */
const FRAGMENTS = [
  ...["![[", "[[a", "[a](", "[^a]:", "[x](<", "[[a]]", "<a ", "<!--", "**a", "_a ", "`` ` ", "$a", "==a", "#a "],
  ...["|a", "{=", "http://a", "a@b.", " ", "\t\n", "a\n", "- a\n", "1. a\n", "> a\n", "# a\n", "|a|\n|-|\n", "```\n"],
  ...["$$\n", "---\n", "a: b\n", '{"a":', '"', "(", "1 cup ", "a,", "../", "AND ", "😀", "<!--^=abcdefgh-->"],
];
/** As long as a text of which nobody would expect anything bad. */
const LENGTH = 200_000;
/** The window counts so many in a second or two. */
const MOST_STEPS = 500_000_000;

it("reads texts of signs that nobody closes in no more than their length", async () => {
  const found = findTextFunctions(["ui/note", "shared"]).filter(({ file }) => !file.startsWith("shared/fs/node/"));
  const files = [...new Set(found.map(({ file }) => file))];
  const imports = files.map((file, index) => `import * as file${index} from "./${file}";`);
  const calls = found.map(({ file, name }, index) => {
    return `export const call${index} = (text) => file${files.indexOf(file)}.${name}(text);`;
  });
  const engine = await CountingEngine.open([...imports, ...calls].join("\n"));

  /** The steps that a long text would take, by how the work for each sign grows between two lengths. */
  const stepsFor = (read: (text: string) => unknown, fragment: string, lengths: readonly number[]) => {
    const [short, long] = lengths.map((length) => {
      const text = fragment.repeat(Math.ceil(length / fragment.length));
      return { length: text.length, work: engine.count(() => read(text)) / text.length };
    }) as [{ length: number; work: number }, { length: number; work: number }];
    const growth = Math.max(0, (long.work - short.work) / (long.length - short.length));
    return (long.work + growth * (LENGTH - long.length)) * LENGTH;
  };
  const tooMuch = found.flatMap(({ file, name }, index) => {
    const read = engine.exports[`call${index}`]!;
    // Most are out of the question after a few words.
    const isBad = (fragment: string) =>
      stepsFor(read, fragment, [150, 600]) > MOST_STEPS && stepsFor(read, fragment, [16_000, 32_000]) > MOST_STEPS;
    return FRAGMENTS.filter(isBad).map((fragment) => `${name} of ${file}: ${fragment}`);
  });
  expect(found.length).toBeGreaterThan(50);
  expect(tooMuch).toEqual([]);
});
