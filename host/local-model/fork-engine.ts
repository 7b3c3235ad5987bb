import { fork } from "node:child_process";
import type { HostPort } from "../platform/ports";
import type { EngineProcess, EngineWire, FromEngine, ToEngine } from "./engine-protocol";

/** Starts the engine in a process of its own, so that whatever happens to it leaves the application alone. */
export function forkEngine(entry: string): EngineProcess {
  const child = fork(entry, [], {
    execArgv: ["--title=quimbel-local-llm"],
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  const ports = new Map<number, HostPort>();
  const messageListeners: ((message: FromEngine) => void)[] = [];
  const exitListeners: (() => void)[] = [];
  let lastPort = 0;
  let isGone = false;

  const send = (wire: EngineWire<ToEngine>) => {
    // Whoever waits for an answer hears that the process is gone.
    if (child.connected) child.send(wire, () => {});
  };
  const end = () => {
    if (isGone) return;
    isGone = true;
    for (const port of [...ports.values()]) port.close();
    for (const listener of exitListeners) listener();
  };
  child.on("message", (wire: EngineWire<FromEngine>) => {
    if (wire.kind === "message") for (const listener of messageListeners) listener(wire.message);
    else if (wire.kind === "port") ports.get(wire.port)?.postMessage(wire.data);
    else ports.get(wire.port)?.close();
  });
  child.on("exit", end);
  // It could not even be started.
  child.on("error", end);

  return {
    postMessage(message, port) {
      if (!port) return send({ kind: "message", message });
      if (isGone) return port.close();
      const id = ++lastPort;
      ports.set(id, port);
      send({ kind: "message", message, port: id });
      port.onMessage((data) => send({ kind: "port", port: id, data }));
      port.onClose(() => {
        if (ports.delete(id)) send({ kind: "close-port", port: id });
      });
    },
    onMessage: (listener) => void messageListeners.push(listener),
    onExit: (listener) => void exitListeners.push(listener),
    // It has nothing to save, and may be too busy to listen.
    kill: () => void child.kill("SIGKILL"),
  };
}
