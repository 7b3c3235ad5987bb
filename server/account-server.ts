import { statfsSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { SYNC_SOCKET_PATH } from "../shared/account/calls";
import { messageOf } from "../shared/error-message";
import { makeFolder } from "../shared/fs/node/make-folder";
import { inSlices } from "../shared/slices";
import { BlobFiles } from "./blobs/blob-files";
import { cleanUp } from "./cleanup";
import { createCallerAddress } from "./http/caller-address";
import { createRequestListener } from "./http/request-listener";
import { targetOf } from "./http/request-target";
import type { SendMail } from "./mail/mail";
import { mailToFiles, mailToProgram } from "./mail/senders";
import { createRealWorld } from "./ports";
import { openRecords, type RecordsDatabase } from "./records/database";
import { lockFolder } from "./records/folder-lock";
import { type CoreOptions, createServerCore } from "./server-core";
import { readServerKey } from "./server-key";
import { type Settings, SettingsError } from "./settings";
import { SyncSockets } from "./sync/sockets";

const HOUR = 60 * 60_000;
const MINUTE = 60_000;
const LOOK_MS = 2000;
const CALENDAR_LOOK_MS = 5000;

export interface RunningServer {
  /** Where people reach it. */
  readonly address: string;
  readonly port: number;
  /** Ends all connections. What was answered is on the disk at any time. */
  close(): Promise<void>;
}

/** The files of a server within its folder. */
export function filesIn(folder: string) {
  return {
    records: path.join(folder, "records.db"),
    blobs: path.join(folder, "blobs"),
    mail: path.join(folder, "mail"),
    key: path.join(folder, "server.key"),
    lock: path.join(folder, "server.lock"),
  };
}

/** Sends e-mails in the way that the settings name. */
export function createMailSender(
  { folder, sendmail, mailFrom: from }: Settings,
  onError: (error: unknown) => void,
): SendMail {
  return sendmail ? mailToProgram(sendmail, { from, onError }) : mailToFiles(filesIn(folder).mail, { from, onError });
}

/** Starts to answer. Resolves once the server can be reached. `warn` tells whoever runs it what they should change. */
export async function startAccountServer(
  settings: Settings,
  onError: (error: unknown) => void,
  warn: (text: string) => void = console.warn,
): Promise<RunningServer> {
  const { folder } = settings;
  try {
    makeFolder(folder, 0o700);
  } catch (error) {
    throw new SettingsError(
      `The server can't keep its files in ${folder}. ${messageOf(error)} QUIMBEL_SERVER_FOLDER may name another folder.`,
    );
  }
  const unlock = lockFolder(filesIn(folder).lock);
  // Each would tell what is new to its own devices alone, and the others would seem to be up to date.
  if (!unlock) throw new SettingsError(`Another server is at work in ${folder} already.`);
  try {
    const server = await openServer(settings, onError, warn);
    return { ...server, close: () => server.close().finally(unlock) };
  } catch (error) {
    unlock();
    throw error;
  }
}

async function openServer(
  settings: Settings,
  onError: (error: unknown) => void,
  warn: (text: string) => void,
): Promise<RunningServer> {
  const key = await readServerKey(filesIn(settings.folder).key);
  const database = openRecords(filesIn(settings.folder).records);
  // A video may take its time.
  const server = createServer({ requestTimeout: HOUR, headersTimeout: 20_000 });
  try {
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(settings.port, settings.host, resolve);
    });
  } catch (error) {
    database.close();
    if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    throw new SettingsError(`Another program listens on port ${settings.port} already.`);
  }
  let knownVersion = recordsVersion(database);
  const { port } = server.address() as AddressInfo;
  const address = settings.address ?? `http://127.0.0.1:${port}`;
  const core = createServerCore({ ...coreOptions(settings, database, address, onError), key });
  // Without an address for others there is no proxy.
  const callerAddress = createCallerAddress({
    proxies: settings.proxies,
    warn: settings.address === null ? () => {} : warn,
  });
  const basePath = new URL(address).pathname.replace(/\/$/, "");
  const sockets = new SyncSockets({ openLine: core.openLine, onError });
  // A connection that the system couldn't give.
  server.on("error", onError);
  server.on("request", createRequestListener({ core, basePath, callerAddress, onError }));
  server.on("upgrade", (request, stream, head) => {
    stream.on("error", () => {});
    if (targetOf(request, basePath).path === SYNC_SOCKET_PATH) {
      sockets.accept(request, stream, head, callerAddress(request));
    } else stream.end("HTTP/1.1 404 Not Found\r\n\r\n");
  });
  const { blobs, world, calendars } = core;
  const tidy = () =>
    cleanUp({ database, blobs, world, inTurns: inSlices, calendars })
      .then(() => core.recheck())
      .catch(onError);
  let tidying = tidy();
  /** What fails is told, and tried again the next time: a full disk must not end the server. */
  const every = (milliseconds: number, work: () => void) =>
    setInterval(() => {
      try {
        work();
      } catch (error) {
        onError(error);
      }
    }, milliseconds);
  const timers = [
    every(HOUR, () => {
      tidying = tidy();
    }),
    every(MINUTE, () => core.rotations.dropIdle()),
    every(LOOK_MS, () => {
      // A command beside the server has changed the records, and perhaps removed an account.
      const version = recordsVersion(database);
      if (version !== knownVersion) core.recheck();
      knownVersion = version;
    }),
    every(CALENDAR_LOOK_MS, () => calendars.importer.wake()),
  ];
  calendars.importer.wake();
  return {
    address,
    port,
    close: async () => {
      for (const timer of timers) clearInterval(timer);
      core.writes.flush();
      sockets.close();
      await new Promise((resolve) => {
        server.close(resolve);
        server.closeAllConnections();
      });
      await tidying;
      await calendars.importer.close();
      database.close();
    },
  };
}

function coreOptions(
  settings: Settings,
  database: RecordsDatabase,
  address: string,
  onError: (error: unknown) => void,
): Omit<CoreOptions, "key"> {
  const { folder, hasWaitlist, sendmail, calendarProviders } = settings;
  const files = filesIn(folder);
  return {
    database,
    blobs: new BlobFiles(files.blobs),
    world: createRealWorld(),
    turns: {
      // Long enough for the other frames of a client that sends many.
      soon: (work) => void setTimeout(work, 1),
      through: (steps, onFailure) => {
        inSlices(steps).catch((error: unknown) => {
          // What is under way when the server stops has nobody left who waits for it.
          if (!database.open) return;
          onError(error);
          onFailure();
        });
      },
    },
    sendMail: createMailSender(settings, onError),
    address,
    hasWaitlist,
    hasMail: sendmail !== null,
    calendarProviders,
    freeBytes: (place) => {
      const { bavail, bsize } = statfsSync(folder);
      if (place === "blobs") return bavail * bsize;
      // What was deleted leaves room within the records.
      return bavail * bsize + pragmaNumber(database, "freelist_count") * pragmaNumber(database, "page_size");
    },
    onError,
  };
}

/** Changes whenever another process writes the records. */
function recordsVersion(database: RecordsDatabase): number {
  return pragmaNumber(database, "data_version");
}

function pragmaNumber(database: RecordsDatabase, name: string): number {
  return database.pragma(name, { simple: true }) as number;
}
