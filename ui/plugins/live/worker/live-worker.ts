/*
 * Connects the worker's message events to one LiveScriptHost, and posts what the host sends to the
 * window with the protocol version added.
 */
import { LIVE_WORKER_PROTOCOL_VERSION, type ToLiveWorker, type Versioned } from "./messages";
import { LiveScriptHost } from "./script-host";

const host = new LiveScriptHost((message) => postMessage({ ...message, version: LIVE_WORKER_PROTOCOL_VERSION }));

addEventListener("message", ({ data }: MessageEvent<Versioned<ToLiveWorker>>) => void host.receive(data));
