/*
 * Puts the folder dialog over a fake picker that reports a choice and then answers with it. Each
 * case looks at the path or null that comes out, and the request the picker was given.
 */
import { expect, it, vi } from "vitest";
import { createFolderPickerDialog, type PickedDestination } from "./folder-picker";

it.each([
  ["the vault's root", { kind: "folder", path: "" }, ""],
  ["a folder", { kind: "folder", path: "Garden/Plans" }, "Garden/Plans"],
  ["something else", { kind: "collection" }, null],
  ["nothing", null, null],
] as [string, PickedDestination | null, string | null][])("answers %s", async (_, picked, expected) => {
  const rememberFolder = vi.fn();
  const showFilePlacementPickerDialog = vi.fn(async (request) => {
    if (picked) request.rememberSelectedDestination(picked);
    return picked;
  });
  const showFolderPickerDialog = createFolderPickerDialog({
    showFilePlacementPickerDialog,
    rememberFolder,
    recentFolders: () => ["Garden"],
  });
  expect(await showFolderPickerDialog({ heading: "Move to", getFolderTree: () => [] })).toBe(expected);
  const request = showFilePlacementPickerDialog.mock.calls[0]![0];
  expect([request.confirmText, request.getRecentDestinationKeys()]).toEqual(["Move", ["folder:Garden"]]);
  // A collection reaches the callback as well and is dropped there, so only folders, the root
  // among them, are remembered.
  expect(rememberFolder.mock.calls).toEqual(expected === null ? [] : [[expected]]);
});
