type Invoke = (command: string, args: Readonly<Record<string, unknown>>) => unknown;

declare global {
  /** The command interface of the alternative native shell, present in its windows only. */
  var __quimbelShell: { readonly invoke?: Invoke } | undefined;
  /** Stands in for that shell where there is none. */
  var __quimbelShellInvoke: Invoke | undefined;
}

/** Runs a command of the alternative native shell. */
export async function invoke(command: string, args: Readonly<Record<string, unknown>> = {}): Promise<unknown> {
  const shell = globalThis.__quimbelShell;
  if (typeof shell?.invoke === "function") return shell.invoke(command, args);
  if (typeof globalThis.__quimbelShellInvoke === "function") return globalThis.__quimbelShellInvoke(command, args);
  throw new Error(`Shell runtime not available; command=${command}`);
}
