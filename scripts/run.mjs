// `npm start`, `npm test` and their like. Works on a fresh clone: it installs, builds what changed, and runs.
import { spawn } from "node:child_process";
import { existsSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import {
  checkNode,
  ensureBrowser,
  ensureFolderDialog,
  ensureLockDatabase,
  ensurePackages,
  hasDisplay,
  mayInstallPrograms,
  SetupError,
  sentenceOf,
} from "./setup.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const [command, ...args] = process.argv.slice(2);

const SHOWS_WINDOW = new Set(["start", "test", "bench", "long-day", "kills"]);
/** The one that shows the window, for whoever needs one. */
let browser;
/** Both settle when they are there. Who needs neither goes on meanwhile. */
let packages;
let lockDatabase;

/** Runs a program and settles with its exit code; with `quiet` its output shows only when it fails. */
function run(title, file, parameters, { quiet = false, env = {}, passesOn } = {}) {
  return new Promise((resolve) => {
    const started = Date.now();
    const child = spawn(process.execPath, [file, ...parameters], {
      cwd: root,
      env: { ...process.env, ...env },
      stdio: quiet ? ["ignore", "pipe", "pipe"] : "inherit",
    });
    const end = () => child.kill();
    process.once("exit", end);
    if (passesOn) process.on(passesOn, () => child.kill(passesOn));
    let output = "";
    child.stdout?.on("data", (chunk) => (output += chunk));
    child.stderr?.on("data", (chunk) => (output += chunk));
    child.on("close", (code, signal) => {
      process.off("exit", end);
      const ok = code === 0;
      if (quiet) console.log(`${ok ? "✓" : "✗"} ${title} (${((Date.now() - started) / 1000).toFixed(1)} s)`);
      if (quiet && !ok) console.log(output);
      resolve(signal ? 1 : (code ?? 1));
    });
  });
}

const bin = (name, file) => path.join(root, "node_modules", name, file);

async function build() {
  await packages;
  const { buildIfChanged } = await import("./build.mjs");
  return buildIfChanged();
}

async function start() {
  const [isNew] = await Promise.all([build(), lockDatabase]);
  if (isNew) console.log("Built.");
  const env = { QUIMBEL_BROWSER: browser };
  if (!hasDisplay() && !process.env.QUIMBEL_HEADLESS) {
    console.log("There is no display here, so the window opens without one. Ctrl+C closes it.");
    env.QUIMBEL_HEADLESS = "1";
  } else if (!process.env.QUIMBEL_HEADLESS) ensureFolderDialog();
  // The window saves before it closes, and the terminal is its until then. Ctrl+C reaches it by itself; who ends only
  // this script means the window too.
  for (const signal of ["SIGINT", "SIGHUP"]) process.on(signal, () => {});
  return run("window", "build/host/main.mjs", args, { env, passesOn: "SIGTERM" });
}

/** Runs tests of some projects and gives how many passed and failed, and how long each file took. */
async function runTests(projects, filters, env) {
  await lockDatabase;
  const report = path.join(root, ".cache/tests.json");
  rmSync(report, { force: true });
  const code = await run(
    "tests",
    bin("vitest", "vitest.mjs"),
    [
      "run",
      ...projects.map((project) => `--project=${project}`),
      "--passWithNoTests",
      process.env.CI ? "--reporter=dot" : "--reporter=default",
      "--reporter=json",
      `--outputFile.json=${report}`,
      ...filters,
    ],
    { env },
  );
  const counts = existsSync(report) ? JSON.parse(readFileSync(report, "utf8")) : {};
  return {
    code,
    files: (counts.testResults ?? []).map(({ name, startTime, endTime }) => ({
      name: path.relative(root, name),
      seconds: (endTime - startTime) / 1000,
    })),
    passed: counts.numPassedTests ?? 0,
    failed: (counts.numFailedTests ?? 0) + (counts.numFailedTestSuites && !counts.numFailedTests ? 1 : 0),
  };
}

async function test() {
  await packages;
  const checks = await Promise.all([
    run("lint", "node_modules/@biomejs/biome/bin/biome", ["check", ".", "--error-on-warnings"], { quiet: true }),
    run("import directions", "scripts/lint-layers.mjs", [], { quiet: true }),
    run("types", bin("typescript", "bin/tsc"), ["--noEmit"], { quiet: true }),
    build().then(
      () => 0,
      (error) => {
        console.error(error);
        return 1;
      },
    ),
  ]);
  const hasWindow = checks[3] === 0;
  // Together: a window test often waits, and meanwhile others use its core.
  const tests = await runTests(hasWindow ? ["e2e", "unit"] : ["unit"], args, { QUIMBEL_BROWSER: browser });
  const slowest = tests.files.sort((a, b) => b.seconds - a.seconds).slice(0, 10);
  console.log("The slowest files:");
  for (const { name, seconds } of slowest) console.log(`${seconds.toFixed(0).padStart(5)} s  ${name}`);
  const failedChecks = checks.filter((code) => code !== 0).length;
  console.log(`${tests.passed} passed, ${tests.failed + failedChecks} failed`);
  return failedChecks + tests.code === 0 ? 0 : 1;
}

/** Runs the tests that are named, or with `--changed` the unit tests that the change concerns. */
async function unit() {
  await packages;
  const vitest = (options) => run("tests", bin("vitest", "vitest.mjs"), ["run", ...options]);
  const at = args.indexOf("--changed");
  if (at < 0) return vitest(args);
  const { runProgram } = await import("./build.mjs");
  const { findChangedTests } = await runProgram("test/changed-tests.ts");
  const since = args[at + 1]?.startsWith("-") ? undefined : args[at + 1];
  const files = await findChangedTests(since);
  console.log(files.length === 0 ? "No unit test is concerned." : `${files.length} files of unit tests are concerned.`);
  const others = args.filter((_, index) => index !== at && (since === undefined || index !== at + 1));
  return files.length === 0 ? 0 : vitest(["--project=unit", ...others, ...files]);
}

async function program(entry) {
  await lockDatabase;
  const { runProgram } = await import("./build.mjs");
  const { main } = await runProgram(entry);
  return (await main(args, { runProgram })) ?? 0;
}

const commands = {
  start,
  test,
  unit,
  build: async () => {
    console.log((await build()) ? "Built." : "Nothing changed.");
    return 0;
  },
  bench: async () => {
    process.env.QUIMBEL_BROWSER = browser;
    await build();
    return program("test/bench/run.ts");
  },
  "long-day": async () => {
    const env = { QUIMBEL_BROWSER: browser, QUIMBEL_SAMPLE_NOTES: args[0] ?? "20000" };
    await build();
    // One after the other: two windows at once take each other's time.
    const days = ["day", "week", "year"].map((length) => `test/e2e/long-${length}.test.ts`);
    const options = ["--no-file-parallelism", ...days];
    const { code } = await runTests(["e2e"], options, env);
    return code;
  },
  kills: async () => {
    process.env.QUIMBEL_BROWSER = browser;
    await build();
    return program("test/kills/run.ts");
  },
  "sync-model": () => program("dev/sync-model/main.ts"),
  "start-browser": async () => {
    await build();
    return program("dev/browser-build/main.ts");
  },
  server: () => program("server/main.ts"),
  "sample-vault": () => program("dev/sample-vault/main.ts"),
  "ai-provider": () => program("dev/ai-provider/main.ts"),
  "calendar-provider": () => program("dev/calendar-provider/main.ts"),
};

try {
  if (!Object.hasOwn(commands, command ?? ""))
    throw new SetupError(`Usage: run.mjs ${Object.keys(commands).join("|")}`);
  checkNode();
  const showsWindow = SHOWS_WINDOW.has(command);
  if (showsWindow && !mayInstallPrograms()) browser = ensureBrowser();
  packages = ensurePackages();
  // Installing one takes as long as the packages do.
  if (showsWindow) browser ??= ensureBrowser();
  lockDatabase = packages.then(ensureLockDatabase);
  // Whoever waits for it hears of it, which may be later.
  lockDatabase.catch(() => {});
  process.exitCode = await commands[command]();
  await lockDatabase;
} catch (error) {
  console.error(error instanceof SetupError ? error.message : (sentenceOf(error) ?? error));
  // Whatever still runs beside it would keep the prompt away.
  process.exit(1);
}
