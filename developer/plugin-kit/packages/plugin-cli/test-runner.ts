import { spawn } from "node:child_process";
import { rm } from "node:fs/promises";
import path from "node:path";
import { build } from "esbuild";
import { listFiles } from "./files";

/** Runs the tests of a plug-in with the script runtime's own runner. */
export async function testPlugin(folder: string): Promise<string> {
  const names = (await listFiles(path.join(folder, "test"))).filter((name) => /\.test\.tsx?$/.test(name));
  const outdir = path.join(folder, ".tests");
  try {
    await build({
      absWorkingDir: folder,
      entryPoints: names.map((name) => `test/${name}`),
      outdir,
      bundle: true,
      format: "esm",
      platform: "node",
      target: "node20",
      jsx: "automatic",
      outExtension: { ".js": ".mjs" },
      logLevel: "silent",
    });
    // One process for all of them: plug-ins have few tests, and each process takes longer than they do.
    const imports = (await listFiles(outdir)).map((name) => `import "./.tests/${name}";`).join("");
    const options = { cwd: folder, stdio: "inherit" } as const;
    const runner = spawn(process.execPath, ["--input-type=module", "--eval", imports], options);
    const code = await new Promise((resolve, reject) => runner.on("error", reject).on("close", resolve));
    if (code !== 0) throw new Error("Some tests failed.");
    return `Tests OK: ${names.length} ${names.length === 1 ? "file" : "files"}.`;
  } finally {
    await rm(outdir, { recursive: true, force: true });
  }
}
