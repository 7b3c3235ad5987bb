import { statfsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { SYNC_SOCKET_PATH } from "../shared/account/calls";
import { inSlices } from "../shared/slices";
import { BlobFiles } from "./blobs/blob-files";
import { callerAddress } from "./http/caller-address";
import { createRequestListener } from "./http/request-listener";
import { mailToFiles, mailToProgram } from "./mail/senders";
import { realWorld } from "./ports";
import { openRecords, type RecordsDatabase } from "./records/database";
import { type CoreOptions, createServerCore } from "./server-core";
import type { Settings } from "./settings";
import { SyncSockets } from "./sync/sockets";

const HOUR = 60 * 60_000;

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
  };
}

/** Starts to answer. Resolves once the server can be reached. */
export async function startAccountServer(
  settings: Settings,
  onError: (error: unknown) => void,
): Promise<RunningServer> {
  await mkdir(settings.folder, { recursive: true, mode: 0o700 });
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
    throw error;
  }
  const { port } = server.address() as AddressInfo;
  const address = settings.address ?? `http://127.0.0.1:${port}`;
  const core = createServerCore(coreOptions(settings, database, address, onError));
  const { proxies } = settings;
  const basePath = new URL(address).pathname.replace(/\/$/, "");
  const sockets = new SyncSockets({ lines: core.lines, onError });
  server.on("request", createRequestListener({ core, basePath, proxies, onError }));
  server.on("upgrade", (request, stream, head) => {
    stream.on("error", () => {});
    const { pathname } = new URL(request.url ?? "/", "http://server");
    if (pathname === basePath + SYNC_SOCKET_PATH || pathname === SYNC_SOCKET_PATH) {
      sockets.accept(request, stream, head, callerAddress(request, proxies));
    } else stream.end("HTTP/1.1 404 Not Found\r\n\r\n");
  });
  return {
    address,
    port,
    close: async () => {
      core.lines.flush();
      sockets.close();
      await new Promise((resolve) => {
        server.close(resolve);
        server.closeAllConnections();
      });
      database.close();
    },
  };
}

function coreOptions(
  settings: Settings,
  database: RecordsDatabase,
  address: string,
  onError: (error: unknown) => void,
): CoreOptions {
  const { folder, sendmail, mailFrom: from, hasWaitlist } = settings;
  const files = filesIn(folder);
  return {
    database,
    blobs: new BlobFiles(files.blobs),
    world: realWorld,
    turns: {
      soon: (work) => void setImmediate(work),
      through: (steps) => void inSlices(steps).catch(onError),
    },
    sendMail: sendmail ? mailToProgram(sendmail, { from, onError }) : mailToFiles(files.mail, { from, onError }),
    address,
    hasWaitlist,
    freeBytes: () => {
      const { bavail, bsize } = statfsSync(folder);
      return bavail * bsize;
    },
    onError,
  };
}
