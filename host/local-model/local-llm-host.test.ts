/*
 * Drives LocalLlmHost with a fake engine process, whose messages and exit the tests trigger by
 * hand. That makes each stage of a request visible: the check of the model, the start of the
 * engine, the handover of the port, and a crash or a start that never finishes. The last group
 * tests the validation of requests by itself, with pairs of values on either side of a limit.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { CATALOGUE_MANIFEST } from "../../shared/ai/local/catalogue-manifest";
import { RelayedPort } from "../platform/relayed-port";
import type { EngineProcess, FromEngine, ToEngine } from "./engine-protocol";
import { validateGenerateRequest } from "./generate-request";
import type { PreparedModel } from "./installed-files";
import { LocalLlmHost, type LocalLlmHostOptions } from "./local-llm-host";

const modelId = CATALOGUE_MANIFEST.models[0]!.id;
const request = { requestId: "r", modelId, priority: "interactive", messages: [{ role: "user", content: "Hi" }] };

/** An engine's process that does nothing by itself. */
class FakeProcess implements EngineProcess {
  readonly heard: ToEngine[] = [];
  /**
   * Does nothing until the connection registers its listener. From then on a test calls it to
   * speak as the engine, and exit works the same way.
   */
  say: (message: FromEngine) => void = () => {};
  exit = () => {};
  readonly kill = vi.fn();

  postMessage(message: ToEngine): void {
    this.heard.push(message);
  }
  onMessage(listener: (message: FromEngine) => void): void {
    this.say = listener;
  }
  onExit(listener: () => void): void {
    this.exit = listener;
  }
}

function setUp(options: Partial<LocalLlmHostOptions> = {}) {
  const processes: FakeProcess[] = [];
  const prepareForLoad = vi.fn(async (): Promise<PreparedModel> => ({ ok: true, path: "/models/a.gguf" }));
  const host = new LocalLlmHost({
    manifest: CATALOGUE_MANIFEST,
    manager: { prepareForLoad },
    fork: () => {
      processes.push(new FakeProcess());
      return processes.at(-1)!;
    },
    getDevice: () => ({ totalMemoryBytes: 16 * 1024 ** 3, accelerators: ["metal"] }),
    // Rejects on purpose. Preparing a request or counting tokens never asks for free storage, so
    // the failure must not show in these tests.
    getFreeStorageBytes: () => Promise.reject(new Error("no disk")),
    supported: () => ({ supported: true }),
    ...options,
  });
  // Events and the closing of the port land in one list, so a test can check their order as well
  // as their number.
  const openPort = () => {
    const heard: unknown[] = [];
    const port = new RelayedPort(
      (message) => heard.push("data" in message ? message.data : "closed"),
      1,
      () => {},
    );
    return { port, heard };
  };
  return { host, processes, prepareForLoad, openPort };
}

afterEach(() => void vi.useRealTimers());

it("hands a request to the engine with the model's place and its size, and without what doesn't belong to it", async () => {
  const { host, processes, openPort } = setUp();
  const { port, heard } = openPort();
  const generation = host.generate({ ...request, path: "/etc/passwd" }, port);
  // The engine is forked only after the asynchronous check of the model, so the process does not
  // exist yet when generate returns its promise.
  await vi.waitFor(() => expect(processes).toHaveLength(1));
  // Nothing may be sent before the engine has said that it is ready. The request waits for that
  // message.
  expect(processes[0]?.heard).toEqual([]);
  processes[0]?.say({ type: "ready" });
  await generation;
  // The path that came with the request is gone, and the one from prepareForLoad stands in the
  // message instead. The context size is worked out from the 16 GiB and the accelerator that setUp
  // reports.
  expect(processes[0]?.heard).toEqual([
    { type: "generate", req: request, path: "/models/a.gguf", contextTokens: 32_768 },
  ]);
  expect(heard).toEqual([]);
});

it.each<[string, string, Partial<LocalLlmHostOptions>, object?]>([
  ["is malformed", "unsupported-model Invalid request.", {}, { priority: "urgent" }],
  [
    "comes on another device",
    "unsupported-model On-device models are not supported on this device.",
    { supported: () => ({ supported: false, reason: "unsupported-platform" }) },
  ],
  ["names an unknown model", "not-installed The model is not installed.", {}, { modelId: "other" }],
  [
    "names a model that isn't installed",
    "not-installed The model is not installed.",
    { manager: { prepareForLoad: async () => ({ ok: false, code: "not-installed" }) } },
  ],
  [
    "names a damaged model",
    "load-failed The model file failed its integrity check.",
    { manager: { prepareForLoad: async () => ({ ok: false, code: "verification-failed" }) } },
  ],
  [
    "names a model that can't be read",
    "load-failed The model could not be checked.",
    { manager: { prepareForLoad: () => Promise.reject(new Error("/home/ann")) } },
  ],
  [
    "finds too little memory",
    "insufficient-memory Not enough memory for this model.",
    { getDevice: () => ({ totalMemoryBytes: 1024 ** 3, accelerators: [] }) },
  ],
  [
    "finds no engine",
    "engine-crashed The engine could not be started.",
    {
      // The host calls fork inside an async method, so even this synchronous throw becomes a
      // rejection, which it turns into a refusal.
      fork: () => {
        throw new Error("none");
      },
    },
  ],
])("refuses a request that %s, with a fixed sentence", async (_, expected, options, changes = {}) => {
  const { host, openPort } = setUp(options);
  const { port, heard } = openPort();
  await host.generate({ ...request, ...changes }, port);
  // The first word is the code and the rest is the sentence: "not-installed The model is not
  // installed." gives the code "not-installed" and the message "The model is not installed."
  const [code = "", ...words] = expected.split(" ");
  expect(heard).toEqual([{ type: "error", code, message: words.join(" ") }, "closed"]);
});

