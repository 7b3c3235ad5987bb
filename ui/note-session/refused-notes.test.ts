// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { historyFolder } from "../records/history/version-name";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import { createSharedWorkspacePolicy } from "../vault/data-layer/workspace/workspace-policies";
import { installActiveDataLayer } from "../vault/data-layer/workspace-scope";
import { ACTIVE_VAULT_KEY } from "../vault/startup/device-keys";
import { offerRefusedWords, RefusedNotes } from "./refused-notes";
import { createNoteSessionRegistry } from "./registry";
import { createVaultPorts } from "./vault-ports";
import { createSessionIdentity, workspaceIdentityKey } from "./workspace-authority";

// The columns after the name are whether the file takes the words after all, the body that it has
// at the next start (null for a deleted file), and the body wanted in the end. In the second row
// "first" was typed into and became "first, typed", while the file gained "from afar" below. The
// kept base text lets the merge tell these two changes apart, so both stay.
it.each([
  ["offers words at the next start that a file refused", false, "first\n", "first, typed\n"],
  ["leaves in the note what others have written since", false, "first\n\nfrom afar\n", "first, typed\n\nfrom afar\n"],
  ["offers all of a text whose file was emptied since", false, "", "first, typed\n"],
  ["offers the words of a note whose file is gone since", false, null, "first, typed\n"],
  ["offers none that the file took later", true, "first, typed\n", "first, typed\n"],
])("%s", async (_, isTaken, atStart, wanted) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  localStorage.clear();
  const vault = await openTestVault({ "Plan.md": noteText("n", "Plan", "first\n") });
  installActiveDataLayer(vault.data);
  // The list of refused notes lives in `localStorage`, so the new `RefusedNotes` that stands for
  // the next start finds what this registry's ports put there.
  const registry = createNoteSessionRegistry(
    createVaultPorts(undefined, new RefusedNotes(() => localStorage)),
    workspaceIdentityKey,
  );
  const lease = await registry.acquire(createSessionIdentity("n"));
  // Refuses only paths that begin with the note's own name. Its History must still be writable, as
  // the words are offered from there.
  vault.fs.beforeStep = ({ path }) => {
    if (path.startsWith("Plan.md")) throw new Error("The file may not be written");
  };
  lease.replaceBody("first, typed\n");
  await lease.flushPersistence().catch(() => {});
  vault.fs.beforeStep = null;
  if (isTaken) await lease.flushPersistence();
  registry.reset();

  // From here on it is the next start. The file is changed directly, before a data layer opens it,
  // as if that had happened while no window was open.
  const fs = vault.fs.restart();
  if (atStart === null) await fs.delete("Plan.md");
  else await fs.write("Plan.md", new TextEncoder().encode(noteText("n", "Plan", atStart)));
  const { data } = await openTestVault(fs);
  installActiveDataLayer(data);
  const open = vi.fn();
  document.body.replaceChildren();
  await offerRefusedWords(new RefusedNotes(() => localStorage).take(), data, open);
  // The label depends on whether the note still has a file: "Write it into the note" if so, "Bring
  // it back" if not.
  const offer = [...document.querySelectorAll("button")].find(({ textContent }) =>
    /Write it|Bring it/.test(textContent),
  );
  expect(offer === undefined).toBe(isTaken);
  offer?.click();
  // `open` is called only once the restore has succeeded, so waiting for it makes sure that the
  // content read below is final.
  if (offer) await vi.waitFor(() => expect(open).toHaveBeenCalledWith("n"));
  expect((await data.get("n"))?.content).toBe(wanted);
  expect(new RefusedNotes(() => localStorage).take()).toEqual([]);
  installActiveDataLayer(null);
});

