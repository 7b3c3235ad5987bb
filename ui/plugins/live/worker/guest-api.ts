/** The functions by which the interpreter and the script in it talk: texts of JSON in both directions. */
export const GUEST_SEND = "__QUIMBEL_SEND__";
/**
 * The interpreter looks this function up on the global object for each message it hands over, so
 * the name stays there. The send function is different: the script below keeps a reference and
 * deletes the name before the plug-in's code runs. Both names are put into the script's text from
 * these constants, which keeps the two sides in agreement. What arrives is one JSON text, whose
 * type picks the receiver. For example, a message of type "timer" with id "3" runs the callback
 * stored under "3", and forgets it first unless it repeats.
 */
export const GUEST_RECEIVE = "__QUIMBEL_RECEIVE__";

/**
 * Runs in the interpreter before a live plug-in does, and builds what its activation is given. It stands between the
 * plug-in and the worker only for convenience: whatever the plug-in does to it, it gets no further than the messages do.
 */
export const GUEST_API_SCRIPT = `"use strict";
(() => {
  const sendText = globalThis.${GUEST_SEND};
  delete globalThis.${GUEST_SEND};
  const send = (message) => sendText(JSON.stringify(message));

  const calls = new Map();
  const streams = new Map();
  const timers = new Map();
  const mounts = new Set();
  const instances = new Map();
  let lastId = 0;
  const newId = () => String(++lastId);

  const ask = (lifecycleId, method, params = {}) =>
    new Promise((resolve, reject) => {
      const id = newId();
      send({ type: "call", id, lifecycleId, method, params });
      calls.set(id, { resolve, reject });
    });
  const subscribe = (lifecycleId, method, params, listener) => {
    const id = newId();
    return new Promise((resolve, reject) => {
      send({ type: "subscribe", id, lifecycleId, method, params });
      streams.set(id, listener);
      calls.set(id, {
        resolve: (initial) => resolve(Object.freeze({ initial, dispose: () => end(id) })),
        reject(error) {
          streams.delete(id);
          reject(error);
        },
      });
    });
  };
  const end = (id) => {
    if (streams.delete(id)) send({ type: "unsubscribe", id });
  };
  /** As much of an \`AbortSignal\` as long work needs to end in time. */
  const createSignal = () => {
    const listeners = new Set();
    let aborted = false;
    const signal = Object.freeze({
      get aborted() {
        return aborted;
      },
      throwIfAborted() {
        if (aborted) throw new Error("The run was cancelled.");
      },
      addEventListener: (_type, listener) => void listeners.add(listener),
      removeEventListener: (_type, listener) => void listeners.delete(listener),
    });
    const abort = () => {
      aborted = true;
      for (const listener of [...listeners]) listener();
    };
    return { signal, abort };
  };
  /** Registers what the host runs later, and tells how each run has ended. */
  const register = (method, completion) => (declaration, run) => {
    const running = new Map();
    return subscribe(null, method, { declaration }, async (event) => {
      const { invocationId } = event;
      if (event.type !== "invoke") return running.get(invocationId)?.();
      const checkpoint = Object.freeze({
        get: () => ask(null, "jobs.checkpointGet", { invocationId }),
        set: (value) => ask(null, "jobs.checkpointSet", { invocationId, value }),
        delete: () => ask(null, "jobs.checkpointDelete", { invocationId }),
      });
      const { signal, abort } = createSignal();
      running.set(invocationId, abort);
      let ok = true;
      try {
        await run({ ...event, checkpoint, signal });
      } catch (error) {
        ok = false;
        if (!signal.aborted) report("error", error);
      }
      running.delete(invocationId);
      // Nobody waits any more for what was cancelled.
      if (!signal.aborted) await ask(null, completion, { invocationId, ok });
    });
  };

  const report = (level, ...values) => {
    const message = values
      .map((value) => (value instanceof Error ? value.name + ": " + value.message : typeof value === "string" ? value : JSON.stringify(value)))
      .join(" ");
    send({ type: "diagnostic", level, message });
  };
  const console = {};
  for (const level of ["debug", "info", "warn", "error"]) console[level] = (...values) => report(level, ...values);
  console.log = console.info;
  globalThis.console = Object.freeze(console);

  const startTimer = (isRepeated) => (callback, delay = 0, ...values) => {
    const id = newId();
    timers.set(id, { callback, values, isRepeated });
    send({ type: "timer", id, delay: Number(delay) || 0, isRepeated });
    return id;
  };
  const stopTimer = (id) => {
    if (timers.delete(id)) send({ type: "timer-end", id });
  };
  globalThis.setTimeout = startTimer(false);
  globalThis.setInterval = startTimer(true);
  globalThis.clearTimeout = stopTimer;
  globalThis.clearInterval = stopTimer;

  const listenersOf = (instanceId) => {
    const known = instances.get(instanceId);
    if (known) return known.listeners;
    throw new TypeError("There is no view instance " + instanceId + ".");
  };
  const methodsOf = (lifecycleId) => ({
    request: (method, params) => ask(lifecycleId, method, params),
    subscribe: (method, params, listener) => subscribe(lifecycleId, method, params, listener),
  });
  const api = Object.freeze({
    ...methodsOf(null),
    lifecycle: Object.freeze({
      onMount(callback) {
        mounts.add(callback);
        return Object.freeze({ dispose: () => mounts.delete(callback) });
      },
    }),
    forLifecycle: (instanceId) =>
      Object.freeze({
        ...methodsOf(instanceId),
        ui: Object.freeze({
          setView: (view) => ask(instanceId, "ui.setView", { view }),
          updateView: (view) => ask(instanceId, "ui.updateView", { view }),
          clearView: () => ask(instanceId, "ui.clearView"),
          onAction(callback) {
            const listeners = listenersOf(instanceId);
            listeners.add(callback);
            return Object.freeze({ dispose: () => listeners.delete(callback) });
          },
        }),
      }),
    commands: Object.freeze({ register: register("commands.register", "commands.complete") }),
    jobs: Object.freeze({ register: register("jobs.register", "jobs.complete") }),
  });

  /** Tells the host how something has ended that it waits for, or that somebody has started in a view. */
  const settle = async (id, work, instanceId = null) => {
    try {
      await work();
      send({ type: "settled", id, error: null });
    } catch (error) {
      send({ type: "settled", id, error: String(error?.message ?? error), instanceId });
    }
  };
  const letGo = (value) => (typeof value === "function" ? value() : value?.dispose?.());

  const receivers = {
    activate: ({ id }) => settle(id, () => globalThis.__QUIMBEL_ACTIVATE__(api)),
    mount: ({ id, event }) =>
      settle(id, async () => {
        const instance = { listeners: new Set(), mounted: [] };
        instances.set(event.instanceId, instance);
        for (const callback of [...mounts]) {
          const result = await callback(event);
          if (instances.get(event.instanceId) === instance) instance.mounted.push(result);
          else letGo(result);
        }
      }),
    detach: ({ id, instanceId }) =>
      settle(id, async () => {
        const instance = instances.get(instanceId);
        instances.delete(instanceId);
        for (const result of instance?.mounted ?? []) await letGo(result);
      }),
    action: ({ event }) => {
      for (const callback of [...(instances.get(event.instanceId)?.listeners ?? [])]) {
        void settle(null, () => callback(event), event.instanceId);
      }
    },
    answer({ id, ok, result, error }) {
      const call = calls.get(id);
      calls.delete(id);
      if (ok) call?.resolve(result);
      else call?.reject(Object.assign(new Error(error.message), { code: error.apiCode ?? error.code, retryable: error.retryable }));
    },
    event: ({ id, snapshot }) => void settle(null, () => streams.get(id)?.(snapshot)),
    timer({ id }) {
      const timer = timers.get(id);
      if (!timer) return;
      if (!timer.isRepeated) timers.delete(id);
      void settle(null, () => timer.callback(...timer.values));
    },
  };
  globalThis.${GUEST_RECEIVE} = (text) => {
    const message = JSON.parse(text);
    receivers[message.type](message);
  };
})();`;
