import assert from "node:assert/strict";
import { test } from "node:test";
import { createFixtureHost } from "@quimbel/plugin-sdk/testing";
import { activate } from "../src/index";

test("starts, takes its command, and ends", async () => {
  const notes = [{ id: "n1", title: "Synthetic note" }];
  const host = createFixtureHost({ runtime: "native", notes, settings: { label: "Synthetic label" } });
  activate(host.api);
  await host.invokeCommand("refresh");
  await host.dispose();
  assert.equal(host.disposed, true);
});
