/*
 * Shares two folders of one vault, lets a second person into only one of them, and checks which
 * files reach her once the other folder lies inside that one. Every test starts from
 * `shareTwoFolders`, then moves or writes files as a file manager, another device or the invited
 * person would. Syncing goes on in the background, so results are polled. Where a file must not
 * arrive, one written later often serves as a marker: only once that is there does the absence
 * mean something.
 */
import { expect, it, vi } from "vitest";
import { join, openVault, signUp } from "../../../dev/test-owned-shares";
import { createTestCore } from "../../../server/test-core";
import { noteText } from "../../vault/data-layer/test-vault";
import { OwnerShares } from "../share/owner-shares";

/** "Recipes", which nobody else has, and "Team", which Rita has, too. */
async function shareTwoFolders() {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const vault = await openVault(core, {
    "Recipes/Soup.md": noteText("soup", "Soup", "hot [[Goulash]] ![[List.csv]]"),
    "Recipes/Goulash.md": noteText("goulash", "Goulash", "hotter"),
    "Recipes/List.csv": "salt",
    "Team/Plan.md": noteText("plan", "Plan", "one"),
  });
  const { people, share, engines } = vault;
  const recipes = await share({ sourcePath: "Recipes", name: "Recipes" });
  const team = await share({ sourcePath: "Team", name: "Team" });
  // Nobody is invited to "Recipes", so any of its files that Rita gets can only have come to her
  // through "Team".
  const invitee = await people.resolveInvitee(team, rita.email);
  await people.createInvite({ shareSpaceId: team, invitee, role: "editor" });
  const hers = await join(core, rita);
  const herFiles = () => Object.keys(hers.texts()).filter((path) => path.startsWith("Team/"));
  await expect.poll(herFiles).toEqual(["Team/Plan.md"]);
  await expect.poll(() => engines().every(({ isSettled }) => isSettled)).toBe(true);
  return { ...vault, recipes, team, hers, herFiles };
}

it.each([
  ["while it is open", false],
  ["while it is closed", true],
])(
  "gives a shared folder that a file manager moves into another one %s to nobody new, until it is shared no longer",
  async (_, isClosed) => {
    const { data, fs, health, stop, restart, recipes, team, herFiles } = await shareTwoFolders();
    await data._catchUpVault();
    if (isClosed) await stop();
    await fs.renameDir("Recipes", "Team/Recipes");
    // No record knows this note, so neither an id nor content gives it away. If "Recipes" is still
    // recorded at its old place, `hasAnother` goes by the neighbours: Soup.md, Goulash.md and
    // List.csv all lie here, and 3 * 2 > 3.
    fs.put("Team/Recipes/Stew.md", noteText("stew", "Stew", "new"));
    fs.put("Team/Later.md", noteText("later", "Later", "two"));
    if (isClosed) restart();
    await expect.poll(herFiles).toContain("Team/Later.md");
    // A table has no note id, so its content or its place must tell whose it is.
    expect(herFiles()).not.toContain("Team/Recipes/List.csv");
    await data._catchUpVault();
    const [inner, outer] = ["online", "around-another"];
    await expect.poll(health).toEqual({ [recipes]: inner, [team]: outer });
    fs.put("Team/Last.md", noteText("last", "Last", "three"));
    await expect.poll(herFiles).toContain("Team/Last.md");
    expect(herFiles().toSorted()).toEqual(["Team/Last.md", "Team/Later.md", "Team/Plan.md"]);

    // With the inner share gone, nothing claims these paths before "Team" does, and its people get
    // the files after all.
    await new OwnerShares(data).stop(recipes);
    await expect.poll(herFiles).toContain("Team/Recipes/Soup.md");
    await expect.poll(health).toEqual({ [team]: "online" });
  },
);

