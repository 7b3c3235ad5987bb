/*
 * Puts an owner with two computers beside a guest or other members and checks mainly that private
 * things reach nobody else, that the owner's computers end up with the same, and that what people
 * make under one name stays whole. A case writes straight to the model disks, lets the friends
 * rest, performs its acts in a drawn or fixed order with some work in between, rests again and
 * compares the disks, often along with the open conflicts. A rest with a list of devices leaves
 * the others out, which is how one of them hears of something late.
 */
import { expect, it } from "vitest";
import { createEmptyInkSheet } from "../../ui/records/ink/ink-document";
import { createRandom } from "../sample-vault/sample-vault";
import { folderSync, guestSync, shareSync } from "./create-share-engine";
import type { ModelDevice } from "./device";
import { Friends } from "./friends";
import { COPIES_WAIT, HALF } from "./indexed-vault";
import { visibleFiles } from "./people";
import { onStillPlatform } from "./still-platform";

type Files = Readonly<Record<string, string>>;

/**
 * The acts of a story are shuffled, so each has to cope with what the others may have done before
 * it. The problem is judged on the files whose paths don't start with a dot, and false means that
 * all is well.
 */
interface Story {
  /** With each of these, the faults showed that the story is about. */
  readonly seeds: readonly number[];
  /** What each of the three does, in any order and at any distance. */
  play(one: ModelDevice, other: ModelDevice, guest: ModelDevice): readonly (() => unknown)[];
  /** What is wrong in the end, if nobody is asked. */
  problem(one: Files, other: Files, guest: Files): string | false;
}

const NOTE = "F/note.md";
/**
 * Ends with a line break, so that putting it into a header or replacing it with nothing leaves no
 * empty line.
 */
const PRIVATE = "private: true\n";

/**
 * Changes the note only as long as the private word is in it. If the note is gone, or somebody
 * else's stands in its place, nothing is written, so an act that comes late can't bring a file
 * back or spoil another one.
 */
function change(device: ModelDevice, from: string, to: string): void {
  const text = device.disk.texts()[NOTE];
  if (text?.includes("hush")) device.disk.put(NOTE, text.replace(from, to));
}

/** A private note shows a new picture. */
function addPicture(device: ModelDevice): void {
  // A picture of that name may have come from the guest already. Then the note gets no link
  // either, so it doesn't claim to show a picture that the owner didn't put there.
  if (device.disk.texts()["F/c.png"]) return;
  device.disk.put("F/c.png", "red");
  change(device, "hush\n", "hush\n![[c.png]]\n");
}

/** So does one that has just been made. */
function showPicture(device: ModelDevice, note: string, picture: string): void {
  // With a picture of that name there, neither file is written, and the checks then find no link
  // and report nothing. Otherwise the picture goes to the disk before the note that links it.
  if (device.disk.texts()[picture]) return;
  device.disk.put(picture, "red");
  device.disk.put(note, `---\nid: new\n---\n![[${picture}]]\n`);
}

/**
 * The link holds the full path, as the function above writes it, so it can be looked up as it is.
 * No note or no link is fine. A link to a missing picture counts as wrong, since undefined isn't
 * “red”.
 */
function showsAnother(files: Files, note: string): boolean {
  const link = /!\[\[(.*)\]\]/.exec(files[note] ?? "")?.[1];
  return link !== undefined && files[link] !== "red";
}

/** Who made each of these notes, and its canvas. */
function makersIn(files: Files): string[][] {
  const notes = Object.keys(files).filter((path) => /^F\/Board[^.]*\.md$/.test(path));
  // Pairs the id in the note with the maker in the canvas beside it, so a whole board gives the
  // same name twice, like ada and ada. A note without its canvas throws here, which fails the test
  // as well.
  const makersOf = (note: string) => [
    /id: (\w+)/.exec(files[note]!)![1]!,
    JSON.parse(files[note.replace(".md", ".canvas.json")]!).maker,
  ];
  return notes.map(makersOf).sort();
}

const has = (files: Files, word: string) => Object.values(files).some((text) => text.includes(word));

const STORIES: Readonly<Record<string, Story>> = {
  "shows a private picture on both, though somebody else has one of its name": {
    seeds: [5, 46, 61],
    play: (one, _, guest) => [() => addPicture(one), () => guest.disk.put("F/c.png", "green")],
    // The guest must have neither the red picture nor the private words. On the owner's side, a
    // note without a link passes, as the picture may not have been added at all; with a link, the
    // file of that name has to be the red one, not the green one of the guest.
    problem(one, other, guest) {
      if (has(guest, "red") || has(guest, "hush")) return "the guest has something private";
      const isShown = (files: Files) => !files[NOTE]!.includes("![[") || files["F/c.png"] === "red";
      return !(isShown(one) && isShown(other)) && "the note shows another picture";
    },
  },
  "has a shared note show their own picture, though the other one has one of its name outside the folder": {
    seeds: [8, 9, 12],
    play: (one, other) => [
      () => showPicture(one, "F/new.md", "c.png"),
      () => other.disk.texts()["c.png"] ?? other.disk.put("c.png", "green"),
    ],
    problem: (...both) =>
      both.slice(0, 2).some((files) => showsAnother(files, "F/new.md")) && "the note shows another picture",
  },
  "has a note show their own picture in a shared folder, though somebody else has one of its name there": {
    seeds: [5, 9, 10],
    // The other way round: the note lies outside and its picture in the folder, where the guest
    // may have put a green one first.
    play: (one, _, guest) => [
      () => showPicture(one, "new.md", "F/c.png"),
      () => guest.disk.texts()["F/c.png"] ?? guest.disk.put("F/c.png", "green"),
    ],
    problem: (...both) =>
      both.slice(0, 2).some((files) => showsAnother(files, "new.md")) && "the note shows another picture",
  },
  "has a private note on both, or on none, that one deletes and the other changes and moves": {
    seeds: [104],
    // The owner's two acts look for the private word first. If the deletion or the guest's new
    // note has already reached the other computer, that one writes and moves nothing.
    play: (one, other, guest) => [
      async () => has(one.disk.texts(), "hush") && one.disk.delete(NOTE),
      async () => {
        if (!other.disk.texts()[NOTE]?.includes("hush")) return;
        // The change has to come before the move, as it works only on the path that the note is
        // leaving.
        change(other, "hush\n", "hush\nmore\n");
        await other.disk.rename(NOTE, "F/letter.md");
      },
      () => guest.disk.put(NOTE, "# Another one\n"),
    ],
    // Either end is fine for the owner, the changed note on both computers or on neither. If just
    // one has the word “more”, they have come apart.
    problem: (one, other, guest) =>
      has(guest, "hush") ? "the guest has it" : has(one, "more") !== has(other, "more") && "one of them alone has it",
  },
  "publishes a note for good, whatever the other writes in it meanwhile": {
    seeds: [7, 8, 11],
    play: (one, other) => [() => change(one, PRIVATE, ""), () => change(other, "hush\n", "hush\nmore\n")],
    // Whichever act came first, each device has to have the new line, and none may still have the
    // private one.
    problem: (...all) => all.some((files) => !has(files, "more") || has(files, PRIVATE)) && "not everybody has it",
  },
};

