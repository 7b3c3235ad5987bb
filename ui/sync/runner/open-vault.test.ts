import { expect, it } from "vitest";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { createSyncedVault } from "./open-vault";

it("keeps what another program takes out of a closed note, and nothing else that is written", async () => {
  const { fs, data } = await openTestVault({ "a.md": noteText("a", "A", "one\ntwo") });
  const engine = await new BenchServer().connect("here", fs, undefined, { vault: createSyncedVault(fs, data) });
  await exchanged(engine);
  const write = async (text: string) => {
    fs.put("a.md", text);
    engine.look(["a.md"]);
    await exchanged(engine);
  };
  const versions = async () => (await data.getVersions("a")).map(({ source }) => source);

  await write(noteText("a", "A", "one\nmore\ntwo\nlast"));
  await data.update("a", {}, "mine");
  engine.look(["a.md"]);
  await exchanged(engine);
  const own = await versions();
  expect(own).not.toContain("external-disk");

  await write(noteText("a", "A", "theirs"));
  expect((await versions()).toSorted()).toEqual([...own, "external-disk"].toSorted());
  const kept = (await data.getVersions("a")).find(({ source }) => source === "external-disk")!;
  await data.restoreVersion("a", kept.filename);
  expect(fs.texts()["a.md"]).toContain("mine");
  await engine.stop();
});
