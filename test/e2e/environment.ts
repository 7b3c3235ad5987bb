import type { Environment } from "vitest/runtime";

declare global {
  var endSharedWindow: (() => Promise<void>) | undefined;
}

/** The process in which window tests run, file after file. The window that they share is there until its end. */
export default {
  name: "windows",
  viteEnvironment: "ssr",
  setup() {
    // The run was stopped, however that happened. What the tests have started ends with this process.
    process.once("disconnect", () => process.kill(process.pid));
    return { teardown: () => globalThis.endSharedWindow?.() };
  },
} satisfies Environment;