it("offers the words of several notes in one message", async () => {
  const { data } = await openTestVault({ "A.md": noteText("a", "A", "one\n"), "B.md": noteText("b", "B", "one\n") });
  // Each note gets a run object of its own. No base text is handed over with the words, and the
  // body "one" is expected to give way to "typed" entirely.
  for (const id of ["a", "b"]) await data.keepUnsavedText(id, noteText(id, id.toUpperCase(), "typed\n"), {});
  document.body.replaceChildren();
  await offerRefusedWords(["a", "b"], data, () => {});
  const offers = document.querySelectorAll<HTMLElement>(".quimbel-toast-action");
  expect(offers).toHaveLength(1);
  offers[0]!.click();
  // With more than one note `open` isn't called, so the contents themselves have to be polled.
  for (const id of ["a", "b"]) await vi.waitFor(async () => expect((await data.get(id))?.content).toBe("typed\n"));
});

it("offers words again that a note could not take, as before somebody has entered its password", async () => {
  const { data, fs } = await openTestVault({ "A.md": noteText("a", "A", "one\n") });
  await data.keepUnsavedText("a", noteText("a", "A", "typed\n"), {});
  document.body.replaceChildren();
  // Buttons appear only after asynchronous work. While there is none with this label, the `!` lets
  // the click throw, and `waitFor` tries again.
  const press = async (label: string) => {
    const buttons = () => [...document.querySelectorAll("button")];
    await vi.waitFor(() =>
      buttons()
        .find(({ textContent }) => textContent === label)!
        .click(),
    );
  };
  await offerRefusedWords(["a"], data, () => {});
  // Set only after the offer is shown, so that it is the restore that fails. The failure brings a
  // message of its own, whose action repeats the restore for this note alone.
  fs.beforeStep = ({ path }) => {
    if (path.startsWith("A.md")) throw new Error("The file may not be written");
  };
  await press("Write it into the note");
  await vi.waitFor(() => expect(document.body.textContent).toContain("into “A”: The file may not be written"));
  fs.beforeStep = null;
  await press("Try again");
  await vi.waitFor(async () => expect((await data.get("a"))?.content).toBe("typed\n"));
});

it("finds the notes of a vault whose folder was moved since, once, and keeps those whose History can't be read", async () => {
  const { data, fs } = await openTestVault({ "A.md": noteText("a", "A", "one\n") });
  await data.keepUnsavedText("a", noteText("a", "A", "typed\n"), {});
  localStorage.clear();
  localStorage.setItem(ACTIVE_VAULT_KEY, "old place");
  const notes = new RefusedNotes(() => localStorage);
  for (const id of ["a", "of another vault"]) notes.add(id);
  // The list is stored under a key that contains the active vault's. Another value here is all it
  // takes to look like a moved folder: `take` finds nothing under the new key.
  localStorage.setItem(ACTIVE_VAULT_KEY, "new place");
  expect(notes.take()).toEqual([]);
  // When a vault still lies at the old place, its list is left as it is, which is why the next
  // call can still find "a".
  expect(await notes.takeMoved(data, async () => true)).toEqual([]);
  // "of another vault" has no unsaved version in this vault's History, so it is passed over and
  // stays in the old list. "a" is taken out of it, so the call after this one gives nothing.
  expect(await notes.takeMoved(data)).toEqual(["a"]);
  expect(await notes.takeMoved(data)).toEqual([]);
  fs.beforeStep = ({ path }) => {
    if (path.startsWith(historyFolder("a"))) throw new Error("The folder can't be read");
  };
  const keep = vi.fn();
  await offerRefusedWords(["a"], data, () => {}, keep);
  expect(keep).toHaveBeenCalledWith("a");
});