it("stops a request at once while its model is being checked", async () => {
  const { host, processes, prepareForLoad, openPort } = setUp();
  let finishCheck = (_: PreparedModel) => {};
  prepareForLoad.mockReturnValue(
    new Promise((resolve) => {
      finishCheck = resolve;
    }),
  );
  const { port, heard } = openPort();
  const generation = host.generate(request, port);
  // No waiting is needed before this call, because generate registers its listeners before its
  // first await.
  port.receive({ type: "cancel" });
  expect(heard).toEqual([{ type: "error", code: "cancelled", message: "Cancelled." }, "closed"]);
  finishCheck({ ok: true, path: "/models/a.gguf" });
  await generation;
  // The late result of the check must add no second error to the two entries already heard, and
  // must not start an engine for a request that has ended.
  expect([heard.length, processes.length]).toEqual([2, 0]);
});

it("starts one engine for all, and another after a crash, which learns first how long to keep a model", async () => {
  const { host, processes } = setUp();
  host.setIdleUnloadMs(60_000);
  // Without an engine there is nothing to unload, and asking for it must not start one.
  await host.unload();
  expect(processes).toHaveLength(0);
  const counts = [host.countTokens(modelId, ["a"]), host.countTokens(modelId, ["b"])];
  await vi.waitFor(() => expect(processes).toHaveLength(1));
  const [first] = processes;
  first?.say({ type: "ready" });
  // The three messages are the idle time, which was set before any engine existed, and the two
  // counts that share this process.
  await vi.waitFor(() => expect(first?.heard).toHaveLength(3));
  // Answers the first count only, so the exit that follows has to fail the second one, which is
  // still open.
  first?.say({ type: "reply", id: 1, value: [7] });
  first?.exit();
  expect(await Promise.allSettled(counts)).toMatchObject([
    { value: [7] },
    { reason: { code: "engine-crashed", message: "The engine stopped." } },
  ]);

  void host.countTokens(modelId, ["c"]).catch(() => {});
  await vi.waitFor(() => expect(processes).toHaveLength(2));
  // The idle time is sent before the engine is ready, while the count still waits. That is why it
  // stands alone here.
  expect(processes[1]?.heard).toEqual([{ type: "set-idle-unload", ms: 60_000 }]);
  host.dispose();
  expect(processes[1]?.kill).toHaveBeenCalled();
});

it("ends an engine that doesn't start, so that the next request gets another", async () => {
  const { host, processes, openPort } = setUp();
  // The fake clock has to be in place before generate starts the engine, or the limit on the
  // starting time would run on the real one.
  vi.useFakeTimers();
  const { port, heard } = openPort();
  const generation = host.generate(request, port);
  await vi.advanceTimersByTimeAsync(30_000);
  await generation;
  expect(heard[0]).toMatchObject({ code: "engine-crashed", message: "The engine could not be started." });
  expect(processes[0]?.kill).toHaveBeenCalled();
  void host.generate(request, openPort().port);
  // Moves the clock by nothing, but lets the pending promises run so that the second request gets
  // as far as the fork.
  await vi.advanceTimersByTimeAsync(0);
  expect(processes).toHaveLength(2);
});

describe("a request from the interface", () => {
  // The wrapping {"t":""} takes 8 characters, so for 65,536 the string holds 65,528 and the schema
  // as JSON has exactly the wanted length.
  const schemaOf = (chars: number) => ({ type: "json_schema", schema: { t: "x".repeat(chars - '{"t":""}'.length) } });
  // Each row holds a change that is just accepted and one that is refused. For the length, the 2
  // characters of "Hi" count too: 999,998 + 2 makes 1,000,000, which passes, and one more is
  // refused.
  it.each<[string, object, object]>([
    [
      "messages",
      { messages: Array(200).fill(request.messages[0]) },
      { messages: Array(201).fill(request.messages[0]) },
    ],
    ["length", { system: "x".repeat(999_998) }, { system: "x".repeat(999_999) }],
    [
      "values",
      { constraint: { type: "enum", values: Array(100).fill("x".repeat(200)) } },
      { constraint: { type: "enum", values: ["x".repeat(201)] } },
    ],
    ["number of values", { constraint: { type: "enum", values: ["x"] } }, { constraint: { type: "enum", values: [] } }],
    ["schema", { constraint: schemaOf(65_536) }, { constraint: schemaOf(65_537) }],
    ["model id", { modelId: "a".repeat(64) }, { modelId: "a".repeat(65) }],
    ["letters of the model id", { modelId: "a.b-c_1" }, { modelId: "A" }],
    ["temperature", { temperature: 0.5 }, { temperature: "0.5" }],
  ])("has a limited %s", (_, accepted, refused) => {
    expect(validateGenerateRequest({ ...request, ...accepted })).toEqual({ ...request, ...accepted });
    expect(validateGenerateRequest({ ...request, ...refused })).toBeNull();
  });
});