async function play(story: Story, seed: number): Promise<string | null> {
  const friends = new Friends(guestSync, seed, true);
  return onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    one.disk.put(NOTE, `---\nid: n\n${PRIVATE}---\n# One\nhush\n`);
    for (let count = 0; count < 3; count += 1) await friends.rest();
    const random = createRandom(seed);
    // The pace is drawn once for a run. With 0, the acts follow at once; with 400, up to 399 turns
    // lie between two of them, so one act may be known elsewhere before the next.
    const pace = [0, 40, 400][Math.floor(random() * 3)]!;
    // Draws the acts from a copy of the list, as splice takes each one out. With three left and a
    // draw of 0.5, the index is 1, so the middle one is next.
    for (const acts = [...story.play(one, other, guest)]; acts.length > 0; ) {
      await acts.splice(Math.floor(random() * acts.length), 1)[0]!();
      await friends.work(Math.floor(random() * pace));
    }
    for (let count = 0; count < 2; count += 1) await friends.rest();
    // A question to somebody is an allowed end here, so the story isn't judged then.
    if (friends.devices.some(({ engine }) => engine!.conflicts().length > 0)) return null;
    // Paths that start with a dot are left out. Versions of notes lie in such a place, and these
    // may still hold words that the notes themselves no longer have.
    const [a, b, c] = friends.devices.map(({ disk }) =>
      Object.fromEntries(Object.entries(disk.texts()).filter(([path]) => !path.startsWith("."))),
    ) as [Files, Files, Files];
    const problem = story.problem(a, b, c);
    return problem ? `${problem}: ${JSON.stringify([a, b, c], null, 1)}` : null;
  });
}

it.each(Object.entries(STORIES))("an owner of two computers %s", async (_, story) => {
  for (const seed of story.seeds) expect(await play(story, seed), `seed ${seed}`).toBeNull();
});

it.each([
  ["", ""],
  [", and something was written here", "mine\n"],
])("a note that was made private while the other computer was off has no removed words%s", async (_, written) => {
  const friends = new Friends(guestSync, 1, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const edit = (device: ModelDevice, from: string, to: string) =>
      device.disk.put(NOTE, device.disk.texts()[NOTE]!.replace(from, to));
    one.disk.put(NOTE, "---\nid: n\n---\n# One\n\nold\n\nend\n");
    for (let count = 0; count < 3; count += 1) await friends.rest();
    other.disconnect();
    edit(one, "old\n", "new\n");
    // The other computer is left out of both rests, so it still has “old” and no private line when
    // it writes.
    await friends.rest([one, guest]);
    edit(one, "id: n\n", `${PRIVATE}id: n\n`);
    await friends.rest([one, guest]);
    // With nothing written, this saves the same text again, which must not bring back the old
    // line.
    edit(other, "# One\n", `# One\n${written}`);
    for (let count = 0; count < 2; count += 1) await friends.rest();
    // Three edits have to meet in one text: the private line, “new” in place of “old”, and the
    // line that the other computer put below the heading.
    const text = `---\n${PRIVATE}id: n\n---\n# One\n${written}\nnew\n\nend\n`;
    expect([one, other].map(({ disk }) => disk.texts()[NOTE])).toEqual([text, text]);
  });
});

it("nobody is asked about a picture that one computer changed as a note became private, whenever the other one hears of it", async () => {
  // The runs with seeds 1 and 4 let all three hear of it together; the third run lets the first
  // computer and the guest rest before the other one comes along.
  for (const [seed, isLater] of [[1], [4], [1, true]] as const) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, , guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put(NOTE, "---\nid: n\n---\n![[c.png]]\n");
      one.disk.put("F/c.png", "red");
      for (let count = 0; count < 3; count += 1) await friends.rest();
      // All are off line, so the note is private before anybody can hear of the green picture. The
      // guest therefore has to stay with the red one they already had, while both computers of the
      // owner get the green one.
      for (const device of friends.devices) device.disconnect();
      one.disk.put(NOTE, `---\n${PRIVATE}id: n\n---\n![[c.png]]\n`);
      await friends.work(400);
      one.disk.put("F/c.png", "green");
      await friends.work(400);
      if (isLater) await friends.rest([one, guest]);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      expect(friends.devices.map(({ disk }) => disk.texts()["F/c.png"])).toEqual(["green", "green", "red"]);
      expect(friends.devices.map(({ engine }) => engine!.conflicts())).toEqual([[], [], []]);
    });
  }
});

it.each<readonly [string, (one: ModelDevice, other: ModelDevice) => unknown]>([
  ["copies", (one) => one.disk.put("F/open.md", one.disk.texts()["open.md"]!)],
  ["moves", (one) => one.disk.rename("open.md", "F/open.md")],
  ["moves on another computer", (_, other) => other.disk.rename("open.md", "F/open.md")],
])(
  "a note that somebody %s into a shared folder isn't the private one with its id that they delete there",
  async (_, share) => {
    const friends = new Friends(guestSync, 1, false);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      // Two notes carry the same id, the private one in the folder and an open one outside, so the
      // id alone can't tell them apart.
      one.disk.put(NOTE, `---\nid: n\n${PRIVATE}---\nhush\n`);
      one.disk.put("open.md", "---\nid: n\n---\nopen\n");
      for (let count = 0; count < 3; count += 1) await friends.rest();
      await one.disk.delete(NOTE);
      await share(one, other);
      // No work lies between the deletion and this line, so the other computer may write into a
      // private note that it still has. Its words must not get into the open note, nor to the
      // guest in any other file.
      change(other, "hush\n", "hush\nhush, too\n");
      for (let count = 0; count < 2; count += 1) await friends.rest();
      expect(guest.disk.texts()["F/open.md"]).toBe("---\nid: n\n---\nopen\n");
      expect(has(guest.disk.texts(), "hush")).toBe(false);
    });
  },
);

it.each([
  ["two", [1, 2, 101, 176, 180, 497]],
  ["three", [29, 55, 87]],
])(
  "%s people who make a canvas of one name at the same moment have all, each beside its note",
  async (count, seeds) => {
    for (const seed of seeds) {
      const friends = new Friends(guestSync, seed, true);
      await onStillPlatform(friends.scheduler, async () => {
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        one.disk.put(NOTE, "shared\n");
        for (let count = 0; count < 2; count += 1) await friends.rest();
        const random = createRandom(seed);
        // Each name is both the id of the note and the maker in the canvas, so the pairs show
        // whether a canvas has landed beside the wrong note.
        const two = [[one, "ada"] as const, [guest, "bob"] as const];
        const makers = count === "two" ? two : [...two, [other, "eve"] as const];
        for (const [{ disk }, name] of random() < 0.5 ? makers : makers.reverse()) {
          disk.put("F/Board.canvas.json", JSON.stringify({ version: 1, nodes: [], edges: [], maker: name }));
          disk.put("F/Board.md", `---\nid: ${name}\ntitle: Board\ntype: canvas\n---\n`);
          await friends.work(Math.floor(random() * 40));
        }
        for (let count = 0; count < 2; count += 1) await friends.rest();
        expect(friends.devices.map(({ engine }) => engine!.conflicts())).toEqual([[], [], []]);
        for (const files of friends.devices.map(({ disk }) => disk.texts())) {
          expect(makersIn(files)).toEqual(makers.map(([, name]) => [name, name]).sort());
        }
      });
    }
  },
);

