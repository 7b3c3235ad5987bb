/*
 * Checks that a symbolic link gives null, with a known entry or without.
 */
import { expect, it } from "vitest";
import { newManifestEntry } from "../safety/manifest-entry";
import { lookAtFile } from "./observe";

it("takes no link for a file", async () => {
  // The kind says file, so only the link flag keeps it from being read.
  const stat = { kind: "file", size: 1, modifiedAt: 1, symbolicLink: true } as const;
  const fs = { stat: async () => stat, read: async () => new Uint8Array(1) };
  const entry = newManifestEntry("1");
  expect([await lookAtFile(fs, "a.md", entry, true), await lookAtFile(fs, "b.md")]).toEqual([null, null]);
});
