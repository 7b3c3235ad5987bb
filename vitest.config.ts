import { configDefaults, defineConfig } from "vitest/config";
import { bundledTests } from "./test/bundled-tests.ts";
import { PATIENCE_MS } from "./test/patience.ts";
import { TestOrder } from "./test/test-order.ts";

// Only what hangs gets there, also on a busy machine.
const limits = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: PATIENCE_MS } } };

export default defineConfig({
  test: {
    maxWorkers: "100%",
    teardownTimeout: limits.hookTimeout,
    sequence: { sequencer: TestOrder },
    projects: [
      {
        plugins: [bundledTests("unit")],
        test: {
          name: "unit",
          include: ["{host,server,shared,ui,core-pages,developer,dev,scripts}/**/*.test.{ts,tsx}"],
          // Projects for plug-in authors, whose tests run with the kit's own command.
          exclude: [...configDefaults.exclude, "developer/plugin-kit/{templates,examples}/**"],
          environment: "node",
          // Test files that share a process run in half the time. `test/setup.ts` clears away what one leaves.
          isolate: false,
          setupFiles: ["test/setup.ts"],
          ...limits,
        },
      },
      {
        test: {
          name: "e2e",
          include: ["test/e2e/**/*.test.ts"],
          environment: "./test/e2e/environment.ts",
          // What they test runs in processes of its own, and the driver takes seconds to load.
          isolate: false,
          ...limits,
        },
      },
    ],
  },
});