it.each([
  ["in place of one that its owner has made private", 5, 0],
  ["a moment after deleting one that its owner has made private", 2000, 0],
  ["there before its note", 2000, 10_000],
])("a member's new canvas is for everybody, who puts it %s", async (_, gone, early) => {
  for (const seed of [1, 7, 8]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, , guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      // Waits by the clock of the scheduler, not by a number of turns. It works turn by turn until
      // that time has passed, and with 0 it does nothing.
      const wait = async (ms: number) => {
        for (const end = friends.scheduler.now() + ms; friends.scheduler.now() < end; ) await friends.work(1);
      };
      const note = (id: string, more = "") => `---\nid: ${id}\ntitle: Board\ntype: canvas\n${more}---\n`;
      const canvas = (maker: string) => JSON.stringify({ version: 1, nodes: [], edges: [], maker });
      one.disk.put("F/Board.canvas.json", canvas("ada"));
      one.disk.put("F/Board.md", note("ada"));
      for (let count = 0; count < 3; count += 1) await friends.rest();
      one.disk.put("F/Board.md", note("ada", PRIVATE));
      for (let count = 0; count < 2; count += 1) await friends.rest();
      // The guest had the board before it became private. They delete their files of that name,
      // and whatever they put there now is a board of their own.
      for (const ending of ["canvas.json", "md"]) await guest.disk.delete(`F/Board.${ending}`);
      await wait(gone);
      guest.disk.put("F/Board.canvas.json", canvas("bob"));
      await wait(early);
      guest.disk.put("F/Board.md", note("bob"));
      for (let count = 0; count < 2; count += 1) await friends.rest();
      const both = [
        ["ada", "ada"],
        ["bob", "bob"],
      ];
      // The guest's board reaches the owner's two computers beside the private one, which they
      // keep. The guest ends with only the new one.
      expect(friends.devices.map(({ disk }) => makersIn(disk.texts()))).toEqual([both, both, [["bob", "bob"]]]);
    });
  }
});

const emptyPage = (id: string) => createEmptyInkSheet({ id, paragraphId: "p", styleId: "pen" });

it.each<readonly [string, string, readonly string[], Files]>([
  ["canvas and drawing", "canvas", [".canvas.json", ".excalidraw"], {}],
  ["handwriting", "ink", [".ink.json"], {}],
  [
    "canvas, not one that has lost its note",
    "canvas",
    [".canvas.json"],
    { "Team-2.canvas.json": '{"version":1,"nodes":[],"edges":[]}' },
  ],
])(
  "whoever keeps a note that is private by now has it with its %s once somebody else makes one of its name",
  async (_, type, endings, stray) => {
    // Writes the files beside the note first and the note last. Each carries the same id, so it
    // can be told later whose canvas, drawing or page lies beside which note.
    const make = ({ disk }: ModelDevice, id: string, header = "") => {
      const beside = type === "ink" ? emptyPage(id) : { version: 1, nodes: [], edges: [], id };
      for (const ending of endings) disk.put(`Team${ending}`, JSON.stringify(beside));
      disk.put("Team.md", `---\nid: ${id}\ntitle: Team\ntype: ${type}\n${header}---\n`);
    };
    const friends = new Friends(shareSync, 1, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, third] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      make(one, "ada");
      // In one case, a canvas without a note already takes up the name Team-2 on the third device.
      // No expected list has it, as only notes and what lies beside them are compared.
      for (const [path, text] of Object.entries(stray)) third.disk.put(path, text);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      make(one, "ada", PRIVATE);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      // Clears the name on the second device, so that a new note can be made there. The third one
      // still keeps the first note and has to end with both.
      for (const ending of [...endings, ".md"]) await other.disk.delete(`Team${ending}`);
      await friends.rest();
      make(other, "bob");
      for (let count = 0; count < 2; count += 1) await friends.rest();
      const files = third.disk.texts();
      const notes = Object.keys(files).filter((path) => /^Team.*\.md$/.test(path));
      // A missing file counts as an empty object, so its id is undefined and the list differs. For
      // a note with canvas and drawing, the whole set gives ada three times.
      const idsIn = (note: string) => [
        /id: (\w+)/.exec(files[note]!)![1],
        ...endings.map((ending) => JSON.parse(files[note.replace(".md", ending)] ?? "{}").id),
      ];
      const whole = (id: string) => [id, ...endings.map(() => id)];
      expect(notes.map(idsIn).sort()).toEqual([whole("ada"), whole("bob")]);
    });
  },
);

it("what somebody draws on a canvas that they keep, which is private by now, stays with them", async () => {
  // Puts the id into the address of the only card, so the text of a canvas tells whose drawing it
  // is.
  const board = (id: string) => {
    const card = {
      id: "n",
      type: "link-card",
      x: 0,
      y: 0,
      width: 300,
      height: 200,
      props: { url: `https://${id}.org` },
    };
    return JSON.stringify({ version: 1, nodes: [card], edges: [] });
  };
  const note = (header = "") => `---\nid: ada\ntitle: Team\ntype: canvas\n${header}---\n`;
  for (const seed of [1, 2, 3]) {
    const friends = new Friends(shareSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, third] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put("Team.canvas.json", board("ada"));
      one.disk.put("Team.md", note());
      for (let count = 0; count < 2; count += 1) await friends.rest();
      one.disk.put("Team.md", note(PRIVATE));
      for (let count = 0; count < 2; count += 1) await friends.rest();
      other.disk.put("Team.canvas.json", board("bob"));
      for (let count = 0; count < 2; count += 1) await friends.rest();
      const boards = friends.devices.map(({ disk }) => {
        const files = Object.entries(disk.texts()).filter(
          ([path]) => path.startsWith("Team") && path.endsWith(".json"),
        );
        return files.map(([path, text]) => `${path} ${/(\w+)\.org/.exec(text)![1]}`);
      });
      // What the second member drew stays on their disk alone: the owner and the third member keep
      // the first canvas, all at the same path. The third one's note is still the text without the
      // private line, from before it was hidden.
      expect(boards).toEqual(["ada", "bob", "ada"].map((id) => [`Team.canvas.json ${id}`]));
      expect(third.disk.texts()["Team.md"]).toBe(note());
    });
  }
});

type Act = (one: ModelDevice, other: ModelDevice, guest: ModelDevice) => unknown;

/**
 * The canvas is written before its note. With an id to show, it gets one card that points to that
 * note; otherwise it has none.
 */
const makeBoard = ({ disk }: ModelDevice, maker: string, header = "", shown?: string) => {
  const nodes = shown ? [{ id: "card", type: "item-card", props: { target: { kind: "meta", id: shown } } }] : [];
  disk.put("F/Board.canvas.json", JSON.stringify({ version: 1, nodes, edges: [], maker }));
  disk.put("F/Board.md", `---\nid: ${maker}\ntitle: Board\ntype: canvas\n${header}---\nwords of ${maker}\n`);
};

