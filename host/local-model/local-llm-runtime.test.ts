/*
 * Checks the runtime's queue, loading, time limits and unloading against a fake engine, with no
 * real model or clock. `setUp` builds a runtime whose backend writes its calls into `calls`, whose
 * time moves only when a test or a prompt chunk moves it, and whose timers fire only by hand.
 * `ask` turns the events of a request into short lines that can be compared, and `holdAnswers`
 * keeps a request running for as long as a test needs it. Tests change the behaviour of `engine`
 * after the runtime is built, because the backend looks its functions up at each call.
 */
import { expect, it, vi } from "vitest";
import type { GenerateEvent, GenerateRequest } from "../../shared/ai/local/ports";
import { type GenerateOptions, type GenerateResult, type LlmBackend, LlmBackendError } from "./llm-backend";
import { LocalLlmRuntime, type LocalLlmRuntimeOptions } from "./local-llm-runtime";

const CONTEXT_TOKENS = 4096;

/** An engine without a model: a prompt has a token for each letter, and the answer is what the test says. */
function setUp(options: Partial<LocalLlmRuntimeOptions> = {}) {
  const calls: string[] = [];
  // `perToken` is how many milliseconds a prompt token costs. Raising it makes the machine look
  // slower.
  const clock = { now: 0, perToken: 1 };
  // Timers are kept under their delay, which also serves as their id. A test can thus read the
  // chosen delay from the keys and fire the timer by it.
  const timers = new Map<number, () => void>();
  const engine = {
    load: async (_signal: AbortSignal): Promise<void> => {},
    generate: async ({ onText }: GenerateOptions): Promise<GenerateResult> => {
      onText("Hi");
      return { stop: "eos", outputTokens: 1 };
    },
    tokens: (text: string): readonly number[] => Array.from(text, (_, at) => at),
  };
  const backend: LlmBackend = {
    async load({ modelId, contextTokens, signal, onProgress }) {
      calls.push(`load ${modelId}`);
      // 0.01 and 0.51 come less than 0.02 after the last reported step and are swallowed, which
      // leaves the three lines in `loading`.
      for (const fraction of [0, 0.01, 0.5, 0.51, 1]) onProgress(fraction);
      await engine.load(signal);
      return {
        contextTokens,
        tokenizePrompt: (_system, messages) => engine.tokens(messages.map(({ content }) => content).join()),
        createSequence: () => ({
          async evaluate(tokens) {
            calls.push(`evaluate ${tokens.length}`);
            clock.now += tokens.length * clock.perToken;
          },
          generate: (generateOptions) => engine.generate(generateOptions),
          dispose: () => {},
        }),
      };
    },
    // The length of the path is part of the count, so a result also shows that the resolved path
    // reached the backend.
    countTokens: async (path, texts) => texts.map((text) => path.length + text.length),
    unload: async () => void calls.push("unload"),
  };
  const runtime = new LocalLlmRuntime({
    backend,
    resolveModel: async (id) =>
      id === "gone" ? { ok: false, code: "model-removed" } : { ok: true, path: id, contextTokens: CONTEXT_TOKENS },
    now: () => clock.now,
    setTimer: (callback, ms) => {
      timers.set(ms, () => {
        timers.delete(ms);
        callback();
      });
      return ms;
    },
    clearTimer: (ms) => timers.delete(ms as number),
    ...options,
  });

  /** Asks for something and gives what is heard of it, as one line for each event. */
  const ask = (request: Partial<GenerateRequest> & { prompt?: string } = {}) => {
    const heard: string[] = [];
    const { promise: ended, resolve } = deferred();
    const { prompt = "Hello", ...rest } = request;
    const handle = runtime.generate(
      {
        requestId: "r",
        modelId: "small",
        priority: "interactive",
        messages: [{ role: "user", content: prompt }],
        ...rest,
      },
      (event) => {
        heard.push(lineOf(event));
        if (event.type === "done" || event.type === "error") resolve();
      },
    );
    return { heard, ended, cancel: handle.cancel };
  };
  /** Answers wait until the gate is opened. */
  const holdAnswers = () => {
    const gate = deferred();
    // The function in place at this moment is kept, so that a held request still gives its usual
    // answer once the gate opens.
    const { generate } = engine;
    engine.generate = async (generateOptions) => {
      await gate.promise;
      // The check comes after the gate, so a request cancelled while it was held ends as stopped
      // and sends no text.
      return generateOptions.shouldStop() ? { stop: "stopped", outputTokens: 0 } : generate(generateOptions);
    };
    return () => gate.resolve();
  };
  return { runtime, engine, calls, clock, timers, ask, holdAnswers };
}

function deferred() {
  let resolve = () => {};
  const promise = new Promise<void>((done) => {
    resolve = done;
  });
  return { promise, resolve };
}

function lineOf(event: GenerateEvent): string {
  if (event.type === "queued") return `queued ${event.position}`;
  if (event.type === "loading") return `loading ${event.progress}`;
  if (event.type === "delta") return event.text;
  return event.type === "done" ? "done" : event.code;
}

