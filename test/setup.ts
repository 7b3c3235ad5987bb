import fc from "fast-check";
import { vi } from "vitest";
import { PATIENCE_MS } from "./patience";

// Its own limit is one second, and no setting changes that.
const { waitFor } = vi;
vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);

// The same code gets the same verdict. Another seed looks for further counterexamples.
fc.configureGlobal({ seed: Number(process.env["QUIMBEL_TEST_SEED"] ?? 1) });