/** Its owner's is private, and somebody else makes one of that name. Then this happens to them. */
it.each<[string, number[], Act, string, string]>([
  ["long before", [1], () => {}, "Board ada, Board-2 bob", "Board bob"],
  ["at the same moment", [7, 23, 66], () => {}, "Board ada, Board-2 bob", "Board bob"],
  [
    "before; both write on theirs",
    [1, 2],
    ({ disk }, _, guest) => {
      // Belongs to the guest's board, which is called Board-2 on the owner's computers and Board
      // at the guest's. The blocks file therefore has to arrive there as F/Board.blocks.json.
      disk.put("F/Board-2.blocks.json", '{"version":1,"blocks":{}}');
      guest.disk.put("F/Board.canvas.json", JSON.stringify({ version: 1, nodes: [], edges: [], maker: "bert" }));
    },
    "Board ada, Board-2 bert with blocks",
    "Board bert with blocks",
  ],
  [
    "before, and gives it another name",
    [4, 5],
    async (_, { disk }) => {
      // Done on the owner's second computer, note first and canvas after it. The private board
      // then goes by Mine on both, and with the name free, the guest's goes by Board there, too.
      for (const ending of ["md", "canvas.json"]) await disk.rename(`F/Board.${ending}`, `F/Mine.${ending}`);
    },
    "Board bob, Mine ada",
    "Board bob",
  ],
  [
    "before, and deletes the note alone",
    [1],
    ({ disk }) => disk.delete("F/Board.md"),
    "Board ada, Board-2 bob",
    "Board bob",
  ],
])(
  "people have a canvas of one name, each beside its note: the private one was made %s",
  async (when, seeds, act, owners, theirs) => {
    for (const seed of seeds) {
      const friends = new Friends(guestSync, seed, true);
      await onStillPlatform(friends.scheduler, async () => {
        const rest = async () => {
          for (let count = 0; count < 2; count += 1) await friends.rest();
        };
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        one.disk.put(NOTE, "shared\n");
        await rest();
        const makers = [() => makeBoard(one, "ada", PRIVATE), () => makeBoard(guest, "bob")];
        const random = createRandom(seed);
        // For the case at the same moment, the order is drawn and at most 59 turns follow each
        // board. In the others, the private board is made first and has come to rest before the
        // guest begins.
        for (const make of when.startsWith("at") && random() >= 0.5 ? makers.toReversed() : makers) {
          make();
          if (when.startsWith("at")) await friends.work(Math.floor(random() * 60));
          else await rest();
        }
        await act(one, other, guest);
        await rest();
        // Goes by the canvas files, not by the notes, so a canvas that has lost its note still
        // counts. It gives lists like “Board ada, Board-2 bob”, sorted by name, with a remark for
        // a blocks file beside.
        const boardsOf = ({ disk }: ModelDevice) => {
          const files = disk.texts();
          const names = Object.keys(files).flatMap((path) => /^F\/(.*)\.canvas\.json$/.exec(path)?.[1] ?? []);
          const boards = names.sort().map((name) => {
            const { maker } = JSON.parse(files[`F/${name}.canvas.json`]!);
            return `${name} ${maker}${files[`F/${name}.blocks.json`] === undefined ? "" : " with blocks"}`;
          });
          return boards.join(", ");
        };
        expect(friends.devices.map(boardsOf)).toEqual([owners, owners, theirs]);
        expect(friends.devices.map(({ engine }) => engine!.conflicts())).toEqual([[], [], []]);
      });
    }
  },
);

it("everybody sees the picture of a note that its owner publishes just as it gets another name on their other computer", async () => {
  for (const turns of [0, 16, 24, 56, 72, 112, 136]) {
    const friends = new Friends(guestSync, turns, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put("F/c.png", "red");
      one.disk.put(NOTE, `---\nid: n\ntitle: Note\n${PRIVATE}---\nhush\n![[c.png]]\n`);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      // The file and the link change one after the other, in two steps. The first computer may
      // still have the old name when it publishes, and the guest has to get a picture and a link
      // that match all the same.
      await other.disk.rename("F/c.png", "F/d.png");
      change(other, "c.png", "d.png");
      await friends.work(turns);
      change(one, PRIVATE, "");
      for (let count = 0; count < 2; count += 1) await friends.rest();
      expect(guest.disk.texts()).toMatchObject({ "F/d.png": "red", [NOTE]: expect.stringContaining("![[d.png]]") });
    });
  }
});

it("two computers of an owner make a canvas of one name that others don't get, and each has its note's cards", async () => {
  for (const seed of [1, 5, 14, 25]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put(NOTE, "shared\n");
      // What shows it stays with the vault.
      one.disk.put("diary.md", "---\nid: diary\ntitle: Diary\n---\n");
      for (let count = 0; count < 2; count += 1) await friends.rest();
      const random = createRandom(seed);
      // Both boards carry a card for the diary, which lies outside the folder. Either of them at
      // the guest's would have its id in the text, which the last check looks for.
      const makers = [() => makeBoard(one, "ada", "", "diary"), () => makeBoard(other, "eve", "", "diary")];
      for (const make of random() < 0.5 ? makers : makers.toReversed()) {
        make();
        await friends.work(Math.floor(random() * 60));
      }
      for (let count = 0; count < 2; count += 1) await friends.rest();
      for (const { disk } of [one, other]) {
        expect(makersIn(disk.texts()), `seed ${seed}`).toEqual(["ada", "eve"].map((name) => [name, name]));
      }
      expect(has(guest.disk.texts(), "diary")).toBe(false);
    });
  }
});

/** What all have in the end but for notes, after the owner of a folder has let others see it or a file in it. */
async function filesAfter(seed: number, act: (friends: Friends, random: () => number) => Promise<void>) {
  // Runs the act of a test on fresh friends, with a random source of the same seed, and rests
  // three times. Only csv, png and json files are returned, so notes that the act makes need no
  // mention in what is expected.
  const friends = new Friends(guestSync, seed, true);
  return onStillPlatform(friends.scheduler, async () => {
    await act(friends, createRandom(seed));
    for (let count = 0; count < 3; count += 1) await friends.rest();
    const isMeant = (path: string) => !path.startsWith(".") && /\.(csv|png|json)$/.test(path);
    const filesOf = ({ disk }: ModelDevice) => Object.entries(disk.texts()).filter(([path]) => isMeant(path));
    return { asked: friends.devices.flatMap(({ engine }) => engine!.conflicts()), files: friends.devices.map(filesOf) };
  });
}

const sameFile = (path: string, text: string) => ({ asked: [], files: Array(3).fill([[path, text]]) });

it.each(["csv", "png"])(
  "a private .%s file is one for everybody once its note is published, whichever computer changes it just then",
  async (ending) => {
    const path = `F/x.${ending}`;
    for (let seed = 1; seed <= 24; seed += 1) {
      const result = await filesAfter(seed, async (friends, random) => {
        const [one, other] = friends.devices as [ModelDevice, ModelDevice];
        one.disk.put(path, "old\n");
        one.disk.put(NOTE, `---\nid: n\n${PRIVATE}---\nhush\n![[x.${ending}]]\n`);
        for (let count = 0; count < 3; count += 1) await friends.rest();
        const publish = () => change(one, PRIVATE, "");
        // Even seeds write on the other computer, odd ones on the first. Multiples of 3 write
        // before they publish, and multiples of 4 do all this with the other computer off line. So
        // seed 12 has a change made off line before the note is published.
        const write = () => [other, one][seed % 2]!.disk.put(path, "old\nnew\n");
        const acts = seed % 3 === 0 ? [write, publish] : [publish, write];
        if (seed % 4 === 0) other.disconnect();
        for (const act of acts) {
          act();
          await friends.work(Math.floor(random() * 60));
        }
      });
      expect(result, `seed ${seed}`).toEqual(sameFile(path, "old\nnew\n"));
    }
  },
);

