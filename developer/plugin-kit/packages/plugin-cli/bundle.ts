/*
 * Runs esbuild over `src/` and hands back the single script in memory, with the metafile that
 * tells what went into it. Nothing is written, so the caller decides on the file's name and place.
 */
import path from "node:path";
import { type BuildOptions, build, type Metafile } from "esbuild";
import { listFiles } from "./files";

/** Makes one script of a plug-in's sources and of all that they import. */
export async function bundleSources(
  folder: string,
  options: BuildOptions = {},
): Promise<{ readonly bytes: Uint8Array; readonly metafile: Metafile }> {
  const names = await listFiles(path.join(folder, "src"));
  // The anchors accept `index.ts` or `index.jsx` but not `lib/index.ts`.
  const entry = names.find((name) => /^index\.[jt]sx?$/.test(name));
  if (entry === undefined) throw new Error("The sources begin with src/index.ts, which is missing.");
  const { outputFiles, metafile } = await build({
    absWorkingDir: folder,
    entryPoints: [`src/${entry}`],
    outfile: "dist/index.js",
    bundle: true,
    write: false,
    metafile: true,
    format: "esm",
    platform: "browser",
    target: "es2022",
    jsx: "automatic",
    legalComments: "none",
    treeShaking: true,
    logLevel: "silent",
    define: { "process.env.NODE_ENV": '"production"' },
    ...options,
  });
  // Both assertions rest on `write: false` and `metafile: true` above; `options` is spread last,
  // so a caller that overrides either breaks them.
  return { bytes: outputFiles![0]!.contents, metafile: metafile! };
}