it("gives a member the words of a note that is gone from a folder of others, and doesn't bring it back", async () => {
  const { data, paths } = await openTestVault({ "Ours/Road.md": noteText("road", "Road", "first") });
  const share = { shareSpaceId: "s", originVaultId: "v", role: "editor", active: true } as const;
  // The kind "shared-workspace" is what makes `offerRefusedWords` show the text for copying rather
  // than offer to bring the note back.
  data.setWorkspaceContext({
    ...{ ...share, kind: "shared-workspace", authorization: "online-confirmed" },
    ...{ keyGeneration: 1, controlManifestGeneration: 1 },
  });
  const roots = [{ rootScopeId: "r", localMountPath: "Ours" }];
  data.setWorkspacePolicy(createSharedWorkspacePolicy({ ...share, controlGeneration: 1, roots }));
  // No file has the id "plan": its words exist only in the History.
  await data.keepUnsavedText("plan", noteText("plan", "Plan", "typed here"), {});
  document.body.replaceChildren();
  await offerRefusedWords(["plan"], data, () => {});
  const [toast] = document.querySelectorAll(".quimbel-toast");
  expect(toast?.textContent).toMatch(/“Plan”, in which you wrote, is no longer in this folder.*Copy text/);
  toast!.querySelector<HTMLElement>("button, summary")!.click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("typed here"));
  // Showing the words must not have created a file in the shared folder.
  expect((await paths()).filter((path) => path.startsWith("Ours/"))).toEqual(["Ours/Road.md"]);
});

it("offers a member nothing at the next start that their own copy of the note has", async () => {
  const { data, fs, text } = await openTestVault({ "Ours/Road.md": noteText("road", "Road", "first") });
  installActiveDataLayer(data);
  localStorage.clear();
  const refused = new RefusedNotes(() => localStorage);
  const ports = createVaultPorts(undefined, refused);
  // A new run object for each call, so none of these texts counts as a later state of the one
  // before.
  const type = (body: string) => ports.keepUnsavedText("road", body, createSessionIdentity("road"), {}, null);
  const [path, copy] = ["Ours/Road.md", "Ours (not shared)/Road.md"];
  // The file moves first, and the data layer hears of it only two lines on. The first text is
  // therefore typed while the note is gone from its known path.
  await fs.rename(path, copy);
  await type("first, typed");
  await data.applySyncedPathChanges([{ kind: "delete", path, copy }]);
  await type("first, typed on");
  expect(await text(copy)).toContain("first, typed on");
  expect(refused.take()).toEqual([]);
  // Somebody has gone on there with another program.
  await fs.write(copy, new TextEncoder().encode("theirs"));
  await type("first, typed on, and more");
  // The copy no longer has the text that was last written there, so the note is listed. The `take`
  // above left the list empty, so this entry can only come from the last call.
  expect(refused.take()).toEqual(["road"]);
  installActiveDataLayer(null);
});

// Bodies are compared without their headers. Here both are "typed", so the note is skipped before
// any message is made.
it("offers no words that a note has again since", async () => {
  const { data } = await openTestVault({ "A.md": noteText("a", "A", "typed\n") });
  await data.keepUnsavedText("a", noteText("a", "A", "typed\n"), {});
  document.body.replaceChildren();
  await offerRefusedWords(["a"], data, () => {});
  expect(document.querySelector(".quimbel-toast-action")).toBeNull();
});

// The note is deleted in both rows. Only the error's text differs, and it decides which place the
// message names.
it.each([
  ["Note not found: n", "The trash has it"],
  ["The system doesn't allow it.", "in its History"],
])("tells where the last words of a note are that could not be saved: %s", async (reason, place) => {
  document.body.replaceChildren();
  const { data } = await openTestVault({ "Plan.md": noteText("n", "Plan") });
  installActiveDataLayer(data);
  const [ports, identity] = [createVaultPorts(), createSessionIdentity("n")];
  await ports.readFileBackedNote("n", identity);
  await data.delete_("n");
  // The message has to give the title "Plan" although the note is deleted by now.
  ports.reportKeptInHistory(identity, new Error(reason));
  installActiveDataLayer(null);
  await vi.waitFor(() => expect(document.body.textContent).toMatch(new RegExp(`“Plan” .*${place}`)));
});
