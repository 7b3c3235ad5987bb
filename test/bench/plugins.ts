/*
 * Measures the host's work on plug-in packages: reading a very large one, finding fifty, checking
 * a manifest and a live bundle, and taking over contributions in the registry. Each part builds
 * its own data and shares nothing with the others but a few constants. The rows set a result
 * beside a fixed bar or beside SHA-256 digests of as many bytes, which makes the latter
 * independent of how fast the machine is.
 */
import { createHash } from "node:crypto";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { PluginRegistry } from "../../ui/plugins/host/plugin-registry";
import { verifyPluginSnapshot } from "../../ui/plugins/host/snapshot-check";
import { openPackages, packageFiles } from "../../ui/plugins/host/test-packages";
import { createLivePluginBundle, verifyLivePluginBundle } from "../../ui/records/plugin-api/live-bundle";
import { assertPluginManifestV2, validatePluginManifestV2 } from "../../ui/records/plugin-api/manifest";
import { liveManifest, nativeManifest, packageOf } from "../../ui/records/plugin-api/test-manifest";
import type { Bench } from "./bench";

const MIB = 2 ** 20;
const PACKAGES = 50;
const ENTRY = "export function activate() {}\n";

/** What plug-ins cost before any of them runs, beside the bars that are set for it or plain work on the same bytes. */
export default async function measure(bench: Bench): Promise<void> {
  // First, while nothing else holds memory.
  await measureLargePackage(bench);
  await measureDiscovery(bench);
  await measureContract(bench);
  await measureCommit(bench);
}

/** Finding packages that are on reads and digests each byte at most twice. */
async function measureDiscovery(bench: Bench): Promise<void> {
  // One MiB that begins with the package's number, so no two packages have the same content.
  const content = (at: number) => `${at}`.padEnd(MIB, "x");
  const packages = Object.fromEntries(
    Array.from({ length: PACKAGES }, (_, at) => {
      const files = { "main.js": ENTRY, "data.json": content(at) };
      return [`p${at}`, packageFiles(files, { id: `p${at}` })];
    }),
  );
  const { manager, vault } = await openPackages(packages);
  // The first discovery makes the packages known, so that they can be turned on by their ids. The
  // measured one further down then finds them on.
  await manager.discover();
  for (const id of Object.keys(packages)) await manager.setEnabled(id, true);
  // The plain work to compare with: each large file is read from the same vault and digested once.
  // The few bytes of `main.js` are left out.
  const readAndDigest = async () => {
    for (const id of Object.keys(packages)) {
      const bytes = await vault.fs.read(`.quimbel/plugins/${id}/data.json`);
      createHash("sha256").update(bytes).digest();
    }
  };
  const twice = 2 * (await bench.median(readAndDigest));
  bench.row(`${PACKAGES} packages of 1 MiB, beside two digests`, await bench.median(() => manager.discover()), twice);
  // None of these lies under the plug-ins' folder, so the row shows what it costs merely to hear
  // of ordinary notes.
  const paths = Array.from({ length: 10_000 }, (_, at) => `Notes/Note ${at}.md`);
  const changes = await bench.median(() => manager.refreshChanges(paths));
  bench.row("10000 changed notes heard, of 10", changes, 10);
  await vault.data.shutdown();
}

/** The memory that the largest package takes while it is read, kept and checked, in packages. */
async function measureLargePackage(bench: Bench): Promise<void> {
  const size = 31 * MIB;
  const pictures = Object.fromEntries(
    Array.from({ length: 15 }, (_, at) => [`${at}.png`, `${at}`.padEnd(size / 15, "x")]),
  );
  const { manager, vault } = await openPackages({
    large: packageFiles({ "main.js": ENTRY, ...pictures }, { id: "large" }),
  });
  await manager.discover();
  // The flag is set while the process runs, and `gc` appears only in contexts made after that.
  // Hence the new context, from which the function is fetched.
  setFlagsFromString("--expose-gc");
  const collect = runInNewContext("gc") as () => void;
  // Collects first, so that only buffers still in use are counted. The figure covers array buffers
  // and Node's own buffers, not strings or other objects.
  const memory = () => {
    collect();
    return process.memoryUsage().arrayBuffers;
  };
  // Taken after the first discovery, so what that keeps in memory belongs to the base and not to
  // the peak.
  const before = memory();
  let peak = before;
  // The timer gets its turn only while the work below waits for something, so the samples fall
  // between its steps.
  const watch = setInterval(() => {
    peak = Math.max(peak, memory());
  }, 1);
  const read = async () => {
    await manager.validate("large");
    // The snapshot is lent: it has to be released after the check, or each run of the median would
    // hold on to another one.
    const lease = (await manager.acquireValidatedSnapshot("large"))!;
    await verifyPluginSnapshot(lease);
    lease.release();
  };
  // Turning on and approving come before the first read, and while the watch runs, so their memory
  // counts as well.
  await manager.setEnabled("large", true);
  await manager.approve("large");
  await read();
  clearInterval(watch);
  // A rise of 62 MiB would give 2, since the package has 31.
  bench.row("memory of the largest package, of 4 packages", (peak - before) / size, 4);
  const bytes = new Uint8Array(size);
  const digest = await bench.median(() => createHash("sha256").update(bytes).digest());
  // Two when it is found, and one before it runs.
  bench.row("the largest package read, beside 3 digests", await bench.median(read), 3 * digest);
  await vault.data.shutdown();
}

