/*
 * Checks which system programs get called, with which arguments, and how their answers are read,
 * without starting any. A fake `RunProgram` looks up a fixed result by program name and records
 * the call. The platform is passed in as text, so one machine can go through the branches for
 * Linux, macOS and Windows.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { ChannelRegistry } from "./channels";
import { defaultApplicationName } from "./default-application";
import { createNotifier } from "./notifier";
import type { ProgramResult, RunProgram } from "./run-program";
import { createFolderPicker, createShell } from "./system-programs";

/** Answers like the programs of a system; those that aren't named are not installed. */
function programs(installed: Readonly<Record<string, ProgramResult>>) {
  // `null` means not installed and sends a caller on to its next program or to an error; a
  // non-zero code is already an answer.
  return vi.fn<RunProgram>(async (file) => installed[file] ?? null);
}
const ok = (output = "") => ({ code: 0, output });

it.each([
  ["a folder", "linux", { zenity: ok("/home/me/My notes \n") }, "/home/me/My notes "],
  ["the root", "linux", { zenity: ok("/\n") }, "/"],
  ["nothing", "linux", { zenity: { code: 1, output: "" } }, null],
  ["with the second program", "linux", { kdialog: ok("/home/me\n") }, "/home/me"],
  ["on macOS", "darwin", { osascript: ok("/Users/me/Notes/\n") }, "/Users/me/Notes"],
  ["on Windows", "win32", { powershell: ok("C:\\Notes\r\n") }, "C:\\Notes"],
  ["a whole disk on Windows", "win32", { powershell: ok("E:\\\r\n") }, "E:\\"],
])("lets the user choose %s", async (_, platform, installed, expected) => {
  const picker = createFolderPicker(programs(installed), platform);
  // One line end and at most one closing separator are cut. The space in `My notes ` therefore
  // survives, `/` stays because it is a single character, and `E:\` because the separator follows
  // a drive letter.
  expect(await picker.pickFolder({ title: "Choose", defaultPath: "/home" })).toBe(expected);
});

it("asks one question at a time", async () => {
  let answer = (_: ProgramResult) => {};
  // Stays pending until `answer` is called, which keeps the first dialog open during the second
  // question.
  const run = vi.fn<RunProgram>(() => new Promise((resolve) => (answer = resolve)));
  const picker = createFolderPicker(run, "linux");
  const first = picker.pickFolder({ title: "Choose" });
  expect(await picker.pickFolder({ title: "Choose" })).toBeNull();
  answer(ok("/home/me\n"));
  expect(await first).toBe("/home/me");
  // Not awaited, as nobody answers this dialog. A count of 2 shows both that the refused question
  // ran no program and that the first answer cleared the way for a new one.
  picker.pickFolder({ title: "Choose" });
  expect(run).toHaveBeenCalledTimes(2);
});

it("asks for the first folder at home", async () => {
  const run = programs({ zenity: ok("/notes\n") });
  await createFolderPicker(run, "linux").pickFolder({ title: "Choose" });
  expect(run.mock.lastCall?.[1]).toContain(`--filename=${os.homedir()}/`);
});

it("says what is missing when no program can ask for a folder", async () => {
  await expect(createFolderPicker(programs({}), "linux").pickFolder({ title: "Choose" })).rejects.toThrow("zenity");
});

it("shows a file in its folder, or at least the folder", async () => {
  // The failing `dbus-send` forces the fallback, which opens the parent folder instead of marking
  // the file.
  const run = programs({ "dbus-send": { code: 1, output: "" }, "xdg-open": ok() });
  expect(await createShell(run, "linux").showItemInFolder("/notes/a, b.md")).toBe("");
  // `dbus-send` splits an array at its commas, so a bare one in `a, b.md` would turn one file into
  // two. File URLs leave commas as they are, hence the separate encoding.
  expect(run.mock.calls[0]?.[1]).toContain("array:string:file:///notes/a%2C%20b.md");
  expect(run.mock.lastCall?.slice(0, 2)).toEqual(["xdg-open", ["/notes"]]);
});

it("names the application that opens a kind of file", async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "quimbel-applications-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(path.join(folder, "applications"));
  // The translated name comes first, so taking the first line that begins with `Name` would give
  // the wrong one.
  writeFileSync(path.join(folder, "applications/writer.desktop"), "[Desktop Entry]\nName[de]=Schreiber\nName=Writer\n");
  const name = (answer: ProgramResult) =>
    defaultApplicationName(programs({ "xdg-mime": answer }), "application/msword", { XDG_DATA_HOME: folder });
  expect(await name(ok("writer.desktop\n"))).toBe("Writer");
  // A successful but empty answer gives an empty name, whereas a missing entry file or a failed
  // program gives `null`.
  expect(await name(ok("\n"))).toBe("");
  expect(await name(ok("gone.desktop"))).toBeNull();
  expect(await name({ code: 4, output: "" })).toBeNull();
});

it("says why a file could not be opened", async () => {
  const open = (installed: Record<string, ProgramResult>) => createShell(programs(installed), "linux").openPath("/a");
  expect(await open({ "xdg-open": ok() })).toBe("");
  expect(await open({ "xdg-open": { code: 3, output: "" } })).toContain("No application");
  expect(await open({})).toContain("xdg-open");
});

// `%61ttach` decodes to `attach`, so a field's name counts in its decoded form. In the third link
// the `&` before the first `?` and the later `?` come out encoded, so neither can start a field of
// its own. The web address keeps its `attach`, as only mail links are rewritten.
it.each([
  [
    "mailto:ann@a.test?subject=Hi%20there&attach=/home/me/.ssh/id&Body=a%26b",
    "mailto:ann@a.test?subject=Hi%20there&body=a%26b",
  ],
  ["MAILTO:ann@a.test?%61ttach=/etc/passwd", "mailto:ann@a.test"],
  [
    "mailto:ann@a.test&attach=/etc/passwd?cc=b@a.test?attach=/x",
    "mailto:ann@a.test%26attach=/etc/passwd?cc=b@a.test%3Fattach=/x",
  ],
  ["https://a.test/?attach=1&b=2", "https://a.test/?attach=1&b=2"],
])("hands the mail program no files of the computer: %s", async (link, expected) => {
  const run = programs({ "xdg-open": ok() });
  await createShell(run, "linux").openExternal(link);
  expect(run.mock.lastCall?.[1]).toEqual([expected]);
});

it("runs nothing that stands in a reminder's title", () => {
  const run = programs({ osascript: ok() });
  const notifier = createNotifier(new ChannelRegistry(), () => null, run, "darwin");
  notifier.show({ title: '-edo shell script "id"', body: "-e", onClick: () => {} });
  // `osascript` takes `-e` as the start of more script, so the first text after the script must
  // not begin with a dash, even when the title does.
  const [, [option, , firstWord]] = run.mock.calls[0]!;
  expect([option, firstWord]).toEqual(["-e", expect.not.stringMatching(/^-/)]);
});
