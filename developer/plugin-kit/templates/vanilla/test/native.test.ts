/*
 * Takes the template through a plug-in's whole life in the fixture host: activation, the check
 * against its manifest, one command, and the end.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import { createFixtureHost } from "@quimbel/plugin-sdk/testing";
import { activate } from "../src/index";

test("registers what its manifest declares, takes its command, and ends", async () => {
  // Read relative to the folder that the test runs in.
  const manifest = JSON.parse(await readFile("manifest.json", "utf8"));
  const notes = [{ id: "n1", title: "Synthetic note" }];
  const host = createFixtureHost({ runtime: "native", manifest, notes, settings: { label: "Synthetic label" } });
  activate(host.api);
  host.assertComplete();
  await host.invokeCommand("refresh");
  await host.dispose();
  assert.equal(host.disposed, true);
});
