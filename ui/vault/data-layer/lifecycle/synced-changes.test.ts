import { expect, it } from "vitest";
import type { VaultIndexChangeEvent } from "../../index/changes";
import { noteText, openTestVault } from "../test-vault";

it("takes in what sync wrote, moved and deleted with one event, and what moved stays the same", async () => {
  const { data, fs } = await openTestVault({
    "a.md": noteText("a", "Plan", "See [[Road]]."),
    "b.md": noteText("b", "Road"),
    "c.md": noteText("c", "Old"),
    "photo.png": "p",
  });
  const events: VaultIndexChangeEvent[] = [];
  data.onVaultChange((event) => events.push(event));
  await fs.rename("b.md", "way/b.md");
  await fs.rename("photo.png", "way/photo.png");
  await fs.write("a.md", new TextEncoder().encode(noteText("a", "Plan B", "See [[Road]].")));
  await fs.delete("c.md");
  await data.applySyncedPathChanges([
    { kind: "move", from: "b.md", to: "way/b.md" },
    { kind: "move", from: "photo.png", to: "way/photo.png" },
    { kind: "upsert", path: "a.md" },
    { kind: "delete", path: "c.md" },
  ]);
  expect(data.listAllMeta().map(({ id, title, subdir }) => [id, title, subdir])).toEqual([
    ["a", "Plan B", ""],
    ["b", "Road", "way"],
  ]);
  expect(data.index.getAssetMeta("way/photo.png")).toBeTruthy();
  expect(data.index.getAssetMeta("photo.png")).toBeFalsy();
  expect(events).toHaveLength(1);
  await data.shutdown();
});

it("knows both notes if the watcher has seen a move first, and another note at the old path", async () => {
  const { data, fs } = await openTestVault({ "Board.md": noteText("mine", "Board") });
  await fs.rename("Board.md", "Board-2.md");
  await fs.write("Board.md", new TextEncoder().encode(noteText("theirs", "Board")));
  await data.index.catchUpVault(fs);
  await data.applySyncedPathChanges([{ kind: "move", from: "Board.md", to: "Board-2.md" }]);
  expect(["Board.md", "Board-2.md"].map((path) => data.index.getNoteMetaByPath(path)?.id)).toEqual(["theirs", "mine"]);
  await data.shutdown();
});

it("lets links follow a note that somebody else has renamed, where nobody but this device has them", async () => {
  const links = "[[Road]], [[ways/road|it]], [[Roadside]]";
  const { data, fs } = await openTestVault({
    "new.md": noteText("new", "New", links),
    "sent.md": noteText("sent", "Sent", links),
    "ways/road.md": noteText("road", "Road"),
  });
  await fs.rename("ways/road.md", "ways/path.md");
  await fs.write("ways/path.md", new TextEncoder().encode(noteText("road", "Path")));
  const changes = [
    { kind: "move", from: "ways/road.md", to: "ways/path.md" },
    { kind: "upsert", path: "ways/path.md" },
  ] as const;
  await data.applySyncedPathChanges(changes, async () => (path) => path === "new.md");
  await expect.poll(() => fs.texts()["new.md"]).toContain("[[Path]], [[ways/Path|it]], [[Roadside]]");
  expect(fs.texts()["sent.md"]).toContain(links);
  await data.shutdown();
});

it("lets them follow also where sync comes before anything else after a start", async () => {
  const before = await openTestVault({
    "Road.md": noteText("road", "Road"),
    "known.md": noteText("known", "Known", "[[Road]]"),
  });
  await before.data.shutdown();
  const { fs } = before;
  fs.put("new.md", noteText("new", "New", "[[Road]]"));
  const { data } = await openTestVault(fs, { deferSourceReconciliation: true });
  await fs.rename("Road.md", "Path.md");
  await fs.write("Path.md", new TextEncoder().encode(noteText("road", "Path")));
  await data.applySyncedPathChanges([{ kind: "move", from: "Road.md", to: "Path.md" }], async () => () => true);
  for (const path of ["known.md", "new.md"]) await expect.poll(() => fs.texts()[path]).toContain("[[Path]]");
  await data.shutdown();
});

it.each([
  { what: "bring one of the same name", isRenamed: false },
  { what: "give one of theirs the same name", isRenamed: true },
])(
  "lets notes that only their owner sees go on to show their own pictures when others $what",
  async ({ isRenamed }) => {
    const body = "![[a.png]] ![](a.png) ![[Team/a.png]]";
    const { data, fs } = await openTestVault(
      {
        "Own.md": noteText("own", "Own", body),
        "Team/Secret.md": noteText("secret", "Secret", body).replace("---\n", "---\nprivate: true\n"),
        "Team/Shared.md": noteText("shared", "Shared", body),
        "pics/a.png": "mine",
      },
      { listSharedFolders: async () => ["Team"] },
    );
    const since = data.now();
    await fs.write("Late.md", new TextEncoder().encode(noteText("late", "Late", body)));
    await fs.write("Team/a.png", new TextEncoder().encode("theirs"));
    const path = "Team/a.png";
    await data.applySyncedPathChanges([
      { kind: "upsert", path: "Late.md" },
      {
        ...(isRenamed ? { kind: "move", from: "Team/b.png", to: path } : { kind: "upsert", path }),
        othersSince: since,
      },
    ]);
    const exact = "![[pics/a.png]] ![](pics/a.png) ![[Team/a.png]]";
    await expect.poll(() => fs.texts()["Team/Secret.md"]).toContain(exact);
    await expect.poll(() => fs.texts()["Own.md"]).toContain(exact);
    // Others see the one, and the other may have been written for the new picture.
    for (const path of ["Team/Shared.md", "Late.md"]) expect(fs.texts()[path]).toContain(body);
    await data.shutdown();
  },
);
