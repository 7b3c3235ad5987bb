import { fork } from "node:child_process";
import path from "node:path";
import type { VaultErrorRecord } from "../../shared/bridge/vault-error";
import type { VaultWatchEvent } from "../../shared/fs/types";

/** A call of `VaultFiles`, or one of those that `serveFiles` adds. */
export interface FilesCall {
  readonly id: number;
  readonly name: string;
  readonly args: readonly unknown[];
}

export type FromFiles =
  | { readonly id: number; readonly value: unknown }
  | { readonly id: number; readonly error: VaultErrorRecord }
  /** Of a long file, whose last part is the `value`. */
  | { readonly id: number; readonly part: Uint8Array; readonly at: number; readonly size: number }
  /** To the subscriber whose call had this number. */
  | { readonly watch: number; readonly event: VaultWatchEvent };

/** The process that serves the files of a distant folder, as the host sees it. */
export interface FilesProcess {
  call(call: FilesCall): void;
  onMessage(listener: (message: FromFiles) => void): unknown;
  onExit(listener: () => void): void;
  /** It ends once everything is done that it was asked for. */
  leave(): void;
}

/** The same process, as it sees the host. */
export interface FilesParent {
  /** Settles once the host can have it. */
  send(message: FromFiles): Promise<void>;
  onCall(listener: (call: FilesCall) => void): unknown;
  onLeave(listener: () => void): unknown;
}

export function startFilesProcess(): FilesProcess {
  const child = fork(path.join(import.meta.dirname, "files-child.mjs"), [], {
    execArgv: ["--title=quimbel-files"],
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  return {
    call: (call) => void (child.connected && child.send(call, () => {})),
    onMessage: (listener) => void child.on("message", listener as (message: unknown) => void),
    // In the second case it could not even be started.
    onExit: (listener) => void child.on("exit", listener).on("error", listener),
    leave: () => void (child.connected && child.disconnect()),
  };
}

/** The way to the host, for a process that `startFilesProcess` has started. */
export function connectToHost(): FilesParent {
  if (!process.send) throw new Error("The process for distant files is started by the application.");
  return {
    async send(message) {
      if (process.connected) await new Promise((sent) => process.send?.(message, undefined, undefined, sent));
    },
    onCall: (listener) => void process.on("message", listener as (message: unknown) => void),
    onLeave: (listener) => void process.on("disconnect", listener),
  };
}
