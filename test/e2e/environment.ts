import type { Environment } from "vitest/runtime";

declare global {
  /** Ends all that the tests of this process have started. */
  var endWindows: (() => Promise<void>) | undefined;
}

/** The process in which window tests run, file after file. No window that they have opened outlasts it. */
export default {
  name: "windows",
  viteEnvironment: "ssr",
  setup() {
    const exit = process.exit.bind(process);
    // The run was stopped, however that happened.
    process.once("disconnect", () => {
      const ended = globalThis.endWindows?.() ?? Promise.resolve();
      ended.finally(() => exit(1));
    });
    // Keys in the terminal reach every process of the run. This one follows the run itself, and has windows to end.
    for (const signal of ["SIGINT", "SIGHUP"]) process.on(signal, () => {});
    return { teardown: () => globalThis.endWindows?.() };
  },
} satisfies Environment;
