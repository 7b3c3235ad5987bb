/*
 * Runs LiveScriptHost without a worker, with the test in the place of the window. A script is
 * loaded and activated by `run`, which collects what the host sends; `next` then waits for a
 * message of one type and takes it out. Calls of the plug-in API go over a real message channel to
 * a broker session that `connect` sets up with the test's own methods. A view has to be mounted by
 * the test itself, and its drawing requests answered, before a script that waits for them goes on.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { PluginMethods } from "../../../records/plugin-api/method-types";
import type { PluginCaller } from "../../../records/plugin-api/methods";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import { packageOf } from "../../../records/plugin-api/test-manifest";
import { PluginGate } from "../../host/plugin-gate";
import { createPluginScope } from "../../host/plugin-scope";
import { SandboxBrokerSession } from "../../sandbox/session";
import type { LiveUiView } from "../ui-records";
import type { FromLiveWorker } from "./messages";
import { LiveScriptHost } from "./script-host";

/**
 * What the tests have opened. It is shared by the whole file, so it has to be emptied after each
 * test.
 */
const endings: (() => void)[] = [];
afterEach(() => {
  // Taking all entries out with splice leaves the list empty, so the next test doesn't end the
  // same sessions again.
  for (const end of endings.splice(0)) end();
});

/** The other end of a script's port, with a gate like that of a view. */
function connect(methods: Partial<PluginMethods>, caller: PluginCaller = "live-view"): MessagePort {
  // The command that the script of the cancelling test registers.
  const contributes = { commands: [{ id: "say", title: "Say" }] };
  const manifest = packageOf({ "main.js": "" }, { permissions: ["notes.read", "metadata.read"], contributes });
  const scope = createPluginScope({ pluginId: "hello", workspaceContext: { kind: "personal" } });
  const plugin = { ...manifest, digest: "" };
  const { port1, port2 } = new MessageChannel();
  const gate = new PluginGate({ plugin, manifest, scope, caller, preview: false }, methods);
  // A violation cuts the connection, so a script that commits one gets no further answers over
  // this port.
  const onViolation = () => port1.close();
  const session = new SandboxBrokerSession({ port: port1, gate, onViolation, onMistake: () => undefined });
  // A message port holds its messages back until it is started, so this comes after the session is
  // in place.
  port1.start();
  endings.push(() => {
    session.dispose();
    port1.close();
  });
  return port2;
}

/**
 * Doesn't throw when the script fails: `started` holds the answer to the load if that failed, or
 * else the answer to the activation.
 */
async function run(source: string, methods: Partial<PluginMethods> = {}) {
  const heard: FromLiveWorker[] = [];
  // A turn gets 5 seconds. One that begins at the reading 3000 has its deadline at 8000; the
  // checks then read 4000, 5000 and so on, and the sixth, at 9000, is past it. So an endless loop
  // is ended after a few checks, without real waiting.
  let seconds = 0;
  // Time passes as often as the interpreter asks for it.
  const now = () => 1000 * seconds++;
  const host = new LiveScriptHost((message) => void heard.push(message), now);
  const next = async <Type extends FromLiveWorker["type"]>(type: Type) => {
    // The first of its type, so messages of one type are taken in the order they were sent, while
    // those of other types stay for later.
    const find = () => heard.findIndex((message) => message.type === type);
    // Answers that go over a port arrive some time after `receive` has returned, so this has to
    // poll. When it gives up, the error shows what was heard instead.
    await vi.waitFor(() => expect(find(), JSON.stringify(heard)).toBeGreaterThanOrEqual(0));
    // Removing the message lets the next call find the one after it.
    return heard.splice(find(), 1)[0] as Extract<FromLiveWorker, { readonly type: Type }>;
  };
  const controller = { lifecycleId: "controller", port: connect(methods, "live-controller") };
  await host.receive({ type: "load", requestId: "load", source });
  let started = await next("done");
  if (!started.error) {
    await host.receive({ type: "activate", requestId: "start", controller });
    started = await next("done");
  }
  // Doesn't wait for the mount to be done: a script may wait for a drawing first, which the test
  // has yet to answer.
  const mount = async () => {
    // The port must be attached before the mount, or what the script asks for on behalf of "view"
    // would find no client.
    await host.receive({ type: "attach", lifecycleId: "view", port: connect(methods) });
    const event = { version: 1, instanceId: "view", viewId: "main", initialState: null } as const;
    await host.receive({ type: "ui-mount", requestId: "mount", event });
  };
  return { host, next, started, mount };
}

it("shows what notes hold, and what somebody does there", async () => {
  const source = `export default ({ lifecycle, forLifecycle }) => {
    lifecycle.onMount(async ({ instanceId }) => {
      const { ui, request, subscribe } = forLifecycle(instanceId);
      const show = (text) => ui.setView({ version: 1, root: { id: "a", type: "text", text } });
      await show((await request("notes.get", { id: "a" }))?.title ?? "Nothing");
      await subscribe("metadata.subscribe", {}, (ids) => show(ids.join()));
      return ui.onAction(({ action }) => show(action));
    });
  };`;
  // Does nothing until the script has subscribed, and is then replaced by the listener it is
  // subscribed with.
  let tell: (ids: readonly string[]) => void = () => undefined;
  const { host, next, mount, started } = await run(source, {
    "notes.get": async () => null,
    "metadata.subscribe": (listener) => {
      tell = listener;
      return { dispose: () => undefined };
    },
  });
  expect(started.error).toBeNull();
  await mount();
  // Takes one drawing request and answers it as the window would. The script awaits each `setView`
  // in its mount callback, so without the answer the mount would never be done.
  const shown = async () => {
    const { requestId, params, lifecycleId } = await next("ui-request");
    expect(lifecycleId).toBe("view");
    await host.receive({ type: "ui-response", requestId, error: null });
    return (params as { view: { root: { text: string } } }).view.root.text;
  };
  // The note is null, so the script falls back to its own word.
  expect(await shown()).toBe("Nothing");
  // The mount is done only after the subscription was answered, so `tell` is the real listener
  // from here on.
  expect(await next("done")).toMatchObject({ requestId: "mount", error: null });
  tell(["a", "b"]);
  expect(await shown()).toBe("a,b");
  const event = {
    version: 1,
    kind: "action",
    instanceId: "view",
    sourceNodeId: "b",
    action: "go",
    values: {},
  } as const;
  await host.receive({ type: "ui-action", event });
  expect(await shown()).toBe("go");
});

