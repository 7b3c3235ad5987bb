/*
 * Times the import of 10,000 calendar events through a replica, beside creating as many notes one
 * at a time. Each side has a vault in its own folder, opened before its clock starts and shut down
 * after it stops. The replica fetches pages from a scripted client and hands their operations to
 * the data layer, which writes the events. The import is over when the replica reports that it is
 * idle, and the count of events then proves that none is missing.
 */
import type { CalendarEventRecord } from "../../shared/calendar/feed-records";
import { sampleEvent } from "../../shared/calendar/sample-event";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { compareText } from "../../shared/json/values";
import { CalendarReplica } from "../../ui/calendar/replica/calendar-replica";
import { ScriptedFeed } from "../../ui/calendar/replica/test-feed";
import { MemorySyncStateStore } from "../../ui/sync/safety/memory-state-store";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const EVENTS = 10_000;
const HOUR = 3_600_000;
const ALWAYS = { current: () => true, subscribe: () => () => {} };

/** The first import of somebody's calendars, beside making as many notes one after the other. */
export default async function measure(bench: Bench): Promise<void> {
  // The first event starts an hour from now, and each one ends just as the next begins, so all lie
  // ahead and none overlap.
  const start = Date.now() + HOUR;
  const instant = (time: number) => new Date(time).toISOString();
  const records = Array.from({ length: EVENTS }, (_, index) =>
    sampleEvent({
      providerEventId: `e${index}`,
      title: `Meeting ${index}`,
      start: instant(start + index * HOUR),
      end: instant(start + (index + 1) * HOUR),
    }),
  ).sort((a, b) => compareText(a.eventKey, b.eventKey));

  const plain = await openVault(bench);
  let begin = performance.now();
  for (const { title } of records) await plain.create("note", { title }, "A few words.");
  const reference = performance.now() - begin;
  await plain.shutdown();

  const data = await openVault(bench);
  begin = performance.now();
  await importAll(data, records);
  const ours = performance.now() - begin;
  // Counted after the clock has stopped but before the shutdown, while the data layer is still in
  // use.
  const count = data.listFilesOfType("event").length;
  await data.shutdown();
  if (count !== EVENTS) throw new Error(`Only ${count} events were imported.`);
  bench.row(`${EVENTS} events imported, below 1.5`, ours, reference);
}

async function openVault(bench: Bench) {
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(await bench.folder()), "bench"));
  const data = createDataLayerInternals({ fs, index: createVaultIndex(), history: new VersionHistory(fs) });
  await data.init();
  return data;
}

async function importAll(data: Awaited<ReturnType<typeof openVault>>, records: readonly CalendarEventRecord[]) {
  const feed = new ScriptedFeed();
  // Agrees with the snapshotVersion that the pages below carry.
  feed.highWaterVersion = EVENTS;
  let from = 0;
  // Only a placeholder until the promise is made. Its executor runs at once, so the real function
  // is in place before the replica can call it.
  let finish = () => {};
  const finished = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const replica = new CalendarReplica({
    client: {
      ...feed.client,
      // The script's own feed sorts all events for every page.
      getCalendarBootstrapPage: async (_token, _vaultId, { limit = 100 } = {}) => {
        // The position is kept here and the cursor that comes in is not read, so this counts on
        // each page being asked for once and in order. With a limit of 100, the hundredth call
        // moves `from` to 10,000, which makes the page the last and its cursor null.
        const page = records.slice(from, from + limit);
        from += limit;
        const done = from >= records.length;
        const nextCursor = done ? null : String(from);
        return { version: 1, kind: "bootstrap-page", snapshotVersion: EVENTS, records: page, nextCursor, done };
      },
    },
    session: { withSession: (call) => call("token") },
    state: new MemorySyncStateStore(),
    localStateId: "folder",
    serverVaultId: "vault",
    // Here the import reaches the vault, so its time includes writing the events.
    reconcile: (operations) => data.reconcileCalendarEvents(operations),
    network: ALWAYS,
    foreground: ALWAYS,
    now: Date.now,
    random: Math.random,
    // Idle may be reported more than once; resolving again changes nothing.
    onStatus: ({ phase }) => phase === "idle" && finish(),
  });
  replica.start();
  await finished;
  await replica.stop();
}
