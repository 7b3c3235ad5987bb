/*
 * Opens notes that embed other notes, sounds and documents, and checks that writing in an embed
 * changes the embedded file and not the note around it. Keys go to the embed that was clicked
 * last, so the order of clicks decides which file changes. Files are compared as a whole or
 * without their header, which also shows what must stay as it was. A helper builds the sound file
 * in memory.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The embeds differ on purpose: a section, a single block, the note itself, a note that has no
 * file, and a whole note.
 */
const trip = `---
id: trip
title: Trip
---
Before

![[Packing#Clothes]]

Between

![[Rules#^rule-one]]

![[Trip]]

![[Later]]

![[Menu]]
`;
const packing = "---\nid: packing\ntitle: Packing\n---\n# Clothes\n- two shirts\n- socks\n\n# Papers\nPassport\n";
const rules = "---\nid: rules\ntitle: Rules\n---\nFirst rule ^rule-one\n\nSecond\n";
const menu = "---\nid: menu\ntitle: Menu\n---\nSoup\n";

it("edits embedded notes where they stand", async () => {
  const files = { "Trip.md": trip, "Packing.md": packing, "Rules.md": rules, "Menu.md": menu };
  const application = await Application.share(files);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  const read = async (name: string) => (await application.read(name))?.replace(/^---\n.*?\n---\n/s, "");

  const clothes = page.getByRole("textbox", { name: "Embedded text of Packing" });
  await clothes.getByText("socks").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" of wool");
  // Two Enters leave the list: the text expected below has an empty line after the last item and
  // no third bullet.
  await page.keyboard.press("Enter");
  await page.keyboard.press("Enter");
  // A heading ends the section, but not while it is being written.
  await page.keyboard.type("# Food");
  await page.keyboard.press("Enter");
  await page.keyboard.type("bread");
  await expect
    .poll(() => read("Packing.md"))
    .toBe("# Clothes\n- two shirts\n- socks of wool\n\n# Food\nbread\n\n# Papers\nPassport\n");

  const rule = page.getByRole("textbox", { name: "Embedded text of Rules" });
  await rule.click();
  // Once the caret is in another embed, the first one shrinks to its section again. "# Food" now
  // begins the next section, so it disappears here though it is in the file.
  await expect.poll(() => clothes.innerText()).not.toContain("Food");
  await page.getByText("All of it is in “Packing”").waitFor();
  await page.keyboard.press("End");
  await page.keyboard.type(" holds");
  // End stops before the block's id, so the word goes in between: "First rule holds ^rule-one".
  // Typed behind the id, it would break the link to the block.
  await expect.poll(() => read("Rules.md")).toBe("First rule holds ^rule-one\n\nSecond\n");
  // A pause between two letters begins another step.
  for (const _ of " holds") await page.keyboard.press("Control+z");
  // Six undos suffice for six characters, however they were grouped. Any left over must not change
  // the restored text.
  await expect.poll(() => read("Rules.md")).toBe("First rule ^rule-one\n\nSecond\n");

  // The note can't be shown within itself without end, so a link stands in its place. The message
  // after it belongs to `Later`.
  await page.getByRole("link", { name: "Open “Trip” in full editor" }).waitFor();
  await page.getByText("Note not found").waitFor();

  const whole = page.getByRole("textbox", { name: "Embedded text of Menu" });
  await whole.getByText("Soup").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" and bread");
  await expect.poll(() => read("Menu.md")).toBe("Soup and bread\n");
  // To the beginning of the text, out of the embed, and into the source of the one above.
  for (let row = 0; row < 3; row += 1) await page.keyboard.press("ArrowUp");
  // The brackets show as text when the caret reaches them, which tells that it has left the embed.
  await page.getByText("![[Later]]").waitFor();
  // Compared with its header, so even a new time of change in the outer note would fail.
  expect(await application.read("Trip.md"), "The note around stays as it was").toBe(trip);
});

it("shows a file from elsewhere as it is, and makes it a note when somebody writes in it", async () => {
  const files = {
    "Shopping.md": "---\nid: shopping\ntitle: Shopping\n---\nTop\n\n![[Old list]]\n",
    "Old list.md": "bread\n",
  };
  const application = await Application.share(files);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Shopping" }).first().click();
  const bread = page.getByText("bread", { exact: true });
  await bread.waitFor();
  // Read after the text is on the page: showing a file must not give it a header.
  expect(await application.read("Old list.md")).toBe("bread\n");
  await bread.hover();
  // The button stays down while the focus is read, since a release could already have put it
  // right.
  await page.mouse.down();
  const focused = await page.evaluate(() => document.activeElement?.textContent?.trim());
  expect(focused, "The caret of the note around stays out of it").toBe("bread");
  await page.mouse.up();
  await page.getByRole("textbox", { name: "Embedded text of Old list" }).waitFor();
  await page.keyboard.press("End");
  await page.keyboard.type(" and jam");
  // The line break before "bread" shows that a header now stands above the old text.
  await expect.poll(() => application.read("Old list.md")).toMatch(/\nbread and jam\n$/);
});

it("plays embedded sounds in the note, and links to what it can't show", async () => {
  const application = await Application.share({
    "Talk.md":
      "---\nid: talk\ntitle: Talk\n---\nFirst\n\n![[clip.wav]]\n\n![[gone.mp3]]\n\nRead ![[paper.pdf|the paper]] too\n" +
      "\nA line\n".repeat(200),
    "clip.wav": silence(60 * 8000),
    "paper.pdf": "%PDF-1.4",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Talk" }).click();
  await page.getByRole("button", { name: "Play clip.wav" }).click();
  const player = page.locator(".cm-content audio");
  // 480000 samples at 8000 a second make 60 seconds. The 200 lines below push the player far out
  // of sight later on.
  await expect.poll(() => player.evaluate((audio: HTMLAudioElement) => audio.duration)).toBe(60);
  // Whoever listens writes on below, where the player is out of sight.
  await page.getByText("First", { exact: true }).click();
  await page.keyboard.press("Control+End");
  await player.waitFor({ state: "detached" });
  await page.keyboard.press("Control+Home");
  // It may only be about to begin.
  await expect.poll(() => player.evaluate((audio: HTMLAudioElement) => audio.paused)).toBe(false);
  await page.getByRole("button", { name: "Play gone.mp3" }).click();
  await page.getByText("Embedded file not found: gone.mp3").waitFor();
  await page.getByText("Read the paper too", { exact: true }).waitFor();
});

/** A sound file of 8000 samples a second. */
function silence(samples: number): Uint8Array {
  // The header takes 44 bytes and each sample one. The fill value 128 is the middle of unsigned
  // 8-bit sound, which is silence.
  const bytes = Buffer.alloc(44 + samples, 128);
  bytes.write("RIFF    WAVEfmt ", "latin1");
  // Overwrites the four spaces after "RIFF". The size leaves out the first 8 bytes: 480036 for a
  // file of 480044.
  bytes.writeUInt32LE(36 + samples, 4);
  for (const [at, value] of [
    [16, 16],
    [20, 0x10001],
    [24, 8000],
    [28, 8000],
    [32, 0x80001],
    [40, samples],
  ] as const) {
    // Some values fill two neighbouring 16-bit fields at once. The low half comes first, so
    // 0x80001 at 32 puts 1 there and 8 at 34.
    bytes.writeUInt32LE(value, at);
  }
  bytes.write("data", 36, "latin1");
  return bytes;
}
