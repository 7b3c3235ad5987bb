/*
 * Checks what an export validates and copies before it reaches the registered adapter, using one
 * that records files instead of saving them. Registration outlives a single test, so each
 * adapter's remover is collected and run afterwards.
 */
import { afterEach, expect, it } from "vitest";
import {
  exportBinaryFile,
  exportTextFile,
  type FileExportAdapter,
  registerFileExportAdapter,
  TEXT_FILE_EXPORT_MAX_BYTES,
} from "./file-export";

const undo: (() => void)[] = [];
afterEach(() => {
  // `splice(0)` empties the list while handing it over, so no remover is left for the next test's
  // cleanup.
  for (const remove of undo.splice(0)) remove();
});

function register(adapter: Partial<FileExportAdapter> = {}) {
  const saved: { filename: string; mimeType: string; text?: string; bytes?: Uint8Array }[] = [];
  const save = (file: (typeof saved)[number]) => {
    saved.push(file);
    return "saved" as const;
  };
  // `adapter` is spread last, so a test can replace a method or blank it with undefined.
  const remove = registerFileExportAdapter({ saveText: save, saveBytes: save, ...adapter });
  undo.push(remove);
  return { saved, remove };
}

const text = (filename: string, mimeType = "text/csv", content = "a") => ({ filename, mimeType, text: content });

it("hands on a checked name and type", async () => {
  const { saved } = register();
  await expect(exportTextFile(text("Cafe\u0301.csv", "Text/CSV"))).resolves.toBe("saved");
  expect(saved).toEqual([{ filename: "Caf\u00e9.csv", mimeType: "text/csv", text: "a" }]);
});

// The name is one over the limit of 128. Each "é" takes two bytes, so 4,194,305 of them make
// 8,388,610 bytes, two too many, at about half that length in code units.
it.each([
  ["a name that is too long", text("a".repeat(129)), "filename"],
  ["the folder above", text(".."), "filename"],
  ["a path", text("a/b"), "filename"],
  ["a line feed", text("a\nb"), "filename"],
  ["a type with parameters", text("a", "text/csv; charset=utf-8"), "MIME type"],
  [
    "a text too long in UTF-8 alone",
    text("a", "a/b", "é".repeat(TEXT_FILE_EXPORT_MAX_BYTES / 2 + 1)),
    "exceeds 8388608",
  ],
])("refuses %s before anything is saved", async (_, file, message) => {
  const { saved } = register();
  await expect(exportTextFile(file)).rejects.toThrow(message);
  expect(saved).toEqual([]);
});

it("saves the bytes as they were when asked", async () => {
  const { saved } = register();
  const bytes = Uint8Array.of(1, 2);
  const done = exportBinaryFile({ filename: "a", mimeType: "a/b", bytes });
  // The export has run up to its first await by now, so its copy must already exist.
  bytes[0] = 9;
  await done;
  expect(saved[0]?.bytes).toEqual(Uint8Array.of(1, 2));
});

it("keeps the adapter that replaced another, and never downloads what an adapter can't save", async () => {
  const first = register();
  const second = register({ saveBytes: undefined } as Partial<FileExportAdapter>);
  // Taking back the replaced adapter must leave the second one in force.
  first.remove();
  await exportTextFile(text("a"));
  expect(second.saved).toHaveLength(1);
  const bytes = { filename: "a", mimeType: "a/b", bytes: new Uint8Array() };
  // Downloads stand in only where no adapter is registered, not for a method that the registered
  // one lacks.
  await expect(exportBinaryFile(bytes)).rejects.toThrow("Binary file export is unavailable in this runtime");
});
