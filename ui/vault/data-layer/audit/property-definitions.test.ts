/*
 * Checks that definitions are only ever added to the definitions file: adopting a note defines its
 * unknown properties, known ones stay, and a file that can't be understood is neither replaced nor
 * changed.
 */
import { expect, it } from "vitest";
import { PropertyDefinitionStore } from "../../../note/properties/definition-store";
import { PROPERTY_DEFINITIONS_PATH } from "../../../note/registry-files";
import { openTestVault } from "../test-vault";

it("defines the properties of adopted files, and never replaces a definition", async () => {
  const { data, text } = await openTestVault({
    "Bare.md": "---\npages: 300\nmood: good\n---\nText",
    [PROPERTY_DEFINITIONS_PATH]: '{"mood":{"type":"status"}}',
  });
  // Bare.md has no id, so this adopts it. Pages becomes a number because of 300, while mood keeps
  // the status type that the file gives it.
  await data.ensureId(data.listFiles()[0]!.id);
  expect(await data.getPropertyDefs()).toMatchObject({ mood: { type: "status" }, pages: { type: "number" } });
  // None of these may be added: mood is defined already, " x" has a space around it, and the last
  // key is empty.
  const other = { mood: { type: "text" }, " x": { type: "text" }, "": { type: "text" } } as const;
  const before = await text(PROPERTY_DEFINITIONS_PATH);
  expect(await data.registerPropertyDefs(other)).toEqual([]);
  expect(await text(PROPERTY_DEFINITIONS_PATH)).toBe(before);
  await data.shutdown();
});

// The first is no JSON at all; the second is valid JSON but a list where a map is needed.
it.each(["{ broken", "[]"])("leaves a file alone that it can't read: %s", async (content) => {
  const { data, text } = await openTestVault({ [PROPERTY_DEFINITIONS_PATH]: content });
  await expect(data.registerPropertyDefs({ pages: { type: "number" } })).rejects.toThrow();
  await expect(new PropertyDefinitionStore(data).savePropertyDefinition("isbn", { type: "text" })).rejects.toThrow();
  expect(await text(PROPERTY_DEFINITIONS_PATH)).toBe(content);
  await data.shutdown();
});
