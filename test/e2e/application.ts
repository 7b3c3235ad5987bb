import { type ChildProcess, spawn } from "node:child_process";
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { endLeftoverBrowser } from "../../host/platform/leftover-browser";
import { PATIENCE_MS } from "../patience";

const root = path.resolve(import.meta.dirname, "../..");

export interface ApplicationOptions {
  /** Files the vault folder holds before the first start, by path. */
  readonly files?: Readonly<Record<string, string | Uint8Array>>;
  readonly env?: Readonly<Record<string, string>>;
}

/**
 * The real application on a vault folder and profile of its own, driven as a person would. Everything
 * is stopped and removed when the test ends; a failed test leaves a screenshot in `test-results/`.
 */
export class Application {
  private host: ChildProcess | null = null;
  private browser: Browser | null = null;
  private output = "";
  page!: Page;

  private constructor(
    private readonly folder: string,
    private readonly env: Readonly<Record<string, string>>,
  ) {}

  static async start(options: ApplicationOptions = {}): Promise<Application> {
    const application = await Application.prepare(options);
    await application.open();
    return application;
  }

  /** Lays out the folders without starting anything. */
  static async prepare(options: ApplicationOptions = {}): Promise<Application> {
    const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-e2e-"));
    const application = new Application(folder, options.env ?? {});
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") {
        await application.screenshot(path.join(root, "test-results", `${task.name.replace(/\W+/g, "-")}.png`));
        console.error(application.output);
      }
      await application.kill();
      // It would write its profile into the folder once more.
      await endLeftoverBrowser(path.join(application.userData, "browser"));
      await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    });
    await mkdir(application.vault);
    for (const [name, content] of Object.entries(options.files ?? {})) {
      const file = path.join(application.vault, name);
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, content);
    }
    // The folder dialog is a program on Linux. This one answers with the folder the test wants chosen.
    const dialog = path.join(folder, "bin/zenity");
    await mkdir(path.dirname(dialog));
    await writeFile(dialog, `#!/bin/sh\ncat "${path.join(folder, "chosen-folder")}"\n`);
    await chmod(dialog, 0o755);
    await application.chooseFolder(application.vault);
    return application;
  }

  /** The folder that holds the notes. */
  get vault(): string {
    return path.join(this.folder, "vault");
  }

  get userData(): string {
    return path.join(this.folder, "user-data");
  }

  /** What the next folder dialog answers. */
  async chooseFolder(folder: string): Promise<void> {
    await writeFile(path.join(this.folder, "chosen-folder"), folder);
  }

  async open(): Promise<void> {
    const host = spawn(process.execPath, [path.join(root, "build/host/main.mjs")], {
      env: {
        ...process.env,
        PATH: `${path.join(this.folder, "bin")}${path.delimiter}${process.env.PATH}`,
        QUIMBEL_USER_DATA: this.userData,
        QUIMBEL_TEST_PORT: "1",
        ...(process.env.QUIMBEL_TEST_WINDOW ? {} : { QUIMBEL_HEADLESS: "1" }),
        ...this.env,
      },
      stdio: ["ignore", "pipe", "pipe"],
    });
    this.host = host;
    await new Promise<void>((resolve, reject) => {
      const hear = (chunk: Buffer) => {
        this.output += chunk;
        if (/^ready$/m.test(this.output)) resolve();
      };
      host.stdout?.on("data", hear);
      host.stderr?.on("data", hear);
      host.once("exit", (code) => reject(new Error(`The host ended with ${code}:\n${this.output}`)));
    });
    const active = await readFile(path.join(this.userData, "browser/DevToolsActivePort"), "utf8");
    const [port, address] = active.split("\n");
    this.browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${address}`);
    const page = this.browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("The browser shows no page.");
    page.setDefaultTimeout(PATIENCE_MS);
    // The question before a reload is the host's to answer. Without a listener the driver would try to be first.
    page.on("dialog", () => {});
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
}
