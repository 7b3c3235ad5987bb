/*
 * Moves a note out of a shared folder on one computer while words are still being typed or written
 * into it on another, and checks that each word is there once. Each case of the table gives the
 * seeds, the way of writing and the final text. The play starts the writers without waiting for
 * them, moves the note at a random moment and turns the scheduler until they are done. Both
 * computers of the owner must then agree.
 */
import { expect, it } from "vitest";
import { createRandom } from "../sample-vault/sample-vault";
import { guestSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { Life } from "./scheduler";
import { onStillPlatform } from "./still-platform";

const HEADER = "---\nid: n\n---\n";
const TEXT = "Start here\n\nsecond line with one two three four five six seven eight nine ten\n\nlast line\n";
const WORDS =
  "yesterday evening everybody went down towards the little harbour because somebody had promised fresh bread ";
/**
 * Without the trim, the blank at the end would give an empty last word.
 */
const TYPED = WORDS.trim().split(" ");
const LINES = WORDS.replaceAll(" ", "\n");
const GUEST_WORDS =
  "meanwhile Robert writes about other matters such as gardens apples pears ladders hammers ropes chairs ";

interface Writing {
  /** With each of these, words stood there twice or in conflict. */
  readonly seeds: readonly number[];
  /** Before which words the owner types on their other computer. */
  readonly before?: string;
  /**
   * Backspaces count as typing, too: 59 of them before the last line take away “ line with one” up
   * to “ ten” and leave “second”.
   */
  readonly words?: string;
  /** What another program does there instead, again and again. */
  readonly change?: (text: string, count: number) => string;
  readonly hasGuest?: true;
  /** What the note says in the end. */
  readonly text: string;
}

/** Wherever the file lies by then. */
async function changeFile({ disk }: ModelDevice, change: NonNullable<Writing["change"]>, pause: () => Promise<void>) {
  for (let count = 0; count < TYPED.length; count += 1) {
    // Looked up for each word, as the move can come between two of them.
    const path = ["F/a.md", "O/a.md"].find((name) => disk.texts()[name] !== undefined)!;
    disk.put(path, change(disk.texts()[path]!, count));
    await pause();
  }
}

async function play({ before = "Start", words = WORDS, change, hasGuest }: Writing, seed: number) {
  const friends = new Friends(guestSync, seed, true);
  const { scheduler } = friends;
  return onStillPlatform(scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    one.disk.put("F/a.md", `${HEADER}${TEXT}`);
    for (let count = 0; count < 3; count += 1) await friends.rest();
    const life = new Life();
    const pause = () => new Promise<void>((resolve) => scheduler.setTimer(life, resolve, 400));
    const writers = [
      change ? changeFile(other, change, pause) : other.typeBefore("F/a.md", before, words),
      ...(hasGuest ? [guest.typeBefore("F/a.md", "last line", GUEST_WORDS)] : []),
    ];
    let isDone = false;
    void Promise.all(writers).then(() => {
      isDone = true;
    });
    await friends.work(50 + Math.floor(createRandom(seed)() * 400));
    await one.disk.rename("F/a.md", "O/a.md");
    // Waiting for the writers directly would leave nobody to turn the scheduler, on which the
    // pauses between the words depend.
    while (!isDone) await friends.work(1);
    for (let count = 0; count < 2; count += 1) await friends.rest();
    return [one, other].map(({ disk }) =>
      Object.entries(disk.texts()).filter(([path]) => path.endsWith(".md") && !path.startsWith(".")),
    );
  });
}

it.each<readonly [string, Writing]>([
  ["types in front of all others", { seeds: [2, 5, 7, 12], before: "Start", text: `${WORDS}${TEXT}` }],
  ["types within a line", { seeds: [6, 8], before: "here", text: TEXT.replace("here", `${WORDS}here`) }],
  [
    "types in many lines",
    { seeds: [9, 10], before: "second", words: LINES, text: TEXT.replace("second", `${LINES}second`) },
  ],
  [
    "adds with another program",
    {
      seeds: [12, 45],
      // Each word goes right before “Start”, behind those already there: first “yesterday Start”,
      // then “yesterday evening Start”.
      change: (text, count) => text.replace("Start", `${TYPED[count]} Start`),
      text: `${WORDS}${TEXT}`,
    },
  ],
  [
    "leaves as they take out others",
    {
      seeds: [74, 79],
      before: "\n\nlast",
      words: "\b".repeat(59),
      text: TEXT.replace(/second .*/, "second"),
    },
  ],
  ["types while a guest does so elsewhere", { seeds: [3, 5, 7, 11], hasGuest: true, text: `${WORDS}${TEXT}` }],
])("a note has each word once that its owner %s, as they move it out of a shared folder", async (_, writing) => {
  for (const seed of writing.seeds) {
    const [files, others] = await play(writing, seed);
    expect(others, `seed ${seed}`).toEqual(files);
    expect(files!.map(([path]) => path)).toEqual(["O/a.md"]);
    // Splits the body into all up to the last blank line and what stands right before “last line”,
    // where the guest types. The part above takes no dash, so the match can't begin in the header.
    // Without a guest, the second part has to be empty.
    const [, above, ofGuest] = /---\n([^-]*\n\n)(.*)last line\n$/.exec(files![0]![1])!;
    expect(`${above}last line\n`, `seed ${seed}`).toBe(writing.text);
    // What the guest writes once the note has left stays with them.
    expect(writing.hasGuest ? GUEST_WORDS : "").toContain(ofGuest);
  }
});