it.each([
  ["within that one", "Team/Food"],
  ["out of it", "Food"],
])(
  "lets what is still written where a shared folder lay in another one follow it, once another device has moved it %s",
  async (_, to) => {
    const { data, fs, health, recipes, team, herFiles } = await shareTwoFolders();
    await data._catchUpVault();
    await fs.renameDir("Recipes", "Team/Recipes");
    await data._catchUpVault();
    await expect.poll(health).toEqual({ [recipes]: "online", [team]: "around-another" });

    const write = (name: string) => {
      fs.put(`Team/Recipes/${name}.md`, noteText(name, name, `![[${name}.csv]]`));
      fs.put(`Team/Recipes/${name}.csv`, name);
      return data._catchUpVault();
    };
    // Bound before the spy is set, so that it still reaches the real method. The spy removes
    // itself on its first call: just one rename is followed by a write to the old place, in the
    // midst of the move.
    const rename = fs.rename.bind(fs);
    const follow = vi.spyOn(fs, "rename").mockImplementation(async (...move) => {
      follow.mockRestore();
      await rename(...move);
      await write("Early");
    });
    await new OwnerShares(data).moveFolders((path) => path.replace("Team/Recipes", to));
    await expect.poll(() => fs.texts()[`${to}/Early.csv`]).toBe("Early");
    // The same note is changed in both places, with one id. The late text has to be merged into
    // this one, not put beside it under a numbered name.
    fs.put(`${to}/Soup.md`, noteText("soup", "Soup", "hot [[Goulash]] ![[List.csv]]\n\nwith bread"));
    fs.put("Team/Recipes/Soup.md", noteText("soup", "Soup", "very hot [[Goulash]] ![[List.csv]]"));
    await write("Late");
    fs.put("Team/Last.md", noteText("last", "Last", "two"));
    await expect.poll(() => fs.texts()[`${to}/Late.csv`]).toBe("Late");
    // Last.md was written after Early and Late, and the exact list shows that neither leaked to
    // her from the place that was left.
    await expect.poll(herFiles).toEqual(["Team/Last.md", "Team/Plan.md"]);
    await expect.poll(() => fs.texts()[`${to}/Soup.md`]).toMatch(/very hot[\s\S]*with bread/);
    expect(Object.keys(fs.texts()).filter((path) => /Soup/.test(path) && !path.startsWith("."))).toEqual([
      `${to}/Soup.md`,
    ]);
  },
);

it.each([
  ["lies elsewhere in theirs", "Team/Food"],
  ["lies elsewhere", "Food"],
  ["is shared no longer", null],
])("leaves what others put where a shared folder lies in theirs to them until it %s", async (_, to) => {
  const { data, fs, health, stop, restart, recipes, team, hers, herFiles } = await shareTwoFolders();
  await data._catchUpVault();
  await fs.renameDir("Recipes", "Team/Recipes");
  await data._catchUpVault();
  const areBothHere = () => expect.poll(health).toEqual({ [recipes]: "online", [team]: "around-another" });
  await areBothHere();
  // To Rita this is an ordinary folder of "Team". On the owner's device the same path belongs to
  // "Recipes", so her note can't be put there yet.
  hers.put("Team/Recipes/Hers.md", noteText("hers", "Hers", "one"));
  hers.put("Team/Later.md", noteText("later", "Later", "two"));
  await expect.poll(() => fs.texts()["Team/Later.md"]).toContain("two");
  // The next lines begin after it.
  for (let starts = 0; starts < 2; starts += 1) {
    await stop();
    restart();
    await areBothHere();
  }
  expect(fs.texts()["Team/Recipes/Hers.md"]).toBeUndefined();
  const shares = new OwnerShares(data);
  await (to === null ? shares.stop(recipes) : shares.moveFolders((path) => path.replace("Team/Recipes", to)));
  await expect.poll(() => fs.texts()["Team/Recipes/Hers.md"]).toContain("one");
  // Her note belongs to "Team", whose people know it by this path. It must not be taken for
  // something written late that has to follow "Recipes".
  if (to !== null) expect(fs.texts()[`${to}/Hers.md`]).toBeUndefined();
  expect(herFiles()).toContain("Team/Recipes/Hers.md");
});

it("takes a note from the people of a shared folder that moves into another one inside it", async () => {
  const { data, fs, engines, recipes, team, health, herFiles } = await shareTwoFolders();
  await data._catchUpVault();
  await fs.renameDir("Recipes", "Team/Recipes");
  await data._catchUpVault();
  await expect.poll(health).toEqual({ [recipes]: "online", [team]: "around-another" });
  await fs.rename("Team/Plan.md", "Team/Recipes/Plan.md");
  // Rita doesn't have "Recipes", so the note leaves her vault, while the owner keeps the file.
  await expect.poll(herFiles).toEqual([]);
  await expect.poll(() => engines().every(({ isSettled }) => isSettled)).toBe(true);
  expect(fs.texts()["Team/Recipes/Plan.md"]).toContain("one");
});
