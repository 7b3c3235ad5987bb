/*
 * Checks which file names may go to another application, and with which MIME type, and which first
 * bytes mark a program.
 */
import { expect, it } from "vitest";
import { openingElsewhere, startsLikeProgram } from "./open-elsewhere";

it.each([
  ["Book.EPUB", "application/epub+zip"],
  ["a.zip", "application/zip"],
  ["film.mp4", "video/mp4"],
  ["scan.png", "image/png"],
  ["old.doc", "application/msword"],
])("hands %s to another application as %s", (name, mimeType) => {
  expect(openingElsewhere(name)).toMatchObject({ eligible: true, mimeType });
});

it("hands over nothing that a system might run", () => {
  // Only the last ending counts, so "a.zip.desktop" is no archive; "zip" and ".zip" have no
  // extension at all.
  const names = "a.exe a.zip.desktop a.sh a.py a.js a.html a.svg a.jar a.url a.iso a.unheard zip .zip".split(" ");
  expect(names.filter((name) => openingElsewhere(name).eligible)).toEqual([]);
});

it("knows a program by its start, whatever it is called", () => {
  // "\x90" is encoded as two bytes, which does no harm because only "MZ" is compared. "M" alone is
  // too short to match.
  const starts = ["MZ\x90", "\x7fELF\x02", "#!/bin/sh\n", "[Desktop Entry]\nExec=x", "PK\x03\x04", "", "M"];
  expect(starts.map((text) => startsLikeProgram(new TextEncoder().encode(text)))).toEqual([
    ...[true, true, true, true],
    ...[false, false, false],
  ]);
});
