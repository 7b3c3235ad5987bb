import { readFileSync } from "node:fs";
import fc from "fast-check";
import { afterAll, expect, vi } from "vitest";
import { PATIENCE_MS } from "./patience";

// Its own limit is one second, and no setting changes that.
const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);
vi.waitUntil = (check, options = PATIENCE_MS) => waitUntil(check, options);

// The same code gets the same verdict. Another seed looks for further counterexamples.
fc.configureGlobal({ seed: Number(process.env["QUIMBEL_TEST_SEED"] ?? 1) });

// What an earlier file has left in the document and on the device isn't there for this one.
if (typeof document !== "undefined") {
  document.body?.replaceChildren();
  for (const storage of [globalThis.localStorage, globalThis.sessionStorage]) storage?.clear();
}

// Where files share their modules, a file with stand-ins must neither get what another has loaded nor leave them behind.
const { testPath } = expect.getState();
if (testPath && readFileSync(testPath, "utf8").includes("vi.mock(")) {
  vi.resetModules();
  afterAll(() => void vi.resetModules());
}
