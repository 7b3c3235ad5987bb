import path from "node:path";
import { openingElsewhere } from "../../shared/asset-viewer-registry/open-elsewhere";
import { connectToHost } from "./files-process";
import { serveFiles } from "./serve-files";

// The host gets these as well when a session ends, and still has words to save then. This process goes with it.
for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, () => {});

// As in the host, a fault in one call must not take the whole vault with it.
for (const fault of ["uncaughtException", "unhandledRejection"] as const) process.on(fault, () => {});

serveFiles(connectToHost(), {
  isExternallyOpenable: openingElsewhere,
  noteSummaries: path.join(import.meta.dirname, "note-summary.mjs"),
});