const loading = ["loading 0", "loading 0.5", "loading 1"];

it("tells of a request's place at once, and refuses only afterwards what is too much", async () => {
  const { ask, holdAnswers } = setUp();
  const open = holdAnswers();
  // One request runs and 16 wait, which is the default limit. The first becomes active within its
  // own call, so the second already gets place 1 and the last one place 16.
  const accepted = Array.from({ length: 17 }, () => ask());
  expect(accepted.map(({ heard }) => heard)).toEqual(accepted.map((_, at) => [`queued ${at}`]));
  const refused = ask();
  // The refusal is sent in a microtask, so nothing has been heard yet when `ask` returns.
  expect(refused.heard).toEqual([]);
  await refused.ended;
  expect(refused.heard).toEqual(["queue-full"]);
  open();
  await Promise.all(accepted.map(({ ended }) => ended));
  expect(accepted[0]?.heard).toEqual(["queued 0", ...loading, "Hi", "done"]);
  expect(accepted[16]?.heard).toEqual(["queued 16", "Hi", "done"]);
});

it("holds one model at a time", async () => {
  const { ask, calls, runtime } = setUp();
  for (const modelId of ["small", "small", "large"]) await ask({ modelId }).ended;
  // The second request for "small" finds its model loaded. "large" has to wait until that model is
  // unloaded.
  expect(calls.filter((call) => !call.startsWith("evaluate"))).toEqual(["load small", "unload", "load large"]);
  expect(runtime.inspect()).toMatchObject({ residentModelId: "large", loadCount: 2 });
});

it("lets nobody wait who sits before the screen while there is other work", async () => {
  const { ask, holdAnswers } = setUp();
  const open = holdAnswers();
  const order: string[] = [];
  const note = (name: string, { ended }: { ended: Promise<void> }) => ended.then(() => void order.push(name));
  // The first request starts at once. The other two are both waiting when it ends, so their order
  // shows the priority and not the arrival.
  const requests = [
    note("running", ask()),
    note("background", ask({ priority: "background" })),
    note("interactive", ask()),
  ];
  open();
  await Promise.all(requests);
  expect(order).toEqual(["running", "interactive", "background"]);
});

it("stops what waits, what runs and what is being loaded, each once", async () => {
  const { ask, engine, holdAnswers, runtime } = setUp();
  // This load settles only by its abort signal, and with an error of no special kind. That the
  // outcome is still "cancelled" must come from the signal.
  engine.load = (signal) =>
    new Promise((_, reject) => signal.addEventListener("abort", () => reject(new Error("any")), { once: true }));
  const loaded = ask();
  const waiting = ask();
  // The fake backend reports its progress before it waits for `engine.load`, so "loading 1" means
  // that the load is hanging now.
  await vi.waitFor(() => expect(loaded.heard).toContain("loading 1"));
  waiting.cancel();
  loaded.cancel();
  await Promise.all([waiting.ended, loaded.ended]);
  expect([waiting.heard, loaded.heard.at(-1)]).toEqual([["queued 1", "cancelled"], "cancelled"]);

  engine.load = async () => {};
  const open = holdAnswers();
  const running = ask();
  // The first request never got past loading, so this is the first sequence, and the request is
  // now held in its answer.
  await vi.waitFor(() => expect(runtime.inspect().sequencesCreated).toBe(1));
  running.cancel();
  open();
  await running.ended;
  // Cancelling after the end must not send a second event. The request after it gives such an
  // event time to show up.
  running.cancel();
  await ask().ended;
  expect(running.heard.at(-1)).toBe("cancelled");
  expect(running.heard.filter((line) => line === "cancelled")).toHaveLength(1);
});

// Each row has a name, a request, the last event expected and, where needed, a changed engine. The
// context has 4096 tokens and 1024 are set aside for the answer by default, so 3072 fit and 3073
// don't. A wish for 1e9 tokens is cut to 2048, which with a prompt of 2048 fills the context
// exactly.
it.each<[string, Parameters<ReturnType<typeof setUp>["ask"]>[0], string, Partial<ReturnType<typeof setUp>["engine"]>?]>(
  [
    ["fills the context exactly", { prompt: "x".repeat(3072) }, "done"],
    ["is one token too long", { prompt: "x".repeat(3073) }, "context-too-long"],
    ["asks for more than there may be", { prompt: "x".repeat(2048), maxOutputTokens: 1e9 }, "done"],
    ["is empty", { prompt: "" }, "context-too-long"],
    ["names a removed model", { modelId: "gone" }, "model-removed"],
    [
      "has no format",
      {},
      "unsupported-model",
      {
        tokens: () => {
          throw new Error("no template");
        },
      },
    ],
    [
      "finds no memory",
      {},
      "insufficient-memory",
      { load: () => Promise.reject(new LlmBackendError("insufficient-memory", "")) },
    ],
    ["can't be loaded", {}, "load-failed", { load: () => Promise.reject(new Error("disk")) }],
    ["breaks the engine", {}, "engine-crashed", { generate: () => Promise.reject(new Error("grammar")) }],
    ["ends at its limit", {}, "done", { generate: async () => ({ stop: "max-tokens", outputTokens: 9 }) }],
    [
      "is cut off in the middle of a value",
      { constraint: { type: "enum", values: ["yes"] } },
      "output-truncated",
      { generate: async () => ({ stop: "max-tokens", outputTokens: 9 }) },
    ],
  ],
)("a request that %s", async (_, request, outcome, behaviour = {}) => {
  const { ask, engine, runtime } = setUp();
  const usual = { ...engine };
  Object.assign(engine, behaviour);
  const asked = ask(request);
  await asked.ended;
  expect(asked.heard.at(-1)).toBe(outcome);
  // Whatever came of it, the next one is answered.
  Object.assign(engine, usual);
  const next = ask();
  await next.ended;
  expect(next.heard.at(-1)).toBe("done");
  // Failures before a sequence exists count on neither side, so the two numbers must agree for
  // every row.
  const { sequencesCreated, sequencesDisposed } = runtime.inspect();
  expect(sequencesDisposed).toBe(sequencesCreated);
});

