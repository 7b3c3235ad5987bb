/*
 * Checks mergeNoteText with random edits on three devices that exchange one note through a server.
 * Each device remembers the server version it last took as the base of its next merge, and in the
 * end all must hold one text with every word not removed on purpose. A second test keeps writing
 * into an open clash and counts the words.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { parseClashBlocks } from "../../records/editor/clash-blocks";
import { mergeNoteText } from "./note-text";

interface Step {
  readonly device: number;
  readonly kind: "word" | "paragraph" | "removal" | "header" | "choice" | "exchange";
  /**
   * Taken modulo whatever a step picks from, such as lines or places between words.
   */
  readonly at: number;
}

/**
 * Words and exchanges stand twice in the list, so each comes up in 2 of 8 steps.
 */
const step: fc.Arbitrary<Step> = fc.record({
  device: fc.nat(2),
  kind: fc.constantFrom("word", "word", "paragraph", "removal", "header", "choice", "exchange", "exchange"),
  at: fc.nat(1000),
});

const START = `---\nid: a\nupdated: 2024-01-01T00:00:00Z # remark\ntags: [x]\n---\n${"one two three\n\nfour five six\n\n".repeat(3)}`;

/** Three devices that write in one note, and what the server takes of it: only what follows its newest version. */
class Devices {
  private server = { text: START };
  private readonly devices = [0, 1, 2].map(() => ({ base: this.server, text: START }));
  private words = 0;
  /**
   * Words that must still be there in the end.
   */
  readonly written = new Set<string>();

  run({ device, kind, at }: Step): void {
    const here = this.devices[device]!;
    if (kind === "exchange") {
      this.exchange(device);
      return;
    }
    // The search finds the closing rule, as no line break precedes the opening one; 5 is its
    // length with both breaks.
    const bodyStart = here.text.indexOf("\n---\n") + 5;
    const header = here.text.slice(0, bodyStart);
    const lines = here.text.slice(bodyStart).split("\n");
    const index = at % lines.length;
    const isMarker = lines[index]!.startsWith("<!--");
    if (kind === "header") {
      // With at = 123, the tag t4 is added and the seconds become 33; they always keep two digits.
      const tags = header.replace("tags: [", `tags: [t${at % 7}, `).replace(/:\d\dZ/, `:${10 + (at % 50)}Z`);
      here.text = tags + lines.join("\n");
      return;
    }
    if (kind === "word" && !isMarker) {
      const words = lines[index]!.split(" ");
      lines[index] = words.toSpliced(at % (words.length + 1), 0, this.newWord()).join(" ");
    } else if (kind === "paragraph") lines.splice(index, 0, "", this.newWord());
    else if (kind === "removal" && !isMarker) {
      // Words that go with their line needn't arrive any more, though they may.
      for (const word of lines[index]!.match(/w\d+/g) ?? []) this.written.delete(word);
      lines.splice(index, 1);
    } else if (kind === "choice") {
      // Only the three marks go and both versions stay, so no word is lost; without a clash
      // nothing is filtered.
      const [clash] = parseClashBlocks(lines);
      const isOfClash = (line: number) => clash && [clash.startLine, clash.otherLine, clash.endLine].includes(line);
      here.text = header + lines.filter((_, line) => !isOfClash(line)).join("\n");
      return;
    }
    here.text = header + lines.join("\n");
  }

  exchange(device: number): void {
    const here = this.devices[device]!;
    // Compared by identity: each upload makes a new object, so even an equal text counts as
    // another version.
    if (here.base !== this.server) {
      const versions = { path: "a.md", base: here.base.text, ours: here.text, theirs: this.server.text };
      const merged = mergeNoteText(versions);
      // Devices see the same two texts from opposite sides, so swapping them must change nothing.
      expect(mergeNoteText({ ...versions, ours: versions.theirs, theirs: versions.ours })).toEqual(merged);
      if (merged.kind === "conflict") throw new Error(merged.reason);
      here.text = merged.text;
      here.base = this.server;
    }
    if (here.text === this.server.text) return;
    this.server = { text: here.text };
    here.base = this.server;
  }

  /** What all have in the end. */
  settle(): string {
    // In the first round each device adds its text to the server's; later rounds bring it back to
    // those that went earlier.
    for (let round = 0; round < 3; round += 1) for (const device of [0, 1, 2]) this.exchange(device);
    expect(new Set(this.devices.map(({ text }) => text)).size).toBe(1);
    return this.server.text;
  }

  private newWord(): string {
    const word = `w${this.words++}`;
    this.written.add(word);
    return word;
  }
}

it("brings every word that somebody wrote to all devices, and the same note to each", () => {
  fc.assert(
    fc.property(fc.array(step, { minLength: 10, maxLength: 40 }), (steps) => {
      const devices = new Devices();
      for (const one of steps) devices.run(one);
      const text = devices.settle();
      const words = new Set(text.match(/w\d+/g));
      expect([...devices.written].filter((word) => !words.has(word))).toEqual([]);
      expect(text).toContain("# remark");
    }),
    { numRuns: 300 },
  );
});

it("has words once that two write at the top of a note again and again, although a clash stands there", () => {
  let text = `${START}Price: 1\n`;
  const merge = (ours: string, theirs: string) => {
    const merged = mergeNoteText({ path: "a.md", base: text, ours, theirs });
    if (merged.kind === "conflict") throw new Error(merged.reason);
    text = merged.text;
  };
  merge(text.replace("one", "2"), text.replace("one", "3"));
  expect(parseClashBlocks(text.split("\n"))).toHaveLength(1);
  // There is no line break after the new words, so they go in front of the clash's first line.
  const write = (line: string) => text.replace(/(clash-start .*\n)/, `$1${line}`);
  for (let round = 0; round < 8; round += 1) merge(write(`a${round} is a th`), write(`c${round} is a th`));
  for (let round = 0; round < 8; round += 1) {
    // Two pieces mean that the word stands exactly once.
    for (const word of [`a${round} `, `c${round} `]) expect(text.split(word), word).toHaveLength(2);
  }
  expect(parseClashBlocks(text.split("\n"))).toHaveLength(1);
});
