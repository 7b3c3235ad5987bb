import { newQuickJSWASMModule, type QuickJSContext, type QuickJSHandle, type QuickJSRuntime } from "quickjs-emscripten";
import { LivePluginEvaluatorError } from "../evaluator-error";
import type { CheckedLiveSource } from "../source-check";
import { GUEST_API_SCRIPT, GUEST_RECEIVE, GUEST_SEND } from "./guest-api";

const MIB = 1024 * 1024;
const MEMORY_BYTES = 64 * MIB;
const STACK_BYTES = MIB / 2;
/** How long the script may compute without a pause. Longer than that it has lost itself in a loop. */
const TURN_MS = 5_000;

export interface InterpreterPorts {
  /** What the script says, as JSON. */
  onMessage(text: string): void;
  now(): number;
}

/**
 * Runs the code of one live plug-in in an interpreter that has a memory of its own and nothing of a browser. The script
 * gets and sends texts, and that is all it can reach.
 */
export class LiveInterpreter {
  private deadline = Number.POSITIVE_INFINITY;

  private constructor(
    private readonly runtime: QuickJSRuntime,
    private readonly context: QuickJSContext,
    private readonly ports: InterpreterPorts,
  ) {
    runtime.setMemoryLimit(MEMORY_BYTES);
    runtime.setMaxStackSize(STACK_BYTES);
    runtime.setInterruptHandler(() => ports.now() > this.deadline);
    const send = context.newFunction(GUEST_SEND, (text) => ports.onMessage(context.getString(text)));
    context.setProp(context.global, GUEST_SEND, send);
    send.dispose();
  }

  /** Evaluates a plug-in's code without activating it. */
  static async start({ wrappedSource }: CheckedLiveSource, ports: InterpreterPorts): Promise<LiveInterpreter> {
    let runtime: QuickJSRuntime;
    try {
      runtime = (await newQuickJSWASMModule()).newRuntime();
    } catch (error) {
      const message = "The isolated JavaScript runtime could not be initialized.";
      throw Object.assign(new LivePluginEvaluatorError("live.wasm-load-failed", message, true), { cause: error });
    }
    const interpreter = new LiveInterpreter(runtime, runtime.newContext(), ports);
    interpreter.evaluate(GUEST_API_SCRIPT, "quimbel.js");
    interpreter.evaluate(wrappedSource, "plugin.js");
    return interpreter;
  }

  private evaluate(script: string, name: string): void {
    this.takeTurn(() => this.context.evalCode(script, name));
  }

  /** Hands the script a message, and lets it do all that follows from that. */
  receive(message: object): void {
    const { context } = this;
    this.takeTurn(() => {
      const receive = context.getProp(context.global, GUEST_RECEIVE);
      const text = context.newString(JSON.stringify(message, withoutBytes));
      try {
        return context.callFunction(receive, context.undefined, text);
      } finally {
        receive.dispose();
        text.dispose();
      }
    });
  }

  /** Throws what the script throws, as an error of this side. */
  private takeTurn(run: () => ReturnType<QuickJSContext["callFunction"]>): void {
    this.deadline = this.ports.now() + TURN_MS;
    try {
      const result = run();
      if (result.error) throw this.failureOf(result.error);
      result.value.dispose();
      const jobs = this.runtime.executePendingJobs();
      if (jobs.error) throw this.failureOf(jobs.error);
      jobs.dispose();
    } finally {
      this.deadline = Number.POSITIVE_INFINITY;
    }
  }

  private failureOf(thrown: QuickJSHandle): LivePluginEvaluatorError {
    const value: unknown = this.context.dump(thrown);
    thrown.dispose();
    const { name = "Error", message = String(value) } = (typeof value === "object" && value ? value : {}) as {
      readonly name?: string;
      readonly message?: string;
    };
    // So the interpreter names what it ended itself: a loop without end, or too much memory.
    const isLimit = name === "InternalError";
    const text = isLimit ? `The live plugin hit a limit: ${message}.` : `${name}: ${message}`;
    return new LivePluginEvaluatorError(isLimit ? "live.resource-limit" : "live.activation-failed", text);
  }
}

/** The script gets bytes as a list of numbers. */
function withoutBytes(_name: string, value: unknown): unknown {
  return value instanceof Uint8Array ? [...value] : value;
}
