import { type ChildProcess, spawn } from "node:child_process";
import { mkdir, readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { PATIENCE_MS } from "./patience";

/** Where the sources are. Tests and programs run from the repository. */
export const repository = process.cwd();

/** How many times slower the window computes. It shows which tests pass only because this machine is fast. */
const SLOWNESS = Number(process.env["QUIMBEL_TEST_SLOWNESS"] ?? 1);

/** The way through the welcome into the notes. The folder's dialog answers with what the test has chosen. */
export async function pickVault(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Get started" }).click();
  await page.getByRole("button", { name: "Pick a vault folder" }).click();
}

/** Locks the note that is open, in a vault without locked notes. */
export async function lockOpenNote(page: Page, password: string): Promise<void> {
  await page.getByRole("button", { name: "More" }).first().click();
  await page.getByRole("menuitem", { name: "Lock note…" }).click();
  await page.getByLabel("Password", { exact: true }).fill(password);
  await page.getByLabel("Repeat password").fill(password);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Lock note", exact: true }).click();
  await page.getByText("Note locked.").waitFor();
}

/** The real application on a vault folder and profile of its own, started, driven and ended as often as one likes. */
export class DrivenApplication {
  protected host: ChildProcess | null = null;
  protected output = "";
  private browser: Browser | null = null;
  page!: Page;

  constructor(
    protected readonly folder: string,
    protected readonly env: Readonly<Record<string, string>> = {},
    /** What Node loads before the host. */
    private readonly preload: string | null = null,
  ) {}

  /** The folder that holds the notes. */
  get vault(): string {
    return path.join(this.folder, "vault");
  }

  get userData(): string {
    return path.join(this.folder, "user-data");
  }

  async open(): Promise<void> {
    const host = this.startHost();
    await new Promise<void>((resolve, reject) => {
      const hear = (chunk: Buffer) => {
        this.output += chunk;
        if (/^ready$/m.test(this.output)) resolve();
      };
      host.stdout?.on("data", hear);
      host.stderr?.on("data", hear);
      host.once("exit", (code) => reject(new Error(`The host ended with ${code}:\n${this.output}`)));
    });
    await this.connect();
  }

  /** Takes hold of the window. What was set up in it through an earlier hold is gone then. */
  protected async connect(): Promise<void> {
    await this.browser?.close();
    const active = await readFile(path.join(this.userData, "browser/DevToolsActivePort"), "utf8");
    const [port, address] = active.split("\n");
    this.browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${address}`);
    const page = this.browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("The browser shows no page.");
    page.setDefaultTimeout(PATIENCE_MS);
    // The question before a reload is the host's to answer. Without a listener the driver would try to be first.
    page.on("dialog", () => {});
    if (SLOWNESS > 1) {
      const devices = await page.context().newCDPSession(page);
      await devices.send("Emulation.setCPUThrottlingRate", { rate: SLOWNESS });
    }
    this.page = page;
  }

  /** Closes the application as the system does when it shuts down. */
  async stop(): Promise<void> {
    await this.end("SIGTERM");
  }

  /** Ends the host without warning, as a power cut would. */
  async kill(): Promise<void> {
    await this.end("SIGKILL");
  }

  /** Holds the host still, as a slow disk would: nothing that the page asks for meanwhile arrives before the end. */
  async whileHostWaits(work: () => Promise<void>): Promise<void> {
    this.host?.kill("SIGSTOP");
    try {
      await work();
    } finally {
      this.host?.kill("SIGCONT");
    }
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.open();
  }

  async screenshot(file: string): Promise<void> {
    if (!this.browser) return;
    await mkdir(path.dirname(file), { recursive: true });
    await this.page.screenshot({ path: file }).catch(() => {});
  }

  /** A vault file's text, or `null` when there is none. */
  async read(name: string): Promise<string | null> {
    return readFile(path.join(this.vault, name), "utf8").catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return null;
      throw error;
    });
  }

  /** All that the application keeps on this device of what people wrote, outside of their vault. */
  async readDeviceTexts(): Promise<string> {
    const folder = path.join(this.userData, "texts");
    const names = await readdir(folder).catch(() => []);
    return (await Promise.all(names.map((name) => readFile(path.join(folder, name), "utf8").catch(() => "")))).join();
  }

  private startHost(): ChildProcess {
    const preloads = [path.join(repository, "test/end-with-driver.mjs"), ...(this.preload ? [this.preload] : [])];
    const imports = preloads.flatMap((file) => ["--import", file]);
    this.host = spawn(process.execPath, [...imports, path.join(repository, "build/host/main.mjs")], {
      env: {
        ...process.env,
        PATH: `${path.join(this.folder, "bin")}${path.delimiter}${process.env["PATH"]}`,
        QUIMBEL_USER_DATA: this.userData,
        QUIMBEL_TEST_PORT: "1",
        ...(process.env["QUIMBEL_TEST_WINDOW"] ? {} : { QUIMBEL_HEADLESS: "1" }),
        ...this.env,
      },
      stdio: ["pipe", "pipe", "pipe", ...(this.preload ? (["ipc", "pipe"] as const) : [])],
    });
    return this.host;
  }

  private async end(signal: NodeJS.Signals): Promise<void> {
    const host = this.host;
    this.host = null;
    await this.browser?.close().catch(() => {});
    this.browser = null;
    this.output = "";
    if (!host || host.exitCode !== null || host.signalCode !== null) return;
    const gone = new Promise((resolve) => host.once("exit", resolve));
    host.kill(signal);
    await gone;
  }
}