it.each(["csv", "png"])(
  "a .%s file is one for everybody once another program has written all of it, however long that takes",
  async (ending) => {
    const path = `F/x.${ending}`;
    for (let seed = 1; seed <= 12; seed += 1) {
      const result = await filesAfter(seed, async (friends, random) => {
        const [{ disk }, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        for (let count = 0; count < 2; count += 1) await friends.rest();
        disk.put(path, HALF);
        if (seed % 2 === 0) await friends.rest();
        else await friends.work(Math.floor(random() * 300));
        // Checked while the file is half written, because the end couldn't show that the guest had
        // it for a moment.
        expect(guest.disk.texts()[path]).toBeUndefined();
        if (seed % 4 === 0) other.disconnect();
        disk.put(path, "all of it\n");
        if (seed % 4 === 0) await friends.rest([friends.devices[0]!, guest]);
      });
      expect(result, `seed ${seed}`).toEqual(sameFile(path, "all of it\n"));
    }
  },
);

it.each(["csv", "png", "json"])(
  "two computers of an owner have what becomes of a .%s file that others don't get so, until it is one for all again",
  async (ending) => {
    const path = `F/x.${ending}`;
    for (let seed = 1; seed <= 12; seed += 1) {
      const result = await filesAfter(seed, async (friends, random) => {
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        one.disk.put(path, "old\n");
        for (let count = 0; count < 2; count += 1) await friends.rest();
        if (seed % 4 === 0) other.disconnect();
        one.disk.put(path, HALF);
        // A rest of all brings a disconnected computer back, too: with seed 4, the other one still
        // has to get the half file here.
        for (let count = 0; count < 2; count += 1) await friends.rest();
        // The owner's computers have the half file, and the guest stays with the last whole one.
        // From here, a whole file from either computer has to make it one for all again.
        expect(friends.devices.map(({ disk }) => disk.texts()[path])).toEqual([HALF, HALF, "old\n"]);
        if (seed % 3 === 0) guest.disconnect();
        if (seed % 5 === 0) one.disconnect();
        await friends.work(Math.floor(random() * 300));
        // Even seeds finish the file where it was broken off, odd ones on the other computer.
        [one, other][seed % 2]!.disk.put(path, "all of it\n");
      });
      expect(result, `seed ${seed}`).toEqual(sameFile(path, "all of it\n"));
    }
  },
);

it.each([
  ["changed", "csv"],
  ["changed", "png"],
  ["renamed", "csv"],
  ["renamed", "png"],
])(
  "a file stays one that a computer has %s (.%s) before it hears that the other one has shared the folder",
  async (what, ending) => {
    const path = `F/x.${ending}`;
    for (let seed = 1; seed <= 8; seed += 1) {
      const result = await filesAfter(seed, async (friends, random) => {
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        one.disk.put(path, "old\n");
        one.disk.put(NOTE, `---\nid: n\n---\n![[x.${ending}]]\n`);
        // The guest isn't started here, and the check further down makes sure that the owner's
        // computers have the file in common before they part.
        for (const device of [one, other]) {
          device.start();
          device.connect();
        }
        await friends.work(2000);
        expect(other.disk.texts()[path]).toBe("old\n");
        other.disconnect();
        if (what === "changed") other.disk.put(path, "old\nnew\n");
        else await other.disk.rename(path, `F/y.${ending}`);
        // Only the first computer and the guest rest, so the other one has changed its file
        // without knowing who else has it by now.
        for (let count = 0; count < 2; count += 1) await friends.rest([one, guest]);
        // It may take in what has left the vault before it knows to where.
        other.connect();
        await friends.work(Math.floor(random() * 300));
      });
      const same = what === "changed" ? sameFile(path, "old\nnew\n") : sameFile(`F/y.${ending}`, "old\n");
      expect(result, `seed ${seed}`).toEqual(same);
    }
  },
);

const COPY = "F/copy.md";
const COPY_OUTSIDE = "copy.md";

/** What the owner's computers have of a note and its copy in the end, and what the guest has: "all | mine". */
interface CopyStory {
  readonly copy: string;
  readonly isPrivate: boolean;
  act?(one: ModelDevice, other: ModelDevice, copy: string): unknown;
  /**
   * The note stands before the bar and the copy after it, so “ | mine” means that the note is gone
   * and the copy is there. Both of the owner's computers have to match this.
   */
  readonly owner: string;
  readonly guest: string;
}

const open = { copy: COPY, isPrivate: false };
const secret = { copy: COPY, isPrivate: true };
const outside = { copy: COPY_OUTSIDE, isPrivate: true };
const rename = (device: ModelDevice, copy: string, from: string, to: string) =>
  device.disk.put(copy, device.disk.texts()[copy]!.replace(from, to));

/** What becomes of a note of which somebody has made a copy in a file manager, and of that copy. */
it.each<readonly [string, CopyStory]>([
  ["", { ...open, owner: "all | mine", guest: "all | " }],
  ["; the copy is deleted", { ...open, act: (_, { disk }) => disk.delete(COPY), owner: "all | ", guest: "all | " }],
  [
    "; the copy takes its place",
    { ...open, act: ({ disk }) => disk.rename(COPY, NOTE), owner: "mine | ", guest: "mine | " },
  ],
  ["; it is deleted", { ...open, act: (_, { disk }) => disk.delete(NOTE), owner: " | mine", guest: " | mine" }],
  [
    "; the copy becomes a note of its own",
    { ...open, act: (one) => rename(one, COPY, "id: n", "id: m"), owner: "all | mine", guest: "all | mine" },
  ],
  ...[secret, outside].flatMap((kind): (readonly [string, CopyStory])[] => {
    // The same five cases run for a private copy inside the folder and for one outside it. What
    // the guest has differs only where the copy takes the place of the note.
    const where = kind === secret ? ", a private one" : ", a private one outside the folder";
    return [
      [where, { ...kind, owner: "all | mine", guest: "all | " }],
      [
        `${where}; the copy is deleted`,
        { ...kind, act: (_, { disk }, copy) => disk.delete(copy), owner: "all | ", guest: "all | " },
      ],
      [
        `${where}; the copy takes its place`,
        // Outside, nothing is gone from the folder: its note has become private. Inside, another file has replaced it.
        {
          ...kind,
          act: ({ disk }, _, copy) => disk.rename(copy, NOTE),
          owner: "mine | ",
          guest: kind === secret ? " | " : "all | ",
        },
      ],
      [`${where}; it is deleted`, { ...kind, act: (_, { disk }) => disk.delete(NOTE), owner: " | mine", guest: " | " }],
      [
        `${where}; the copy becomes a note of its own`,
        { ...kind, act: (one, _, copy) => rename(one, copy, "id: n", "id: m"), owner: "all | mine", guest: "all | " },
      ],
    ];
  }),
])(
  "a shared note that its owner has copied goes on for everybody, and the copy is theirs%s",
  async (_, { copy, isPrivate, act, owner, guest: guests }) => {
    for (let seed = 1; seed <= 8; seed += 1) {
      const friends = new Friends(guestSync, seed, true);
      await onStillPlatform(friends.scheduler, async () => {
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        const rest = async () => {
          for (let count = 0; count < 3; count += 1) await friends.rest();
          return friends.devices.map(({ disk }) => {
            const text = disk.texts();
            // The copy's own line is looked for first, as a copy made late has the other lines as
            // well. A text that is neither the copy nor complete is given as it is, so a failure
            // tells what is in it.
            const wordsOf = (path: string) =>
              text[path]?.includes("mine")
                ? "mine"
                : ["one", "two", "three"].every((word) => text[path]?.includes(word))
                  ? "all"
                  : (text[path] ?? "");
            return `${wordsOf(NOTE)} | ${wordsOf(copy)}`;
          });
        };
        const write = ({ disk }: ModelDevice, path: string, line: string) =>
          disk.put(path, `${disk.texts()[path]}\n${line}\n`);
        one.disk.put(NOTE, `---\nid: n\ntitle: One\n---\n${COPIES_WAIT}`);
        await rest();
        const random = createRandom(seed);
        const pace = [0, 40, 400][Math.floor(random() * 3)]!;
        if (seed % 4 === 0) other.disconnect();
        // Reads the note when the act runs, so a copy has whichever of the three lines had arrived
        // by then. The private line goes in right below the id, and the id itself stays the same
        // in both.
        const copied = () => {
          const text = one.disk.texts()[NOTE]!;
          return isPrivate ? text.replace("id: n\n", `id: n\n${PRIVATE}`) : text;
        };
        const acts = [
          () => one.disk.put(copy, `${copied()}\nmine\n`),
          () => write(one, NOTE, "one"),
          () => write(other, NOTE, "two"),
          () => write(guest, NOTE, "three"),
        ];
        while (acts.length > 0) {
          acts.splice(Math.floor(random() * acts.length), 1)[0]!();
          await friends.work(Math.floor(random() * pace));
        }
        // Before the act of the story, each case has to be in the same state: the note with all
        // three lines everywhere, and the copy with the owner alone, private or not.
        expect(await rest(), `seed ${seed}`).toEqual(["all | mine", "all | mine", "all | "]);
        await act?.(one, other, copy);
        expect(await rest(), `seed ${seed}`).toEqual([owner, owner, guests]);
        expect(friends.devices.map(({ engine }) => engine!.conflicts())).toEqual([[], [], []]);
      });
    }
  },
);

it("two pictures of one name that two people add to one note are each where they were put", async () => {
  for (let seed = 1; seed <= 8; seed += 1) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put(NOTE, "---\nid: n\n---\nfirst\n\nsecond\n\nthird\n");
      for (let count = 0; count < 3; count += 1) await friends.rest();
      // Two people put different pictures at the same path, and each links theirs below another
      // line of the note.
      const add = ({ disk }: ModelDevice, below: string, picture: string) => {
        disk.put("F/party.png", picture);
        disk.put(NOTE, disk.texts()[NOTE]!.replace(`${below}\n`, `${below}\n![[party.png]]\n`));
      };
      add(seed % 2 ? one : other, "first", "red");
      add(guest, "third", "blue");
      for (let count = 0; count < 3; count += 1) await friends.rest();
      for (const { disk } of friends.devices) {
        const texts = disk.texts();
        // Follows each link to the file that it names, in the order of the note. So a picture may
        // have got another name on the way, as long as the red one is shown first and the blue one
        // after it.
        const shown = [...texts[NOTE]!.matchAll(/!\[\[(.*)\]\]/g)].map(([, name]) => texts[`F/${name}`]);
        expect(shown, `seed ${seed}`).toEqual(["red", "blue"]);
      }
    });
  }
});

