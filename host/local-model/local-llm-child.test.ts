/*
 * Bundles the child program with esbuild, lets LocalLlmHost fork it, and sends requests through a
 * RelayedPort as the window would. The manager is a stub that points at a model file written by
 * writeTestModel. All requests share one host and so one engine, and ask turns the events of a
 * port into a single result. The order of the requests matters, because whether a loading step is
 * reported depends on what the earlier ones left loaded.
 */
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { CATALOGUE_MANIFEST } from "../../shared/ai/local/catalogue-manifest";
import type { GenerateEvent, GenerateRequest } from "../../shared/ai/local/ports";
import { RelayedPort } from "../platform/relayed-port";
import { forkEngine } from "./fork-engine";
import { LocalLlmHost } from "./local-llm-host";
import { writeTestModel } from "./test-model";

const root = path.join(import.meta.dirname, "../..");
const isInstalled = existsSync(path.join(root, "node_modules/node-llama-cpp"));
// The engine finds its library from where it lies.
const entry = path.join(root, ".cache/programs", `${process.pid}-local-llm-child.mjs`);
const folder = mkdtempSync(path.join(os.tmpdir(), "quimbel-engine-"));
const model = { ...CATALOGUE_MANIFEST.models[0]!, maxContextTokens: 2048 };

/**
 * Building the host starts nothing. The program and the model file are needed only when a request
 * comes, and by then beforeAll has written both.
 */
const host = new LocalLlmHost({
  manifest: { models: [model] },
  manager: { prepareForLoad: async () => ({ ok: true, path: path.join(folder, "model.gguf") }) },
  fork: () => forkEngine(entry),
  getDevice: () => ({ totalMemoryBytes: 16 * 1024 ** 3, accelerators: [] }),
  getFreeStorageBytes: async () => 0,
  supported: () => ({ supported: true }),
});

beforeAll(async () => {
  // More threads would wait for each other while the other tests run.
  vi.stubEnv("QUIMBEL_TRIAL_THREADS", "1");
  writeTestModel(path.join(folder, "model.gguf"));
  await build({
    entryPoints: [path.join(import.meta.dirname, "local-llm-child.ts")],
    outfile: entry,
    bundle: true,
    platform: "node",
    format: "esm",
    packages: "external",
  });
});

// The host lets go of its engine first, since that engine runs the program and reads the model
// that are then deleted.
afterAll(() => {
  host.dispose();
  rmSync(entry, { force: true });
  rmSync(folder, { recursive: true, force: true });
});

/** Asks as the window does. With `stopAfter` it has had enough after that many pieces of text. */
function ask(request: Partial<GenerateRequest>, stopAfter = Number.POSITIVE_INFINITY) {
  const types: string[] = [];
  let text = "";
  let pieces = 0;
  return new Promise<{ types: readonly string[]; text: string; last: GenerateEvent }>((resolve) => {
    const port: RelayedPort = new RelayedPort(
      (message) => {
        if (message.kind === "close-port") return;
        const event = message.data as GenerateEvent;
        // Neighbouring events of one type count once. Queued, loading, delta, delta, done is kept
        // as four entries, so the test need not know how many pieces the model makes.
        if (types.at(-1) !== event.type) types.push(event.type);
        if (event.type === "delta") {
          text += event.text;
          // The count equals the limit just once, so a single cancel is sent. The default of
          // infinity is never reached.
          if (++pieces === stopAfter) port.receive({ type: "cancel" });
        } else if (event.type === "done" || event.type === "error") resolve({ types, text, last: event });
      },
      1,
      () => {},
    );
    const messages = [{ role: "user", content: "Is there tea in the garden?" }];
    // This promise settles when the request has been handed over, not when the answer is complete,
    // so the result has to come from the port's events.
    void host.generate({ requestId: "r", modelId: model.id, priority: "interactive", messages, ...request }, port);
  });
}

it.skipIf(!isInstalled)(
  "answers with a real model in a process of its own, in the wanted form, until it is stopped",
  async () => {
    const values = ["yes", "no"];
    const first = await ask({ constraint: { type: "enum", values } });
    expect(first.types).toEqual(["queued", "loading", "delta", "done"]);
    expect(values).toContain(first.text);

    const schema = { type: "object", properties: { tea: { type: "boolean" }, place: { enum: ["garden", "house"] } } };
    const document = await ask({ constraint: { type: "json_schema", schema }, system: "Answer in JSON." });
    expect(document.last).toMatchObject({ type: "done" });
    expect(JSON.parse(document.text)).toEqual({
      tea: expect.any(Boolean),
      place: expect.stringMatching(/garden|house/),
    });

    const plain = await ask({ maxOutputTokens: 20 });
    expect(plain.last).toMatchObject({ type: "done", usage: { outputTokens: 20 } });
    expect(plain.text).toMatch(/^[a-z]+[a-z "]+$/);

    const stopped = await ask({ maxOutputTokens: 1500 }, 2);
    expect(stopped.last).toMatchObject({ type: "error", code: "cancelled" });
    // Makes the engine drop the model it holds. The next request must therefore report loading
    // again, although the engine itself goes on running.
    host.modelRemoved(model.id);
    const installedAgain = await ask({ maxOutputTokens: 1 });
    expect(installedAgain.types).toEqual(["queued", "loading", "delta", "done"]);
    // This model reads letter by letter, and a space before the first word.
    expect(await host.countTokens(model.id, ["tea garden", ""])).toEqual([11, 0]);
  },
);