it("takes a prompt in by chunks that suit the speed of the machine, for a limited time", async () => {
  const { ask, calls, clock } = setUp();
  // The last token is left for the answer, so 800 are evaluated. At 1 ms a token, 128 take 128 ms
  // but 256 would miss the target of 250 ms, which gives 32 + 6 × 128.
  await ask({ prompt: "x".repeat(801) }).ended;
  expect(calls.slice(1)).toEqual([
    "evaluate 32",
    "evaluate 128",
    "evaluate 128",
    "evaluate 128",
    "evaluate 128",
    "evaluate 128",
    "evaluate 128",
  ]);
  // At 20 ms a token, 16 tokens would take 320 ms, so the size falls to 8 after the first chunk.
  // 60 tokens become 32 + 3 × 8 + 4.
  clock.perToken = 20;
  calls.length = 0;
  await ask({ prompt: "x".repeat(61) }).ended;
  expect(calls).toEqual(["evaluate 32", "evaluate 8", "evaluate 8", "evaluate 8", "evaluate 4"]);
  // The first chunk of 32 tokens alone takes 32,000 ms and exceeds the prompt budget of 30,000 ms.
  clock.perToken = 1000;
  const slow = ask({ prompt: "x".repeat(61) });
  await slow.ended;
  expect(slow.heard.at(-1)).toBe("timeout");
});

it("ends an answer that takes too long", async () => {
  const { ask, clock, engine } = setUp();
  engine.generate = async ({ shouldStop }) => {
    // One millisecond over the limit for a whole request, so `shouldStop` turns true and the stop
    // is told as a timeout.
    clock.now += 180_001;
    return { stop: shouldStop() ? "stopped" : "eos", outputTokens: 1 };
  };
  const slow = ask();
  await slow.ended;
  expect(slow.heard.at(-1)).toBe("timeout");
});

it("lets the model go when nobody needs it or memory is short, but never during an answer", async () => {
  const { ask, calls, runtime, timers, holdAnswers } = setUp();
  const unloads = () => calls.filter((call) => call === "unload").length;
  await ask().ended;
  // The timer is set after "done" has been sent, so it may not be there yet when `ended` resolves.
  await vi.waitFor(() => expect([...timers.keys()]).toEqual([300_000]));
  runtime.setIdleUnloadMs(60_000);
  expect([...timers.keys()]).toEqual([60_000]);
  timers.get(60_000)?.();
  expect([unloads(), runtime.inspect().residentModelId]).toEqual([1, null]);

  runtime.setIdleUnloadMs(0);
  const open = holdAnswers();
  const running = ask();
  const next = ask();
  // The finished request made the first sequence and the running one makes the second, so an
  // answer is surely under way here.
  await vi.waitFor(() => expect(runtime.inspect().sequencesCreated).toBe(2));
  runtime.onMemoryPressure();
  const unloaded = runtime.unload().then(() => next.heard.at(-1));
  expect(unloads()).toBe(1);
  open();
  await Promise.all([running.ended, next.ended]);
  // The model was dropped between the two requests because of the memory pressure, so the second
  // one hears a loading again.
  expect(next.heard).toEqual(["queued 1", ...loading, "Hi", "done"]);
  expect(await unloaded).toBe("done");
  // One unload came from the timer, one from the memory pressure and one from `unload`, which
  // waited for both requests. With 0 as idle time no timer is left.
  expect([unloads(), timers.size]).toEqual([3, 0]);
});

it("counts tokens beside a running answer, and says why it can't", async () => {
  const { ask, runtime, holdAnswers } = setUp();
  const open = holdAnswers();
  const running = ask();
  // "small" has 5 letters, so "a" gives 6 and "bcd" gives 8. Both arrive while the gate is still
  // closed.
  expect(await runtime.countTokens("small", ["a", "bcd"])).toEqual([6, 8]);
  await expect(runtime.countTokens("gone", ["a"])).rejects.toMatchObject({ code: "model-removed" });
  open();
  await running.ended;
});