it("copies of notes from elsewhere in the vault reach the owner’s other computer, and stay deleted, however many they are", async () => {
  const friends = new Friends(guestSync, 1, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const names = Array.from({ length: 55 }, (_, index) => `${index}.md`);
    const rest = async () => {
      for (let count = 0; count < 3; count += 1) await friends.rest();
      return [one, other].map((device) => Object.keys(device.files()).filter((path) => path.startsWith("F/")).length);
    };
    for (const name of names) one.disk.put(name, `---\nid: n${name}\n---\n${COPIES_WAIT}`);
    await rest();
    for (const name of names) one.disk.put(`F/${name}`, one.disk.texts()[name]!);
    expect(await rest()).toEqual([55, 55]);
    for (const name of names) await one.disk.delete(`F/${name}`);
    expect(await rest()).toEqual([0, 0]);
    // The deletions may touch only the copies: the 55 notes outside are still there, and the guest
    // has none of either.
    expect(Object.keys(other.files())).toHaveLength(55);
    expect(guest.files()).toEqual({});
  });
});

const CANVAS = "F/Board.canvas.json";

function setCards({ disk }: ModelDevice, nodes: readonly { readonly id: string }[]): void {
  disk.put(CANVAS, JSON.stringify({ version: 1, nodes, edges: [] }));
}

/**
 * The card takes the id of the note that it points to, so a list of card ids tells which notes are
 * shown.
 */
function cardFor(id: string) {
  const place = { x: 0, y: 0, width: 200, height: 120 };
  return { id, type: "item-card", ...place, props: { target: { kind: "meta", id } } };
}

it("two computers of an owner have a card for a note that isn't shared, with all that others do to that canvas", async () => {
  const cardsOf = ({ disk }: ModelDevice) => JSON.parse(disk.texts()[CANVAS]!).nodes as { readonly id: string }[];
  const namesOf = (device: ModelDevice) => cardsOf(device).map(({ id }) => id);
  // Builds on the cards that this device has right now and rewrites the whole canvas. Cards that
  // haven't arrived yet are missing from what it writes, and must not count as removed.
  const add = (device: ModelDevice, id: string) => setCards(device, [...cardsOf(device), cardFor(id)]);
  const remove = (device: ModelDevice, card: string) =>
    setCards(
      device,
      cardsOf(device).filter(({ id }) => id !== card),
    );
  for (const seed of [12, 20, 25, 31, 81, 299]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      const rest = async () => {
        for (let count = 0; count < 3; count += 1) await friends.rest();
        return friends.devices.map((device) => namesOf(device).sort().join(" "));
      };
      for (const id of ["a", "b", "c", "d", "old"]) one.disk.put(`F/${id}.md`, `---\nid: ${id}\n---\nshared\n`);
      one.disk.put("own.md", "---\nid: own\ntitle: Own\n---\nhush\n");
      one.disk.put("F/Board.md", "---\nid: board\ntitle: Board\ntype: canvas\n---\n");
      setCards(one, [cardFor("old")]);
      await rest();
      const random = createRandom(seed);
      const pace = [0, 40, 400][Math.floor(random() * 3)]!;
      const acts = [
        () => add(one, "own"),
        () => add(one, "a"),
        () => add(other, "b"),
        () => add(guest, "c"),
        () => remove(guest, "old"),
      ];
      while (acts.length > 0) {
        acts.splice(Math.floor(random() * acts.length), 1)[0]!();
        await friends.work(Math.floor(random() * pace));
      }
      const [here, there, theirs] = await rest();
      expect([here, there]).toEqual(["a b c own", "a b c own"]);
      // The guest is only tested for the card of the unshared note here. Once that card has been
      // removed, all three have to have the very same cards.
      expect(theirs).not.toContain("own");
      remove(random() < 0.5 ? one : other, "own");
      add(guest, "d");
      expect(await rest()).toEqual(["a b c d", "a b c d", "a b c d"]);
      expect(friends.devices.map(({ engine }) => engine!.conflicts())).toEqual([[], [], []]);
    });
  }
});

it("nobody else hears of a note that isn't shared by a card that another program writes together with it", async () => {
  for (const seed of [77, 92, 132, 184]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, , guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      const rest = async () => {
        for (let count = 0; count < 3; count += 1) await friends.rest();
      };
      one.disk.put("F/a.md", "---\nid: a\ntitle: A\n---\nshared\n");
      one.disk.put("F/Board.md", "---\nid: board\ntitle: Board\ntype: canvas\n---\n");
      // Only seed 132 skips this, as the others leave a remainder of 1 or 2. There, the canvas
      // first comes into being with the hidden card in it.
      if (seed % 3 > 0) setCards(one, [cardFor("a")]);
      await rest();
      const acts = [
        () => setCards(one, [cardFor("a"), cardFor("hidden")]),
        () => one.disk.put("own.md", "---\nid: hidden\ntitle: Own\n---\nhush\n"),
      ];
      // With seed 77, the card is written before the note it points to; the even seeds write the
      // note first. No work lies between the two in either case.
      for (const act of seed % 2 ? acts : acts.reverse()) act();
      await friends.work(10_000);
      // Kept for the check at the end, which covers what the guest had after 10,000 turns as well
      // as what they have at last.
      const sent = guest.disk.texts()[CANVAS] ?? "";
      await rest();
      expect(sent + guest.disk.texts()[CANVAS]).not.toContain("hidden");
    });
  }
});

