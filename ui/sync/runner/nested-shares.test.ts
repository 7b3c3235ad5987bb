import { expect, it } from "vitest";
import { join, openVault, signUp } from "../../../dev/test-owned-shares";
import { createTestCore } from "../../../server/test-core";
import { noteText } from "../../vault/data-layer/test-vault";
import { OwnerShares } from "../share/owner-shares";

it.each([
  ["while it is open", false],
  ["while it is closed", true],
])(
  "gives a shared folder that a file manager moves into another one %s to nobody new, until it is shared no longer",
  async (_, isClosed) => {
    const core = createTestCore();
    const rita = await signUp(core, "rita");
    const { data, fs, people, share, engines, health, stop, restart } = await openVault(core, {
      "Recipes/Soup.md": noteText("soup", "Soup", "hot [[Goulash]] ![[List.csv]]"),
      "Recipes/Goulash.md": noteText("goulash", "Goulash", "hotter"),
      "Recipes/List.csv": "salt",
      "Team/Plan.md": noteText("plan", "Plan", "one"),
    });
    const recipes = await share({ sourcePath: "Recipes", name: "Recipes" });
    const team = await share({ sourcePath: "Team", name: "Team" });
    const invitee = await people.resolveInvitee(team, rita.email);
    await people.createInvite({ shareSpaceId: team, invitee, role: "editor" });
    const hers = await join(core, rita);
    const herFiles = () => Object.keys(hers.texts()).filter((path) => path.startsWith("Team/"));
    await expect.poll(herFiles).toEqual(["Team/Plan.md"]);
    await expect.poll(() => engines().every(({ isSettled }) => isSettled)).toBe(true);

    await data._catchUpVault();
    if (isClosed) await stop();
    await fs.renameDir("Recipes", "Team/Recipes");
    fs.put("Team/Later.md", noteText("later", "Later", "two"));
    if (isClosed) restart();
    await expect.poll(herFiles).toContain("Team/Later.md");
    expect(herFiles()).not.toContain("Team/Recipes/List.csv");
    await data._catchUpVault();
    const [inner, outer] = ["online", "around-another"];
    await expect.poll(health).toEqual({ [recipes]: inner, [team]: outer });
    fs.put("Team/Last.md", noteText("last", "Last", "three"));
    await expect.poll(herFiles).toContain("Team/Last.md");
    expect(herFiles().toSorted()).toEqual(["Team/Last.md", "Team/Later.md", "Team/Plan.md"]);

    await new OwnerShares(data).stop(recipes);
    await expect.poll(herFiles).toContain("Team/Recipes/Soup.md");
    await expect.poll(health).toEqual({ [team]: "online" });
  },
);
