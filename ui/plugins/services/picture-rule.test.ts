/*
 * Walks a sandboxed plug-in with network permission through the ways of writing a picture into a
 * note, in one long test on one vault. The refused attempts come first and leave the notes as they
 * were, which the offsets rely on; the permitted edits follow and do change note A. Last, the
 * plug-in's own origin is tried before and after its approval.
 */
import { IDBFactory } from "fake-indexeddb";
import { afterEach, expect, it } from "vitest";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { PluginStorage } from "./storage";
import { activateTestPlugin, createTestServices } from "./test-services";

afterEach(() => installActiveDataLayer(null));

it("lets a caged plug-in write only pictures of the web that tell nobody what it has read", async () => {
  const old = "![](https://old.example/a.png)";
  const files = {
    "A.md": noteText("a", "A", `${old}\n[b](https://b.example)\n`),
    "B.md": noteText("b", "B", "![[A]]\n"),
  };
  const { data } = await openTestVault(files, { personalVaultIdentity: "vault" });
  installActiveDataLayer(data);
  const { services } = createTestServices(new PluginStorage(new IDBFactory()));
  const page = {
    runtime: "sandboxed-page",
    permissions: ["notes.read", "notes.write", "notes.properties.write", "network.request"],
    network: [{ id: "api", origin: "https://api.example.com" }],
  };
  const { plugin, manifest, methods } = activateTestPlugin(services, page, "index.html");
  // Fetches the revision anew each time, so an earlier edit can't make a later one fail as
  // outdated.
  const edit = async (from: number, to: number, insert: string) => {
    const { bodyRevision } = (await methods["notes.get"]("a"))!;
    return methods["notes.applyTextEdits"]("a", { expectedBodyRevision: bodyRevision, edits: [{ from, to, insert }] });
  };
  const spy = "https://spy.example/words.png";
  const refused = { code: "picture-denied" };
  // The old picture is 30 characters long, so 31 is where the link on the next line begins.
  const end = old.length + 1;

  await expect(methods["notes.create"]({ title: "New", body: `![](${spy})` })).rejects.toMatchObject(refused);
  await expect(methods["notes.create"]({ title: "New", properties: { x: [spy] } })).rejects.toMatchObject(refused);
  // A title that is an address would become a picture wherever another note embeds it by name.
  await expect(methods["notes.create"]({ title: spy })).rejects.toMatchObject(refused);
  await expect(methods["notes.rename"]("a", spy)).rejects.toMatchObject(refused);
  await expect(edit(0, 0, `![](${spy})\n`)).rejects.toMatchObject(refused);
  // One exclamation mark before the existing link makes a picture of it.
  await expect(edit(end, end, "!")).rejects.toMatchObject(refused);
  // Lands before the closing bracket, at 29, and so adds a query to the address of a picture that
  // was already there.
  await expect(edit(old.length - 1, old.length - 1, "?words")).rejects.toMatchObject(refused);
  const mutation = { changes: { cover: spy } };
  // Property and tag changes resolve with a denied status, where creating, renaming and editing
  // text reject.
  const denied = { status: "denied", error: refused };
  expect(await methods["notes.updateProperties"]("a", mutation)).toMatchObject(denied);
  const { propertiesRevision: expectedPropertiesRevision } = (await methods["notes.get"]("a"))!;
  const batch = [{ id: "a", expectedPropertiesRevision, ...mutation }];
  expect(await methods["notes.updatePropertiesBatch"](batch, { operation: "cover" })).toMatchObject([denied]);
  expect(await methods["notes.addTag"]("a", spy)).toMatchObject(denied);

  // A plain link to the same host may be written, as it isn't a picture.
  expect((await edit(0, 0, "See [spy](https://spy.example/words).\n")).status).toBe("updated");
  // The line just inserted has shifted the picture, so its end is looked up again. Text right
  // after it leaves its address alone.
  const place = (await methods["notes.get"]("a"))!.body.indexOf(old) + old.length;
  expect((await edit(place, place, "{mine}")).status).toBe("updated");
  // The same picture address, already present in note A, may be repeated in another note.
  await methods["notes.create"]({ title: "Copy", body: `Again: ${old}` });
  const own = { title: "Cover", body: "![](https://api.example.com/cover?id=1)" };
  // Declaring the origin in the manifest isn't enough until it has been approved; the same note
  // goes through below.
  await expect(methods["notes.create"](own)).rejects.toMatchObject(refused);
  const candidate = { plugin, manifest, vaultIdentity: "vault", settings: { get: methods["settings.get"] } };
  await services.approvals.approve(candidate, "api", await services.approvals.prepare(candidate, "api"));
  await methods["notes.create"](own);
  // Markdown drops the backslash before a dot, which makes a longer, different host, while a URL
  // parser given the raw text would take the backslash for a slash and see the approved one.
  const hidden = { title: "Hidden", body: "![](https://api.example.com\\.spy.example/words)" };
  await expect(methods["notes.create"](hidden)).rejects.toMatchObject(refused);
});
