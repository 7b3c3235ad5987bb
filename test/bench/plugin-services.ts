/*
 * Measures what plug-ins get through their methods in three parts: a page of search results,
 * notices of changed notes, and work on files. Each part makes a vault, installs its data layer as
 * the active one and only then opens a plug-in. There is one active data layer for the whole
 * module, so the parts run one after another, and each takes its own away at the end. Search and
 * notices go by way of the gate, while the files part calls the methods directly. Incomplete
 * results throw, so that a quick but wrong answer gives no row.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { IDBFactory } from "fake-indexeddb";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { MemoryStateStore } from "../../ui/platform/test-state-store";
import { PluginGate } from "../../ui/plugins/host/plugin-gate";
import { createPluginScope } from "../../ui/plugins/host/plugin-scope";
import { PLATFORM_TIMERS } from "../../ui/plugins/host/timers";
import { PluginServices } from "../../ui/plugins/services/plugin-services";
import { PluginStorage } from "../../ui/plugins/services/storage";
import type { PluginMethods } from "../../ui/records/plugin-api/method-types";
import { packageOf } from "../../ui/records/plugin-api/test-manifest";
import { searchVault } from "../../ui/search/engine/search-vault";
import { WindowSync } from "../../ui/sync/sync-handle";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { noteText, openTestVault } from "../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import type { VaultIndexChangeEvent } from "../../ui/vault/index/changes";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const NOTES = 100;
const ASSETS = 50_000;
const FOLDERS = 50;
const PAGE = 200;
const ROUNDS = 9;
const CHANGES = 10_000;
const SUBSCRIPTIONS = 16;

/** What plug-ins are given, against what the application does itself. */
export default async function measure(bench: Bench): Promise<void> {
  await measureSearch(bench);
  await measureChanges(bench);
  await measureFiles(bench);
}

/** The largest page of results, with nearly as much in it as a message takes. */
async function measureSearch(bench: Bench): Promise<void> {
  // About 4.8 kB for each note, so a page of 200 notes carries some 960 kB.
  const summary = `summary: ${"x".repeat(4_800)}\n`;
  const { data } = await openNotes(PAGE, summary);
  const { gate } = openPlugin();
  const search = async () => {
    const { rows } = await gate.enter("search.query")("", { limit: PAGE });
    if (rows.length !== PAGE) throw new Error(`${rows.length} notes were found.`);
  };
  // The same search without the plug-in's path. Taking its median from the other leaves what the
  // path adds.
  const own = await bench.median(() => searchVault("", { limit: PAGE, matchLines: false }), ROUNDS);
  const ours = await bench.median(search, ROUNDS);
  bench.row(`a plug-in's page of ${PAGE} notes, above ours, of 10`, ours - own, 10);
  // The layer is taken out before it is shut down, so that nobody is handed a closed one.
  installActiveDataLayer(null);
  await data.shutdown();
}

/** The longest pause while a plug-in hears of many notes that changed at once. */
async function measureChanges(bench: Bench): Promise<void> {
  const { data } = await openNotes(CHANGES);
  const listeners: ((event: VaultIndexChangeEvent) => void)[] = [];
  const onVaultChange = (listener: (typeof listeners)[number]) => listeners.push(listener);
  // An object that inherits everything from the data layer but has its own `onVaultChange`.
  // Listeners thus end up in the array above, where the rounds can call them directly, and the
  // data layer itself stays as it was.
  installActiveDataLayer(Object.create(data, { onVaultChange: { value: onVaultChange } }));
  const { gate } = openPlugin();
  const heard: number[] = [];
  // Each notice adds the number of ids it brought, so `heard` shows both how many notices came and
  // how complete they were.
  for (let at = 0; at < SUBSCRIPTIONS; at += 1) gate.enter("metadata.subscribe")((ids) => heard.push(ids.length));
  // Made once and ahead of the rounds, so that building 10,000 entries does not count as a pause.
  const changes = Array.from({ length: CHANGES }, (_, at) => {
    return { kind: "updated", id: `n${at}`, meta: data.getFile(`n${at}`) } as const;
  });
  const pauses: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    heard.length = 0;
    // A new monitor for each round, because its maximum covers the whole time since it was made.
    // It looks every millisecond.
    const pause = monitorEventLoopDelay({ resolution: 1 });
    pause.enable();
    const event = { changes, files: [] } as Partial<VaultIndexChangeEvent> as VaultIndexChangeEvent;
    // Runs in a later turn of the event loop, when the monitor is already on. Called directly, the
    // listeners would work before the loop had turned once under the monitor.
    setTimeout(() => {
      for (const listener of listeners) listener(event);
    });
    // Gives the event loop its turns between two looks, which both the monitor and notices that
    // come late depend on.
    while (heard.length < SUBSCRIPTIONS) await new Promise((resolve) => setTimeout(resolve, 5));
    pause.disable();
    // The monitor counts in nanoseconds: 12,000,000 becomes 12 ms.
    pauses.push(pause.max / 1e6);
    // A notice with only some of the ids would make the pause look shorter than it is.
    if (heard.some((count) => count !== CHANGES)) throw new Error(`It heard ${heard}.`);
  }
  const name = `longest pause: ${CHANGES} changes told ${SUBSCRIPTIONS} times, of 50`;
  // With nine rounds the index is 4, the fifth of the sorted pauses and so their median.
  bench.row(name, pauses.sort((a, b) => a - b)[ROUNDS >> 1]!, 50);
  installActiveDataLayer(null);
  await data.shutdown();
}

