/*
 * Runs the template's `activate` as a controller against a stub API and checks what it registers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { SandboxBootstrapCallbackContext } from "@quimbel/plugin-sdk/sandbox";
import { activate } from "../src/activate";

test("registers its command and its job once", async () => {
  const registered: string[] = [];
  const register = async ({ id }: { readonly id: string }) => {
    registered.push(id);
    return { destroy: async () => {} };
  };
  // Commands and jobs share one list, so the assertion also covers their order, and a repeated
  // registration would show up.
  const api = { commands: { register }, jobs: { register } };
  const context = { kind: "controller", api, initialState: null, signal: new AbortController().signal };
  await activate(context as unknown as SandboxBootstrapCallbackContext);
  assert.deepEqual(registered, ["refresh", "sync"]);
});
