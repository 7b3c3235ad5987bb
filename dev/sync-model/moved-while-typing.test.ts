import { expect, it } from "vitest";
import { createRandom } from "../sample-vault/sample-vault";
import { guestSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { Life } from "./scheduler";
import { onStillPlatform } from "./still-platform";

const HEADER = "---\nid: n\n---\n";
const TEXT = "Start here\n\nsecond line\n\nlast line\n";
const WORDS =
  "yesterday evening everybody went down towards the little harbour because somebody had promised fresh bread ";
const GUEST_WORDS =
  "meanwhile Robert writes about other matters such as gardens apples pears ladders hammers ropes chairs ";

interface Writing {
  /** With each of these, words stood there twice or in conflict. */
  readonly seeds: readonly number[];
  /** Before which words the owner writes on their other computer. */
  readonly before: string;
  readonly words?: string;
  readonly isOtherProgram?: true;
  readonly hasGuest?: true;
}

/** Another program puts one word after the other into the file, wherever that lies by then. */
async function writeByProgram({ disk }: ModelDevice, before: string, pause: () => Promise<void>): Promise<void> {
  for (const word of WORDS.trim().split(" ")) {
    const path = ["F/a.md", "O/a.md"].find((name) => disk.texts()[name]?.includes(before))!;
    disk.put(path, disk.texts()[path]!.replace(before, `${word} ${before}`));
    await pause();
  }
}

async function play({ before, words = WORDS, isOtherProgram, hasGuest }: Writing, seed: number) {
  const friends = new Friends(guestSync, seed, true);
  const { scheduler } = friends;
  return onStillPlatform(scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    one.disk.put("F/a.md", `${HEADER}${TEXT}`);
    for (let count = 0; count < 3; count += 1) await friends.rest();
    const life = new Life();
    const pause = () => new Promise<void>((resolve) => scheduler.setTimer(life, resolve, 400));
    const writers = [
      isOtherProgram ? writeByProgram(other, before, pause) : other.typeBefore("F/a.md", before, words),
      ...(hasGuest ? [guest.typeBefore("F/a.md", "last line", GUEST_WORDS)] : []),
    ];
    let isDone = false;
    void Promise.all(writers).then(() => {
      isDone = true;
    });
    await friends.work(50 + Math.floor(createRandom(seed)() * 400));
    await one.disk.rename("F/a.md", "O/a.md");
    while (!isDone) await friends.work(1);
    for (let count = 0; count < 2; count += 1) await friends.rest();
    return [one, other].map(({ disk }) =>
      Object.entries(disk.texts()).filter(([path]) => path.endsWith(".md") && !path.startsWith(".")),
    );
  });
}

it.each<readonly [string, Writing]>([
  ["in front of all others", { seeds: [2, 5, 7, 12], before: "Start" }],
  ["within a line", { seeds: [6, 8], before: "here" }],
  ["in many lines", { seeds: [9, 10], before: "second", words: WORDS.replaceAll(" ", "\n") }],
  ["with another program", { seeds: [12, 45], before: "Start", isOtherProgram: true }],
  ["while a guest writes elsewhere in it", { seeds: [3, 5, 7, 11], before: "Start", hasGuest: true }],
])("a note has each word once that its owner writes %s as they move it out of a shared folder", async (_, writing) => {
  const { seeds, before, words = WORDS, hasGuest } = writing;
  const text = TEXT.replace(before, `${words}${before}`);
  for (const seed of seeds) {
    const [files, others] = await play(writing, seed);
    expect(others, `seed ${seed}`).toEqual(files);
    expect(files!.map(([path]) => path)).toEqual(["O/a.md"]);
    const [, above, ofGuest] = /---\n([^-]*\n\n)(.*)last line\n$/.exec(files![0]![1])!;
    expect(`${above}last line\n`, `seed ${seed}`).toBe(text);
    // What the guest writes once the note has left stays with them.
    expect(hasGuest ? GUEST_WORDS : "").toContain(ofGuest);
  }
});
