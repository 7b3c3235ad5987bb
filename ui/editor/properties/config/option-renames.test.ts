// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../../../vault/data-layer/test-vault";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { finishOptionRenames, followOptionRenames } from "./option-renames";

it("goes on giving notes the new names of options where an earlier start ended", async () => {
  const { data } = await openTestVault({
    "A.md": noteText("a", "A", "", "mood: High\nsize: S\n"),
    "B.md": noteText("b", "B", "", "mood: High\nsize: L\n"),
  });
  // The definitions have the new names already, while the notes still hold the old ones.
  await data.registerPropertyDefs({
    mood: { type: "list", options: ["Great"] },
    size: { type: "list", options: ["L", "S"] },
  });
  const kept = new Map<string, string>();
  const store = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
  // Note "b" gets a promise that does not settle, which stands for an application that ends
  // halfway: "a" is revised and "b" is not.
  const reviseNote: VaultDataLayer["reviseNote"] = (noteId, ...change) =>
    noteId === "a" ? data.reviseNote(noteId, ...change) : new Promise(() => {});
  const dying = Object.assign(Object.create(data) as VaultDataLayer, { reviseNote });
  // Neither call is awaited, since both get stuck at "b".
  void followOptionRenames(dying, { key: "mood", renames: { High: "Great" } }, store);
  // Two options that swap names, the case that cannot be resumed.
  void followOptionRenames(dying, { key: "size", renames: { S: "L", L: "S" } }, store);
  const values = () => ["a", "b"].map((id) => data.getFile(id)?.custom);
  await vi.waitFor(() => expect(values()[0]).toEqual({ mood: "Great", size: "L" }));

  // The same store with working data stands for the next start. "b" still gets "Great", but sizes
  // stay as they are: repeating the swap would turn the "L" of "a" back into "S".
  await finishOptionRenames(data, store);
  // Of options that have swapped their names, nobody knows any more which notes have the new ones.
  expect(values()).toEqual([
    { mood: "Great", size: "L" },
    { mood: "Great", size: "L" },
  ]);
  expect(document.body.textContent).toContain("while options of “size” got other names");
  // Finished work leaves nothing behind that a further start would take up again.
  expect(kept.size).toBe(0);
});
