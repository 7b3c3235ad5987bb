/*
 * Reads the template's three files and checks that the application's parser takes them for a live
 * plug-in.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import { parseLivePluginContentV1 } from "@quimbel/plugin-api";

test("is a live plug-in that the application reads", async () => {
  // The names are relative, so the test must run in the template's folder.
  const [manifest, javascript, css] = await Promise.all(
    ["manifest.json", "plugin.js", "styles.css"].map((name) => readFile(name, "utf8")),
  );
  const content = { manifest: JSON.parse(manifest!), javascript, css };
  assert.equal(parseLivePluginContentV1(content.manifest.id, content).manifest.runtime, "live-sandboxed");
});
