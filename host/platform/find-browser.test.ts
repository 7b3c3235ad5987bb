/*
 * Builds a folder of fake browsers, two that lead to a snap and one that doesn't, and checks which
 * one is chosen and where its profile goes.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { browserProfile, findBrowser } from "./find-browser";
import { temporaryFolder } from "./testing";

it.skipIf(process.platform === "win32")(
  "takes a browser from a snap last, and keeps its profile where it may look",
  async () => {
    const { path: folder, remove } = await temporaryFolder();
    onTestFinished(remove);
    const at = (name: string) => path.join(folder, name);
    for (const name of ["snaps", "bin"]) await mkdir(at(name));
    await writeFile(at("snap"), "", { mode: 0o755 });
    // Known by its target: the real path ends in `snap`, and the link's own name, `chromium`, is
    // the snap's.
    await symlink(at("snap"), at("snaps/chromium"));
    await writeFile(at("bin/chromium-browser"), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n', { mode: 0o755 });
    // A small script too, but without `/snap/bin/` in it, so it counts as an ordinary browser.
    await writeFile(at("bin/google-chrome"), '#!/bin/sh\nexec /opt/chrome "$@"\n', { mode: 0o755 });

    const env = { PATH: [at("snaps"), at("bin")].join(path.delimiter) };
    // Both snaps come earlier in the search, by folder or by name, so only the rule against snaps
    // lets this one win.
    expect(findBrowser(env)).toBe(at("bin/google-chrome"));
    const [userData, home] = ["/home/ada/.config/quimbel", "/home/ada"];
    expect(browserProfile(at("bin/google-chrome"), userData, home)).toBe(`${userData}/browser`);
    for (const snap of ["snaps/chromium", "bin/chromium-browser"]) {
      expect(browserProfile(at(snap), userData, home)).toMatch(/^\/home\/ada\/snap\/chromium\/common\/quimbel\/\w+$/);
    }
  },
);
