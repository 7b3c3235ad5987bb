/*
 * Runs `prepareProfile` again and again on one temporary profile, checking the merged preferences
 * and the removal of stored history. Each step alters what the last call left on disk, so the
 * order counts.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { prepareProfile } from "./browser-profile";

it("sets what the application needs and leaves the rest of the profile alone", () => {
  const profile = mkdtempSync(path.join(os.tmpdir(), "quimbel-profile-"));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const file = path.join(profile, "Default/Preferences");
  const read = () => JSON.parse(readFileSync(file, "utf8"));

  prepareProfile(profile);
  expect(read()).toMatchObject({ download: { prompt_for_download: true }, credentials_enable_service: false });

  const own = { spellcheck: { dictionaries: ["de"] }, download: { directory_upgrade: true }, translate: "broken" };
  writeFileSync(file, JSON.stringify(own));
  prepareProfile(profile);
  expect(read()).toMatchObject({
    spellcheck: { dictionaries: ["de"] },
    download: { directory_upgrade: true, prompt_for_download: true },
    translate: { enabled: false },
  });

  // An earlier version has left titles of notes there.
  rmSync(path.join(profile, "Default/Sessions"));
  // The first call left a plain file under this name, and as long as it is there, `endHistory`
  // returns before it deletes anything.
  mkdirSync(path.join(profile, "Default/Sessions"));
  writeFileSync(path.join(profile, "Default/Sessions/Tabs_1"), "Diary");
  writeFileSync(path.join(profile, "Default/History"), "Diary");
  prepareProfile(profile);
  // `History` is gone, and no `Preferences.new` remains, as it is renamed or never written.
  // Sorting makes the order of the listing irrelevant.
  expect(readdirSync(path.join(profile, "Default")).sort()).toEqual(["Preferences", "Sessions"]);
  // Reading would throw if this were still a folder.
  expect(readFileSync(path.join(profile, "Default/Sessions"), "utf8")).toBe("");

  // By now `Sessions` is a file and the preferences are complete, so both halves return early.
  const { ino } = statSync(file);
  prepareProfile(profile);
  expect(statSync(file).ino, "What is in order isn't written again").toBe(ino);
  rmSync(file);
  // Reading and renaming both fail on a folder, and each has its own catch.
  mkdirSync(file);
  expect(() => prepareProfile(profile), "A window without them is better than none").not.toThrow();
});