it.each([
  ["", "", {}],
  [
    ", with its canvas",
    "type: canvas\n",
    { "Diary.canvas.json": '{"version":1,"nodes":[],"edges":[],"title":"hush"}' },
  ],
  [", with its picture", "banner: pic.png\n", { "pic.png": "hush" }],
])(
  "nobody gets a note that its owner makes private and moves into a shared folder as the line breaks%s",
  async (_, header, besides) => {
    for (const turns of [36, 44, 56, 72]) {
      const friends = new Friends(guestSync, 1, true);
      await onStillPlatform(friends.scheduler, async () => {
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        const note = `---\nid: diary\n${header}---\nhush\n`;
        const files = Object.entries({ ...besides, "Diary.md": note });
        for (const [path, text] of files) one.disk.put(path, text);
        for (let count = 0; count < 2; count += 1) await friends.rest();
        one.disconnect();
        // Moved first and hidden only afterwards, both off line. So the vault goes through a
        // moment in which the note lies in the shared folder without its private line.
        for (const [path] of files) await one.disk.rename(path, `F/${path}`);
        one.disk.put("F/Diary.md", note.replace("id", `${PRIVATE}id`));
        await friends.work(200);
        // The line holds for a few turns only. The others then rest with just what got through in
        // that time, which must not be the private words.
        one.connect();
        await friends.work(turns);
        one.disconnect();
        for (let count = 0; count < 2; count += 1) await friends.rest([other, guest]);
        expect(has(guest.disk.texts(), "hush"), `after ${turns} turns`).toBe(false);
        await friends.rest();
        expect(other.disk.texts()["F/Diary.md"]).toContain(PRIVATE);
      });
    }
  },
);

it("History tells that a program of this computer has put a link into a shared note, though it took nothing out", async () => {
  const friends = new Friends(guestSync, 1, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other] = friends.devices as [ModelDevice, ModelDevice];
    one.disk.put(NOTE, "---\nid: n\ntitle: One\n---\nold\n");
    for (let count = 0; count < 2; count += 1) await friends.rest();
    const versions: number[][] = [];
    // The first line is plain words and leaves no version behind; the second is a link and makes
    // one, on the computer where it was written and nowhere else. That gives the rows 0, 0, 0 and
    // 1, 0, 0.
    for (const line of ["words\n", "![[c.png]]\n"]) {
      one.disk.put(NOTE, one.disk.texts()[NOTE] + line);
      await friends.rest();
      const isKept = (path: string) => path.startsWith(".quimbel/versions/n/") && path.includes("external-disk");
      versions.push(friends.devices.map(({ disk }) => Object.keys(disk.texts()).filter(isKept).length));
    }
    expect(other.disk.texts()[NOTE]).toContain("c.png");
    expect(versions).toEqual([
      [0, 0, 0],
      [1, 0, 0],
    ]);
  });
});

it.each([
  ["changed on the other one", true],
  ["as it was", false],
])(
  "an owner's computers have the same, where one of them leaves a copy for everybody in place of a private note, %s",
  async (_, isChanged) => {
    const friends = new Friends(guestSync, 1, false);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put(NOTE, `---\nid: n\n${PRIVATE}---\nhush\n`);
      for (let count = 0; count < 3; count += 1) await friends.rest();
      // The engine is stopped, so the deletion and the new copy with the same id are found only
      // when it runs again.
      other.kill();
      await other.disk.delete(NOTE);
      other.disk.put("F/open.md", "---\nid: n\n---\nopen\n");
      if (isChanged) change(one, "hush\n", "hush\nhush, too\n");
      await friends.rest([one]);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      // A private note that was changed meanwhile outlives its deletion and lies beside the open
      // copy. Unchanged, it goes.
      expect(Object.keys(one.files())).toEqual(isChanged ? [NOTE, "F/open.md"] : ["F/open.md"]);
      expect(other.files()).toEqual(one.files());
      expect(guest.files()).toEqual({ "F/open.md": "---\nid: n\n---\nopen\n" });
    });
  },
);

it.each([3, 8, 11])(
  "a note without an id is there once, and private, if one computer hides it while the other moves and changes it: %i",
  async (seed) => {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other] = friends.devices as [ModelDevice, ModelDevice];
      one.disk.put("F/plain.md", "hush\n");
      for (let count = 0; count < 3; count += 1) await friends.rest();
      await other.disk.rename("F/plain.md", "F/G/plain.md");
      other.disk.put("F/G/plain.md", "hush\nmore\n");
      // Gives 3, 2 and 5 turns for the seeds 3, 8 and 11, so the first computer hides the note at
      // its old path soon after the other one has moved it.
      await friends.work(seed % 6);
      one.disk.put("F/plain.md", `---\n${PRIVATE}---\nhush\n`);
      for (let count = 0; count < 3; count += 1) await friends.rest();
      // There has to be one file with both changes, the private line and “more”, although the note
      // has no id that could tie them together.
      expect(Object.values(one.files())).toEqual([`---\n${PRIVATE}---\nhush\nmore\n`]);
      expect(other.files()).toEqual(one.files());
    });
  },
);

it("a note that was private for a moment stays as its owner left it, though their other computer hears of that moment last", async () => {
  for (const seed of [14, 17]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const note = "---\nid: note\ntitle: Note\n---\nwords\n";
      const [one] = friends.devices as [ModelDevice];
      one.disk.put(NOTE, note);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      one.disk.put(NOTE, note.replace("title", `${PRIVATE}title`));
      await friends.work(100);
      one.disk.put(NOTE, one.disk.texts()[NOTE]!.replace(PRIVATE, ""));
      for (let count = 0; count < 2; count += 1) await friends.rest();
      expect(friends.devices.map(({ disk }) => disk.texts()[NOTE])).toEqual([note, note, note]);
    });
  }
});

it.each(["before", "as"])(
  "whoever comes later gets nothing of a private note about whose files its owner was asked %s it became private",
  async (when) => {
    const friends = new Friends(guestSync, 1, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      const rest = async (...devices: readonly ModelDevice[]) => {
        for (let count = 0; count < 2; count += 1) await friends.rest(devices);
      };
      const write = ({ disk }: ModelDevice, maker: string) => {
        disk.put("F/Board.canvas.json", JSON.stringify({ version: 1, nodes: [], edges: [], maker }));
        disk.put("F/list.csv", `a,b\n1,${maker}\n`);
      };
      const hide = () => {
        for (const note of [NOTE, "F/Board.md"])
          one.disk.put(note, one.disk.texts()[note]!.replace("title", `${PRIVATE}title`));
      };
      makeBoard(one, "ada");
      one.disk.put(NOTE, "---\nid: note\ntitle: Note\n---\n![[list.csv]]\n");
      write(one, "ada");
      // The guest is in no rest until the question is open, so they come as somebody new.
      await rest(one, other);
      one.disconnect();
      write(other, "eve");
      await friends.work(600);
      write(one, "bea");
      // In the one case, the notes become private before the computers meet with their two
      // versions; in the other, only after the question has come up.
      if (when === "as") hide();
      await rest(one, other);
      if (when === "before") hide();
      await rest(one, other);
      // Without an open question, the check on the guest below would prove nothing.
      expect(one.engine!.conflicts()).not.toEqual([]);
      await rest(one, other, guest);
      expect(Object.keys(guest.disk.texts()).filter((path) => /Board|list|note/.test(path))).toEqual([]);
      const asked = one.engine!.conflicts();
      for (const { path, conflictId = "" } of asked)
        one.engine!.resolveConflict({ path, conflictId, resolution: "keep-incoming" });
      await rest(one, other, guest);
      for (const { disk } of [one, other]) expect(disk.texts()["F/list.csv"]).toContain("eve");
    });
  },
);

