// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { currentPropertyDefinitions, getPropertyDefinitionStore } from "../note/properties/services";
import { NOTE_TYPE_REGISTRY_PATH, PROPERTY_DEFINITIONS_PATH } from "../note/registry-files";
import { getNoteTypeRegistry } from "../note/types/shared-registry";
import { searchVault } from "../search/engine/search-vault";
import { openTestVault } from "../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../vault/data-layer/workspace-scope";
import { installVaultSchema } from "./vault-schema";

// Both registry files are real JSON in a test vault, so this follows the whole way from file to
// registry and back: load, save a definition, change the file, uninstall.
it("knows the types and properties of the open vault, keeps what it doesn't change, and follows the files", async () => {
  const { data, fs, text } = await openTestVault({
    [NOTE_TYPE_REGISTRY_PATH]: '{"person":{"label":"Person","properties":[]}}',
    [PROPERTY_DEFINITIONS_PATH]: '{"rating":{"type":"number","label":"Rating"},"later":{"type":"from-the-future"}}',
  });
  const uninstall = installVaultSchema(data);
  const registry = getNoteTypeRegistry();
  expect(Object.keys((await registry.ensureLoaded()).definitions)).toEqual(["person"]);
  // Goes through the installed store and not through `data`, so it also shows that the store
  // writes to the vault it was installed for.
  await getPropertyDefinitionStore().savePropertyDefinition("age", { type: "number", label: "Age" });
  // “later” has a type that this test makes up as unknown. It must still stand in the file after
  // “age” was added: saving one definition may not drop the entries it doesn't understand.
  expect(Object.keys(JSON.parse((await text(PROPERTY_DEFINITIONS_PATH))!))).toEqual(["rating", "later", "age"]);
  expect(Object.keys(currentPropertyDefinitions())).toContain("age");

  const stop = registry.subscribe(() => {});
  await fs.write(NOTE_TYPE_REGISTRY_PATH, new TextEncoder().encode('{"place":{"label":"Place","properties":[]}}'));
  // The new text was written directly to the file system, so the index is told of it by hand. The
  // registry hears of the change from there.
  data.index.notifyVaultFileChanged(NOTE_TYPE_REGISTRY_PATH);
  await vi.waitFor(() => expect(Object.keys(registry.getNoteTypes())).toEqual(["place"]));
  stop();
  uninstall();
  // After uninstalling, the shared getter must hand out another registry, or the window would go
  // on with the types of a vault it has left.
  expect(getNoteTypeRegistry()).not.toBe(registry);
});

// One file is partly usable, as “person” is complete and “place” is an empty object. The other is
// cut off in the middle and can't be parsed at all.
it("knows what can be read of types and properties, and says once what can't until it can", async () => {
  const { data, fs } = await openTestVault({
    [NOTE_TYPE_REGISTRY_PATH]: '{"person":{"label":"Person","properties":[]},"place":{}}',
    [PROPERTY_DEFINITIONS_PATH]: '{"rating":',
  });
  installActiveDataLayer(data);
  const uninstall = installVaultSchema(data);
  const registry = getNoteTypeRegistry();
  expect(Object.keys((await registry.ensureLoaded()).definitions)).toEqual(["person"]);
  // Meets the same faults a second time. The list expected below still has one message for each
  // file, so a repeated load must not repeat the notice.
  await registry.load();
  const told = () =>
    [...document.querySelectorAll(".quimbel-toast .quimbel-toast-message")].map(({ textContent }) => textContent);
  expect(told().sort()).toEqual([
    `“${NOTE_TYPE_REGISTRY_PATH}” can't be used. Until it is repaired, note types may be missing.`,
    `“${PROPERTY_DEFINITIONS_PATH}” can't be used. Until it is repaired, properties have no types and choices.`,
  ]);
  for (const [path, repaired] of [
    [NOTE_TYPE_REGISTRY_PATH, "{}"],
    [PROPERTY_DEFINITIONS_PATH, '{"rating":{"type":"number"}}'],
  ] as const) {
    await fs.write(path, new TextEncoder().encode(repaired));
    data.index.notifyVaultFileChanged(path);
  }
  // Nobody dismisses the notices here. They have to go by themselves once the files can be read,
  // which happens some time after the change is reported.
  await vi.waitFor(() => expect(told()).toEqual([]));
  uninstall();
  installActiveDataLayer(null);
});

it("takes a property for a search field that stands only in files of other programs", async () => {
  // Neither file defines “mood”. Only the first has it in its header; the second merely contains
  // the same characters as text, and would be found too if the query were taken for plain words.
  const { data } = await openTestVault({ "Theirs.md": "---\nmood: good\n---\n", "Other.md": "mood:good" });
  installActiveDataLayer(data);
  const uninstall = installVaultSchema(data);
  const { results } = await searchVault("mood:good");
  expect(results.map(({ id }) => id)).toEqual(["bare:Theirs.md"]);
  uninstall();
  installActiveDataLayer(null);
});
