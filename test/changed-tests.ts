import { execFileSync } from "node:child_process";
import { build } from "esbuild";

/** The files that git lists, by their place in the repository. */
const listFiles = (...args: string[]) => execFileSync("git", args, { encoding: "utf8" }).split("\0").filter(Boolean);

const isUnitTest = (file: string) => /\.test\.tsx?$/.test(file) && !/^(test|developer\/plugin-kit)\//.test(file);

/**
 * The unit tests that a change concerns: those that import a changed file, however far away. What a test only reads
 * from the disk, such as a sample, isn't known here.
 *
 * @param since the commit with which the files are compared
 */
export async function findChangedTests(since = "HEAD"): Promise<readonly string[]> {
  const changed = new Set([
    ...listFiles("diff", "--name-only", "--diff-filter=d", "-z", since),
    ...listFiles("ls-files", "--others", "--exclude-standard", "-z"),
  ]);
  const { metafile } = await build({
    entryPoints: listFiles("ls-files", "--cached", "--others", "--exclude-standard", "-z").filter(isUnitTest),
    outdir: ".cache/none",
    bundle: true,
    write: false,
    splitting: true,
    format: "esm",
    platform: "node",
    packages: "external",
    loader: { ".css": "empty", ".svg": "empty", ".png": "empty" },
    logLevel: "error",
    metafile: true,
  });
  const importers = new Map<string, string[]>();
  for (const [file, { imports }] of Object.entries(metafile.inputs)) {
    for (const { path } of imports) importers.set(path, [...(importers.get(path) ?? []), file]);
  }
  // Grows as importers of importers come in.
  const concerned = new Set(changed);
  for (const file of concerned) for (const importer of importers.get(file) ?? []) concerned.add(importer);
  return [...concerned].filter((file) => isUnitTest(file) && file in metafile.inputs).sort();
}