it("what somebody writes in a note as they move it into a shared folder is on their other computer a moment later", async () => {
  for (let seed = 1; seed <= 8; seed += 1) {
    const friends = new Friends(guestSync, seed, true);
    const { scheduler } = friends;
    await onStillPlatform(scheduler, async () => {
      const [one, other] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      for (const words of ["", "before\n"]) {
        one.disk.put("note.md", `---\nid: n\n---\n${words}`);
        for (let count = 0; count < 3; count += 1) await friends.rest();
      }
      await one.disk.rename("note.md", NOTE);
      one.disk.put(NOTE, "---\nid: n\n---\nbefore\nafter\n");
      const moved = scheduler.now();
      // Works turn by turn so that the clock can be read as soon as the line arrives. The limit of
      // 8000 is time on the scheduler, not a number of turns.
      while (!other.disk.texts()[NOTE]?.includes("after")) await friends.work(1);
      expect(scheduler.now() - moved, `seed ${seed}`).toBeLessThan(8000);
    });
  }
});

it("a note is one, and private, that one computer moves into a shared folder, one makes private and one moves out again", async () => {
  for (const seed of [254, 266]) {
    const friends = new Friends(folderSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, third] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      one.disk.put("note.md", "---\nid: n\n---\nhush\n");
      for (let count = 0; count < 2; count += 1) await friends.rest();
      const random = createRandom(seed);
      await one.disk.rename("note.md", NOTE);
      await friends.work(Math.floor(random() * 100));
      other.disk.put(visibleFiles(other)[0]!, `---\nid: n\n${PRIVATE}---\nhush\n`);
      // The third computer can only move the note out again once it has it in the folder.
      while (third.disk.texts()[NOTE] === undefined) await friends.work(1);
      await friends.work(Math.floor(random() * 12));
      await third.disk.rename(NOTE, "note.md");
      for (let count = 0; count < 3; count += 1) await friends.rest();
      for (const device of friends.devices) {
        // Only the number of files and the private line are checked, as the note may end at either
        // path.
        expect(visibleFiles(device).map((path) => device.disk.texts()[path])).toEqual([
          expect.stringContaining(PRIVATE),
        ]);
      }
    });
  }
});

it.each<readonly [string, (one: ModelDevice) => unknown]>([
  ["gives", ({ disk }) => disk.rename(NOTE, "F/note.txt")],
  ["copies under", ({ disk }) => disk.put("F/note.txt", disk.texts()[NOTE]!)],
  ["copies over a shared file with", ({ disk }) => disk.put("F/shared.txt", disk.texts()[NOTE]!)],
])("a private note stays so that another program %s another ending", async (_, act) => {
  const friends = new Friends(guestSync, 1, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    one.disk.put(NOTE, `---\nid: n\n${PRIVATE}---\nhush\n`);
    one.disk.put("F/shared.txt", "shared\n");
    for (let count = 0; count < 2; count += 1) await friends.rest();
    await act(one);
    for (let count = 0; count < 2; count += 1) await friends.rest();
    const files = Object.entries(one.files()).filter(([path]) => path.endsWith(".txt"));
    expect(other.files()).toMatchObject(Object.fromEntries(files));
    // Makes sure that the private words are in a file with the new ending at all; otherwise the
    // check on the guest would pass for nothing.
    expect(has(Object.fromEntries(files), "hush")).toBe(true);
    // In the last case, the owner's file of that name now has private words. The guest stays with
    // the text that was shared before.
    expect(guest.files()).toEqual({ "F/shared.txt": "shared\n" });
  });
});

it.each<readonly [string, string, string, boolean]>([
  ["copies", "F/Diary", "F/Diary.canvas copy.json", false],
  ["moves to a name of its own", "F/Diary", "F/board.json", true],
  ["copies into a shared folder", "Diary", "F/board.json", false],
  ["moves into a shared folder", "Diary", "F/board.json", true],
])("a private note’s canvas stays private that another program %s", async (_, note, to, isMoved) => {
  for (const seed of [1, 2, 3]) {
    const friends = new Friends(guestSync, seed, true);
    await onStillPlatform(friends.scheduler, async () => {
      const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
      const canvas = `${note}.canvas.json`;
      const text = JSON.stringify({ version: 1, nodes: [], edges: [], words: "hush" });
      one.disk.put(canvas, text);
      one.disk.put(`${note}.md`, `---\nid: n\ntitle: Diary\ntype: canvas\n${PRIVATE}---\n`);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      // After a move, the canvas lies under a name that no note has, and after a copy, there are
      // two of them. In both cases, only the owner's computers may have it.
      if (isMoved) await one.disk.rename(canvas, to);
      else one.disk.put(to, text);
      for (let count = 0; count < 2; count += 1) await friends.rest();
      expect([one, other].map(({ disk }) => disk.texts()[to])).toEqual([text, text]);
      expect(guest.files()).toEqual({});
    });
  }
});

it("what another program makes of private notes and pictures stays private, and what came with them to a folder goes to everybody", async () => {
  const friends = new Friends(guestSync, 1, true);
  await onStillPlatform(friends.scheduler, async () => {
    const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
    const rest = async () => {
      for (let count = 0; count < 2; count += 1) await friends.rest();
    };
    // Both pictures of this name come in the same go, before the first rest, though the note shows
    // only the png. So the jpg doesn't count as made from it and goes to everybody.
    one.disk.put("F/both.png", "both");
    one.disk.put("F/both.jpg", "both as well");
    one.disk.put(NOTE, `---\nid: n\n${PRIVATE}---\n![[scan.png]] ![[both.png]]\n`);
    one.disk.put("F/scan.png", "red");
    await rest();
    one.disk.put("F/scan.jpg", "dark red");
    one.disk.put("F/scanner.jpg", "green");
    // Three of these have the name of the note, alone or with an addition after a dash, in large
    // or small letters. “notes.txt” only begins like it and is for everybody, just as scanner.jpg
    // is beside scan.png.
    for (const name of ["note.txt", "Note-final.html", "note.csv", "notes.txt"]) one.disk.put(`F/${name}`, name);
    await rest();
    expect(other.files()).toEqual(one.files());
    expect(guest.files()).toEqual({
      "F/both.jpg": "both as well",
      "F/scanner.jpg": "green",
      "F/notes.txt": "notes.txt",
    });
  });
});

it.each<readonly [string, (one: ModelDevice) => unknown]>([
  ["deletes", ({ disk }) => disk.delete("F/Board.md")],
  ["moves", ({ disk }) => disk.rename("F/Board.md", "F/Mine.md")],
])(
  "nobody gets the canvas of a private note that another program %s alone, whoever makes one of its name",
  async (_, act) => {
    for (const seed of [1, 2, 3]) {
      const friends = new Friends(guestSync, seed, true);
      await onStillPlatform(friends.scheduler, async () => {
        const [one, other, guest] = friends.devices as [ModelDevice, ModelDevice, ModelDevice];
        makeBoard(one, "ada", PRIVATE);
        for (let count = 0; count < 2; count += 1) await friends.rest();
        await act(one);
        for (let count = 0; count < 2; count += 1) await friends.rest();
        [one, other, guest][seed % 3]!.disk.put("F/Board.md", "---\nid: new\ntitle: Board\n---\n");
        for (let count = 0; count < 2; count += 1) await friends.rest();
        // The new note goes to the guest without the old canvas beside it, which is still with the
        // owner.
        expect(Object.keys(guest.files())).toEqual(["F/Board.md"]);
        expect(has(other.files(), "ada")).toBe(true);
      });
    }
  },
);
