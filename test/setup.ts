import { vi } from "vitest";
import { PATIENCE_MS } from "./patience";

// Its own limit is one second, and no setting changes that.
const { waitFor } = vi;
vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);
