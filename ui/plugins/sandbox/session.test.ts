/*
 * Runs a SandboxBrokerSession over a real MessageChannel, with the test itself playing the page by
 * sending raw protocol messages. `connect` puts a PluginGate with stubbed methods behind the
 * session, takes the session id from the handshake and hands out helpers that share one queue of
 * heard messages. `ask` takes the oldest message in that queue for its answer, so a test has to
 * take pending stream events with `next` before it asks again. Stubs for registrations and
 * subscriptions keep the callback they are given, and the tests call it to act as the host.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { PluginCommandContext, PluginMethods } from "../../records/plugin-api/method-types";
import type { PluginJobRunContext } from "../../records/plugin-api/method-values";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { packageOf } from "../../records/plugin-api/test-manifest";
import { PluginHostError } from "../contracts/errors";
import type { ActivationRequest } from "../contracts/sessions";
import { PluginGate } from "../host/plugin-gate";
import { createPluginScope } from "../host/plugin-scope";
import { guestMethods } from "./guest-methods";
import { SandboxBrokerSession } from "./session";

const ports: MessagePort[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it is read, so a later test doesn't close these ports again.
  for (const port of ports.splice(0)) port.close();
});

const JOB = { id: "count", title: "Count", triggers: [{ type: "startup" }], concurrency: "skip-if-running" };

type Run = (input: null, context: PluginCommandContext) => Promise<void>;

/** A page that registers commands, at the other end of a port. */
async function connect(methods: Partial<PluginMethods>) {
  const manifest = packageOf(
    { "index.html": "" },
    {
      ...{
        runtime: "sandboxed-page",
        permissions: ["notes.read", "metadata.read", "jobs.schedule"],
        contributes: { commands: [{ id: "say", title: "Say" }], jobs: [JOB] },
      },
    },
  );
  const scope = createPluginScope({ pluginId: "hello", workspaceContext: { kind: "personal" } });
  const plugin = { ...manifest, digest: "" };
  const activation: ActivationRequest = { plugin, manifest, scope, caller: "page-controller", preview: false };
  // The session needs the gate, and the gate's guest methods need the session. They get a function
  // that reads this variable when called, by which time the constructor has returned.
  let session: SandboxBrokerSession;
  const { port1, port2 } = new MessageChannel();
  ports.push(port1, port2);
  const heard: Record<string, unknown>[] = [];
  port2.onmessage = ({ data }) => void heard.push(data);
  const onViolation = vi.fn();
  const mistakes: string[] = [];
  session = new SandboxBrokerSession({
    ...{ port: port1, onViolation, onMistake: (message) => void mistakes.push(message) },
    gate: new PluginGate(activation, { ...methods, ...guestMethods(activation, () => session) }),
  });
  // The session listens with `addEventListener`, which leaves a port's messages queued until
  // `start()`. Setting `onmessage` on the other port starts that one by itself.
  port1.start();
  await vi.waitFor(() => expect(heard.length).toBe(1));
  const { sessionId } = heard.shift()!;
  const send = (message: object) => port2.postMessage({ version: 1, sessionId, ...message });
  const next = async () => {
    await vi.waitFor(() => expect(heard.length).toBeGreaterThan(0));
    return heard.shift()!;
  };
  // Gives the bare error code for a failure instead of throwing, so results and refusals are
  // compared in the same way. It doesn't match request ids.
  const ask = async (method: string, params: object) => {
    send({ type: "request", requestId: crypto.randomUUID(), method, params });
    const { ok, result, error } = await next();
    return ok ? result : (error as { code: string }).code;
  };
  return { session, send, next, ask, onViolation, mistakes };
}

it("answers what the gate lets through, and by the contract's codes otherwise", async () => {
  const { ask, send, onViolation, mistakes } = await connect({
    "notes.get": async () => null,
    "search.query": async () => {
      throw new Error("Never called");
    },
  });
  expect(await ask("notes.get", { id: "a" })).toBe(null);
  expect(await ask("notes.get", { name: "a" })).toBe("invalid-input");
  expect(await ask("search.query", { request: {} })).not.toBe(null);
  // The page itself heard just "invalid-input"; the sentence naming the wrong argument goes to
  // `onMistake`, with the method's name in front.
  expect(mistakes.shift()).toBe('notes.get: It takes no argument "name"; it takes id.');
  // Plain objects inherit a property of this name, so a careless lookup would find something to
  // call.
  expect(await ask("constructor", {})).toBe("permission-denied");
  expect(onViolation).not.toHaveBeenCalled();
  // Without a request id there is nothing to answer to, so this is a violation of the protocol and
  // not a failed request.
  send({ type: "request" });
  await vi.waitFor(() => expect(onViolation).toHaveBeenCalled());
});