/** A vault in memory with so many notes. */
async function openNotes(count: number, header = "") {
  const notes = Array.from({ length: count }, (_, at) => [`${at}.md`, noteText(`n${at}`, `Note ${at}`, "", header)]);
  const vault = await openTestVault(Object.fromEntries(notes), { personalVaultIdentity: "bench" });
  installActiveDataLayer(vault.data);
  return vault;
}

/**
 * Works on a real folder with 100 notes and 50 folders of 1,000 small files each. Two things are
 * compared: one batch of property changes with as many single updates, and a full listing of the
 * files with one `stat` for each.
 */
async function measureFiles(bench: Bench): Promise<void> {
  const root = await bench.folder();
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    await mkdir(`${root}/Files/${folder}`, { recursive: true });
    for (let file = 0; file < ASSETS / FOLDERS; file += 1) await writeFile(`${root}/Files/${folder}/${file}.txt`, "x");
  }
  const ids = Array.from({ length: NOTES }, (_, number) => `n${number}`);
  for (const id of ids) await writeFile(`${root}/${id}.md`, `---\nid: ${id}\ntitle: ${id}\n---\n\nA short text.\n`);
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(root), "bench"));
  const history = new VersionHistory(fs);
  const data = createDataLayerInternals({ fs, index: createVaultIndex(), history, personalVaultIdentity: "bench" });
  await data.init();
  installActiveDataLayer(data);
  const { methods } = openPlugin();

  const times = { batch: [] as number[], single: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    // Read anew in each round, and outside the measured time: the batch names the revision that it
    // expects of each note, and the updates of the round before have moved it on.
    const known = await Promise.all(ids.map((id) => methods["metadata.get"](id)));
    // The two ways write different values, so that neither finds its work done: in round 3 the
    // batch sets -3 and the single updates then set 3.
    const operations = known.map((note) => ({
      ...{ id: note!.id, expectedPropertiesRevision: note!.propertiesRevision, changes: { round: -round } },
    }));
    const start = performance.now();
    const results = await methods["notes.updatePropertiesBatch"](operations, { operation: "bench" });
    // Ends the batch's time and begins that of the single updates.
    const middle = performance.now();
    for (const id of ids) await data.update(id, { round });
    times.single.push(performance.now() - middle);
    times.batch.push(middle - start);
    if (results.some(({ status }) => status !== "updated")) throw new Error("Not all notes were changed.");
  }
  const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!;
  bench.row(`a plug-in's batch of ${NOTES} notes`, median(times.batch), median(times.single));

  const paths: string[] = [];
  const list = async () => {
    // The listing runs several times. Without this, the second run would leave 100,000 paths and
    // fail the count below.
    paths.length = 0;
    let cursor: string | null = null;
    // The first request has no cursor, since spreading null adds nothing. Each page gives the
    // cursor for the next, and null ends the loop. At 200 a page, 50,000 files take at least 250
    // requests.
    do {
      const page: Awaited<ReturnType<PluginMethods["assets.list"]>> = await methods["assets.list"]({
        limit: PAGE,
        ...(cursor && { cursor }),
      });
      for (const { path } of page.assets) paths.push(path);
      cursor = page.cursor;
    } while (cursor);
  };
  const ours = await bench.median(list, 3);
  if (paths.length !== ASSETS) throw new Error(`${paths.length} files were listed.`);
  // Needs the paths that the last listing left behind, so it can only come after it.
  const stats = await bench.median(async () => {
    for (const path of paths) await fs.stat(path);
  }, 3);
  bench.row(`a plug-in lists ${ASSETS} files, ${PAGE} a page`, ours, stats);
  installActiveDataLayer(null);
  await data.shutdown();
}

/** All methods for a native plug-in, and the gate by which it calls them. */
function openPlugin(): { readonly methods: PluginMethods; readonly gate: PluginGate } {
  const nothing = () => {};
  const navigation = { openNote: nothing, openAsset: nothing, openView: nothing, openSettings: nothing };
  const theme = { get: () => ({ mode: "light", contrast: "normal" }) as const, subscribe: () => nothing };
  const services = new PluginServices({
    host: { navigation, theme, typing: { isInWord: false } },
    ...{ storage: new PluginStorage(new IDBFactory()), device: { id: "laptop", label: "Laptop" } },
    ...{ stateStore: new MemoryStateStore(), sync: new WindowSync(), timers: PLATFORM_TIMERS, now: Date.now },
    deviceSecrets: { get: async () => null, put: async () => {}, delete: async () => {} },
    // Any request to the web fails at once, so no measurement can wait for a network.
    chooseTransport: () => () => Promise.reject(new Error("There is no web here.")),
    confirmManual: async () => true,
    reportError: nothing,
  });
  // By now the caller has installed its data layer, as each part above does before it opens the
  // plug-in.
  services.vaultOpened();
  // Only these two permissions are asked for. `measureFiles` uses other methods as well, and calls
  // them without entering the gate.
  const manifest = packageOf({ "main.js": "" }, { id: "shelf", permissions: ["metadata.read", "search.query"] });
  const { id, name, version, runtime, permissions } = manifest;
  const plugin = { id, name, version, runtime, permissions, digest: "sha256:1" };
  const scope = createPluginScope({ pluginId: id, workspaceContext: { kind: "personal" } });
  const activation = { plugin, manifest, scope, caller: "native", preview: false } as const;
  const { methods } = services.open(activation);
  return { methods: methods as PluginMethods, gate: new PluginGate(activation, methods) };
}
