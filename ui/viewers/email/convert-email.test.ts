/*
 * Runs the conversion of e-mail files, and the saving of single attachments, against a vault held
 * in memory. testVault builds a fresh vault for each call, with its own files, notes and toasts,
 * and its convert function feeds in a fixed plan instead of parsing a message. The tests then
 * compare the returned status with what the vault, the toasts and the confirm dialog were asked to
 * do.
 */
import { expect, it, vi } from "vitest";
import { convertEmailFileToNote, type EmailConversionVault } from "./convert-email";
import type { EmailNotePlan } from "./note-plan";
import { saveEmailAttachment } from "./save-attachment";

const FILE = "attachments/email/n1/a.txt";
const plan: EmailNotePlan = {
  ...{ noteId: "n1", title: "Plan", fields: { id: "n1" }, body: "x" },
  attachments: [{ path: FILE, bytes: Uint8Array.of(1), mimeType: "text/plain" }],
  skipped: [],
};

/** A vault whose every answer takes a turn, as a real one's does. */
function testVault(files: Readonly<Record<string, Uint8Array>> = {}, trash: readonly object[] = []) {
  const stored = new Map(Object.entries(files));
  const notes = new Set<string>();
  const write = async (path: string, bytes: Uint8Array) => {
    // Gives up its turn before looking, so that calls started together interleave. The check and
    // the entry below then happen without a pause, so one of two writers to the same path fails.
    await Promise.resolve();
    if (stored.has(path)) throw Object.assign(new Error(), { name: "AlreadyExistsError" });
    stored.set(path, bytes);
  };
  const vault = {
    // A path that isn't stored reads as empty bytes, so the e-mail files themselves need not be
    // set up.
    readFile: async (path: string) => stored.get(path) ?? new Uint8Array(),
    statFile: vi.fn(async (path: string) => (stored.has(path) ? { kind: "file", size: 1 } : null)),
    saveNewAsset: write,
    writeFileNew: write,
    isSecretFile: async (path: string) => path.startsWith("Secret/"),
    getFile: (id: string) => (notes.has(id) ? { id } : null),
    create: vi.fn(async () => {
      await Promise.resolve();
      // The id is fixed and equals that of the plan, which is how a later getFile finds the note.
      notes.add("n1");
      return "n1";
    }),
    deleteVaultFile: vi.fn(async () => {}),
    listTrash: async () => trash,
    restoreTrashEntry: vi.fn(async ({ id }: { id: string }) => notes.add(id)),
  };
  const toasts: string[] = [];
  // Declines the trash by default, so the e-mail file stays.
  const confirm = vi.fn(async () => false);
  const convert = (path = "Mail/a.eml", skipped: EmailNotePlan["skipped"] = []) =>
    convertEmailFileToNote(path, {
      vault: vault as unknown as EmailConversionVault,
      // Path and bytes are ignored, so differently named files count as the same message with the
      // id "n1".
      readPlan: async () => ({ ...plan, skipped }),
      confirm,
      toast: ({ message }) => toasts.push(message),
    });
  return { vault, stored, toasts, confirm, convert };
}

it("makes one note of a message that is converted twice at once", async () => {
  const { vault, convert } = testVault();
  // Conversions of one note id are queued. The second starts after the first has created its note,
  // finds it through getFile and stops there.
  const results = await Promise.all([convert(), convert("copy.eml")]);
  expect(results.map(({ status }) => status)).toEqual(["created", "existing"]);
  // The folder is that of the first file, "Mail"; the copy at the top level leaves no trace.
  expect(vault.create).toHaveBeenCalledExactlyOnceWith("email", plan.fields, "x", "Mail", "email-import");
  expect(vault.deleteVaultFile).not.toHaveBeenCalled();
});

it("makes a private note of a message that nobody else may see", async () => {
  const { vault, convert } = testVault();
  await convert("Secret/a.eml");
  // The private flag is added to the fields of the plan, because the path starts with "Secret/".
  expect(vault.create).toHaveBeenCalledWith("email", { ...plan.fields, private: true }, "x", "Secret", "email-import");
});

it("says that attachments aren't saved before their message may go to the trash", async () => {
  const { confirm, convert } = testVault();
  await convert("a.eml", [{ filename: "Budget.xlsm", reason: "blocked-type" }]);
  // The count comes from the skipped list, and its single entry calls for the singular "attachment
  // was".
  const message = "“Plan” was created. 1 attachment was not saved. Keep a.eml, or move it to Trash?";
  expect(confirm).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ message }));
});

it("brings the note of a message back from the trash, with the words that were written into it", async () => {
  // Both entries carry the id of the note, and the wrong kind comes first, so a search by id alone
  // would restore the wrong one.
  const { vault, convert } = testVault({}, [
    { kind: "orphan-version", id: "n1" },
    { kind: "note-trash", id: "n1" },
  ]);
  expect(await convert()).toEqual({ status: "restored", noteId: "n1" });
  expect(vault.restoreTrashEntry).toHaveBeenCalledExactlyOnceWith({ kind: "note-trash", id: "n1" });
  expect(vault.create).not.toHaveBeenCalled();
});

it("goes on with the files of a conversion that failed, and overwrites no others", async () => {
  // The stored file equals the attachment, so it is not written again; a second write would fail,
  // as the path is taken.
  expect(await testVault({ [FILE]: Uint8Array.of(1) }).convert()).toMatchObject({ status: "created" });
  const { vault, toasts, convert } = testVault({ [FILE]: Uint8Array.of(2) });
  // One differing byte ends the conversion before the note is created, since attachments are saved
  // first.
  expect(await convert()).toEqual({ status: "failed" });
  expect(toasts).toEqual([`Could not convert this email: An attachment already exists at ${FILE}.`]);
  expect(vault.create).not.toHaveBeenCalled();
});

it("saves an attachment under a name that nobody has, also not since a moment ago", async () => {
  const attachment = { filename: "a.txt", content: Uint8Array.of(9) };
  const { vault, stored } = testVault({ "Mail/a.txt": new Uint8Array(), "Mail/a (2).txt": new Uint8Array() });
  const save = () => saveEmailAttachment(vault as never, "Mail/b.eml", attachment);
  // Two names are taken, so the numbers 3 and 4 are next. The results are sorted because it
  // doesn't matter which call gets which.
  expect((await Promise.all([save(), save()])).sort()).toEqual(["Mail/a (3).txt", "Mail/a (4).txt"]);
  // Still empty, so the new byte did not land in the older file.
  expect(stored.get("Mail/a.txt")).toHaveLength(0);
  // A disk that doesn't answer is no free name.
  vault.statFile.mockRejectedValueOnce(new Error("No answer"));
  await expect(save()).rejects.toThrow("No answer");
});
