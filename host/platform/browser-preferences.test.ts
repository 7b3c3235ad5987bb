/*
 * Takes a temporary profile on the real disk through four states: no preferences, foreign and
 * broken ones, complete ones, and a folder where the file belongs. Each step starts from what the
 * one before left, so their order matters.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { preparePreferences } from "./browser-preferences";

it("sets what the application needs and leaves the rest of the profile alone", () => {
  const profile = mkdtempSync(path.join(os.tmpdir(), "quimbel-profile-"));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const file = path.join(profile, "Default/Preferences");
  const read = () => JSON.parse(readFileSync(file, "utf8"));

  preparePreferences(profile);
  expect(read()).toMatchObject({ download: { prompt_for_download: true }, credentials_enable_service: false });

  // A string where an object is wanted counts as empty and is replaced, while `download` is merged
  // key by key.
  const own = { spellcheck: { dictionaries: ["de"] }, download: { directory_upgrade: true }, translate: "broken" };
  writeFileSync(file, JSON.stringify(own));
  preparePreferences(profile);
  expect(read()).toMatchObject({
    spellcheck: { dictionaries: ["de"] },
    download: { directory_upgrade: true, prompt_for_download: true },
    translate: { enabled: false },
  });

  // A write would rename a new file over this one and so change its inode.
  const { ino } = statSync(file);
  preparePreferences(profile);
  expect(statSync(file).ino, "What is in order isn't written again").toBe(ino);
  rmSync(file);
  mkdirSync(file);
  expect(() => preparePreferences(profile), "A window without them is better than none").not.toThrow();
});
