/*
 * Links the engine's process to the host over Node's channel between parent and child. A message
 * that comes with a port number gets a `RelayedPort`, kept in `ports` under that number, and later
 * data finds it there.
 */
import { RelayedPort } from "../platform/relayed-port";
import type { EngineParent, EngineWire, FromEngine, ToEngine } from "./engine-protocol";

/** The way to the host, for a process that `forkEngine` has started. Without a host the process has nothing to do. */
export function connectToHost(): EngineParent {
  if (!process.send) throw new Error("The engine of on-device models is started by the application.");
  const ports = new Map<number, RelayedPort>();
  const send = (wire: EngineWire<FromEngine>) => {
    // Once the channel is closed, messages are dropped. The empty callback takes the error of a
    // failed send.
    if (process.connected) process.send?.(wire, undefined, undefined, () => {});
  };
  process.on("disconnect", () => process.exit());
  return {
    postMessage: (message) => send({ kind: "message", message }),
    onMessage(listener) {
      process.on("message", (wire: EngineWire<ToEngine>) => {
        // Data for a port that is no longer in the map is ignored.
        if (wire.kind === "port") ports.get(wire.port)?.receive(wire.data);
        else if (wire.kind === "close-port") ports.get(wire.port)?.closed();
        else if (wire.port === undefined) listener(wire.message, null);
        else {
          const id = wire.port;
          const port = new RelayedPort(send, id, () => ports.delete(id));
          ports.set(id, port);
          listener(wire.message, port);
        }
      });
    },
  };
}