it("has the page run what it registered, one at a time, until it says that this has ended", async () => {
  let run: Run = async () => undefined;
  const { ask, next, send, session } = await connect({
    "commands.register": (_declaration, handler) => {
      run = handler as Run;
      return { dispose: () => undefined };
    },
    "notes.get": async () => {
      throw new PluginHostError("timeout", "Nobody answers.");
    },
  });
  const { streamId } = (await ask("commands.register", { declaration: { id: "say", title: "Say" } })) as Record<
    string,
    string
  >;
  const context = { signal: new AbortController().signal } as PluginCommandContext;
  const running = run(null, context);
  // A stream holds one invocation at a time. The refused call publishes nothing, so the next
  // message heard is still the first invoke.
  await expect(run(null, context)).rejects.toMatchObject({ code: "conflict" });
  const { snapshot, sequence } = (await next()) as { snapshot: Record<string, string>; sequence: number };
  expect(snapshot).toMatchObject({ type: "invoke", input: null });
  // Until this arrives the stream sends no further event, and the invoke of the second run below
  // would stay queued.
  send({ type: "stream", streamId, action: "ack", sequence });
  expect(await ask("commands.complete", { invocationId: "other", ok: true })).toBe("permission-denied");
  expect(await ask("commands.complete", { invocationId: snapshot["invocationId"], ok: true })).toBe(null);
  await running;

  const refused = run(null, context);
  const again = (await next()) as { snapshot: Record<string, string>; sequence: number };
  send({ type: "stream", streamId, action: "ack", sequence: again.sequence });
  const complete = () => ask("commands.complete", { invocationId: again.snapshot["invocationId"], ok: false });
  // The stream remembers this refusal for the command that is running. When the page then reports
  // failure without a reason, the host's caller gets "timeout".
  expect(await ask("notes.get", { id: "a" })).toBe("timeout");
  // The expectation is attached before the completion is sent, so the rejection already has a
  // handler when it comes.
  await Promise.all([expect(refused).rejects.toMatchObject({ code: "timeout" }), complete()]);

  const cut = run(null, context);
  // The page never says that this run has ended; disposing the session must settle it all the
  // same.
  session.dispose();
  await expect(cut).rejects.toMatchObject({ code: "cancelled" });
});

it("tells a page that is busy for long of every note that has changed meanwhile", async () => {
  let tell = (_ids: readonly string[]) => {};
  const { ask, next, send } = await connect({
    "metadata.subscribe": (listener) => {
      tell = listener;
      return { dispose: () => undefined };
    },
  });
  const { streamId } = (await ask("metadata.subscribe", {})) as Record<string, string>;
  const ids = Array.from({ length: 40 }, (_, at) => `n${at}`);
  // No event is acknowledged during this loop. `n0` goes out at once, the next ones fill the
  // buffer, and once that is full each further name is merged into the last buffered list.
  for (const id of ids) tell([id]);
  const told: string[] = [];
  // Counts names and not events, as one event may carry many of them.
  while (told.length < ids.length) {
    const { snapshot, sequence } = (await next()) as { snapshot: string[]; sequence: number };
    told.push(...snapshot);
    send({ type: "stream", streamId, action: "ack", sequence });
  }
  expect(told).toEqual(ids);
});

it("lets a job keep something for its next run, and nobody else", async () => {
  let run: (context: PluginJobRunContext) => Promise<void> = async () => undefined;
  const { ask, next, send } = await connect({
    "jobs.register": (_declaration, work) => {
      run = work as typeof run;
      return { dispose: () => undefined };
    },
  });
  const { streamId } = (await ask("jobs.register", { declaration: JOB })) as Record<string, string>;
  let kept: JsonValue = null;
  const checkpoint = {
    get: async () => kept,
    set: async (value: JsonValue) => {
      kept = value;
    },
    delete: async () => undefined,
  };
  const { signal } = new AbortController();
  // The signal and the checkpoint stay with the host. The page gets the other fields and an
  // invocation id, by which it asks for the checkpoint.
  const running = run({ jobId: "hello:count", reason: "startup", reasons: ["startup"], signal, checkpoint });
  const { snapshot, sequence } = (await next()) as { snapshot: Record<string, string>; sequence: number };
  send({ type: "stream", streamId, action: "ack", sequence });
  const { invocationId } = snapshot;
  expect(await ask("jobs.checkpointSet", { invocationId, value: 7 })).toBe(null);
  expect(await ask("jobs.checkpointGet", { invocationId })).toBe(7);
  expect(await ask("jobs.checkpointGet", { invocationId: "other" })).toBe("permission-denied");
  await ask("jobs.complete", { invocationId, ok: true });
  await running;
  // The same id gave 7 a moment ago. Completion cleared the invocation, and access to the
  // checkpoint went with it.
  expect(await ask("jobs.checkpointGet", { invocationId })).toBe("permission-denied");
});
