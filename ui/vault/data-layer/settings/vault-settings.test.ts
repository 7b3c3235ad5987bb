/*
 * Exercises the settings operations on a test vault, and reads or damages the files beneath them
 * directly to see what was stored. The cases centre on edits whose base no longer matches the
 * file.
 */
import { expect, it } from "vitest";
import { emptyFavouritesDocument } from "../../favourites/replica";
import { noteText, openTestVault } from "../test-vault";

const TYPES = ".quimbel/note-types.json";

it("keeps favourites, unless the file vanished under the editor", async () => {
  const { data, fs } = await openTestVault();
  const { revision, groups } = await data.getFavourites();
  expect(revision).toBe(new TextDecoder().decode(emptyFavouritesDocument()));
  const next = { version: 2, groups, items: [{ id: "a" }] } as const;
  const saved = await data.updateFavourites({ baseRevision: revision, next });
  expect((await data.getFavourites()).items).toMatchObject([{ id: "a" }]);
  // Removed behind the data layer's back. The saved revision isn't the empty document's text, so
  // the next edit is refused instead of starting a new file.
  await fs.delete(".quimbel/favourites.json");
  await expect(data.updateFavourites({ baseRevision: saved.revision, next })).rejects.toThrow("Favourites disappeared");
});

it("saves note types over what was read only, and keeps a malformed file before it is repaired", async () => {
  const { data, fs, text } = await openTestVault({ "T.md": noteText("t", "T") });
  const next = { book: { label: "Book", properties: [] } };
  // A null base says that no registry existed when editing began, which is true here.
  const saved = await data.putNoteTypeDefs({ baseRevision: null, next });
  expect(await data.getNoteTypeDefs()).toEqual(saved);
  // Claims the same null base although the file now exists, so it conflicts, and the error brings
  // the stored snapshot.
  const late = data.putNoteTypeDefs({ baseRevision: null, next: {} });
  await expect(late).rejects.toMatchObject({ code: "note-type-defs-conflict", snapshot: saved });

  await fs.write(TYPES, new TextEncoder().encode("{ my types"));
  const { state, sourceRevision } = await data.getNoteTypeDefs();
  expect(state).toBe("malformed");
  // The repair names the revision of the malformed text that it replaces.
  await data.repairNoteTypeDefs({ baseRevision: sourceRevision, next });
  expect((await data.getNoteTypeDefs()).definitions).toEqual(saved.definitions);
  // The only trash entry expected first is the copy made before the repair, with the broken text
  // unchanged.
  const [copy] = await data.listTrash();
  expect(await text(`.quimbel/trash/sync/${copy?.trashFilename}`)).toBe("{ my types");
});

it("names the vault, and writes nothing that is there already", async () => {
  const { data, text } = await openTestVault({}, { personalVaultIdentity: " my vault " });
  const path = ".quimbel/vault-name.json";
  await data.putVaultName("  ");
  // A blank name equals the missing one, so not even the file is created.
  expect(await text(path)).toBeNull();
  await data.putVaultName(" Home ");
  expect(await data.getVaultName()).toBe("Home");
  await data.putVaultName("");
  expect(JSON.parse((await text(path))!)).toEqual({ version: 1 });
  // The spaces around the identity are gone, and the inner one is encoded.
  expect(data.getLocalSettingsScopeKey()).toBe("personal:my%20vault");
});