/**
 * Checks the two forms in which a plug-in is described, each near a large size: a manifest with
 * very many files and a live bundle with long sources.
 */
async function measureContract(bench: Bench): Promise<void> {
  // 998 empty files with paths of 90 characters. The number at the end keeps the paths apart.
  const assets = Object.fromEntries(Array.from({ length: 998 }, (_, at) => [`${at}`.padStart(90, "a"), ""]));
  // Turned into text and back, so that the check gets plain data, as from a parsed file.
  const manifest = JSON.parse(JSON.stringify(packageOf({ "main.js": ENTRY, ...assets })));
  const size = Math.round(JSON.stringify(manifest).length / 1024);
  bench.row(
    `a manifest of ${size} KiB checked, of 20`,
    await bench.median(() => validatePluginManifestV2(manifest)),
    20,
  );

  // One MiB of script and 256 KiB of styles.
  const content = { manifest: liveManifest(), javascript: "x".repeat(MIB), css: "x".repeat(MIB / 4) };
  const provenance = {
    ...{ schemaVersion: 1, authorKind: "user", actorId: "local-user", operation: "create" },
    authoredAt: "2026-01-01T00:00:00.000Z",
  };
  const bundle = await createLivePluginBundle({ pluginId: "hello", content, parentRevision: null, provenance });
  bench.row("the largest live plug-in checked, of 100", await bench.median(() => verifyLivePluginBundle(bundle)), 100);
}

/** Taking over one plug-in's contributions among twenty that each have as many as one may. */
async function measureCommit(bench: Bench): Promise<void> {
  const names = ["views", "commands", "searchPresentations"] as const;
  // 256 entries of each of three kinds make 768 for one plug-in. The ids are in lower case, such
  // as `searchpresentations-0`.
  const contributes = Object.fromEntries(
    names.map((kind) => [
      kind,
      Array.from({ length: 256 }, (_, at) => ({ id: `${kind.toLowerCase()}-${at}`, title: `${at}` })),
    ]),
  );
  const registry = new PluginRegistry();
  // Registers everything that the manifest declares with a new generation, but does not commit it.
  // That step is left to the caller, so it can be timed alone.
  const prepare = (at: number) => {
    const manifest = assertPluginManifestV2(nativeManifest({ id: `p${at}`, contributes }));
    const generation = registry.createGeneration({ pluginId: manifest.id, manifest });
    const options = { type: "object", properties: {}, additionalProperties: false };
    const create = () => ({});
    for (const view of manifest.contributes.views!) generation.registerView({ ...view, create });
    for (const command of manifest.contributes.commands!) generation.registerCommand(command, create);
    for (const cards of manifest.contributes.searchPresentations!) {
      generation.registerSearchPresentation({ ...cards, options, create });
    }
    return generation;
  };
  for (let at = 0; at < 20; at += 1) registry.commitGeneration(prepare(at));
  // Eight generations for a plug-in that the registry already has, prepared outside the measured
  // time. Each measured call uses one up, so the median may take at most eight runs: after that
  // `pop` gives undefined.
  const prepared = Array.from({ length: 8 }, () => prepare(7));
  const commit = await bench.median(() => registry.commitGeneration(prepared.pop()!));
  bench.row("contributions taken over, of 10", commit, 10);
}
