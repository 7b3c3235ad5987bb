import path from "node:path";
import { openingElsewhere } from "../../shared/asset-viewer-registry/open-elsewhere";
import { connectToHost } from "./files-process";
import { serveFiles } from "./serve-files";

serveFiles(connectToHost(), {
  isExternallyOpenable: openingElsewhere,
  noteSummaries: path.join(import.meta.dirname, "note-summary.mjs"),
});
