import { execFile } from "node:child_process";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { onTestFinished, vi } from "vitest";
import { type RunningServer, startAccountServer } from "../../server/account-server";
import { readSettings } from "../../server/settings";
import { pickVault } from "../driven-application";
import { PATIENCE_MS } from "../patience";
import { createSyncedVault, joinSyncedVault } from "../synced-vault";
import { Application } from "./application";

/** The real server, which can go away and come back. */
export class Server {
  private running: RunningServer | null = null;
  private port = 0;
  address = "";

  private constructor(
    readonly folder: string,
    private readonly settings: NodeJS.ProcessEnv,
  ) {}

  static async start(settings: NodeJS.ProcessEnv = {}): Promise<Server> {
    const server = new Server(await mkdtemp(path.join(os.tmpdir(), "quimbel-server-")), settings);
    onTestFinished(async () => {
      await server.stop();
      await rm(server.folder, { recursive: true, force: true });
    });
    await server.resume();
    return server;
  }

  async resume(): Promise<void> {
    const env = { ...this.settings, QUIMBEL_SERVER_FOLDER: this.folder, QUIMBEL_SERVER_PORT: String(this.port) };
    this.running = await startAccountServer(readSettings(env), (error) => console.error(error));
    ({ port: this.port, address: this.address } = this.running);
  }

  async stop(): Promise<void> {
    await this.running?.close();
    this.running = null;
  }

  /** The link of an e-mail that has arrived, or will. */
  link(page: "verify" | "reset", email = "ada@example.org"): Promise<string> {
    const found = async () => {
      const mails = await readdir(path.join(this.folder, "mail"));
      const texts = await Promise.all(mails.map((name) => readFile(path.join(this.folder, "mail", name), "utf8")));
      const own = texts.filter((text) => text.includes(`To: ${email}`));
      return new RegExp(`^http.*/${page}[?#].*$`, "m").exec(own.join("\n"))![0];
    };
    return vi.waitFor(found, { timeout: PATIENCE_MS });
  }

  /** Follows the link that a new account gets, and says that its owner made it. */
  async verify(email: string): Promise<void> {
    const { origin, pathname, searchParams } = new URL(await this.link("verify", email));
    searchParams.set("made", "yes");
    await fetch(origin + pathname, { method: "POST", body: searchParams });
  }

  /** Whether a text lies anywhere in what the server keeps. */
  async holds(text: string): Promise<boolean> {
    const search = promisify(execFile)("grep", ["-raqF", "--", text, this.folder]);
    return search.then(
      () => true,
      () => false,
    );
  }
}

/** Another installation of the application, on a folder of its own or on one that another has open. */
export async function startProfile(
  server: Server,
  files: Readonly<Record<string, string>>,
  folder?: string,
): Promise<Application> {
  const application = await Application.start({ files, env: { QUIMBEL_ACCOUNT_SERVER: server.address } });
  if (folder) await application.chooseFolder(folder);
  await pickVault(application.page);
  await application.page.getByText("No note selected").waitFor();
  return application;
}

/** Somebody comes back to the window, which then tries at once whether the server is there again. */
export async function comeBackTo({ page }: Application): Promise<void> {
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
}

/** Two computers of one person, with a vault that both have. The second begins with an empty folder. */
export async function startTwoComputers(
  files: Readonly<Record<string, string>>,
): Promise<{ readonly server: Server; readonly laptop: Application; readonly desk: Application }> {
  const server = await Server.start();
  const [laptop, desk] = await Promise.all([startProfile(server, files), startProfile(server, {})]);
  await createSyncedVault(laptop.page);
  await joinSyncedVault(desk.page);
  return { server, laptop, desk };
}
