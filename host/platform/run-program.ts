import { spawn } from "node:child_process";

export interface ProgramResult {
  readonly code: number;
  readonly output: string;
}

/** Runs a program to its end; `null` when it isn't installed. */
export type RunProgram = (
  file: string,
  args: readonly string[],
  /** Lets the program live on without us, and takes it as a success once it has run that long. */
  options?: { readonly settledAfterMs: number },
) => Promise<ProgramResult | null>;

export const runProgram: RunProgram = (file, args, options) =>
  new Promise((resolve) => {
    const stdio = options ? "ignore" : (["ignore", "pipe", "ignore"] as const);
    const child = spawn(file, args, { detached: options !== undefined, stdio: stdio as "pipe" });
    let output = "";
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
    child.on("error", () => resolve(null));
    child.on("close", (code) => resolve({ code: code ?? 1, output }));
    if (!options) {
      // A dialog must not outlive the window that asked.
      const end = () => child.kill();
      process.once("exit", end);
      child.once("close", () => process.off("exit", end));
      return;
    }
    child.unref();
    setTimeout(() => resolve({ code: 0, output }), options.settledAfterMs).unref();
  });