// The event has no request id, so its failure can't come back as "done". It comes as a message
// that names the view.
it("tells the window when what somebody pressed goes wrong", async () => {
  const source = `export default ({ lifecycle, forLifecycle }) => {
    lifecycle.onMount(({ instanceId }) => {
      forLifecycle(instanceId).ui.onAction(async () => { for (;;); });
    });
  };`;
  const { host, next, mount } = await run(source);
  await mount();
  await next("done");
  const where = { version: 1, kind: "action", instanceId: "view", sourceNodeId: "b" } as const;
  await host.receive({ type: "ui-action", event: { ...where, action: "go", values: {} } });
  expect(await next("action-failed")).toEqual({ type: "action-failed", lifecycleId: "view" });
});

// Four views are asked for in one turn. The first goes out at once, the second waits, and the
// third takes its place. The fourth holds ten texts of 16,000 characters, 160,000 in all, and is
// refused before it could replace the third.
it("has the window draw nothing that is too large, and nothing that would be replaced at once", async () => {
  const source = `export default ({ lifecycle, forLifecycle }) => {
    lifecycle.onMount(({ instanceId }) => {
      const { ui } = forLifecycle(instanceId);
      const text = (id, text) => ({ id, type: "text", text });
      for (const each of ["first", "second", "third"]) ui.setView({ version: 1, root: text("a", each) });
      const children = "abcdefghij".split("").map((id) => text(id, "a".repeat(16000)));
      ui.setView({ version: 1, root: { id: "all", type: "stack", children } }).catch((error) => console.log(error.message));
    });
  };`;
  const { host, next, mount } = await run(source);
  await mount();
  const first = await next("ui-request");
  // The first diagnostic is the host's, with the reason. The second is the script's own, which
  // logs the shorter sentence that its call was rejected with.
  expect((await next("diagnostic")).message).toContain("too large to be drawn at once");
  expect((await next("diagnostic")).message).toBe("The live UI request failed validation.");
  // The third view is sent only now, when the window has finished with the first.
  await host.receive({ type: "ui-response", requestId: first.requestId, error: null });
  const shown = [first, await next("ui-request")].map(({ params }) => (params as { view: LiveUiView }).view.root);
  expect(shown).toMatchObject([{ text: "first" }, { text: "third" }]);
});

// The scripts fail at different points: the one that throws does so when it is activated, while
// the endless loop and the growing array stand at the top level and already end the load.
// `started` has the error in either case.
it.each([
  ["that throws", 'export default () => { throw new Error("No"); }', "live.activation-failed"],
  ["without an activation", "export default { start() {} }", "live.activation-failed"],
  ["that may not run", "export default () => eval(1)", "live.forbidden-syntax"],
  ["that never ends", "for (;;); export default () => {}", "live.resource-limit"],
  [
    "that takes all memory",
    "const a = []; for (;;) a.push(new Array(1000).fill(1)); export default () => {}",
    "live.resource-limit",
  ],
])("tells of a script %s", async (_, source, code) => {
  const { started } = await run(source);
  expect(started.error?.code).toBe(code);
});

it("hears when what it runs is to stop", async () => {
  const source = `export default ({ commands }) =>
    commands.register({ id: "say", title: "Say" }, async ({ input, signal }) => {
      await new Promise((resolve) => signal.addEventListener("abort", resolve));
      console.info(input, signal.aborted);
    });`;
  // Stands for whoever runs the command and then cancels it.
  const ending = new AbortController();
  let running: unknown;
  const { next } = await run(source, {
    "commands.register": (_declaration, handler) => {
      // Runs the command as soon as it is registered. The promise is kept, because it can't settle
      // before the script's run ends or is cancelled.
      running = (handler as (input: JsonValue, context: object) => unknown)("Hello", { signal: ending.signal });
      return { dispose: () => undefined };
    },
  });
  ending.abort();
  // The caller is let go with a cancellation, whatever the script still does. The diagnostic below
  // shows that the script heard of it too, with its signal already aborted.
  await expect(running).rejects.toMatchObject({ code: "cancelled" });
  expect(await next("diagnostic")).toMatchObject({ message: "Hello true" });
});

it("reaches nothing but its interface", async () => {
  const names = "fetch XMLHttpRequest WebSocket Worker postMessage importScripts self window document process require";
  const source = `export default () => {
    const found = "${names}".split(" ").filter((name) => name in globalThis);
    console.log("found", found.join(), globalThis.__QUIMBEL_SEND__);
  };`;
  const { next } = await run(source);
  // Three values are joined by spaces: "found", the empty list of names, and the send function,
  // which is undefined by now and so adds no text. That leaves "found" and two spaces.
  expect(await next("diagnostic")).toMatchObject({ message: "found  " });
});
