/*
 * Renames and moves folders in a test vault whose ignore file says what stays on this device, then
 * compares the whole text of that file. The table makes one change per row. The second test
 * attaches a sync client that records, when it is told to take the rules, what they are and
 * whether the old folder still exists.
 */
import { expect, it } from "vitest";
import { noteText, openTestVault } from "../test-vault";

/**
 * `Private/` and `Temp/` have no leading slash and match at any depth, while the two `/Work/`
 * rules hold for one path. So Private moved into Work needs no new rule: `Work/Private` is covered
 * already.
 */
const RULES = "# mine\nPrivate/\n/Work/Secret/\n/Work/list.csv\nTemp/\n";

it.each<readonly [string, (data: Awaited<ReturnType<typeof openTestVault>>["data"]) => Promise<unknown>, string]>([
  ["renamed", (data) => data.renameFolder("Private", "Diary"), RULES.replace("Private/", "/Diary/")],
  ["moved", (data) => data.moveFolder("Private", "Work"), RULES],
  ["in one that is renamed", (data) => data.renameFolder("Work", "Job"), RULES.replaceAll("/Work/", "/Job/")],
  ["taken out of another", (data) => data.moveFolder("Private/Old", ""), RULES.replace("Private/", "/Old/\nPrivate/")],
  [
    "back",
    async (data) => {
      await data.renameFolder("Work", "Job");
      await data.renameFolder("Job", "Work");
    },
    RULES,
  ],
  ["left where it is", (data) => data.renameFolder("Private", "Work").catch(() => {}), RULES],
  ["a file", (data) => data.renameVaultFile("Work/list.csv", "all.csv"), RULES.replace("list", "all")],
])("keeps on this device what lies there once it is %s, before it moves", async (_, move, expected) => {
  const { data, text } = await openTestVault({
    ".quimbelignore": RULES,
    "Private/a.md": noteText("a", "A", ""),
    "Private/Old/b.md": noteText("b", "B", ""),
    "Work/Secret/c.md": noteText("c", "C", ""),
    "Work/list.csv": "1\n",
    "Temp/d.md": noteText("d", "D", ""),
    "Other/Temp/e.md": noteText("e", "E", ""),
  });
  await move(data);
  expect(await text(".quimbelignore")).toBe(expected);
});

it("has sync know the rule before the folder moves", async () => {
  const { data, fs, text } = await openTestVault({ ".quimbelignore": RULES, "Private/a.md": noteText("a", "A", "") });
  const known: (readonly [rules: string | null, isThere: boolean])[] = [];
  const record = async (path: string) => ({ path });
  data.attachSyncClient({
    beginLocalWrite: record,
    commitLocalWrite: async () => {},
    abortLocalWrite: async () => {},
    async takeIgnoreRules() {
      // Reads both at the moment of the call. The first call has to find the new rule beside the
      // old one with the folder unmoved, the second the new rule alone with `Private` gone.
      known.push([await text(".quimbelignore"), (await fs.stat("Private")) !== null]);
    },
  });
  await data.renameFolder("Private", "Diary");
  expect(known).toEqual([
    [RULES.replace("Private/", "/Diary/\nPrivate/"), true],
    [RULES.replace("Private/", "/Diary/"), false],
  ]);
});
